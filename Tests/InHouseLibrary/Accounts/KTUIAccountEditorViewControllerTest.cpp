/*
 * Drives the account editor as a user would, typing into its fields, pressing Done or Cancel and
 * answering its alerts, and then examines the account that it hands over. The fixture shows the
 * editor in a window and gathers each value from its completion in `results`. Two account types
 * take the place of services: one holds each check at a semaphore until the test signals it, the
 * other leaves a sign-in pending until the test ends it. Checks don't block the main thread, so a
 * test gives its signal and then runs the main loop until the editor has stopped checking. Other
 * tests check against WebDAV, FTP and SFTP servers that they start themselves.
 */
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"

#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Accounts/KTACAccountLinker.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/FileServer.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/WebDavServer.h"

namespace {
/// Answers as the test wants, when it wants.
class SimulatedType : public KTACAccountType {
public:
    QString identifier() const override { return "Simulated"; }
    bool isServerAddressSettable() const override { return true; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override { return false; }
    // Writes its findings into the account before it waits, so they are there even when the check
    // fails or is given up. The tests can then see which findings the editor keeps and which it
    // drops.
    bool validateAccount(const Account &account, const Progress &progress) const override {
        ++checks;
        account->setRealPath("/found/");
        account->setUseSecureConnection(true);
        // The option holds the address that it was learnt from, so one that outlives a change of
        // server can be told apart.
        account->setOptions({{"Learnt", account->serverAddress()}});
        // Each signal lets one check through, and a signal given before the check begins still
        // counts. Tests may therefore signal first and press Done afterwards.
        go.wait();
        // A failure is either a question that the user can agree to or a plain refusal of the
        // login. Only the first leads to a second check by itself.
        if (!succeeds && asksAboutTls)
            progress->setProgressFailedWithError(AccountQuestion::aboutPlainConnection("host"));
        else if (!succeeds)
            progress->setProgressFailedWithError(Error::url(UrlError::UserAuthenticationRequired));
        return succeeds;
    }
    mutable Semaphore go;
    // Atomic, as are the two answers below, because the main thread uses them while a check may be
    // running elsewhere. It is mutable because the check is const.
    mutable std::atomic<int> checks = 0;
    std::atomic<bool> succeeds = true, asksAboutTls = false;
};

/// Its user signs in when the test says so.
class ServiceType : public KTACAccountType {
public:
    struct Linker : public KTACAccountLinker {
        // Shows no screen of its own, so the linking stays open until the test calls signIn or
        // endLinking.
        void presentLinkingControllerFromViewController(
            const std::shared_ptr<ViewController> &controller, const Completion &completion) override {
            beginLinking(controller, completion);
        }
        // The token and the user's name go into the account before the end is reported, so whoever
        // hears of the end finds them there.
        void signIn() {
            account()->setCredential(KTACAccountCredential{.token = "t"});
            nameUser();
            endLinking(true);
        }
        using KTACAccountLinker::endLinking;
    };
    QString identifier() const override { return "Service"; }
    // Remembers the linker that was made last, so the test can end a sign-in that the editor
    // began. A further call replaces it: a test with two sign-ins must hold on to the first
    // itself.
    std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const override {
        return linker = make<Linker>(account);
    }
    mutable std::shared_ptr<Linker> linker;
};

class AccountEditorTest : public InterfaceTest {
protected:
    AccountEditorTest() {
        // The type has to be registered before the context below names it by its identifier.
        KTACAccountType::registerAccountType(type);
        editor->setContext(QStringList{"Simulated", "WebDAV", "Files"});
        // An edit that is cancelled arrives here too, as a null account, so an entry in `results`
        // doesn't by itself mean success.
        editor->setValueEditorCompletion([this](const QVariant &value, const QString &, const Error &) {
            results << objectOf<KTACAccount>(value);
        });
        window->setRootViewController(make<NavigationController>(editor));
        settle();
    }
    // Matches the exact accessible name and passes over hidden widgets. A name that isn't on
    // screen at that moment fails the test and gives null, so the right type must be chosen before
    // its fields are looked up.
    template <typename T>
    T *find(const QString &name) const {
        for (QWidget *widget : editor->view()->findChildren<QWidget *>()) {
            auto *found = dynamic_cast<T *>(widget);
            if (found && found->accessibleName() == name && found->isVisible())
                return found;
        }
        ADD_FAILURE() << "nothing is named " << name.toStdString();
        return nullptr;
    }
    TextField *field(const QString &name) const { return find<TextField>(name); }
    // Selecting everything first makes the keys replace the old text. With an empty text no key is
    // pressed and the old text stays, so this can't clear a field.
    void enter(const QString &name, const QString &text) {
        field(name)->selectAll();
        QTest::keyClicks(field(name), text);
    }
    std::shared_ptr<BarButtonItem> done() const { return editor->navigationItem()->rightItems().first(); }
    void cancel() const { editor->navigationItem()->leftItems().first()->perform(); }
    /// Done, and what the server says.
    void check(bool succeeds) {
        // The answer and the signal are set before Done is pressed, so the check finds both
        // waiting. Use this only where Done really starts a check: otherwise the signal is left
        // over and lets a later check through early. An alert is dismissed unread, so tests that
        // look at it use pressDone or awaitAlert.
        type->succeeds = succeeds;
        type->go.signal();
        done()->perform();
        EXPECT_TRUE(MainLoop::shared().runUntil([this] { return !editor->isChecking(); }, 20));
        settle();
        if (const auto alert = editor->presentedViewController())
            alert->dismiss(false);
        settle();
    }

