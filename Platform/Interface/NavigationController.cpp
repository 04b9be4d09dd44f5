/*
 * Keeps a stack of screens as child view controllers, shows the last of them and moves screens and
 * toolbars when it changes. A change that brings another screen to the top goes through show(),
 * which makes the old one m_leaving and starts an animation that ends in settle(). A swipe from
 * the edge lays the screen beneath bare as m_uncovered, and either returns or hands its progress
 * to show() by way of pop(). Both begin with settle(), so that one transition is complete before
 * the next touches the same fields. layOut() derives the places of bar, toolbar and content from
 * these three screens.
 */
#include "Platform/Interface/NavigationController.h"

#include "Platform/Interface/FocusChain.h"
#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QMouseEvent>

#include <cmath>

// Tells the controller when its own widget changes its size, and hears "back" from the keyboard.
class NavigationController::Frame : public QWidget {
public:
    explicit Frame(NavigationController *controller)
        : m_controller(controller) {}

protected:
    void resizeEvent(QResizeEvent *) override { m_controller->layOut(); }
    void keyPressEvent(QKeyEvent *event) override {
        // Escape counts only without modifiers. A press that is swallowed below stays accepted, so
        // no parent widget sees it.
        const bool isBack =
            event->matches(QKeySequence::Back) || event->keyCombination() == QKeyCombination(Qt::Key_Escape);
        // While a screen still leaves, and of a key that is held, only the first press counts: the next one
        // could close the sheet around all of them.
        if (isBack && (m_controller->m_leaving || event->isAutoRepeat()))
            return;
        // QWidget ignores the key, which lets it travel on to the widgets around the frame.
        if (isBack && m_controller->canGoBack())
            m_controller->pop();
        else
            QWidget::keyPressEvent(event);
    }

private:
    NavigationController *m_controller;
};

/// Takes over a finger that came in from the edge and moves on sideways, whatever lies there.
class NavigationController::EdgeSwipe : public QObject {
public:
    // The frame owns the filter, while the weak pointer keeps the filter from holding the
    // controller alive.
    EdgeSwipe(NavigationController *controller, QWidget *frame)
        : QObject(frame)
        , m_weakController(controller->sharedFrom(controller))
        , m_frame(frame) {
        // Filtering the whole application shows the finger's events before the widget under it can
        // use them up. Qt drops the filter when this object is destroyed.
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        const auto type = event->type();
        const bool isPress = type == QEvent::MouseButtonPress;
        // Moves and releases matter only after a press that began at the edge. The casts below
        // rely on these checks.
        if ((!isPress && type != QEvent::MouseMove && type != QEvent::MouseButtonRelease) ||
            !watched->isWidgetType() || (!isPress && m_phase == Phase::None))
            return false;
        const auto controller = m_weakController.lock();
        if (!controller)
            return false;
        auto *view = static_cast<QWidget *>(watched);
        const auto *mouse = static_cast<QMouseEvent *>(event);
        const QPointF place = m_frame->mapFromGlobal(mouse->globalPosition());
        const bool isReversed = m_frame->layoutDirection() == Qt::RightToLeft;
        // A press that a widget ignores is delivered again to its parents. Without the ancestor
        // check, its arrival around the frame would set the phase back to None.
        if (isPress) {
            // Handed on by what lies inside.
            if (view->isAncestorOf(m_frame))
                return false;
            // A swipe whose finger was never lifted.
            if (m_phase == Phase::Swiping)
                controller->endSwipe(false);
            // Measured from the side where the layout starts: in a frame 400 wide that runs from
            // right to left, x = 390 is 10 from the edge and begins, x = 370 is 30 and doesn't.
            // The press itself still goes to its widget, so a tap at the edge works as elsewhere.
            const double fromEdge = isReversed ? m_frame->width() - place.x() : place.x();
            const bool begins = Control::isFinger(mouse) &&
                                (view == m_frame || m_frame->isAncestorOf(view)) && fromEdge >= 0 &&
                                fromEdge < EdgeWidth && controller->canGoBack();
            m_phase = begins ? Phase::Pressed : Phase::None;
            m_start = m_last = place;
            return false;
        }
        // Positive in the direction that leads back, in both layout directions.
        const double way = (place.x() - m_start.x()) * (isReversed ? -1 : 1);
        if (type == QEvent::MouseButtonRelease) {
            // The phase is reset for a mere press too; that release goes on to the widget.
            if (std::exchange(m_phase, Phase::None) != Phase::Swiping)
                return false;
            // A fast flick back decides alone; otherwise more than half the width is needed,
            // unless the finger flicks the other way. In a frame 400 wide, 250 at speed -100 goes
            // back, and 250 at speed -500 doesn't.
            controller->endSwipe(
                m_speed > FastSpeed || (way > m_frame->width() / 2.0 && m_speed > -FastSpeed));
            return true;
        }
        if (m_phase == Phase::Pressed && !begin(*controller, view, way, std::abs(place.y() - m_start.y())))
            return false;
        const double now = MainLoop::shared().uptime();
        // Two moves at the same time would divide by zero, so the last speed stays.
        if (now > m_lastTime)
            m_speed = (place.x() - m_last.x()) * (isReversed ? -1 : 1) / (now - m_lastTime);
        m_lastTime = now;
        m_last = place;
        controller->setSwipe(way / std::max(1, m_frame->width()));
        return true;
    }

private:
    enum class Phase { None, Pressed, Swiping };
    static constexpr double EdgeWidth = 20, FastSpeed = 400;

