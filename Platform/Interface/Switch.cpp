/*
 * Draws a switch and turns it when it is activated. The state changes at once through
 * setSelected(), while m_place runs from 0 for off to 1 for on and decides both the colours and
 * where the thumb is. Only activate() sends events; setOn() called by code sends none.
 */
#include "Platform/Interface/Switch.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

namespace {
constexpr double Width = 44, Height = 26, Margin = 3;
}

Switch::Switch(QWidget *parent)
    : Control(parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void Switch::setOn(bool isOn, bool animated) {
    if (isOn == this->isOn())
        return;
    setSelected(isOn);
    // Turning back halfway starts from where the thumb is: from 0.4 towards 0, half the way is
    // 0.2.
    const double start = m_place, end = isOn ? 1 : 0;
    m_animation = Animation::start(animated ? Theme::SwitchDuration : 0, [this, start, end](double way) {
        m_place = start + (end - start) * way;
        update();
    });
}

void Switch::activate() {
    if (!isEnabled())
        return;
    setOn(!isOn(), true);
    sendEvents(ValueChanged | PrimaryAction);
}

QSize Switch::sizeHint() const {
    return {int(Width) + 8, int(Height) + 8};
}

void Switch::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    // Keeps to the right edge, 4 pixels from it, even if the widget is wider than its hint.
    const QRectF track(width() - Width - 4, std::round((height() - Height) / 2), Width, Height);
    const QColor on = Theme::color(isEnabled() ? Theme::Color::Accent : Theme::Color::TertiaryLabel);
    QColor ground = on;
    ground.setAlphaF(float(m_place));
    fillRounded(painter, track, Height / 2,
        Theme::blended(
            ground, Theme::color(isEnabled() ? Theme::Color::TertiaryLabel : Theme::Color::QuaternaryLabel)));
    const double size = Height - 2 * Margin;
    // The thumb is bright while it is off, in the dark, too.
    const bool isBright = Theme::isDark() && isEnabled();
    QColor thumb = Theme::color(isEnabled() ? Theme::Color::OnAccent : Theme::Color::Background);
    thumb.setAlphaF(float(m_place));
    // The thumb measures 20 and travels 44 - 26 = 18. It starts 3 from the left, and at the end 21
    // + 20 = 41 leaves the same 3 on the right.
    fillRounded(painter,
        {track.left() + Margin + m_place * (Width - Height), track.top() + Margin, size, size}, size / 2,
        Theme::blended(thumb, Theme::color(isBright ? Theme::Color::Label : Theme::Color::Background)));
    if (state() & Focused)
        drawFocusRing(painter, track, Height / 2);
}
