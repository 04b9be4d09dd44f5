#include "Platform/Interface/Control.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Hover.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/MainLoop.h"

#include <QAbstractScrollArea>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QPointingDevice>
#include <QStyle>
#include <QToolTip>

namespace {
QPointer<Control> &trackedControl() {
    static QPointer<Control> control;
    return control;
}
} // namespace

Control *Control::tracked() {
    Control *control = trackedControl();
    return control && control->isTracking() ? control : nullptr;
}

Control::Control(QWidget *parent)
    : QWidget(parent) {
    Accessibility::install();
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::TabFocus);
}

void Control::addHandler(unsigned events, std::function<void()> handler) {
    m_handlers.push_back(std::make_shared<Handler>(Handler{events, std::move(handler)}));
}

void Control::sendEvents(unsigned events) {
    const auto handlers = m_handlers;
    const QPointer self(this);
    for (unsigned event = 1; event != 0 && event <= events; event <<= 1) {
        if (!(events & event))
            continue;
        for (const auto &handler : handlers) {
            if (handler->events & event)
                handler->call();
            if (!self)
                return;
        }
    }
}

unsigned Control::state() const {
    return (m_isHighlighted ? Highlighted : Normal) | (isEnabled() ? Normal : Disabled) |
           (m_isSelected ? Selected : Normal) | (m_showsFocus && hasFocus() ? Focused : Normal);
}

void Control::setHighlighted(bool isHighlighted) {
    if (std::exchange(m_isHighlighted, isHighlighted) != isHighlighted)
        stateChanged();
}

void Control::setSelected(bool isSelected) {
    if (std::exchange(m_isSelected, isSelected) == isSelected)
        return;
    stateChanged();
    accessibleValueChanged();
}

bool Control::isHovered() const {
    return isEnabled() && Hover::isAt(this);
}

void Control::setShowsFocus(bool shows) {
    if (std::exchange(m_showsFocus, shows) != shows && hasFocus())
        stateChanged();
}

void Control::cancelTracking() {
    if (!std::exchange(m_isTracking, false))
        return;
    m_isTouchInside = false;
    const QPointer self(this);
    trackingCancelled();
    if (!self)
        return;
    setHighlighted(false);
    tellContainer(&ControlContainer::controlWasReleased);
    sendEvents(TouchCancel);
}

void Control::tellContainer(void (ControlContainer::*call)()) const {
    for (QWidget *around = parentWidget(); around; around = around->parentWidget()) {
        if (auto *container = dynamic_cast<ControlContainer *>(around)) {
            (container->*call)();
            return;
        }
    }
}

bool Control::isInScrollArea() const {
    for (const QWidget *around = parentWidget(); around; around = around->parentWidget()) {
        if (qobject_cast<const QAbstractScrollArea *>(around))
            return true;
    }
    return false;
}

bool Control::isFinger(const QMouseEvent *event) {
    const auto *device = event->pointingDevice();
    return device && device->type() == QInputDevice::DeviceType::TouchScreen;
}

void Control::activate() {
    if (isEnabled())
        sendEvents(PrimaryAction);
}

void Control::endTracking(const Touch &) {
    if (isTouchInside())
        activate();
}

void Control::accessibleValueChanged() {
    if (!QAccessible::isActive())
        return;
    if (const auto range = accessibleRange()) {
        QAccessibleValueChangeEvent event(this, range->value);
        QAccessible::updateAccessibility(&event);
    } else {
        QAccessible::State changed;
        changed.checked = true;
        QAccessibleStateChangeEvent event(this, changed);
        QAccessible::updateAccessibility(&event);
    }
}

void Control::sayValue() {
    constexpr double RestSeconds = 0.2;
    static auto &saying = *new Timer;
    if (Accessibility::isActive() && !accessibleValue().isEmpty())
        saying = MainLoop::shared().after(RestSeconds, [self = QPointer(this)] {
            if (self)
                Accessibility::announce(self->accessibleValue());
        });
}

QColor Control::overlay() const {
    QColor fill = Theme::color(Theme::Color::Fill);
    if (m_isHighlighted)
        fill.setAlphaF(fill.alphaF() * 2);
    else if (!isHovered())
        fill.setAlpha(0);
    return fill;
}

Touch Control::touchOf(const QMouseEvent *event) {
    const Touch touch{event->position(), m_lastPosition, MainLoop::shared().uptime(), isFinger(event)};
    m_lastPosition = touch.position;
    return touch;
}

