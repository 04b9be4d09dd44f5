/*
 * Registers two scenes of the lock screen, one with part of a simple code typed and one with a
 * wrong code entered. showLock() sets a code, presents the lock, types, and clears the code again,
 * since the shared manager outlives the scene.
 */
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Services/KTUILockViewController.h"
#include "Platform/Interface/Presentation.h"

namespace {
void showLock(Stage &stage, bool isSimple, const QString &typed) {
    const QString key = KTUILockViewControllerCodeKey;
    KTNSLockCodesManager::sharedManager()->setLockCode(u"4711"_s, key);
    Defaults::standard().set(key + KTUILockSimplePartialKey, isSimple);
    const auto root = make<ViewController>();
    stage.show(root);
    KTUILockViewController::presentLockViewControllerOnController(root, false);
    stage.wait();
    // The wait lets the code field take the focus; the cast isn't checked, so the focus must be on
    // a TextField.
    static_cast<TextField *>(stage.window().focusWidget())->setText(typed);
    if (!isSimple)
        std::dynamic_pointer_cast<KTUILockViewController>(stage.window().topViewController())
            ->showNextScreen();
    stage.wait();
    KTNSLockCodesManager::sharedManager()->setLockCode({}, key);
}

const Scene lock("lock", [](Stage &stage) { showLock(stage, true, u"47"_s); });
const Scene wrong("lock-wrong", [](Stage &stage) { showLock(stage, false, u"wrong"_s); });
} // namespace
