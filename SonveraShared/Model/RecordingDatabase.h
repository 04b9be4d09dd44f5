#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/Model/MemoMutex.h"
#include "SonveraShared/Model/RecordingRow.h"

#include <QSet>

#include <atomic>
#include <functional>
#include <memory>

/// A file that has to go, noted before anything is removed.
struct FileRemoval {
    QString path;
    /// The memo's. A file that carries another one by the time it's looked at has taken the place of the one
    /// that was meant, and stays.
    QString uid;
    /// Always: also where the user has switched the trash off.
    enum Trash { Never, AsUsual, Always };
    Trash trash = AsUsual;
    /// As RecordingRow keeps them, so that it goes although others rename it meanwhile. The fingerprint isn't
    /// noted on disk.
    quint64 number = 0, fingerprint = 0;
};

/// The cache of all memos: one row each, so that the list can be shown, sorted and searched without opening
/// their files. Also notes what was begun with files, so that it's finished after a crash.
///
/// May be used from any thread; calls wait for each other, a search apart, and each one happens as a whole or
/// not at all. What addRow(), updateRow() and removeRow() have done outlasts a power failure. Nobody asks for
/// another lock while inside.
class RecordingDatabase {
public:
    using Pointer = std::shared_ptr<RecordingDatabase>;

    /// Makes or upgrades it as needed. A damaged file is set aside, and an empty one takes its place. Null,
    /// with an error, when it can't be opened now; it then stays as it is.
    static Pointer open(const QString &path, Error *error = nullptr);
    ~RecordingDatabase();

    /// All rows, whole, with one statement. Empty, with an error, when they can't be read.
    QList<RecordingRow> rows(bool orderedByTitle, Error *error = nullptr);
    /// As RecordingRow has them; null where no row has ever had any. Nothing when they can't be read now.
    struct KeptNotes {
        QByteArray bookmarks, words;
    };
    std::optional<KeptNotes> keptNotes(qint64 primaryKey);
    /// Of memos that versions without them have saved last, the latest first.
    QStringList uidsWithoutKeptNotes();
    /// Those that the memo's file has. Answers whether it did: not if the memo has got another state of it
    /// since the row was read. What is null stays as it is. A crash may cost it.
    bool keepNotes(const RecordingRow &row);
    /// For a new memo, which gets its primary key. Otherwise like updateRow().
    bool addRow(RecordingRow &row, const QString &transcription, const QString &bookmarksText,
        const QList<FileRemoval> &files = {}, Error *error = nullptr);
    /// Saves the row and notes the files that it no longer uses, in one step. The texts to be searched stay
    /// as they are where they're null.
    bool updateRow(const RecordingRow &row, const QString &transcription, const QString &bookmarksText,
        const QList<FileRemoval> &files = {}, Error *error = nullptr);
    /// Removes those that earlier versions made for new memos, and never saved again: the program was killed
    /// before they got a file or anything from the user.
    bool removeUnusedRows(Error *error = nullptr);
    /// Removes the row and notes the files that go with it, in one step.
    bool removeRow(qint64 primaryKey, const QList<FileRemoval> &files, Error *error = nullptr) {
        return removeRows({primaryKey}, files, error);
    }
    /// The same for several, all or none.
    bool removeRows(
        const QList<qint64> &primaryKeys, const QList<FileRemoval> &files, Error *error = nullptr);

    /// What is still to be removed.
    QList<FileRemoval> removals();
    bool forgetRemovals(const QStringList &paths, Error *error = nullptr);
    bool forgetRemoval(const QString &path, Error *error = nullptr) { return forgetRemovals({path}, error); }

    /// The uids of memos whose transcript or bookmarks hold the text; "*" stands for any characters and "?"
    /// for one. Cases are told apart as little as in titles. What was found so far when `isCancelled` says
    /// so.
    QSet<QString> uidsContainingText(const QString &text, const std::function<bool()> &isCancelled);
    /// Writes a database of its own with all that the one at `path` holds at one moment; whoever has that one
    /// open goes on saving. The same contents make the same file. There must be nothing at `copy` yet, and on
    /// failure there is nothing.
    static bool writeSnapshot(const QString &path, const QString &copy, Error *error = nullptr);
    /// Makes the file as small as it can be. Takes long.
    bool compact(Error *error = nullptr);

private:
    struct Connection;
    explicit RecordingDatabase(const QString &path);

    // Answer SQLite's code.
    int connect();
    int replaceDamaged();
    bool succeeded(int result, const char *failure, Error *error);
    /// Answers the change's number; 0 when nothing was changed.
    quint64 change(const std::function<int(Connection &)> &work, const char *failure, Error *error);
    /// Returns when that change is on the disk. False for the number 0, too.
    bool sync(quint64 change, Error *error);

    const QString m_path;
    MemoMutex<MemoLock::Database> m_mutex;
    std::unique_ptr<Connection> m_connection;
    /// Whether changes go to a log first. Then nobody waits for the disk with the mutex held.
    std::atomic<bool> m_isLogged = false;
    std::atomic<quint64> m_changes = 0;
    MemoMutex<MemoLock::Database> m_syncMutex;
    quint64 m_syncedChanges = 0;
};