    bool begin(NavigationController &controller, QWidget *view, double way, double aside) {
        // Still too short to tell a swipe from a tap: the phase stays Pressed and the next move
        // asks again.
        if (std::max(std::abs(way), aside) <= Touch::Slop)
            return false;
        Control *pressed = Control::tracked();
        // What is dragged itself keeps the finger.
        const bool isTaken =
            pressed && (pressed->accessibleRange() || pressed->accessibleRole() == QAccessible::Grouping);
        // Decided once for each press. A finger that moves mainly up or down, or the wrong way,
        // gets None and belongs to the widget from then on. The stack may have changed since the
        // press, hence the second question to canGoBack().
        m_phase = way > aside && !isTaken && controller.canGoBack() ? Phase::Swiping : Phase::None;
        if (m_phase == Phase::None)
            return false;
        // From here on the filter eats the moves and the release, so the widget has to hear in
        // another way that its press is over.
        QEvent lost(QEvent::UngrabMouse);
        QCoreApplication::sendEvent(view, &lost);
        m_speed = 0;
        m_lastTime = MainLoop::shared().uptime();
        controller.beginSwipe();
        return true;
    }

    const std::weak_ptr<NavigationController> m_weakController;
    QWidget *const m_frame;
    Phase m_phase = Phase::None;
    // Both in the frame's coordinates, which stay put while the screens move.
    QPointF m_start, m_last;
    double m_speed = 0, m_lastTime = 0;
};

void NavigationController::init(const std::shared_ptr<ViewController> &root) {
    setViewControllers({root});
}

// Later children lie above earlier ones, so the bars start out above the content. The frame owns
// all of them and the filter.
QWidget *NavigationController::loadView() {
    auto *frame = new Frame(this);
    m_content = new QWidget(frame);
    m_bar = new NavigationBar(frame);
    m_toolbar = new Toolbar(frame);
    m_toolbar->hide();
    new EdgeSwipe(this, frame);
    return frame;
}

// Screens may be set or pushed before there is a view; show() does nothing then, and the top one
// is caught up on here.
void NavigationController::viewDidLoad() {
    if (const auto top = topViewController())
        show(top, true, false, Departure::Covered);
}

// Asking for the view makes loadView() run first if it hasn't, which creates the bar.
NavigationBar *NavigationController::navigationBar() {
    view();
    return m_bar;
}

std::shared_ptr<ViewController> NavigationController::topViewController() const {
    return viewControllers().isEmpty() ? nullptr : viewControllers().back();
}

// Covered screens are left out. Presentation::focusBeneath() follows this list to find the screen
// that gets the keyboard.
QList<std::shared_ptr<ViewController>> NavigationController::seenChildren() const {
    if (m_shown)
        return {m_shown};
    return {};
}

