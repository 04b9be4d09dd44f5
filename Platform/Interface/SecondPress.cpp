#include "Platform/Interface/SecondPress.h"

#include "Platform/Interface/Control.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/Typing.h"
#include "Platform/Interface/Window.h"

#include <QApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPointer>
#include <QWidget>
#include <QWindow>

#include <memory>

namespace {
bool isText(const QWidget *widget) {
    return widget && widget->testAttribute(Qt::WA_InputMethodEnabled);
}

/// What lies there. A press beside a menu closes it, and is meant for what is beneath.
QWidget *widgetAt(const QPoint &place, const QWindow &system) {
    QWidget *window = QApplication::activePopupWidget();
    if (!window)
        window = QWidget::find(system.winId());
    while (window && window->windowType() == Qt::Popup && !window->geometry().contains(place))
        window = window->parentWidget() ? window->parentWidget()->window() : nullptr;
    QWidget *child = window ? window->childAt(window->mapFromGlobal(place)) : nullptr;
    return child ? child : window;
}

/// What a press there is meant for. One beside a popover closes it, but what is beneath isn't dark.
QWidget *meantAt(const QPoint &place, const QWindow &system) {
    QWidget *met = widgetAt(place, system);
    const auto *host = dynamic_cast<PresentationHost *>(met);
    // What has opened it would open it again.
    if (!host || !host->isPopover() || host->pointsAt(host->mapFromGlobal(place)))
        return met;
    const QWidget *root = Window::around(met)->rootViewController()->view();
    return root->childAt(root->mapFromGlobal(place));
}

class Watch : public QObject {
public:
    using QObject::QObject;
    void forget() { m_isOther = true; }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        if (event->type() == QEvent::TouchCancel)
            m_isTakenAway = true;
        // Before the keyboard goes to what is pressed.
        if (watched->isWindowType())
            return isAstray(*static_cast<QWindow *>(watched), event);
        if (!watched->isWidgetType())
            return false;
        const bool isRelease = event->type() == QEvent::MouseButtonRelease;
        if (isRelease && std::exchange(m_isTakenAway, false)) {
            endPress(watched, *static_cast<QMouseEvent *>(event));
            event->accept();
            return true;
        }
        if (qobject_cast<QMenu *>(watched) && (isRelease || event->type() == QEvent::MouseMove))
            return !qobject_cast<QMenu *>(m_first) && Control::isFinger(static_cast<QMouseEvent *>(event));
        // Qt counts two fingers' taps at different places, too, and on some desktops every second tap.
        if (event->type() != QEvent::MouseButtonDblClick || m_isDouble)
            return false;
        sendPress(watched, *static_cast<QMouseEvent *>(event));
        event->accept();
        return true;
    }

private:
    /// In milliseconds: who isn't sure that the first press was taken presses again before looking.
    static constexpr quint64 LongestDoubt = 1000;

