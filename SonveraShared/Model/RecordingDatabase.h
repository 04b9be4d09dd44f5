#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/Model/RecordingRow.h"

#include <QSet>

#include <functional>
#include <memory>
#include <mutex>

struct sqlite3;
struct sqlite3_stmt;

/// A file that has to go, noted before anything is removed.
struct FileRemoval {
    QString path;
    /// The memo's. A file that carries another one by the time it's looked at has taken the place of the one
    /// that was meant, and stays.
    QString uid;
    bool usesTrash = true;
};

/// The cache of all memos: one row each, so that the list can be shown, sorted and searched without opening
/// their files. Also notes what was begun with files, so that it's finished after a crash.
///
/// May be used from any thread; calls wait for each other, and each one happens as a whole or not at all.
/// Never calls out. Nobody asks for another lock while inside.
class RecordingDatabase {
public:
    using Pointer = std::shared_ptr<RecordingDatabase>;

    /// Makes or upgrades it as needed. A damaged file is set aside, and an empty one takes its place. Null,
    /// with an error, when it can't be opened now; it then stays as it is.
    static Pointer open(const QString &path, Error *error = nullptr);
    ~RecordingDatabase();

    /// All rows, whole, with one statement. Empty, with an error, when they can't be read.
    QList<RecordingRow> rows(bool orderedByTitle, Error *error = nullptr);
    /// A memo without a file, with a new uid. Nothing on failure.
    std::optional<RecordingRow> insertRow(const QString &title, Date date, Error *error = nullptr);
    /// The texts to be searched stay as they are where they're null.
    bool updateRow(const RecordingRow &row, const QString &transcription, const QString &bookmarksText,
        Error *error = nullptr);
    /// Removes the row and notes the files that go with it, in one step.
    bool removeRow(qint64 primaryKey, const QList<FileRemoval> &files, Error *error = nullptr);
    /// Saves the row and notes the files that it no longer uses, in one step.
    bool updateRow(const RecordingRow &row, const QList<FileRemoval> &files, Error *error = nullptr);

    /// What is still to be removed.
    QList<FileRemoval> removals();
    bool forgetRemoval(const QString &path, Error *error = nullptr);

    /// The uids of memos whose transcript or bookmarks hold the text; "*" stands for any characters and "?"
    /// for one. Cases are told apart as little as in titles. What was found so far when `isCancelled` says
    /// so.
    QSet<QString> uidsContainingText(const QString &text, const std::function<bool()> &isCancelled);
    /// Makes the file as small as it can be. Takes long.
    bool compact(Error *error = nullptr);

private:
    RecordingDatabase() = default;

    std::mutex m_mutex;
    sqlite3 *m_database = nullptr;
};