void NavigationController::setViewControllers(
    const QList<std::shared_ptr<ViewController>> &controllers, bool animated) {
    // A copy, because the loops below change the list that viewControllers() refers to.
    const auto old = viewControllers();
    // Going from A, B, C to A, B is a way back, since B was there already; going to A, D is a way
    // forward.
    const bool isForward = !old.contains(controllers.isEmpty() ? nullptr : controllers.back());
    for (const auto &controller : old)
        controller->removeFromParentViewController();
    for (const auto &controller : controllers)
        addChildViewController(controller);
    const auto top = topViewController();
    // With the same screen on top nothing moves, but the one beneath it, and so the back button's
    // title, may be another.
    if (top == m_shown)
        updateBars();
    else
        show(top, isForward, animated,
            viewControllers().contains(m_shown) ? Departure::Covered : Departure::Popped);
}

void NavigationController::push(const std::shared_ptr<ViewController> &controller, bool animated) {
    // A screen can't stand in the stack twice: pushing A onto A, B, C leads back to A alone.
    if (viewControllers().contains(controller)) {
        popTo(controller, animated);
        return;
    }
    addChildViewController(controller);
    show(controller, true, animated, Departure::Covered);
}

std::shared_ptr<ViewController> NavigationController::pop(bool animated) {
    // The copy keeps the screen that goes alive, and still has it at its end once popTo() has
    // shortened the stack.
    const auto all = viewControllers();
    if (all.size() < 2)
        return nullptr;
    popTo(all[all.size() - 2], animated);
    return all.back();
}

void NavigationController::popToRoot(bool animated) {
    if (!viewControllers().isEmpty())
        popTo(viewControllers().front(), animated);
}

void NavigationController::popTo(const std::shared_ptr<ViewController> &controller, bool animated) {
    const auto all = viewControllers();
    const qsizetype place = all.indexOf(controller);
    // Neither a screen that isn't in the stack nor the one on top gives anything to do.
    if (place < 0 || controller == all.back())
        return;
    for (qsizetype i = all.size() - 1; i > place; --i)
        all[i]->removeFromParentViewController();
    show(controller, false, animated, Departure::Popped);
}

void NavigationController::show(
    const std::shared_ptr<ViewController> &controller, bool isForward, bool animated, Departure departure) {
    if (!isViewLoaded() || !m_content)
        return;
    // Completes an earlier transition first. Otherwise the exchange below would drop a leaving
    // screen that was never hidden and whose appearance change never ended.
    settle();
    m_leaving = std::exchange(m_shown, controller);
    const bool isSeen = isAppeared();
    animated = animated && isSeen && m_leaving && controller;
    if (m_leaving)
        m_leaving->beginDisappearing(departure, animated);
    if (controller) {
        // Changing the parent hides a widget in Qt, so show() has to come after this.
        controller->view()->setParent(m_content);
        if (isSeen)
            controller->beginAppearing(animated);
        controller->view()->show();
        if (isForward || !m_leaving)
            controller->view()->raise();
        else
            controller->view()->lower();
    }
    // The second of two quick presses is meant for nobody.
    m_content->setAttribute(Qt::WA_TransparentForMouseEvents, animated);
    // There is just one toolbar, and updateBars() fills it for the next screen. The picture of the
    // old one must therefore be taken before that.
    if (animated && m_toolbar->isVisible())
        showLeavingToolbar(!isForward);
    // The toolbar is as high as its screen; the content lets it be seen.
    isForward ? m_toolbar->raise() : m_toolbar->lower();
    updateBars();
    const auto self = sharedFrom(this);
    // A finger may have moved it some of the way.
    const double swipe = std::exchange(m_swipe, 0), start = isForward ? 0 : swipe;
    // After a swipe to 0.6 of the width, the way runs from 0.6 to 1 in 0.4 of the time. The first
    // step puts the leaving screen at 0.6 and the other at -(1 - 0.6) * 0.3 = -0.12, just where
    // setSwipe() had left them.
    m_animation = Animation::start(
        animated ? Theme::ScreenDuration * (1 - start) : 0,
        [this, isForward, start](double part) {
            const double way = start + (1 - start) * part;
            const int side = (isForward ? 1 : -1) * (view()->layoutDirection() == Qt::RightToLeft ? -1 : 1);
            // The screen above travels all the way, the one beneath a third of it.
            move(m_shown, side * (1 - way) * (isForward ? 1 : 0.3));
            move(m_leaving, -side * way * (isForward ? 0.3 : 1));
        },
        [this] { settle(); });
}

