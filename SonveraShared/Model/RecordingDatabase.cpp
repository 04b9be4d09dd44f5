/*
 * Keeps memos as rows of an SQLite file, with tables beside them for what the memos' files still
 * lack, for files to be removed and for kept notes. Opening brings the tables up to date and puts
 * a new database in place of a damaged one. Saving, adding and removing memos runs as a numbered
 * transaction under m_mutex, after which sync() sees to the log reaching the disk. Notes are
 * joined to memos by pk and checked against the uid on opening. Searches and snapshots use
 * connections of their own and don't wait for m_mutex.
 */
#include "SonveraShared/Model/RecordingDatabase.h"

#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/RowSync.h"
#include "SonveraShared/Model/TextSearch.h"

#include <QFile>
#include <QFileInfo>

#include <map>

#include <sqlite3.h>

namespace {

constexpr std::chrono::milliseconds patience{1000};
// Archiving and unarchiving an edit list must use the same key, or stored lists come back empty.
const QString editListKey = u"Array"_s;

constexpr const char *createRecordings =
    "CREATE TABLE recordings ( 'pk' INTEGER PRIMARY KEY, 'uid' CHAR(80), 'title' CHAR(32), 'fileName' "
    "CHAR(32), 'date' REAL, 'playTime' REAL, 'channelsCount' INTEGER, 'sampleRate' REAL, 'fileSize' INTEGER, "
    "'category' INTEGER, 'downloaded' INTEGER, 'star' INTEGER, 'tags' VARCHAR, 'ubiquitous' INTEGER, "
    "'volume' REAL, 'volumeBoostPosition' INTEGER, 'sourceFileDescriptions' BLOB, 'notification' BLOB, "
    "'fileModified' REAL, 'transcriptionType' INTEGER, 'reminderDate' REAL, 'reminderActive' INTEGER, "
    "'lastPosition' REAL, 'transcription' VARCHAR, 'bookmarksText' VARCHAR);";
constexpr const char *createVersion = "CREATE TABLE version ( 'version' INTEGER PRIMARY KEY );";
constexpr const char *createCategories =
    "CREATE TABLE categories ( 'pk' INTEGER PRIMARY KEY, 'title' CHAR(32) );"
    "INSERT INTO categories (title) VALUES ('none');";
// The table is emptied first, so that it holds a single row. prepareTables() rebuilds whatever has
// 110 or less.
constexpr const char *setVersion = "DELETE FROM version; INSERT INTO version (version) VALUES (111);";
/// What the memos' files don't have yet, what is still to be removed, and how files are known again. Rows
/// that other versions of the program know nothing of stand beside theirs.
constexpr const char *createNotes =
    "CREATE TABLE IF NOT EXISTS filesBehind ( 'pk' INTEGER PRIMARY KEY, "
    "'isFileBehind' INTEGER, 'isNameBehind' INTEGER, 'memo' CHAR(80) );"
    "CREATE TABLE IF NOT EXISTS transcriptsBehind ( 'pk' INTEGER PRIMARY KEY, "
    "'transcription' VARCHAR, 'edits' BLOB, 'memo' CHAR(80) );"
    "CREATE TABLE IF NOT EXISTS removals ( 'path' VARCHAR PRIMARY KEY, 'uid' "
    "CHAR(80), 'usesTrash' INTEGER, 'number' INTEGER );"
    "CREATE TABLE IF NOT EXISTS files ( 'pk' INTEGER PRIMARY KEY, 'number' INTEGER, "
    "'fingerprint' INTEGER, 'memo' CHAR(80), 'areNotesKept' INTEGER );"
    "CREATE TABLE IF NOT EXISTS keptNotes ( 'pk' INTEGER PRIMARY KEY, 'bookmarks' BLOB, "
    "'words' BLOB, 'memo' CHAR(80) );";
// These are keyed by a memo's pk and get a memo column that ties them to its uid. The removals
// table is keyed by path and isn't bound this way.
constexpr const char *tablesOfNotes[] = {"filesBehind", "transcriptsBehind", "files", "keptNotes"};
/// Other versions delete a memo without its notes, and the next one gets its row's number.
constexpr const char *bindNotes =
    "DELETE FROM %1 WHERE NOT EXISTS (SELECT * FROM recordings r WHERE r.pk=%1.pk AND "
    "r.uid=ifnull(%1.memo,r.uid));"
    "UPDATE %1 SET memo=(SELECT uid FROM recordings r WHERE r.pk=%1.pk) WHERE memo IS NULL;";
/// Memos of the oldest versions have no uid, also after later ones have upgraded their database.
constexpr const char *fillUids =
    "UPDATE recordings SET uid=CASE WHEN ifnull(fileName,'')<>'' THEN fileName ELSE "
    "hex(randomblob(4))||'-'||hex(randomblob(2))||'-'||hex(randomblob(2))||'-'||hex(randomblob(2))||'-'||"
    "hex(randomblob(6)) END WHERE ifnull(uid,'')=''";

// A null string binds nothing and so leaves the parameter NULL, while an empty one is stored as
// ''. update() relies on this: its ifnull() keeps the stored transcription when it gets a null
// string.
void bind(sqlite3_stmt *statement, int index, const QString &text) {
    // SQLite has to copy the bytes, since they are gone when this function returns and the
    // statement is stepped later.
    const QByteArray bytes = text.toUtf8();
    if (!text.isNull())
        sqlite3_bind_text64(
            statement, index, bytes.constData(), quint64(bytes.size()), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void bind(sqlite3_stmt *statement, int index, const QByteArray &data) {
    // Null and empty differ here, too: null stays NULL, and an empty array becomes a blob of no
    // length.
    if (!data.isNull())
        sqlite3_bind_blob64(statement, index, data.constData(), quint64(data.size()), SQLITE_TRANSIENT);
}

void bind(sqlite3_stmt *statement, int index, double value) {
    sqlite3_bind_double(statement, index, value);
}

// No date is stored as 0, which read() takes for no date again. A date of exactly 0 seconds
// therefore can't be told from a missing one.
void bind(sqlite3_stmt *statement, int index, const std::optional<Date> &date) {
    bind(statement, index, date ? date->secondsSince2001() : 0);
}

template <std::integral T>
void bind(sqlite3_stmt *statement, int index, T value) {
    // Unsigned 64-bit numbers above the signed maximum are stored as negative ones. read() casts
    // them back, so 2^64-1 goes in as -1 and comes out as 2^64-1.
    sqlite3_bind_int64(statement, index, sqlite3_int64(value));
}

void bind(sqlite3_stmt *statement, int index, const EditList &editList) {
    // An empty list leaves the column NULL, and read() then leaves the field as it was.
    if (!editList.isEmpty())
        bind(statement, index, KeyedArchive::archive(editList.toStored({}), editListKey));
}

/// Valid until the next row.
QByteArrayView bytesIn(sqlite3_stmt *row, int column) {
    // The text must be asked for before its length, since SQLite may first convert the value to
    // UTF-8, and only then does the length fit the pointer.
    const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(row, column));
    return {text, sqlite3_column_bytes(row, column)};
}

QString textIn(sqlite3_stmt *row, int column) {
    const QByteArrayView bytes = bytesIn(row, column);
    // Keeps NULL apart from empty text, which rowIn() needs in order to replace only a title that
    // is NULL.
    return bytes.isNull() ? QString() : QString::fromUtf8(bytes);
}

// SQLite answers a null pointer for an empty blob as for NULL, so both come back as a null array.
// Whoever must tell them apart has to ask for the column's type, as keptNotes() does.
QByteArray dataIn(sqlite3_stmt *row, int column) {
    const auto *data = static_cast<const char *>(sqlite3_column_blob(row, column));
    return QByteArray(data, sqlite3_column_bytes(row, column));
}

void read(sqlite3_stmt *row, int column, QString &text) {
    text = textIn(row, column);
}

void read(sqlite3_stmt *row, int column, double &number) {
    number = sqlite3_column_double(row, column);
}

void read(sqlite3_stmt *row, int column, std::optional<Date> &date) {
    if (const double seconds = sqlite3_column_double(row, column); seconds != 0)
        date = Date(seconds);
}

// Chosen over the integral template for bool fields. Where a LEFT JOIN finds no row the column is
// NULL, which reads as 0 and so as false.
void read(sqlite3_stmt *row, int column, bool &isSo) {
    isSo = sqlite3_column_int64(row, column) > 0;
}

template <std::integral T>
void read(sqlite3_stmt *row, int column, T &number) {
    number = T(sqlite3_column_int64(row, column));
}

void read(sqlite3_stmt *row, int column, EditList &editList) {
    if (const QByteArray stored = dataIn(row, column); !stored.isEmpty())
        editList =
            EditList::fromStored(KeyedArchive::unarchive(stored, {}, editListKey)).value_or(EditList());
}

// Three numbers for each edit, one after another, in the order in which editsIn() takes them
// apart.
QVariantList numbersOf(const QList<RecordingEdit> &edits) {
    QVariantList numbers;
    for (const RecordingEdit &edit : edits)
        numbers << edit.position << edit.removedLength << edit.insertedLength;
    return numbers;
}

QList<RecordingEdit> editsIn(const QVariantList &numbers) {
    QList<RecordingEdit> edits;
    // Numbers that don't make a whole edit are dropped: of seven, 0 to 2 and 3 to 5 become two
    // edits and the last is left out.
    for (qsizetype i = 0; i + 2 < numbers.size(); i += 3)
        edits.append({numbers[i].toDouble(), numbers[i + 1].toDouble(), numbers[i + 2].toDouble()});
    return edits;
}

// Names in the property list that editsOf() writes and rowIn() reads. Entries saved under a name
// that is changed here would no longer be found.
const QString wordsKey = u"words"_s, bookmarksKey = u"bookmarks"_s, positionsKey = u"positions"_s,
              unsavedKey = u"unsaved"_s, inFileKey = u"inFile"_s, fileStateKey = u"fileState"_s,
              ownFileKey = u"ownFileDuration"_s, sentStateKey = u"sentState"_s;

// Decides both whether editsOf() writes the duration and whether noteWhatFileLacks() keeps a row
// for it. Without an edit list the duration doesn't count.
bool hasOwnFileDuration(const RecordingRow &row) {
    return !row.editList.isEmpty() && row.ownFileDuration > 0;
}

// Packs what has no column of its own into one blob. The three lists are written even when they
// are empty; the other entries only if there is something to keep, and rowIn() reads missing ones
// as null or 0.
QByteArray editsOf(const RecordingRow &row) {
    QVariantMap edits{{wordsKey, numbersOf(row.transcriptionEdits)},
        {bookmarksKey, numbersOf(row.bookmarkEdits)}, {positionsKey, row.movedBookmarks}};
    // The bookmarks in the file and the file's state are stored only along with unsaved bookmarks.
    // Empty bookmarks count as unsaved, null ones don't.
    if (!row.unsavedBookmarks.isNull())
        edits.insert({{unsavedKey, row.unsavedBookmarks}, {inFileKey, row.fileBookmarks},
            {fileStateKey, row.fileState}});
    if (hasOwnFileDuration(row))
        edits.insert(ownFileKey, row.ownFileDuration);
    if (!row.sentState.isEmpty())
        edits.insert(sentStateKey, row.sentState);
    return PropertyList::write(edits, PropertyList::Format::Binary);
}

/// In the order of the columns that rows() asks for.
RecordingRow rowIn(sqlite3_stmt *row) {
    RecordingRow memo;
    int column = 0;
    // The fold runs from left to right and moves on by one column per field: pk is column 0, the
    // first memo value column 1. A field added here needs its column at the same place in the
    // select of rows().
    const auto next = [&](auto &...fields) { (read(row, column++, fields), ...); };
    next(memo.primaryKey);
    forEachMemoValue([&](const auto &value) { next(memo.*value.field); });
    next(memo.fileName, memo.ubiquitous, memo.fileModified, memo.lastPosition, memo.valuesBehind,
        memo.isNameBehind, memo.fileNumber, memo.fingerprint, memo.unsavedTranscription);
    // NULL for a memo that has no row in transcriptsBehind. The fields then keep their defaults.
    if (const QByteArray edits = dataIn(row, column++); !edits.isEmpty()) {
        const QVariantMap all = PropertyList::read(edits).toMap();
        memo.transcriptionEdits = editsIn(all.value(wordsKey).toList());
        memo.bookmarkEdits = editsIn(all.value(bookmarksKey).toList());
        memo.movedBookmarks = all.value(positionsKey).toMap();
        memo.unsavedBookmarks = all.value(unsavedKey).toByteArray();
        memo.fileBookmarks = all.value(inFileKey).toByteArray();
        memo.fileState = all.value(fileStateKey).toByteArray();
        memo.ownFileDuration = all.value(ownFileKey).toDouble();
        memo.sentState = all.value(sentStateKey).toByteArray();
    }
    // Only a title that is NULL is replaced. An empty one stays empty.
    if (memo.title.isNull())
        memo.title = u"No title"_s;
    // Stored as 0 or NULL, the date was read as none. Callers get a memo that has one in any case.
    if (!memo.date)
        memo.date = Date(0);
    return memo;
}

/// Each with this after it.
QByteArray columnsWith(const char *ending) {
    // The ending follows the last column as well: with "," the result is like "a,b,". Callers must
    // therefore go on with another column, as both statements do with fileName.
    QByteArray columns;
    forEachMemoValue([&](const auto &value) { columns.append(value.column).append(ending); });
    return columns;
}

} // namespace

/// The open database. Functions answer SQLite's code.
struct RecordingDatabase::Connection {
    // Declared before the statements, so that it is destroyed after them and closes when they are
    // finalized.
    SQLite::Database database;
    // Keyed by the address of the text, not by what it says. A text given to run() must therefore
    // stay where it is, unchanged, as long as the connection lives. A temporary's address could
    // come up again with another text and get the wrong statement.
    std::map<const char *, SQLite::Statement> statements;

