#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/MemoFolders.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {

bool isSameName(const QString &one, const QString &other) {
    return one == other ||
           one.normalized(QString::NormalizationForm_C) == other.normalized(QString::NormalizationForm_C);
}

} // namespace

KTNSProgress::Pointer RecordingList::startSynchronizing(const std::shared_ptr<DispatchQueue> &queue,
    const std::function<void(const KTNSProgress::Pointer &)> &work, KTNSProgress::Pointer *running) {
    auto progress = KTNSProgress::progress();
    progress->setName(localizedText(QStringLiteral("SynchronizingFiles")));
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
    const auto update = [this](const KTNSProgress::Pointer &) {
        if (!knowsItsRecordings())
            return;
        const bool hasCloud = m_useiCloud && prepareCloudFolder();
        QSet<const Recording *> present = updateAndAddRecordings(false);
        // Only then is it known who has gone, and who has just got another name.
        if (hasCloud)
            present.unite(updateAndAddRecordings(true));
        removeMissingAndSentRecordings(present);
    };
    return startSynchronizing(listOperationQueue(), update, &m_updateAndAddRecordingsProgress);
}

QSet<const Recording *> RecordingList::updateAndAddRecordings(bool inCloud) {
    QSet<const Recording *> present;
    const Url folder = inCloud ? Recording::ubiquitousReferenceURL() : Recording::localReferenceURL();
    Error error;
    const auto files = folder ? FileManager::defaultManager().filesInFolder(folder.path(), &error)
                              : std::optional<QList<FolderFile>>();
    if (!files) {
        Recording::iCloudLogger()->error("Could not list %@ (%@)",
            folder ? folder.path() : QStringLiteral("the cloud"), error.localizedDescription());
        return present;
    }
    QList<Url> found;
    for (const FolderFile &file : *files) {
        if (!isMemoFileName(file.name))
            continue;
        const auto recording = recordingForFileName(file.name);
        const bool isItsOwn = recording && isSameName(recording->fileName(), file.name);
        if (isItsOwn && recording->isCurrentURLUbiquitous() == inCloud) {
            present.insert(recording.get());
            updateRecording(recording, file, inCloud);
        } else if (!recording || isItsOwn) {
            found.append(folder.appendingPathComponent(file.name));
        }
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    takeInFiles(found);
    return present;
}

void RecordingList::updateRecording(
    const Recording::Pointer &recording, const FolderFile &file, bool isInCloud) {
    recording->hydrateFromCurrentURLIfNeededForFileModificationDate(file.modificationDate);
    // Not while somebody records into it or works on it.
    if (isInCloud || !m_useiCloud || recording->totalProgress() ||
        recording->containsSourceFileDescriptions() || !recording->fileLock()->takeIfFree() ||
        !isCloudFolderInReach())
        return;
    Recording::iCloudLogger()->info("Found unubiquitous memo: %@", file.name);
    recording->makeRecordingUbiquitous();
}

void RecordingList::takeInFiles(const QList<Url> &urls) {
    struct Found {
        Url url;
        QString uid;
    };
    QList<Found> files;
    for (const Url &url : urls) {
        files.append({url, RecordingFile::recordingFileWithURL(url)
                               ->loadMetadataAndReturnError()
                               .value(RecordingFileMetadataKeyUID)
                               .toString()});
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    std::stable_partition(files.begin(), files.end(), [](const Found &file) { return !file.uid.isEmpty(); });
    for (const Found &file : std::as_const(files)) {
        const auto recording = recordingForUid(file.uid);
        if (recordingForURL(file.url))
            continue;
        if (recording && recording->currentURL() && hasMemoFileGone(recording->currentURL())) {
            Recording::memosLogger()->info(
                "\"%@\" (%@) is now %@", recording->title(), recording->uid(), file.url.toString());
            recording->setFileName(file.url.lastPathComponent(),
                file.url.deletingLastPathComponent() == Recording::ubiquitousReferenceURL());
            // It may say more than the row, be it only how long its sound is.
            recording->hydrateFromCurrentURLIfNeededForFileModificationDate({});
            recording->commitSynchronously(false);
        } else {
            Recording::memosLogger()->debug("Found new memo: %@", file.url.toString());
            addRecordingFromURL(file.url);
        }
        KTApplicationUtils::throttleCPUIfNeeded();
    }
}

void RecordingList::removeMissingAndSentRecordings(const QSet<const Recording *> &present) {
    const double delay = UserDefaults::deleteRecordingAfterSendAfter();
    QList<Recording::Pointer> missing, sent;
    for (const auto &recording : m_index.recordings()) {
        const auto date = recording->date();
        if (!present.contains(recording.get()) && !recording->audioFileStillExists()) {
            Recording::memosLogger()->debug("File not found for memo \"%@\" (%@): %@", recording->title(),
                recording->uid(), recording->currentURL().toString());
            missing.append(recording);
        } else if (delay > 0 && recording->downloaded() && date && -date->secondsSinceNow() > delay &&
                   recording->currentURL()) {
            sent.append(recording);
        }
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    eraseWithoutFiles(missing);
    if (sent.isEmpty())
        return;
    Recording::memosLogger()->debug("Auto deleting sent memos %@", descriptionForRecordings(sent));
    eraseAndRemoveRecordings(sent);
}

void RecordingList::eraseWithoutFiles(const QList<Recording::Pointer> &recordings, bool keepsBookmarks) {
    for (const auto &recording : recordings) {
        const QString name = recording->fileName();
        recording->setFileName({}, false);
        {
            const std::lock_guard lock(recording->monitor());
            recording->m_row.sourceFileDescriptions.clear();
        }
        recording->identityDidChange();
        // Of formats that can't hold them; the next file of that name isn't this memo's.
        if (!keepsBookmarks)
            Recording::deleteAllBookmarksForFileNamed(name, true);
    }
    if (!recordings.isEmpty())
        eraseAndRemoveRecordings(recordings);
}
