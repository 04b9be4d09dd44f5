/*
 * Collects the parts of an alert, builds an AlertController from them when it is presented, and
 * cleans up once that has gone. Presenting runs build(), sets the anchor and calls show(), which
 * tries at once and, if that fails, once more later. The end of the presentation, or the failure
 * of both tries, leads to finish(), which reports and lets go of actions, handlers and alert.
 * Until then the alert's end handler holds the manager, so no caller has to keep it.
 */
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"

#include <QApplication>

KTUIAlertControllerManager::Pointer KTUIAlertControllerManager::alertControllerWithTitle(
    const QString &title, const QString &message, Style preferredStyle) {
    auto manager = make<KTUIAlertControllerManager>();
    manager->setTitle(title);
    manager->setMessage(message);
    manager->setPreferredStyle(preferredStyle);
    return manager;
}

KTUIAlertControllerManager::Pointer KTUIAlertControllerManager::alertControllerWithTitleView(
    QWidget *titleView, Style preferredStyle) {
    auto manager = make<KTUIAlertControllerManager>();
    manager->setTitleView(titleView);
    manager->setPreferredStyle(preferredStyle);
    return manager;
}

KTUIAlertControllerManager::Pointer KTUIAlertControllerManager::infoAlertControllerWithTitle(
    const QString &title, const QString &message) {
    auto manager = alertControllerWithTitle(title, message, Style::Alert);
    manager->addCancelActionWithTitle(localizedText(u"OkButtonTitle"_s));
    return manager;
}

// Deletes a title view that was never handed to an alert; build() has set the pointer to null for
// one that was.
KTUIAlertControllerManager::~KTUIAlertControllerManager() {
    setTitleView(nullptr);
}

// Owns the widget until build() hands it on. A replaced one is deleted through the event loop,
// while setting the same one again must not delete it.
void KTUIAlertControllerManager::setTitleView(QWidget *titleView) {
    if (m_titleView && m_titleView != titleView)
        m_titleView->deleteLater();
    m_titleView = titleView;
}

KTUIAlertControllerManager::Action KTUIAlertControllerManager::addActionWithTitle(
    const QString &title, AlertAction::Style style, AlertAction::Handler handler) {
    auto action = make<AlertAction>(title, style, std::move(handler));
    addAction(action);
    return action;
}

KTUIAlertControllerManager::Action KTUIAlertControllerManager::addCancelActionWithTitle(
    const QString &title) {
    // Only a null title is replaced; one that is empty but not null stays empty.
    return addActionWithTitle(
        title.isNull() ? localizedText(u"CancelButtonTitle"_s) : title, AlertAction::Style::Cancel);
}

void KTUIAlertControllerManager::addTextFieldWithConfigurationHandler(
    std::function<void(TextField *)> configure) {
    m_textFieldHandlers << std::move(configure);
}

// Empty again once finish() has let go of the alert.
QList<TextField *> KTUIAlertControllerManager::textFields() const {
    return m_alertController ? m_alertController->textFields() : QList<TextField *>();
}

std::shared_ptr<AlertController> KTUIAlertControllerManager::build() {
    auto alert = make<AlertController>(m_title, m_message, m_style);
    if (m_titleView) {
        alert->setTitleView(m_titleView);
        // The alert has the widget from here on, so neither the destructor nor a later
        // setTitleView() may delete it.
        m_titleView = nullptr;
    } else {
        alert->setImage(m_image);
        for (const auto &configure : m_textFieldHandlers)
            alert->addTextField(configure);
    }
    for (const Action &action : m_actions)
        alert->addAction(action);
    const auto presentation = alert->presentation();
    // Holding self keeps the manager alive while the alert stands. The presentation is captured as
    // a plain pointer, since a shared one would let it own itself through its handler.
    // hasAppeared() is read before posting, as the presentation may be gone when the posted call
    // runs.
    presentation->addEndHandler(
        [self = sharedFrom(this), presentation = presentation.get()](Presentation::End) {
            // The handler of the chosen action comes first.
            MainLoop::shared().post(
                [self, hasAppeared = presentation->hasAppeared()] { self->finish(hasAppeared); });
        });
    return alert;
}

std::shared_ptr<AlertController> KTUIAlertControllerManager::presentFromViewController(
    const std::shared_ptr<ViewController> &controller, bool animated) {
    return presentFromViewController(controller, nullptr, QRect(), animated);
}

std::shared_ptr<AlertController> KTUIAlertControllerManager::presentFromViewController(
    const std::shared_ptr<ViewController> &controller, const std::shared_ptr<BarButtonItem> &item,
    bool animated) {
    m_alertController = build();
    // The anchor has to be set before show(), which may present the alert at once.
    m_alertController->presentation()->setAnchor(item);
    show(controller, animated);
    return m_alertController;
}

std::shared_ptr<AlertController> KTUIAlertControllerManager::presentFromViewController(
    const std::shared_ptr<ViewController> &controller, QWidget *view, const QRect &rectInView,
    bool animated) {
    if (!view && m_style == Style::ActionSheet)
        systemLog("KTLibrary: WARNING: action alert views should be presented from a button or a view");
    m_alertController = build();
    m_alertController->presentation()->setAnchor(view, rectInView);
    show(controller, animated);
    return m_alertController;
}

void KTUIAlertControllerManager::show(const std::shared_ptr<ViewController> &controller, bool animated) {
    // Looks for the window anew at each try, so one that opens in between counts. Without a key
    // window even a given controller isn't used.
    const auto present = [self = sharedFrom(this), alert = m_alertController, controller, animated] {
        auto *window = Window::keyWindow();
        const auto presenter = controller || !window ? controller : window->rootViewController();
        if (!window || !presenter)
            return false;
        presenter->present(alert, animated);
        // Whoever works in another program sees in the taskbar that something waits here.
        QApplication::alert(window);
        return true;
    };
    if (present())
        return;
    MainLoop::shared()
        .after(1,
            [present, self = sharedFrom(this)] {
                // An alert that was never presented has no end that would call finish(), so the
                // second failure does it here.
                if (!present())
                    self->finish(false);
            })
        .release();
}

void KTUIAlertControllerManager::finish(bool hasAppeared) {
    // Taken out before the call, so that it can't run twice. It comes before the clearing below,
    // so it can still read the actions and text fields.
    if (const auto completion = std::exchange(m_completion, nullptr))
        completion(hasAppeared);
    // Handlers may capture the manager, which would then keep itself alive through these lists.
    m_actions.clear();
    m_textFieldHandlers.clear();
    m_alertController = nullptr;
}

void KTUIAlertControllerManager::callHandlerForActionAtIndex(qsizetype index) {
    if (index < 0 || index >= m_actions.size())
        return;
    const Action action = m_actions[index];
    // An alert on screen is answered through itself, and its end then leads to finish(). Otherwise
    // the handler is called here, and finish() reports true although nothing was shown.
    if (m_alertController && m_alertController->presentation()->presentedController()) {
        m_alertController->choose(action);
        return;
    }
    if (action->handler())
        action->handler()(action);
    finish(true);
}
