#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"

#include <QUuid>

#include <mutex>

namespace {
constexpr double longestCacheLife = 30 * 24 * 60 * 60;

QString madeFolder(const QString &path) {
    FileManager::defaultManager().createFolder(path, true);
    return path;
}

void removeFiles(const QString &path, const std::optional<Date> &modifiedBefore) {
    FileManager &files = FileManager::defaultManager();
    for (const QString &name : files.contentsOfFolder(path)) {
        const QString item = path + '/' + name;
        const QVariantMap attributes = files.attributesOfItem(item);
        const QVariant modified = attributes.value(FileAttribute::modificationDate);
        if (attributes.value(FileAttribute::type) == FileAttribute::typeRegular &&
            (!modifiedBefore || modified.value<Date>() < *modifiedBefore))
            files.removeItem(item);
    }
}
} // namespace

QString KTNSFileManager::pathForTemporaryDirectory() {
    const QString caches = KTNSURLSessionRestorationManager::sharedCachesPath();
    const QString path = madeFolder((caches.isEmpty() ? Containers::temporary() : caches) + '/' +
                                    Identity::bundleIdentifier + "/KTWebCache");
    // No system service ever clears it. Before the first use, since copies may be as old as their originals.
    static std::once_flag cleared;
    std::call_once(cleared, [&] { removeFiles(path, Date::now().addingSeconds(-longestCacheLife)); });
    return path;
}

QString KTNSFileManager::historicalPathForTemporaryDirectory() {
    return Containers::temporary() + "/KTWebCache";
}

Url KTNSFileManager::defaultTempURL() {
    return Url::fromFilePath(madeFolder(Containers::temporary() + '/' + Identity::bundleIdentifier), true);
}

Url KTNSFileManager::tempFolderURLWithFolderName(const QString &name) {
    const Url folder = defaultTempURL();
    return name.isEmpty() ? folder : Url::fromFilePath(madeFolder(folder.path() + '/' + name), true);
}

Url KTNSFileManager::tempFileURLWithFolderName(
    const QString &folderName, const QString &baseName, const QString &extension) {
    const QString unique = '-' + QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
    return tempFolderURLWithFolderName(folderName)
        .appendingPathComponent(fittingFileName(baseName, unique, extension));
}

Url KTNSFileManager::appLibraryURL() {
    return Url::fromFilePath(Containers::library() + '/' + Identity::bundleIdentifier, true);
}

Url KTNSFileManager::appCacheURL() {
    return Url::fromFilePath(Containers::caches() + '/' + Identity::bundleIdentifier, true);
}

void KTNSFileManager::removeAllItemsAtURL(const Url &url, const std::optional<Date> &modifiedBefore) {
    DispatchQueue::global()->async(
        [path = url.path(), modifiedBefore] { removeFiles(path, modifiedBefore); });
}

quint64 KTNSFileManager::sizeOfFolderAtPath(const QString &path) {
    quint64 size = 0;
    for (const QString &item : FileManager::defaultManager().subpaths(path)) {
        struct stat status;
        if (isThere(systemPath(path + '/' + item), &status) && !S_ISDIR(status.st_mode))
            size += static_cast<quint64>(status.st_size);
    }
    return size;
}
