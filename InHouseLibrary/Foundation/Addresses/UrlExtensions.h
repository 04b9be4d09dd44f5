#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <functional>

// What the library adds to URLs.

// Texts that name a place below Documents, Library or the temporary folder, and stay true when these move.
// Any other file is named by its path, any other URL by "a~" and its text.
QString KT_relativePathAndIdentifier(const Url &url);
Url KT_URLWithRelativePathAndIdentifier(const QString &identifier);

/// A null component only removes the last one.
Url KT_URLByReplacingLastPathComponent(const Url &url, const QString &component);
/// With one name more, in which a "/" is no end. For an address without a query.
Url KT_URLByAppendingName(const Url &url, const QString &name, bool isFolder = false);
/// The root (scheme, credentials, host and port) with another path; null or "/" for the root itself.
Url KT_URLReplacingPath(const Url &url, const QString &path);
Url KT_URLReplacingScheme(const Url &url, const QString &scheme);
/// The query is used as given; a null one is removed.
Url KT_URLReplacingQuery(const Url &url, const QString &query);
/// A null user removes both.
Url KT_URLSettingUser(const Url &url, const QString &user, const QString &password);
/// For logs and messages.
QString KT_absoluteStringWithoutCredentials(const Url &url);
/// The path in another text encoding (4 is UTF-8) and Unicode form (1 to 4). Null if the encoding lacks a
/// character.
Url KT_URLChangingPathEncoding(const Url &url, quint32 encoding, qint64 normalization);
/// Empty for the base itself; null for what lies outside.
QString KT_relativePathInBaseURL(const Url &url, const Url &baseUrl);

/// Whether the file belongs to the cloud container.
bool KT_isUbiquitous(const Url &url);
/// True also for files outside the cloud container.
bool KT_isDownloadedAndCurrent(const Url &url);
bool KT_isDownloadedAndCurrentCoordinately(const Url &url);

/// Keys of what the system knows of a file.
inline const QString NSURLNameKey = u"NSURLNameKey"_s;
inline const QString NSURLIsDirectoryKey = u"NSURLIsDirectoryKey"_s;
inline const QString NSURLIsRegularFileKey = u"NSURLIsRegularFileKey"_s;
inline const QString NSURLFileSizeKey = u"NSURLFileSizeKey"_s;
inline const QString NSURLCreationDateKey = u"NSURLCreationDateKey"_s;
inline const QString NSURLContentModificationDateKey = u"NSURLContentModificationDateKey"_s;

// Attributes that a store knows already travel with the URL, and answer in place of the file system.
QVariantMap KT_fileAttributes(const Url &url);
/// An empty dictionary takes them off.
void KT_setTemporaryResourceValuesFromAttributes(Url &url, const QVariantMap &attributes);

/// Answers an invalid value for what has no counterpart.
using ValueTransformer = std::function<QVariant(const QVariant &)>;
/// The attribute that corresponds to a resource key, and how the one's values become the other's. Null if
/// there is none; a transformer is empty where values are the same.
QString KT_fileAttributeKeyFromURLResourceKey(const QString &key,
    ValueTransformer *fileAttributeValueTransformer = nullptr,
    ValueTransformer *URLResourceValueTransformer = nullptr);
QVariantMap KT_fileAttributesFromURLResourceValues(const QVariantMap &values);
/// The value may be invalid although the call succeeds: the file has none.
bool KT_getResourceValue(const Url &url, QVariant *value, const QString &forKey, Error *error = nullptr);
QVariantMap KT_attributesFromResourceValuesAndReturnError(const Url &url, Error *error = nullptr);
