/*
 * Shows the lock over a root screen, types into whatever has the focus and checks what the user
 * would see: the comment, the field, and which screen is on top. The code and the failed tries are
 * kept by a shared manager, so the fixture clears the stored settings after each test and hands
 * the storage to the manager again. Most tests store a code and then present the lock the way the
 * program does, while the last one sets up a lock by hand to enter a new code.
 */
#include "InHouseLibrary/Services/KTUILockViewController.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Services/LockView.h"
#include "Platform/Files/Containers.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/Format.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QDialog>
#include <QMenu>

namespace {

using Lock = KTUILockViewController;
using Manager = KTNSLockCodesManager;

class KTUILockViewControllerTest : public InterfaceTest {
protected:
    KTUILockViewControllerTest() {
        window->setRootViewController(root);
        EXPECT_FALSE(Manager::secret().isEmpty());
    }
    ~KTUILockViewControllerTest() override {
        window.reset();
        settle();
        for (const QString &key : Defaults::standard().dictionary().keys())
            Defaults::standard().remove(key);
        // The shared manager outlives the test. Given the storage anew, it drops what it knew from
        // the settings just removed.
        Manager::sharedManager()->setDefaultStorage(Defaults::standard());
    }

    static void setCode(const QString &code, bool isSimple = true) {
        Manager::sharedManager()->setLockCode(
            Manager::secureChecksumForString(code), KTUILockViewControllerCodeKey);
        // The flag decides which kind of entry the lock offers first. It doesn't have to fit the
        // code, which a test below makes use of.
        Defaults::standard().set(KTUILockViewControllerCodeKey + KTUILockSimplePartialKey, isSimple);
    }
    std::shared_ptr<Lock> present() {
        Lock::presentLockViewControllerOnController(root, false);
        settle();
        return lock();
    }
    // Null when something other than a lock is on top, which is how the tests see that it has
    // opened.
    std::shared_ptr<Lock> lock() const {
        return std::dynamic_pointer_cast<Lock>(window->topViewController());
    }
    static LockView &viewOf(const std::shared_ptr<Lock> &lock) {
        return static_cast<LockView &>(*lock->view());
    }
    static TextField *fieldOf(const std::shared_ptr<Lock> &lock) { return viewOf(lock).field(); }
    /// What the user sees below the code, by its key.
    static void expectComment(const std::shared_ptr<Lock> &lock, const char *key) {
        EXPECT_EQ(viewOf(lock).comment(), interfaceText(key));
    }
    void type(const QString &text) {
        QTest::keyClicks(window->focusWidget(), text);
        settle();
    }

