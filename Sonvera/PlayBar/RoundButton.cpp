/*
 * A round control drawn in one of two colours, with an icon that its owner sets through show().
 * The circle is centred in the widget, whose hint leaves room around it for the focus ring, and
 * presses are taken by the circle's shape instead of the widget's corners.
 */
#include "Sonvera/PlayBar/RoundButton.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Icon.h"

#include <cmath>

namespace {
// For the focus ring.
constexpr int Margin = 4;
constexpr int UsualDiameter = 52;
constexpr double IconShare = 0.54, LargeIconShare = 0.44;
} // namespace

RoundButton::RoundButton(QWidget *parent, int diameter)
    : Control(parent)
    , m_diameter(diameter) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

// Name and look are compared separately, so a new name alone doesn't repaint.
void RoundButton::show(const QString &icon, const QString &name, bool isRed) {
    if (accessibleName() != name) {
        setAccessibleName(name);
        setToolTip(name);
    }
    if (m_icon == icon && m_isRed == isRed)
        return;
    m_icon = icon;
    m_isRed = isRed;
    update();
}

void RoundButton::setDiameter(int diameter) {
    m_diameter = diameter;
    update();
}

// A diameter of 52 gives 52 + 2 * 4 = 60.
QSize RoundButton::sizeHint() const {
    return QSize(m_diameter, m_diameter) + QSize(2 * Margin, 2 * Margin);
}

// Takes a press within the circle or within a centred square of TouchSize, whichever reaches
// further in that direction.
bool RoundButton::beginTracking(const Touch &touch) {
    const QPointF way = touch.position - QRectF(rect()).center();
    // A small one is as easy to hit as any other button.
    constexpr double Least = Theme::TouchSize / 2.0;
    return std::hypot(way.x(), way.y()) <= m_diameter / 2.0 ||
           std::max(std::abs(way.x()), std::abs(way.y())) <= Least;
}

void RoundButton::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF ground((width() - m_diameter) / 2.0, (height() - m_diameter) / 2.0, m_diameter, m_diameter);
    const double radius = m_diameter / 2.0;
    const Theme::Color color = !isEnabled() ? Theme::Color::Fill
                               : m_isRed    ? Theme::Color::Record
                                            : Theme::Color::Accent;
    fillRounded(painter, ground, radius, Theme::color(color));
    // Only the strength of the overlay is used, in black, over the filled circle.
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, ground, radius, QColor(0, 0, 0, over.alpha()));
    const Theme::Color content = !isEnabled() ? Theme::Color::TertiaryLabel
                                 : m_isRed    ? Theme::Color::OnRecord
                                              : Theme::Color::OnAccent;
    // Above the usual diameter the icon's share is smaller: 52 gives round(28.08) = 28, and 60
    // gives round(26.4) = 26.
    const double size = std::round(m_diameter * (m_diameter > UsualDiameter ? LargeIconShare : IconShare));
    Icon::draw(painter, m_icon, {ground.center() - QPointF(size / 2, size / 2), QSizeF(size, size)},
        Theme::color(content));
    if (state() & Focused)
        drawFocusRing(painter, ground, radius);
}
