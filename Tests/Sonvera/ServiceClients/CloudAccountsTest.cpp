// Labels: threads
#include "InHouseLibrary/Accounts/CloudAccountTypes.h"
#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeOneDrive.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Settings/Defaults.h"
#include "Sonvera/ServiceClients/Box/BoxClient.h"
#include "Sonvera/ServiceClients/DropboxClient.h"
#include "Sonvera/ServiceClients/Evernote/EDAMNoteStoreClient.h"
#include "Sonvera/ServiceClients/Evernote/EvernoteSession.h"
#include "Sonvera/ServiceClients/GoogleDriveClient.h"
#include "Sonvera/ServiceClients/OneDriveClient.h"
#include "Tests/Support/CloudStoreFixture.h"
#include "Tests/Support/Keyring.h"
#include "Tests/Support/UserBrowser.h"

#include <QApplication>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// Accounts of cloud services from the sign-in to the last file, with made-up services at the other end.

namespace {
using Account = KTACAccount::Pointer;

struct Outcome {
    int ends = 0;
    bool isDone = false;
    Error error;

    KTACAccount::Completion completion() {
        return [this](bool done, const Error &reason) {
            ++ends;
            isDone = done;
            error = reason;
        };
    }
    bool wait() const {
        return MainLoop::shared().runUntil([this] { return ends > 0; }, 30);
    }
};

/// What an earlier run may have sent.
struct Resumed : public SendItem {
    Url file = Url::fromFilePath(Containers::temporary() + "/one.txt", false);
    QString name() const override { return "one"; }
    Contents contents(const KTNSProgress::Pointer &, Error *) override {
        FileManager::defaultManager().writeFile("sound", file.path());
        return {name(), {{file, {}}}, {}};
    }
    bool isResumed() const override { return true; }
};

class CloudAccountsTest : public testing::TestWithParam<QString> {
protected:
    static void SetUpTestSuite() {
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        // Kept until the process ends, as a program's own would be.
        static auto *application = new QApplication(argc, argv);
        Q_UNUSED(application)
        server = std::make_unique<CloudServer>();
    }
    static void TearDownTestSuite() { server.reset(); }

    void SetUp() override {
        server->control("clear");
        ClassRegistry &registry = ClassRegistry::shared();
        registry.add("DropboxClient", [] {
            return std::make_shared<DropboxClient>(DropboxAddresses{server->address("api.dropboxapi.com"),
                server->address("content.dropboxapi.com"), server->address("www.dropbox.com")});
        });
        registry.add("GoogleDriveClient", [] {
            return std::make_shared<GoogleDriveClient>(
                GoogleDriveAddresses{server->address("www.googleapis.com"),
                    server->address("oauth2.googleapis.com"), server->address("accounts.google.com")});
        });
        registry.add("OneDriveClient", [] {
            return std::make_shared<OneDriveClient>(
                OneDriveAddresses{server->address("graph.microsoft.com/v1.0"),
                    server->address("login.microsoftonline.com/common")});
        });
        registry.add("BoxClient", [] {
            return std::make_shared<BoxClient>(BoxAddresses{.api = server->address("api.box.com"),
                .upload = server->address("upload.box.com/api"),
                .account = server->address("account.box.com")});
        });
        for (const char *type : {"Dropbox", "Google Drive", "OneDrive", "Box"}) {
            KTACAccountType::accountTypeForIdentifier(type)->setClientKey("key");
            KTACAccountType::accountTypeForIdentifier(type)->setClientSecret("secret");
        }
        restart();
    }
    void TearDown() override {
        CloudAccounts::setShared(nullptr);
        defaults.remove(KTACAccountStoreUserDefaultsKey);
    }

