/*
 * Draws a balloon whose tip points at another widget, and fades it in and out. Setters that bear
 * on the geometry lead to updatePosition(), which settles direction, size, place and tip, in that
 * order, and then lays out the content; painting reads the result from m_tip and body(). The
 * direction names the way the tip points, so with Down the popup stands above its target. An
 * automatic one is worked out anew whenever it is asked for. While touches outside dismiss the
 * popup, it filters the events of the whole application.
 */
#include "InHouseLibrary/Interface/Controls/KTUIPopupView.h"

#include "InHouseLibrary/Interface/Controls/OwnedView.h"
#include "Platform/Interface/Drawing.h"

#include <QApplication>
#include <QGraphicsOpacityEffect>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainterPath>

#include <cmath>

using Direction = KTUIPopupView::Direction;
using Place = KTUIPopupView::Place;

namespace {
constexpr double PointerWidth = 14, PointerHeight = 7, Radius = 8;
constexpr int EdgeGap = 4;

bool isUpright(Direction direction) {
    return direction == Direction::Down || direction == Direction::Up;
}

double placeOn(double start, double length, Place place) {
    return place == Place::Start ? start : place == Place::End ? start + length : start + length / 2;
}
} // namespace

KTUIPopupView::KTUIPopupView(QWidget *parent)
    : Control(parent) {
    setFocusPolicy(Qt::NoFocus);
    hide();
}

KTUIPopupView::~KTUIPopupView() {
    // The animation's steps and its end reach into this popup and its effect.
    m_animation.stop();
}

void KTUIPopupView::setContentView(QWidget *view) {
    if (!replaceOwnedView(m_content, view, this))
        return;
    updatePosition();
}

void KTUIPopupView::setPopupImage(const InterfaceImage &image) {
    m_popupImage = image;
    update();
}

void KTUIPopupView::setPointingImage(const InterfaceImage &image) {
    m_pointingImage = image;
    updatePosition();
}

void KTUIPopupView::setColors(Theme::Color ground, Theme::Color border) {
    m_ground = ground;
    m_border = border;
    update();
}

void KTUIPopupView::setPointingToView(QWidget *view) {
    m_target = view;
    updatePosition();
}

void KTUIPopupView::setPointingOffset(const QPointF &offset) {
    m_offset = offset;
    updatePosition();
}

void KTUIPopupView::setPointingDirection(Direction direction) {
    m_direction = direction;
    updatePosition();
}

void KTUIPopupView::setPointingTo(Place horizontal, Place vertical) {
    m_places.toHorizontal = horizontal;
    m_places.toVertical = vertical;
    updatePosition();
}

void KTUIPopupView::setPointingFrom(Place horizontal, Place vertical) {
    m_places.fromHorizontal = horizontal;
    m_places.fromVertical = vertical;
    updatePosition();
}

Direction KTUIPopupView::pointingDirection() const {
    return m_direction == Direction::Automatic ? determinePointingDirection() : m_direction;
}

Direction KTUIPopupView::determinePointingDirection() const {
    if (!m_target)
        return Direction::Down;
    // A place that was set decides before the room does, unless the offset shifts the tip along
    // that axis. Pointing at the bottom edge calls for a popup below it, so the tip goes Up. The
    // comparison relies on the order of Place's values.
    if (m_offset.y() == 0 && m_places.toVertical >= Place::Start)
        return m_places.toVertical == Place::End ? Direction::Up : Direction::Down;
    if (m_offset.x() == 0 && m_places.toHorizontal >= Place::Start)
        return m_places.toHorizontal == Place::End ? Direction::Left : Direction::Right;

    // Room is measured in the whole window, from the target's edges as moved by the offset. The
    // first side with enough of it wins: above, below, right, left.
    const QWidget *around = m_target->window();
    const QRectF target(m_target->mapTo(around, QPoint()), QSizeF(m_target->size()));
    const QSizeF size = sizeHint();
    const double above = target.top() + m_offset.y();
    const double below = around->height() - target.bottom() - m_offset.y();
    const double left = target.left() + m_offset.x();
    const double right = around->width() - target.right() - m_offset.x();
    if (above > size.height())
        return Direction::Down;
    if (below > size.height())
        return Direction::Up;
    if (right > size.width())
        return Direction::Left;
    if (left > size.width())
        return Direction::Right;
    // Nothing fits: where most of it does.
    const double side = std::max(left, right) * size.height();
    // For a popup of 100 x 50 with 40 above, 30 below, 20 left and 60 right, the better side shows
    // 60 * 50 = 3000 and above 40 * 100 = 4000, so it goes above.
    if (above > below && above * size.width() > side)
        return Direction::Down;
    if (below * size.width() > side)
        return Direction::Up;
    return right > left ? Direction::Left : Direction::Right;
}

