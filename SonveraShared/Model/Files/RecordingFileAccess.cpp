#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Model/RecordingList.h"

const std::shared_ptr<DispatchQueue> &Recording::fileOperationQueue() {
    static const auto queue = DispatchQueue::concurrent(QStringLiteral("Memo files"));
    return queue;
}

const std::shared_ptr<KTNSLogger> &Recording::iCloudLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("iCloud"));
    return logger;
}

const std::shared_ptr<KTNSLogger> &Recording::memosLogger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(QStringLiteral("Memos"));
    return logger;
}

std::shared_ptr<FilePresenter> Recording::filePresenter() const {
    return recordingList();
}

namespace {

/// Runs the job now, or soon on the queue of file operations. Answers its progress, which ends with it.
KTNSProgress::Pointer start(
    const Url &url, bool isWriting, bool synchronously, const std::function<bool(Error *error)> &job) {
    const auto progress = KTNSProgress::progress();
    progress->setName(format(localizedText(QStringLiteral("SynchronizingFile")), url.lastPathComponent()));
    progress->setBackgroundTask(isWriting);
    const auto run = [=] {
        Error error;
        const bool isDone = job(&error);
        if (error)
            progress->setError(error);
        if (isDone)
            progress->setCurrentProgress(progress->maxProgress());
        progress->progressFinished();
    };
    if (!synchronously) {
        Recording::fileOperationQueue()->async(run);
        return progress;
    }
    if (MainLoop::shared().isMainThread())
        systemLog("Coordinating from main thread is not recommended");
    run();
    return progress;
}

} // namespace

KTNSProgress::Pointer Recording::queueWriteBlock(
    const Accessor &block, const Url &forURL, unsigned options, bool synchronously) {
    const auto write = [self = sharedFrom(this), block, forURL, options](Error *error) {
        const MemoFileLock::Hold hold = self->m_fileLock->take(error);
        if (!hold)
            return false;
        const Url url = forURL ? forURL : self->currentURL();
        iCloudLogger()->debug("Coordinate writing for %@", url.toString());
        FileCoordinator coordinator(self->filePresenter());
        bool isDone = false;
        const auto work = [&](const Url &place) { isDone = block(place, coordinator); };
        if (coordinator.write(url, options, work, error))
            return isDone;
        iCloudLogger()->error(
            "Coordinate writing for %@ failed: %@", url.toString(), error->localizedDescription());
        // What is to go, goes, whoever refuses.
        if (options & FileCoordinator::WritingForDeleting)
            work(url);
        return isDone;
    };
    return start(forURL ? forURL : currentURL(), true, synchronously, write);
}

KTNSProgress::Pointer Recording::queueReadBlock(
    const Accessor &block, const Url &forURL, bool synchronously) {
    const auto read = [self = sharedFrom(this), block, forURL](Error *error) {
        const Url url = forURL ? forURL : self->currentURL();
        iCloudLogger()->debug("Coordinate reading for %@", url.toString());
        FileCoordinator coordinator(self->filePresenter());
        bool isDone = false;
        if (!coordinator.read(
                url, 0, [&](const Url &place) { isDone = block(place, coordinator); }, error))
            iCloudLogger()->error(
                "Coordinate reading for %@ failed: %@", url.toString(), error->localizedDescription());
        return isDone;
    };
    return start(forURL ? forURL : currentURL(), false, synchronously, read);
}

Url Recording::coordinate(KTNSURL::CoordinationType type, Error *error) {
    const auto download = createAndSetDownloadProgressIfNeeded();
    // The block is kept as long as the URL, and comes once more when that goes.
    const auto problem = std::make_shared<Error>();
    const Url url = KTNSURL::coordinateURLForURL(
        currentURL(), type, filePresenter(), {}, [problem](const Error &reason) { *problem = reason; });
    if (download)
        download->setProgressFinishedWithError(url ? Error() : *problem);
    if (!url && *problem)
        fail(error, *problem);
    return url;
}

Url Recording::coordinateReadingURLError(Error *error) {
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    if (!hold)
        return {};
    followRename();
    return coordinate(KTNSURL::Reading, error);
}

Url Recording::coordinateWritingURLError(Error *error) {
    if (m_isEditionDisabled)
        return {};
    MemoFileLock::Hold hold = m_fileLock->take(error);
    if (!hold)
        return {};
    followRename();
    Error problem;
    const Url url = coordinate(KTNSURL::ReadingWriting, &problem);
    if (url) {
        ++m_askedWriteCoordinations;
        KTNSURL::of(url)->addCoordinationEndedBlock([self = sharedFrom(this), hold = std::move(hold)](
                                                        const Url &) { --self->m_askedWriteCoordinations; });
        return url;
    }
    if (problem)
        iCloudLogger()->errorWithError(problem);
    if (fileName().isEmpty()) {
        fail(error, problem);
        return {};
    }
    if (isCurrentURLUbiquitous()) {
        memosLogger()->error("Error coordinating %@, received nil url", fileName());
        fail(error, problem ? problem : Error::cocoa(CocoaError::UbiquityServerNotAvailable));
        return {};
    }
    memosLogger()->error("Error coordinating %@, received nil url. Using uncoordinated access.", fileName());
    return currentURL();
}
