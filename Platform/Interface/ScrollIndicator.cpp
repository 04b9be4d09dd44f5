#include "Platform/Interface/ScrollIndicator.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QCoreApplication>
#include <QEvent>
#include <QMouseEvent>
#include <QScrollBar>
#include <QWheelEvent>
#include <QWindow>

namespace {
constexpr int Width = 14, ThumbWidth = 6, ShortestThumb = 32, Margin = 3;
}

ScrollIndicator::ScrollIndicator(QAbstractScrollArea *area)
    : QWidget(area)
    , m_area(area) {
    area->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->installEventFilter(this);
    area->viewport()->installEventFilter(this);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    auto *bar = area->verticalScrollBar();
    connect(bar, &QScrollBar::valueChanged, this, [this] { appear(); });
    connect(bar, &QScrollBar::rangeChanged, this, [this] { place(); });
    place();
}

bool ScrollIndicator::eventFilter(QObject *watched, QEvent *event) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutDirectionChange)
        place();
    if (event->type() == QEvent::Wheel && watched == m_area->viewport() &&
        followTouchPad(*static_cast<QWheelEvent *>(event)))
        return true;
    if (event->type() == QEvent::Show && window()->windowHandle())
        window()->windowHandle()->installEventFilter(this);
    // What lies beneath gets the finger. The mouse is there before it presses.
    if (event->type() == QEvent::TouchBegin)
        setAttribute(Qt::WA_TransparentForMouseEvents);
    if (event->type() == QEvent::MouseMove) {
        const auto *mouse = static_cast<QMouseEvent *>(event);
        if (!mouse->buttons() && mouse->source() == Qt::MouseEventNotSynthesized)
            setAttribute(Qt::WA_TransparentForMouseEvents,
                !rect().contains(mapFromGlobal(mouse->globalPosition().toPoint())));
    }
    return QWidget::eventFilter(watched, event);
}

bool ScrollIndicator::followTouchPad(const QWheelEvent &event) {
    // Qt would take a finger's width for a notch of a wheel. Wheels turn by whole notches, and their events
    // have no phase.
    constexpr int Notch = 120;
    const int turn = event.angleDelta().y();
    const bool hasPhase = event.phase() != Qt::NoScrollPhase;
    if ((!hasPhase && turn % Notch == 0) || event.modifiers())
        return false;
    // X11 drops what is less than a pixel.
    constexpr double PixelsInNotch = 15;
    const int pixels = event.pixelDelta().y();
    m_left -= pixels || hasPhase ? pixels : turn * PixelsInNotch / Notch;
    auto *bar = m_area->verticalScrollBar();
    const int before = bar->value(), way = int(m_left);
    m_left -= way;
    bar->setValue(before + way);
    // At its end, what is around it may scroll.
    return way == 0 || bar->value() != before;
}

void ScrollIndicator::place() {
    const auto *bar = m_area->verticalScrollBar();
    const bool isMirrored = m_area->layoutDirection() == Qt::RightToLeft;
    setVisible(bar->maximum() > bar->minimum());
    setGeometry(isMirrored ? 0 : m_area->width() - Width, 0, Width, m_area->height());
    raise();
}

QRectF ScrollIndicator::thumb() const {
    const auto *bar = m_area->verticalScrollBar();
    const double range = bar->maximum() - bar->minimum(), room = height() - 2 * Margin;
    const double length =
        std::clamp(room * bar->pageStep() / (range + bar->pageStep()), double(ShortestThumb), room);
    const double top = range > 0 ? (room - length) * (bar->value() - bar->minimum()) / range : 0;
    return {(Width - ThumbWidth) / 2.0, Margin + top, ThumbWidth, length};
}

void ScrollIndicator::appear() {
    m_fading.stop();
    m_opacity = 1;
    update();
    fadeLater();
}

void ScrollIndicator::fadeLater() {
    m_rest = MainLoop::shared().after(0.8, [this] {
        if (underMouse() || m_grip >= 0)
            return;
        m_fading = Animation::start(Theme::ScreenDuration, [this](double way) {
            m_opacity = 1 - way;
            update();
        });
    });
}

void ScrollIndicator::paintEvent(QPaintEvent *) {
    if (m_opacity <= 0)
        return;
    QPainter painter(this);
    painter.setOpacity(m_opacity * (underMouse() || m_grip >= 0 ? 1 : 0.6));
    fillRounded(painter, thumb(), ThumbWidth / 2.0, Theme::color(Theme::Color::TertiaryLabel));
}

void ScrollIndicator::mousePressEvent(QMouseEvent *event) {
    const QRectF place = thumb();
    const double y = event->position().y();
    m_grip = y >= place.top() && y <= place.bottom() ? y - place.top() : place.height() / 2;
    mouseMoveEvent(event);
}

void ScrollIndicator::mouseMoveEvent(QMouseEvent *event) {
    auto *bar = m_area->verticalScrollBar();
    const double room = height() - 2 * Margin - thumb().height();
    if (m_grip >= 0 && room > 0)
        bar->setValue(bar->minimum() + int((event->position().y() - m_grip - Margin) / room *
                                           (bar->maximum() - bar->minimum())));
}

void ScrollIndicator::mouseReleaseEvent(QMouseEvent *) {
    m_grip = -1;
    fadeLater();
}

void ScrollIndicator::wheelEvent(QWheelEvent *event) {
    // The area heeds only the wheel over its viewport.
    if (!followTouchPad(*event))
        QCoreApplication::sendEvent(m_area->verticalScrollBar(), event);
}

void ScrollIndicator::enterEvent(QEnterEvent *event) {
    QWidget::enterEvent(event);
    appear();
}

void ScrollIndicator::leaveEvent(QEvent *event) {
    QWidget::leaveEvent(event);
    fadeLater();
}
