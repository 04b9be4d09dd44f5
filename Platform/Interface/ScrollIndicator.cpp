#include "Platform/Interface/ScrollIndicator.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Theme.h"

#include <QEvent>
#include <QMouseEvent>
#include <QScrollBar>

namespace {
constexpr int Width = 14, ThumbWidth = 6, ShortestThumb = 32, Margin = 3;
}

ScrollIndicator::ScrollIndicator(QAbstractScrollArea *area)
    : QWidget(area)
    , m_area(area) {
    area->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->installEventFilter(this);
    auto *bar = area->verticalScrollBar();
    connect(bar, &QScrollBar::valueChanged, this, [this] { appear(); });
    connect(bar, &QScrollBar::rangeChanged, this, [this] { place(); });
    place();
}

bool ScrollIndicator::eventFilter(QObject *watched, QEvent *event) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutDirectionChange)
        place();
    return QWidget::eventFilter(watched, event);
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

void ScrollIndicator::enterEvent(QEnterEvent *event) {
    QWidget::enterEvent(event);
    appear();
}

void ScrollIndicator::leaveEvent(QEvent *event) {
    QWidget::leaveEvent(event);
    fadeLater();
}
