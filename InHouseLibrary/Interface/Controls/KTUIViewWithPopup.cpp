#include "InHouseLibrary/Interface/Controls/KTUIViewWithPopup.h"

#include "InHouseLibrary/Interface/Controls/OwnedView.h"

#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QMouseEvent>

namespace {
// A finger that moves less is still.
constexpr double StillReach = 5;
// A finger beside the balloon's content still reaches it.
constexpr int PullIn = 10;
} // namespace

KTUIViewWithPopup::KTUIViewWithPopup(QWidget *contentView, QWidget *parent)
    : QWidget(parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setContentView(contentView);
}

KTUIViewWithPopup::~KTUIViewWithPopup() {
    delete m_popup;
}

void KTUIViewWithPopup::setContentView(QWidget *view) {
    if (!replaceOwnedView(m_content, view, this) || !view)
        return;
    view->setGeometry(rect());
    view->installEventFilter(this);
    for (auto *child : view->findChildren<QWidget *>())
        child->installEventFilter(this);
    if (m_popup)
        m_popup->setPointingToView(view);
    updateGeometry();
}

KTUIPopupView *KTUIViewWithPopup::popupView() {
    if (!m_popup)
        setPopupView(new KTUIPopupView);
    return m_popup;
}

void KTUIViewWithPopup::setPopupView(KTUIPopupView *popup) {
    if (popup == m_popup)
        return;
    const bool wasHidden = isPopupHidden();
    delete m_popup;
    m_popup = popup;
    if (!popup)
        return;
    popup->setParent(this);
    popup->hide();
    popup->setPointingToView(m_content);
    setPopupHidden(wasHidden);
}

void KTUIViewWithPopup::setPopupHidden(bool isHidden, bool animated) {
    if (isHidden == isPopupHidden())
        return;
    KTUIPopupView *popup = popupView();
    if (!isHidden)
        popup->setParent(m_superview ? m_superview.data() : window());
    popup->animatePopupVisible(!isHidden, animated ? m_duration : 0);
}

QSize KTUIViewWithPopup::sizeHint() const {
    return m_content ? m_content->sizeHint() : QSize(0, 0);
}

void KTUIViewWithPopup::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    if (m_content)
        m_content->setGeometry(rect());
    if (!isPopupHidden())
        m_popup->updatePosition();
}

void KTUIViewWithPopup::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    m_timer.invalidate();
    m_isHeldOpen = false;
    setPopupHidden(true);
}

bool KTUIViewWithPopup::eventFilter(QObject *watched, QEvent *event) {
    switch (event->type()) {
    case QEvent::ContextMenu:
        if (!m_canShowPopup)
            break;
        openToStay();
        return true;
    case QEvent::MouseButtonPress: {
        const auto *mouse = static_cast<QMouseEvent *>(event);
        if (mouse->button() != Qt::LeftButton || !m_canShowPopup)
            break;
        m_start = m_position = mouse->globalPosition();
        m_timer = MainLoop::shared().after(m_displayDelay, [this] { openByHolding(); });
        break;
    }
    case QEvent::MouseMove:
        m_position = static_cast<QMouseEvent *>(event)->globalPosition();
        if (!m_canMove && std::max(std::abs(m_position.x() - m_start.x()),
                              std::abs(m_position.y() - m_start.y())) > StillReach)
            m_timer.invalidate();
        if (!m_isHeldOpen)
            break;
        forward(QEvent::MouseMove, m_position);
        return true;
    case QEvent::MouseButtonRelease: {
        m_timer.invalidate();
        if (!std::exchange(m_isHeldOpen, false))
            break;
        const QPointer self(this);
        forward(QEvent::MouseButtonRelease, static_cast<QMouseEvent *>(event)->globalPosition());
        if (self && m_hidesWhenTouchUp)
            setPopupHidden(true, true);
        return true;
    }
    default:
        break;
    }
    return QWidget::eventFilter(watched, event);
}

void KTUIViewWithPopup::openByHolding() {
    m_timer.invalidate();
    // The press is the balloon's from now on.
    Control *pressed = Control::tracked();
    const QPointer self(this);
    if (pressed && m_content && (pressed == m_content || m_content->isAncestorOf(pressed)))
        pressed->cancelTracking();
    if (!self)
        return;
    m_isHeldOpen = true;
    popupView()->setDismissOnTouchUp(false);
    m_popup->setDismissOnTouchOutside(!m_hidesWhenTouchUp);
    setPopupHidden(false, true);
    forward(QEvent::MouseMove, m_position);
}

void KTUIViewWithPopup::openToStay() {
    m_timer.invalidate();
    popupView()->setDismissOnTouchUp(true);
    m_popup->setDismissOnTouchOutside(true);
    setPopupHidden(false, true);
    for (auto *inside : m_popup->findChildren<QWidget *>()) {
        if (inside->focusPolicy() & Qt::TabFocus) {
            inside->setFocus(Qt::PopupFocusReason);
            break;
        }
    }
}

Control *KTUIViewWithPopup::controlAt(const QPointF &globalPosition) const {
    QWidget *content = m_popup ? m_popup->contentView() : nullptr;
    if (!content || !m_hidesWhenTouchUp)
        return nullptr;
    QPoint place = content->mapFromGlobal(globalPosition).toPoint();
    const auto direction = m_popup->pointingDirection();
    const bool isUpright =
        direction == KTUIPopupView::Direction::Down || direction == KTUIPopupView::Direction::Up;
    const auto pull = [](int value, int length, int balloon) {
        return value < 0 && value > -length         ? PullIn
               : value >= length && value < balloon ? length - PullIn
                                                    : value;
    };
    if (isUpright)
        place.setY(pull(place.y(), content->height(), m_popup->height()));
    else
        place.setX(pull(place.x(), content->width(), m_popup->width()));
    if (!content->rect().contains(place))
        return nullptr;
    QWidget *hit = content->childAt(place) ? content->childAt(place) : content;
    while (hit != m_popup && !dynamic_cast<Control *>(hit))
        hit = hit->parentWidget();
    return hit == m_popup ? nullptr : static_cast<Control *>(hit);
}

void KTUIViewWithPopup::forward(QEvent::Type type, const QPointF &globalPosition) {
    Control *target = controlAt(globalPosition);
    const auto send = [&](QEvent::Type sent, Qt::MouseButtons buttons) {
        if (!m_target)
            return;
        // A finger that is pulled in is inside.
        QPointF place = m_target->mapFromGlobal(globalPosition);
        place.setX(std::clamp(place.x(), 0.0, m_target->width() - 1.0));
        place.setY(std::clamp(place.y(), 0.0, m_target->height() - 1.0));
        QMouseEvent event(sent, place, m_target->mapToGlobal(place),
            sent == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, buttons, Qt::NoModifier);
        QCoreApplication::sendEvent(m_target, &event);
    };
    if (target != m_target) {
        if (m_target)
            m_target->cancelTracking();
        m_target = target;
        send(QEvent::MouseButtonPress, Qt::LeftButton);
    }
    send(type, type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton);
    if (type == QEvent::MouseButtonRelease)
        m_target = nullptr;
}
