/*
 * Draws a thin ring with a thicker arc on it, which turns while the progress is negative and
 * otherwise grows with it. Showing, starting, stopping and setting the progress all go through
 * turn(), which replaces the timer according to the present state. The timer only asks for
 * repaints; the angle comes from the main loop's clock.
 */
#include "Platform/Interface/ActivityIndicator.h"

#include "Platform/Interface/Theme.h"

#include <QPainter>

#include <cmath>

ActivityIndicator::ActivityIndicator(QWidget *parent)
    : QWidget(parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void ActivityIndicator::startAnimating() {
    m_isAnimating = true;
    turn();
    update();
}

void ActivityIndicator::stopAnimating() {
    m_isAnimating = false;
    turn();
    update();
}

void ActivityIndicator::setProgress(double progress) {
    m_progress = progress;
    turn();
    update();
}

void ActivityIndicator::setColor(Theme::Color color) {
    m_color = color;
    update();
}

void ActivityIndicator::turn() {
    m_timer.invalidate();
    if (isVisible() && m_isAnimating && m_progress < 0 && Theme::appearance().animates)
        m_timer = MainLoop::shared().repeat(1 / 30.0, [this] { update(); });
}

void ActivityIndicator::showEvent(QShowEvent *event) {
    QWidget::showEvent(event);
    turn();
}

void ActivityIndicator::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    m_timer.invalidate();
}

void ActivityIndicator::paintEvent(QPaintEvent *) {
    if (!m_isAnimating)
        return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    // The arc's pen is 3 wide and reaches 1.5 beyond the ring on each side.
    const double size = std::min(width(), height()) - 3;
    const QRectF ring((width() - size) / 2, (height() - size) / 2, size, size);
    const QColor color = Theme::color(m_color);
    painter.setPen(QPen(color, 1));
    painter.drawEllipse(ring);
    const bool isKnown = m_progress >= 0;
    const double start = isKnown || !m_timer.isValid() ? 0 : std::fmod(MainLoop::shared().uptime(), 1.0);
    const double part = isKnown ? std::min(m_progress, 1.0) : 0.3;
    painter.setPen(QPen(color, 3, Qt::SolidLine, Qt::FlatCap));
    // Qt counts sixteenths of a degree counterclockwise from three o'clock: a progress of 0.25
    // gives 1440 and -1440, a quarter clockwise from the top.
    painter.drawArc(ring, int((90 - start * 360) * 16), int(-part * 360 * 16));
}
