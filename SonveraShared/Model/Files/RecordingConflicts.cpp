#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/RecordingList.h"

namespace {

/// What another device has saved at the same time.
struct Version {
    RecordingRow values;
    BookmarkList::Pointer bookmarks;
};

/// Nothing when it can't be read.
std::optional<Version> readVersion(const Url &url, const std::shared_ptr<FilePresenter> &presenter) {
    Version version;
    bool isRead = false;
    const auto read = [&](const Url &place) {
        const auto file = RecordingFile::recordingFileWithURL(place);
        Error problem;
        const QVariantMap metadata = file->loadMetadataAndReturnError(&problem);
        if (problem && problem.domain() != RecordingFileErrorDomain)
            return;
        QVariantMap values = metadata;
        values.insert(file->loadAudioPropertiesAndReturnError());
        takeValues(values, version.values);
        if (const auto editList = EditList::fromStored(metadata.value(Recording::sourceFileDescriptionsKey));
            editList && !editList->isEmpty())
            version.values.duration = editList->duration();
        Error error;
        version.bookmarks = file->loadBookmarksAndReturnError(&error);
        // Some formats have no room for them.
        if (!version.bookmarks && (!error || error.domain() == RecordingFileErrorDomain))
            version.bookmarks = make<BookmarkList>();
        isRead = values.contains(Recording::durationKey) && version.bookmarks;
    };
    FileCoordinator(presenter).read(url, 0, read);
    return isRead ? std::optional(version) : std::nullopt;
}

} // namespace

std::shared_ptr<DispatchQueue> Recording::presentedItemQueue() const {
    static const auto queue = DispatchQueue::concurrent(u"Memo conflicts"_s);
    return queue;
}

void Recording::relinquishToReader(const std::function<void(const Reacquirer &)> &ready) {
    m_isEditionDisabled = true;
    ready([self = sharedFrom(this)] { self->m_isEditionDisabled = false; });
}

void Recording::relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) {
    m_isEditionDisabled = true;
    ready([self = sharedFrom(this)] {
        self->m_isEditionDisabled = false;
        self->presentedItemDidChange();
    });
}

void Recording::savePresentedItemChanges(const std::function<void(const Error &)> &done) {
    done(commitSynchronously(true) ? Error()
                                   : Error::cocoa(CocoaError::FileWriteUnknown, currentURL().path()));
}

void Recording::presentedItemDidMove(const Url &url) {
    const Url cloud = MemoFolders::ubiquitousReferenceURL();
    // A folder that can't be reached says nothing of its files.
    if (!cloud)
        return;
    // Also when it has gone on from there: the next notice then finds the memo by this name.
    const QString folder = url.deletingLastPathComponent().path();
    if (folder == cloud.path() || folder == MemoFolders::localReferenceURL().path()) {
        takeNewFileName(url.lastPathComponent(), folder == cloud.path());
        return;
    }
    // Moved to a trash, out of the user's sight or away: the file stays where it is now.
    setFileName({}, false);
    if (const auto list = recordingList())
        list->eraseAndRemoveRecording(sharedFrom(this));
}

void Recording::presentedItemDidChange() {
    if (!isHydrated()) {
        hydrate();
    } else {
        if (!isCurrentURLUbiquitous())
            return;
        const QVariant date = KT_attributesOfItemAtURL(currentURL()).value(FileAttribute::modificationDate);
        const auto known = fileModificationDateWhenHydrated();
        // Also when an older one has taken its place.
        if (!isDate(date) || known == date.value<Date>())
            return;
        MemoWork::iCloudLogger()->info("Replacing local ubiquitous item %@", currentURL().toString());
        hydrateFromCurrentURLAndReturnError();
    }
    // Unsaved changes stay, such as of a memo that hadn't been downloaded. Of bookmarks, both sides' are
    // wanted, which a save brings together. And the text search reads the rows.
    if (isHydrated())
        commitSynchronously(false);
}

void Recording::presentedItemDidGainVersion(const Url &) {
    checkForConflictsNow();
}

void Recording::checkForConflicts() {
    presentedItemQueue()->async([self = sharedFrom(this)] {
        if (self->containsAudio())
            self->checkForConflictsNow();
    });
}

void Recording::checkForConflictsNow() {
    const std::lock_guard lock(m_conflictLock);
    const auto cloud = CloudContainer::shared();
    const Url current = currentURL();
    const QList<Url> versions = cloud && current ? cloud->unresolvedConflictVersions(current) : QList<Url>();
    if (versions.isEmpty())
        return;
    // A recording may last for hours, and only then the file can take what the others say.
    if (!m_fileLock->takeIfFree()) {
        m_fileLock->whenFree([self = sharedFrom(this)] { self->checkForConflicts(); });
        return;
    }
    MemoWork::iCloudLogger()->info("Resolving conflict for %@", current.toString());
    recalculateFileInfoData();
    QList<Version> sameSound;
    QList<std::pair<ReservedFileName, Url>> copies;
    Error error;
    const auto removeCopies = [&] {
        for (const auto &[reserved, url] : copies)
            FileManager::defaultManager().removeItem(url.path());
    };
    for (const Url &version : versions) {
        // Two edits may be equally long and still not the same.
        if (const auto theirs = readVersion(version, filePresenter());
            theirs && theirs->values.duration == duration() &&
            AudioFileConverter::audioContentsEqualAtURL(version, current)) {
            sameSound.append(*theirs);
            continue;
        }
        const ReservedFileName name = MemoFolders::reserveUniqueFileName(
            version.pathExtension(), Paths::deletingPathExtension(fileName()));
        const Url copy = MemoFolders::localReferenceURL().appendingPathComponent(*name);
        MemoWork::iCloudLogger()->debug(
            "Resolving conflict for %@ by copying version to %@", current.toString(), copy.toString());
        bool isCopied = false;
        const auto copyFile = [&](const Url &from, const Url &to) {
            isCopied = FileManager::defaultManager().copyItem(from.path(), to.path(), &error);
        };
        FileCoordinator(filePresenter())
            .readAndWrite(version, 0, copy, FileCoordinator::WritingForReplacing, copyFile, &error);
        if (isCopied) {
            copies.append({name, copy});
            continue;
        }
        // All versions stay, and the next look at them tries again.
        MemoWork::iCloudLogger()->error(
            "Could not copy a version of %@ (%@)", current.toString(), error.localizedDescription());
        removeCopies();
        return;
    }
    QStringList unmerged;
    for (const Version &version : std::as_const(sameSound))
        unmerged += updateInfo(version.values, *version.bookmarks);
    unmerged.removeDuplicates();
    // Until then, only the versions have their bookmarks.
    if (!sameSound.isEmpty() && !commitSynchronously(true)) {
        removeCopies();
        return;
    }
    // A copy that isn't taken in now is found in the recordings folder at the next start.
    if (const auto list = recordingList())
        for (const auto &[name, url] : copies)
            list->addRecordingFromURL(url);
    if (!unmerged.isEmpty())
        UserAlert{localizedText(u"MetadataFailedMergeMsgTitle"_s),
            ::format(localizedText(u"MetadataFailedMergeMsg"_s), title(), unmerged.join(u", "_s)), {}}
            .present();
    cloud->setConflictsResolved(current);
    MemoWork::iCloudLogger()->debug("Finished resolving conflict for %@", current.toString());
    FileCoordinator(filePresenter()).write(current, 0, [&](const Url &url) {
        cloud->removeOtherVersions(url, &error);
    });
}
