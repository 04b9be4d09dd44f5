#include "Platform/Interface/NavigationController.h"

#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QEvent>
#include <QKeyEvent>

#include <cmath>

// Tells the controller when its own widget changes its size, and hears "back" from the keyboard.
class NavigationController::Frame : public QWidget {
public:
    explicit Frame(NavigationController *controller)
        : m_controller(controller) {}

protected:
    void resizeEvent(QResizeEvent *) override { m_controller->layOut(); }
    void keyPressEvent(QKeyEvent *event) override {
        if (event->matches(QKeySequence::Back) && m_controller->viewControllers().size() > 1)
            m_controller->pop();
        else
            QWidget::keyPressEvent(event);
    }

private:
    NavigationController *m_controller;
};

void NavigationController::init(const std::shared_ptr<ViewController> &root) {
    setViewControllers({root});
}

QWidget *NavigationController::loadView() {
    auto *frame = new Frame(this);
    m_content = new QWidget(frame);
    m_bar = new NavigationBar(frame);
    m_toolbar = new Toolbar(frame);
    m_toolbar->hide();
    return frame;
}

void NavigationController::viewDidLoad() {
    if (const auto top = topViewController())
        show(top, true, false, Departure::Covered);
}

NavigationBar *NavigationController::navigationBar() {
    view();
    return m_bar;
}

std::shared_ptr<ViewController> NavigationController::topViewController() const {
    return viewControllers().isEmpty() ? nullptr : viewControllers().back();
}

QList<std::shared_ptr<ViewController>> NavigationController::seenChildren() const {
    if (m_shown)
        return {m_shown};
    return {};
}

void NavigationController::setViewControllers(
    const QList<std::shared_ptr<ViewController>> &controllers, bool animated) {
    const auto old = viewControllers();
    const bool isForward = !old.contains(controllers.isEmpty() ? nullptr : controllers.back());
    for (const auto &controller : old)
        controller->removeFromParentViewController();
    for (const auto &controller : controllers)
        addChildViewController(controller);
    const auto top = topViewController();
    if (top == m_shown)
        updateBars();
    else
        show(top, isForward, animated,
            viewControllers().contains(m_shown) ? Departure::Covered : Departure::Popped);
}

void NavigationController::push(const std::shared_ptr<ViewController> &controller, bool animated) {
    if (viewControllers().contains(controller)) {
        popTo(controller, animated);
        return;
    }
    addChildViewController(controller);
    show(controller, true, animated, Departure::Covered);
}

std::shared_ptr<ViewController> NavigationController::pop(bool animated) {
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
    if (place < 0 || controller == all.back())
        return;
    for (qsizetype i = all.size() - 1; i > place; --i)
        all[i]->removeFromParentViewController();
    show(controller, false, animated, Departure::Popped);
}

void NavigationController::setNavigationBarHidden(bool isHidden) {
    m_isBarHidden = isHidden;
    layOut();
}

void NavigationController::show(
    const std::shared_ptr<ViewController> &controller, bool isForward, bool animated, Departure departure) {
    if (!isViewLoaded() || !m_content)
        return;
    settle();
    m_leaving = std::exchange(m_shown, controller);
    const bool isSeen = isAppeared();
    animated = animated && isSeen && m_leaving && controller;
    if (m_leaving)
        m_leaving->beginDisappearing(departure, animated);
    if (controller) {
        controller->view()->setParent(m_content);
        if (isSeen)
            controller->beginAppearing(animated);
        controller->view()->show();
        if (isForward || !m_leaving)
            controller->view()->raise();
        else
            controller->view()->lower();
    }
    updateBars();
    const auto self = sharedFrom(this);
    m_animation = Animation::start(
        animated ? Theme::ScreenDuration : 0,
        [this, isForward](double way) {
            const int width = m_content ? m_content->width() : 0;
            const int side = (isForward ? 1 : -1) * (view()->layoutDirection() == Qt::RightToLeft ? -1 : 1);
            // The one above travels all the way, the one beneath a third of it.
            const auto move = [&](const std::shared_ptr<ViewController> &moved, double distance) {
                if (moved && moved->isViewLoaded())
                    moved->view()->move(int(std::lround(distance * width)), 0);
            };
            move(m_shown, side * (1 - way) * (isForward ? 1 : 0.3));
            move(m_leaving, -side * way * (isForward ? 0.3 : 1));
        },
        [this] { settle(); });
}

void NavigationController::settle() {
    m_animation.stop();
    const auto leaving = std::exchange(m_leaving, nullptr);
    if (leaving) {
        if (leaving->isViewLoaded()) {
            QWidget *focused = QApplication::focusWidget();
            const bool hadFocus = focused && leaving->view()->isAncestorOf(focused);
            leaving->view()->hide();
            if (hadFocus && m_shown)
                m_shown->view()->setFocus(Qt::PopupFocusReason);
            if (leaving->parentViewController().get() != this)
                leaving->view()->setParent(nullptr);
        }
        leaving->endAppearanceChange();
        // Its back button may be what is being pressed.
        MainLoop::shared().post([leaving] {});
    }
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
    m_observation.end();
    if (!m_shown) {
        m_bar->setItem(nullptr);
        m_toolbar->setItems({});
        return;
    }
    const auto item = m_shown->navigationItem();
    const qsizetype place = all.indexOf(m_shown);
    if (place > 0)
        m_bar->setItem(item, all[place - 1]->title(), [this] { pop(); });
    else
        m_bar->setItem(item);
    m_toolbar->setItems(item->toolbarItems());
    m_observation = item->observe(NavigationItem::appearanceKey, [this](const Change &) {
        m_toolbar->setItems(m_shown->navigationItem()->toolbarItems());
        layOut();
    });
    layOut();
}

QRect NavigationController::contentRect() const {
    const QWidget *frame = m_content->parentWidget();
    const int top = m_isBarHidden ? 0 : Theme::NavigationBarHeight;
    const bool hasToolbar = m_shown && !m_shown->navigationItem()->toolbarItems().isEmpty();
    return {0, top, frame->width(), frame->height() - top - (hasToolbar ? Theme::toolbarHeight() : 0)};
}

void NavigationController::layOut() {
    if (!m_content)
        return;
    const QWidget *frame = m_content->parentWidget();
    const QRect content = contentRect();
    m_bar->setVisible(!m_isBarHidden);
    m_bar->setGeometry(0, 0, frame->width(), Theme::NavigationBarHeight);
    m_toolbar->setGeometry(0, content.bottom() + 1, frame->width(), Theme::toolbarHeight());
    m_toolbar->setVisible(content.bottom() + 1 < frame->height());
    m_content->setGeometry(content);
    for (const auto &controller : {m_shown, m_leaving}) {
        if (controller && controller->isViewLoaded())
            controller->view()->resize(content.size());
    }
}