void NavigationController::showLeavingToolbar(bool isAbove) {
    auto *picture = new QLabel(m_content);
    picture->setPixmap(m_toolbar->grab());
    // Toolbar and content share a parent, so the difference of their heights in it gives the place
    // within the content.
    picture->setGeometry(0, m_toolbar->y() - m_content->y(), m_toolbar->width(), m_toolbar->height());
    picture->show();
    // A new child lies on top, which is right on the way back. On the way forward the arriving
    // screen has to cover it.
    if (!isAbove)
        picture->stackUnder(m_shown->view());
    m_leavingToolbar = picture;
}

void NavigationController::move(const std::shared_ptr<ViewController> &controller, double distance) {
    if (!controller || !controller->isViewLoaded() || !m_content)
        return;
    const int x = int(std::lround(distance * m_content->width()));
    controller->view()->move(x, 0);
    // The real toolbar already belongs to the shown screen; another screen moves the picture, if
    // there is one.
    if (QWidget *toolbar = controller == m_shown ? m_toolbar.data() : m_leavingToolbar.data())
        toolbar->move(x, toolbar->y());
}

// Also false while a screen leaves, or if the screen has left buttons of its own. The size is
// checked first, since back() needs a list that isn't empty.
bool NavigationController::canGoBack() const {
    const auto &all = viewControllers();
    return all.size() > 1 && m_shown == all.back() && !m_leaving &&
           !m_shown->navigationItem()->hidesBackButton() && m_shown->navigationItem()->leftItems().isEmpty();
}

void NavigationController::beginSwipe() {
    settle();
    // Needs two screens at least, which EdgeSwipe::begin() has made sure of through canGoBack().
    // The stack itself stays as it is until the finger lifts.
    m_uncovered = viewControllers()[viewControllers().size() - 2];
    QWidget *view = m_uncovered->view();
    view->setParent(m_content);
    view->lower();
    view->show();
    m_toolbar->raise();
    layOut();
    setSwipe(0);
}

void NavigationController::setSwipe(double part) {
    // Another transition may have settled the swipe while the finger was still down; its later
    // moves then do nothing.
    if (!m_uncovered)
        return;
    m_swipe = std::clamp(part, 0.0, 1.0);
    const int side = view()->layoutDirection() == Qt::RightToLeft ? -1 : 1;
    move(m_shown, side * m_swipe);
    // At half the way in a content 400 wide, the top screen stands at 200 and this one at -60,
    // reversed for right to left.
    m_uncovered->view()->move(int(std::lround(-side * (1 - m_swipe) * 0.3 * m_content->width())), 0);
}

void NavigationController::endSwipe(bool goesBack) {
    if (!m_uncovered)
        return;
    if (goesBack) {
        // m_swipe is left as it is, for show() to go on from there.
        pop();
        return;
    }
    // The way home takes time in proportion to its length. The start is captured because
    // setSwipe() overwrites m_swipe at each step.
    m_animation = Animation::start(
        Theme::ScreenDuration * m_swipe, [this, start = m_swipe](double way) { setSwipe(start * (1 - way)); },
        [this] { settle(); });
}