KTUIPopupView::Places KTUIPopupView::places() const {
    // Pointing down: to the middle of the target's top, from the middle of the popup's bottom.
    // Places that were set replace the derived ones singly, further down.
    Places derived{Place::Middle, Place::Start, Place::Middle, Place::End};
    switch (pointingDirection()) {
    case Direction::Down:
    case Direction::Automatic:
        break;
    case Direction::Up:
        derived = {Place::Middle, Place::End, Place::Middle, Place::Start};
        break;
    case Direction::Right:
        derived = {Place::Start, Place::Middle, Place::End, Place::Middle};
        break;
    case Direction::Left:
        derived = {Place::End, Place::Middle, Place::Start, Place::Middle};
        break;
    }
    for (const auto place :
        {&Places::toHorizontal, &Places::toVertical, &Places::fromHorizontal, &Places::fromVertical}) {
        if (m_places.*place != Place::Derived)
            derived.*place = m_places.*place;
    }
    return derived;
}

// Measured as if pointing down: the height is the way from body to tip, also when the pointer is
// turned sideways.
QSizeF KTUIPopupView::pointerSize() const {
    return m_pointingImage.isNull() ? QSizeF(PointerWidth, PointerHeight) : m_pointingImage.size();
}

QSize KTUIPopupView::sizeHint() const {
    QSize size = m_content ? m_content->sizeHint().expandedTo(m_content->minimumSize()) : QSize(0, 0);
    size += QSize(2 * ContentMargin, 2 * ContentMargin);
    // Enlarged texts may need more than there is.
    if (const QWidget *around = parentWidget(); around && around->isWindow())
        size.setWidth(std::min(size.width(), around->width() - 2 * EdgeGap));
    const int pointer = int(std::ceil(pointerSize().height()));
    // The content's own size says nothing about the direction, so this doesn't ask for it in turn.
    const bool isSideways = m_direction == Direction::Left || m_direction == Direction::Right;
    // An automatic direction counts as upright here; updatePosition() makes up for it when it
    // turns out sideways.
    return size + (isSideways ? QSize(pointer, 0) : QSize(0, pointer));
}

QRectF KTUIPopupView::body() const {
    const double pointer = pointerSize().height();
    switch (pointingDirection()) {
    case Direction::Up:
        return QRectF(rect()).adjusted(0, pointer, 0, 0);
    case Direction::Right:
        return QRectF(rect()).adjusted(0, 0, -pointer, 0);
    case Direction::Left:
        return QRectF(rect()).adjusted(pointer, 0, 0, 0);
    default:
        return QRectF(rect()).adjusted(0, 0, 0, -pointer);
    }
}

