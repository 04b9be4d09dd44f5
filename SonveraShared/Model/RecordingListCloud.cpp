/*
 * Keeps the list in step with what happens in the recordings folders, and moves memos between the
 * local folder and the cloud's. Reports about single files arrive through the presenter methods.
 * Most go on to followItem, which picks the local or the cloud's way, and there the file is read,
 * taken in, or its memo deleted after a delay. Runs over many memos go through startSynchronizing
 * and tell their outcome by the progress. Scans and deletions that follow from missing files use
 * the list's operation queue, while moving has the file operation queue.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"

#include <algorithm>

// A folder that isn't in reach by itself is accepted on the evidence of the memos: either none is
// known to lie in the cloud, or at least one that does still has its file. With three known cloud
// memos, one file found is enough. With none found the folder counts as unreachable, since a scan
// of it would take all three for deleted.
bool RecordingList::prepareCloudFolder() {
    if (MemoFolders::isCloudFolderInReach())
        return MemoFolders::claimCloudFolder();
    QList<Recording::Pointer> known = m_index.recordings();
    known.removeIf([](const auto &recording) { return !recording->isCurrentURLUbiquitous(); });
    const bool isIt = known.isEmpty() || std::any_of(known.begin(), known.end(), [](const auto &recording) {
        return recording->currentURL() && KT_fileExistsAtURL(recording->currentURL());
    });
    if (isIt && MemoFolders::claimCloudFolder())
        return true;
    MemoWork::iCloudLogger()->error("iCloud not reachable");
    return false;
}

KTNSProgress::Pointer RecordingList::updateAndAddUbiquitousRecordings() {
    const auto update = [this](const KTNSProgress::Pointer &progress) {
        // Looked at when the run gets its turn, so switching the cloud off while it waits ends it
        // without an error.
        if (!m_useiCloud)
            return;
        // Has to come before prepareCloudFolder(), which judges by the index: with no cloud memos
        // known there, it would accept whatever folder it finds.
        if (!knowsItsRecordings())
            return progress->setError(Error::cocoa(CocoaError::FileReadUnknown));
        if (!prepareCloudFolder())
            return progress->setError(Error::cocoa(CocoaError::UbiquityServerNotAvailable));
        MemoWork::iCloudLogger()->debug("Listing content in iCloud");
        // The comma drops the returned set and leaves the error as the condition, so a scan that
        // finds no memos isn't taken for a failure.
        if (Error error; updateAndAddRecordings(true, &error), error)
            progress->setError(error);
    };
    return startSynchronizing(listOperationQueue(), update, &m_cloudProgress);
}

void RecordingList::presentedItemDidChange() {
    // After a run that may have missed some of it.
    listOperationQueue()->async(
        [self = sharedFrom(this)] { self->updateAndAddRecordingsForReferenceLocations(); });
}

void RecordingList::requestHasUbiquitousRecordingsWithHandler(const std::function<void(bool)> &handler) {
    DispatchQueue::global()->async([handler] {
        const Url folder = MemoFolders::ubiquitousReferenceURL();
        // A null folder and one that can't be listed both end as an empty optional, so the handler
        // hears false for them, just as for a folder without memos.
        const auto files = folder ? FileManager::defaultManager().filesInFolder(folder.path())
                                  : std::optional<QList<FolderFile>>();
        const bool hasMemos = files && std::any_of(files->begin(), files->end(),
                                           [](const FolderFile &file) { return isMemoFileName(file.name); });
        MainLoop::shared().post([handler, hasMemos] { handler(hasMemos); });
    });
}

KTNSProgress::Pointer RecordingList::setRecordingsAreUbiquitous(bool ubiquitous) {
    const auto move = [](const Recording::Pointer &recording, bool into, Error *error) {
        if (!into)
            return recording->makeRecordingUnubiquitous(error);
        // The user, who may be recording into it, waits for the others.
        const MemoFileLock::Hold hold = recording->fileLock()->takeIfFree();
        // Being cancelled stands for "busy" here: the loop below passes over such a memo instead
        // of undoing the whole run.
        return hold ? recording->moveToFolder(hold, true, error)
                    : fail(error, Error::cocoa(CocoaError::UserCancelled));
    };
    return startSynchronizing(
        MemoWork::fileOperationQueue(), [this, ubiquitous, move](const KTNSProgress::Pointer &progress) {
            MemoWork::iCloudLogger()->info("Setting all items ubiquitous: %d", int(ubiquitous));
            if (ubiquitous && !prepareCloudFolder()) {
                progress->setError(Error::cocoa(CocoaError::UbiquityServerNotAvailable));
                return;
            }
            // A snapshot, so memos that are added during the run aren't moved by it.
            const auto recordings = arrayCopy();
            progress->setMaxProgress(float(recordings.size()));
            // Holds just what this run has moved. If two of five memos were in the cloud before
            // and the third move fails, the two moved ones come back and the two earlier ones stay
            // there.
            QList<Recording::Pointer> moved;
            // Errors on the way back aren't passed on; the progress keeps the one that made the
            // run turn round.
            const auto moveBack = [&] {
                for (const auto &each : std::as_const(moved))
                    move(each, !ubiquitous, nullptr);
            };
            // Where another device has brought a file of that name, the next scan joins them or has both.
            // Here, that device could lose its own when all move back.
            const auto isTaken = [&](const Recording &recording) {
                return ubiquitous && KT_fileExistsAtURL(recording.ubiquitousURL());
            };
            for (const auto &recording : recordings) {
                // Memos without a file, those already on the right side and those whose name is
                // taken are passed over, but still count as progress below, so the run reaches its
                // maximum.
                if (recording->currentURL() && recording->isCurrentURLUbiquitous() != ubiquitous &&
                    !isTaken(*recording)) {
                    Error error;
                    const bool hasMoved = move(recording, ubiquitous, &error);
                    // One that somebody is reading or writing goes there with a later scan.
                    if (!hasMoved && !(ubiquitous && error.isCancelled())) {
                        // A cancelled error gets here only on the way out of the cloud, as the
                        // condition above lets it pass on the way in. It's reported as a locked
                        // file, so that UserCancelled on the progress keeps meaning that the run
                        // was cancelled.
                        progress->setError(error.isCancelled() ? Error::cocoa(CocoaError::FileLocking)
                                           : error             ? error
                                                               : Error::cocoa(CocoaError::FileWriteUnknown));
                        return moveBack();
                    }
                    if (hasMoved)
                        moved.append(recording);
                }
                // Asked after the memo has been noted in `moved`, so the latest one comes back
                // too. Cancelling during the last memo still undoes everything.
                if (progress->isCanceled()) {
                    progress->setError(Error::cocoa(CocoaError::UserCancelled));
                    return moveBack();
                }
                progress->setCurrentProgress(progress->currentProgress() + 1);
                KTApplicationUtils::throttleCPUIfNeeded();
            }
        });
}

KTNSProgress::Pointer RecordingList::removeUbiquitousRecordingsWithoutDeletingFiles() {
    return startSynchronizing(listOperationQueue(), [this](const KTNSProgress::Pointer &) {
        MemoWork::iCloudLogger()->debug("Removing ubiquitous items from list");
        QList<Recording::Pointer> recordings = m_index.recordings();
        // Local memos drop out before the commit is tried. A cloud memo that can't be committed
        // stays in the list.
        recordings.removeIf([](const auto &recording) {
            // What isn't in the file yet has no other place, once the memo has gone.
            return !recording->isCurrentURLUbiquitous() || !recording->commitSynchronously(true);
        });
        eraseWithoutFiles(recordings, true);
    });
}

bool RecordingList::followsCloudItem(const Url &url) const {
    // Memos lie in the folder itself, and not in those below it.
    return m_useiCloud && knowsItsRecordings() && isMemoFileName(url.lastPathComponent()) &&
           url.deletingLastPathComponent().path() == MemoFolders::ubiquitousReferenceURL().path();
}

// Waits on the main loop, then checks again on the list's queue, where no scan is under way. A
// file deleted at 0 s and written anew at 2 s is there at 5 s, and its memo keeps its row. When
// two deletions are reported for one memo, the later check finds it gone from the index and does
// nothing. The weak pointer lets the list go while the wait is on.
void RecordingList::eraseUnlessFileReturns(const Recording::Pointer &recording) {
    constexpr double secondsToReturn = 5;
    MainLoop::shared()
        .after(secondsToReturn,
            [weak = std::weak_ptr(sharedFrom(this)), recording] {
                listOperationQueue()->async([weak, recording] {
                    const auto self = weak.lock();
                    if (self && self->m_index.contains(*recording) && !recording->audioFileStillExists())
                        self->eraseWithoutFiles({recording});
                });
            })
        .release();
}

void RecordingList::followCloudItem(const Url &url) {
    if (!followsCloudItem(url))
        return;
    const auto recording = recordingForURL(url);
    if (!KT_fileExistsAtURL(url)) {
        // The path may be an old one of the memo, so what counts is whether the file it has now
        // exists.
        if (recording && !recording->audioFileStillExists())
            eraseUnlessFileReturns(recording);
    } else if (recording) {
        recording->presentedItemDidChange();
    } else {
        // Waiting makes sure that the file has been dealt with on return, which
        // presentedSubitemDidMove() needs before it follows the former name. It's also what allows
        // the capture by reference.
        listOperationQueue()->sync([&] { takeInFiles({url}); });
    }
}

void RecordingList::followLocalItem(const Url &url) {
    if (!knowsItsRecordings() || !isMemoFileName(url.lastPathComponent()))
        return;
    // The memo is looked up on the queue and not before, so that work queued earlier, such as the
    // other half of a rename, has already had its effect.
    listOperationQueue()->async([self = sharedFrom(this), url] {
        const auto recording = self->recordingForURL(url);
        const auto file = FileManager::defaultManager().file(url.path());
        if (!file) {
            if (recording && !recording->audioFileStillExists())
                self->eraseUnlessFileReturns(recording);
        } else if (recording && wasRespelled(recording->currentURL(), url)) {
            self->takeInFiles({url});
        } else if (!recording) {
            // Whoever has reserved a name that no memo has yet is about to give the file to one.
            if (isFileNameOfMemo(file->name) || reserveFileName(file->name))
                self->takeInFiles({url});
        } else if (isSameFile(recording->currentURL(), url)) {
            // A memo can be found by a file other than its current one; that one isn't read into
            // it.
            self->updateRecording(recording, *file, false);
        }
    });
}

// Everything that doesn't lie directly in the local folder takes the cloud's way, where
// followsCloudItem() drops what isn't a memo of that folder.
void RecordingList::followItem(const Url &url) {
    if (url.deletingLastPathComponent().path() == MemoFolders::localReferenceURL().path())
        return followLocalItem(url);
    // Its mark may be the one that has changed, and only the memos that lie beside it tell that it's the same.
    if (m_useiCloud && knowsItsRecordings())
        prepareCloudFolder();
    followCloudItem(url);
}

void RecordingList::accommodatePresentedSubitemDeletion(
    const Url &url, const std::function<void(const Error &)> &done) {
    // Nobody waits for the file to return here, as its deletion has been announced. For local
    // files, or while the cloud isn't used, nothing happens.
    if (const auto recording = followsCloudItem(url) ? recordingForURL(url) : nullptr)
        eraseWithoutFiles({recording});
    // Called in every case, because whoever deletes the file waits for the answer.
    done({});
}

void RecordingList::presentedSubitemDidAppear(const Url &url) {
    followItem(url);
}

void RecordingList::presentedSubitemDidChange(const Url &url) {
    followItem(url);
}

void RecordingList::presentedSubitemDidMove(const Url &from, const Url &to) {
    const auto recording = recordingForURL(from);
    // An editor may have written it anew and removed the former file since. Of several that were renamed at
    // once, another memo's may have its name.
    const bool hasReturned = KT_fileExistsAtURL(from) && !KT_fileExistsAtURL(to) &&
                             std::ranges::all_of(recordingsForFile(MemoFile(from)),
                                 [&](const auto &owner) { return owner == recording; });
    // Treated as two separate events when the memo can't simply follow. If a.wav is reported as
    // moved to b.wav, but only a.wav exists and no other memo claims it, the memo stays with
    // a.wav.
    if (!recording || hasReturned || !followsCloudItem(to)) {
        // First the new name, so that its memo is known there.
        followItem(to);
        followItem(from);
        return;
    }
    // The memo has to know its new place before it commits, or it would write to the former name.
    recording->presentedItemDidMove(to);
    recording->commitSynchronously(false);
}

void RecordingList::presentedSubitemDidGainVersion(const Url &url, const Url &version) {
    if (const auto recording = recordingForURL(url))
        recording->presentedItemDidGainVersion(version);
}
