#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/KeptPictures.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/NotificationManager.h"

namespace {

/// Whether the file is there to stay.
bool isWriteProtected(const QString &path) {
    const FileManager &files = FileManager::defaultManager();
    return !files.isWritable(Paths::deletingLastPathComponent(path)) && files.fileExists(path);
}

bool isOnDiskOfTrash(const QString &path) {
    return FileManager::defaultManager().areOnOneVolume(
        path, KTNSFileManagerTrash::defaultManager()->baseURL().path());
}

/// Of a memo that isn't deleted after all. What was stored for the trash would be older than the memo one
/// day.
QVariantMap informationBesideFile(const Recording &memo) {
    return memo.fingerprint() ? memo.infoDictionary() : QVariantMap();
}

/// Of work on several threads.
class FirstError {
public:
    void add(const Error &error) {
        const std::lock_guard lock(m_mutex);
        if (!m_error)
            m_error = error;
    }
    Error error() const {
        const std::lock_guard lock(m_mutex);
        return m_error;
    }

private:
    mutable std::mutex m_mutex;
    Error m_error;
};

} // namespace

/// A memo on its way out.
struct Recording::Deletion {
    Pointer memo;
    /// None while somebody else has the file.
    MemoFileLock::Hold hold;
    QList<FileRemoval> files;
    RecordingDatabase::Pointer database;

    static void callOff(const Pointer &memo) {
        memo->setDeleted(false);
        memo->scheduleNotificationOrDueIfNeeded();
    }
};

void Recording::deleteFromDatabase(
    const QList<Pointer> &recordings, const std::function<void(const Error &)> &completion) {
    struct Group {
        /// New memos that need something of these.
        QList<RunningMerge::Pointer> merges;
        QList<Pointer> memos;
    };
    // All of one go together.
    QList<Group> groups;
    for (const auto &memo : recordings) {
        MemoWork::memosLogger()->info(
            "Deleting memo \"%@\" (%@): %@", memo->title(), memo->uid(), memo->currentURL().toString());
        memo->setDeleted(true);
        if (memo->reminderDate())
            NotificationManager::sharedManager()->cancelReminderNotificationWithIdentifier(memo->uid());
        // One without a row may still have a file, which the next scan would take for a new memo.
        if (!memo->database() && memo->fileName().isEmpty())
            continue;
        if (const auto progress = memo->totalProgress())
            progress->cancel();
        const auto merges = RunningMerge::runningWith(*memo);
        const auto group = std::ranges::find(groups, merges, &Group::merges);
        if (group == groups.end())
            groups.append({merges, {memo}});
        else
            group->memos.append(memo);
    }
    if (groups.isEmpty()) {
        if (completion)
            completion({});
        return;
    }
    const auto error = std::make_shared<FirstError>();
    const auto remaining = std::make_shared<std::atomic<qsizetype>>(groups.size());
    const auto end = [remaining, completion, error] {
        if (--*remaining == 0 && completion)
            completion(error->error());
    };
    for (const Group &group : std::as_const(groups))
        MemoWork::fileOperationQueue()->async([group, remaining, error, end] {
            if (const Error reason = RunningMerge::wait(group.merges)) {
                // Nobody else has their sound.
                error->add(reason);
                std::ranges::for_each(group.memos, Deletion::callOff);
                return end();
            }
            Error refusal;
            QList<Deletion> free = deleteRows(group.memos, &refusal), busy;
            error->add(refusal);
            free.removeIf([&](const Deletion &deletion) {
                if (!deletion.hold)
                    busy.append(deletion);
                return !deletion.hold;
            });
            *remaining += busy.size();
            for (const Deletion &deletion : std::as_const(busy))
                MemoWork::fileOperationQueue()->async([deletion, error, end] {
                    error->add(deleteFileWhenFree(deletion));
                    end();
                });
            error->add(deleteFiles(std::move(free)));
            end();
        });
}

void Recording::setDeleted(bool isDeleted) {
    const ChangeScope scope(this, deletedKey);
    m_isDeleted = isDeleted;
}

