#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Audio/WavWriter.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NamesAtWork.h"
#include "Platform/Kernel/ThreadRules.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/CutOffFiles.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QFile>
#include <QScopeGuard>
#include <QSet>
#include <QUuid>

#include <mutex>

namespace {
const std::shared_ptr<DispatchQueue> &queue() {
    return WorkNotes::queue();
}

WorkNotes folder() {
    return WorkNotes(u"Takes"_s, u".plist"_s);
}

/// Takes whose files are open, by their identifiers, with the uids of their memos. The queue's own.
QHash<QString, QString> &openTakes() {
    static auto &takes = *new QHash<QString, QString>;
    return takes;
}

/// Takes that were left in this run of the program, by their identifiers: a full disk may not have taken
/// their notes. The queue's own.
QHash<QString, RecordingTake> &takesLeftNow() {
    static auto &takes = *new QHash<QString, RecordingTake>;
    return takes;
}

/// The uids of memos whose takes an earlier run has left, until somebody tries to finish them. The queue's
/// own.
QSet<QString> &untriedMemos() {
    static auto &uids = *new QSet<QString>;
    return uids;
}

/// The uids of memos whose files are being closed.
NamesAtWork &closings() {
    static auto &closings = *new NamesAtWork;
    return closings;
}

/// The uids of memos whose takes are being finished. A repair may take long, and isn't the queue's.
NamesAtWork &repairs() {
    static auto &repairs = *new NamesAtWork;
    return repairs;
}
/// Stands among them for all that an earlier run has left.
const QString everyMemo = u"*"_s;

void forget(const RecordingTake &take) {
    queue()->sync([&] {
        takesLeftNow().remove(take.identifier);
        folder().remove(take.identifier);
    });
}

QVariantMap dictionaryOf(const RecordingTake &take) {
    return {{u"date"_s, QVariant::fromValue(take.date)}, {u"recording"_s, take.recordingUid},
        {u"file"_s, take.fileName}, {u"isOwnFile"_s, take.isOwnFile}, {u"isInserting"_s, take.isInserting},
        {u"bookmarksToMove"_s, QVariantList(take.bookmarksToMove.begin(), take.bookmarksToMove.end())},
        {u"areBookmarksUnread"_s, take.areBookmarksUnread}, {u"position"_s, take.positionOfFile},
        {u"length"_s, take.lengthInFile}, {u"wordsNote"_s, take.wordsNote},
        {u"safetyCopy"_s, take.safetyCopy}};
}

RecordingTake takeFrom(const QVariantMap &dictionary, const QString &identifier) {
    RecordingTake take;
    take.identifier = identifier;
    take.date = dictionary.value(u"date"_s).value<Date>();
    take.recordingUid = dictionary.value(u"recording"_s).toString();
    take.fileName = dictionary.value(u"file"_s).toString();
    take.isOwnFile = dictionary.value(u"isOwnFile"_s).toBool();
    take.isInserting = dictionary.value(u"isInserting"_s).toBool();
    take.bookmarksToMove = dictionary.value(u"bookmarksToMove"_s).toStringList();
    take.areBookmarksUnread = dictionary.value(u"areBookmarksUnread"_s).toBool();
    take.positionOfFile = dictionary.value(u"position"_s).toDouble();
    take.lengthInFile = dictionary.value(u"length"_s).toDouble();
    take.wordsNote = dictionary.value(u"wordsNote"_s).toString();
    take.safetyCopy = dictionary.value(u"safetyCopy"_s).toString();
    return take;
}

Url fileOf(const Recording &recording, const RecordingTake &take) {
    return take.isOwnFile ? recording.currentURL()
                          : MemoFolders::localReferenceURL().appendingPathComponent(take.fileName);
}

/// Nothing when that can't be found out now.
std::optional<double> repairedDuration(const Url &url, double sampleRate, Error *lackOfRoom) {
    if (!KT_fileExistsAtURL(url))
        return hasMemoFileGone(url) ? std::optional(0.0) : std::nullopt;
    const auto file = RecordingFile::recordingFileWithURL(url);
    file->setExpectedSampleRate(sampleRate);
    // A recording that was only cut off is closed where it is: a copy would need as much room again.
    WavWriter cutOff;
    const bool isClosed = url.pathExtension().compare(u"wav"_s, Qt::CaseInsensitive) == 0 &&
                          file->needsRepair() && cutOff.openExisting(url.path()) && cutOff.finish(nullptr);
    Error error;
    if (!isClosed && file->needsRepair() && !file->repairFileAndReturnError(&error) && error) {
        MemoWork::memosLogger()->errorWithError(error);
        if (error.is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))
            fail(lackOfRoom, error);
        if (!error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile))
            return {};
    }
    error = {};
    const QVariant duration =
        file->loadAudioPropertiesAndReturnError(&error).value(RecordingFileAudioPropertyKeyDuration);
    if (duration.isValid())
        return duration.toDouble();
    // A file that can be read and holds nothing is one thing, a file that can't be read another.
    return isDamage(error) ? std::optional(0.0) : std::nullopt;
}

