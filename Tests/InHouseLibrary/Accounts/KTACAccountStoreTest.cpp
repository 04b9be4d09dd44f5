// Labels: threads
#include "InHouseLibrary/Accounts/KTACAccountStore.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/ServerAccountTypes.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/Keyring.h"

#include <QDir>
#include <QJsonDocument>

namespace {
struct Outcome {
    bool isDone = false;
    Error error;
};

/// Begins a change and waits for its end.
template <typename Begin>
Outcome outcomeOf(const Begin &begin) {
    Outcome outcome;
    begin([&](bool isDone, const Error &error) {
        EXPECT_TRUE(MainLoop::shared().isMainThread());
        outcome = {isDone, error};
        MainLoop::shared().quit();
    });
    MainLoop::shared().run();
    return outcome;
}

class KTACAccountStoreTest : public ::testing::Test {
protected:
    Keyring keyring;
    Defaults defaults{Containers::temporary() + "/accounts.plist"};
    KTACAccountStore::Pointer store;

    KTACAccountStoreTest() { restart(); }
    ~KTACAccountStoreTest() override { defaults.remove(KTACAccountStoreUserDefaultsKey); }

    void restart() { store = make<KTACAccountStore>(&defaults, &keyring); }
    /// As the next start of the program finds it, with passwords.
    QStringList storedAccounts() {
        const auto next = make<KTACAccountStore>(&defaults, &keyring);
        EXPECT_TRUE(outcomeOf([&](const auto &end) { next->loadCredentials(end); }).isDone);
        QStringList texts;
        for (const auto &account : next->accounts())
            texts << account->title() + ' ' + account->serviceURL().toString();
        return texts;
    }
    static KTACAccount::Pointer account(
        const char *server, const char *user = "ann", const char *password = "pw", const char *path = "") {
        const auto account = KTACAccount::accountWithAccountTypeIdentifier("WebDAV");
        account->setTitle("T");
        account->setServerAddress(server);
        account->setUsername(user);
        account->setRealPath(path);
        account->setCredential(KTACAccountCredential{.password = password});
        return account;
    }
    Outcome save(const KTACAccount::Pointer &account, qsizetype index = 100) {
        return outcomeOf([&](const auto &end) { store->saveAccount(account, index, end); });
    }
    Outcome remove(const KTACAccount::Pointer &account) {
        return outcomeOf([&](const auto &end) { store->removeAccount(account, end); });
    }
};

TEST_F(KTACAccountStoreTest, KeepsAccountsInOrderAndTheirPasswordsApart) {
    const auto first = account("a.org"), second = account("b.org/dav", "b@x", "p/&%=", "memos");
    EXPECT_TRUE(save(first).isDone);
    EXPECT_TRUE(save(second, 0).isDone);
    EXPECT_EQ(storedAccounts(),
        QStringList({"T 2 http://b%40x:p%2F&%25=@b.org/dav/memos/", "T http://ann:pw@a.org/"}));
    EXPECT_FALSE(
        QString::fromUtf8(QJsonDocument::fromVariant(defaults.dictionary()).toJson()).contains("pw"));
}

TEST_F(KTACAccountStoreTest, NeedsNoKeyringForAFolder) {
    keyring.isLocked = true;
    const auto folder = KTACAccount::accountWithAccountTypeIdentifier(u"Files"_s);
    folder->setServerAddress(u"bookmark"_s);
    folder->setUsername(u"Stick"_s);
    folder->setCredential(KTACAccountCredential{.stringURL = u"file:///media/Stick/"_s});
    ASSERT_TRUE(save(folder).isDone);
    restart();
    ASSERT_EQ(store->accounts().size(), 1);
    EXPECT_EQ(store->accounts().first()->credential()->stringURL, u"file:///media/Stick/");
    EXPECT_TRUE(outcomeOf([&](const auto &end) { store->loadCredentials(end); }).isDone);
    EXPECT_TRUE(remove(store->accounts().first()).isDone);
}

TEST_F(KTACAccountStoreTest, BeginsNoNewListWhileTheSettingsCannotBeRead) {
    EXPECT_TRUE(save(account("a.org")).isDone);
    const QString path = Containers::temporary() + "/late.plist", away = path + 'x';
    ASSERT_TRUE(QFile::copy(Containers::temporary() + "/accounts.plist", away) && QFile::link(path, path));
    Defaults late(path);
    const auto next = make<KTACAccountStore>(&late, &keyring);
    const auto add = [&] {
        return outcomeOf([&](const auto &end) { next->saveAccount(account("b.org"), end); });
    };
    EXPECT_TRUE(next->accounts().isEmpty());
    EXPECT_TRUE(add().error);
    ASSERT_TRUE(QFile::remove(path) && QFile::rename(away, path));
    EXPECT_TRUE(add().isDone);
    EXPECT_EQ(next->accounts().size(), 2);
    EXPECT_EQ(Defaults(path).array(KTACAccountStoreUserDefaultsKey).size(), 2);
}

TEST_F(KTACAccountStoreTest, KnowsOneKeyForAllAccountsOfAnSshServer) {
    const auto accountAt = [](const char *server, const char *key) {
        const auto account = KTACAccountStoreTest::account(server);
        account->setAccountType(KTACAccountType::accountTypeForIdentifier("SFTP"));
        account->setOptions({{KTACAccountTypeSFTPFingerprintKey, key}});
        return account;
    };
    for (const char *server : {"a.org", "A.org:22/x", "a.org:23", "b.org"})
        ASSERT_TRUE(save(accountAt(server, "old")).isDone);
    const auto accepted = store->accounts().first()->copy();
    accepted->setOptions({{KTACAccountTypeSFTPFingerprintKey, "new"}});
    ASSERT_TRUE(save(accepted, 0).isDone);
    QStringList keys;
    const auto next = make<KTACAccountStore>(&defaults, &keyring);
    for (const auto &account : next->accounts())
        keys << account->options().value(KTACAccountTypeSFTPFingerprintKey).toString();
    EXPECT_EQ(keys, QStringList({"new", "new", "old", "old"}));
}

TEST_F(KTACAccountStoreTest, ListsAccountsBeforeASlowKeyringAnswers) {
    ASSERT_TRUE(save(account("a.org")).isDone);
    ASSERT_TRUE(save(account("b.org")).isDone);
    Semaphore gate;
    keyring.gate = &gate;
    restart();
    const auto listed = store->accounts();
    ASSERT_EQ(listed.size(), 2);
    EXPECT_TRUE(listed.first()->isCredentialPending());
    // A copy that was edited meanwhile has no password to give.
    const auto edited = listed.first()->copy();
    edited->setTitle("edited");
    edited->setServerAddress("c.org");
    store->saveAccount(edited);
    // Other threads wait for what they need.
    std::atomic<bool> hasAnswer = false;
    std::thread worker([&] {
        EXPECT_EQ(store->accountWithServiceURL(Url::fromString("http://ann@b.org/x"))->credential()->password,
            "pw");
        hasAnswer = true;
    });
    EXPECT_FALSE(hasAnswer);
    keyring.gate = nullptr;
    gate.signal();
    worker.join();
    EXPECT_TRUE(outcomeOf([&](const auto &end) { store->loadCredentials(end); }).isDone);
    EXPECT_EQ(listed.first()->credential()->password, "pw");
    EXPECT_EQ(storedAccounts(), QStringList({"edited http://ann:pw@c.org/", "T 2 http://ann:pw@b.org/"}));
    EXPECT_EQ(keyring.items.size(), 2u);
}

TEST_F(KTACAccountStoreTest, LosesNothingWhileTheKeyringIsLocked) {
    const auto first = account("a.org");
    ASSERT_TRUE(save(first).isDone);
    const QStringList before = storedAccounts();
    restart();
    keyring.isLocked = true;
    const auto load = [&] { return outcomeOf([&](const auto &end) { store->loadCredentials(end); }); };
    EXPECT_TRUE(load().error);
    ASSERT_EQ(store->accounts().size(), 1);
    EXPECT_TRUE(store->accounts().first()->isCredentialPending());

    const auto changed = first->copy();
    changed->setCredential(KTACAccountCredential{.password = "new"});
    for (const Outcome &outcome : {save(account("b.org")), save(changed), remove(first),
             outcomeOf([&](const auto &end) { store->removeAllAccounts(end); })}) {
        EXPECT_FALSE(outcome.isDone);
        EXPECT_TRUE(outcome.error);
    }
    EXPECT_EQ(store->accounts().size(), 1);
    keyring.isLocked = false;
    EXPECT_EQ(storedAccounts(), before);
    // Who needs it later tries again.
    std::thread([&] {
        EXPECT_EQ(store->accountWithIdentifier(first->identifier())->credential()->password, "pw");
    }).join();
    EXPECT_TRUE(load().isDone);
}

TEST_F(KTACAccountStoreTest, KeepsAPasswordInTheListUntilItLiesInTheKeyring) {
    QVariantMap entry = account("a.org")->dictionaryForValuesWithCredential(true);
    defaults.set(KTACAccountStoreUserDefaultsKey, QVariantList{entry});
    restart();
    keyring.isLocked = true;
    EXPECT_TRUE(save(account("b.org", "", "")).isDone);
    keyring.isLocked = false;
    EXPECT_EQ(storedAccounts(), QStringList({"T http://ann:pw@a.org/", "T 2 http://b.org/"}));
    EXPECT_EQ(keyring.items.size(), 1u);
    EXPECT_FALSE(
        QString::fromUtf8(QJsonDocument::fromVariant(defaults.dictionary()).toJson()).contains("pw"));
}

TEST_F(KTACAccountStoreTest, KeepsAPasswordForAsLongAsAnAccountUsesIt) {
    const auto memos = account("a.org", "ann", "pw", "memos"),
               others = account("a.org", "ann", "new", "others");
    ASSERT_TRUE(save(memos).isDone && save(others).isDone);
    EXPECT_EQ(keyring.items.size(), 1u);
    EXPECT_EQ(memos->credential()->password, "new");
    EXPECT_TRUE(remove(memos).isDone);
    EXPECT_FALSE(remove(memos).isDone);
    EXPECT_EQ(storedAccounts(), QStringList("T 2 http://ann:new@a.org/others/"));
    const auto moved = others->copy();
    moved->setUsername("bob");
    EXPECT_TRUE(save(moved).isDone);
    EXPECT_EQ(storedAccounts(), QStringList("T 2 http://bob:new@a.org/others/"));
    EXPECT_EQ(keyring.items.size(), 1u);
    EXPECT_TRUE(remove(moved).isDone);
    EXPECT_TRUE(keyring.items.empty());
    EXPECT_FALSE(defaults.contains(KTACAccountStoreUserDefaultsKey));
}

TEST_F(KTACAccountStoreTest, ForgetsAnAccountBeforeItsPassword) {
    const auto gone = account("a.org");
    ASSERT_TRUE(save(gone).isDone);
    Semaphore gate;
    const int calls = keyring.calls;
    keyring.gate = &gate;
    bool hasEnded = false;
    store->removeAccount(gone, [&](bool, const Error &) { hasEnded = true; });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return keyring.calls > calls; }, 20));
    // Should the program end now, no account is left without its password.
    EXPECT_FALSE(defaults.contains(KTACAccountStoreUserDefaultsKey));
    keyring.gate = nullptr;
    gate.signal();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return hasEnded; }, 20));
    EXPECT_TRUE(keyring.items.empty());
}

