/*
 * Shows a row of dots and turns swipes, clicks and arrow keys into page changes. Pages count from
 * 0 inside, but adjustTo() and accessibleRange() count from 1, so callers pass m_page + 1 plus the
 * step. User input goes through adjustTo(), which sends ValueChanged if the page has changed;
 * setCurrentPage() sends none itself.
 */
#include "InHouseLibrary/Interface/Controls/KTUIPageControl.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QKeyEvent>

namespace {
constexpr int DotSize = 8, DotStep = 16;
// A movement that is longer turns the page the way it goes.
constexpr double SwipeLength = 30;
} // namespace

KTUIPageControl::KTUIPageControl(QWidget *parent)
    : Control(parent) {
    setNumberOfPages(0);
}

void KTUIPageControl::setNumberOfPages(int count) {
    m_count = std::max(0, count);
    // If m_page is 4 and the count becomes 3, it becomes 2; without pages it is 0.
    m_page = std::clamp(m_page, 0, std::max(0, m_count - 1));
    setFocusPolicy(m_count > 1 ? Qt::TabFocus : Qt::NoFocus);
    updateGeometry();
    update();
}

void KTUIPageControl::setCurrentPage(int page) {
    m_page = std::clamp(page, 0, std::max(0, m_count - 1));
    accessibleValueChanged();
    update();
}

QSize KTUIPageControl::sizeHint() const {
    return {m_count * DotStep + DotSize, Theme::TouchSize};
}

std::optional<Control::Range> KTUIPageControl::accessibleRange() const {
    return Range{double(m_page + 1), 1, double(std::max(1, m_count)), 1};
}

void KTUIPageControl::adjustTo(double value) {
    const int before = m_page;
    if (!isEnabled())
        return;
    setCurrentPage(int(std::lround(value)) - 1);
    if (m_page != before)
        sendEvents(ValueChanged);
}

// For 3 pages in a width of 100, the first dot starts at (100 - 32 - 8) / 2 = 30, the others at 46
// and 62. Where reading goes from right to left, page 0 is at 62.
QRectF KTUIPageControl::dotRect(int page) const {
    const int place = layoutDirection() == Qt::RightToLeft ? m_count - 1 - page : page;
    const double left = (width() - (m_count - 1) * DotStep - DotSize) / 2.0;
    return {left + place * DotStep, (height() - DotSize) / 2.0, DotSize, DotSize};
}

bool KTUIPageControl::beginTracking(const Touch &touch) {
    m_start = touch.position.x();
    return m_count > 1;
}

// Moving or clicking right means the next page, or the one before where reading goes from right to
// left. A click on the present dot does nothing, and the page stops at both ends.
void KTUIPageControl::endTracking(const Touch &touch) {
    const double way = touch.position.x() - m_start;
    const bool isReversed = layoutDirection() == Qt::RightToLeft;
    if (std::abs(way) > SwipeLength)
        adjustTo(m_page + 1 + ((way > 0) != isReversed ? 1 : -1));
    else if (isTouchInside() && !dotRect(m_page).contains(touch.position))
        adjustTo(m_page + 1 + ((touch.position.x() > dotRect(m_page).center().x()) != isReversed ? 1 : -1));
}

void KTUIPageControl::keyPressEvent(QKeyEvent *event) {
    const bool isArrow = event->key() == Qt::Key_Left || event->key() == Qt::Key_Right;
    const int step = (event->key() == Qt::Key_Right) != (layoutDirection() == Qt::RightToLeft) ? 1 : -1;
    // At the end, the keys are for whoever is around.
    if (!isArrow || m_page + step < 0 || m_page + step >= m_count)
        return Control::keyPressEvent(event);
    adjustTo(m_page + 1 + step);
}

void KTUIPageControl::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    for (int page = 0; page < m_count; ++page)
        fillRounded(painter, dotRect(page), DotSize / 2.0,
            Theme::color(page == m_page ? Theme::Color::Accent : Theme::Color::QuaternaryLabel));
    if (state() & Focused)
        drawFocusRing(painter, dotRect(0).united(dotRect(m_count - 1)), DotSize / 2.0);
}
