#include "Sonvera/PlayBar/SpeedSlider.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TextScale.h"

#include <cmath>

namespace {
constexpr double Slowest = 0.5, Fastest = 3, Step = 0.1;
constexpr int LabelHeight = 12;
// Larger ones would reach the thumb.
constexpr double UsualLabelSize = 12, LargestLabelSize = 16;
constexpr double Marks[] = {1, 1.5, 2};
} // namespace

SpeedSlider::SpeedSlider(QWidget *parent)
    : KTUISliderWithMarks(parent) {
    setAccessibleName(localizedText("Property-Audio-PlaybackRate"));
    setRange(Slowest, Fastest);
    setStep(Step);
    setMarkStyle(MarkStyle::Tick);
    setMarks(make<KTNSSortedArray>(QVariantList(std::begin(Marks), std::end(Marks))));
    setValue(1);
}

QString SpeedSlider::textForSpeed(double speed) {
    return NumberText::decimal(speed, 0, 2) + u'×';
}

QRectF SpeedSlider::trackRect(const QRectF &bounds) const {
    return KTUISliderWithMarks::trackRect(bounds.adjusted(0, 0, 0, -LabelHeight));
}

void SpeedSlider::paintEvent(QPaintEvent *event) {
    KTUISliderWithMarks::paintEvent(event);
    QPainter painter(this);
    const QRectF bounds(rect()), track = currentTrackRect();
    const QColor color =
        Theme::color(isEnabled() ? Theme::Color::SecondaryLabel : Theme::Color::TertiaryLabel);
    const QFont font = Theme::font(std::min(UsualLabelSize, LargestLabelSize / Theme::textScale()));
    for (const double speed : {Slowest, Marks[0], Marks[1], Marks[2], Fastest}) {
        const QString text = NumberText::decimal(speed, 0, 1);
        const double width = QFontMetricsF(font).horizontalAdvance(text) + 1;
        const double middle = thumbRect(bounds, track, speed).center().x();
        const double left = std::clamp(middle - width / 2, track.left(), track.right() - width);
        drawText(painter, {left, bounds.bottom() - 17, width, 16}, text, font, color);
    }
}