TEST_F(KTACAccountStoreTest, RemovesPasswordsThatNobodyNeedsOnceTheListIsWritten) {
    const QString path = Containers::temporary() + "/accounts.plist";
    const auto gone = account("a.org"), moved = account("b.org");
    ASSERT_TRUE(save(gone).isDone && save(moved).isDone);
    ASSERT_TRUE(QFile::rename(path, path + 'x') && QDir().mkpath(path + "/x"));
    EXPECT_TRUE(remove(gone).isDone);
    moved->setServerAddress("c.org");
    EXPECT_TRUE(save(moved).isDone);
    // The file still has the accounts as they were.
    EXPECT_EQ(keyring.items.size(), 3u);
    ASSERT_TRUE(QDir(path).removeRecursively() && QFile::rename(path + 'x', path));
    EXPECT_TRUE(defaults.synchronize());
    EXPECT_EQ(storedAccounts(), QStringList{"T 2 http://ann:pw@c.org/"});
    EXPECT_EQ(keyring.items.size(), 1u);
}

TEST_F(KTACAccountStoreTest, MovesAFormerListOnce) {
    const auto entry = [](const char *title) {
        return QVariantMap{{"Type", "FTP"}, {"Title", title}, {"Server", "s"}, {"User", title}};
    };
    const QVariantList old = {entry("Box"), entry("Box"), entry("Box 2"), entry("")};
    defaults.set(KTACAccountStoreLegacyUserDefaultsKey, old);
    defaults.set("other", 1);
    restart();
    const auto titles = [&] {
        QStringList titles;
        for (const auto &account : store->accounts())
            titles << account->title();
        return titles;
    };
    const QStringList unique = {"Box", "Box 2", "Box 2 2", "2"};
    EXPECT_EQ(titles(), unique);
    EXPECT_TRUE(outcomeOf([&](const auto &end) { store->loadCredentials(end); }).isDone);
    EXPECT_FALSE(defaults.contains(KTACAccountStoreLegacyUserDefaultsKey));
    restart();
    EXPECT_EQ(titles(), unique);
}

