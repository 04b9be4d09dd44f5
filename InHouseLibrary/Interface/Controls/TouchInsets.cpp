/*
 * Makes the area in which a view takes presses larger or smaller than the view, by filtering the
 * events of the view and its parent. A press outside the view but inside the area reaches the
 * parent, and is forwarded together with the moves and the release that follow. A press on the
 * view but outside the area is turned away.
 */
#include "InHouseLibrary/Interface/Controls/TouchInsets.h"

#include <QCoreApplication>
#include <QMouseEvent>

TouchInsets::TouchInsets(QWidget *view)
    : QObject(view)
    , m_view(view) {
    view->installEventFilter(this);
    watchParent();
}

void TouchInsets::watchParent() {
    if (m_parent)
        m_parent->removeEventFilter(this);
    m_parent = m_view->parentWidget();
    if (m_parent)
        m_parent->installEventFilter(this);
}

bool TouchInsets::contains(const QPoint &point) const {
    // Negative insets enlarge the area: -10 on each side makes a view 40 wide answer to 60.
    return m_view->isVisible() && m_view->isEnabled() &&
           m_view->rect().marginsRemoved(m_insets).contains(point);
}

bool TouchInsets::eventFilter(QObject *watched, QEvent *event) {
    const bool isPress =
        event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
    if (watched == m_view) {
        if (event->type() == QEvent::ParentChange)
            watchParent();
        // Forwarded events pass through this filter too and must get to the view.
        if (!isPress || m_forwards || contains(static_cast<QMouseEvent *>(event)->position().toPoint()))
            return false;
        // Being ignored, the press goes on to the parent.
        event->ignore();
        return true;
    }
    if (!isPress && event->type() != QEvent::MouseMove && event->type() != QEvent::MouseButtonRelease)
        return false;
    auto *mouse = static_cast<QMouseEvent *>(event);
    QPointF place = m_view->mapFrom(m_parent, mouse->position());
    // A press within the view's own bounds has come up from the view and must not be sent back.
    if (isPress)
        m_forwards = !m_view->rect().contains(place.toPoint()) && contains(place.toPoint());
    if (!m_forwards)
        return false;
    // To the view, all of the area is inside.
    if (contains(place.toPoint())) {
        // In a view 40 wide, 45 becomes 39. Outside the area the true place stays, so the view can
        // tell that the pointer has left.
        place.setX(std::clamp(place.x(), 0.0, m_view->width() - 1.0));
        place.setY(std::clamp(place.y(), 0.0, m_view->height() - 1.0));
    }
    QMouseEvent forwarded(mouse->type(), place, mouse->globalPosition(), mouse->button(), mouse->buttons(),
        mouse->modifiers(), mouse->pointingDevice());
    // Handling the event may delete the view, and this object with it.
    const QPointer self(this);
    QCoreApplication::sendEvent(m_view, &forwarded);
    if (self && (event->type() == QEvent::MouseButtonRelease || !forwarded.isAccepted()))
        m_forwards = false;
    event->accept();
    return true;
}
