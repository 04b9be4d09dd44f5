#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"

#include "Platform/Files/Containers.h"

#include <QDir>

namespace {

using Keychain = KTNSKeychainUtilities;

Url url(const char *text) {
    return Url::fromString(QString::fromUtf8(text));
}

TEST(KTNSKeychainUtilities, KeepsOneObjectForEachKey) {
    const QString key = u"key"_s;
    const QString other = u"other class"_s;
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
    EXPECT_TRUE(Keychain::removeObjectForKey(key));
    EXPECT_TRUE(Keychain::setObject(u"first"_s, key));
    EXPECT_TRUE(Keychain::setObject(QVariantList{1, QByteArray("x")}, key));
    EXPECT_EQ(Keychain::objectOfClasses({}, key), QVariant(QVariantList{1, QByteArray("x")}));
    EXPECT_FALSE(Keychain::ensureAccessibility(kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly, key));
    EXPECT_TRUE(Keychain::ensureAccessibility(other, key));
    EXPECT_FALSE(Keychain::ensureAccessibility(other, key));
    EXPECT_FALSE(Keychain::doesNotContainObjectForKey(key));

    Keychain::setIdentifierForServiceAttribute(u"someone.else"_s);
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
    Keychain::setIdentifierForServiceAttribute(u"com.vexmora.Sonvera2"_s);
    EXPECT_TRUE(Keychain::setObject({}, key));
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));

    EXPECT_TRUE(Keychain::setArchivedData("no archive", key, other));
    EXPECT_FALSE(Keychain::objectOfClasses({}, key).isValid());
    EXPECT_TRUE(Keychain::doesNotContainObjectForKey(key));
}

TEST(KTNSKeychainUtilities, AStoreThatCannotBeReadIsNotEmpty) {
    const QString key = u"kept"_s;
    ASSERT_TRUE(Keychain::setObject(1, key));
    const QString path = Containers::library() + u"/Secrets/key"_s;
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
    EXPECT_EQ(item.attributes.value(u"account"_s), key);
}

TEST(KTNSKeychainUtilities, KeepsCredentialsForEachHost) {
    const Url plain = url("https://host:8443/a%20b?q#f");
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain), plain);
    Keychain::addCredentialsFromURL(url("https://ann%40x:p%2Fw@host:8443/other"));
    Keychain::addUser(u"ann@x"_s, u"new/pw"_s, plain);
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).user(), u"ann@x"_s);
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).password(), u"new/pw"_s);
    EXPECT_EQ(Keychain::URLWithCredentialsFromURL(plain).encodedPath(), u"/a%20b"_s);
    for (const char *elsewhere :
        {"http://host:8443/", "https://host/", "https://other:8443/", "https://bob@host:8443/"})
        EXPECT_FALSE(Keychain::containsCredentialsForURL(url(elsewhere))) << elsewhere;

    Keychain::addUser(u"bob"_s, u"b"_s, plain);
    // Which of the two isn't said, or the password is another one.
    Keychain::removeCredentialsForURL(plain);
    Keychain::removeCredentialsForURL(url("https://bob:x@host:8443/"));
    EXPECT_TRUE(Keychain::containsCredentialsForURL(plain, u"bob"_s));
    Keychain::removeCredentialsForURL(url("https://bob:b@host:8443/"));
    EXPECT_FALSE(Keychain::containsCredentialsForURL(plain, u"bob"_s));
    Keychain::removeCredentialsForURL(plain);
    EXPECT_FALSE(Keychain::containsCredentialsForURL(plain));

    // Addresses without a host share one place for each scheme.
    Keychain::addUser(u"ann"_s, u"a"_s, url("cloud:///x"));
    EXPECT_TRUE(Keychain::containsCredentialsForURL(url("cloud:///y"), u"ann"_s));
}

} // namespace
