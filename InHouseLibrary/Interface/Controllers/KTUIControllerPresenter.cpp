/*
 * Makes screens by identifier, shows them and takes them away. A navigation controller gets the
 * screen pushed onto its stack; any other presenter presents it, inside a new navigation
 * controller if the screen expects one. Dismissing makes the same choice again, so it needs the
 * presenter that showed the screen.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/ClassRegistry.h"

std::shared_ptr<ViewController> KT_controllerWithIdentifier(
    const QString &identifier, const QVariant &context) {
    auto controller = ClassRegistry::shared().make<ViewController>(identifier, KTUIControllerPurpose);
    // Null, or a screen of another kind, fails the cast and is returned as it is.
    if (auto *coordinated = dynamic_cast<KTUICoordinatedController *>(controller.get()))
        coordinated->KT_awakeWithContext(context);
    return controller;
}

void KT_presentController(const std::shared_ptr<ViewController> &presenter,
    const std::shared_ptr<ViewController> &controller, std::function<void()> completion,
    std::function<void()> dismissal) {
    // Set on the screen itself, not on a wrapper, and before it is shown, so that an early leave
    // isn't missed.
    if (dismissal)
        controller->addLeaveHandler(std::move(dismissal));
    if (const auto navigation = std::dynamic_pointer_cast<NavigationController>(presenter)) {
        navigation->push(controller);
        if (completion)
            completion();
        return;
    }
    std::shared_ptr<ViewController> shown = controller;
    const auto *coordinated = dynamic_cast<KTUICoordinatedController *>(controller.get());
    if (coordinated && coordinated->KT_expectsNavigationController()) {
        shown = make<NavigationController>(controller);
        // The wrapper is what gets presented, so it has to take over what was set on the screen.
        shown->presentation()->setStyle(controller->presentation()->style());
        shown->presentation()->setBottomView(controller->presentation()->bottomView());
        shown->setPreferredContentSize(controller->preferredContentSize());
    }
    presenter->present(shown, true, std::move(completion));
}

void KT_dismissController(
    const std::shared_ptr<ViewController> &presenter, const std::shared_ptr<ViewController> &controller) {
    if (const auto navigation = std::dynamic_pointer_cast<NavigationController>(presenter)) {
        auto stack = navigation->viewControllers();
        // Takes out this screen alone, wherever it is in the stack; if it has left already, the
        // stack stays as it is.
        if (stack.removeOne(controller))
            navigation->setViewControllers(stack, true);
        return;
    }
    // For a wrapped screen, the presentation to end is that of the navigation controller around
    // it.
    std::shared_ptr<ViewController> shown = controller;
    while (const auto parent = shown->parentViewController())
        shown = parent;
    // The copy keeps the presentation alive until end() returns, even if ending releases its
    // controller.
    std::shared_ptr(shown->presentation())->end();
}