TEST_F(KTACAccountStoreTest, FindsTheNearestFolderOfTheSameUser) {
    ASSERT_TRUE(save(account("a.org/dav", "ann", "pw", "A")).isDone);
    ASSERT_TRUE(save(account("a.org/dav", "ann", "pw", "A/B c")).isDone);
    const struct {
        const char *url, *folder;
    } cases[] = {{"http://ann:other@a.org/dav/A/B%20c/C/file", "A/B c"}, {"http://ann@a.org/dav/A/C/", "A"},
        {"http://ann@a.org/dav/A", "A"}, {"http://ann@a.org/dav/", nullptr},
        {"http://bob@a.org/dav/A/", nullptr}, {"http://a.org/dav/A/", nullptr},
        {"https://ann@a.org/dav/A/", nullptr}};
    for (const auto &one : cases) {
        const auto found = store->accountWithServiceURL(Url::fromString(one.url));
        EXPECT_EQ(found ? found->realPath() : QString(), QString(one.folder)) << one.url;
    }
}

TEST_F(KTACAccountStoreTest, TakesLinkedAccountsToAnotherDevice) {
    ASSERT_TRUE(save(account("a.org")).isDone);
    ASSERT_TRUE(save(KTACAccount::accountWithAccountTypeIdentifier("Local")).isDone);
    Error error;
    const QVariantList taken =
        store->dictionariesForAccountsIncludingLinkTransferring(true, true, true, &error);
    EXPECT_EQ(taken.size(), 1);
    EXPECT_FALSE(error);
    ASSERT_TRUE(save(account("b.org")).isDone);
    EXPECT_EQ(store->setAccountsFromDictionaries({}), 0);
    const auto set = [&](const auto &end) { EXPECT_EQ(store->setAccountsFromDictionaries(taken, end), 1); };
    EXPECT_TRUE(outcomeOf(set).isDone);
    EXPECT_EQ(storedAccounts(), QStringList("T http://ann:pw@a.org/"));
    EXPECT_EQ(keyring.items.size(), 1u);
}
} // namespace