    void restart() {
        store = make<KTACAccountStore>(&defaults, &keyring);
        CloudAccounts::setShared(std::make_shared<StoredCloudAccounts>(store));
    }
    static Outcome link(const Account &account) {
        const UserBrowser browser;
        Outcome outcome;
        account->linkAccountPresentingController(nullptr, outcome.completion());
        EXPECT_TRUE(outcome.wait());
        return outcome;
    }
    Account linkedAccount(const QString &type, const QString &user = "ann", const QString &name = {}) {
        server->control("visitor", {{"user", user}});
        const Account account = KTACAccount::accountWithAccountTypeIdentifier(type);
        account->setUsername(name);
        const Outcome outcome = link(account);
        EXPECT_TRUE(outcome.isDone) << outcome.error.localizedDescription().toStdString();
        save(account);
        return account;
    }
    void save(const Account &account) const {
        Outcome saving;
        store->saveAccount(account, saving.completion());
        EXPECT_TRUE(saving.wait() && saving.isDone);
    }
    /// Sends a file, as the account's address has it, and answers what lies there then.
    static QStringList namesAfterSending(const Account &account, const char *name, Error *error = nullptr) {
        QStringList names;
        offMainThread([&] {
            const auto files = account->accountType()->fileManagerForAccount(account);
            files->createFileAtURL(
                account->serviceURL().appendingPathComponent(name), MappedFile("sound"), {}, error);
            KTNSFileManager::AttributesList items;
            files->contentsOfDirectoryAtURL(account->serviceURL(), nullptr, &items);
            for (const QVariantMap &item : items)
                names << item.value(KTNSFileDisplayName, item.value(KTNSFileName)).toString();
        });
        return names;
    }
    /// As the keyring has it.
    CloudLogin storedLogin(const Account &account) {
        const auto next = make<KTACAccountStore>(&defaults, &keyring);
        Outcome loading;
        next->loadCredentials(loading.completion());
        EXPECT_TRUE(loading.wait() && loading.isDone);
        const Account found = next->accountWithIdentifier(account->identifier());
        const auto type = std::dynamic_pointer_cast<CloudAccountType>(account->accountType());
        const auto credential = found->credential();
        return credential ? type->loginOfCredential(*credential).value_or(CloudLogin()) : CloudLogin();
    }

