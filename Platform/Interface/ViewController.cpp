/*
 * Leads a screen through its life: the view is made when first asked for, children and
 * presentations tie controllers together, and appearing and disappearing pass from each controller
 * to its seen children. beginAppearing or beginDisappearing opens a change, and
 * endAppearanceChange closes it. Who has disappeared without being just covered, or was taken from
 * a parent, gets a posted leave(), which runs the leave handlers only if the controller is then
 * neither in sight nor held by a window.
 */
#include "Platform/Interface/ViewController.h"

#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/ThreadRules.h"

ViewController::ViewController()
    : m_navigationItem(make<NavigationItem>()) {}

ViewController::~ViewController() {
    if (!m_view)
        return;
    // A press inside may be what ended the controller.
    m_view->hide();
    // Without a parent, the view can't be deleted along with its former surroundings, and leaves
    // them now, though deletion waits for the event loop.
    m_view->setParent(nullptr);
    m_view->deleteLater();
}

QWidget *ViewController::loadView() {
    return new QWidget;
}

QWidget *ViewController::view() {
    expectMainThread();
    // If loadView asks for the view itself, it gets null instead of loading without end.
    // viewDidLoad may ask, since m_view is set by then.
    if (!m_view && !m_isLoading) {
        m_isLoading = true;
        m_view = loadView();
        m_isLoading = false;
        viewDidLoad();
    }
    return m_view;
}

bool ViewController::isViewInWindow() const {
    return m_view && m_view->isVisible();
}

void ViewController::setEditing(bool isEditing, bool) {
    m_isEditing = isEditing;
    // Nothing to update as long as nobody asked for the button; editButtonItem gives it the right
    // title when it makes it.
    if (!m_editButtonItem)
        return;
    m_editButtonItem->setTitle(interfaceText(isEditing ? "DoneButtonTitle" : "EditButtonTitle"));
    m_editButtonItem->setStyle(isEditing ? BarButtonItem::Style::Done : BarButtonItem::Style::Plain);
}

const std::shared_ptr<BarButtonItem> &ViewController::editButtonItem() {
    if (!m_editButtonItem) {
        m_editButtonItem = make<BarButtonItem>(QString(), [this] { setEditing(!m_isEditing, true); });
        m_editButtonItem->setTitle(interfaceText(m_isEditing ? "DoneButtonTitle" : "EditButtonTitle"));
        m_editButtonItem->setStyle(m_isEditing ? BarButtonItem::Style::Done : BarButtonItem::Style::Plain);
    }
    return m_editButtonItem;
}

void ViewController::setPreferredContentSize(const QSize &size) {
    if (std::exchange(m_preferredContentSize, size) == size)
        return;
    // Doesn't load the view just for this.
    if (auto *window = m_view ? Window::around(m_view) : nullptr)
        window->layOut();
}

void ViewController::addChildViewController(const std::shared_ptr<ViewController> &child) {
    if (m_children.contains(child))
        return;
    // Keeps a child in one list at a time. The leave() that this posts finds the new parent when
    // it runs, so moving within a window isn't leaving.
    child->removeFromParentViewController();
    child->m_parent = sharedFrom(this);
    m_children << child;
}

void ViewController::removeFromParentViewController() {
    // The parent's list may hold the last reference, and removing it would destroy this object in
    // the middle of the function.
    const auto self = sharedFrom(this);
    if (const auto parent = m_parent.lock()) {
        parent->m_children.removeOne(self);
        leaveSoon();
    }
    m_parent.reset();
}

// A child is held when its topmost parent is. That one has to be presented or be the root of its
// window.
bool ViewController::isHeldByWindow() const {
    if (const auto parent = m_parent.lock())
        return parent->isHeldByWindow();
    if (m_presentation && m_presentation->presentedController())
        return true;
    const auto *window = Window::around(m_view);
    return window && window->rootViewController().get() == this;
}

void ViewController::leaveSoon() {
    // Posted so that the change under way can be completed first. The call holds the controller
    // until then.
    MainLoop::shared().post([self = sharedFrom(this)] { self->leave(); });
}

void ViewController::leave() {
    // While it still moves away, the end of that comes here again.
    if (m_sight != Sight::Disappeared || isHeldByWindow())
        return;
    // Taken out before they run, so each handler runs once, however often leave() comes.
    for (const auto &handler : std::exchange(m_leaveHandlers, {}))
        handler();
    // A copy, because what runs in leave() may change the list.
    const auto children = m_children;
    for (const auto &child : children)
        child->leave();
}