void NavigationController::settle() {
    m_animation.stop();
    if (const auto uncovered = std::exchange(m_uncovered, nullptr);
        uncovered && uncovered != m_shown && uncovered->isViewLoaded())
        uncovered->view()->hide();
    if (m_content)
        m_content->setAttribute(Qt::WA_TransparentForMouseEvents, false);
    if (m_leavingToolbar)
        m_leavingToolbar->deleteLater();
    m_leavingToolbar = nullptr;
    // Cleared before anything is called, so that code reached from below finds the transition
    // over.
    const auto leaving = std::exchange(m_leaving, nullptr);
    if (leaving) {
        if (leaving->isViewLoaded()) {
            QWidget *focused = leaving->view()->window()->focusWidget();
            const bool isGone = leaving->parentViewController().get() != this;
            // The next screen is there to be used, also when a button of the bar has led to it, or a text
            // field has ended its editing first.
            const bool hadFocus = focused ? leaving->view()->isAncestorOf(focused) ||
                                                (m_bar && m_bar->isAncestorOf(focused))
                                          : isGone;
            // Has to be asked before clearFocus(); it chooses the reason with which the next
            // screen gets the keyboard.
            const bool wasShown = showsFocus(focused);
            // Hiding a widget that has the focus would make Qt pass it to some neighbour.
            if (hadFocus && focused)
                focused->clearFocus();
            leaving->view()->hide();
            if (hadFocus && m_shown)
                m_shown->view()->setFocus(wasShown ? Qt::TabFocusReason : Qt::PopupFocusReason);
            // Detached, so that the content no longer deletes it as its child. Covered screens
            // stay there, hidden.
            if (isGone)
                leaving->view()->setParent(nullptr);
        }
        leaving->endAppearanceChange();
        // Its back button may be what is being pressed.
        MainLoop::shared().post([leaving] {});
    }
    // With nothing moving any more, the content shrinks to make room for the toolbar, and the
    // toolbar returns to x = 0.
    layOut();
    if (m_shown) {
        if (m_shown->isViewLoaded())
            m_shown->view()->move(0, 0);
        if (isAppeared())
            m_shown->endAppearanceChange();
    }
}

void NavigationController::updateBars() {
    if (!m_bar)
        return;
    const auto &all = viewControllers();
    // The previous screen's item must no longer change bars that show another one.
    m_observation.end();
    if (!m_shown) {
        m_bar->setItem(nullptr);
        m_toolbar->setItems({});
        return;
    }
    const auto item = m_shown->navigationItem();
    m_toolbar->setAccessibleName(m_shown->title());
    const qsizetype place = all.indexOf(m_shown);
    // The root, at place 0, gets no back action. For others the screen one place lower gives the
    // title.
    if (place > 0)
        m_bar->setItem(item, all[place - 1]->title(), [this] { pop(); });
    else
        m_bar->setItem(item);
    m_toolbar->setItems(item->toolbarItems());
    // A change of the item can add or remove a bar, so the layout follows as well.
    m_observation = item->observe(NavigationItem::appearanceKey, [this](const Change &) {
        m_toolbar->setItems(m_shown->navigationItem()->toolbarItems());
        layOut();
    });
    layOut();
}

// With a frame 800 high, a bar of 50 and a toolbar of 40, the content gets 710 from y = 50. A null
// controller stands for a screen with a bar and no toolbar.
QRect NavigationController::contentRect(const std::shared_ptr<ViewController> &controller) const {
    const QWidget *frame = m_content->parentWidget();
    const int top = controller && controller->navigationItem()->hidesBar() ? 0 : Theme::NavigationBarHeight;
    const bool hasToolbar = controller && !controller->navigationItem()->toolbarItems().isEmpty() &&
                            frame->window()->height() >= Theme::TypingHeight;
    return {0, top, frame->width(), frame->height() - top - (hasToolbar ? Theme::toolbarHeight() : 0)};
}

void NavigationController::layOut() {
    if (!m_content)
        return;
    const QWidget *frame = m_content->parentWidget();
    const QRect content = contentRect(m_shown);
    const bool isMoving = m_leaving || m_uncovered;
    m_bar->setGeometry(0, 0, frame->width(), Theme::NavigationBarHeight);
    m_bar->setVisible(content.top() > 0);
    // QRect::bottom() is the last row inside, hence the + 1. In the example of 800 the toolbar
    // starts at 760 and is visible; without one the content ends at 800, and it is hidden. While
    // screens move, x belongs to move().
    m_toolbar->setGeometry(
        isMoving ? m_toolbar->x() : 0, content.bottom() + 1, frame->width(), Theme::toolbarHeight());
    m_toolbar->setVisible(content.bottom() + 1 < frame->height());
    // Screens that move take their toolbars with them.
    m_content->setGeometry(isMoving ? contentRect(nullptr) : content);
    // Each has the size that its own bars leave, so that it needn't change when the movement ends.
    for (const auto &controller : {m_shown, m_leaving, m_uncovered}) {
        if (controller && controller->isViewLoaded())
            controller->view()->resize(contentRect(controller).size());
    }
}
