#include "Sonvera/Lock/ApplicationLock.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Services/KTUILockViewController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

using Lock = KTUILockViewController;

void ApplicationLock::init(const std::shared_ptr<ViewController> &root, std::function<void(bool)> didChange) {
    m_root = root;
    m_didChange = std::move(didChange);
    const auto &codes = KTNSLockCodesManager::sharedManager();
    if (KTNSLockCodesManager::useUpResetFile())
        codes->setLockCode({}, KTUILockViewControllerCodeKey);
    // After those of the codes themselves, which then know what still holds.
    m_deactivation =
        KTApplicationUtils::addApplicationWillResignActiveHandler(whileAlive(this, &ApplicationLock::show));
    m_activation = KTApplicationUtils::addApplicationDidBecomeActiveHandler(
        whileAlive(this, &ApplicationLock::hideIfCodeIsStillValid));
    show();
    codes->whenValidityIsKnown(whileAlive(this, &ApplicationLock::hideIfCodeIsStillValid));
    removeCodeWithoutSecret();
}

ApplicationLock::~ApplicationLock() {
    KTApplicationUtils::removeApplicationWillResignActiveHandler(m_deactivation);
    KTApplicationUtils::removeApplicationDidBecomeActiveHandler(m_activation);
}

void ApplicationLock::show() {
    Lock::presentLockViewControllerOnController(m_root, false);
    const auto lock = std::dynamic_pointer_cast<Lock>(KT_visibleModalViewController(m_root));
    if (!lock || lock == m_lock.lock())
        return;
    m_lock = lock;
    m_didChange(true);
    lock->presentation()->addEndHandler(whileAlive(this, [](ApplicationLock &self, Presentation::End how) {
        if (how != Presentation::End::WindowClosed)
            self.m_didChange(self.isLocked());
    }));
}

bool ApplicationLock::isLocked() const {
    return std::dynamic_pointer_cast<Lock>(KT_visibleModalViewController(m_root)) != nullptr;
}

void ApplicationLock::whenUnlocked(const std::function<void()> &call) const {
    Lock::executePresentationHandler([call](const auto &) { call(); }, m_root);
}

void ApplicationLock::hideIfCodeIsStillValid() {
    if (const auto lock = std::dynamic_pointer_cast<Lock>(KT_visibleModalViewController(m_root)))
        lock->leaveIfCodeIsStillValid();
}

/// Nobody could ever enter it again, as after a backup came to another computer.
void ApplicationLock::removeCodeWithoutSecret() {
    const QString code =
        KTNSLockCodesManager::sharedManager()->lockCodeForCodeKey(KTUILockViewControllerCodeKey);
    // Without a code, and for one that needs no secret, nobody asks the keyring.
    if (KTNSLockCodesManager::isStoredAsPlainText(code))
        return;
    const auto remove = postedWhileAlive(this, [code](ApplicationLock &self) {
        const auto &codes = KTNSLockCodesManager::sharedManager();
        const bool isRemoved = codes->lockCodeForCodeKey(KTUILockViewControllerCodeKey) == code;
        if (isRemoved)
            codes->setLockCode({}, KTUILockViewControllerCodeKey);
        self.hideIfCodeIsStillValid();
        if (isRemoved)
            UserAlert{localizedText(u"Lock-CodeGoneTitle"_s), localizedText(u"Lock-CodeGoneMessage"_s), {}}
                .present();
    });
    DispatchQueue::global()->async([remove] {
        if (KTNSLockCodesManager::shouldResetManagedCodesUseResetFile(false))
            remove();
    });
}