    /// Done, and what the user is asked or told then.
    std::shared_ptr<AlertController> pressDone() {
        done()->perform();
        return awaitAlert();
    }
    // Gives null when nothing is presented, which is how the tests see that a check went well, and
    // also when what is presented is no alert.
    std::shared_ptr<AlertController> awaitAlert() {
        EXPECT_TRUE(MainLoop::shared().runUntil([this] { return !editor->isChecking(); }, 20));
        settle();
        return std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
    }

    const std::shared_ptr<SimulatedType> type = make<SimulatedType>();
    const std::shared_ptr<KTUIAccountEditorViewController> editor = make<KTUIAccountEditorViewController>();
    QList<KTACAccount::Pointer> results;
};
} // namespace

// Follows the number of checks: each change after a failure calls for a new one, while Done
// without a change takes the account as it is.
TEST_F(AccountEditorTest, ChecksOnceAndThenTakesWhatFailed) {
    enter("Address", "  https://host:1/a ");
    // An address alone is enough for Done, but a password without a user name isn't.
    EXPECT_TRUE(done()->isEnabled());
    enter("Password", "p");
    EXPECT_FALSE(done()->isEnabled());
    enter("User name", "u");
    check(false);
    EXPECT_TRUE(results.isEmpty());
    // The new password makes the earlier failure out of date, so Done checks a second time instead
    // of taking the account.
    enter("Password", "q");
    check(false);
    EXPECT_TRUE(results.isEmpty());
    EXPECT_EQ(type->checks, 2);
    // Goes to the third type and back to the first. The entries end up the same, yet the change of
    // type alone calls for a third check.
    for (const int index : {2, 0})
        find<SegmentedControl>("Type")->adjustTo(index);
    check(false);
    EXPECT_TRUE(results.isEmpty());
    EXPECT_EQ(type->checks, 3);
    // Nothing has changed since the third check failed, so the account is taken at once. No signal
    // is given here: a fourth check would hang at the semaphore and leave `results` empty.
    done()->perform();
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(type->checks, 3);
    EXPECT_EQ(results[0]->serverAddress(), "host:1/a");
    EXPECT_TRUE(results[0]->useSecureConnection());
    EXPECT_EQ(results[0]->credential()->password, "q");
    // The failed check wrote "Learnt" into its account, but options from a failed check aren't
    // handed over.
    EXPECT_TRUE(results[0]->options().isEmpty());
}

TEST_F(AccountEditorTest, KeepsFolderAndTlsThoughTheCheckFailed) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier("Simulated");
    account->setServerAddress("host");
    account->setDisplayedPath("old");
    account->setRealPath("/old/");
    editor->setValue(variantOf(account), "Mine");
    enter("Folder", "new");
    enter("User name", "u");
    enter("Password", "p");
    check(false);
    done()->perform();
    ASSERT_EQ(results.size(), 1);
    EXPECT_TRUE(results[0]->useSecureConnection());
    // Three paths compete here: "/old/" from the account, "/found/" from the failed check and
    // "new" from the user. What the user typed wins.
    EXPECT_EQ(results[0]->realPath(), "new");
}

