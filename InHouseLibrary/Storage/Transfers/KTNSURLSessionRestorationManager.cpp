#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"

#include <QCryptographicHash>
#include <QUuid>
#include <QtEndian>

#include <mutex>

namespace {
std::mutex identifierMutex;
auto &currentIdentifier = *new std::optional<QString>;

/// The bundle identifier's group, or that of a shorter one: another program's identifier extends the
/// application's.
QString defaultIdentifier() {
    QString candidate = "group." + Identity::bundleIdentifier;
    while (Containers::group(candidate).isEmpty()) {
        candidate.truncate(candidate.lastIndexOf('.'));
        if (candidate.count('.') < 2)
            return {};
    }
    return candidate;
}

/// Each operation that needs a name of its own has a folder here.
bool isOperationFolder(const QString &name) {
    return !QUuid::fromString(name).isNull();
}
} // namespace

QString KTNSURLSessionRestorationManager::sharedContainerIdentifier() {
    const std::lock_guard lock(identifierMutex);
    if (!currentIdentifier)
        currentIdentifier = defaultIdentifier();
    return *currentIdentifier;
}

void KTNSURLSessionRestorationManager::setSharedContainerIdentifier(const QString &identifier) {
    const std::lock_guard lock(identifierMutex);
    currentIdentifier = identifier;
}

void KTNSURLSessionRestorationManager::setDefaultSharedContainerIdentifier() {
    setSharedContainerIdentifier(defaultIdentifier());
}

QString KTNSURLSessionRestorationManager::sharedCachesPath() {
    const QString group = Containers::group(sharedContainerIdentifier());
    return group.isEmpty() ? QString() : group + "/Library/Caches";
}

Url KTNSURLSessionRestorationManager::temporaryFolderURLInSharedContainer(bool inSharedContainer) {
    const QString caches = inSharedContainer ? sharedCachesPath() : QString();
    if (caches.isEmpty())
        return KTNSFileManager::tempFolderURLWithFolderName(
            KTNSURLSessionRestorationManagerTemporaryFolderName);
    const QString path = caches + '/' + KTNSURLSessionRestorationManagerTemporaryFolderName;
    FileManager::defaultManager().createFolder(path, true);
    return Url::fromFilePath(path, true);
}

Url KTNSURLSessionRestorationManager::temporaryURLForItemAtURL(const Url &url) {
    return KTNSFileManager::tempFileURLWithFolderName(KTNSURLSessionRestorationManagerTemporaryFolderName,
        url.deletingPathExtension().lastPathComponent(), url.pathExtension());
}

QString KTNSURLSessionRestorationManager::temporaryBodyNameForSessionIdentifier(const QString &identifier) {
    // The same in every run of the program.
    const QByteArray hash = QCryptographicHash::hash(identifier.toUtf8(), QCryptographicHash::Sha256);
    return format("boxapioperation_%lu", qFromLittleEndian<unsigned long>(hash.constData()));
}

Url KTNSURLSessionRestorationManager::temporaryCopyOfItemAtURL(const Url &url) {
    const Url copy = temporaryURLForItemAtURL(url);
    FileManager &files = FileManager::defaultManager();
    // The cloud may have to bring the file first.
    bool isCopied = false;
    FileCoordinator().read(
        url, 0, [&](const Url &place) { isCopied = files.copyItem(place.path(), copy.path()); });
    if (!isCopied)
        return {};
    // With the old file's date it would pass for one that an earlier run has left.
    files.setAttributes({{FileAttribute::modificationDate, QVariant::fromValue(Date::now())}}, copy.path());
    return copy;
}

void KTNSURLSessionRestorationManager::removeAllTemporaryItemsSince(const std::optional<Date> &date) {
    for (const bool shared : {false, true}) {
        const Url folder = temporaryFolderURLInSharedContainer(shared);
        KTNSFileManager::removeAllItemsAtURL(folder, date);
        DispatchQueue::global()->async([path = folder.path(), date] {
            FileManager &files = FileManager::defaultManager();
            for (const QString &name : files.contentsOfFolder(path)) {
                const QString item = path + '/' + name;
                const QVariant modified = files.attributesOfItem(item).value(FileAttribute::modificationDate);
                if (isOperationFolder(name) && (!date || modified.value<Date>() < *date))
                    files.removeItem(item);
            }
        });
    }
}
