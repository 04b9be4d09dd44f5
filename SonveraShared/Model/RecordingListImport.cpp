#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/Model/MemoFolders.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/TagList.h"

#include <QScopeGuard>

namespace {

/// Puts the file into the recordings folder, under a name that is free. Null on failure; the file then is
/// where it was.
Url moveIntoRecordingsFolder(const Url &url, const RecordingList::Pointer &list) {
    const ReservedFileName name = Recording::reserveUniqueFileName(
        url.pathExtension(), Paths::deletingPathExtension(url.lastPathComponent()));
    if (!name)
        return {};
    const Url destination = Recording::localReferenceURL().appendingPathComponent(*name);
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
        Recording::memosLogger()->error(
            "Could not take in %@ (%@)", url.toString(), error.localizedDescription());
    return hasMoved ? destination : Url();
}

} // namespace

Recording::Pointer RecordingList::addRecordingFromURL(const Url &givenURL) {
    const bool isInCloud = KT_isUbiquitous(givenURL);
    const QVariantMap attributes = KT_attributesOfItemAtURL(givenURL);
    if (attributes.value(FileAttribute::type) != FileAttribute::typeRegular || isInTrash(givenURL) ||
        (isInCloud && !m_useiCloud))
        return nullptr;
    const QString path = givenURL.path();
    {
        const std::lock_guard lock(monitor());
        if (m_importedPaths.contains(path))
            return nullptr;
        m_importedPaths.insert(path);
    }
    const auto imported = qScopeGuard([&] {
        const std::lock_guard lock(monitor());
        m_importedPaths.remove(path);
    });
    if (recordingForURL(givenURL))
        return nullptr;
    Url url = givenURL;
    const bool isInFolder =
        url.deletingLastPathComponent().path() ==
        (isInCloud ? Recording::ubiquitousReferenceURL() : Recording::localReferenceURL()).path();
    // Memos are known by the names of their files, wherever these lie.
    if (!isInFolder || recordingForFileName(url.lastPathComponent()))
        url = isInCloud ? Url() : moveIntoRecordingsFolder(url, sharedFrom(this));
    if (!url)
        return nullptr;

    const QString title = Paths::deletingPathExtension(givenURL.lastPathComponent()).replace(u'_', u':');
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    const auto recording =
        recordingCreatingRecordingWithTitle(title, isDate(date) ? date.value<Date>() : Date::now());
    if (!recording)
        return nullptr;
    recording->setFileName(url.lastPathComponent(), isInCloud);
    if (!addOrDeleteRecordingByCheckingContainsFileName(recording))
        return nullptr;
    const auto read = [self = sharedFrom(this), recording] { self->readImportedFile(recording); };
    if (MainLoop::shared().isMainThread() || !KT_isDownloadedAndCurrent(url))
        Recording::fileOperationQueue()->async(read);
    else
        read();
    return recording;
}

void RecordingList::readImportedFile(const Recording::Pointer &recording) {
    if (!recording->forceHydrateFromFile()) {
        Recording::memosLogger()->error("Could not hydrate from url %@", recording->currentURL().toString());
        recording->recalculateFileInfoData();
    }
    recording->commitSynchronously(true);
    if (m_useiCloud && !recording->isCurrentURLUbiquitous() && !recording->containsSourceFileDescriptions() &&
        isCloudFolderInReach())
        recording->makeRecordingUbiquitous();
    if (const QString tags = recording->tags(); !tags.isEmpty())
        MainLoop::shared().post([tags] { TagList::sharedList()->persistTagsInStringToAllTags(tags); });
    indexRecording(recording);
    Recording::memosLogger()->info("Added memo to list \"%@\" (%@)", recording->title(), recording->uid());
}

Recording::Pointer RecordingList::addRecordingFromLocalFileName(const QString &fileName) {
    return fileName.isEmpty()
               ? nullptr
               : addRecordingFromURL(Recording::localReferenceURL().appendingPathComponent(fileName));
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
    const QVariantList &descriptions, const RecordingMergeOptions &givenOptions, const QString &title) {
    const auto recording = recordingCreatingRecording();
    if (!recording)
        return nullptr;
    recording->setTitle(title);
    RecordingMergeOptions options = givenOptions;
    options.recordingOwnsFiles = options.useTrashcan = false;
    // First: a failure takes it out again.
    addRecording(recording);
    const auto progress = recording->mergeRecordingDescriptions(descriptions, options);
    if (progress)
        progress->addProgressListeningBlock(
            [self = sharedFrom(this), recording](
                const KTNSProgress::Pointer &) { self->indexRecording(recording); });
    return recording;
}