    explicit Connection(const QString &path)
        : database(SQLite::open(path, patience)) {}
    sqlite3 *handle() const { return database.get(); }
    int code() const { return SQLite::errorCode(handle()); }
    // Answers SQLITE_DONE for success as run() does, so that callers compare both with the same
    // value.
    int execute(const char *text) { return SQLite::execute(handle(), text) ? SQLITE_DONE : code(); }

    // Prepares each text once, binds the values to the parameters from 1 on and steps through all
    // rows. Anything but SQLITE_DONE is a failure. While forRow is called the statement is still
    // in use, so it must not run the same text again.
    template <typename... Values>
    int run(const char *text, const std::function<void(sqlite3_stmt *)> &forRow, const Values &...values) {
        SQLite::Statement &statement = statements[text];
        if (!statement)
            statement = SQLite::prepare(handle(), text);
        if (!statement)
            return code();
        int index = 0;
        (bind(statement.get(), ++index, values), ...);
        int result = sqlite3_step(statement.get());
        for (; result == SQLITE_ROW; result = sqlite3_step(statement.get()))
            if (forRow)
                forRow(statement.get());
        // Ends the statement, also after a failure, so that it holds no lock on the database and
        // can be bound again.
        sqlite3_reset(statement.get());
        // Needed because bind() skips null values. Without it, a null text would be saved as the
        // text of the call before.
        sqlite3_clear_bindings(statement.get());
        return result;
    }