/// Takes that nobody records, and that are to be finished. On the queue.
QList<RecordingTake> leftTakes() {
    QList<RecordingTake> takes = takesLeftNow().values();
    for (const QString &identifier : folder().keys()) {
        if (openTakes().contains(identifier) || takesLeftNow().contains(identifier))
            continue;
        if (const auto note = folder().read(identifier))
            takes.append(takeFrom(*note, identifier));
    }
    // Later ones have their places in what earlier ones brought.
    std::ranges::stable_sort(takes, [](const RecordingTake &one, const RecordingTake &other) {
        return one.date != other.date ? one.date < other.date : one.isOwnFile && !other.isOwnFile;
    });
    return takes;
}

/// Takes that were begun before their notes were saved, while the memo's row was: nobody else leaves segments
/// without a length. Whether they should replace anything isn't known.
QList<RecordingTake> unnotedTakes(const Recording::Pointer &recording, const QSet<QString> &notedFiles) {
    QList<RecordingTake> takes;
    const EditList editList = recording->sourceFileDescriptions();
    for (qsizetype i = 0; i < editList.size(); ++i) {
        const QString name = editList[i].file ? editList[i].file.lastPathComponent() : recording->fileName();
        if (editList[i].length || notedFiles.contains(name))
            continue;
        RecordingTake take{.identifier = QUuid::createUuid().toString(QUuid::WithoutBraces),
            .date = Date::now(),
            .recordingUid = recording->uid(),
            .fileName = name,
            .isInserting = true,
            .positionOfFile = editList.startOf(i)};
        for (const auto &bookmark :
            recording->bookmarks()->bookmarksAfterPosition(take.positionOfBookmarksToMove())->bookmarks())
            take.bookmarksToMove.append(bookmark->uid());
        takes.append(take);
    }
    return takes;
}

/// A memo that has a row isn't saved while its database is closed.
bool saveRow(const Recording::Pointer &recording, Error *error = nullptr) {
    return (recording->primaryKey() == 0 && !recording->database()) || recording->commitRow(error);
}

void writeNow(const Recording::Pointer &recording, const RecordingTake &take) {
    openTakes().insert(take.identifier, take.recordingUid);
    // Without the note, the row alone tells the next start that there is a take.
    folder().write(take.identifier, dictionaryOf(take), WorkNotes::Outlives::PowerLoss);
    if (Error error; !saveRow(recording, &error))
        MemoWork::memosLogger()->errorWithError(error);
}

/// The row may be older than the note.
void insertIfMissing(const Recording::Pointer &recording, const RecordingTake &take) {
    const auto list = recording->recordingList();
    // Perhaps a scan was faster, and it's a memo of its own.
    if (!list || list->recordingForFileName(take.fileName))
        return;
    recording->insertFileDescriptionAtPosition(
        take.position(), std::make_shared<const QString>(take.fileName));
}

/// Into the file that was recorded.
void saveKeptBookmarks(const Recording::Pointer &recording) {
    MemoWork::fileOperationQueue()->async([recording] {
        // While it was recorded, its file couldn't say which ones it has.
        recording->hydrateBookmarks();
        // Those beside the file would come back when the last one is deleted.
        if (recording->commitSynchronously(true))
            recording->removeBookmarksBesideFile();
    });
}

