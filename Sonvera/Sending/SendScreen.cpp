/*
 * Opens the send screen through the class registry, so that callers depend on its registered name
 * and not on its class.
 */
#include "Sonvera/Sending/SendScreen.h"

#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "Platform/Kernel/ClassRegistry.h"

namespace {
const QString className = u"KTUISendSelectorViewController"_s;
} // namespace

bool SendScreen::isAvailable() {
    return ClassRegistry::shared().contains(className, KTUIControllerPurpose);
}

void SendScreen::present(const QList<Recording::Pointer> &recordings) {
    QList<Recording::Pointer> sent = recordings;
    sent.removeIf([](const auto &recording) { return !recording->containsAudio(); });
    auto *screens = RootScreens::shared();
    const auto controller = ClassRegistry::shared().make<ViewController>(className, KTUIControllerPurpose);
    // Null when the controller is null or isn't a SendScreen. The pointer doesn't own the screen;
    // controller keeps it alive until it is presented.
    auto *screen = dynamic_cast<SendScreen *>(controller.get());
    if (!screens || !screen || sent.isEmpty())
        return;
    screen->setRecordings(sent);
    screens->presentViewController(controller, true);
}