void KTUIPopupView::updatePosition() {
    const Direction direction = pointingDirection();
    QSize size = sizeHint();
    if (m_direction == Direction::Automatic && !isUpright(direction)) {
        const int pointer = int(std::ceil(pointerSize().height()));
        // sizeHint() gave the pointer's room to the height; sideways the width needs it. With a
        // pointer of 7, 100 x 57 becomes 107 x 50.
        size += QSize(pointer, -pointer);
    }
    resize(size);
    if (m_target && parentWidget() && parentWidget()->isAncestorOf(m_target)) {
        const Places places = this->places();
        const QRectF target(m_target->mapTo(parentWidget(), QPoint()), QSizeF(m_target->size()));
        const QPointF anchor = QPointF(placeOn(target.left(), target.width(), places.toHorizontal),
                                   placeOn(target.top(), target.height(), places.toVertical)) +
                               m_offset;
        // The pointer keeps clear of the corners.
        const double half = pointerSize().width() / 2;
        // On a width of 100 with a pointer of 14, Start is 7, Middle 50 and End 93.
        const auto tipOn = [half](double length, Place place) {
            return placeOn(half, length - 2 * half, place);
        };
        m_tip = isUpright(direction) ? QPointF(tipOn(size.width(), places.fromHorizontal),
                                           direction == Direction::Down ? size.height() : 0)
                                     : QPointF(direction == Direction::Right ? size.width() : 0,
                                           tipOn(size.height(), places.fromVertical));
        // Say the anchor is at 20 and the tip at 50 of a width of 100: the corner would be at -30,
        // moves in to 4, and the tip becomes 20 - 4 = 16. An anchor at 5 would give 1, which is
        // held at 7.
        QPointF corner = anchor - m_tip;
        // What would be cut off at the window's edge moves inwards, and the tip stays where it points.
        const auto inside = [](double place, int length, int room) {
            return std::max<double>(EdgeGap, std::min<double>(place, room - length - EdgeGap));
        };
        if (isUpright(direction))
            corner.setX(inside(corner.x(), size.width(), parentWidget()->width()));
        else
            corner.setY(inside(corner.y(), size.height(), parentWidget()->height()));
        // Rounded before the tip is derived, so the tip takes up the fraction and still meets the
        // anchor.
        corner = QPointF(std::round(corner.x()), std::round(corner.y()));
        const QPointF tip = anchor - corner;
        // clamp() needs an upper bound that isn't below the lower one, even on a tiny popup.
        if (isUpright(direction))
            m_tip.setX(std::clamp(tip.x(), half, std::max(half, size.width() - half)));
        else
            m_tip.setY(std::clamp(tip.y(), half, std::max(half, size.height() - half)));
        move(corner.toPoint());
    }
    // A resize to the same size sends no event, yet the body may have changed with the direction.
    layOut();
    update();
}

void KTUIPopupView::layOut() {
    if (m_content)
        m_content->setGeometry(
            body().toRect().marginsRemoved({ContentMargin, ContentMargin, ContentMargin, ContentMargin}));
}

void KTUIPopupView::resizeEvent(QResizeEvent *event) {
    Control::resizeEvent(event);
    layOut();
}

bool KTUIPopupView::event(QEvent *event) {
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::ParentChange)
        updatePosition();
    return Control::event(event);
}

void KTUIPopupView::animatePopupVisible(bool isVisible, double seconds) {
    // Remembered just when the popup appears, so that dismiss() can give the focus back to the
    // text being typed.
    if (QWidget *focused = QApplication::focusWidget(); isVisible && !this->isVisible())
        m_text = focused && focused->testAttribute(Qt::WA_InputMethodEnabled) ? focused : nullptr;
    updatePosition();
    // setGraphicsEffect() deletes the old effect, which a running animation would still write to.
    m_animation.stop();
    auto *effect = new QGraphicsOpacityEffect(this);
    effect->setOpacity(isVisible ? 0 : 1);
    setGraphicsEffect(effect);
    if (isVisible) {
        show();
        raise();
    }
    m_animation = Animation::start(
        seconds, [effect, isVisible](double way) { effect->setOpacity(isVisible ? way : 1 - way); },
        [this, isVisible] {
            setGraphicsEffect(nullptr);
            setVisible(isVisible);
        });
}

// The focus goes back before the popup fades: to the text that had it when the popup appeared, or
// else, if it is inside the popup, to the target.
void KTUIPopupView::dismiss() {
    if (!isVisible())
        return;
    // The click that closes it does nothing else.
    if (m_text && m_text->isVisible())
        m_text->setFocus(Qt::PopupFocusReason);
    else if (const QWidget *focused = QApplication::focusWidget();
             m_target && focused && isAncestorOf(focused))
        m_target->setFocus(Qt::PopupFocusReason);
    animatePopupVisible(false);
}

void KTUIPopupView::controlWasReleased() {
    if (m_dismissOnTouchUp)
        dismiss();
}

void KTUIPopupView::setDismissOnTouchOutside(bool dismisses) {
    // A second connection would call focusMoved() twice.
    if (std::exchange(m_dismissOnTouchOutside, dismisses) == dismisses)
        return;
    if (dismisses)
        qApp->installEventFilter(this);
    else
        qApp->removeEventFilter(this);
    if (dismisses)
        connect(qApp, &QApplication::focusChanged, this, &KTUIPopupView::focusMoved);
    else
        disconnect(qApp, &QApplication::focusChanged, this, &KTUIPopupView::focusMoved);
}

