#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include "InHouseLibrary/Storage/KTNSURLSessionRestorationManager.h"
#include "Platform/Kernel/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/FileTree.h"
#include "Platform/Kernel/Identity.h"

#include <QUuid>

namespace {
QString madeFolder(const QString &path) {
    FileManager::defaultManager().createFolder(path, true);
    return path;
}
} // namespace

QString KTNSFileManager::pathForTemporaryDirectory() {
    const QString group = Containers::group(KTNSURLSessionRestorationManager::sharedContainerIdentifier());
    const QString caches = group.isEmpty() ? Containers::temporary() : group + "/Library/Caches";
    return madeFolder(caches + '/' + Identity::bundleIdentifier + "/KTWebCache");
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
    DispatchQueue::global()->async([path = url.path(), modifiedBefore] {
        FileManager &files = FileManager::defaultManager();
        for (const QString &name : files.contentsOfFolder(path)) {
            const QString item = path + '/' + name;
            const QVariantMap attributes = files.attributesOfItem(item);
            const QVariant modified = attributes.value(FileAttribute::modificationDate);
            if (attributes.value(FileAttribute::type) == FileAttribute::typeRegular &&
                (!modifiedBefore || modified.value<Date>() < *modifiedBefore))
                files.removeItem(item);
        }
    });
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
