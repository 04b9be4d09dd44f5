#include "Sonvera/MemoDetail/RecordingTimeView.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <cmath>

namespace {
constexpr double PhoneSize = 120, DesktopSize = 176;
/// Round digits reach a little beyond the height of the others.
constexpr double DigitShare = 0.95;

double digitHeight(double size) {
    return QFontMetricsF(Theme::font(size, QFont::Light)).capHeight();
}
} // namespace

RecordingTimeView::RecordingTimeView(QWidget *parent)
    : Control(parent) {
    setFocusPolicy(Qt::NoFocus);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setAccessibleName(localizedText(u"RecordingIdLength"_s));
    setSeconds(0);
}

void RecordingTimeView::setSeconds(double seconds) {
    m_seconds = seconds;
    const QString text = KTNSNumberFormatter::stringFromTimeInterval(seconds);
    if (text != std::exchange(m_text, text))
        update();
}

QString RecordingTimeView::accessibleValue() const {
    return NumberText::duration(std::floor(m_seconds));
}

int RecordingTimeView::fullHeight(bool isCompact) {
    return int(std::ceil(digitHeight(isCompact ? PhoneSize : DesktopSize) / DigitShare));
}

void RecordingTimeView::paintEvent(QPaintEvent *) {
    const double scale =
        std::min(width() / std::max(widthOfTime(m_text, Theme::font(100, QFont::Light)), 1.0),
            height() * DigitShare / digitHeight(100));
    QPainter painter(this);
    drawTime(painter, rect(), m_text, Theme::font(100 * scale, QFont::Light),
        Theme::color(Theme::Color::Label), Qt::AlignCenter);
}
