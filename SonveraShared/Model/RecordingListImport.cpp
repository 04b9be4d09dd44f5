#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/TagList.h"

#include <QScopeGuard>

namespace {

/// A failed one leaves the file where it was.
bool moveFile(const Url &url, const Url &destination, const RecordingList::Pointer &list) {
    FileCoordinator coordinator(list);
    bool hasMoved = false;
    Error error;
    const auto move = [&](const Url &from, const Url &to) {
        hasMoved = FileManager::defaultManager().moveItem(from.path(), to.path(), &error);
        if (hasMoved)
            coordinator.itemMoved(from, to);
    };
    coordinator.writeBoth(url, FileCoordinator::WritingForMoving, destination,
        FileCoordinator::WritingForReplacing, move, &error);
    if (!hasMoved)
        MemoWork::memosLogger()->error(
            "Could not take in %@ (%@)", url.toString(), error.localizedDescription());
    return hasMoved;
}

ReservedFileName reserveNameFor(const QString &name) {
    return MemoFolders::reserveUniqueFileName(Paths::pathExtension(name), Paths::deletingPathExtension(name));
}

} // namespace

bool RecordingList::isBeingDeleted(const Url &url) const {
    QSet<Recording::Pointer> deleted;
    {
        const std::lock_guard lock(monitor());
        deleted = m_deletedRecordings;
    }
    return std::any_of(
        deleted.begin(), deleted.end(), [&](const auto &recording) { return recording->containsURL(url); });
}

Recording::Pointer RecordingList::addRecordingFromURL(
    const Url &givenURL, const Url &trashed, const QString &otherName) {
    const QString givenName = otherName.isNull() ? givenURL.lastPathComponent() : otherName;
    const bool isInCloud = KT_isUbiquitous(givenURL);
    const QVariantMap attributes = KT_attributesOfItemAtURL(givenURL);
    if (attributes.value(FileAttribute::type) != FileAttribute::typeRegular || isInTrash(givenURL) ||
        (isInCloud && !m_useiCloud))
        return nullptr;
    // Nobody else takes in the file meanwhile, neither here nor where it goes.
    QStringList paths;
    const auto claim = [&](const Url &place) {
        const std::lock_guard lock(monitor());
        if (m_importedPaths.contains(place.path()))
            return false;
        m_importedPaths.insert(place.path());
        paths.append(place.path());
        return true;
    };
    const auto imported = qScopeGuard([&] {
        const std::lock_guard lock(monitor());
        for (const QString &path : std::as_const(paths))
            m_importedPaths.remove(path);
    });
    if (!claim(givenURL))
        return nullptr;
    const auto extras = trashed ? MemoExtras::extrasInTrash(trashed) : std::optional(QVariantMap());
    // Without them, it had better stay in the trash.
    if (!extras)
        return nullptr;
    // The file may have gone with its memo since it was found.
    if (recordingForURL(givenURL) || isBeingDeleted(givenURL) || !KT_fileExistsAtURL(givenURL))
        return nullptr;
    Url url = givenURL;
    const bool isInFolder =
        url.deletingLastPathComponent().path() ==
        (isInCloud ? MemoFolders::ubiquitousReferenceURL() : MemoFolders::localReferenceURL()).path();
    // Memos are known by the names of their files, wherever these lie.
    if (!isInFolder || recordingForFileName(url.lastPathComponent())) {
        const ReservedFileName name = isInCloud ? nullptr : reserveNameFor(givenName);
        if (!name)
            return nullptr;
        url = MemoFolders::localReferenceURL().appendingPathComponent(*name);
        if (!claim(url) || !moveFile(givenURL, url, sharedFrom(this)))
            return nullptr;
    }

    const QString title = titleForFileName(givenName);
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    const auto recording =
        recordingCreatingRecordingWithTitle(title, isDate(date) ? date.value<Date>() : Date::now());
    if (!recording)
        return nullptr;
    recording->setFileName(url.lastPathComponent(), isInCloud);
    // From here on, the user may change it.
    recording->letFileWin();
    if (trashed) {
        recording->takeExtrasFromTrash(*extras);
        bringBackSegments(recording, trashed);
        // The user is waiting for it in the list, where it shouldn't seem to be empty.
        if (!MainLoop::shared().isMainThread())
            recording->recalculateFileInfoData();
    } else {
        recording->takeExtrasOfLostFile(givenName);
    }
    if (!addOrDeleteRecordingByCheckingContainsFileName(recording))
        return nullptr;
    const auto read = [self = sharedFrom(this), recording] { self->readImportedFile(recording); };
    if (MainLoop::shared().isMainThread() || !KT_isDownloadedAndCurrent(url))
        MemoWork::fileOperationQueue()->async(read);
    else
        read();
    return recording;
}

