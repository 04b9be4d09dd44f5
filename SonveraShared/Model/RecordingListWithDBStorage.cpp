#include "SonveraShared/Model/RecordingListWithDBStorage.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/NotificationManager.h"

RecordingListWithDBStorage::Pointer RecordingListWithDBStorage::sharedRecordingList() {
    auto list = std::dynamic_pointer_cast<RecordingListWithDBStorage>(RecordingList::sharedRecordingList());
    if (!list) {
        systemLog("WARNING: Shared recording list has wrong class");
        list = make<RecordingListWithDBStorage>();
        setSharedRecordingList(list);
    }
    return list;
}

void RecordingListWithDBStorage::init(const QString &databasePath) {
    init();
    setDatabasePath(databasePath);
}

RecordingListWithDBStorage::~RecordingListWithDBStorage() {
    for (const auto &recording : index().recordings()) {
        if (recording->database())
            recording->commitRow();
        // The row notes what else the file lacks. Never at once: whoever lets go of the list may hold the
        // file, or be loading another memo.
        if (recording->areBookmarksDirty())
            MemoWork::fileOperationQueue()->async([recording] { recording->commitSynchronously(false); });
        recording->databaseDidClose();
    }
}

bool RecordingListWithDBStorage::knowsItsRecordings() const {
    const std::lock_guard lock(monitor());
    return m_isLoaded;
}

QString RecordingListWithDBStorage::databasePath() const {
    const std::lock_guard lock(monitor());
    return m_databasePath;
}

bool RecordingListWithDBStorage::setDatabasePath(const QString &path, Error *error) {
    {
        const std::lock_guard lock(monitor());
        if (m_databasePath == path)
            return true;
        m_databasePath = path;
    }
    return openDatabase(error);
}

bool RecordingListWithDBStorage::openDatabase(Error *error) {
    closeDatabase();
    removeRecordings(arrayCopy());
    const auto database = RecordingDatabase::open(databasePath(), error);
    if (!database)
        return false;
    // They would show as memos that nobody has made.
    database->removeUnusedRows();
    Error problem;
    const QList<RecordingRow> rows = database->rows(recordingsSortingType() == 1, &problem);
    // An empty list beside a full database would take in all files once more.
    if (problem)
        return fail(error, problem);
    {
        const std::lock_guard lock(monitor());
        m_database = database;
    }
    const auto self = sharedFrom(this);
    QList<Recording::Pointer> recordings;
    recordings.reserve(rows.size());
    QSet<QString> due;
    QHash<QString, NotificationManager::Reminder> scheduled;
    for (const RecordingRow &row : rows) {
        recordings.append(make<Recording>(row, database, self));
        if (!row.reminderDate)
            continue;
        if (row.reminderDate->secondsSinceNow() > 0)
            scheduled.insert(row.uid, {*row.reminderDate, row.title});
        else if (row.reminderActive)
            due.insert(row.uid);
    }
    addRecordings(recordings);
    {
        const std::lock_guard lock(monitor());
        m_isLoaded = true;
    }
    NotificationManager::sharedManager()->setDueReminderIdentifiers(due, scheduled);
    // Scans wait on the same queue, so that none of them takes these files for new memos.
    QList<FileRemoval> files = database->removals();
    // Notes of files that a memo has kept go at once: later they may be those of its own deletion.
    files.removeIf([&](const FileRemoval &file) {
        const auto memo = recordingForURL(Url::fromFilePath(file.path, false));
        return memo && database->forgetRemoval(file.path);
    });
    // Only where it must, so that the list ends with its last user.
    if (!files.isEmpty())
        listOperationQueue()->async([self, database, files] { removeNotedFiles(files, database, self); });
    listOperationQueue()->async([weak = std::weak_ptr(self)] {
        CoveredFiles::bringBack();
        const auto unfinished = MemoExtras::unfinishedReturns();
        if (const auto list = unfinished.isEmpty() ? nullptr : weak.lock())
            list->finishReturns(unfinished);
        MemoExtras::forgetExtrasOutOfTrash();
        MemoExtras::forgetExpiredLostFiles();
    });
    return true;
}

