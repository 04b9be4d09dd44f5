/*
 * Finds the two folders of memo files, reserves names that are free in both, and tells whether a
 * folder is still the one that was claimed. The cloud's place comes from its container, and the
 * last answer is kept under a mutex for the main thread until the signed-in identity changes. A
 * Marker compares a random name in a hidden file of the folder with a copy beside the database.
 * claim() writes what is missing of the two, and the checks of reach only read them.
 */
#include "SonveraShared/Model/Files/MemoFolders.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/PortableName.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemPath.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"

#include <QUuid>

#include <algorithm>

namespace {

std::atomic<bool> useCloud = false;

/// The cloud's folder, for the main thread, which may not wait for each answer.
struct KnownFolder {
    std::mutex mutex;
    Url url;
    // A null url with this set means that there is no cloud, which is an answer as well.
    bool isKnown = false;
};

KnownFolder &knownFolder() {
    static auto &folder = *new KnownFolder;
    static const Observation identity = NotificationCenter::defaultCenter().addObserver(
        NSUbiquityIdentityDidChangeNotification, [](const Notification &) {
            {
                const std::lock_guard lock(folder.mutex);
                folder.isKnown = false;
            }
            // Asks on a thread of the pool, to spare the main thread the wait; a call there that
            // comes sooner still asks by itself.
            DispatchQueue::global()->async([] { MemoFolders::ubiquitousReferenceURL(); });
        });
    return folder;
}

/// Empty for a file that isn't there, and nothing for one that can't be read now.
std::optional<QByteArray> contentsOf(const QString &path) {
    Error error;
    const QByteArray contents = FileManager::defaultManager().contentsOfFile(path, &error);
    return error && !error.isNoSuchFile() ? std::nullopt : std::optional(contents);
}

/// A hidden file names the folder, and a copy of it beside the database tells which one is known: the place
/// where a disk is mounted may have been a folder of memos itself.
class Marker {
public:
    Marker(const Url &folder, const QString &copyName)
        : m_folder(folder)
        , m_copy(GroupContainerManager::databaseURL()
                     .deletingLastPathComponent()
                     .appendingPathComponent(copyName)
                     .path()) {}
    bool isThere() const { return m_folder && ::isThere(systemPath(path())); }
    /// Also while that can't be found out.
    bool hasKnownName() const { return contentsOf(m_copy) != QByteArray(); }
    bool isKnown() const {
        const auto name = contentsOf(m_copy);
        return m_folder && name && !name->isEmpty() && contentsOf(path()) == name;
    }
    bool claim() const {
        auto &files = FileManager::defaultManager();
        auto name = contentsOf(path());
        // A folder that another device has named keeps its name, so that both know it by the same
        // one. Only a missing or empty file gets a new name, and one that can't be read now makes
        // the claim fail.
        if (name && name->isEmpty()) {
            name = QUuid::createUuid().toByteArray(QUuid::WithoutBraces);
            if (!files.createFolder(m_folder.path(), true) || !files.writeFile(*name, path()))
                return false;
        }
        // Written last, so the copy doesn't name a folder that couldn't be marked. It replaces a
        // name known before: a claim at another folder makes that one the known one.
        return name && files.createFolder(Paths::deletingLastPathComponent(m_copy), true) &&
               files.writeFile(*name, m_copy);
    }

private:
    QString path() const { return m_folder.appendingPathComponent(u".Sonvera"_s).path(); }

    /// Null while nobody is signed in.
    Url m_folder;
    QString m_copy;
};

Marker cloudMarker() {
    return Marker(MemoFolders::ubiquitousReferenceURL(), u"CloudFolder"_s);
}

Marker localMarker() {
    return Marker(MemoFolders::localReferenceURL(), u"MemoFolder"_s);
}

} // namespace