    const std::shared_ptr<ViewController> root = make<ViewController>();
};

TEST_F(KTUILockViewControllerTest, OpensWithTheCodeOnlyAndLimitsTheTries) {
    // With no code stored there is nothing to ask for, so no lock comes.
    EXPECT_FALSE(Lock::presentLockViewControllerOnController(root, false));
    setCode(u"0123"_s);
    const auto lock = present();
    ASSERT_TRUE(lock);
    type(u"0124"_s);
    expectComment(lock, "WrongPassword");
    type(u"0124"_s);
    // The third wrong try ends with the fourth digit. The fifth comes after it and must not begin
    // a new try.
    type(u"01241"_s);
    expectComment(lock, "TooManyAttempts");
    type(u"0123"_s);
    EXPECT_TRUE(this->lock());
    // The window was minimised and opened again.
    EXPECT_EQ(present(), lock);
    // The lock that was shown again takes one more try, and as the fourth wrong one it costs five
    // seconds.
    type(u"0124"_s);
    EXPECT_EQ(viewOf(lock).comment(), format(interfaceText("WrongPasswordWait"), 5));
    // Not even a restart shortens the wait.
    Manager::sharedManager()->setDefaultStorage(Defaults::standard());
    type(u"0123"_s);
    EXPECT_TRUE(this->lock());
    settle(5);
    QTest::keyClick(window->focusWidget(), Qt::Key_Escape);
    type(u"0123"_s);
    EXPECT_FALSE(this->lock());
    // With true a recent unlocking keeps the lock away. With false the lock is due as long as
    // there is a code.
    EXPECT_FALSE(Lock::shouldPresentLockViewController(true));
    EXPECT_TRUE(Lock::shouldPresentLockViewController(false));
}

// Wayland tells nobody that a window was minimised.
TEST_F(KTUILockViewControllerTest, WhoComesBackToTheWindowMayTryAgain) {
    setCode(u"0123"_s);
    const auto lock = present();
    for (int i = 0; i < 3; ++i)
        type(u"0124"_s);
    expectComment(lock, "TooManyAttempts");
    // Another window takes the focus and gives it back, which is all that the lock can notice
    // here.
    QWidget other;
    other.show();
    other.activateWindow();
    settle();
    window->activateWindow();
    settle();
    expectComment(lock, "EnterPasswordToUnlock");
    type(u"0123"_s);
    EXPECT_FALSE(this->lock());
}

TEST_F(KTUILockViewControllerTest, AKeyboardOnTheScreenHidesNothing) {
    window->resize(720, 190);
    for (const bool isSimple : {true, false}) {
        setCode(u"0124"_s, isSimple);
        const auto lock = present();
        // Gathers the places of the visible parts, to find any that overlap or stick out of the
        // low window.
        QRegion taken;
        for (const auto *part : viewOf(lock).findChildren<QWidget *>(Qt::FindDirectChildrenOnly)) {
            if (!part->isVisible())
                continue;
            EXPECT_TRUE(window->rect().contains(part->geometry()));
            EXPECT_FALSE(taken.intersects(part->geometry()));
            taken += part->geometry();
        }
        // Three separate rectangles must have been found, so a screen with parts hidden doesn't
        // pass.
        EXPECT_EQ(taken.rectCount(), 3);
        lock->dismiss(false);
        settle();
    }
}

TEST_F(KTUILockViewControllerTest, ShowsWhatTheFieldHolds) {
    setCode(u"4321"_s);
    const auto lock = present();
    auto *field = fieldOf(lock);
    type(u"a1b"_s);
    EXPECT_EQ(field->text(), u"1");
    QTest::keyClick(field, Qt::Key_Home);
    type(u"2"_s);
    QTest::keyClick(field, Qt::Key_Home);
    // The field holds 21 with the cursor at its start, so 93 makes 9321: four digits, hence a try,
    // which fails and empties the field.
    type(u"93"_s);
    EXPECT_EQ(field->text(), u"");
    expectComment(lock, "WrongPassword");
    type(u"9"_s);
    // The click at the left edge must not move the cursor, or the field would hold 39.
    QTest::mouseClick(field, Qt::LeftButton, {}, {1, 1});
    type(u"3"_s);
    EXPECT_EQ(field->text(), u"93");
    QTest::keyClick(field, Qt::Key_Home);
    // The 9 of 93 is deleted, 4 in front makes 43, and 21 at the end makes 4321, the code.
    QTest::keyClick(field, Qt::Key_Delete);
    type(u"4"_s);
    QTest::keyClick(field, Qt::Key_End);
    type(u"21"_s);
    EXPECT_FALSE(this->lock());
}

TEST_F(KTUILockViewControllerTest, ComesBackWhileItLeaves) {
    setCode(u"1234"_s);
    present();
    // type() would settle until the lock is gone, but here it has to be caught on its way out.
    QTest::keyClicks(window->focusWidget(), u"1234"_s);
    settle(0.05);
    int calls = 0;
    // The handler waits for the lock to be gone. As the lock is shown again before that, the
    // handler has to wait for the second unlocking.
    Lock::executePresentationHandler([&](const auto &) { ++calls; }, root);
    ASSERT_TRUE(lock()->presentation()->isEnding());
    present();
    ASSERT_TRUE(lock());
    EXPECT_EQ(calls, 0);
    type(u"1234"_s);
    EXPECT_FALSE(lock());
    EXPECT_EQ(calls, 1);
}

TEST_F(KTUILockViewControllerTest, ADoublePressAsksForAComplexCode) {
    setCode(u"pass"_s);
    const auto lock = present();
    // The stored flag says simple, and a simple entry would drop the letters. The double press
    // goes to the window and not to the field itself, so it takes the way of real input.
    QTest::mouseDClick(
        window->windowHandle(), Qt::LeftButton, {}, fieldOf(lock)->mapTo(window.get(), QPoint(1, 1)));
    type(u"pass"_s);
    QTest::keyClick(window->focusWidget(), Qt::Key_Return);
    settle();
    EXPECT_FALSE(this->lock());
}

TEST_F(KTUILockViewControllerTest, NothingComesAboveTheLock) {
    setCode(u"1234"_s);
    QMenu menu;
    menu.popup({});
    QDialog dialog;
    dialog.open();
    const auto sheet = make<ViewController>();
    root->present(sheet);
    settle();
    present();
    EXPECT_FALSE(menu.isVisible());
    EXPECT_FALSE(dialog.isVisible());
    // What lies beneath may go, and what comes waits.
    sheet->dismiss();
    const auto alert = make<ViewController>();
    // The lock is on top here, so the alert is presented on the lock itself. It must wait and come
    // up once the code is typed.
    window->topViewController()->present(alert);
    int calls = 0;
    // Two handlers are handed over to see that the second doesn't replace the first.
    Lock::executePresentationHandler([&](const auto &) { ++calls; }, root);
    Lock::executePresentationHandler([&](const auto &) { ++calls; }, root);
    settle();
    ASSERT_TRUE(lock());
    EXPECT_TRUE(window->isLocked());
    EXPECT_FALSE(sheet->isHeldByWindow());
    EXPECT_EQ(calls, 0);
    type(u"1234"_s);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(window->topViewController(), alert);
}

TEST_F(KTUILockViewControllerTest, AKeyringThatIsLockedCostsNoTry) {
    setCode(u"pass word"_s, false);
    const QString key = Containers::library() + u"/Secrets/key"_s;
    Manager::forgetSecret();
    ASSERT_TRUE(QFile::rename(key, key + u'x'));
    const auto lock = present();
    // Three wrong codes would already bring the comment about too many attempts, so the fourth
    // round shows that none of these was counted.
    for (int i = 0; i < 4; ++i) {
        type(u"pass word"_s);
        QTest::keyClick(window->focusWidget(), Qt::Key_Return);
        ASSERT_TRUE(MainLoop::shared().runUntil(
            [&] { return viewOf(lock).comment() == interfaceText("LockSecretUnreachable"); }, 30));
    }
    ASSERT_TRUE(QFile::rename(key + u'x', key));
    type(u"pass word"_s);
    QTest::keyClick(window->focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(MainLoop::shared().runUntil([] { return !Lock::shouldPresentLockViewController(true); }, 30));
    settle();
    EXPECT_FALSE(this->lock());
}

TEST_F(KTUILockViewControllerTest, TakesANewCodeWhenItWasTypedTwice) {
    const auto lock = make<Lock>();
    lock->setUserDefaultsKey(KTUILockViewControllerCodeKey);
    lock->setComplexCodeEnabled(true);
    lock->useForSettingNewPassword();
    root->present(lock);
    settle();
    const auto enter = [&](const QString &text) {
        type(text);
        QTest::keyClick(window->focusWidget(), Qt::Key_Return);
        settle();
    };
    Announcements heard;
    enter({});
    expectComment(lock, "CodeIsEmpty");
    EXPECT_EQ(heard.take(), QStringList{interfaceText("CodeIsEmpty")});
    enter(u"a"_s);
    EXPECT_EQ(heard.take(), QStringList{interfaceText("EnterNewPasswordAgain")});
    enter(u"b"_s);
    expectComment(lock, "PasswordsDoNotMatch");
    EXPECT_EQ(heard.take(), QStringList{interfaceText("PasswordsDoNotMatch")});
    // After two entries that differ the lock begins again, so the new code has to be typed twice
    // from here.
    enter(u"a"_s);
    enter(u"a"_s);
    EXPECT_EQ(window->topViewController(), root);
    EXPECT_EQ(Manager::sharedManager()->lockCodeForCodeKey(KTUILockViewControllerCodeKey),
        Manager::secureChecksumForString(u"a"_s));
}

} // namespace
