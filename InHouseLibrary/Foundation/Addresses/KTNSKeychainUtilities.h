#pragma once

#include "Platform/Kernel/Url.h"
#include "Platform/Settings/Secrets.h"

#include <QStringList>

/// When an item may be read: once the user has unlocked this device after its start, and on no other device.
inline const QString kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly = u"cku"_s;

/// Keeps objects under a key, and user names with passwords for URLs, where the user's secrets are kept.
///
/// May be called from any thread. A call may take as long as the user needs to unlock the store.
class KTNSKeychainUtilities {
public:
    /// Names the owner of the objects; the application at first.
    static void setIdentifierForServiceAttribute(const QString &identifier);
    static QString serviceAttribute();
    static bool objectServiceAvailable() { return true; }

    /// An invalid object removes what is there.
    static bool setObject(const QVariant &object, const QString &forKey,
        const QString &accessibility = kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly);
    static bool setArchivedData(const QByteArray &data, const QString &forKey, const QString &accessibility);
    /// True only when the item had another accessibility and now has this one.
    static bool ensureAccessibility(const QString &accessibility, const QString &forKey);
    /// Invalid when there is none. One that can't be read, or is of another class, is removed.
    static QVariant objectOfClasses(const QStringList &classes, const QString &forKey);
    /// What is stored under the key, with its attributes; empty unless the status is Done.
    static Secrets::Item keychainDictionaryForKey(const QString &key, Secrets::Result *errorStatus = nullptr);
    /// Null when there is none.
    static QByteArray archiveDataForKey(const QString &key);
    /// False also when the store can't be asked.
    static bool doesNotContainObjectForKey(const QString &key);
    /// A missing object counts as removed.
    static bool removeObjectForKey(const QString &key);

    static QByteArray dataArchivingObject(const QVariant &object);
    static QVariant objectOfClasses(const QStringList &classes, const QByteArray &unarchivingData);

    // Credentials belong to a URL's scheme, host and port. Where a user is asked for, null stands for the one
    // that is there; the forms without a user take the URL's own.
    static bool addUser(const QString &user, const QString &password, const Url &forURL);
    /// What it is found by, for those who have to tell "none" from "can't be asked".
    static Secrets::Attributes attributesOfUser(const QString &user, const Url &forURL);
    static bool addCredentialsFromURL(const Url &url);
    static bool containsCredentialsForURL(const Url &url, const QString &forUser);
    static bool containsCredentialsForURL(const Url &url);
    /// The URL itself when nothing is stored.
    static Url URLWithCredentialsFromURL(const Url &url, const QString &forUser);
    static Url URLWithCredentialsFromURL(const Url &url);
    /// Of a URL with user and password, just that pair. Without any user, the only credentials there are.
    static void removeCredentialsForURL(const Url &url, const QString &forUser);
    static void removeCredentialsForURL(const Url &url);
};
