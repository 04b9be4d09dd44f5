/*
 * Keeps archived objects by key, and passwords by URL, as items of the Secrets store, told apart
 * by their class attribute. Objects pass through KeyedArchive and are filed under
 * objectAttributes(), which includes the service name; reading takes the same way back through
 * keychainDictionaryForKey(). Passwords are filed under spaceOf() the URL plus the user's name.
 * The service name is the one piece of state here and has a mutex of its own. It should be set
 * before the first object is stored, since a search under another name doesn't find what was filed
 * earlier.
 */
#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Identity.h"

#include <mutex>

namespace {

// Written and read under the same name; with another one, archives that are already stored
// couldn't be read.
const QString rootKey = u"value"_s;
const QString classKey = u"class"_s;
const QString accessibilityKey = u"accessible"_s;
const QString userKey = u"user"_s;

std::mutex identifierMutex;
auto &serviceIdentifier = *new QString(Identity::bundleIdentifier);

Secrets::Attributes objectAttributes(const QString &key) {
    return {{classKey, u"generic"_s}, {u"service"_s, KTNSKeychainUtilities::serviceAttribute()},
        {u"account"_s, key}};
}

// These values are what a password is found by, so a change here loses sight of those already
// stored. A URL without a host uses its scheme instead, and a negative port is written as "0".
Secrets::Attributes spaceOf(const Url &url) {
    const QString host = url.host().isEmpty() ? url.scheme() : url.host();
    return {{classKey, u"internet"_s}, {u"host"_s, host},
        {u"port"_s, QString::number(std::max(url.port(), 0))}, {u"protocol"_s, url.scheme()},
        {u"realm"_s, host}};
}

/// In the order of the user names. Without a user, those of all.
QList<Secrets::Item> credentials(const Url &url, const QString &user) {
    Secrets::Attributes attributes = spaceOf(url);
    // Null leaves the user out of the search, while an empty name is searched for as such.
    if (!user.isNull())
        attributes.insert(userKey, user);
    QList<Secrets::Item> items;
    // A store that can't be asked looks the same as one without credentials.
    if (Secrets::shared().find(attributes, &items) != Secrets::Result::Done)
        return {};
    // Makes the choice repeatable for those who take the first item: of "bob" and "ann", it is
    // "ann".
    std::sort(items.begin(), items.end(), [](const Secrets::Item &left, const Secrets::Item &right) {
        return left.attributes.value(userKey) < right.attributes.value(userKey);
    });
    return items;
}

} // namespace

void KTNSKeychainUtilities::setIdentifierForServiceAttribute(const QString &identifier) {
    const std::lock_guard lock(identifierMutex);
    serviceIdentifier = identifier;
}

QString KTNSKeychainUtilities::serviceAttribute() {
    // Held while the text is read, as another thread may be assigning a new one.
    const std::lock_guard lock(identifierMutex);
    return serviceIdentifier + u" KTNSKeychainUtilities"_s;
}

bool KTNSKeychainUtilities::setObject(
    const QVariant &object, const QString &forKey, const QString &accessibility) {
    if (!object.isValid())
        return removeObjectForKey(forKey);
    const QByteArray data = dataArchivingObject(object);
    // An object that can't be archived leaves the stored one as it was.
    return !data.isEmpty() && setArchivedData(data, forKey, accessibility);
}

// The accessibility is passed apart from the attributes that identify the item, so the item is
// found whatever accessibility it has.
bool KTNSKeychainUtilities::setArchivedData(
    const QByteArray &data, const QString &forKey, const QString &accessibility) {
    return Secrets::shared().put(objectAttributes(forKey), data, serviceAttribute(),
               {{accessibilityKey, accessibility}}) == Secrets::Result::Done;
}

// Puts the same bytes back without unarchiving them, so the object's class needn't be known. False
// may also mean that there was nothing to change.
bool KTNSKeychainUtilities::ensureAccessibility(const QString &accessibility, const QString &forKey) {
    Secrets::Result status;
    const Secrets::Item item = keychainDictionaryForKey(forKey, &status);
    return status == Secrets::Result::Done && item.attributes.value(accessibilityKey) != accessibility &&
           setArchivedData(item.secret, forKey, accessibility);
}

