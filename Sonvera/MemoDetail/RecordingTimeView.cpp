#include "Sonvera/MemoDetail/RecordingTimeView.h"

#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

namespace {
constexpr double PhoneSize = 120, DesktopSize = 176;
/// Of the font's size: as high as its digits, with a little room.
constexpr double Height = 0.86;
} // namespace

RecordingTimeView::RecordingTimeView(QWidget *parent)
    : QWidget(parent) {
    setSeconds(0);
}

void RecordingTimeView::setSeconds(double seconds) {
    const QString text = KTNSNumberFormatter::stringFromTimeInterval(seconds);
    if (text == m_text)
        return;
    m_text = text;
    setAccessibleName(text);
    update();
}

QFont RecordingTimeView::fittingFont() const {
    const double size = window()->width() < Theme::CompactWidth ? PhoneSize : DesktopSize;
    const QFont font = Theme::font(size, QFont::Light);
    const double scale =
        std::min(width() / std::max(widthOfTime(m_text, font), 1.0), height() / (size * Height));
    return scale < 1 ? Theme::font(size * scale, QFont::Light) : font;
}

QSize RecordingTimeView::sizeHint() const {
    return {200, int((window()->width() < Theme::CompactWidth ? PhoneSize : DesktopSize) * Height)};
}

void RecordingTimeView::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    drawTime(painter, rect(), m_text, fittingFont(), Theme::color(Theme::Color::Label), Qt::AlignCenter);
}