TEST_F(AccountEditorTest, ChecksAgainWithTheUsersConsent) {
    enter("Address", "host");
    enter("User name", "u");
    enter("Password", "p");
    type->asksAboutTls = true;
    type->succeeds = false;
    // This signal is for the first check, which fails with the question. The helper check() won't
    // do here, since it would dismiss the alert that has to be answered.
    type->go.signal();
    done()->perform();
    ASSERT_TRUE(MainLoop::shared().runUntil([this] { return !editor->isChecking(); }, 20));
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
    ASSERT_TRUE(alert);
    EXPECT_TRUE(results.isEmpty());
    // Agreeing starts the second check without another press of Done, so its signal must be there
    // beforehand.
    type->go.signal();
    alert->choose(alert->actions().first());
    settle();
    // Waits for the count as well, because isChecking() alone could still be false from before the
    // second check began.
    ASSERT_TRUE(
        MainLoop::shared().runUntil([this] { return type->checks == 2 && !editor->isChecking(); }, 20));
    EXPECT_TRUE(editor->account()->options().value(KTACAccountOptionAllowsPlainConnection).toBool());
}

// Goes through each server with consent and without, and with the scheme typed and left out: eight
// rounds, or four where the file server can't start and the empty FTP address is skipped.
TEST_F(AccountEditorTest, AddsServersWithoutTlsOnlyWithTheUsersConsent) {
    const WebDavServer web;
    std::unique_ptr<FileServer> files;
    if (FileServer::canStart())
        files = std::make_unique<FileServer>();
    // Only the port and what follows it are taken from the WebDAV address, as the host is replaced
    // below. If it ended in ":8080", the user would type "nas.localhost:8080/basic".
    const struct {
        QString type, scheme, address, password;
    } servers[] = {{"WebDAV", "http", web.http.section(':', 1) + "/basic", "a b"},
        {"FTP", "ftp", files ? QString::number(files->ftp.port()) : QString(), "a:b%2F 1"}};
    for (const auto &server : servers)
        for (const bool agrees : {true, false})
            for (const bool hasScheme : {false, true}) {
                if (server.address.isEmpty())
                    continue;
                SCOPED_TRACE(qPrintable(server.type + (agrees ? " yes" : " no") + (hasScheme ? " ://" : "")));
                results.clear();
                // Without a scheme, the type is as it was chosen.
                editor->setContext(
                    hasScheme ? QStringList{"SFTP", "FTP", "WebDAV"} : QStringList{server.type});
                // Starts from an empty account, so nothing from the round before, such as a
                // consent, carries over.
                editor->setValue({}, {});
                // By this name, it isn't known to be this machine.
                enter(
                    "Address", (hasScheme ? server.scheme + "://" : "") + "nas.localhost:" + server.address);
                enter("User name", "ann");
                enter("Password", server.password);
                const auto question = pressDone();
                ASSERT_TRUE(question);
                EXPECT_EQ(question->title(), "Connect without encryption?");
                // The first action agrees to the plain connection and the last one declines.
                question->choose(agrees ? question->actions().first() : question->actions().last());
                settle();
                EXPECT_FALSE(awaitAlert());
                // Declining leaves the screen open with a secure connection that can't be made to
                // this server. A second Done takes the account all the same, before the main loop
                // runs again.
                if (!agrees)
                    done()->perform();
                ASSERT_EQ(results.size(), 1);
                // Declining turns "http" into "https" and "ftp" into "ftps".
                const QString scheme = agrees ? server.scheme : server.scheme + 's';
                EXPECT_EQ(results[0]->serviceURL().scheme(), scheme);
                // Who changes his mind later is asked again.
                editor->setValue(variantOf(results[0]), {});
                // The consent is part of the account that was handed over, so with it this check
                // passes silently. Without it, the same question comes up again.
                EXPECT_EQ(bool(pressDone()), !agrees);
                // An alert left open would be taken for the answer to the next round.
                if (const auto again = editor->presentedViewController())
                    again->dismiss(false);
                settle();
            }
}

TEST_F(AccountEditorTest, AddsSshServersWhereTheirUserMayWrite) {
    if (!FileServer::canStart())
        GTEST_SKIP();
    const FileServer server;
    editor->setContext(QStringList{"SFTP"});
    enter("Address", "sftp://localhost:" + QString::number(server.sftp.port()) + '/');
    for (const QString folder : {"", "in it"}) {
        results.clear();
        // The first round leaves the folder row as it is, which must give an empty displayed path.
        if (!folder.isEmpty())
            enter("Folder", folder);
        // This one sees the whole disk.
        enter("User name", "bob");
        enter("Password", "a:b%2F 1");
        EXPECT_FALSE(pressDone());
        ASSERT_EQ(results.size(), 1);
        EXPECT_EQ(results[0]->displayedPath(), folder);
        const auto store = results[0]->accountType()->fileManagerForAccount(results[0]);
        // Writes through the account's own store and then looks on the disk, which proves that the
        // service URL leads to the chosen folder. For "in it" the file must turn up as "in
        // it/memo" below the server's folder.
        const Url memo = results[0]->serviceURL().appendingPathComponent("memo");
        Error error;
        EXPECT_TRUE(store->createFileAtURL(memo, MappedFile(QByteArray("x")), {}, &error))
            << qPrintable(error.localizedDescription());
        EXPECT_TRUE(QFile::exists(server.folder() + '/' + folder + "/memo"));
    }
    // It isn't that of another user.
    enter("User name", "ann");
    EXPECT_FALSE(pressDone());
    // The last round of the loop left one result and this adds the second.
    ASSERT_EQ(results.size(), 2);
    // The same folder is looked up anew for the new user, whose path starts at the server's folder
    // and not at the root of the disk.
    EXPECT_EQ(results[1]->realPath(), "/in it/");
}

