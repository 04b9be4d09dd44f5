#pragma once

#include "Platform/Files/FileManager.h"

// Keys of an item's attributes, beside those of FileAttribute. Only what a store knows is present.

/// The name by which the store addresses the item: the last path component of its URL.
inline const QString KTNSFileName = u"KTNSFileName"_s;
/// The readable name, where it differs from KTNSFileName.
inline const QString KTNSFileDisplayName = u"KTNSFileDisplayName"_s;
/// The revision that the store reports. Given to a create operation, it asks to replace an existing item.
inline const QString KTNSFileVersion = u"KTNSFileVersion"_s;
inline const QString KTNSFileTags = u"KTNSFileTags"_s;
/// A map of further data.
inline const QString KTNSFileMetadata = u"KTNSFileMetadata"_s;
/// An encryption type: KTNSFileEncryptionTypeNone, or one of the archives'.
inline const QString KTNSFileEncryptionKey = u"KTNSFileEncryptionKey"_s;
inline constexpr int KTNSFileEncryptionTypeNone = 0;
/// When the item will be removed.
inline const QString KTNSFileExpirationDate = u"KTNSFileExpirationDate"_s;

// The attributes of a whole store.
inline const QString KTNSFileSystemSize = FileAttribute::systemSize;
inline const QString KTNSFileSystemFreeSize = FileAttribute::systemFreeSize;