    /// All of the work, or nothing.
    int transact(const std::function<int()> &work) {
        // Asks for the write lock at once, so that a database that is busy fails here and not in
        // the middle of the work.
        int result = execute("BEGIN IMMEDIATE");
        if (result != SQLITE_DONE)
            return result;
        result = work();
        if (result == SQLITE_DONE)
            result = execute("COMMIT");
        // Also after a COMMIT that failed, which can leave the transaction open and make the next
        // BEGIN fail. The caller gets the first failure, not the result of the rollback.
        if (result != SQLITE_DONE)
            execute("ROLLBACK");
        return result;
    }

    // Sets the row's primaryKey, which the functions below need.
    int insert(RecordingRow &row);
    int update(const RecordingRow &row, const QString &transcription, const QString &bookmarksText);
    int noteWhatFileLacks(const RecordingRow &row);
    int keepNotes(const RecordingRow &row);
    int noteFile(const RecordingRow &row);
    int note(const QList<FileRemoval> &files);

    // Empty if there is no such table, which is how prepareTables() finds out what exists.
    QStringList columnsOf(const char *table) {
        QStringList names;
        run(
            "SELECT name FROM pragma_table_info(?)", [&](sqlite3_stmt *row) { names.append(textIn(row, 0)); },
            QString::fromLatin1(table));
        return names;
    }

