/*
 * Lets an alert run as a coordinator: init() ties each action to it, the start makes an
 * AlertController from the contents, and the end releases the actions and reports. A cancel action
 * stops the coordinator itself; after other answers it finishes when the alert leaves. init() has
 * to come before the start, on an object that a shared pointer already owns, because the actions
 * get weak references to it.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIAlertCoordinator.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"

KTUIAlertCoordinatorAction::Pointer KTUIAlertCoordinatorAction::actionWithTitle(
    const QString &title, Style style, const Handler &handler) {
    // The action comes as an argument and isn't captured, so it doesn't own itself. The cast holds
    // for copies too, since copy() passes this wrapper on to the same type.
    return make<KTUIAlertCoordinatorAction>(
        title, style, [handler](const std::shared_ptr<AlertAction> &action) {
            if (handler)
                handler(std::static_pointer_cast<KTUIAlertCoordinatorAction>(action));
        });
}

KTUIAlertCoordinatorAction::Pointer KTUIAlertCoordinatorAction::cancelActionWithTitle(const QString &title) {
    return actionWithTitle(title.isNull() ? localizedText(u"CancelButtonTitle"_s) : title, Style::Cancel,
        [](const Pointer &action) {
            if (const auto coordinator = action->coordinator())
                coordinator->stopCoordinator();
        });
}

// The coordinator isn't copied: an action knows just one, and init() would overwrite it if two
// shared the action.
KTUIAlertCoordinatorAction::Pointer KTUIAlertCoordinatorAction::copy() const {
    auto copy = make<KTUIAlertCoordinatorAction>(title(), style(), handler());
    copy->setEnabled(isEnabled());
    return copy;
}

void KTUIAlertCoordinator::init(
    const Controller &presenter, const Contents &contents, std::function<void()> completion) {
    // Without a controller, the base class calls makeController() at the start.
    KTUIControllerCoordinator::init(presenter, Controller());
    m_contents = contents;
    m_completionHandler = std::move(completion);
    for (const auto &action : m_contents.actions)
        action->m_coordinator = sharedFrom(this);
}

void KTUIAlertCoordinator::init(const Controller &presenter, const QString &infoTitle, const QString &message,
    std::function<void()> completion) {
    const QString ok = localizedText(u"OkButtonTitle"_s);
    init(presenter,
        {infoTitle, message, AlertController::Style::Alert,
            {KTUIAlertCoordinatorAction::cancelActionWithTitle(ok)}},
        std::move(completion));
}

KTUIAlertCoordinator::~KTUIAlertCoordinator() {
    // Empty if finishCoordinator() has run, so the completion isn't called a second time.
    if (m_completionHandler)
        m_completionHandler();
}

KTUIControllerCoordinator::Controller KTUIAlertCoordinator::makeController() {
    auto alert = make<AlertController>(m_contents.title, m_contents.message, m_contents.preferredAlertStyle);
    for (const auto &action : m_contents.actions)
        alert->addAction(action);
    return alert;
}

void KTUIAlertCoordinator::finishCoordinator() {
    KTUIControllerCoordinator::finishCoordinator();
    // Handlers may capture the coordinator and would keep it alive from here.
    m_contents.actions.clear();
    if (const auto completion = std::exchange(m_completionHandler, nullptr))
        completion();
}
