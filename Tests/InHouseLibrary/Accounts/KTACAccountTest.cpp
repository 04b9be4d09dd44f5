#include "InHouseLibrary/Accounts/KTACAccount.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/ServerAccountTypes.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/Local/PickedFolder.h"
#include "Platform/Kernel/Format.h"

#include <QTemporaryDir>

namespace {
/// What addresses and packed texts are made of.
const QStringList awkwardTexts = {"a b", "Zoë Ångström", "100%", "%41", "a&b=c", "x@y.org", "a/b\\c",
    "p:w?#[]", "ktacaccount", "+", "", "日本"};

TEST(KTACAccountTest, TakesLoginsThroughAddresses) {
    for (const QString &user : awkwardTexts)
        for (const QString &password : awkwardTexts) {
            const auto account = KTACAccount::accountWithAccountTypeIdentifier("WebDAV");
            account->setServerAddress(user.isEmpty() ? " host:81/a%20b/ " : "host:81/a b");
            account->setUsername(user);
            account->setRealPath(password);
            account->setUseSecureConnection(true);
            account->setCredential(KTACAccountCredential{.password = password});
            const Url url = account->serviceURL();
            ASSERT_TRUE(url) << qPrintable(user + ' ' + password);
            EXPECT_EQ(url.user(), user.isEmpty() ? QString() : user);
            EXPECT_EQ(url.path(), "/a b" + (password.isEmpty() ? "" : '/' + password));
            const auto read = KTACAccount::accountForServiceURL(url);
            ASSERT_TRUE(read);
            EXPECT_EQ(read->accountType(), account->accountType());
            EXPECT_TRUE(read->useSecureConnection());
            EXPECT_TRUE(read->serverAddress().startsWith("host:81/a%20b"));
            if (user.isEmpty()) {
                EXPECT_TRUE(url.toString().startsWith("https://host"));
                EXPECT_FALSE(read->credential());
            } else {
                EXPECT_EQ(read->username(), user);
                EXPECT_EQ(read->credential(), account->credential());
            }
            EXPECT_FALSE(!password.isEmpty() && account->description().contains(password) &&
                         !user.contains(password) && password != "a b" && password != "+");
        }
}

TEST(KTACAccountTest, PacksCredentialsIntoOneText) {
    for (const QString &text : awkwardTexts) {
        const KTACAccountCredential packed = {.password = text,
            .token = "t" + text,
            .expirationDate = Date::since1970(1700000000.125),
            .stringURL = text,
            .clientId = "c"};
        EXPECT_EQ(KTACAccountCredential::credentialWithString(packed.stringForValues()), packed);
        const KTACAccountCredential plain = {.password = text};
        EXPECT_EQ(plain.stringForValues(), text);
        EXPECT_EQ(KTACAccountCredential::credentialWithString(text), plain);
    }
    EXPECT_TRUE(KTACAccountCredential().stringForValues().isNull());
    EXPECT_EQ(KTACAccountCredential({.expirationDate = Date::since1970(1700000000), .version = "3"})
                  .stringForValues(),
        "e=1700000000&ktacaccount=1&v=3");
    const auto foreign = KTACAccountCredential::credentialWithString("t=x%26y&ktacaccount=&u=");
    EXPECT_EQ(foreign.token, "x&y");
    EXPECT_FALSE(foreign.stringURL.isNull());
    EXPECT_TRUE(foreign.password.isNull());
}

TEST(KTACAccountTest, ReadsAndWritesDictionaries) {
    const QVariantMap own = {{"Identifier", "I"}, {"Type", "FTP"}, {"Title", "T"}, {"Server", "s"},
        {"RealPath", "/r/"}, {"Path", "r"}, {"User", "u"}, {"Password", "p"}, {"ValidateCertificate", true},
        {"Options", QVariantMap{{"FTPPassiveMode", -1}}}, {"Secure", true}, {"Editable", false}};
    EXPECT_EQ(KTACAccount::accountWithDictionary(own)->copy()->dictionaryForValuesWithCredential(true), own);
    // Without what nobody can read here, it would be lost to the program that can.
    const QVariantMap unknown = {{"Identifier", "I"}, {"Type", "Later"}, {"RealPath", "x"}};
    EXPECT_EQ(KTACAccount::accountWithDictionary(unknown)->copy()->dictionaryForValuesWithCredential(true),
        unknown);
    EXPECT_FALSE(KTACAccount::accountWithDictionary(unknown)->serviceURL());

    const auto old = KTACAccount::accountWithDictionary({{"Type", "iDisk"}, {"NotebookGUID", "n"},
        {"Title", 7}, {"ValidateCertificate", "YES"}, {"Editable", "NO"}, {"Secure", "0"}});
    EXPECT_EQ(old->accountType()->identifier(), "WebDAV");
    EXPECT_EQ(old->realPath(), "n");
    EXPECT_EQ(old->displayedPath(), "n");
    EXPECT_TRUE(old->title().isNull());
    EXPECT_TRUE(old->validateCertificate());
    EXPECT_FALSE(old->isEditable() || old->useSecureConnection());
    EXPECT_EQ(old->identifier().size(), 36);
}

TEST(KTACAccountTest, OffersTheTypesThatCanBeUsed) {
    EXPECT_EQ(KTACAccountType::allAccessGrantedAccountTypeIdentifiers(),
        QStringList({"FTP", "SFTP", "WebDAV", "Files"}));
    EXPECT_TRUE(KTACAccountType::accountTypeForIdentifier("Photos"));
    EXPECT_FALSE(KTACAccountType::accountTypeForIdentifier({}));
}

TEST(KTACAccountTest, DropsLoginsOfAnotherClientKey) {
    const auto type = make<KTACAccountType>();
    const auto account = make<KTACAccount>();
    account->setCredential(KTACAccountCredential{.token = "t"});
    EXPECT_FALSE(type->updateAccount(account));
    type->setClientKey("key");
    EXPECT_TRUE(type->updateAccount(account));
    EXPECT_EQ(account->credential()->clientId, KT_md5HexString("key"));
    EXPECT_FALSE(type->updateAccount(account));
    type->setClientKey("other");
    EXPECT_TRUE(type->updateAccount(account));
    EXPECT_FALSE(account->credential());
}

TEST(KTACAccountTest, KeepsAPickedFolder) {
    QTemporaryDir home;
    const QString path = home.filePath("Größe & Co");
    ASSERT_TRUE(QDir().mkdir(path));
    const auto account = KTACAccount::accountWithAccountTypeIdentifier("Files");
    account->setTitle(account->accountType()->name());
    const auto linker = make<KTACAccountLinkerSecurityScopedURL>(account);
    Error error;
    EXPECT_FALSE(linker->linkToFolder(Url::fromFilePath(home.filePath("none"), true), &error));
    EXPECT_TRUE(error.isNoSuchFile());
    EXPECT_FALSE(account->isLinked());
    ASSERT_TRUE(linker->linkToFolder(Url::fromFilePath(path, true)));
    EXPECT_TRUE(account->isLinked());
    EXPECT_EQ(account->title(), "Größe & Co");

    const auto files = account->accountType()->fileManagerForAccount(account);
    const Url memo = account->serviceURL().appendingPathComponent("m");
    EXPECT_TRUE(files->createFileAtURL(memo, MappedFile(QByteArray("x"))));
    EXPECT_TRUE(QFile::exists(path + "/m"));
    EXPECT_FALSE(account->accountType()->updateAccount(account));

    // Another folder in its place is used, and remembered.
    ASSERT_TRUE(QDir().rename(path, path + " 2"));
    EXPECT_FALSE(files->createDirectoryAtURL(memo, true));
    // It has no name but the account's.
    EXPECT_EQ(accountFolderError(account, Error::cocoa(CocoaError::FileNoSuchFile)).localizedDescription(),
        format(localizedText("Account-FolderAway"), account->title()));
    EXPECT_FALSE(QFile::exists(path));
    ASSERT_TRUE(QDir().mkdir(path));
    const QString before = account->serverAddress();
    EXPECT_TRUE(account->accountType()->updateAccount(account));
    EXPECT_NE(account->serverAddress(), before);
    EXPECT_FALSE(account->accountType()->updateAccount(account));
    EXPECT_EQ(bookmarkedFolderOfServiceURL(account->serviceURL()).path(), path);
}
} // namespace
