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
} // namespace

Url SafetyCopies::urlForFileNamed(const QString &name) {
    if (!UserDefaults::isTrashcanEnabled())
        return {};
    return KT_uniqueFileURLWithName(
        Paths::deletingPathExtension(name), u"wav"_s, KTNSFileManagerTrash::defaultManager()->baseURL());
}

void SafetyCopies::add(const Url &url) {
    KTNSFileManagerTrash::defaultManager()->registerItemAtFileURL(url);
}

void SafetyCopies::addLeft(const QString &name) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url url = name.isEmpty() ? Url() : trash->baseURL().appendingPathComponent(name);
    if (url && KT_fileExistsAtURL(url) &&
        !trash->originalURLForItemAtURL(KTNSFileManagerTrash::localURLForFileName(name)))
        add(url);
}

bool SafetyCopies::hasSound(const QString &name) {
    const Url url = KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(name);
    return !name.isEmpty() && KT_fileExistsAtURL(url) && !isWithoutSound(url.path());
}

bool SafetyCopies::removeOldest() {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url folder = trash->baseURL();
    const qint64 room = FileManager::defaultManager()
                            .attributesOfFileSystem(folder.path())
                            .value(FileAttribute::systemFreeSize)
                            .toLongLong();
    if (room >= LeastRoom)
        return false;
    const auto list = trash->recentList();
    // The trash begins with what came last.
    const QVariantList items = list->sortedItems();
    const auto oldest = std::find_if(items.rbegin(), items.rend(), [&](const QVariant &item) {
        // What the user threw away came from elsewhere.
        return trash->originalURLForItemAtURL(trash->localURLForFileName(item.toString()))
                   .deletingLastPathComponent()
                   .path() == folder.path();
    });
    return oldest != items.rend() && list->removeItem(*oldest) != NotFound;
}
