/*
 * Runs the list of accounts on a store of its own, kept in a temporary defaults file and a
 * simulated keyring, and compares the rows on screen with what the store holds. The fixture is the
 * screen's delegate and notes the account that was chosen. A change shows in the rows at once but
 * reaches the store later, so tests read the rows directly and use waitFor before they rely on the
 * store. Locking or emptying the keyring brings about the failures.
 */
#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "Platform/Files/Containers.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/Keyring.h"
#include "Tests/Support/WebDavServer.h"

namespace {
class AccountSelectorTest : public InterfaceTest, public KTUIValueSelectorControllerDelegate {
protected:
    AccountSelectorTest() {
        // Servers found on the network would add rows that no test expects.
        selector->setCanBrowseBonjour(false);
        // This pointer shares the ownership of `keeper` but points to the fixture, so letting go
        // of it never deletes the fixture. `keeper` must live as long as the delegate is needed.
        selector->setDelegate(std::shared_ptr<KTUIValueSelectorControllerDelegate>(keeper, this));
        selector->setAccountStore(store);
        window->setRootViewController(navigation);
        settle();
    }
    ~AccountSelectorTest() override { defaults.remove(KTACAccountStoreUserDefaultsKey); }
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        chosen = objectOf<KTACAccount>(value);
    }
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override {}

    // The title is also the user name, and the password is the same for all, so tests tell
    // accounts apart by title.
    static KTACAccount::Pointer account(const QString &title, const QString &server, bool isEditable = true) {
        const auto account = KTACAccount::accountWithAccountTypeIdentifier("WebDAV");
        account->setTitle(title);
        account->setServerAddress(server);
        account->setCredential(KTACAccountCredential{.password = "p"});
        account->setUsername(title);
        account->setEditable(isEditable);
        return account;
    }
    /// The rows as they read.
    QString rows() {
        QStringList texts;
        for (int row = 0; row < selector->tableView()->numberOfRows(0); ++row)
            texts << selector->tableView()->cellForRow({0, row})->text();
        return texts.join(' ');
    }
    QString stored() const {
        QStringList titles;
        for (const auto &account : store->accounts())
            titles << account->title();
        return titles.join(' ');
    }
    // First waits until the store lists these titles in this order, then until the screen has
    // heard of it. Without the second wait, rows() could still show the state before.
    void waitFor(const QString &titles) {
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return stored() == titles; }, 20))
            << qPrintable(stored());
        // The screen hears of it before anything else that the store is asked for ends.
        bool hasEnded = false;
        store->loadCredentials([&](bool, const Error &) { hasEnded = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded; }, 20));
        settle();
    }

    Keyring keyring;
    // This and the keyring are declared before the store, which gets pointers to both. They are
    // thus made before it and destroyed after it.
    Defaults defaults{Containers::temporary() + "/accounts.plist"};
    const KTACAccountStore::Pointer store = make<KTACAccountStore>(&defaults, &keyring);
    const std::shared_ptr<KTUIAccountSelectorViewController> selector =
        make<KTUIAccountSelectorViewController>();
    const std::shared_ptr<NavigationController> navigation = make<NavigationController>(selector);
    const std::shared_ptr<int> keeper = std::make_shared<int>();
    KTACAccount::Pointer chosen;
};
} // namespace

