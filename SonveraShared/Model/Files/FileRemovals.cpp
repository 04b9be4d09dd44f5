#include "SonveraShared/Model/Files/FileRemovals.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/NamesAtWork.h"
#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CopiesForOthers.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/GoneTitles.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RecordingList.h"

#include <QScopeGuard>

#include <algorithm>

namespace {
NamesAtWork &removals() {
    static auto &removals = *new NamesAtWork;
    return removals;
}

/// Nothing, with an error, while that can't be read.
std::optional<bool> isAnotherFile(
    const Url &url, const FileRemoval &expected, const std::shared_ptr<RecordingList> &list, Error *error) {
    Error problem;
    const QString uid = RecordingFile::recordingFileWithURL(url)
                            ->loadMetadataAndReturnError(&problem)
                            .value(RecordingFileMetadataKeyUID)
                            .toString();
    const bool isReadable = !problem || problem.domain() == RecordingFileErrorDomain ||
                            problem.isNoSuchFile() || isDamage(problem);
    if (uid.isEmpty() && !isReadable) {
        fail(error, problem);
        return {};
    }
    const bool isNumberKnown = expected.number != 0, hasNumber = numberOfFile(url) == expected.number;
    // An imported one names no memo until it's saved.
    if (uid.isEmpty())
        return isNumberKnown && !hasNumber;
    if (expected.uid.isEmpty() || uid == expected.uid)
        return false;
    // A copy names its original until it's saved.
    const bool isCopy = isNumberKnown && hasNumber && list && list->recordingForUid(uid);
    return !isCopy;
}

/// Whether its file isn't where the row says: a rename was cut off, perhaps to the very name that is noted.
bool wasRenamed(const Recording &recording) {
    const Url url = recording.currentURL();
    return url && hasMemoFileGone(url);
}

/// Where others have moved it inside its folder; else null.
Url renamedFile(const FileRemoval &file, const std::shared_ptr<RecordingList> &list) {
    const Url former = Url::fromFilePath(file.path, false), folder = former.deletingLastPathComponent();
    if (file.number == 0 || !hasMemoFileGone(former))
        return {};
    const auto files = FileManager::defaultManager().filesInFolder(folder.path());
    for (const FolderFile &one : files.value_or(QList<FolderFile>())) {
        const Url place = folder.appendingPathComponent(one.name);
        if (one.number != file.number || !isMemoFileName(one.name) || (list && list->recordingForURL(place)))
            continue;
        // A new file may have the number of one that has gone.
        if (MemoFile(place).isOf(file.uid, file.fingerprint))
            return place;
    }
    return {};
}

/// Whether nothing is left to be done. `trashed` is the file's place in the trash, if it went there. There is
/// an error when the file is still there.
bool removeFile(const FileRemoval &file, const std::shared_ptr<RecordingList> &list, bool isKnown,
    Url *trashed, Error *problem) {
    Error error;
    FileCoordinator coordinator(list);
    bool isDone = false;
    const auto remove = [&](const Url &place) {
        const auto trash = KTNSFileManagerTrash::defaultManager();
        const auto take = [&](const Url &url, const Url &origin) {
            error = {};
            if (file.trash == FileRemoval::Never)
                FileManager::defaultManager().removeItem(url.path(), &error);
            else if (file.trash == FileRemoval::Always)
                *trashed = trash->urlForMovingItemIntoTrash(url, origin, &error);
            else
                *trashed = trash->urlForTrashingItemAtFileURL(url, origin, &error);
            return isDone = !error;
        };
        // Others may rename the file at any moment.
        for (Url url = place; url; url = renamedFile(file, list)) {
            bool isFolder = false;
            if (!KT_fileExistsAtURL(url, &isFolder))
                continue;
            const auto isAnother = isFolder || isKnown ? isFolder : isAnotherFile(url, file, list, &error);
            // The next start looks again.
            if (!isAnother)
                return;
            if (*isAnother)
                break;
            if (take(url, {}))
                return;
            if (KT_fileExistsAtURL(url)) {
                fail(problem, error);
                return;
            }
        }
        // One that is still to get there would bring the memo back.
        if (const Url kept = CoveredFiles::find(place.lastPathComponent());
            kept && isAnotherFile(kept, file, list, &error) == false) {
            take(kept, place);
            return;
        }
        // A folder that is out of reach still has it.
        isDone = KT_fileExistsAtURL(place) || hasMemoFileGone(place);
    };
    coordinator.write(
        Url::fromFilePath(file.path, false), FileCoordinator::WritingForDeleting, remove, &error);
    if (!isDone)
        MemoWork::memosLogger()->error(
            "Could not remove the file %@ (%@)", file.path, error.localizedDescription());
    return isDone;
}

} // namespace