    static inline std::unique_ptr<CloudServer> server;
    Keyring keyring;
    Defaults defaults{Containers::temporary() + "/cloud-accounts.plist"};
    KTACAccountStore::Pointer store;
};

TEST_P(CloudAccountsTest, LastFromTheSignInToTheEnd) {
    const Account account = linkedAccount(GetParam());
    EXPECT_TRUE(account->isLinked());
    EXPECT_TRUE(account->username().startsWith("unknown"));
    EXPECT_THAT(namesAfterSending(account, "one"), testing::ElementsAre("one"));

    server->control("expire");
    server->requests();
    EXPECT_EQ(namesAfterSending(account, "two").size(), 2);
    EXPECT_EQ(server->requests("token").size(), 1);
    const CloudLogin renewed = storedLogin(account);

    restart();
    Outcome loading;
    store->loadCredentials(loading.completion());
    ASSERT_TRUE(loading.wait());
    const Account again = store->accountWithIdentifier(account->identifier());
    EXPECT_EQ(namesAfterSending(again, "three").size(), 3);
    EXPECT_TRUE(server->requests("token").isEmpty());
    EXPECT_EQ(storedLogin(again), renewed);

    const Account edited = again->copy();
    Outcome unlinking;
    edited->unlinkAccountCompletion(unlinking.completion());
    EXPECT_TRUE(unlinking.isDone && !edited->isLinked());
    save(edited);
    EXPECT_TRUE(storedLogin(again).accessToken.isEmpty());
    Error error;
    namesAfterSending(edited, "four", &error);
    EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
}

TEST_P(CloudAccountsTest, GetAFileOnceThatIsSentAgainAtTheNextStart) {
    const Account account = linkedAccount(GetParam());
    for (int run = 0; run < 2; ++run) {
        const auto progress = KTUISendSelectorViewController::send(
            {.account = account, .destination = {}, .items = {make<Resumed>()}}, nullptr)
                                  .value(0);
        ASSERT_TRUE(progress && MainLoop::shared().runUntil([&] { return progress->isStopped(); }, 60));
        EXPECT_FALSE(progress->error());
    }
    EXPECT_THAT(namesAfterSending(account, "two"), testing::UnorderedElementsAre("one.txt", "two"));
}

TEST_P(CloudAccountsTest, KeepFilesOfTwoUsersApart) {
    const Account ann = linkedAccount(GetParam()), bob = linkedAccount(GetParam(), "bob");
    EXPECT_THAT(namesAfterSending(ann, "for ann"), testing::ElementsAre("for ann"));
    EXPECT_THAT(namesAfterSending(bob, "for bob"), testing::ElementsAre("for bob"));
}

TEST_P(CloudAccountsTest, AreRenewedWhereTheyAreInUseOnly) {
    const Account account = linkedAccount(GetParam());
    const Account opened = account->copy();
    server->control("expire");
    namesAfterSending(account, "one");
    const CloudLogin renewed = storedLogin(account);

    // The user finishes editing what was opened before.
    opened->setTitle("other");
    save(opened);
    EXPECT_EQ(storedLogin(account), renewed);

    // One that was removed doesn't come back, and one that was linked anew keeps that.
    const auto accounts = CloudAccounts::shared();
    offMainThread([&] { accounts->replaceLogin({"old", "old", {}}, CloudLogin{"new", "new", {}}); });
    EXPECT_EQ(storedLogin(account), renewed);

    // While the keyring is locked, the new one is used, and stored once that is possible.
    keyring.isLocked = true;
    server->control("expire");
    EXPECT_EQ(namesAfterSending(account, "two").size(), 2);
    EXPECT_EQ(namesAfterSending(account, "three").size(), 3);
    keyring.isLocked = false;
    EXPECT_EQ(storedLogin(account), renewed);
    save(store->accountWithIdentifier(account->identifier()));
    EXPECT_NE(storedLogin(account), renewed);
}

TEST_P(CloudAccountsTest, AreCheckedWithTheLoginThatTheUserHasJustGiven) {
    const Account account = linkedAccount(GetParam());
    server->control("expire");
    server->control("revoke");
    const Account edited = account->copy();
    const auto isValid = [&] {
        std::atomic<bool> answer = false;
        offMainThread([&] { answer = edited->validateAccount(KTNSProgress::progress()); });
        return answer.load();
    };
    EXPECT_FALSE(isValid());
    EXPECT_FALSE(account->isLinked()) << "The service takes its login no more";
    EXPECT_TRUE(link(edited).isDone);
    edited->setDisplayedPath("memos/new");
    EXPECT_TRUE(isValid());
    save(edited);
    EXPECT_EQ(namesAfterSending(edited, "one").size(), 1);
}

TEST_P(CloudAccountsTest, AreRenewedOnceWhileTheyAreEdited) {
    const Account account = linkedAccount(GetParam());
    server->control("expire");
    server->requests();
    constexpr int requests = 10;
    std::atomic<int> successes = 0;
    offMainThread([&] {
        const auto queue = DispatchQueue::concurrent("requests");
        for (int index = 0; index < requests; ++index)
            queue->async([&, index] {
                const Account edited = store->accountWithIdentifier(account->identifier())->copy();
                const auto files = edited->accountType()->fileManagerForAccount(edited);
                successes += files->contentsOfDirectoryAtURL(edited->serviceURL()).has_value();
                edited->setTitle(QString::number(index));
                store->updateAccount(edited);
            });
        queue->drain();
    });
    EXPECT_EQ(successes, requests);
    EXPECT_EQ(server->requests("token").size(), 1);
    EXPECT_EQ(namesAfterSending(account, "one").size(), 1);
    EXPECT_TRUE(server->requests("token").isEmpty());
}

class CloudSignInTest : public CloudAccountsTest {
protected:
    static Account newAccount(const char *type = "Dropbox") {
        return KTACAccount::accountWithAccountTypeIdentifier(type);
    }
};

TEST_F(CloudSignInTest, SaysWhyItHasFailed) {
    server->control("visitor", {{"user", "ann"}, {"denies", true}});
    Account account = newAccount();
    Outcome outcome = link(account);
    EXPECT_TRUE(!outcome.isDone && !outcome.error && !account->credential());

    // One right is as many as were asked for, but not the one that counts.
    KTACAccountType::accountTypeForIdentifier("Google Drive")->setScopes({GoogleDriveFileScope});
    server->control("visitor", {{"user", "ann"}, {"scope", "openid"}});
    account = newAccount("Google Drive");
    outcome = link(account);
    EXPECT_TRUE(outcome.error.is(KTACAccountTypeGoogleDriveErrorDomain, 1));
    EXPECT_TRUE(outcome.error.localizedDescription().contains("files"));
    EXPECT_FALSE(account->credential());

    server->control("fault", {{"on", "api.dropboxapi.com/oauth2/token"}, {"status", 503}, {"body", "Sorry"}});
    server->control("visitor", {{"user", "ann"}});
    EXPECT_TRUE(link(newAccount()).error.localizedDescription().endsWith("Try again later."));
    server->control("fault",
        {{"on", "api.dropboxapi.com/oauth2/token"}, {"status", 400},
            {"body", QVariantMap{{"error", "invalid_client"}, {"error_description", "Unknown key"}}}});
    outcome = link(newAccount());
    EXPECT_TRUE(outcome.error.is(KTACAccountLinkerDropboxErrorDomain, 0));
    EXPECT_EQ(outcome.error.localizedDescription(), "Unknown key");

    const auto type = KTACAccountType::accountTypeForIdentifier("Dropbox");
    type->setClientKey({});
    EXPECT_FALSE(KTACAccountType::allAccessGrantedAccountTypeIdentifiers().contains("Dropbox"));
    EXPECT_TRUE(link(newAccount()).error.is(UrlErrorDomain, UrlError::ResourceUnavailable));
}

TEST_F(CloudSignInTest, ReachesNotes) {
    ClassRegistry &registry = ClassRegistry::shared();
    const auto session = make<EvernoteSession>(&keyring);
    registry.add("EvernoteSession", [session] { return session; });
    registry.add("EDAMNoteStoreClient", [] { return std::make_shared<EDAMNoteStoreClient>(); });
    const auto type = KTACAccountType::accountTypeForIdentifier("Evernote");
    type->setScopes({server->address("www.evernote.com").section("//", 1)});
    type->setClientKey("key");
    EXPECT_FALSE(type->accessGranted());
    type->setClientSecret("secret");
    const Account account = newAccount("Evernote");
    const Outcome outcome = link(account);
    ASSERT_TRUE(outcome.isDone) << outcome.error.localizedDescription().toStdString();
    save(account);
    EXPECT_EQ(keyring.items.size(), 1) << "The account alone has the login";
    const auto names = [&] {
        std::optional<QStringList> found;
        offMainThread([&] {
            found = type->fileManagerForAccount(account)->contentsOfDirectoryAtURL(account->serviceURL());
        });
        return found;
    };
    EXPECT_TRUE(names());
    // Another one comes and goes.
    const Account other = newAccount("Evernote");
    EXPECT_TRUE(link(other).isDone);
    EXPECT_NE(other->credential()->token, account->credential()->token);
    other->unlinkAccountCompletion({});
    EXPECT_FALSE(other->isLinked());
    EXPECT_TRUE(names());

    // What former versions have kept.
    other->setCredential(KTACAccountCredential{.password = "https://www.evernote.com/notes token"});
    EXPECT_TRUE(type->updateAccount(other));
    EXPECT_EQ(other->credential()->token, "token");
    EXPECT_EQ(other->credential()->stringURL, "https://www.evernote.com/notes");
}

TEST_F(CloudSignInTest, EndsWhenAnotherOneBegins) {
    // Both come back to the only port that the service knows.
    const auto type = KTACAccountType::accountTypeForIdentifier("Dropbox");
    type->setLinkingRedirectURL(Url::fromString(BrowserReturn::open({}, {}, {}, nullptr)->address()));
    const UserBrowser browser([](const QString &) {});
    const Account first = newAccount(), second = newAccount();
    Outcome ofFirst, ofSecond;
    first->linkAccountPresentingController(nullptr, ofFirst.completion());
    EXPECT_EQ(ofFirst.ends, 0);
    EXPECT_TRUE(link(second).isDone);
    EXPECT_EQ(ofFirst.ends, 1);
    EXPECT_TRUE(ofFirst.error.isCancelled() && !first->credential());
    type->setLinkingRedirectURL({});
}

TEST_F(CloudSignInTest, TakesItsAnswerFromTheDesktop) {
    const auto type = KTACAccountType::accountTypeForIdentifier("Dropbox");
    type->setLinkingRedirectURL(Url::fromString("memos-test://back/"));
    const Account account = newAccount();
    Outcome outcome;
    QString state;
    Semaphore visited;
    const UserBrowser browser([&](const QString &page) {
        browse(page);
        state = page.section("&state=", 1).section('&', 0, 0);
        visited.signal();
    });
    account->linkAccountPresentingController(nullptr, outcome.completion());
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return visited.wait(0.0); }, 30));
    const auto open = [](const QString &address) {
        return KTACAccountType::resumeLinkingHandlingOpenURL(Url::fromString(address));
    };
    EXPECT_FALSE(open("memos-test://other/?code=c1&state=" + state));
    EXPECT_FALSE(open("memos-test://back/?code=c1&state=guessed"));
    EXPECT_TRUE(open("memos-test://back/?code=c1&state=" + state));
    EXPECT_TRUE(outcome.wait() && outcome.isDone) << outcome.error.localizedDescription().toStdString();
    EXPECT_FALSE(open("memos-test://back/?code=c1&state=" + state));
    type->setLinkingRedirectURL({});
}

