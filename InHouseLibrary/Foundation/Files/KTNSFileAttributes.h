#pragma once

#include "Platform/Files/FileManager.h"

// Keys of an item's attributes, beside those of FileAttribute. Only what a store knows is present.

/// The name by which the store addresses the item: the last path component of its URL.
inline const QString KTNSFileName = QStringLiteral("KTNSFileName");
/// The readable name, where it differs from KTNSFileName.
inline const QString KTNSFileDisplayName = QStringLiteral("KTNSFileDisplayName");
/// The revision that the store reports. Given to a create operation, it asks to replace an existing item.
inline const QString KTNSFileVersion = QStringLiteral("KTNSFileVersion");
inline const QString KTNSFileTags = QStringLiteral("KTNSFileTags");
/// A map of further data.
inline const QString KTNSFileMetadata = QStringLiteral("KTNSFileMetadata");
/// An encryption type: KTNSFileEncryptionTypeNone, or one of the archives'.
inline const QString KTNSFileEncryptionKey = QStringLiteral("KTNSFileEncryptionKey");
inline constexpr int KTNSFileEncryptionTypeNone = 0;
/// When the item will be removed.
inline const QString KTNSFileExpirationDate = QStringLiteral("KTNSFileExpirationDate");

// The attributes of a whole store.
inline const QString KTNSFileSystemSize = FileAttribute::systemSize;
inline const QString KTNSFileSystemFreeSize = FileAttribute::systemFreeSize;
