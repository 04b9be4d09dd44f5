/*
 * Paints buttons with a ground, a title and a focus ring according to an optional appearance. The
 * factories set that appearance; a button made by a constructor has none and is painted by Button.
 * For the others, paintEvent picks one colour from the state, hands it to paintGround, and then
 * draws the title over the ground.
 */
#include "InHouseLibrary/Interface/Controls/KTUIButton.h"

#include "Platform/Interface/Drawing.h"

namespace {
constexpr int ImageCap = 19;

// Halves the opacity it finds, so 0.8 becomes 0.4 and a faint colour gets fainter still.
QColor halved(QColor color) {
    color.setAlphaF(color.alphaF() / 2);
    return color;
}
} // namespace

KTUIButton *KTUIButton::buttonWithTitle(
    const QString &title, std::function<void()> action, const QRect &frame, const Appearance &appearance) {
    auto *button = new KTUIButton(title, Look::Plain);
    button->setGeometry(frame);
    button->m_appearance = appearance;
    if (action)
        button->addHandler(PrimaryAction, std::move(action));
    return button;
}

KTUIButton *KTUIButton::buttonWithTitle(const QString &title, std::function<void()> action,
    const QRect &frame, const QColor &color, const QImage &image, const QImage &imagePressed) {
    // Style::Plain matters here: it is the one case in which paintGround draws the pictures.
    auto *button = buttonWithTitle(title, std::move(action), frame, Appearance{Style::Plain, color});
    button->m_image = {image, {}, ImageCap, 0};
    button->m_imagePressed = {imagePressed, {}, ImageCap, 0};
    return button;
}

// Needs m_appearance to be set, which paintEvent checks before it calls this.
void KTUIButton::paintGround(QPainter &painter, const QColor &color) const {
    // A pen paints half its width on either side of the path. With a border of 1 the path lies 0.5
    // inside, so the line isn't cut off at the widget's edge.
    const double border = m_appearance->borderWidth, inset = border / 2;
    const QRectF ground = QRectF(rect()).adjusted(inset, inset, -inset, -inset);
    const double radius = m_appearance->radius;
    const bool isPressed = isHighlighted();
    switch (m_appearance->style) {
    case Style::Plain:
        // Without a pressed picture the usual one stays, also while the button is pressed.
        if (isPressed && !m_imagePressed.isNull())
            drawStretched(painter, rect(), m_imagePressed);
        else
            drawStretched(painter, rect(), m_image);
        break;
    case Style::Filled: {
        const QColor pressed =
            m_appearance->colorPressed.isValid() ? m_appearance->colorPressed : halved(color);
        fillRounded(painter, rect(), radius, isPressed ? pressed : color);
        break;
    }
    case Style::Translucent:
        fillRounded(painter, rect(), radius, Theme::color(Theme::Color::Fill));
        break;
    case Style::Outline:
    case Style::Frame:
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(
            QPen(m_appearance->style == Style::Outline ? color : Theme::color(Theme::Color::Label), border));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(ground, radius, radius);
        break;
    }
    // Drawn last, so that it tints whichever ground was painted above.
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, rect(), radius, over);
}

void KTUIButton::paintEvent(QPaintEvent *event) {
    if (!m_appearance)
        return Button::paintEvent(event);
    QPainter painter(this);
    // Being disabled outweighs the button's own colour, and the accent is used only if that colour
    // is invalid.
    const QColor color = !isEnabled()                    ? Theme::color(Theme::Color::TertiaryLabel)
                         : m_appearance->color.isValid() ? m_appearance->color
                                                         : Theme::color(Theme::Color::Accent);
    paintGround(painter, color);
    // On a filled ground the colour is already beneath the title, which therefore takes the
    // background's colour to be readable.
    const QColor title =
        m_appearance->style == Style::Filled ? Theme::color(Theme::Color::Background) : color;
    drawText(painter, rect(), currentTitle(), Theme::font(Theme::TextStyle::Button),
        isHighlighted() ? halved(title) : title, Qt::AlignCenter);
    if (state() & Focused)
        drawFocusRing(painter, QRectF(rect()).adjusted(3, 3, -3, -3), m_appearance->radius);
}
