/*
 * Finds the end of a chain of controllers, and leaves a screen by going back or by ending its
 * presentation.
 */
#include "InHouseLibrary/Interface/Controllers/ViewControllerExtensions.h"

#include "Platform/Interface/NavigationController.h"

std::shared_ptr<ViewController> KT_visibleViewController(std::shared_ptr<ViewController> controller) {
    while (controller) {
        // What a controller presents lies above its navigation stack, so the top screen counts
        // only when nothing is presented.
        auto next = controller->presentedViewController();
        if (const auto navigation = std::dynamic_pointer_cast<NavigationController>(controller);
            navigation && !next)
            next = navigation->topViewController();
        if (!next)
            break;
        controller = next;
    }
    return controller;
}

std::shared_ptr<ViewController> KT_visibleModalViewController(std::shared_ptr<ViewController> controller) {
    // Needs a controller, unlike KT_visibleViewController(), which answers null with null.
    while (const auto next = controller->presentedViewController())
        controller = next;
    return controller;
}

void KT_disappear(ViewController *controller, bool animated) {
    const auto navigation = controller->navigationController();
    if (!navigation || !navigation->pop(animated))
        controller->dismiss(animated);
}