/// Memos that stay are no longer deleted, and left out of the answer.
QList<Recording::Deletion> Recording::deleteRows(const QList<Pointer> &recordings, Error *error) {
    QList<Deletion> deletions;
    for (const auto &memo : recordings) {
        {
            const std::lock_guard lock(memo->m_valuesLock);
            memo->m_needsFileNameUpdateUsingTitle = false;
        }
        // Whoever holds the file may be giving it another name.
        Deletion deletion{memo, memo->m_fileLock->takeIfFree(), {}, memo->database()};
        if (deletion.hold)
            memo->followRename();
        deletion.files = memo->ownFiles();
        // The next scan would bring the memo back.
        const auto kept = std::ranges::find_if(deletion.files, isWriteProtected, &FileRemoval::path);
        if (kept == deletion.files.end()) {
            deletions.append(deletion);
        } else {
            fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, kept->path));
            Deletion::callOff(memo);
        }
    }
    // The next start removes the files of memos that have no row any more, and gives the trash what is stored
    // for them.
    QHash<QString, QVariantMap> information;
    for (const Deletion &deletion : std::as_const(deletions))
        if (const QVariantMap known = deletion.memo->whatOnlyRowKnows(); !known.isEmpty())
            information.insert(deletion.memo->fileName(), known);
    MemoExtras::storeInformation(information);

    // All together, so that nobody who quits meanwhile keeps some of them. One whose row is only being made
    // waits for that.
    const auto database = deletions.isEmpty() ? nullptr : deletions.first().database;
    const auto isOneOfMany = [&](const Deletion &deletion) {
        return deletion.database && deletion.database == database && deletion.memo->primaryKey() != 0;
    };
    QSet<const Recording *> together;
    QList<qint64> keys;
    QList<FileRemoval> files;
    for (const Deletion &deletion : std::as_const(deletions))
        if (isOneOfMany(deletion)) {
            together.insert(deletion.memo.get());
            keys.append(deletion.memo->primaryKey());
            files += deletion.files;
        }
    // Without a note of its files, nothing is removed. Where the database keeps one, it may let go of others.
    const bool areRemoved = keys.isEmpty() || database->removeRows(keys, files);
    information.clear();
    deletions.removeIf([&](const Deletion &deletion) {
        const bool isRemoved = (areRemoved && together.contains(deletion.memo.get())) ||
                               deletion.memo->deleteRow(deletion, error);
        if (isRemoved) {
            deletion.memo->databaseDidClose();
            KeptPictures::keep(deletion.memo->uid(), {});
        } else {
            Deletion::callOff(deletion.memo);
            information.insert(deletion.memo->fileName(), informationBesideFile(*deletion.memo));
        }
        return !isRemoved;
    });
    MemoExtras::storeInformation(information);
    return deletions;
}

bool Recording::deleteRow(const Deletion &deletion, Error *error) {
    const std::lock_guard commit(m_commitLock);
    return !deletion.database || deletion.database->removeRow(primaryKey(), deletion.files, error);
}

bool Recording::removeRow() {
    if (!deleteRow({sharedFrom(this), {}, {}, database()}))
        return false;
    databaseDidClose();
    KeptPictures::keep(uid(), {});
    if (const auto progress = totalProgress())
        progress->cancel();
    return true;
}

Error Recording::deleteFileWhenFree(Deletion deletion) {
    const auto &memo = deletion.memo;
    deletion.hold = memo->m_fileLock->take();
    QList<FileRemoval> former = std::exchange(deletion.files, memo->ownFiles());
    // The next start goes on.
    if (!deletion.hold || !memo->deleteRow(deletion))
        return {};
    former.removeIf([&](const FileRemoval &file) {
        return std::any_of(deletion.files.begin(), deletion.files.end(),
            [&](const FileRemoval &current) { return current.path == file.path; });
    });
    removeNotedFiles(former, deletion.database, memo->recordingList());
    return deleteFiles({deletion});
}

void Recording::comeBack(const Deletion &deletion) {
    QStringList paths;
    for (const FileRemoval &file : deletion.files)
        paths.append(file.path);
    if (deletion.database)
        deletion.database->forgetRemovals(paths);
    {
        const std::lock_guard lock(m_valuesLock);
        m_database = deletion.database;
        m_row.primaryKey = 0;
        markChanged(Row);
    }
    setDeleted(false);
    MemoExtras::storeInformation({{fileName(), informationBesideFile(*this)}});
    // The new row is searched, too.
    hydrateBookmarks();
    m_transcript.setRead(transcription());
    commitRow();
    scheduleNotificationOrDueIfNeeded();
}

Error Recording::deleteFiles(QList<Deletion> deletions) {
    Error error;
    const auto trash = KTNSFileManagerTrash::defaultManager()->recentList();
    while (!deletions.isEmpty()) {
        // The next start goes on.
        if (AppLifecycle::shared()->state() == AppLifecycle::State::Terminating)
            return error;
        // What is stored for the files of so many is given to the trash at once. Its whole list is saved each
        // time, which takes the longer the more it has. After a crash, the next start finds those by their
        // numbers that the list lacks; on another disk they got new ones, and not all files name their memos.
        const qsizetype together = isOnDiskOfTrash(deletions.first().files.value(0).path)
                                       ? std::max<qsizetype>(10'000, trash->count() * 4)
                                       : 100;
        const QList<Deletion> some = deletions.first(std::min(together, deletions.size()));
        deletions.remove(0, some.size());
        QList<FilesOfMemo> files;
        for (const auto &[memo, hold, noted, database] : some) {
            // What the trash gives back should be what the user last saw.
            if (memo->isFileUnsaved()) {
                memo->saveFile(hold);
                MemoExtras::storeInformation({{memo->fileName(), memo->whatOnlyRowKnows()}});
            }
            files.append({memo.get(), noted});
            // Others may have renamed the file meanwhile.
            for (const FileRemoval &own : memo->ownFiles())
                if (std::ranges::none_of(
                        noted, [&](const FileRemoval &file) { return file.path == own.path; }))
                    files.last().files.append(own);
        }
        const auto staying =
            removeNotedFiles(files, some.first().database, some.first().memo->recordingList());
        for (const Deletion &deletion : some) {
            const Error problem = staying.value(deletion.memo.get());
            if (problem)
                deletion.memo->comeBack(deletion);
            else
                deletion.memo->setFileName({}, false);
            if (!error)
                error = problem;
        }
    }
    return error;
}
