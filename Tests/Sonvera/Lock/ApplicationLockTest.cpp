/*
 * Checks that a lock code whose keyring entry is gone is given up, and that the user hears of it
 * just once. Each start() forgets the secret and builds a new ApplicationLock, so only what is
 * stored passes from one start to the next.
 */
#include "Sonvera/Lock/ApplicationLock.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

namespace {
using Codes = KTNSLockCodesManager;

class ApplicationLockTest : public InterfaceTest {
protected:
    // The presenter is shared, and the one that start() sets refers to a local list of that call.
    ~ApplicationLockTest() override { UserAlert::presenter() = {}; }
    /// What the user is told at a start.
    QStringList start() {
        Codes::forgetSecret();
        QStringList told;
        UserAlert::presenter() = [&](const UserAlert &alert) { told << alert.title; };
        const auto root = make<ViewController>();
        window->setRootViewController(root);
        const auto lock = make<ApplicationLock>(root, [](bool) {});
        // The queue comes first, so that settle() can deal with what its work leaves for the main
        // loop.
        DispatchQueue::global()->drain();
        settle();
        // Locked exactly if a code is left after the check.
        EXPECT_EQ(lock->isLocked(), !code().isEmpty());
        return told;
    }
    static QString code() {
        return Codes::sharedManager()->lockCodeForCodeKey(KTUILockViewControllerCodeKey);
    }
};
} // namespace

TEST_F(ApplicationLockTest, SaysOnceThatTheCodeStayedOnAnotherComputer) {
    Codes::sharedManager()->setLockCode(
        Codes::secureChecksumForString(u"a long one"_s), KTUILockViewControllerCodeKey);
    EXPECT_EQ(start(), QStringList());
    EXPECT_FALSE(code().isEmpty());
    // A backup has the settings, but not the keyring.
    KTNSKeychainUtilities::removeObjectForKey(u"KTUILockViewController"_s);
    EXPECT_EQ(start(), QStringList{localizedText(u"Lock-CodeGoneTitle"_s)});
    EXPECT_EQ(code(), QString());
    // The start before has removed the code, so nothing is left to tell.
    EXPECT_EQ(start(), QStringList());
}