namespace MemoFolders {

QString documentsReferencePath() {
    return Containers::documents();
}

Url localReferenceURL() {
    return Url::fromFilePath(documentsReferencePath(), true);
}

Url ubiquitousReferenceURL() {
    KnownFolder &known = knownFolder();
    if (MainLoop::shared().isMainThread()) {
        const std::lock_guard lock(known.mutex);
        if (known.isKnown)
            return known.url;
    }
    // Other threads ask each time: a folder that can't be reached any more isn't an empty one.
    const auto container = CloudContainer::shared();
    // Asked without the mutex, since the answer may take long and the main thread would wait at
    // the lock meanwhile.
    const Url url = container ? container->documentsURL() : Url();
    const std::lock_guard lock(known.mutex);
    known.isKnown = true;
    if (std::exchange(known.url, url) != url)
        MemoWork::iCloudLogger()->error("The cloud's folder is now %@", url.toString());
    return url;
}

Url placeOfFileNamed(const QString &fileName, bool isUbiquitous) {
    const Url cloud = isUbiquitous ? ubiquitousReferenceURL() : Url();
    return (cloud ? cloud : localReferenceURL()).appendingPathComponent(fileName);
}

QString absoluteFilePathFor(const QString &fileName) {
    return fileName.isNull() ? QString() : documentsReferencePath() + u'/' + fileName;
}

bool useiCloud() {
    return useCloud;
}

void setUseiCloud(bool useiCloud) {
    useCloud = useiCloud;
}

ReservedFileName reserveUniqueFileName(
    const QString &givenExtension, const QString &baseName, const QString &ownName) {
    const QString extension = givenExtension.isEmpty() ? u"wav"_s : givenExtension;
    const QList<Url> folders{localReferenceURL(), ubiquitousReferenceURL()};
    // Some disks don't tell cases apart.
    const auto leadsToOwnFile = [&](const QString &name) {
        return std::any_of(folders.begin(), folders.end(), [&](const Url &folder) {
            return folder &&
                   wasRespelled(folder.appendingPathComponent(name), folder.appendingPathComponent(ownName));
        });
    };
    ReservedFileName reserved;
    const auto isFree = [&](const QString &name) {
        // A name may be asked about twice.
        reserved = nullptr;
        // An own name ends the search with nothing reserved. With "Idea.wav" as ownName, the
        // candidate "Idea.wav" is accepted here and `reserved` stays null, which tells the caller
        // to keep its name.
        const bool isOwn = !ownName.isEmpty() && (isSameFileName(name, ownName) || leadsToOwnFile(name));
        // First reserved, then looked for: whoever had the name before has made the file by then.
        reserved = isOwn ? nullptr : reserveFileName(name);
        if (isOwn)
            return true;
        // A reservation alone isn't enough: a memo with that name or a file in either folder still
        // rules it out, and dropping the reservation leaves the name to others.
        if (reserved &&
            (isFileNameOfMemo(name) || std::any_of(folders.begin(), folders.end(), [&](const Url &folder) {
                return folder && isThere(systemPath(folder.appendingPathComponent(name).path()));
            })))
            reserved = nullptr;
        return bool(reserved);
    };
    QString base = portableFileName(baseName);
    // Hidden files aren't memos.
    if (base.startsWith(u'.'))
        base.replace(0, 1, u'_');
    // The returned name isn't needed, as `reserved` holds the outcome for the last name that
    // isFree was asked about. Without a base, the present time stands in, in fourteen digits.
    KT_uniqueFileNameWithName(
        base.isEmpty() ? Date::now().toDateTime().toString(u"yyyyMMddHHmmss"_s) : base, extension, isFree);
    return reserved;
}

QString uniqueFileNameWithExtension(const QString &extension, const QString &baseName) {
    const ReservedFileName name = reserveUniqueFileName(extension, baseName);
    return name ? *name : QString();
}

bool isCloudFolderInReach() {
    const Marker marker = cloudMarker();
    // Once a name is known, only the folder with that name will do. Before that, a hidden file is
    // enough, such as one that another device has made; an empty mount point has none and gives
    // false.
    return marker.isKnown() || (!marker.hasKnownName() && marker.isThere());
}

bool claimCloudFolder() {
    return ubiquitousReferenceURL() && (cloudMarker().isKnown() || cloudMarker().claim());
}

bool isLocalFolderInReach() {
    const Marker marker = localMarker();
    // Unlike the cloud's, a folder that was never claimed counts even without a hidden file. If
    // the copy can't be read, hasKnownName() is true and isKnown() false, so the answer is false.
    return marker.isKnown() || !marker.hasKnownName();
}

bool isLocalFolderClaimed() {
    return localMarker().isKnown();
}

bool claimLocalFolder() {
    return localMarker().claim();
}

} // namespace MemoFolders