void RecordingListWithDBStorage::closeDatabase() {
    if (!database())
        return;
    commitSynchronously(true);
    for (const auto &recording : index().recordings())
        recording->databaseDidClose();
    const std::lock_guard lock(monitor());
    m_database = nullptr;
    m_isLoaded = false;
}

void RecordingListWithDBStorage::reloadFromDatabase() {
    openDatabase();
}

RecordingDatabase::Pointer RecordingListWithDBStorage::database() const {
    const std::lock_guard lock(monitor());
    return m_database;
}

bool RecordingListWithDBStorage::commitSynchronously(bool synchronously) {
    const auto lifecycle = AppLifecycle::shared();
    const qint64 task = lifecycle->beginBackgroundTask(u"Saving memos"_s);
    const auto commit = [recordings = index().recordings(), lifecycle, task, synchronously] {
        bool areAllSaved = true;
        // What must not be lost first: a file may be held for as long as a recording lasts.
        for (const auto &recording : recordings)
            areAllSaved &= !recording->database() || recording->commitRow();
        for (const auto &recording : recordings)
            areAllSaved &= recording->commitSynchronously(synchronously);
        lifecycle->endBackgroundTask(task);
        return areAllSaved;
    };
    if (synchronously)
        return commit();
    MemoWork::fileOperationQueue()->async(commit);
    return true;
}

Recording::Pointer RecordingListWithDBStorage::recordingCreatingRecordingWithTitle(
    const QString &title, Date date) {
    // Without a database, its file says it all, and brings it back at the next start.
    return make<Recording>(
        RecordingRow{.uid = Bookmark::generateUID(), .title = title, .date = date, .valuesBehind = 1},
        database(), sharedFrom(this));
}

void RecordingListWithDBStorage::optimizeWithCompletion(const std::function<void()> &completion) {
    DispatchQueue::global()->async([database = database(), completion] {
        const Date begin = Date::now();
        if (database)
            database->compact();
        KTAKAnalyticsHelper::logEvent(
            u"Data/Vacuum"_s, {.timeSince = begin, .handling = KTAKAnalyticsHelperParameterHandlingTime});
        if (completion)
            MainLoop::shared().post(completion);
    });
}

void RecordingListWithDBStorage::upgradeDBAddingBookmarksTexts() {
    for (const auto &recording : index().recordings())
        recording->upgradeDBAddingBookmarksText();
}

QList<Recording::Pointer> RecordingListWithDBStorage::recordingsWithoutKeptNotes() const {
    QList<Recording::Pointer> recordings;
    if (const auto database = this->database())
        for (const QString &uid : database->uidsWithoutKeptNotes())
            if (const auto recording = recordingForUid(uid);
                recording && KT_isDownloadedAndCurrent(recording->currentURL()))
                recordings.prepend(recording);
    return recordings;
}

QSet<QString> RecordingListWithDBStorage::recordingUIDsContainingText(
    const QString &text, const KTNSProgress::Pointer &progress) {
    const auto database = this->database();
    // Rows get new bookmarks some seconds later; and that of a running take is always behind.
    for (const auto &recording : index().recordings())
        if (recording->areBookmarksDirty() && recording->isDatabaseDirty())
            recording->noteChanges();
    const QSet<QString> uids =
        database ? database->uidsContainingText(text, [&] { return progress->isCanceled(); })
                 : QSet<QString>();
    progress->setProgressFinishedWithError();
    return uids;
}

std::optional<QList<Recording::Pointer>> RecordingListWithDBStorage::recordingsContainingText(
    const QString &text, const KTNSProgress::Pointer &progress) {
    const QSet<QString> uids = recordingUIDsContainingText(text, progress);
    if (progress->isCanceled())
        return {};
    QList<Recording::Pointer> recordings;
    for (const QString &uid : uids)
        if (const auto recording = recordingForUid(uid))
            recordings.append(recording);
    return recordings;
}
