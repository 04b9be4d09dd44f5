/*
 * Paints the whole track in its neutral look, then the part between the neutral value and the
 * thumb in the low or the high look. The multi slider keeps one description of the track and hands
 * it to each slider whenever their properties are updated.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISplitTrackSlider.h"

void KTUISplitTrackSlider::setSplitTrack(const KTUISplitTrack &track) {
    m_track = track;
    update();
}

void KTUISplitTrackSlider::paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) {
    const auto colorOr = [](const QColor &color, Theme::Color usual) {
        return color.isValid() ? color : Theme::color(usual);
    };
    paintPart(painter, track, m_track.neutralImages.image(state()),
        colorOr(m_track.neutralTintColor, Theme::Color::QuaternaryLabel));
    // Clamped for the place alone; which side the value is on is judged by the unclamped split.
    const double split = std::clamp(m_track.splitTrackValue, minimumValue(), maximumValue());
    const QPointF neutral = thumbRect(QRectF(rect()), track, split).center();
    const bool isLow = value() < m_track.splitTrackValue;
    // Two cuts leave the filled part: for a split of 0 and a value of -4, the first keeps what
    // lies above -4, the second what lies below 0.
    const QRectF filled = trackPart(trackPart(track, thumb.center(), !isLow), neutral, isLow);
    const QColor color = isLow ? colorOr(m_track.lowTintColor, Theme::Color::Accent)
                               : colorOr(m_track.highTintColor, Theme::Color::Accent);
    paintPart(painter, filled, (isLow ? m_track.lowImages : m_track.highImages).image(state()),
        isEnabled() ? color : Theme::color(Theme::Color::TertiaryLabel));
}

void KTUISplitTrackMultiSlider::setSplitTrack(const KTUISplitTrack &track) {
    m_track = track;
    updateAllSliderProperties();
}

KTUISlider *KTUISplitTrackMultiSlider::createSlider() {
    return new KTUISplitTrackSlider(this);
}

void KTUISplitTrackMultiSlider::updateSliderProperties(KTUISlider *slider) {
    KTUIMultiSlider::updateSliderProperties(slider);
    // The cast relies on createSlider, so an override of that has to make this kind of slider too.
    static_cast<KTUISplitTrackSlider *>(slider)->setSplitTrack(m_track);
}
