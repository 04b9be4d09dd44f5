#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/CutOffFiles.h"
#include "SonveraShared/Model/Files/LeftWords.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {

/// In bytes.
constexpr quint64 largeFile = 32 << 20;

/// A renamed file may say more than the row, be it only how long its sound is.
void readRenamedFile(Recording &recording) {
    recording.hydrateFromCurrentURLIfNeededForFileModificationDate({});
    recording.commitSynchronously(false);
}

/// Nothing tells when a disk is mounted. Looks from time to time, on the list's queue.
void awaitCloudFolder(const RecordingList::Pointer &list, void (*then)(RecordingList &)) {
    constexpr double secondsBetweenLooks = 20;
    static std::weak_ptr<RecordingList> waiting;
    if (waiting.lock() == list)
        return;
    waiting = list;
    const auto look = [weak = waiting, then] {
        const auto self = weak.lock();
        if (!self)
            return;
        waiting.reset();
        if (MemoFolders::isCloudFolderInReach())
            then(*self);
        else if (self->useiCloud())
            awaitCloudFolder(self, then);
    };
    MainLoop::shared()
        .after(secondsBetweenLooks, [look] { RecordingList::listOperationQueue()->async(look); })
        .release();
}

} // namespace

KTNSProgress::Pointer RecordingList::startSynchronizing(const std::shared_ptr<DispatchQueue> &queue,
    const std::function<void(const KTNSProgress::Pointer &)> &work, KTNSProgress::Pointer *running) {
    auto progress = KTNSProgress::progress();
    progress->setName(localizedText(u"SynchronizingFiles"_s));
    if (running) {
        const std::lock_guard lock(monitor());
        if (*running)
            return *running;
        *running = progress;
    }
    progress->setBackgroundTask(true);
    queue->async([self = sharedFrom(this), progress, work, running] {
        {
            const KTThrottledSpan throttled;
            work(progress);
        }
        if (running) {
            const std::lock_guard lock(self->monitor());
            *running = nullptr;
        }
        progress->setProgressFinishedWithError(progress->error());
    });
    return progress;
}

KTNSProgress::Pointer RecordingList::updateAndAddRecordingsForReferenceLocations() {
    const auto update = [this](const KTNSProgress::Pointer &progress) {
        if (!knowsItsRecordings())
            return progress->setError(Error::cocoa(CocoaError::FileReadUnknown));
        CoveredFiles::bringBack();
        const bool hasCloud = m_useiCloud && prepareCloudFolder();
        if (m_useiCloud && !hasCloud)
            awaitCloudFolder(sharedFrom(this), [](RecordingList &self) {
                // What is mounted now isn't the folder that was watched.
                if (self.m_isActive)
                    FileCoordinator::addPresenter(self.sharedFrom(&self));
                self.updateAndAddRecordingsForReferenceLocations();
                for (const auto &recording : self.m_index.recordings())
                    if (recording->isFileDirty() && recording->isCurrentURLUbiquitous())
                        recording->commitSynchronously(false);
            });
        // Who looks for lost memos is to hear of it.
        Error error =
            m_useiCloud && !hasCloud ? Error::cocoa(CocoaError::UbiquityServerNotAvailable) : Error();
        QSet<const Recording *> present = updateAndAddRecordings(false, &error);
        // Only then is it known who has gone, and who has just got another name.
        if (hasCloud)
            present.unite(updateAndAddRecordings(true, &error));
        if (error)
            progress->setError(error);
        // A file that still has to wait may be a renamed one.
        if (FileReading::waiting().isEmpty())
            removeMissingRecordings(present);
        removeSentRecordings();
        claimLocalFolderIfWhole();
    };
    return startSynchronizing(listOperationQueue(), update, &m_updateAndAddRecordingsProgress);
}