/// Tells where the take ends, unless that is where it ended before.
bool finishNow(const Recording::Pointer &recording, const RecordingTake &take, std::optional<double> *end,
    Error *lackOfRoom) {
    const MemoFileLock::Hold hold = take.isOwnFile ? recording->fileLock()->take() : MemoFileLock::Hold();
    if (take.isOwnFile)
        recording->followRename();
    else
        CoveredFiles::bringBack();
    // Until the memo names it again, a repaired file would seem to be a new memo.
    const ReservedFileName segment = take.isOwnFile ? nullptr : reserveFileName(take.fileName);
    const auto duration = repairedDuration(fileOf(*recording, take), recording->sampleRate(), lackOfRoom);
    if (!duration)
        return false;
    if (*duration > 0)
        CoveredFiles::keep(fileOf(*recording, take).lastPathComponent());
    if (!take.isOwnFile && *duration > 0)
        insertIfMissing(recording, take);
    // Bookmarks that couldn't be read then follow by themselves.
    if (!take.areBookmarksUnread)
        recording->hydrateBookmarks();
    const RecordingEdit edit = placeTake(recording, take, *duration);
    if (!saveRow(recording))
        return false;
    // Recognizers write the same notes there.
    queue()->sync([&] { MissingWords::takeWasPlaced(take, edit); });
    if (edit != RecordingEdit())
        *end = edit.position + edit.insertedLength;
    else if (*duration == 0)
        *end = take.position();
    const QString path = fileOf(*recording, take).path();
    if (!take.isOwnFile && QFile::exists(path) && isWithoutSound(path))
        FileManager::defaultManager().removeItem(path);
    forget(take);
    // A disk that was pulled out may have got nothing of what was written.
    if (*duration == 0 && SafetyCopies::hasSound(take.safetyCopy))
        UserAlert{format(localizedText(u"RecordingLost"_s), recording->title()),
            localizedText(u"RecordingLostMessage"_s), {}}
            .present();
    if (take.isOwnFile)
        saveKeptBookmarks(recording);
    return true;
}

enum class Turn {
    /// Somebody wants the memo.
    Now,
    /// Nobody does. Where somebody did before, he may be recording into it by now.
    AtStart
};

/// One memo's takes, one after the other, whoever else comes for them. Other memos don't wait.
void finishTakes(
    const Recording::Pointer &recording, Turn turn, const std::function<void(double end)> &tell = {}) {
    const QString uid = recording->uid();
    repairs().beginAlone(uid);
    const QScopeGuard guard([&] { repairs().end(uid); });
    QList<RecordingTake> takes;
    bool isFirstTry = false;
    queue()->sync([&] {
        isFirstTry = untriedMemos().remove(uid);
        if (isFirstTry || turn == Turn::Now)
            takes = leftTakes();
    });
    std::optional<double> lastEnd;
    Error lackOfRoom;
    for (const RecordingTake &take : std::as_const(takes))
        if (take.recordingUid == uid && finishNow(recording, take, &lastEnd, &lackOfRoom))
            recording->queueFileInfoDataRecalculation();
    if (isFirstTry && lackOfRoom)
        UserAlert::ofFailure(localizedText(u"RecordingNotCompleted"_s), lackOfRoom).present();
    if (lastEnd && tell)
        tell(*lastEnd);
}
} // namespace

void TakeNotes::write(
    const Recording::Pointer &recording, const RecordingTake &take, const std::shared_ptr<Semaphore> &end) {
    queue()->async([recording, take, end] {
        writeNow(recording, take);
        if (end)
            end->signal();
    });
}

std::shared_ptr<const void> TakeNotes::expectFirst(const Recording::Pointer &recording) {
    expectOtherThread();
    const RecordingTake take{.identifier = QUuid::createUuid().toString(QUuid::WithoutBraces),
        .recordingUid = recording->uid(),
        .fileName = recording->fileName(),
        .isOwnFile = true};
    queue()->sync([&] { writeNow(recording, take); });
    return std::shared_ptr<const void>(nullptr, [take](const void *) {
        queue()->async([take] {
            openTakes().remove(take.identifier);
            forget(take);
        });
    });
}

void TakeNotes::keepBookmarks(const Recording::Pointer &recording) {
    // Bookmarks of many changes in a row are kept once.
    static std::mutex mutex;
    static auto &waiting = *new QSet<QString>;
    {
        const std::lock_guard lock(mutex);
        if (waiting.contains(recording->uid()))
            return;
        waiting.insert(recording->uid());
    }
    queue()->async([recording] {
        {
            const std::lock_guard lock(mutex);
            waiting.remove(recording->uid());
        }
        const auto bookmarks = recording->bookmarks();
        writePicturesOf(*bookmarks);
        // What it says wins at the next start.
        recording->noteChanges();
        if (!MemoExtras::setBookmarks(withoutWrittenPictures(*bookmarks), recording->fileName()))
            MemoWork::memosLogger()->error("Could not keep the bookmarks of \"%@\"", recording->title());
    });
}