TEST_F(AccountEditorTest, KnowsAWebAddressWithoutItsSchemeAndWhatIsWrongWithIt) {
    const WebDavServer server;
    // WebDAV comes last, so it can't be chosen below merely for being first.
    editor->setContext(QStringList{"SFTP", "FTP", "WebDAV"});
    enter("Address", server.http + "/remote.php/dav/files/ann/");
    const auto told = pressDone();
    ASSERT_TRUE(told);
    EXPECT_EQ(editor->account()->accountType()->identifier(), "WebDAV");
    EXPECT_EQ(told->message(), localizedText("Account-FolderMissing"));
    told->dismiss(false);
    settle();
    // After the alert the keyboard goes to the field that has to be corrected.
    EXPECT_EQ(window->focusWidget(), field("Address"));
}

// First gives up a check halfway and lets it finish late, then completes one, and each time looks
// at whether the account that was passed in has changed.
TEST_F(AccountEditorTest, ChangesNoAccountThatIsStillWanted) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier("Simulated");
    account->setServerAddress("old");
    account->setOptions({{"Learnt", "old"}});
    account->setUseSecureConnection(true);
    account->setEditable(false);
    editor->setValue(variantOf(account), "Mine");
    // No signal has been given, so this check hangs, and Done stays off for as long as it does.
    done()->perform();
    EXPECT_FALSE(done()->isEnabled());
    // During a check, Cancel ends only the check: the screen stays and nothing is handed over.
    cancel();
    EXPECT_FALSE(editor->isChecking());
    EXPECT_TRUE(results.isEmpty());
    // The abandoned check still waits at the semaphore. Letting it end now shows that its late
    // findings reach neither the editor nor `results`.
    type->go.signal();
    EXPECT_TRUE(MainLoop::shared().runUntil([this] { return type->checks == 1; }, 20));
    settle();
    EXPECT_TRUE(editor->account()->realPath().isNull());
    EXPECT_TRUE(results.isEmpty());

    check(true);
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(results[0]->realPath(), "/found/");
    EXPECT_EQ(results[0]->title(), "Mine");
    // The result is another object with the same identifier, so it can take the place of the
    // stored account.
    EXPECT_EQ(results[0]->identifier(), account->identifier());
    EXPECT_TRUE(results[0]->useSecureConnection());
    EXPECT_FALSE(results[0]->isEditable());
    // The check found "/found/", but only the result has it. The caller's account is untouched
    // until the caller stores the new one.
    EXPECT_TRUE(account->realPath().isNull());

    // What was learnt from one server says nothing of another.
    enter("Address", "new");
    // Asks twice, so that options which came back with a second call would be noticed.
    for (const int check : {1, 2})
        EXPECT_TRUE(editor->account()->options().isEmpty()) << check;
    EXPECT_FALSE(editor->account()->useSecureConnection());
    // No check is running now, so Cancel ends the edit itself and hands over null.
    cancel();
    EXPECT_FALSE(results.last());
}

TEST_F(AccountEditorTest, KeepsOnlyATitleThatTheUserTyped) {
    // The segments follow the order of the context: 0 is Simulated, 1 is WebDAV and 2 is Files.
    auto *types = find<SegmentedControl>("Type");
    enter("Address", "host");
    EXPECT_EQ(field("Name")->text(), "Simulated");
    types->adjustTo(1);
    EXPECT_EQ(field("Name")->text(), "WebDAV");
    EXPECT_EQ(editor->account()->options().value("FileNameEncoding"), 4);
    types->adjustTo(2);
    EXPECT_EQ(field("Name")->text(), "Files");
    // An address is no folder.
    EXPECT_FALSE(editor->account()->isLinked());
    // Until now the name followed the type. Once typed, it outlasts a change of type.
    enter("Name", "Mine");
    types->adjustTo(0);
    EXPECT_EQ(field("Name")->text(), "Mine");
}