    bool isAstray(QWindow &window, const QEvent *event) {
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
            m_isTakenAway = false;
            m_astray.reset();
            return isPressAstray(window, *static_cast<const QMouseEvent *>(event));
        case QEvent::MouseButtonRelease: {
            const auto *mouse = static_cast<const QMouseEvent *>(event);
            // Whoever scrolls, or holds it until something else comes, has seen what lies there.
            if (!m_lifted && isNear(*mouse, m_place) && isInFirst(meantAt(m_place, window)))
                m_lifted = mouse->timestamp();
            return false;
        }
        case QEvent::MouseMove: {
            const auto *mouse = static_cast<const QMouseEvent *>(event);
            // Whoever drags has, too: a finger scrolls what its tap has opened.
            if (m_astray && mouse->buttons() && !isNear(*mouse, m_astray->globalPosition())) {
                m_lifted = 0;
                sendPress(&window, *std::exchange(m_astray, nullptr));
            }
            return false;
        }
        case QEvent::Wheel:
            m_lifted = 0;
            return false;
        case QEvent::KeyPress:
            return isKeyAstray(*static_cast<const QKeyEvent *>(event));
        case QEvent::KeyRelease:
            if (const auto *key = static_cast<const QKeyEvent *>(event); !m_lifted && key->key() == m_with)
                m_lifted = key->timestamp();
            return false;
        default:
            return false;
        }
    }

    bool isPressAstray(const QWindow &window, const QMouseEvent &press) {
        // Of a double click whose press was taken.
        if (press.type() == QEvent::MouseButtonDblClick && !m_lifted)
            return false;
        const QPoint place = press.globalPosition().toPoint();
        QWidget *pressed = widgetAt(place, window);
        const bool isAgain = m_lifted && m_with == int(press.button()) && isNear(press, m_place);
        // A text gets a button that clears it while it's edited.
        const bool isNew = pressed != m_first && widgetAt(m_place, window) != m_first &&
                           (isText(m_first) || !isInFirst(pressed));
        m_isDouble = isAgain && press.timestamp() - m_time <= quint64(QApplication::doubleClickInterval());
        if (m_isDouble ? isNew || m_isOther : isAgain && isNew && !isInSameBar(pressed) && isInDoubt(press)) {
            m_astray.reset(press.clone());
            return true;
        }
        begin(meantAt(place, window), press.button(), press);
        m_place = place;
        return false;
    }

    bool isKeyAstray(const QKeyEvent &key) {
        QWidget *focused = QApplication::focusWidget();
        const bool isAgain =
            Typing::isPress(key) && key.key() == m_with && (key.isAutoRepeat() || isInDoubt(key));
        // A text that stays leads on: to the next one, to what it has found, to Done.
        const bool isMeant = isText(m_first)
                                 ? m_first->isVisible() && (isText(focused) || showsFocus(focused))
                                 : isInSameBar(focused);
        if (isAgain && focused != m_first && !isMeant)
            return true;
        if (!key.isAutoRepeat())
            begin(focused, key.key(), key);
        return false;
    }

    void begin(QWidget *pressed, int with, const QInputEvent &event) {
        m_first = pressed;
        m_around = pressed ? pressed->parentWidget() : nullptr;
        m_with = with;
        m_time = event.timestamp();
        m_lifted = 0;
        m_isOther = false;
    }
    bool isInDoubt(const QInputEvent &event) const {
        return m_lifted && event.timestamp() - m_lifted <= LongestDoubt;
    }
    static bool isNear(const QMouseEvent &mouse, const QPointF &place) {
        constexpr double SamePlace = 20;
        return (mouse.globalPosition() - place).manhattanLength() <= SamePlace;
    }
    bool isInFirst(const QWidget *widget) const {
        return widget == m_first || (m_first && m_first->isAncestorOf(widget));
    }
    /// One button after the other there is meant: twice back.
    bool isInSameBar(const QWidget *pressed) const {
        return m_around && pressed && pressed->parentWidget() == m_around;
    }

    /// Also of a double click.
    static void sendPress(QObject *pressed, const QMouseEvent &mouse) {
        QMouseEvent press(QEvent::MouseButtonPress, mouse.position(), mouse.scenePosition(),
            mouse.globalPosition(), mouse.button(), mouse.buttons(), mouse.modifiers(), mouse.source(),
            mouse.pointingDevice());
        press.setTimestamp(mouse.timestamp());
        QCoreApplication::sendEvent(pressed, &press);
    }

    // Qt reports it as lifted where it was.
    static void endPress(QObject *pressed, const QMouseEvent &lifted) {
        if (auto *control = dynamic_cast<Control *>(pressed)) {
            control->cancelTracking();
            return;
        }
        constexpr QPointF Outside(-1e5, -1e5);
        QMouseEvent outside(QEvent::MouseButtonRelease, Outside, Outside, Outside, lifted.button(),
            lifted.buttons(), lifted.modifiers(), lifted.source(), lifted.pointingDevice());
        QCoreApplication::sendEvent(pressed, &outside);
    }

    // Of the last press that did something: what it met, and what that lies in.
    QPointer<QWidget> m_first, m_around;
    /// A key or a button.
    int m_with = 0;
    QPoint m_place;
    quint64 m_time = 0;
    /// None while it is down, nor from remote keyboards that tell no time.
    quint64 m_lifted = 0;
    /// The last one, if it did nothing.
    std::unique_ptr<QMouseEvent> m_astray;
    bool m_isOther = false, m_isDouble = false, m_isTakenAway = false;
};

QPointer<Watch> &theWatch() {
    static QPointer<Watch> watch;
    return watch;
}
} // namespace

void SecondPress::watch() {
    if (theWatch())
        return;
    theWatch() = new Watch(qApp);
    qApp->installEventFilter(theWatch());
}

void SecondPress::ignore() {
    if (theWatch())
        theWatch()->forget();
}