QVariant KTNSKeychainUtilities::objectOfClasses(const QStringList &classes, const QString &forKey) {
    const QByteArray data = archiveDataForKey(forKey);
    // Also the case when the store can't be reached, so nothing may be removed yet.
    if (data.isNull())
        return {};
    const QVariant object = objectOfClasses(classes, data);
    // There were bytes, but they gave no object of these classes.
    if (!object.isValid())
        removeObjectForKey(forKey);
    return object;
}

Secrets::Item KTNSKeychainUtilities::keychainDictionaryForKey(
    const QString &key, Secrets::Result *errorStatus) {
    QList<Secrets::Item> items;
    const Secrets::Result status = Secrets::shared().find(objectAttributes(key), &items);
    if (errorStatus)
        *errorStatus = status;
    // value(0) gives an empty item for an empty list too, where first() would be undefined.
    return status == Secrets::Result::Done ? items.value(0) : Secrets::Item();
}

QByteArray KTNSKeychainUtilities::archiveDataForKey(const QString &key) {
    return keychainDictionaryForKey(key).secret;
}

bool KTNSKeychainUtilities::doesNotContainObjectForKey(const QString &key) {
    Secrets::Result status;
    keychainDictionaryForKey(key, &status);
    return status == Secrets::Result::NotFound;
}

bool KTNSKeychainUtilities::removeObjectForKey(const QString &key) {
    return Secrets::shared().remove(objectAttributes(key)) != Secrets::Result::Unreachable;
}

QByteArray KTNSKeychainUtilities::dataArchivingObject(const QVariant &object) {
    return KeyedArchive::archive(object, rootKey);
}

QVariant KTNSKeychainUtilities::objectOfClasses(
    const QStringList &classes, const QByteArray &unarchivingData) {
    return KeyedArchive::unarchive(unarchivingData, classes, rootKey);
}

// The third argument names the item by user and host, as in "ann@example".
bool KTNSKeychainUtilities::addUser(const QString &user, const QString &password, const Url &forURL) {
    return Secrets::shared().put(attributesOfUser(user, forURL), password.toUtf8(),
               user + u'@' + forURL.host()) == Secrets::Result::Done;
}

Secrets::Attributes KTNSKeychainUtilities::attributesOfUser(const QString &user, const Url &forURL) {
    Secrets::Attributes attributes = spaceOf(forURL);
    attributes.insert(userKey, user);
    return attributes;
}

bool KTNSKeychainUtilities::addCredentialsFromURL(const Url &url) {
    return addUser(url.user(), url.password(), url);
}

bool KTNSKeychainUtilities::containsCredentialsForURL(const Url &url, const QString &forUser) {
    return !credentials(url, forUser).isEmpty();
}

bool KTNSKeychainUtilities::containsCredentialsForURL(const Url &url) {
    return containsCredentialsForURL(url, url.user());
}

// Takes the name from the item, since forUser may be null and stand for whoever is stored.
Url KTNSKeychainUtilities::URLWithCredentialsFromURL(const Url &url, const QString &forUser) {
    const QList<Secrets::Item> found = credentials(url, forUser);
    return found.isEmpty() ? url
                           : KT_URLSettingUser(url, found.first().attributes.value(userKey),
                                 QString::fromUtf8(found.first().secret));
}

Url KTNSKeychainUtilities::URLWithCredentialsFromURL(const Url &url) {
    return URLWithCredentialsFromURL(url, url.user());
}

void KTNSKeychainUtilities::removeCredentialsForURL(const Url &url, const QString &forUser) {
    // A URL with both parts outweighs forUser.
    const bool isExactPair = !url.user().isNull() && !url.password().isNull();
    const QList<Secrets::Item> found = credentials(url, isExactPair ? url.user() : forUser);
    // With no user given and both "ann" and "bob" stored, neither is removed, as nothing tells
    // which is meant. For an exact pair the stored password has to be the URL's as well, so one
    // that was changed since stays.
    if (found.size() == 1 && (!isExactPair || found.first().secret == url.password().toUtf8()))
        Secrets::shared().remove(found.first().attributes);
}

void KTNSKeychainUtilities::removeCredentialsForURL(const Url &url) {
    removeCredentialsForURL(url, url.user());
}