TEST_F(CloudSignInTest, KeepsWhatANewerVersionHasStored) {
    const struct {
        const char *type, *credential;
        bool isKept, isLinked;
    } cases[] = {
        {"Dropbox", "ktacaccount=1&t=t&r=r&u=7&v=3", true, true},
        {"Dropbox", "ktacaccount=1&t=t&r=7&v=2", true, true},
        {"Dropbox", "ktacaccount=1&t=t&v=4", true, false},
        {"Dropbox", "ktacaccount=1&t=token&r=secret", false, false},
        {"Dropbox", "password", false, false},
        {"Google Drive", "ktacaccount=1&p=ktacaccount%3D1%26t%3Dt%26r%3Dr&v=1", true, true},
        {"Google Drive", "ktacaccount=1&p=other&v=2", true, false},
        {"Google Drive", "ktacaccount=1&p=other", false, false},
        {"OneDrive", "ktacaccount=1&t=t&v=3", true, true},
        {"OneDrive", "ktacaccount=1&t=t&v=2", false, false},
        {"OneDrive", "ktacaccount=1&t=t&v=x", true, false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(QString("%1 %2").arg(c.type, c.credential).toStdString());
        const Account account = newAccount(c.type);
        account->setCredential(KTACAccountCredential::credentialWithString(c.credential));
        account->accountType()->updateAccount(account);
        EXPECT_EQ(account->credential().has_value(), c.isKept);
        EXPECT_EQ(account->isLinked(), c.isLinked);
    }
}

TEST_F(CloudSignInTest, KnowsWhereADriveIsFromItsAddress) {
    const QString site = "https://contoso.sharepoint.com/sites/memos",
                  authority = "https://login.example.org/x";
    const struct {
        QVariantMap options;
        const char *address, *api;
    } cases[] = {
        {{}, "onedrive://ann:ktacaccount=1&t=t&v=3@/users/me/drive/", ""},
        {{{"multiDrives", true}}, "onedrive://ann:ktacaccount=1&t=t&v=3@/", ""},
        {{{"apiURL", site}},
            "onedrive://ann:ktacaccount=1&t=t&v=3@https%3A%2F%2Fcontoso.sharepoint.com%2Fsites%2Fmemos"
            "/drive/",
            "https://contoso.sharepoint.com/sites/memos/_api/v2.0"},
        {{{"apiURL", "https://graph.microsoft.com"}, {"multiDrives", true}},
            "onedrive://ann:ktacaccount=1&t=t&v=3@https%3A%2F%2Fgraph.microsoft.com/",
            "https://graph.microsoft.com/v1.0"},
        {{{"apiURL", site}, {"authURL", authority}, {"multiDrives", true}}, nullptr,
            "https://contoso.sharepoint.com/sites/memos/_api/v2.0"},
    };
    for (const auto &c : cases) {
        const Account account = newAccount("SharePoint");
        account->setUsername("ann");
        account->setOptions(c.options);
        KTACAccountCredential credential{.token = "t", .version = "3"};
        if (c.options.contains("authURL"))
            credential.stringURL = "https://7ann@login.example.org/x";
        account->setCredential(credential);
        if (c.address)
            EXPECT_EQ(account->serviceURL().toString(), c.address);
        EXPECT_EQ(KTACAccount::accountForServiceURL(account->serviceURL())->options(), c.options);
        const CloudAccount found = CloudAccounts::shared()->accountWithServiceURL(account->serviceURL());
        EXPECT_EQ(found.addresses.value("api").toString(), c.api);
        EXPECT_EQ(found.addresses.value("authority").toString(), c.options.value("authURL").toString());
        EXPECT_TRUE(found.login);
        EXPECT_EQ(found.accountType, "OneDrive") << "Nobody has stored it";
    }
    // No login goes where others can read it.
    const Account account = newAccount("SharePoint");
    account->setUsername("ann");
    account->setCredential(KTACAccountCredential{.token = "t", .version = "3"});
    account->setOptions({{"apiURL", "http://example.org"}});
    save(account);
    const CloudAccount found = CloudAccounts::shared()->accountWithServiceURL(account->serviceURL());
    EXPECT_EQ(found.accountType, "SharePoint");
    EXPECT_TRUE(!found.login && found.error);
    EXPECT_FALSE(link(account).isDone);
}

INSTANTIATE_TEST_SUITE_P(Services, CloudAccountsTest,
    testing::Values("Dropbox", "Google Drive", "OneDrive", "Box"),
    [](const auto &test) { return QString(test.param).remove(' ').toStdString(); });
} // namespace