void TakeNotes::remove(const Recording::Pointer &recording, const RecordingTake &take) {
    queue()->async([recording, take] {
        openTakes().remove(take.identifier);
        // Otherwise the next start has another look.
        if (!saveRow(recording))
            return;
        if (take.isEmpty && !take.isOwnFile)
            FileManager::defaultManager().removeItem(fileOf(*recording, take).path());
        forget(take);
        if (take.isOwnFile)
            saveKeptBookmarks(recording);
    });
}

void TakeNotes::leave(const RecordingTake &take) {
    queue()->async([take] {
        openTakes().remove(take.identifier);
        takesLeftNow().insert(take.identifier, take);
    });
}

void TakeNotes::whileClosing(const Recording::Pointer &recording, std::function<void()> close) {
    closings().begin(recording->uid());
    DispatchQueue::global()->async(
        [uid = recording->uid(), close = std::move(close), wakefulness = inhibitSleep()] {
            close();
            closings().end(uid);
        });
}

bool TakeNotes::areAllClosed() {
    return closings().isEmpty();
}

void TakeNotes::keepFilesFromScans() {
    queue()->sync([] {
        QStringList names;
        for (const RecordingTake &take : leftTakes())
            names.append(take.fileName);
        CutOffFiles::set(names);
    });
}

void TakeNotes::finishAll(const RecordingList::Pointer &list, const std::function<void(int)> &completion) {
    repairs().begin(everyMemo);
    const std::shared_ptr<const void> work(nullptr, [](const void *) { repairs().end(everyMemo); });
    // Whoever wants a memo from now on knows what was left of it.
    queue()->async([list, completion, work] {
        if (openTakes().isEmpty()) {
            QSet<QString> notedFiles;
            for (const RecordingTake &take : leftTakes())
                notedFiles.insert(take.fileName);
            for (const auto &recording : list->arrayCopy())
                for (const RecordingTake &take : unnotedTakes(recording, notedFiles))
                    takesLeftNow().insert(take.identifier, take);
        }
        QList<Recording::Pointer> memos, begun;
        for (const RecordingTake &take : leftTakes()) {
            SafetyCopies::addLeft(take.safetyCopy);
            if (const auto recording = list->recordingForUid(take.recordingUid)) {
                if (!memos.contains(recording))
                    memos.append(recording);
                untriedMemos().insert(take.recordingUid);
                // Takes without a file were only expected.
                if (KT_fileExistsAtURL(fileOf(*recording, take)))
                    begun.append(recording);
            } else if (hasMemoFileGone(
                           MemoFolders::localReferenceURL().appendingPathComponent(take.fileName))) {
                // The memo was deleted. With its file still there, it may only be that its list isn't.
                forget(take);
            }
        }
        DispatchQueue::global()->async([list, completion, work, memos, begun] {
            for (const auto &memo : memos)
                if (!memo->isDeleted())
                    finishTakes(memo, Turn::AtStart);
            queue()->sync([&] {
                QSet<QString> unfinished(openTakes().cbegin(), openTakes().cend());
                for (const RecordingTake &take : leftTakes())
                    unfinished.insert(take.recordingUid);
                NewMemos::removeLeft(list, unfinished);
                CutOffFiles::set({});
            });
            const auto count =
                std::ranges::count_if(begun, [](const auto &memo) { return memo->duration() > 0; });
            MainLoop::shared().post([completion, count] { completion(int(count)); });
        });
    });
}

void TakeNotes::waitForAll() {
    expectOtherThread();
    repairs().wait(everyMemo);
}

void TakeNotes::finishEarlier(
    const Recording::Pointer &recording, const std::function<void(double end)> &tell) {
    expectOtherThread();
    closings().wait(recording->uid());
    finishTakes(recording, Turn::Now, tell);
}

QSet<QString> TakeNotes::wordsOfLeftTakes() {
    QSet<QString> notes;
    queue()->sync([&] {
        for (const RecordingTake &take : leftTakes())
            notes.insert(take.wordsNote);
    });
    return notes;
}