QHash<const Recording *, Error> removeNotedFiles(const QList<FilesOfMemo> &all,
    const RecordingDatabase::Pointer &database, const std::shared_ptr<RecordingList> &list) {
    expectOtherThread();
    removals().begin({});
    const QScopeGuard end([] { removals().end({}); });
    QHash<const Recording *, Error> staying;
    QList<MemoExtras::RemovedFile> removed;
    QStringList done;
    /// Of memos that were deleted without the trash.
    QSet<QString> goneMemos;
    std::optional<TrashedFiles> trash;
    for (const auto &[owner, files] : all)
        for (const FileRemoval &file : files) {
            const Url url = Url::fromFilePath(file.path, false);
            // A memo that is about to get a file of this name notes it itself. The next start looks again.
            const ReservedFileName name = owner ? nullptr : reserveFileName(url.lastPathComponent());
            if (!owner && !name && !KT_fileExistsAtURL(url))
                continue;
            const auto memo = owner || !list ? nullptr : list->recordingForUid(file.uid);
            const bool isUsed = list && (list->isFileUsed(url, owner) || (memo && wasRenamed(*memo)));
            // It went there just before a crash, and what lies beside it is still to follow.
            const bool hasGone = !owner && hasMemoFileGone(url);
            if (hasGone && !trash)
                trash.emplace();
            Url trashed = hasGone ? trash->placeOf(file) : Url();
            if (trashed && trash->formerPathOf(trashed).isEmpty())
                trashed = KTNSFileManagerTrash::defaultManager()->urlForMovingItemIntoTrash(trashed, url);
            Error problem;
            // Then nobody has renamed it, and there may be thousands.
            const bool hasArrived = trashed && file.number != 0 && numberOfFile(trashed) == file.number;
            const bool isRemoved =
                !isUsed && (hasArrived || removeFile(file, list, owner != nullptr, &trashed, &problem));
            if (problem && owner && owner->isDeleted() && &file == &files.first()) {
                staying.insert(owner, problem);
                break;
            }
            // The pictures of a memo that lives on with another file are that one's, too.
            if (isRemoved && !KT_fileExistsAtURL(url)) {
                CoveredFiles::forget(url.lastPathComponent());
                removed.append(
                    {url.lastPathComponent(), trashed, owner ? owner->isDeleted() : !memo, hasGone});
                if (!trashed && removed.last().wasAllOfMemo)
                    goneMemos << file.uid;
            }
            if (isUsed || isRemoved)
                done.append(file.path);
        }
    // Until the trash's list is saved, nobody else knows which of its files are one memo's.
    const bool isTrashSaved = std::ranges::none_of(removed, [](const MemoExtras::RemovedFile &file) {
        return bool(file.trashed);
    }) || KTNSFileManagerTrash::defaultManager()->saveRecentListToFile();
    // The next start tries again.
    if (!MemoExtras::filesWereRemoved(removed) || !isTrashSaved)
        done.removeIf([&](const QString &path) {
            return std::ranges::any_of(removed, [&](const MemoExtras::RemovedFile &file) {
                return file.trashed && path.endsWith(u'/' + file.name);
            });
        });
    if (database)
        database->forgetRemovals(done);
    if (!goneMemos.isEmpty())
        removeCopiesForOthers([&](const QString &uid) { return goneMemos.contains(uid); });
    if (!goneMemos.isEmpty() && list)
        forgetGoneTitles(list);
    return staying;
}

void waitForRemovals() {
    expectOtherThread();
    removals().wait({}, removals().latest());
}