// Qt would lay it over what stands beside the pointer.
static void showToolTip(QWidget &control) {
    constexpr int Gap = 4;
    QWidget *window = control.window();
    const QPoint place = control.mapTo(window, QPoint());
    const int height = QFontMetrics(QToolTip::font()).height() +
                       2 * control.style()->pixelMetric(QStyle::PM_ToolTipLabelFrameWidth);
    const bool isAbove = place.y() + control.height() / 2 > window->height() / 2;
    const int top = isAbove ? place.y() - height - Gap : place.y() + control.height() + Gap;
    // Qt moves it down and to the side by the size of a pointer.
    QToolTip::showText(
        window->mapToGlobal(QPoint(place.x(), top)) - QPoint(2, 16), control.toolTip(), window);
}

bool Control::event(QEvent *event) {
    if (event->type() == QEvent::ToolTip && !toolTip().isEmpty()) {
        showToolTip(*this);
        return true;
    }
    if (event->type() == QEvent::HoverEnter || event->type() == QEvent::HoverLeave)
        update();
    if (event->type() == QEvent::UngrabMouse)
        cancelTracking();
    if (event->type() == QEvent::KeyPress)
        setShowsFocus(true);
    return QWidget::event(event);
}

void Control::mousePressEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton || m_isTracking) {
        event->ignore();
        return;
    }
    m_firstPosition = m_lastPosition = event->position();
    const QPointer self(this);
    const Touch touch = touchOf(event);
    const bool isTaken = beginTracking(touch);
    if (!self)
        return;
    if (!isTaken) {
        event->ignore();
        return;
    }
    m_isTracking = m_isTouchInside = true;
    trackedControl() = this;
    setHighlighted(true);
    tellContainer(&ControlContainer::controlWasPressed);
    sendEvents(TouchDown);
    if (self && m_isTracking)
        trackingBegan(touch);
}

void Control::mouseMoveEvent(QMouseEvent *event) {
    if (!m_isTracking) {
        event->ignore();
        return;
    }
    const Touch touch = touchOf(event);
    const QPointF way = touch.position - m_firstPosition;
    if (touch.isFinger && std::abs(way.y()) > Touch::Slop && std::abs(way.y()) > std::abs(way.x()) &&
        yieldsToScrolling() && isInScrollArea()) {
        cancelTracking();
        event->ignore();
        return;
    }
    const bool isInside = rect().contains(touch.position.toPoint());
    const QPointer self(this);
    const bool goesOn = continueTracking(touch);
    if (!self || !m_isTracking)
        return;
    if (!goesOn) {
        cancelTracking();
        return;
    }
    const bool wasInside = std::exchange(m_isTouchInside, isInside);
    unsigned events = isInside ? DragInside : DragOutside;
    if (isInside != wasInside)
        events |= isInside ? DragEnter : DragExit;
    sendEvents(events);
}

void Control::mouseReleaseEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton || !m_isTracking) {
        event->ignore();
        return;
    }
    const Touch touch = touchOf(event);
    m_isTouchInside = rect().contains(touch.position.toPoint());
    m_isTracking = false;
    const QPointer self(this);
    endTracking(touch);
    if (!self)
        return;
    setHighlighted(false);
    tellContainer(&ControlContainer::controlWasReleased);
    sendEvents(m_isTouchInside ? TouchUpInside : TouchUpOutside);
}

void Control::keyPressEvent(QKeyEvent *event) {
    switch (event->key()) {
    case Qt::Key_Escape:
        if (!m_isTracking)
            break;
        cancelTracking();
        return;
    case Qt::Key_Space:
    case Qt::Key_Select:
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (!event->isAutoRepeat())
            activate();
        return;
    default:
        break;
    }
    QWidget::keyPressEvent(event);
}

void Control::changeEvent(QEvent *event) {
    QWidget::changeEvent(event);
    if (event->type() != QEvent::EnabledChange)
        return;
    if (!isEnabled())
        cancelTracking();
    stateChanged();
}

void Control::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    cancelTracking();
}

void Control::focusInEvent(QFocusEvent *event) {
    // A window that comes back, or a menu that closes, changes nothing about who had the keyboard.
    if (event->reason() != Qt::ActiveWindowFocusReason && event->reason() != Qt::PopupFocusReason)
        m_showsFocus = event->reason() != Qt::MouseFocusReason;
    QWidget::focusInEvent(event);
    stateChanged();
}

void Control::focusOutEvent(QFocusEvent *event) {
    QWidget::focusOutEvent(event);
    stateChanged();
}
