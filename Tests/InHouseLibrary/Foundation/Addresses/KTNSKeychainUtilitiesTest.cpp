#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"

#include "Platform/Files/Containers.h"

#include <QDir>

namespace {

using Keychain = KTNSKeychainUtilities;

Url url(const char *text) {
    return Url::fromString(QString::fromUtf8(text));
}

TEST(KTNSKeychainUtilities, KeepsOneObjectForEachKey) {
    const QString key = QStringLiteral("key");
    const QString other = QStringLiteral("other class");
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
    EXPECT_TRUE(Keychain::removeObjectForKey(key));
    EXPECT_TRUE(Keychain::setObject(QStringLiteral("first"), key));
    EXPECT_TRUE(Keychain::setObject(QVariantList{1, QByteArray("x")}, key));
    EXPECT_EQ(Keychain::objectOfClasses({}, key), QVariant(QVariantList{1, QByteArray("x")}));
    EXPECT_FALSE(Keychain::ensureAccessibility(kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly, key));
    EXPECT_TRUE(Keychain::ensureAccessibility(other, key));
    EXPECT_FALSE(Keychain::ensureAccessibility(other, key));
    EXPECT_FALSE(Keychain::doesNotContainObjectForKey(key));

    Keychain::setIdentifierForServiceAttribute(QStringLiteral("someone.else"));
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
    Keychain::setIdentifierForServiceAttribute(QStringLiteral("com.vexmora.Sonvera2"));
    EXPECT_TRUE(Keychain::setObject({}, key));
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));

    EXPECT_TRUE(Keychain::setArchivedData("no archive", key, other));
    EXPECT_FALSE(Keychain::objectOfClasses({}, key).isValid());
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
}

TEST(KTNSKeychainUtilities, AStoreThatCannotBeReadIsNotEmpty) {
    const QString key = QStringLiteral("kept");
    ASSERT_TRUE(Keychain::setObject(1, key));
    const QString path = Containers::library() + QStringLiteral("/Secrets/key");
    ASSERT_TRUE(QFile::rename(path, path + u'x'));
    EXPECT_FALSE(Keychain::doesNotContainObjectForKey(key));
    Secrets::Result status = Secrets::Result::Done;
    EXPECT_TRUE(Keychain::keychainDictionaryForKey(key, &status).attributes.isEmpty());
    EXPECT_EQ(status, Secrets::Result::Unreachable);
    EXPECT_FALSE(Keychain::removeObjectForKey(key));
    EXPECT_FALSE(Keychain::objectOfClasses({}, key).isValid());
    ASSERT_TRUE(QFile::rename(path + u'x', path));
    EXPECT_EQ(Keychain::objectOfClasses({}, key), 1);
    const Secrets::Item item = Keychain::keychainDictionaryForKey(key, &status);
    EXPECT_EQ(status, Secrets::Result::Done);
    EXPECT_EQ(item.secret, Keychain::archiveDataForKey(key));
    EXPECT_EQ(item.attributes.value(QStringLiteral("account")), key);
}

TEST(KTNSKeychainUtilities, KeepsCredentialsForEachHost) {
    const Url plain = url("https://host:8443/a%20b?q#f");
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain), plain);
    Keychain::addCredentialsFromURL(url("https://ann%40x:p%2Fw@host:8443/other"));
    Keychain::addUser(QStringLiteral("ann@x"), QStringLiteral("new/pw"), plain);
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).user(), QStringLiteral("ann@x"));
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).password(), QStringLiteral("new/pw"));
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).encodedPath(), QStringLiteral("/a%20b"));
    for (const char *elsewhere :
        {"http://host:8443/", "https://host/", "https://other:8443/", "https://bob@host:8443/"})
        EXPECT_FALSE(Keychain::containsCredentialsForURL(url(elsewhere))) << elsewhere;

    Keychain::addUser(QStringLiteral("bob"), QStringLiteral("b"), plain);
    // Which of the two isn't said, or the password is another one.
    Keychain::removeCredentialsForURL(plain);
    Keychain::removeCredentialsForURL(url("https://bob:x@host:8443/"));
    EXPECT_TRUE(Keychain::containsCredentialsForURL(plain, QStringLiteral("bob")));
    Keychain::removeCredentialsForURL(url("https://bob:b@host:8443/"));
    EXPECT_FALSE(Keychain::containsCredentialsForURL(plain, QStringLiteral("bob")));
    Keychain::removeCredentialsForURL(plain);
    EXPECT_FALSE(Keychain::containsCredentialsForURL(plain));

    // Addresses without a host share one place for each scheme.
    Keychain::addUser(QStringLiteral("ann"), QStringLiteral("a"), url("cloud:///x"));
    EXPECT_TRUE(Keychain::containsCredentialsForURL(url("cloud:///y"), QStringLiteral("ann")));
}

} // namespace
