/*
 * Makes activities with a type, title, icon and handler, finds the view controller that holds the
 * view they start from, and performs them. Normally the handler runs at once and is given the
 * activity, through which it can report the end. With m_finishesBefore, either the presented
 * screen is dismissed before the handler runs, or the end is reported first and the handler
 * follows after a delay.
 */
#include "InHouseLibrary/Interface/Controls/Sharing/KTUIActivity.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Url.h"

namespace {
QString textOf(const char *key) {
    return KTLibraryBundle::mainBundle()->localizedStringForKey(QString::fromLatin1(key));
}

std::shared_ptr<ViewController> controllerOf(
    const std::shared_ptr<ViewController> &root, const QWidget *view) {
    // Children are searched before the controller itself is returned, so the innermost one that
    // holds the view wins.
    if (!root || !root->isViewLoaded() || (root->view() != view && !root->view()->isAncestorOf(view)))
        return nullptr;
    for (const auto &child : root->childViewControllers()) {
        if (auto found = controllerOf(child, view))
            return found;
    }
    return root;
}
} // namespace

void KTUIActivity::init(
    const QString &type, const QString &title, const QString &image, const Handler &handler) {
    m_type = type;
    m_title = title;
    m_image = image;
    m_handler = handler;
}

KTUIActivity::Pointer KTUIActivity::activityForDeleting(const Handler &handler) {
    return make<KTUIActivity>(KTUIActivityDeleteActivityType, textOf("DeleteButtonTitle"), "trash", handler);
}

KTUIActivity::Pointer KTUIActivity::activityForEditing(const Handler &handler) {
    return make<KTUIActivity>(KTUIActivityEditActivityType, textOf("EditButtonTitle"), "pencil", handler);
}

KTUIActivity::Pointer KTUIActivity::activityForOpeningInNewPage(const Handler &handler) {
    return make<KTUIActivity>(
        KTUIActivityOpenInNewPageActivityType, textOf("OpenInNewPage"), "window-plus", handler);
}

KTUIActivity::Pointer KTUIActivity::activityForDetails(const Handler &handler) {
    return make<KTUIActivity>(KTUIActivityDetailsActivityType, textOf("Details"), "info-circle", handler);
}

bool KTUIActivity::canPerformWithActivityItems(const QVariantList &items) const {
    // An empty list passes. Otherwise each item must hold a Url itself; a string with the same
    // text is refused.
    return m_canPerformWithAnyItems || std::all_of(items.begin(), items.end(), [](const QVariant &item) {
        return item.metaType() == QMetaType::fromType<Url>();
    });
}

std::shared_ptr<ViewController> KTUIActivity::resolvedPresentingViewController() const {
    // A view set directly goes before the bar button's. The item stays locked to the end, as the
    // view is taken from it.
    const auto item = m_barButtonItem.lock();
    const QWidget *view = m_view ? m_view.data() : item ? item->view() : nullptr;
    const Window *window = view ? Window::around(view) : nullptr;
    if (!window)
        return nullptr;
    // From the topmost screen down to the one that holds the view.
    for (auto screen = window->topViewController(); screen; screen = screen->presentingViewController()) {
        if (auto found = controllerOf(screen, view))
            return found;
    }
    return controllerOf(window->rootViewController(), view);
}

void KTUIActivity::activityDidFinish(bool completed) {
    // The handler is taken out before it is called, so a second report, even one made from inside
    // it, does nothing.
    if (const auto finished = std::exchange(m_finished, nullptr))
        finished(completed);
}

void KTUIActivity::performActivity() {
    // Keeps the activity alive while its handler runs, and in the closures below until they have
    // run.
    const auto self = sharedFrom(this);
    if (!m_finishesBefore) {
        if (m_handler)
            m_handler(self, m_items);
        else
            activityDidFinish(false);
        return;
    }
    const auto run = [self] {
        if (self->m_handler)
            self->m_handler(self, self->m_items);
    };
    const auto presenter = resolvedPresentingViewController();
    if (presenter && presenter->presentedViewController()) {
        // The handler waits until the dismissal has ended, so it can present a screen of its own;
        // the end is reported after it.
        presenter->dismiss(true, [self, run] {
            run();
            self->activityDidFinish(true);
        });
        return;
    }
    activityDidFinish(true);
    // Nothing is presented that could say when it has gone, so a fixed time stands in for that.
    MainLoop::shared().after(Theme::PopoverDuration, run).release();
}
