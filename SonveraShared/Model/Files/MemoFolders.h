#pragma once

#include "Platform/Kernel/Url.h"
#include "SonveraShared/Model/Files/ReservedFileName.h"

/// The folders that hold the memos' files: this device's, and the cloud's, which several devices share. For
/// any thread; only the main one never waits for an answer of the cloud.
namespace MemoFolders {

/// The local recordings folder.
QString documentsReferencePath();
Url localReferenceURL();
/// The cloud's; null when there is none, or it's out of reach.
Url ubiquitousReferenceURL();
/// Of a file with that name. While the cloud is out of reach, where it would be on this device.
Url placeOfFileNamed(const QString &fileName, bool isUbiquitous);
/// Null for null.
QString absoluteFilePathFor(const QString &fileName);
/// Whether new memos belong in the cloud.
bool useiCloud();
void setUseiCloud(bool useiCloud);

/// A name that no file of either folder has, no other memo is about to use, and nobody else gets while the
/// answer lives. Null when `ownName`, which the caller's file has, comes before all of those.
ReservedFileName reserveUniqueFileName(
    const QString &extension, const QString &baseName, const QString &ownName = {});
/// The same without the reservation, for a file that is made or given to a memo at once.
QString uniqueFileNameWithExtension(const QString &extension, const QString &baseName);

/// Whether the folder that memos share with other devices is the one that it was. An empty place where it is
/// mounted isn't: a hidden file tells them apart.
bool isCloudFolderInReach();
/// Makes that file, and the folder if need be. Only for a cloud that holds no known memo, or shows one.
bool claimCloudFolder();

/// The same for the folder on this device, which may lie on another disk. True until it was claimed.
bool isLocalFolderInReach();
bool isLocalFolderClaimed();
/// Only while no known memo is missing there.
bool claimLocalFolder();

} // namespace MemoFolders