QSet<const Recording *> RecordingList::updateAndAddRecordings(bool inCloud, Error *error) {
    QSet<const Recording *> present;
    const Url folder = inCloud ? MemoFolders::ubiquitousReferenceURL() : MemoFolders::localReferenceURL();
    Error problem = folder ? Error() : Error::cocoa(CocoaError::UbiquityServerNotAvailable);
    const auto files = folder ? FileManager::defaultManager().filesInFolder(folder.path(), &problem)
                              : std::optional<QList<FolderFile>>();
    if (!files) {
        MemoWork::iCloudLogger()->error("Could not list %@ (%@)", folder ? folder.path() : u"the cloud"_s,
            problem.localizedDescription());
        fail(error, problem);
        return present;
    }
    QList<std::pair<Recording::Pointer, FolderFile>> known;
    QList<Url> unknown;
    for (const FolderFile &file : *files) {
        if (!isMemoFileName(file.name))
            continue;
        const auto recording = recordingForFileName(file.name);
        const bool isItsOwn = recording && isSameFileName(recording->fileName(), file.name);
        const Url url = folder.appendingPathComponent(file.name);
        if (FileReading::turnOf(url.path()) == FileReading::Turn::AfterOthers)
            continue;
        if (isItsOwn && recording->isCurrentURLUbiquitous() == inCloud)
            known.append({recording, file});
        else if (!recording || isItsOwn || wasRespelled(recording->currentURL(), url))
            unknown.append(url);
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    // First, since another file may have got the name of a renamed one. And what has changed tells which of
    // the new files are parts of it.
    const QList<MemoFile> found = followRenames(unknown);
    for (const auto &[recording, file] : std::as_const(known)) {
        if (!isSameFileName(recording->fileName(), file.name))
            continue;
        present.insert(recording.get());
        updateRecording(recording, file, inCloud);
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    importFiles(found);
    return present;
}

void RecordingList::updateRecording(
    const Recording::Pointer &recording, const FolderFile &file, bool isInCloud) {
    // A file may have got another one's name, and both be of the same time. Some folders that are reached
    // through a network number their files anew each time.
    const bool isOther = !isInCloud && recording->fileNumber() != 0 && recording->fileNumber() != file.number;
    recording->hydrateFromCurrentURLIfNeededForFileModificationDate(
        isOther ? std::nullopt : std::optional(file.modificationDate),
        [recording](bool isRead, const Error &) {
            // The text search reads the rows.
            if (isRead)
                recording->commitSynchronously(false);
        });
    // What a former run couldn't save, before others change the file.
    if (recording->areBookmarksDirty())
        recording->commitSynchronously(false);
    // Not while somebody records into it or works on it.
    if (isInCloud || !m_useiCloud || recording->totalProgress() ||
        recording->containsSourceFileDescriptions() || !recording->fileLock()->takeIfFree() ||
        !MemoFolders::isCloudFolderInReach())
        return;
    MemoWork::iCloudLogger()->info("Found unubiquitous memo: %@", file.name);
    recording->makeRecordingUbiquitous();
}

void RecordingList::takeInFiles(const QList<Url> &urls) {
    importFiles(followRenames(urls));
}

QList<Recording::Pointer> RecordingList::recordingsForFile(const MemoFile &file) const {
    if (file.uid.isEmpty())
        return m_index.recordingsForFingerprint(file.fingerprint);
    const auto recording = recordingForUid(file.uid);
    return recording ? QList{recording} : QList<Recording::Pointer>();
}

QList<MemoFile> RecordingList::followRenames(QList<Url> urls) {
    QList<MemoFile> unknown;
    for (qsizetype index = 0; index < urls.size(); ++index) {
        const MemoFile file(urls[index]);
        auto candidates = recordingsForFile(file);
        // Of several equal files, each is its own memo's.
        std::stable_partition(candidates.begin(), candidates.end(),
            [&](const auto &recording) { return recording->fileNumber() == file.number; });
        const auto owner = std::find_if(candidates.begin(), candidates.end(),
            [&](const auto &recording) { return recording->wasOwnFile(file); });
        const auto known = recordingForURL(file.url);
        const bool isRespelled = known && wasRespelled(known->currentURL(), file.url);
        if ((known && !isRespelled) || owner == candidates.end()) {
            unknown.append(file);
            continue;
        }
        const auto &recording = *owner;
        const Url former = recording->currentURL();
        if (!recording->takeNewFileName(file.url.lastPathComponent(),
                file.url.deletingLastPathComponent() == MemoFolders::ubiquitousReferenceURL()))
            continue;
        MemoWork::memosLogger()->info(
            "\"%@\" (%@) is now %@", recording->title(), recording->uid(), file.url.toString());
        // Whatever has its former name belongs to nobody yet.
        if (!isRespelled && KT_fileExistsAtURL(former))
            urls.append(former);
        readRenamedFile(*recording);
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    return unknown;
}

void RecordingList::importFiles(QList<MemoFile> files) {
    // Memos tell which of the others are parts of them.
    std::stable_partition(files.begin(), files.end(),
        [](const MemoFile &file) { return !file.uid.isEmpty() || MemoExtras::isLostFile(file); });
    for (const MemoFile &file : std::as_const(files)) {
        if (recordingForURL(file.url) || CutOffFiles::contains(file.url.lastPathComponent()))
            continue;
        MemoWork::memosLogger()->debug("Found new memo: %@", file.url.toString());
        // Whether a damaged one still holds sound can take long to find out.
        if (file.uid.isEmpty() && KT_sizeOfItemAtURL(file.url) > largeFile)
            MemoWork::fileOperationQueue()->async(
                [self = sharedFrom(this), url = file.url] { self->addRecordingFromURL(url); });
        else
            addRecordingFromURL(file.url);
        KTApplicationUtils::throttleCPUIfNeeded();
    }
}

void RecordingList::removeMissingRecordings(const QSet<const Recording *> &present) {
    QList<Recording::Pointer> missing;
    for (const auto &recording : m_index.recordings()) {
        // What has become of a take's file is found out, and told, elsewhere.
        if (!present.contains(recording.get()) && !recording->audioFileStillExists() &&
            !CutOffFiles::contains(recording->fileName())) {
            MemoWork::memosLogger()->debug("File not found for memo \"%@\" (%@): %@", recording->title(),
                recording->uid(), recording->currentURL().toString());
            missing.append(recording);
        }
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    if (!missing.isEmpty()) {
        // A file that was renamed just while its folder was listed is in no list.
        updateAndAddRecordings(false);
        if (m_useiCloud && MemoFolders::isCloudFolderInReach())
            updateAndAddRecordings(true);
        missing.removeIf([](const auto &recording) { return recording->audioFileStillExists(); });
    }
    eraseWithoutFiles(missing);
}

void RecordingList::removeSentRecordings() {
    const double delay = UserDefaults::deleteRecordingAfterSendAfter();
    if (delay <= 0)
        return;
    // A clock that is far ahead at one start must cost no memo.
    const Date now = KTNSFileManagerTrash::defaultManager()->recentList()->dateForExpiration();
    // It may have gone to one server, while another one is off.
    const auto isBusy = [awaited = PendingSends::awaitedMemos()](const Recording::Pointer &recording) {
        const auto reminder = recording->reminderDate();
        return recording->isOpen() || recording->totalProgress() || recording->uploadProgress() ||
               (reminder && reminder->secondsSinceNow() > 0) || recording->isReminderActive() ||
               awaited.contains(recording->uid());
    };
    QList<Recording::Pointer> sent;
    for (const auto &recording : m_index.recordings()) {
        const auto date = recording->date();
        if (recording->downloaded() && date && now.secondsSince(*date) > delay && !isBusy(recording) &&
            recording->isAsSent())
            sent.append(recording);
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    if (sent.isEmpty())
        return;
    // There, nobody opens one meanwhile.
    MainLoop::shared().post([weak = std::weak_ptr(sharedFrom(this)), sent, isBusy]() mutable {
        const auto self = weak.lock();
        sent.removeIf([&](const auto &recording) { return recording->isDeleted() || isBusy(recording); });
        if (!self || sent.isEmpty())
            return;
        MemoWork::memosLogger()->debug("Auto deleting sent memos %@", descriptionForRecordings(sent));
        self->eraseAndRemoveRecordings(sent);
    });
}

void RecordingList::claimLocalFolderIfWhole() {
    if (MemoFolders::isLocalFolderClaimed())
        return;
    const auto recordings = m_index.recordings();
    if (std::none_of(recordings.begin(), recordings.end(), [](const auto &recording) {
            return !recording->fileName().isEmpty() && !recording->isCurrentURLUbiquitous() &&
                   !KT_fileExistsAtURL(recording->currentURL());
        }))
        MemoFolders::claimLocalFolder();
    else if (!MemoFolders::isLocalFolderInReach() && !m_hasToldOfMissingFolder.exchange(true))
        UserAlert{localizedText(u"NoMemoFolderTitle"_s), localizedText(u"NoMemoFolderMessage"_s), {}}
            .present();
}

void RecordingList::eraseWithoutFiles(const QList<Recording::Pointer> &recordings, bool keepsBookmarks) {
    QList<Recording::Pointer> erased;
    for (const auto &recording : recordings) {
        const QString name = recording->fileName();
        // With its file's name, it's known again when that comes back; else the next scan tries once more.
        if ((!keepsBookmarks && !recording->keepExtrasOfLostFile()) || !recording->removeRow())
            continue;
        erased.append(recording);
        if (const auto words = recording->m_transcript.state().unsaved;
            !keepsBookmarks && words && (recording->transcriptionType() & Recording::EditedTranscription))
            keepWordsOfDeletedMemo(recording->title(), *words);
        recording->setFileName({}, false);
        {
            const std::lock_guard lock(recording->m_valuesLock);
            recording->m_row.editList = {};
        }
        recording->identityDidChange();
        // Of formats that can't hold them; the next file of that name isn't this memo's.
        if (!keepsBookmarks)
            MemoExtras::deleteAllBookmarksForFileNamed(name, true);
    }
    if (!erased.isEmpty())
        eraseAndRemoveRecordings(erased);
}
