#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// The memo list that a database keeps. The audio files stay the truth: without the database, a scan of the
/// folders brings every memo back.
class RecordingListWithDBStorage : public RecordingList {
public:
    using Pointer = std::shared_ptr<RecordingListWithDBStorage>;

    /// Replaces a shared list of another class.
    static Pointer sharedRecordingList();

    void init() override { RecordingList::init(); }
    void init(const QString &databasePath);
    ~RecordingListWithDBStorage() override;

    bool knowsItsRecordings() const override;
    QString databasePath() const;
    /// Saves what is open, then loads the memos of the other database, as openDatabase() does. The same path
    /// does nothing. At the program's start on a queue, since it takes a while.
    bool setDatabasePath(const QString &path, Error *error = nullptr);
    /// Finishes what was begun before a crash, then loads the memos. False, and an empty list, when it can't
    /// be opened now.
    bool openDatabase(Error *error = nullptr);
    /// Saves all memos first.
    void closeDatabase();
    void reloadFromDatabase();
    /// Rows at once, then files. True when everything is saved; without `synchronously`, always.
    bool commitSynchronously(bool synchronously);

    Recording::Pointer recordingCreatingRecordingWithTitle(const QString &title, Date date) override;

    /// Calls the completion on the main thread.
    void optimizeWithCompletion(const std::function<void()> &completion = {});
    void upgradeDBAddingBookmarksTexts();
    /// Those whose files are here and that need keepNotesOfFile(), the latest last. Not for the main thread.
    QList<Recording::Pointer> recordingsWithoutKeptNotes() const;
    // Searches transcripts and bookmarks, for a thread that may wait.
    QSet<QString> recordingUIDsContainingText(const QString &text, const KTNSProgress::Pointer &progress);
    /// Nothing when the progress was cancelled.
    std::optional<QList<Recording::Pointer>> recordingsContainingText(
        const QString &text, const KTNSProgress::Pointer &progress);

private:
    /// Null while it's closed.
    RecordingDatabase::Pointer database() const;

    // Guarded by the monitor.
    QString m_databasePath;
    RecordingDatabase::Pointer m_database;
    /// All memos of the database are in the list.
    bool m_isLoaded = false;
};
