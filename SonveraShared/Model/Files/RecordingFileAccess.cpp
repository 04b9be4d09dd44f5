/*
 * Gives access to a memo's file through file coordination, in two ways. Queued blocks run inside
 * the coordination and report through a progress, while the coordinate methods hand out an access
 * that lasts as long as the caller keeps it. Writers take the memo's file lock before they
 * coordinate and hold it until they are done; queued reads do without it. Write accesses that are
 * handed out are counted in m_askedWriteCoordinations, which hydration and dehydration look at
 * before they touch the memo.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

std::shared_ptr<FilePresenter> Recording::filePresenter() const {
    return recordingList();
}

namespace {

/// Runs the job now, or soon on the queue of file operations. Answers its progress, which ends with it.
KTNSProgress::Pointer start(
    const Url &url, bool isWriting, bool synchronously, const std::function<bool(Error *error)> &job) {
    const auto progress = KTNSProgress::progress();
    progress->setName(format(localizedText(u"SynchronizingFile"_s), url.lastPathComponent()));
    progress->setBackgroundTask(isWriting);
    // Captures by value, since it may run long after this function has returned. The error and the
    // full progress are set before progressFinished, so that whoever is told of the end finds them
    // there.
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
        MemoWork::fileOperationQueue()->async(run);
        return progress;
    }
    if (MainLoop::shared().isMainThread())
        systemLog("Coordinating from main thread is not recommended");
    run();
    return progress;
}

} // namespace

// Answers at once unless synchronously is set. The block's own result decides whether the progress
// gets full, and its coordinator is passed on for further coordination inside.
KTNSProgress::Pointer Recording::queueWriteBlock(
    const Accessor &block, const Url &forURL, unsigned options, bool synchronously) {
    // Holding the memo by a shared pointer keeps it alive until the queue gets to the job.
    const auto write = [self = sharedFrom(this), block, forURL, options](Error *error) {
        const MemoFileLock::Hold hold = self->m_fileLock->take(error);
        if (!hold)
            return false;
        // Decided when the job runs and not when it is queued, because the memo's file may have
        // another address by then.
        const Url url = forURL ? forURL : self->currentURL();
        MemoWork::iCloudLogger()->debug("Coordinate writing for %@", url.toString());
        FileCoordinator coordinator(self->filePresenter());
        bool isDone = false;
        const auto work = [&](const Url &place) { isDone = block(place, coordinator); };
        if (coordinator.write(url, options, work, error))
            return isDone;
        MemoWork::iCloudLogger()->error(
            "Coordinate writing for %@ failed: %@", url.toString(), error->localizedDescription());
        // What is to go, goes, whoever refuses.
        if (options & FileCoordinator::WritingForDeleting)
            work(url);
        // After a forced deletion this can be true with the error still set, and the progress then
        // shows both.
        return isDone;
    };
    return start(forURL ? forURL : currentURL(), true, synchronously, write);
}

KTNSProgress::Pointer Recording::queueReadBlock(
    const Accessor &block, const Url &forURL, bool synchronously) {
    const auto read = [self = sharedFrom(this), block, forURL](Error *error) {
        const Url url = forURL ? forURL : self->currentURL();
        MemoWork::iCloudLogger()->debug("Coordinate reading for %@", url.toString());
        FileCoordinator coordinator(self->filePresenter());
        // Stays false if the coordination fails before the block was run.
        bool isDone = false;
        if (!coordinator.read(
                url, 0, [&](const Url &place) { isDone = block(place, coordinator); }, error))
            MemoWork::iCloudLogger()->error(
                "Coordinate reading for %@ failed: %@", url.toString(), error->localizedDescription());
        return isDone;
    };
    return start(forURL ? forURL : currentURL(), false, synchronously, read);
}

// The shared part of both methods below, which take the file lock and follow a rename first.
// Without an address it answers no access and no error, so callers have to check the access
// itself.
std::shared_ptr<const FileAccess> Recording::coordinate(bool isWriting, Error *error) {
    if (MainLoop::shared().isMainThread())
        systemLog("Coordinating from main thread is not recommended");
    // Made before coordinating, which may have to wait for the file to arrive, and ended
    // afterwards in either case, or it would go on showing a download.
    const auto download = createAndSetDownloadProgressIfNeeded();
    const Url url = currentURL();
    FileCoordinator coordinator(filePresenter());
    std::shared_ptr<const FileAccess> access;
    Error problem;
    if (url)
        access = isWriting ? coordinator.beginWriting(url, 0, &problem)
                           : coordinator.beginReading(url, 0, &problem);
    if (download)
        download->setProgressFinishedWithError(problem);
    if (problem)
        fail(error, problem);
    return access;
}

// The file lock is held just while the reading begins and is free again on return. From then on
// the access alone protects the reading.
MemoFileAccess Recording::coordinateReadingURLError(Error *error) {
    MemoFileAccess access;
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    if (!hold)
        return access;
    // Has to come after the lock and before coordinate, which takes the current address.
    followRename();
    access.m_access = coordinate(false, error);
    return access;
}

// An access that is empty means that nothing may be written. With editing disabled this comes
// without an error.
MemoFileAccess Recording::coordinateWritingURLError(Error *error) {
    MemoFileAccess access;
    if (m_isEditionDisabled)
        return access;
    const MemoFileLock::Hold hold = m_fileLock->take(error);
    if (!hold)
        return access;
    followRename();
    Error problem;
    access.m_access = coordinate(true, &problem);
    if (problem)
        MemoWork::iCloudLogger()->errorWithError(problem);
    // Splits the failures: a memo in iCloud, or one without a file name, gets no access. A local
    // file with a name goes on to be written without coordination.
    if (!access.m_access && (fileName().isEmpty() || isCurrentURLUbiquitous())) {
        MemoWork::memosLogger()->error("Error coordinating %@, received nil url", fileName());
        if (!problem && isCurrentURLUbiquitous())
            problem = Error::cocoa(CocoaError::UbiquityServerNotAvailable);
        fail(error, problem);
        return access;
    }
    if (!access.m_access) {
        MemoWork::memosLogger()->error(
            "Error coordinating %@, received nil url. Using uncoordinated access.", fileName());
        access.m_uncoordinated = currentURL();
    }
    ++m_askedWriteCoordinations;
    // The hold has no object, just a deleter that runs when its last copy goes. The deleter has
    // captured the file lock's hold, so the lock stays taken as long as the access is kept, and
    // the count falls with it.
    access.m_hold = MemoFileLock::Hold(
        nullptr, [self = sharedFrom(this), hold](const void *) { --self->m_askedWriteCoordinations; });
    return access;
}
