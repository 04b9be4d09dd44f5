// Labels: threads
#include "InHouseLibrary/Accounts/KTACAccountStore.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"

#include <QJsonDocument>

namespace {
/// Can be locked, and can keep callers waiting.
class Keyring : public Secrets {
public:
    std::map<std::map<QString, QString>, QByteArray> items;
    std::atomic<bool> isLocked = false;
    /// Whoever calls waits for it, if there is one.
    std::atomic<Semaphore *> gate = nullptr;
    std::atomic<int> calls = 0;

    Result add(const Attributes &attributes, const QByteArray &secret, const QString &) override {
        if (!enter())
            return Result::Unreachable;
        items[attributes.toStdMap()] = secret;
        return Result::Done;
    }
    Result find(const Attributes &attributes, QList<Item> *found) override {
        if (!enter())
            return Result::Unreachable;
        if (!items.contains(attributes.toStdMap()))
            return Result::NotFound;
        *found = {{attributes, items[attributes.toStdMap()]}};
        return Result::Done;
    }
    Result update(const Attributes &attributes, const QByteArray &secret, const Attributes &) override {
        if (!enter())
            return Result::Unreachable;
        if (!items.contains(attributes.toStdMap()))
            return Result::NotFound;
        items[attributes.toStdMap()] = secret;
        return Result::Done;
    }
    Result remove(const Attributes &attributes) override {
        if (!enter())
            return Result::Unreachable;
        return items.erase(attributes.toStdMap()) ? Result::Done : Result::NotFound;
    }

private:
    bool enter() {
        ++calls;
        if (Semaphore *waited = gate)
            waited->wait();
        return !isLocked;
    }
};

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
} // namespace
