/*
 * An arrow button with the number of seconds it skips written inside; it only shows that number,
 * and its owner reads it and does the skipping.
 */
#include "Sonvera/PlayBar/SkipButton.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/NumberText.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Format.h"

SkipButton::SkipButton(Direction direction, QWidget *parent)
    : Button({}, Look::Plain, parent)
    , m_direction(direction) {
    setIcon(direction == Direction::Back ? "arrow-counterclockwise" : "arrow-clockwise");
    setIconSize(29);
}

void SkipButton::setSeconds(double seconds) {
    // Stores the new value and compares the old one in one step; the same length again leaves name
    // and picture alone.
    if (std::exchange(m_seconds, seconds) == seconds)
        return;
    const QString key = m_direction == Direction::Back ? "PlayBar-SkipBackward" : "PlayBar-SkipForward";
    const QString name = format(localizedText(key), NumberText::duration(seconds));
    setAccessibleName(name);
    setToolTip(name);
    update();
}

void SkipButton::paintEvent(QPaintEvent *event) {
    // The arrow comes first, so that the digits lie on top. Their size is divided by the text
    // scale to keep them within the circle.
    Button::paintEvent(event);
    QPainter painter(this);
    // The arrow's circle lies a little below the icon's middle, and has no room for larger digits.
    drawText(painter, QRectF(rect()).translated(0, 1), NumberText::decimal(m_seconds, 0, 0),
        Theme::font(9.5 / Theme::textScale(), QFont::Bold),
        Theme::color(isEnabled() ? Theme::Color::Label : Theme::Color::TertiaryLabel), Qt::AlignCenter);
}