    /// Makes the tables, or brings those of an older version to the form that new ones have.
    int prepareTables() {
        // Read before anything is renamed or made, since the columns to copy are found by
        // comparing with these.
        const QStringList former = columnsOf("recordings");
        const bool hasVersion = !columnsOf("version").isEmpty();
        // Memos without a version table count as version 100 and are rebuilt. An empty version
        // table gives NULL, read as 0, and max() keeps the 100.
        qint64 version = 100;
        if (hasVersion) {
            const int result = run("SELECT max(version) FROM version", [&](sqlite3_stmt *row) {
                version = std::max(version, qint64(sqlite3_column_int64(row, 0)));
            });
            if (result != SQLITE_DONE)
                return result;
        }
        // The steps are collected and executed together. connect() calls this within a
        // transaction, so that a failure halfway leaves the former tables as they were.
        QByteArray steps = createNotes;
        // There are three cases: without a table one is made, one of version 110 or less is
        // renamed so that its rows can be copied to a new one, and a later one stays in place.
        if (former.isEmpty()) {
            steps += createRecordings;
        } else if (version <= 110) {
            steps += "ALTER TABLE recordings RENAME TO formerRecordings;";
            steps += createRecordings;
        }
        if (former.isEmpty() || version <= 110) {
            if (!hasVersion)
                steps += createVersion;
            steps += setVersion;
            // Categories can be there already, and making the table again would fail and undo
            // everything.
            if (columnsOf("categories").isEmpty())
                steps += createCategories;
        }
        int result = execute(steps.constData());
        if (result != SQLITE_DONE)
            return result;
        // No rows have to be copied. A version above 111 isn't lowered, since setVersion isn't
        // among the steps then.
        if (former.isEmpty() || version > 110)
            return finishTables();
        // Copies only the columns that both tables have, by name, so their order doesn't matter.
        // If the former table has pk, title and one unknown column, "pk,title" is copied and the
        // rest goes with the table. SQLite's names ignore case, and so does the comparison.
        QStringList kept = columnsOf("recordings");
        kept.removeIf([&](const QString &name) { return !former.contains(name, Qt::CaseInsensitive); });
        const QString names = kept.join(u',');
        result = execute(u"INSERT INTO recordings (%1) SELECT %1 FROM formerRecordings;"
                         "DROP TABLE formerRecordings;"_s.arg(names)
                             .toUtf8()
                             .constData());
        return result == SQLITE_DONE ? finishTables() : result;
    }

    /// What later versions have beside the columns of the first one.
    int addColumns() {
        // Runs for new tables, too, since createRecordings doesn't have to name each memo value.
        // The columns are added without a type.
        const QStringList present = columnsOf("recordings");
        int result = SQLITE_DONE;
        forEachMemoValue([&](const auto &value) {
            if (result == SQLITE_DONE &&
                !present.contains(QString::fromLatin1(value.column), Qt::CaseInsensitive))
                result = execute(
                    QByteArray("ALTER TABLE recordings ADD COLUMN ").append(value.column).constData());
        });
        return result;
    }

