#pragma once

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Predicate.h"
#include "Platform/Kernel/Url.h"

#include <functional>
#include <optional>

// What the library adds to the device's file manager: everything here works on file URLs with the shared one.
// "Coordinately" means under file coordination, without a presenter.

bool KT_fileExistsAtURL(const Url &url, bool *isDirectory = nullptr);
bool KT_fileExistsAtURLCoordinately(const Url &url);
/// The URL itself when its item exists, else the sibling whose name is equal but for its case. Null if none.
Url KT_URLForExistingFileAtURL(const Url &url, Qt::CaseSensitivity compareOptions);

QVariantMap KT_attributesOfItemAtURL(const Url &url, Error *error = nullptr);
/// Permissions stand here as the number whose decimal digits are the octal ones: 755 for 0755.
/// KT_platformAttributes() gives them back their value.
QVariantMap KT_attributesOfItemAtURLCoordinately(const Url &url, Error *error = nullptr);
/// The attributes as FileManager applies them.
QVariantMap KT_platformAttributes(const QVariantMap &attributes);
bool KT_setAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error = nullptr);
/// The bytes of a file, or of all regular files below a folder.
quint64 KT_sizeOfItemAtURL(const Url &url);
quint64 KT_sizeOfDirectoryAtURL(const Url &url);

// Temporary files: each has a folder of its own in a shared one, which it keeps its name in.

Url KT_sharedTemporaryDirectoryURL();
/// Where a file of this name, "file.tmp" for none, may be made. One that is too long is cut.
Url KT_sharedTemporaryFileURLWithName(const QString &name);
/// Null when the copy fails.
Url KT_createTemporaryCopyOfFileAtURL(const Url &url, Error *error = nullptr);
Url KT_createTemporaryCopyOfFileAtURLCoordinately(const Url &url, Error *error = nullptr);
/// Moves the file there. Null on failure; the file then is where it was.
Url KT_makeFileAtURLTemporary(const Url &url, Error *error = nullptr);
Url KT_makeFileAtURLTemporaryCoordinately(const Url &url, Error *error = nullptr);
/// Removes a temporary file with its folder. Does nothing to any other file.
void KT_removeTemporaryFileURL(const Url &url);
bool KT_removeAllTemporaryItemsReturningError(Error *error = nullptr);
/// Items of 30 days and more.
bool KT_removeOldTemporaryItemsReturningError(Error *error = nullptr);

/// The trash folder of former versions.
Url KT_legacyTrashURL();
bool KT_emptyTrashAndReturnError(Error *error = nullptr);
/// Answers whether the item lies in the trash now. With trashing switched off it is removed, which isn't
/// that.
bool KT_trashItemAtURL(const Url &url, Url *resultingItemURL = nullptr, Error *error = nullptr);

/// What becomes of an item that exists at the destination: without an option, the newer one wins.
enum KTMergeOption : unsigned { KTMergeKeepsExisting = 1, KTMergeReplacesExisting = 2 };
/// Put one item, a folder with its content, at the destination or into the folder that is there. False,
/// without an error, when an existing item stays; what should have come in its place then stays, too.
bool KT_mergeFileAtURL(const Url &url, const Url &toURL, unsigned options, Error *error = nullptr);
bool KT_copyFileAtURL(const Url &url, const Url &toURL, unsigned options, Error *error = nullptr);
/// Moves all that is in a folder into another one and removes the folder, with what was not taken over. An
/// item that fails doesn't stop the others; the folder then stays.
bool KT_mergeDirectoryAtURL(
    const Url &url, const Url &toDirectoryAtURL, unsigned options, Error *error = nullptr);

/// Files below the folder, counted by extension; all others come last. With option 1, their bytes.
QList<quint64> KT_countItemsAtURL(const Url &url, unsigned options, const QStringList &withFilesExtensions);
QList<quint64> KT_countItemsAtURL(
    const Url &url, unsigned options, const QList<QStringList> &withGroupedFilesExtensions);

/// The first free place of "name.extension", "name 2.extension" and so on. The name is made safe, and cut if
/// need be.
Url KT_uniqueFileURLWithName(const QString &name, const QString &extension, const Url &inDirectoryURL);
/// The same for names that are free in another sense. The answer is the last one that was asked about.
QString KT_uniqueFileNameWithName(
    const QString &name, const QString &extension, const std::function<bool(const QString &)> &isFree);

/// The latest change of a file below the URL; without any, the item's own. Items that the predicate, which is
/// asked about a KTNSMetadataItem, refuses are passed over, folders with their content.
std::optional<Date> KT_latestModificationDateAtURL(
    const Url &url, const Predicate &predicate = true, Error *error = nullptr);