TEST_F(AccountEditorTest, TheRowOfTheTypesTakesKeysAndSaysTheChoice) {
    auto *table = editor->tableView();
    table->setFocus(Qt::TabFocusReason);
    // Home and Down bring the table to the row of the types. The keys go to the table and not to
    // the segmented control, so the row has to pass them on.
    QTest::keyClick(table, Qt::Key_Home);
    QTest::keyClick(table, Qt::Key_Down);
    // Right and Space both go one type further. The second Right finds Files already last and
    // stays there instead of starting over, so Left then leads to WebDAV.
    const std::pair<Qt::Key, QString> steps[] = {{Qt::Key_Right, "WebDAV"}, {Qt::Key_Space, "Files"},
        {Qt::Key_Right, "Files"}, {Qt::Key_Left, "WebDAV"}};
    for (const auto &[key, name] : steps) {
        QTest::keyClick(table, key);
        settle();
        EXPECT_EQ(editor->account()->accountType()->name(), name);
        EXPECT_TRUE(table->cellForRow({1, 0})->accessibleName().startsWith("Type, " + name + ", "));
    }
}

TEST_F(AccountEditorTest, WhatIsTypedOnARowGoesIntoItsField) {
    auto *address = field("Address");
    address->setText("host");
    editor->tableView()->setFocus(Qt::TabFocusReason);
    // Home and two Downs reach the address row. The period moves the focus into its field, so each
    // key goes to whatever has the focus then, and "host" becomes "host.a" with no key lost.
    for (const auto key : {Qt::Key_Home, Qt::Key_Down, Qt::Key_Down, Qt::Key_Period, Qt::Key_A})
        QTest::keyClick(QApplication::focusWidget(), key);
    EXPECT_TRUE(address->hasFocus());
    // Lower case is compared because the key for A may arrive as a capital.
    EXPECT_EQ(address->text().toLower(), "host.a");
}

TEST_F(AccountEditorTest, KeepsWhatIsEnteredWhileTheUserSignsIn) {
    const auto service = make<ServiceType>();
    KTACAccountType::registerAccountType(service);
    editor->setContext(QStringList{"Service", "Simulated"});
    auto *types = find<SegmentedControl>("Type");
    // Selects the row that starts the sign-in, as a click would, and gives the linker which the
    // editor has asked for by then.
    const auto link = [&] {
        auto *table = editor->tableView();
        table->delegate()->didSelectRow(table, {2, 2});
        return service->linker;
    };
    types->adjustTo(0);
    const auto first = link();
    ASSERT_TRUE(first);
    types->adjustTo(1);
    // The user has moved on to another type, so this late sign-in must not put its token into the
    // account now on screen.
    first->signIn();
    EXPECT_TRUE(editor->account()->credential()->token.isEmpty()) << "It is for another service";

    // Accounts with the same name would have the same login.
    const auto other = KTACAccount::accountWithAccountTypeIdentifier("Service");
    other->setUsername("Ann");
    const auto store = KTACAccountStore::sharedStore();
    store->saveAccount(other);
    // Saving ends later, and the name counts as taken only once the store lists the account.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !store->accounts().isEmpty(); }, 20));
    types->adjustTo(0);
    enter("User name", "Ann");
    const auto second = link();
    // Typed while the sign-in is open. Its end must add the token without putting back the folder
    // from when it began.
    enter("Folder", "memos");
    second->signIn();
    EXPECT_TRUE(editor->account()->isLinked());
    EXPECT_EQ(editor->account()->displayedPath(), "memos");
    // The stored account already has the typed name, so a number is added to keep the two logins
    // apart.
    EXPECT_EQ(editor->account()->username(), "Ann 2");
}

TEST_F(AccountEditorTest, SaysThatASignInHasFailedAndWhatHelps) {
    const auto service = make<ServiceType>();
    KTACAccountType::registerAccountType(service);
    editor->setContext(QStringList{"Service", "Simulated"});
    find<SegmentedControl>("Type")->adjustTo(0);
    editor->tableView()->delegate()->didSelectRow(editor->tableView(), {2, 2});
    ASSERT_TRUE(service->linker);
    // Ends the sign-in as failed without a token. The error's cause must show up in the alert as
    // advice.
    service->linker->endLinking(false, Error::url(UrlError::CannotFindHost));
    settle();
    const auto alert = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
    ASSERT_TRUE(alert);
    EXPECT_EQ(alert->title(), "The account couldn’t be linked");
    EXPECT_TRUE(alert->message().contains("Check the network")) << alert->message().toStdString();
}