    // Runs on each opening, so every step must do nothing where its work is already done.
    int finishTables() {
        int result = addColumns();
        // Must come before the notes are bound below. A note bound to an empty uid would no longer
        // match once the uid is filled, and would be deleted on the next opening.
        if (result == SQLITE_DONE)
            result = execute(fillUids);
        // CREATE TABLE IF NOT EXISTS leaves a table alone that is already there, so columns that
        // it lacks are added here.
        if (result == SQLITE_DONE && !columnsOf("removals").contains(u"number"_s))
            result = execute("ALTER TABLE removals ADD COLUMN 'number' INTEGER");
        if (result == SQLITE_DONE && !columnsOf("files").contains(u"areNotesKept"_s))
            result = execute("ALTER TABLE files ADD COLUMN 'areNotesKept' INTEGER");
        for (const char *table : tablesOfNotes) {
            const QString name = QString::fromLatin1(table);
            if (result == SQLITE_DONE && !columnsOf(table).contains(u"memo"_s))
                result =
                    execute(u"ALTER TABLE %1 ADD COLUMN 'memo' CHAR(80)"_s.arg(name).toUtf8().constData());
            // If a note has pk 7 and memo "A" but row 7 now has the uid "B", the note is deleted.
            // If its memo is NULL, it gets "B".
            if (result == SQLITE_DONE)
                result = execute(QString::fromLatin1(bindNotes).arg(name).toUtf8().constData());
        }
        return result;
    }
};

RecordingDatabase::RecordingDatabase(const QString &path)
    : m_path(path) {}

RecordingDatabase::~RecordingDatabase() = default;

// Also used by replaceDamaged(), so it has to start from nothing but the path. Success is
// SQLITE_DONE, although a good opening by itself gives SQLITE_OK.
int RecordingDatabase::connect() {
    m_connection = std::make_unique<Connection>(m_path);
    int result = m_connection->code();
    if (result == SQLITE_OK)
        result = m_connection->execute("PRAGMA journal_mode=WAL");
    // Another program that reads the database keeps it from changing its journal, and from nothing else.
    m_isLogged = result == SQLITE_DONE;
    // With a log, commits then don't wait for the disk. sync() does that afterwards, once for
    // several changes if it can.
    if (m_isLogged)
        m_connection->execute("PRAGMA synchronous=NORMAL");
    // The low byte is the primary code, so that extended ones count as well: SQLITE_BUSY_SNAPSHOT
    // is 517, and 517 & 0xff is 5, SQLITE_BUSY. The tables are prepared even if the journal
    // couldn't be changed.
    if (m_isLogged || (result & 0xff) == SQLITE_BUSY)
        result = m_connection->transact([&] { return m_connection->prepareTables(); });
    return result;
}

int RecordingDatabase::replaceDamaged() {
    // The log may have the latest changes, and goes with the rest.
    sqlite3_db_config(m_connection->handle(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    // Closes the database before its files are set aside.
    m_connection.reset();
    systemLog("The memo database %@ is damaged and is set aside", m_path);
    return setAside(m_path, nullptr, {u"-wal"_s, u"-shm"_s}) ? connect() : SQLITE_CANTOPEN;
}

RecordingDatabase::Pointer RecordingDatabase::open(const QString &path, Error *error) {
    if (!FileManager::defaultManager().createFolder(QFileInfo(path).path(), true, {}, error))
        return nullptr;
    const Pointer database(new RecordingDatabase(path));
    // A damaged database is replaced once. If the new one fails as well, that failure is reported.
    int result = database->connect();
    if (SQLite::isCorruption(result))
        result = database->replaceDamaged();
    if (result == SQLITE_DONE)
        return database;
    systemLog("Failed to open the memo database %@ with message '%s'.", path,
        QString::fromUtf8(sqlite3_errstr(result)));
    fail(error, SQLite::errorFor(result, path));
    return nullptr;
}

// Logs a failure and fills the error. The message belongs to the connection, where another
// thread's statement could replace it, so callers hold m_mutex until this returns.
bool RecordingDatabase::succeeded(int result, const char *failure, Error *error) {
    if (result == SQLITE_DONE)
        return true;
    // A statement that finds no row ends well, and yet the memo isn't saved.
    const bool isMissing = result == SQLITE_NOTFOUND;
    systemLog(failure, isMissing ? u"no such row"_s : SQLite::message(m_connection->handle()));
    return fail(error,
        isMissing ? Error::cocoa(CocoaError::FileNoSuchFile, m_path) : SQLite::errorFor(result, m_path));
}

QList<RecordingRow> RecordingDatabase::rows(bool orderedByTitle, Error *error) {
    // The columns must stand in the order in which rowIn() reads them. The joins are LEFT JOINs so
    // that memos without notes are listed, too, and t.transcription is the text not yet in the
    // file, not the column of the same name in recordings.
    static const QByteArray select =
        "SELECT r.pk," + columnsWith(",") +
        "fileName,ubiquitous,fileModified,lastPosition,isFileBehind,isNameBehind,number,fingerprint,"
        "t.transcription,edits FROM recordings r LEFT JOIN filesBehind b ON b.pk=r.pk "
        "LEFT JOIN files f ON f.pk=r.pk LEFT JOIN transcriptsBehind t ON t.pk=r.pk ORDER BY ";
    // Static because run() knows its statements by address.
    static const QByteArray byTitle = select + "title ASC", byDate = select + "date DESC";
    const std::lock_guard lock(m_mutex);
    QList<RecordingRow> rows;
    int result = m_connection->run(
        (orderedByTitle ? byTitle : byDate).constData(), [&](sqlite3_stmt *row) { rows.append(rowIn(row)); });
    // Rows read before the damage was met are dropped. If a new database could be made, the empty
    // list counts as a success.
    if (SQLite::isCorruption(result)) {
        rows.clear();
        result = replaceDamaged();
    }
    return succeeded(result, "Error: failed to read the memos with message '%s'.", error)
               ? rows
               : QList<RecordingRow>();
}

// Nothing is returned only when reading fails. A memo without a row gives notes whose parts are
// both null.
std::optional<RecordingDatabase::KeptNotes> RecordingDatabase::keptNotes(qint64 primaryKey) {
    KeptNotes notes;
    const auto read = [](sqlite3_stmt *row, int column) {
        const QByteArray data = dataIn(row, column);
        // Gives an empty blob back as an empty array that isn't null, so that notes known to be
        // empty differ from notes that were never kept.
        return data.isEmpty() && sqlite3_column_type(row, column) != SQLITE_NULL ? QByteArray("") : data;
    };
    const std::lock_guard lock(m_mutex);
    const int result = m_connection->run(
        "SELECT bookmarks,words FROM keptNotes WHERE pk=?",
        [&](sqlite3_stmt *row) {
            notes = {read(row, 0), read(row, 1)};
        },
        primaryKey);
    return succeeded(result, "Error: failed to read a memo's notes with message '%s'.", nullptr)
               ? std::optional(notes)
               : std::nullopt;
}

// A memo counts if it has no row in files or if the flag there is NULL or 0. The newest come
// first. After a failure the list holds what was read until then.
QStringList RecordingDatabase::uidsWithoutKeptNotes() {
    const std::lock_guard lock(m_mutex);
    QStringList uids;
    const int result = m_connection->run("SELECT uid FROM recordings r LEFT JOIN files f ON f.pk=r.pk WHERE "
                                         "ifnull(areNotesKept,0)=0 ORDER BY date DESC",
        [&](sqlite3_stmt *row) { uids.append(textIn(row, 0)); });
    succeeded(result, "Error: failed to read which notes are kept with message '%s'.", nullptr);
    return uids;
}

// Stores notes only while the memo is still as the caller read it. It doesn't call sync(), so true
// means committed, not that the disk has it.
bool RecordingDatabase::keepNotes(const RecordingRow &row) {
    bool isSame = false;
    const quint64 number = change(
        [&](Connection &connection) {
            // If the file's time has changed since, the notes may belong to older contents.
            // ifnull() is needed because a NULL is read as none and bound as 0 again.
            int result = connection.run(
                "SELECT pk FROM recordings WHERE pk=? AND uid=? AND ifnull(fileModified,0)=?",
                [&](sqlite3_stmt *) { isSame = true; }, row.primaryKey, row.uid, row.fileModified);
            if (result != SQLITE_DONE || !isSame)
                return result;
            result = connection.keepNotes(row);
            // Changes nothing but the flag in a row that exists, so that the file's number and
            // fingerprint stay.
            return result == SQLITE_DONE
                       ? connection.run("INSERT INTO files (pk,memo,areNotesKept) VALUES(?,?,1) ON "
                                        "CONFLICT(pk) DO UPDATE SET areNotesKept=1",
                             {}, row.primaryKey, row.uid)
                       : result;
        },
        "Error: failed to keep a memo's notes with message '%s'.", nullptr);
    // A memo that has changed ends the transaction well, too, without writing anything, so the
    // number alone doesn't tell whether the notes were kept.
    return isSame && number != 0;
}

// Writes only enough to get a primary key. addRow() has update() fill in the rest within the same
// transaction.
int RecordingDatabase::Connection::insert(RecordingRow &row) {
    const int result = run("INSERT INTO recordings (title,date,uid,ubiquitous) VALUES(?,?,?,?)", {},
        row.title.isNull() ? u""_s : row.title, row.date, row.uid, row.ubiquitous);
    // After a failed insert this is the key of an earlier one. addRow() sets it to 0 if no row
    // with this key and uid is there.
    row.primaryKey = sqlite3_last_insert_rowid(handle());
    return result;
}

// Both tables have rows only for memos that lack something, so a row is deleted as soon as its
// memo is up to date.
int RecordingDatabase::Connection::noteWhatFileLacks(const RecordingRow &row) {
    const int result =
        row.valuesBehind || row.isNameBehind
            ? run("INSERT OR REPLACE INTO filesBehind (pk,isFileBehind,isNameBehind,memo) VALUES(?,?,?,?)",
                  {}, row.primaryKey, row.valuesBehind, row.isNameBehind, row.uid)
            : run("DELETE FROM filesBehind WHERE pk=?", {}, row.primaryKey);
    if (result != SQLITE_DONE)
        return result;
    // Must ask for everything that editsOf() stores. A field that is added there but not here
    // would be lost whenever it is the only one set.
    return row.unsavedTranscription.isNull() && row.transcriptionEdits.isEmpty() &&
                   row.bookmarkEdits.isEmpty() && row.movedBookmarks.isEmpty() &&
                   row.unsavedBookmarks.isNull() && !hasOwnFileDuration(row) && row.sentState.isEmpty()
               ? run("DELETE FROM transcriptsBehind WHERE pk=?", {}, row.primaryKey)
               : run("INSERT OR REPLACE INTO transcriptsBehind (pk,transcription,edits,memo) VALUES(?,?,?,?)",
                     {}, row.primaryKey, row.unsavedTranscription, editsOf(row), row.uid);
}

// A part that is null leaves the stored one as it is, while an empty one replaces it. With null
// bookmarks and new words, only the words change.
int RecordingDatabase::Connection::keepNotes(const RecordingRow &row) {
    return row.keptBookmarks.isNull() && row.keptWords.isNull()
               ? SQLITE_DONE
               : run("INSERT INTO keptNotes (pk,bookmarks,words,memo) VALUES(?,?,?,?) ON CONFLICT(pk) DO "
                     "UPDATE SET bookmarks=ifnull(excluded.bookmarks,bookmarks), "
                     "words=ifnull(excluded.words,words), memo=excluded.memo",
                     {}, row.primaryKey, row.keptBookmarks, row.keptWords, row.uid);
}

/// Versions that keep no notes save the row without saying so here.
int RecordingDatabase::Connection::noteFile(const RecordingRow &row) {
    // The flag can rise here but not fall: if 1 is stored and the row comes without its words,
    // max(0,1) keeps 1. The old flag is read before REPLACE removes its row.
    return run("INSERT OR REPLACE INTO files (pk,number,fingerprint,memo,areNotesKept) VALUES(?,?,?,?,"
               "max(?,ifnull((SELECT areNotesKept FROM files WHERE pk=?),0)))",
        {}, row.primaryKey, row.fileNumber, row.fingerprint, row.uid,
        !row.keptBookmarks.isNull() && !row.keptWords.isNull(), row.primaryKey);
}

// Writes every memo value, so the row must be complete. Only the two texts may be null, and then
// keep what is stored.
int RecordingDatabase::Connection::update(
    const RecordingRow &row, const QString &transcription, const QString &bookmarksText) {
    // Never destroyed, since memos may still be saved while the program ends.
    static const auto &statement =
        *new QByteArray("UPDATE recordings SET " + columnsWith("=?,") +
                        "fileName=?, ubiquitous=?, fileModified=?, lastPosition=?, notification=NULL, "
                        "transcription=ifnull(?,transcription), bookmarksText=ifnull(?,bookmarksText) "
                        "WHERE pk=?");
    // Expands memoValues into the arguments. They must come in the order of the columns in the
    // statement, with the primary key last for WHERE.
    int result = std::apply(
        [&](const auto &...values) {
            return run(statement.constData(), {}, row.*values.field..., row.fileName, row.ubiquitous,
                row.fileModified, row.lastPosition, transcription, bookmarksText, row.primaryKey);
        },
        memoValues);
    if (result != SQLITE_DONE)
        return result;
    // Has to be asked before the next statement, which would change the count. A row that is found
    // counts even if its values stay the same. The code makes transact() roll back.
    if (sqlite3_changes(handle()) == 0)
        return SQLITE_NOTFOUND;
    result = noteFile(row);
    if (result == SQLITE_DONE)
        result = keepNotes(row);
    return result == SQLITE_DONE ? noteWhatFileLacks(row) : result;
}

// The path is the primary key, so noting a file again replaces its earlier entry.
int RecordingDatabase::Connection::note(const QList<FileRemoval> &files) {
    int result = SQLITE_DONE;
    for (const FileRemoval &file : files)
        if (result == SQLITE_DONE)
            result = run("INSERT OR REPLACE INTO removals (path,uid,usesTrash,number) VALUES(?,?,?,?)", {},
                file.path, file.uid, int(file.trash), file.number);
    return result;
}

// Numbers successful changes from 1 on, and answers 0 for a failed one. sync() takes that 0 as a
// failure that has already been reported.
quint64 RecordingDatabase::change(
    const std::function<int(Connection &)> &work, const char *failure, Error *error) {
    const std::lock_guard lock(m_mutex);
    const int result = m_connection->transact([&] { return work(*m_connection); });
    return succeeded(result, failure, error) ? ++m_changes : 0;
}

bool RecordingDatabase::sync(quint64 change, Error *error) {
    if (change == 0)
        return false;
    const QString log = m_path + u"-wal"_s;
    // Where a RowSync is current, it takes over the log, and true is answered before the disk has
    // it.
    if (RowSync *later = m_isLogged ? RowSync::current() : nullptr) {
        later->add(log);
        return true;
    }
    // A mutex of its own, so that others can go on changing rows while this waits for the disk.
    const std::lock_guard lock(m_syncMutex);
    // If changes 7 and 8 are committed and the thread of 8 syncs first, m_syncedChanges becomes 8,
    // and the thread of 7 needn't sync. Without a log there is nothing to do here.
    if (!m_isLogged || m_syncedChanges >= change)
        return true;
    // Whatever was changed until now is on the disk, too, so that others needn't wait for it again.
    const quint64 changes = m_changes;
    if (!RowSync::syncLog(log, error))
        return false;
    // The number was taken before syncing. Changes committed meanwhile may not be on the disk and
    // must sync for themselves.
    m_syncedChanges = changes;
    return true;
}

// The files to be removed are noted in the same transaction, so that they are noted only if the
// row is saved. False can also mean that the row is committed but syncing failed.
bool RecordingDatabase::updateRow(const RecordingRow &row, const QString &transcription,
    const QString &bookmarksText, const QList<FileRemoval> &files, Error *error) {
    const quint64 number = change(
        [&](Connection &connection) {
            const int result = connection.update(row, transcription, bookmarksText);
            return result == SQLITE_DONE ? connection.note(files) : result;
        },
        "Error: failed to dehydrate with message '%s'.", error);
    return sync(number, error);
}

// On success the row has its new primary key. After a failure, a key other than 0 says that the
// row is there nevertheless and should be updated, not added.
bool RecordingDatabase::addRow(RecordingRow &row, const QString &transcription, const QString &bookmarksText,
    const QList<FileRemoval> &files, Error *error) {
    const quint64 number = change(
        [&](Connection &connection) {
            int result = connection.insert(row);
            if (result == SQLITE_DONE)
                result = connection.update(row, transcription, bookmarksText);
            return result == SQLITE_DONE ? connection.note(files) : result;
        },
        "Error: failed to insert into the database with message '%s'.", error);
    if (sync(number, error))
        return true;
    // The row may stand there although the disk couldn't promise to keep it, and must not be added twice.
    const std::lock_guard lock(m_mutex);
    // Asks for the uid, too, since the key alone could be that of another memo.
    bool isThere = false;
    m_connection->run(
        "SELECT pk FROM recordings WHERE pk=? AND uid=?", [&](sqlite3_stmt *) { isThere = true; },
        row.primaryKey, row.uid);
    if (!isThere)
        row.primaryKey = 0;
    return false;
}

bool RecordingDatabase::removeRows(
    const QList<qint64> &primaryKeys, const QList<FileRemoval> &files, Error *error) {
    const quint64 number = change(
        [&](Connection &connection) {
            int result = SQLITE_DONE;
            // The notes go with the memo, as SQLite can give its number to the next one. A key
            // without a row is no failure.
            for (const qint64 primaryKey : primaryKeys)
                for (const char *statement : {"DELETE FROM recordings WHERE pk=?",
                         "DELETE FROM filesBehind WHERE pk=?", "DELETE FROM files WHERE pk=?",
                         "DELETE FROM transcriptsBehind WHERE pk=?", "DELETE FROM keptNotes WHERE pk=?"})
                    if (result == SQLITE_DONE)
                        result = connection.run(statement, {}, primaryKey);
            return result == SQLITE_DONE ? connection.note(files) : result;
        },
        "Error: failed to delete from database with message '%s'.", error);
    // The rows are gone, also where the disk can't promise to keep it so.
    sync(number, nullptr);
    return number != 0;
}

// Removes rows without a file name that have no playing time either, or that have no source
// descriptions and whose uid is noted for removal. A row with a file name stays in any case.
bool RecordingDatabase::removeUnusedRows(Error *error) {
    const std::lock_guard lock(m_mutex);
    const int result = m_connection->transact([&] {
        const int removed =
            m_connection->run("DELETE FROM recordings WHERE ifnull(fileName,'')='' AND (playTime IS NULL OR "
                              "(sourceFileDescriptions IS NULL AND uid IN (SELECT uid FROM removals)))",
                {});
        return removed == SQLITE_DONE
                   ? m_connection->run(
                         "DELETE FROM filesBehind WHERE pk NOT IN (SELECT pk FROM recordings)", {})
                   : removed;
    });
    return succeeded(result, "Error: failed to delete from database with message '%s'.", error);
}

QList<FileRemoval> RecordingDatabase::removals() {
    const std::lock_guard lock(m_mutex);
    QList<FileRemoval> files;
    const int result =
        m_connection->run("SELECT path,uid,usesTrash,number FROM removals", [&](sqlite3_stmt *row) {
            // Keeps an unexpected number within the three values that are converted here: 5
            // becomes 2, and -1 becomes 0.
            files.append({textIn(row, 0), textIn(row, 1),
                FileRemoval::Trash(std::clamp(sqlite3_column_int(row, 2), 0, 2)),
                quint64(sqlite3_column_int64(row, 3))});
        });
    succeeded(result, "Error: failed to read the files to be removed with message '%s'.", nullptr);
    return files;
}

bool RecordingDatabase::forgetRemovals(const QStringList &paths, Error *error) {
    // Saves taking the write lock for nothing.
    if (paths.isEmpty())
        return true;
    const std::lock_guard lock(m_mutex);
    const int result = m_connection->transact([&] {
        int removed = SQLITE_DONE;
        // All paths are forgotten or none. One that isn't noted does no harm.
        for (const QString &path : paths)
            if (removed == SQLITE_DONE)
                removed = m_connection->run("DELETE FROM removals WHERE path=?", {}, path);
        return removed;
    });
    return succeeded(result, "Error: failed to delete from database with message '%s'.", error);
}

// Returns the memos found so far when it is cancelled, which is asked before each row. If the
// database can't be opened or read, the result is empty or incomplete, without an error.
QSet<QString> RecordingDatabase::uidsContainingText(
    const QString &text, const std::function<bool()> &isCancelled) {
    QSet<QString> uids;
    // Other connections go on saving while this one reads.
    const SQLite::Database database = SQLite::open(m_path, patience);
    // Declared after the database, so that it is finalized before that is closed. Memos without
    // any text are left out by SQLite already.
    const SQLite::Statement rows =
        SQLite::prepare(database.get(), "SELECT uid,transcription,bookmarksText FROM recordings "
                                        "WHERE ifnull(transcription,'')<>'' OR ifnull(bookmarksText,'')<>''");
    const TextSearch search(text);
    while (rows && !isCancelled() && sqlite3_step(rows.get()) == SQLITE_ROW)
        for (int column : {1, 2})
            if (search.isIn(bytesIn(rows.get(), column))) {
                uids.insert(textIn(rows.get(), 0));
                // One match is enough, so the bookmarks aren't searched after a match in the
                // transcription.
                break;
            }
    // Rows without a uid add an empty one, which names no memo.
    uids.remove(QString());
    return uids;
}

// Copies through SQLite's backup instead of copying the file, so that changes that are still in
// the log come along.
bool RecordingDatabase::writeSnapshot(const QString &path, const QString &copy, Error *error) {
    const SQLite::Database source = SQLite::openForReading(path, patience);
    int result = SQLite::errorCode(source.get());
    if (result != SQLITE_OK)
        return fail(error, SQLite::errorFor(result, path));
    {
        // The block closes the copy before it is handed over or, after a failure, removed.
        const SQLite::Database target = SQLite::open(copy, patience);
        result = SQLite::errorCode(target.get());
        // Nobody needs what a crash leaves of it.
        SQLite::execute(target.get(), "PRAGMA synchronous=OFF");
        if (auto *backup = sqlite3_backup_init(target.get(), "main", source.get(), "main")) {
            // -1 copies all pages in one step, so there is no loop that would have to go on after
            // a part.
            const int copied = sqlite3_backup_step(backup, -1);
            result = sqlite3_backup_finish(backup);
            // The end alone calls it no failure that the database was locked.
            if (result == SQLITE_OK && copied != SQLITE_DONE)
                result = copied;
        }
        // One file, without a log beside it.
        if (result == SQLITE_OK && !SQLite::execute(target.get(), "PRAGMA journal_mode=DELETE"))
            result = SQLite::errorCode(target.get());
    }
    if (result == SQLITE_OK)
        return true;
    // What was copied until the failure isn't left behind.
    QFile::remove(copy);
    return fail(error, SQLite::errorFor(result, copy));
}

bool RecordingDatabase::compact(Error *error) {
    const std::lock_guard lock(m_mutex);
    // SQLite refuses VACUUM within a transaction, so this can't go through transact() as the other
    // changes do.
    return succeeded(
        m_connection->execute("VACUUM"), "Error: failed to compact the database with message '%s'.", error);
}
