#include "InHouseLibrary/Storage/FileManagerExtensions.h"

#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/Identity.h"

#include <QUuid>

namespace {
constexpr double longestTemporaryLife = 30 * 24 * 60 * 60;

FileManager &files() {
    return FileManager::defaultManager();
}

/// Removes the folder of a temporary file that could not be made.
Url made(bool success, const Url &url) {
    if (!success)
        KT_removeTemporaryFileURL(url);
    return success ? url : Url();
}

bool moveOrCopy(const Url &from, const Url &to, Error *error) {
    if (files().moveItem(from.path(), to.path()))
        return true;
    if (!files().copyItem(from.path(), to.path(), error))
        return false;
    files().removeItem(from.path());
    return true;
}
} // namespace

Url KT_sharedTemporaryDirectoryURL() {
    const QString caches = KTNSURLSessionRestorationManager::sharedCachesPath();
    const QString path = (caches.isEmpty() ? Containers::temporary() : caches) + '/' +
                         Identity::bundleIdentifier + "/KTTemporary";
    files().createFolder(path, true);
    return Url::fromFilePath(path, true);
}

Url KT_sharedTemporaryFileURLWithName(const QString &name) {
    const Url folder = KT_sharedTemporaryDirectoryURL().appendingPathComponent(
        QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper(), true);
    files().createFolder(folder.path(), true);
    return folder.appendingPathComponent(name.isEmpty() ? u"file.tmp"_s : fittingFileName(name));
}

Url KT_createTemporaryCopyOfFileAtURL(const Url &url, Error *error) {
    const Url copy = KT_sharedTemporaryFileURLWithName(url.lastPathComponent());
    // A link would point nowhere from there.
    return made(files().copyItem(url.resolvingSymlinks().path(), copy.path(), error), copy);
}

Url KT_createTemporaryCopyOfFileAtURLCoordinately(const Url &url, Error *error) {
    Url copy;
    FileCoordinator().read(
        url, 0, [&](const Url &place) { copy = KT_createTemporaryCopyOfFileAtURL(place, error); }, error);
    return copy;
}

Url KT_makeFileAtURLTemporary(const Url &url, Error *error) {
    const Url place = KT_sharedTemporaryFileURLWithName(url.lastPathComponent());
    return made(moveOrCopy(url, place, error), place);
}

Url KT_makeFileAtURLTemporaryCoordinately(const Url &url, Error *error) {
    Url result;
    FileCoordinator().write(
        url, FileCoordinator::WritingForMoving,
        [&](const Url &place) { result = KT_makeFileAtURLTemporary(place, error); }, error);
    return result;
}

void KT_removeTemporaryFileURL(const Url &url) {
    const QByteArray folder = parentOf(canonicalPath(url.path()));
    if (parentOf(folder) == canonicalPath(KT_sharedTemporaryDirectoryURL().path()))
        files().removeItem(textOf(folder));
}

bool KT_removeAllTemporaryItemsReturningError(Error *error) {
    const bool removed = files().removeItem(KT_sharedTemporaryDirectoryURL().path(), error);
    KT_sharedTemporaryDirectoryURL();
    return removed;
}

bool KT_removeOldTemporaryItemsReturningError(Error *error) {
    const QString folder = KT_sharedTemporaryDirectoryURL().path();
    Error first, reason;
    const auto note = [&] {
        if (reason && !first)
            first = reason;
        reason = {};
    };
    const QStringList names = files().contentsOfFolder(folder, &reason);
    note();
    for (const QString &name : names) {
        const QString path = folder + '/' + name;
        const QVariant date = files().attributesOfItem(path, &reason).value(FileAttribute::modificationDate);
        if (date.isValid() && date.value<Date>().secondsSinceNow() <= -longestTemporaryLife)
            files().removeItem(path, &reason);
        note();
    }
    return !first || fail(error, first);
}

Url KT_legacyTrashURL() {
    return Url::fromFilePath(
        Containers::temporary() + '/' + Identity::bundleIdentifier + "/KTTrashcan", true);
}

bool KT_emptyTrashAndReturnError(Error *error) {
    return KTNSFileManagerTrash::defaultManager()->emptyTrashAndReturnError(error);
}

bool KT_trashItemAtURL(const Url &url, Url *resultingItemURL, Error *error) {
    const Url result = KTNSFileManagerTrash::defaultManager()->urlForTrashingItemAtFileURL(url, {}, error);
    if (resultingItemURL)
        *resultingItemURL = result;
    return bool(result);
}