std::shared_ptr<NavigationController> ViewController::navigationController() const {
    for (auto parent = parentViewController(); parent; parent = parent->parentViewController()) {
        if (auto navigation = std::dynamic_pointer_cast<NavigationController>(parent))
            return navigation;
    }
    return nullptr;
}

const std::shared_ptr<Presentation> &ViewController::presentation() {
    // The same presentation is returned until it has ended, so what a caller sets on it before
    // present() counts. After that, a new one is prepared.
    if (!m_presentation || m_presentation->hasEnded()) {
        m_presentation = make<Presentation>();
        preparePresentation(*m_presentation);
    }
    return m_presentation;
}

void ViewController::present(
    const std::shared_ptr<ViewController> &controller, bool animated, std::function<void()> completion) {
    const auto presentation = controller->presentation();
    // Refused without calling the completion.
    if (presentation->presentedController()) {
        qWarning("A view controller was presented that is shown already");
        return;
    }
    presentation->begin(controller, sharedFrom(this), animated, std::move(completion));
}

namespace {
// True for `around` itself, too.
bool isWithin(std::shared_ptr<ViewController> controller, const ViewController *around) {
    while (controller && controller.get() != around)
        controller = controller->parentViewController();
    return controller != nullptr;
}
} // namespace

std::shared_ptr<ViewController> ViewController::presentedViewController() const {
    auto *window = m_view ? Window::around(m_view) : nullptr;
    if (!window)
        return nullptr;
    for (const auto &presentation : window->m_presentations) {
        // A container presents what its screens present.
        if (isWithin(presentation->presentingController(), this))
            return presentation->presentedController();
    }
    return nullptr;
}

std::shared_ptr<ViewController> ViewController::presentingViewController() const {
    // Looks upwards, so a screen inside a presented container finds who presented the container.
    for (const ViewController *around = this; around; around = around->m_parent.lock().get()) {
        if (around->m_presentation && around->m_presentation->presentedController())
            return around->m_presentation->presentingController();
    }
    return nullptr;
}

void ViewController::dismiss(bool animated, std::function<void()> completion) {
    const auto presented = presentedViewController();
    // A lock that lies above belongs to the window.
    const bool isLocked = presented && presented->presentation()->style() == Presentation::Style::Lock;
    // Ends what this controller presents, or else the presentation it stands in itself. For a list
    // in a presented navigation controller that presents nothing, the loop climbs from the list to
    // the navigation controller and ends that one's presentation.
    const ViewController *target = presented && !isLocked ? presented.get() : this;
    while (target && !(target->m_presentation && target->m_presentation->presentedController()))
        target = target->m_parent.lock().get();
    // The copy keeps the presentation alive while it ends, even if its controller goes away
    // meanwhile.
    if (target)
        std::shared_ptr(target->m_presentation)
            ->end(Presentation::End::Answered, animated, std::move(completion));
    else if (completion)
        completion();
}

bool ViewController::isCompact() const {
    // Before the view exists, the key window stands in. Without any window, the answer is no.
    const QWidget *window = m_view ? Window::around(m_view) : Window::keyWindow();
    return window && window->width() < Theme::CompactWidth;
}

void ViewController::beginAppearing(bool animated) {
    if (isAppeared())
        return;
    // Loads the view, so that viewDidLoad comes before viewWillAppear.
    view();
    m_sight = Sight::Appearing;
    m_isAnimated = animated;
    viewWillAppear(animated);
    const auto children = seenChildren();
    for (const auto &child : children)
        child->beginAppearing(animated);
}

void ViewController::beginDisappearing(Departure departure, bool animated) {
    if (!isAppeared())
        return;
    m_sight = Sight::Disappearing;
    // Kept for endAppearanceChange, which gets no arguments.
    m_departure = departure;
    m_isAnimated = animated;
    viewWillDisappear(departure, animated);
    const auto children = seenChildren();
    for (const auto &child : children)
        child->beginDisappearing(departure, animated);
}

void ViewController::endAppearanceChange() {
    // Read before the calls below, which may change who is seen: children whose change has begun
    // need its end as well.
    const auto children = seenChildren();
    if (m_sight == Sight::Appearing) {
        m_sight = Sight::Appeared;
        viewDidAppear(m_isAnimated);
    } else if (m_sight == Sight::Disappearing) {
        m_sight = Sight::Disappeared;
        viewDidDisappear(m_departure, m_isAnimated);
        // A covered controller comes back into sight, so its leave handlers have to wait.
        if (m_departure != Departure::Covered)
            leaveSoon();
    } else {
        return;
    }
    for (const auto &child : children)
        child->endAppearanceChange();
}
