#include "Sonvera/Coordinator/SafetyCopies.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {
/// In bytes. With more, what is full is another disk, or a quota.
constexpr qint64 LeastRoom = 64 << 20;
/// With less, one copy has to do.
constexpr qint64 EnoughRoom = 2LL << 30;

qint64 freeRoom() {
    return FileManager::defaultManager()
        .attributesOfFileSystem(KTNSFileManagerTrash::defaultManager()->baseURL().path())
        .value(FileAttribute::systemFreeSize)
        .toLongLong();
}

/// Answers how long it was; nothing when there is none besides that one.
std::optional<qint64> removeOldestBesides(const QString &name) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const QString folder = trash->baseURL().path();
    const auto list = trash->recentList();
    // The trash begins with what came last.
    const QVariantList items = list->sortedItems();
    const auto oldest = std::find_if(items.rbegin(), items.rend(), [&](const QVariant &item) {
        // What the user threw away came from elsewhere.
        return item != name && trash->originalURLForItemAtURL(trash->localURLForFileName(item.toString()))
                                       .deletingLastPathComponent()
                                       .path() == folder;
    });
    if (oldest == items.rend())
        return {};
    const qint64 size =
        qint64(KT_sizeOfItemAtURL(trash->baseURL().appendingPathComponent(oldest->toString())));
    return list->removeItem(*oldest) == NotFound ? std::nullopt : std::optional(size);
}
} // namespace

Url SafetyCopies::urlForFileNamed(const QString &name) {
    if (!UserDefaults::isTrashcanEnabled())
        return {};
    return KT_uniqueFileURLWithName(
        Paths::deletingPathExtension(name), u"wav"_s, KTNSFileManagerTrash::defaultManager()->baseURL());
}

void SafetyCopies::add(const Url &url) {
    KTNSFileManagerTrash::defaultManager()->registerItemAtFileURL(url);
    // Some disks tell only later that they have more room.
    for (qint64 room = freeRoom(); room < EnoughRoom;) {
        const auto removed = removeOldestBesides(url.lastPathComponent());
        if (!removed)
            return;
        room += *removed;
    }
}

void SafetyCopies::addLeft(const QString &name) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url url = name.isEmpty() ? Url() : trash->baseURL().appendingPathComponent(name);
    if (url && KT_fileExistsAtURL(url) &&
        !trash->originalURLForItemAtURL(KTNSFileManagerTrash::localURLForFileName(name)))
        trash->registerItemAtFileURL(url);
}

bool SafetyCopies::hasSound(const QString &name) {
    const Url url = KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(name);
    return !name.isEmpty() && KT_fileExistsAtURL(url) && !isWithoutSound(url.path());
}

bool SafetyCopies::mayBeLeft() {
    return KTNSFileManagerTrash::defaultManager()->recentList()->count() > 0;
}

bool SafetyCopies::removeOldest() {
    return freeRoom() < LeastRoom && removeOldestBesides({});
}
