#include "Platform/Interface/SecondPress.h"

#include "Platform/Interface/Control.h"

#include <QApplication>
#include <QMenu>
#include <QMouseEvent>
#include <QPointer>
#include <QWidget>

namespace {
class Watch : public QObject {
public:
    using QObject::QObject;
    void forget() { m_first = nullptr; }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        const bool isSecond = event->type() == QEvent::MouseButtonDblClick;
        if (event->type() == QEvent::TouchCancel)
            m_isTakenAway = true;
        if (event->type() == QEvent::MouseButtonPress)
            m_isTakenAway = false;
        if (event->type() == QEvent::MouseButtonRelease && watched->isWidgetType() &&
            std::exchange(m_isTakenAway, false)) {
            endPress(watched, *static_cast<QMouseEvent *>(event));
            event->accept();
            return true;
        }
        const bool isMenu = qobject_cast<QMenu *>(watched);
        if (isMenu && (event->type() == QEvent::MouseMove || event->type() == QEvent::MouseButtonRelease))
            return !m_isMenuPressed && Control::isFinger(static_cast<QMouseEvent *>(event));
        if ((event->type() != QEvent::MouseButtonPress && !isSecond) || !watched->isWidgetType())
            return false;
        m_isMenuPressed = isMenu;
        // What one widget leaves alone goes on to those around it.
        const auto time = static_cast<QMouseEvent *>(event)->timestamp();
        const bool isHandedOn = time == m_time && event->type() == m_type && m_last &&
                                static_cast<QWidget *>(watched)->isAncestorOf(m_last);
        m_time = time;
        m_type = event->type();
        m_last = static_cast<QWidget *>(watched);
        if (isHandedOn)
            return false;
        // Qt counts two fingers' taps at different places, too.
        constexpr double SamePlace = 20;
        const QPointF place = static_cast<QMouseEvent *>(event)->globalPosition();
        const bool isSamePlace = m_hasFirst && (place - m_firstPlace).manhattanLength() <= SamePlace &&
                                 time - m_firstTime <= quint64(QApplication::doubleClickInterval());
        if (isSecond && isSamePlace)
            return m_first != watched;
        m_hasFirst = true;
        m_first = m_last;
        m_firstPlace = place;
        m_firstTime = time;
        if (!isSecond)
            return false;
        // On some desktops, every second tap counts as one.
        const auto *mouse = static_cast<QMouseEvent *>(event);
        QMouseEvent press(QEvent::MouseButtonPress, mouse->position(), mouse->scenePosition(),
            mouse->globalPosition(), mouse->button(), mouse->buttons(), mouse->modifiers(), mouse->source(),
            mouse->pointingDevice());
        press.setTimestamp(time);
        QCoreApplication::sendEvent(watched, &press);
        event->accept();
        return true;
    }

private:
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

    QPointer<QWidget> m_first, m_last;
    QEvent::Type m_type = QEvent::None;
    quint64 m_time = 0, m_firstTime = 0;
    QPointF m_firstPlace;
    bool m_hasFirst = false, m_isMenuPressed = false, m_isTakenAway = false;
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