// The keyboard's way of touching something outside.
void KTUIPopupView::focusMoved(QWidget *before, QWidget *now) {
    // Null on either side, as when the application loses the focus, isn't a move out of the popup.
    // dismiss() isn't used since it could take the focus back from where it has just gone.
    if (isVisible() && before && now && isAncestorOf(before) && now != this && !isAncestorOf(now))
        animatePopupVisible(false);
}

bool KTUIPopupView::eventFilter(QObject *watched, QEvent *event) {
    // Qt sends a press to the QWindow too; the one for the widget is what counts.
    if (event->type() != QEvent::MouseButtonPress || !isVisible() || !watched->isWidgetType())
        return Control::eventFilter(watched, event);
    const QPoint place = static_cast<QMouseEvent *>(event)->globalPosition().toPoint();
    // A press inside goes on to its widget; one outside closes the popup and is swallowed.
    if (rect().contains(mapFromGlobal(place)))
        return false;
    dismiss();
    return true;
}

// Escape works where a touch can dismiss the popup; else the key goes on to the parent.
void KTUIPopupView::keyPressEvent(QKeyEvent *event) {
    if (event->key() == Qt::Key_Escape && (m_dismissOnTouchOutside || m_dismissOnTouchUp))
        dismiss();
    else
        event->ignore();
}

void KTUIPopupView::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF ground = body();
    const Direction direction = pointingDirection();
    const QSizeF pointer = pointerSize();
    // Pointers are drawn pointing down and turned about the tip; positive angles go clockwise, so
    // 90 points left.
    const double turn = direction == Direction::Up      ? 180
                        : direction == Direction::Right ? -90
                        : direction == Direction::Left  ? 90
                                                        : 0;
    if (m_popupImage.isNull()) {
        QPainterPath shape;
        shape.addRoundedRect(ground.adjusted(0.5, 0.5, -0.5, -0.5), Radius, Radius);
        if (m_pointingImage.isNull()) {
            // The base reaches 1 into the body, so that the united shape has no seam.
            const QPolygonF triangle{{-pointer.width() / 2, -pointer.height() - 1},
                {pointer.width() / 2, -pointer.height() - 1}, {0, -0.5}};
            QPainterPath tip;
            tip.addPolygon(QTransform().translate(m_tip.x(), m_tip.y()).rotate(turn).map(triangle));
            tip.closeSubpath();
            shape = shape.united(tip);
        }
        painter.setPen(Theme::color(m_border));
        painter.setBrush(Theme::color(m_ground));
        painter.drawPath(shape);
    } else {
        drawStretched(painter, ground, m_popupImage);
    }
    if (!m_pointingImage.isNull()) {
        painter.translate(m_tip);
        painter.rotate(turn);
        drawStretched(painter, {QPointF(-pointer.width() / 2, -pointer.height()), pointer}, m_pointingImage);
    }
}

// The label.

namespace {
QFont labelFont() {
    return Theme::font(15, QFont::DemiBold);
}
constexpr int LabelPadding = 7, LabelHeight = 20;
} // namespace

KTUIPopupLabelView::KTUIPopupLabelView(QWidget *parent)
    : KTUIPopupView(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setColors(Theme::Color::Label, Theme::Color::Label);
}

void KTUIPopupLabelView::setText(const QString &text) {
    m_text = text;
    updatePosition();
}

// Adds the text to what the base needs: one 41.3 wide adds 42 + 14 = 56, and 20 in height.
// updatePosition() calls this override, so setText() resizes the popup.
QSize KTUIPopupLabelView::sizeHint() const {
    return KTUIPopupView::sizeHint() +
           QSize(int(std::ceil(widthOfTime(m_text, labelFont()))) + 2 * LabelPadding, LabelHeight);
}

void KTUIPopupLabelView::paintEvent(QPaintEvent *event) {
    KTUIPopupView::paintEvent(event);
    QPainter painter(this);
    drawTime(painter, body(), m_text, labelFont(), Theme::color(Theme::Color::Background), Qt::AlignCenter);
}
