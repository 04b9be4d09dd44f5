#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

namespace {
class ManagedConfigurationTest : public testing::Test {
protected:
    QTemporaryDir folder;
    QStringList notices;
    const KTACAccountStore::Pointer store = KTACAccountStore::sharedStore();
    const Observation following = NotificationCenter::defaultCenter().addObserver(
        kKTSettingsChangedNotification, [this](const Notification &notice) {
            notices << notice.userInfo.value(KTSettingsChangedNotificationKeyKeySet).toStringList();
        });

    ManagedConfigurationTest() {
        QDir(folder.path()).mkdir("Sonvera");
        qputenv("XDG_CONFIG_DIRS", folder.path().toUtf8());
        UserDefaults::registerForManagedConfiguration();
    }

    /// Answers the titles and identifiers once that many notices have come.
    QStringList provide(const QVariantMap &configuration, qsizetype noticeCount) {
        notices.clear();
        EXPECT_TRUE(PropertyList::writeFile(QVariantMap{{"com.apple.configuration.managed", configuration}},
            folder.filePath("Sonvera/Managed.plist"), PropertyList::Format::Xml));
        AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        if (noticeCount > 0)
            EXPECT_TRUE(MainLoop::shared().runUntil([&] { return notices.size() >= noticeCount; }, 20));
        MainLoop::shared().runPending();
        EXPECT_EQ(notices.size(), noticeCount);
        return accounts();
    }
    QStringList accounts() {
        QStringList texts;
        bool areLoaded = false;
        store->loadCredentials([&](bool, const Error &) { areLoaded = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return areLoaded; }, 20));
        for (const auto &account : store->accounts())
            texts << account->identifier() + ' ' + account->title() + ' ' +
                         account->credential().value_or(KTACAccountCredential()).password;
        return texts;
    }
    static QVariantMap entry(const char *identifier, const char *title) {
        return {{"Identifier", identifier}, {"Type", "WebDAV"}, {"Title", title}, {"Server", identifier},
            {"User", "u"}, {"Password", "p"}, {"Editable", false}, {"Validate", false}};
    }
};

TEST_F(ManagedConfigurationTest, ReplacesProvidedAccountsOnceAllAreStored) {
    EXPECT_TRUE(UserDefaults::isAccountListEditable());
    const auto own = KTACAccount::accountWithDictionary({{"Identifier", "own"}, {"Title", "Own"}});
    store->saveAccount(own);
    const QStringList both = {"M:a NAS p", "M:b B p", "own Own "};
    const QVariantMap first = {{"Version", "1"},
        {"Accounts", QVariantMap{{"List", QVariantList{entry("a", "NAS"), 7, entry("b", "B")}}}}};
    EXPECT_EQ(provide(first, 1), both);
    EXPECT_EQ(UserDefaults::managedDefaultsVersion(), "1");

    // The same version again, or a later format.
    const QVariantMap other = {{"List", QVariantList{entry("c", "NAS")}}, {"Editable", "NO"}};
    EXPECT_EQ(provide({{"Version", "1"}, {"Accounts", other}}, 0), both);
    EXPECT_EQ(provide({{"Version", "2"}, {"Format", "1.0.1"}, {"Accounts", other}}, 0), both);
    EXPECT_EQ(provide({{"Version", "2"}, {"Accounts", QVariantMap{{"Editable", true}}}}, 1), both);

    // While passwords can't be stored, nothing goes, and the version isn't noted.
    const QString key = Containers::library() + "/Secrets/key";
    ASSERT_TRUE(QFile::rename(key, key + 'x'));
    EXPECT_EQ(provide({{"Version", "3"}, {"Accounts", other}}, 2), both);
    EXPECT_EQ(UserDefaults::managedDefaultsVersion(), "2");
    EXPECT_FALSE(UserDefaults::isAccountListEditable());
    ASSERT_TRUE(QFile::rename(key + 'x', key));
    EXPECT_EQ(
        provide({{"Version", "3"}, {"Format", "1.0"}, {"Accounts", other}}, 2), QStringList("M:c NAS p"));
    EXPECT_EQ(notices, QStringList({"AccountListEditable", "KTACAccountStore"}));
    EXPECT_EQ(UserDefaults::managedDefaultsVersion(), "3");

    // Nobody answers there.
    const QVariantMap whole = {
        {"Identifier", "d"}, {"Title", "D"}, {"Server", "http://ann:a%26b@127.0.0.1:1/x"}};
    provide({{"Version", "4"}, {"Accounts", QVariantMap{{"List", QVariantList{whole}}}}}, 1);
    EXPECT_EQ(store->accounts().first()->serviceURL().toString(), "http://ann:a&b@127.0.0.1:1/x/");
    // So it has yet to be checked.
    EXPECT_EQ(UserDefaults::managedDefaultsVersion(), "3");
    const WebDavServer server;
    const QVariantMap reached = {
        {"Identifier", "d"}, {"Title", "D"}, {"Server", "http://ann:a%20b@" + server.http + "/digest"}};
    provide({{"Version", "4"}, {"Accounts", QVariantMap{{"List", QVariantList{reached}}}}}, 1);
    EXPECT_EQ(UserDefaults::managedDefaultsVersion(), "4");
}
} // namespace
