/*
 * Draws a short text in a capsule whose colours follow its state. The text determines the width,
 * while the height is the same for all items, so setOriginalText has to renew both layout and
 * painting.
 */
#include "InHouseLibrary/Interface/Controls/KTUIItemView.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Interface/Theme.h"

#include <cmath>

namespace {
constexpr int Padding = 10;
}

KTUIItemView::KTUIItemView(const QString &text, QWidget *parent)
    : Control(parent) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    setFocusPolicy(Qt::NoFocus);
    setCursor(Qt::ArrowCursor);
    setOriginalText(text);
}

void KTUIItemView::setOriginalText(const QString &text) {
    m_text = text;
    setAccessibleName(text);
    // The width in sizeHint depends on the text, so the layout must ask again.
    updateGeometry();
    update();
}

int KTUIItemView::usualHeight() {
    return Theme::heightFor(25, 17);
}

QSize KTUIItemView::sizeHint() const {
    const QFontMetricsF metrics(Theme::font(Theme::TextStyle::Name));
    // Rounded up so the text isn't cut: 40.2 becomes 41, and with 10 on either side 61.
    return {int(std::ceil(metrics.horizontalAdvance(m_text))) + 2 * Padding, usualHeight()};
}

void KTUIItemView::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    const auto ground = isSelected() ? Theme::Color::Accent : Theme::Color::Tint;
    // Being disabled outweighs being selected for the text, while the ground still shows the
    // selection.
    const auto text = !isEnabled()   ? Theme::Color::TertiaryLabel
                      : isSelected() ? Theme::Color::OnAccent
                                     : Theme::Color::Accent;
    // A radius of half the height makes the ends semicircles.
    fillRounded(painter, rect(), height() / 2.0, Theme::color(ground));
    // Painted between ground and text, so it tints the ground but leaves the text clear.
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, rect(), height() / 2.0, over);
    drawText(painter, QRectF(rect()).adjusted(Padding, 0, -Padding, 0), m_text,
        Theme::font(Theme::TextStyle::Name), Theme::color(text), Qt::AlignCenter);
}
