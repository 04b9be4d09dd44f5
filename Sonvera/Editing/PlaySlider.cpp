/*
 * Shows the playing position on top of a slider that chooses a part, as that slider's child. place
 * fits it to the chosen part or to the whole track, reading the other slider's present geometry,
 * so it has to be called again when that changes. Over a part, it paints no track and refuses
 * presses near its ends.
 */
#include "Sonvera/Editing/PlaySlider.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Interface/Drawing.h"

namespace {
// For the focus ring.
constexpr double RingMargin = 4;
// Sets the thumb off from what lies beneath.
constexpr double Edge = 2;
} // namespace

PlaySlider::PlaySlider(KTUITimeSelectionSlider *portion)
    : Slider(portion)
    , m_portion(portion) {
    setColor(Theme::Color::Label);
    setAccessibleName(localizedText("PlayBar-Position"));
}

void PlaySlider::place(bool isInPortion) {
    const QRectF bounds(m_portion->rect()), track = m_portion->trackRect(bounds);
    QRectF way = track;
    if (isInPortion) {
        // How far a handle reaches out beyond the part, measured at the track's start. Taken off
        // both sides, it leaves the part alone.
        const double handle = track.left() - m_portion->thumbRect(bounds, track, 0, 0).left();
        way = m_portion->currentThumbRect().adjusted(handle, 0, -handle, 0);
    }
    // Half of the thumb stands beside the way when it is at one of its ends.
    const double beside = thumbRect({}, {}, 0).width() / 2 + RingMargin;
    // A way of 100 with a thumb of 20 gives 14 on each side, so 128 in all. Rounding goes outward,
    // so nothing is cut off.
    setGeometry(QRectF(way.left() - beside, 0, way.width() + 2 * beside, bounds.height()).toAlignedRect());
}

QString PlaySlider::accessibleValue() const {
    return KTNSNumberFormatter::stringFromTimeInterval(value());
}

bool PlaySlider::beginTracking(const Touch &touch) {
    const QRectF thumb = currentThumbRect();
    const double beside = thumb.width() / 2 + RingMargin, x = touch.position.x();
    const bool isOnThumb = x >= thumb.left() && x <= thumb.right();
    // Over a part, a press counts on the thumb or strictly between the margins.
    return (!isOnPortion() || isOnThumb || (x > beside && x < width() - beside)) &&
           Slider::beginTracking(touch);
}

void PlaySlider::paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) {
    if (!isOnPortion())
        Slider::paintTrack(painter, track, thumb);
}

void PlaySlider::paintThumb(QPainter &painter, const QRectF &thumb) {
    // A slightly larger disc in the colour beneath makes the edge around the thumb.
    const QRectF around = thumb.adjusted(-Edge, -Edge, Edge, Edge);
    fillRounded(painter, around, around.width() / 2,
        Theme::color(m_portion->isOnAccent() ? Theme::Color::Accent : Theme::Color::Background));
    Slider::paintThumb(painter, thumb);
}