void RecordingList::bringBackSegments(const Recording::Pointer &recording, const Url &trashed) {
    EditList editList = MemoExtras::editListOfTrashed(trashed);
    if (editList.isEmpty())
        return;
    const Url origin = KTNSFileManagerTrash::defaultManager()->originalURLForItemAtURL(
        KTNSFileManagerTrash::localURLForFileName(trashed.lastPathComponent()));
    const QHash<QString, Url> items = TrashedFiles().partsOf(trashed, editList);
    QHash<QString, Url> places{{origin.path(), recording->currentURL()}};
    QList<std::pair<Url, ReservedFileName>> segments;
    for (qsizetype index = 0; index < editList.size(); ++index) {
        SoundPart part = editList[index];
        const Url former = part.file;
        // One file may have several parts.
        if (const Url item = items.value(former.path()); item && !places.contains(former.path()))
            if (const ReservedFileName name = reserveNameFor(former.lastPathComponent())) {
                segments.append({item, name});
                places.insert(former.path(), MemoFolders::localReferenceURL().appendingPathComponent(*name));
            }
        part.file = places.value(former.path(), former);
        editList.setPart(index, part);
    }
    // First, so that no scan takes them for memos.
    recording->setSourceFileDescriptions(editList);
    for (const auto &[item, name] : std::as_const(segments))
        moveFile(item, MemoFolders::localReferenceURL().appendingPathComponent(*name), sharedFrom(this));
}

void RecordingList::readImportedFile(const Recording::Pointer &recording) {
    if (!recording->hydrateFromCurrentURLAndReturnError()) {
        MemoWork::memosLogger()->error("Could not hydrate from url %@", recording->currentURL().toString());
        recording->recalculateFileInfoData();
        {
            // The file was there: when it goes, it must not pass for one that is about to be made.
            const std::lock_guard lock(recording->m_valuesLock);
            recording->m_reservedNames.removeIf(
                [&](const ReservedFileName &name) { return *name == recording->m_row.fileName; });
        }
        if (!recording->audioFileStillExists())
            eraseUnlessFileReturns(recording);
    }
    recording->commitSynchronously(true);
    if (m_useiCloud && !recording->isCurrentURLUbiquitous() && !recording->containsSourceFileDescriptions() &&
        MemoFolders::isCloudFolderInReach())
        recording->makeRecordingUbiquitous();
    if (const QString tags = recording->tags(); !tags.isEmpty())
        MainLoop::shared().post([tags] { TagList::sharedList()->persistTagsInStringToAllTags(tags); });
    MemoWork::memosLogger()->info("Added memo to list \"%@\" (%@)", recording->title(), recording->uid());
}

Recording::Pointer RecordingList::addRecordingFromLocalFileName(const QString &fileName) {
    return fileName.isEmpty()
               ? nullptr
               : addRecordingFromURL(MemoFolders::localReferenceURL().appendingPathComponent(fileName));
}

bool RecordingList::addOrDeleteRecordingByCheckingContainsFileName(const Recording::Pointer &recording) {
    const QString name = recording->fileName();
    const auto owner = recordingForFileName(name);
    if (!owner || owner == recording || owner->fileName() != name) {
        addRecording(recording);
        return true;
    }
    recording->setFileName({}, false);
    recording->deleteFromDatabase();
    return false;
}

Recording::Pointer RecordingList::addRecordingMergingRecordingDescriptions(
    const QList<MemoRange> &ranges, const RecordingMergeOptions &givenOptions, const QString &title) {
    const auto recording = recordingCreatingRecording();
    if (!recording)
        return nullptr;
    recording->setTitle(title);
    RecordingMergeOptions options = givenOptions;
    options.recordingOwnsFiles = options.useTrashcan = false;
    // First: a failure takes it out again.
    addRecording(recording);
    recording->mergeRecordingDescriptions(ranges, options);
    return recording;
}
