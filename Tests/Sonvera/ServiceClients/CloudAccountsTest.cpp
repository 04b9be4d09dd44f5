// Labels: threads
#include "InHouseLibrary/Accounts/CloudAccountTypes.h"
#include "InHouseLibrary/Accounts/StoredCloudAccounts.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeOneDrive.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Settings/Defaults.h"
#include "Sonvera/ServiceClients/DropboxClient.h"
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
        for (const char *type : {"Dropbox", "Google Drive", "OneDrive"}) {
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

INSTANTIATE_TEST_SUITE_P(Services, CloudAccountsTest, testing::Values("Dropbox", "Google Drive", "OneDrive"),
    [](const auto &test) { return QString(test.param).remove(' ').toStdString(); });
} // namespace