TEST_F(AccountSelectorTest, StoresEachChangeAtOnce) {
    // An empty list offers the row for adding. Once there are accounts, it shows only while
    // editing.
    EXPECT_EQ(rows(), "Add server…");
    selector->insertValue(variantOf(account("A", "a")), {}, 0);
    selector->insertValue(variantOf(account("B", "b", false)), {}, 1);
    selector->insertValue(variantOf(account("Home", "home.local.:8080/dav")), {}, 2);
    waitFor("A B Home");
    // That server isn't there.
    EXPECT_EQ(rows(), "A B");
    // Outside editing, a row is a choice, and an account that can't be edited can be chosen too.
    selector->didSelectRow(selector->tableView(), {0, 1});
    EXPECT_EQ(chosen->title(), "B");

    selector->setEditing(true);
    EXPECT_EQ(rows(), "A B Add server…");
    EXPECT_TRUE(selector->canEditRow(selector->tableView(), {0, 0}));
    EXPECT_FALSE(selector->canEditRow(selector->tableView(), {0, 1}));
    // While editing, choosing a row would open the editor, but not for an account that isn't
    // editable, so the list stays on top.
    selector->didSelectRow(selector->tableView(), {0, 1});
    settle();
    EXPECT_EQ(navigation->topViewController(), selector);
    // Row 1 is B, which isn't editable, so neither the removal nor the update touches it. Only the
    // removal of row 0 takes effect, which leaves B, and Home that isn't shown.
    selector->removeValueAndTitle(1);
    selector->updateValue(variantOf(account("A", "a")), {}, 1);
    selector->removeValueAndTitle(0);
    waitFor("B Home");
    EXPECT_EQ(rows(), "B Add server…");
}

TEST_F(AccountSelectorTest, ShowsWhatIsStoredWhenAChangeFailsAndTriesAgain) {
    selector->insertValue(variantOf(account("A", "a")), {}, 0);
    waitFor("A");
    keyring.isLocked = true;
    selector->insertValue(variantOf(account("B", "b")), {}, 1);
    // The new row is there before the store has tried to save it. When saving fails, the list goes
    // back to what is stored.
    EXPECT_EQ(rows(), "A B");
    EXPECT_TRUE(MainLoop::shared().runUntil([this] { return rows() == "A"; }, 20));
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(navigation->presentedViewController());
    ASSERT_TRUE(alert);
    keyring.isLocked = false;
    // The first action tries the same change again, which now succeeds because the keyring is
    // open.
    alert->choose(alert->actions().first());
    settle();
    waitFor("A B");
    EXPECT_EQ(rows(), "A B");
    // Locked before a new store is made, so that store can't have read any password.
    keyring.isLocked = true;

    // What can't be read can't be edited.
    selector->setAccountStore(make<KTACAccountStore>(&defaults, &keyring));
    selector->setEditing(true);
    selector->didSelectRow(selector->tableView(), {0, 0});
    settle();
    EXPECT_EQ(navigation->topViewController(), selector);
}

TEST_F(AccountSelectorTest, TakesANewPasswordWhenTheKeyringIsGone) {
    const WebDavServer server;
    selector->insertValue(variantOf(account("ann", server.http + "/basic")), {}, 0);
    waitFor("ann");
    // Emptied and marked as new, the keyring has lost the password while the defaults still list
    // the account.
    keyring.items.clear();
    keyring.isNew = true;
    // A new store has to read the password itself. The old one might still have it in memory.
    selector->setAccountStore(make<KTACAccountStore>(&defaults, &keyring));
    selector->setEditing(true);
    selector->didSelectRow(selector->tableView(), {0, 0});
    std::shared_ptr<AlertController> alert;
    // The alert comes only after the keyring has been asked, so the top screen is looked at again
    // and again until it is one.
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            alert = std::dynamic_pointer_cast<AlertController>(window->topViewController());
            return bool(alert);
        },
        20));
    ASSERT_EQ(alert->actions().size(), 3);
    // The second of the three actions opens the editor, where a new password can be typed.
    alert->choose(alert->actions()[1]);
    settle();
    // Accepts the editor both inside a navigation controller of its own and directly on top.
    const auto editors = std::dynamic_pointer_cast<NavigationController>(window->topViewController());
    const auto editor = std::dynamic_pointer_cast<KTUIAccountEditorViewController>(
        editors ? editors->topViewController() : window->topViewController());
    ASSERT_TRUE(editor);
    for (auto *field : editor->view()->findChildren<TextField *>())
        if (field->accessibleName() == "Password")
            QTest::keyClicks(field, "a b");
    // Done has the password checked by the WebDAV server before it is kept, so its arrival in the
    // empty keyring shows that the whole way works.
    editor->navigationItem()->rightItems().first()->perform();
    EXPECT_TRUE(MainLoop::shared().runUntil([this] { return !keyring.items.empty(); }, 20));
    EXPECT_EQ(keyring.items.begin()->second, "a b");
}
