#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"

#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QFile>
#include <QSet>

#include <bit>

#include <sqlite3.h>

namespace {

constexpr const char *createTable =
    "CREATE TABLE properties ( 'pk' INTEGER PRIMARY KEY, 'name' VARCHAR, 'fileName' VARCHAR, 'data' BLOB )";
/// Databases of older versions get it when they are opened.
constexpr const char *createIndex =
    "CREATE INDEX IF NOT EXISTS propertiesOfFiles ON properties (fileName,name)";
constexpr const char *probe = "SELECT * FROM properties WHERE filename=''";
constexpr const char *insertRow = "INSERT INTO properties (name,fileName,data) VALUES(?,?,?)";
constexpr const char *searchForUpdate = "SELECT pk FROM properties WHERE name=? AND fileName=?";
constexpr const char *updateRow = "UPDATE properties SET data=? WHERE pk=?";
constexpr const char *search = "SELECT data FROM properties WHERE name=? AND fileName=?";
constexpr const char *deleteOne = "DELETE FROM properties WHERE name=? AND fileName=?";
constexpr const char *getAllOfFile = "SELECT data,name FROM properties WHERE fileName=?";
// "0" follows "/".
constexpr const char *getOneBelow =
    "SELECT data FROM properties WHERE fileName>=?1||'/' AND fileName<?1||'0' LIMIT 1";
constexpr const char *getAllOfName = "SELECT data,fileName FROM properties WHERE name=?";
constexpr const char *deleteAllOfFile = "DELETE FROM properties WHERE fileName=?";
constexpr const char *deleteAllOfName = "DELETE FROM properties WHERE name=?";
constexpr const char *deleteAll = "DELETE FROM properties";
constexpr const char *getOneOfFile = "SELECT pk FROM properties WHERE fileName=? LIMIT 1";
constexpr const char *renameFile = "UPDATE properties SET fileName=? WHERE fileName=?";

const QString rootKey = u"Properties"_s;

using SQLite::Database, SQLite::Statement, SQLite::prepare, SQLite::execute, SQLite::isCorruption,
    SQLite::errorFor;

Database openDatabase(const QString &path) {
    return SQLite::open(path, KTNSPropertiesManager::patience);
}

std::mutex registryMutex;
QMap<QString, KTNSPropertiesManager::Pointer> registry;

} // namespace

const QString KTNSPropertiesManager::wasRepaired = u"KTNSPropertiesManagerWasRepaired"_s;

QString KTNSPropertiesManager::pathInLibraryIfRelativePath(const QString &path) {
    return QDir::isAbsolutePath(path) ? path : Containers::library() + u'/' + Identity::name + u'/' + path;
}

void KTNSPropertiesManager::createPathInLibraryIfNeeded() {
    FileManager::defaultManager().createFolder(
        Containers::library() + u'/' + Identity::name, true, {{FileAttribute::permissions, 0755}});
}

KTNSPropertiesManager::Pointer KTNSPropertiesManager::propertiesManagerWithFile(
    const QString &path, bool recreateOnError) {
    const QString resolved = QDir::cleanPath(pathInLibraryIfRelativePath(path));
    const std::lock_guard lock(registryMutex);
    Pointer &manager = registry[resolved];
    if (!manager)
        manager = make<KTNSPropertiesManager>(resolved, recreateOnError);
    return manager;
}

void KTNSPropertiesManager::freePropertiesManagers() {
    const std::lock_guard lock(registryMutex);
    registry.clear();
}

void KTNSPropertiesManager::init(const QString &path, bool recreateOnError) {
    // Nobody else has it yet, and who holds another one's monitor may ask for it.
    open(path, recreateOnError);
}

void KTNSPropertiesManager::openUsingFile(const QString &path, bool recreateOnError) {
    const std::lock_guard lock(monitor());
    open(path, recreateOnError);
}

void KTNSPropertiesManager::open(const QString &path, bool recreateOnError) {
    m_recreatable = recreateOnError;
    if (m_database)
        return;
    m_filePath = pathInLibraryIfRelativePath(path);
    m_isClosed = false;
    isReady(nullptr);
}

bool KTNSPropertiesManager::isReady(Error *error) {
    // SQLite would go on with a file that others have moved away.
    int isMoved = 0;
    if (m_database && !m_together &&
        sqlite3_file_control(m_database, "main", SQLITE_FCNTL_HAS_MOVED, &isMoved) == SQLITE_OK && isMoved)
        closeDatabase();
    if (m_database)
        return true;
    if (m_isClosed)
        return fail(error, Error::cocoa(CocoaError::FileReadUnknown, m_filePath));
    QString problem;
    int code = KT_openUsingFile(&problem);
    if (isCorruption(code)) {
        fixCorruptedDB();
        code = KT_openUsingFile(&problem);
    }
    if (code == SQLITE_OK)
        return true;
    systemLog("KTNSPropertiesManager openUsingFile: %@", problem);
    return fail(error, errorFor(code, m_filePath));
}

int KTNSPropertiesManager::KT_openUsingFile(QString *problem) {
    createPathInLibraryIfNeeded();
    const bool exists = QFile::exists(m_filePath);
    Database database = openDatabase(m_filePath);
    const auto message = [&] { return QString::fromUtf8(sqlite3_errmsg(database.get())); };
    int code = sqlite3_errcode(database.get());
    if (code != SQLITE_OK) {
        *problem = format(
            "Failed to open %@database with message '%s'.", exists ? u"existing "_s : QString(), message());
        return code;
    }
    if (!prepare(database.get(), probe)) {
        code = sqlite3_errcode(database.get());
        // A general error says that there is no such table.
        if (code == SQLITE_ERROR)
            code = sqlite3_exec(database.get(), createTable, nullptr, nullptr, nullptr);
        if (code != SQLITE_OK) {
            *problem = format("Error: failed to create database with message '%s'.", message());
            // What neither has the table nor takes it, is no database of ours any more.
            return code == SQLITE_ERROR ? SQLITE_CORRUPT : code;
        }
    }
    // Without it, everything works as well, but slowly.
    execute(database.get(), createIndex);
    m_database = database.release();
    return SQLITE_OK;
}

void KTNSPropertiesManager::close() {
    const std::lock_guard lock(monitor());
    closeDatabase();
    m_isClosed = true;
}

void KTNSPropertiesManager::closeDatabase() {
    for (const auto &[text, statement] : m_statements)
        sqlite3_finalize(statement);
    m_statements.clear();
    if (sqlite3_close(m_database) != SQLITE_OK)
        systemLog("KTNSPropertiesManager close: Error: failed to close database with message '%s'.",
            QString::fromUtf8(sqlite3_errmsg(m_database)));
    m_database = nullptr;
}

int KTNSPropertiesManager::run(const char *text, const QVariantList &values, QList<Row> *rows) {
    sqlite3_stmt *&statement = m_statements[text];
    if (!statement)
        statement = prepare(m_database, text).release();
    if (!statement)
        return sqlite3_errcode(m_database);
    for (int i = 0; i < values.size(); ++i) {
        if (isData(values[i])) {
            const QByteArray data = values[i].toByteArray();
            sqlite3_bind_blob64(statement, i + 1, data.constData(), data.size(), SQLITE_TRANSIENT);
        } else if (isText(values[i])) {
            const QByteArray string = values[i].toString().toUtf8();
            sqlite3_bind_text(statement, i + 1, string.constData(), -1, SQLITE_TRANSIENT);
        } else {
            sqlite3_bind_int64(statement, i + 1, values[i].toLongLong());
        }
    }
    int code = sqlite3_step(statement);
    for (; code == SQLITE_ROW; code = sqlite3_step(statement)) {
        if (!rows)
            continue;
        Row row;
        row.data = QByteArray(
            static_cast<const char *>(sqlite3_column_blob(statement, 0)), sqlite3_column_bytes(statement, 0));
        if (sqlite3_column_count(statement) > 1)
            row.text = QString::fromUtf8(reinterpret_cast<const char *>(sqlite3_column_text(statement, 1)));
        rows->append(row);
    }
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    return code;
}

bool KTNSPropertiesManager::perform(
    const char *operation, const char *failure, Error *error, const std::function<int()> &work) {
    const std::lock_guard lock(monitor());
    // SQLite may have taken back what came before, and this would be stored alone.
    if (m_together && m_together->hasFailed)
        return fail(error, m_together->problem);
    for (bool isRepaired = false; isReady(error); isRepaired = true) {
        const int code = work();
        if (code == SQLITE_DONE)
            return true;
        const bool isDamaged = isCorruption(code);
        if (isDamaged && !isRepaired && !m_together) {
            fixCorruptedDB();
            continue;
        }
        systemLog("KTNSPropertiesManager %s %@: %@", operation, m_filePath,
            format(failure, QString::fromUtf8(sqlite3_errmsg(m_database))));
        const Error problem = errorFor(code, m_filePath);
        if (m_together)
            *m_together = {true, isDamaged, problem};
        return fail(error, problem);
    }
    return false;
}

bool KTNSPropertiesManager::changeTogether(const std::function<bool()> &changes, Error *error) {
    const std::lock_guard lock(monitor());
    if (m_together)
        return changes();
    for (bool isRepaired = false; isReady(error); isRepaired = true) {
        Together together;
        const auto check = [&](const char *step) {
            if (execute(m_database, step))
                return true;
            const int code = sqlite3_errcode(m_database);
            systemLog("KTNSPropertiesManager changeTogether %@: %@", m_filePath,
                QString::fromUtf8(sqlite3_errmsg(m_database)));
            together = {true, isCorruption(code), errorFor(code, m_filePath)};
            return false;
        };
        bool isWanted = true;
        if (check("BEGIN IMMEDIATE")) {
            m_together = &together;
            isWanted = changes();
            m_together = nullptr;
            if (isWanted && !together.hasFailed && check("COMMIT"))
                return true;
            if (!sqlite3_get_autocommit(m_database))
                execute(m_database, "ROLLBACK");
        }
        if (!together.isDamaged || isRepaired)
            return fail(error, together.hasFailed ? together.problem
                                                  : Error::cocoa(CocoaError::FileWriteUnknown, m_filePath));
        fixCorruptedDB();
    }
    return false;
}

QList<KTNSPropertiesManager::Row> KTNSPropertiesManager::read(
    const char *operation, const char *statement, const QVariantList &values, Error *error) {
    QList<Row> rows;
    const bool isSound =
        perform(operation, "Error: failed to read from the database with message '%s'.", error, [&] {
            rows.clear();
            return run(statement, values, &rows);
        });
    return isSound ? rows : QList<Row>();
}

bool KTNSPropertiesManager::remove(
    const char *operation, const char *statement, const QVariantList &values, Error *error) {
    return perform(operation, "Error: failed to delete from database with message '%s'.", error,
        [&] { return run(statement, values); });
}

bool KTNSPropertiesManager::setProperty(
    const QVariant &value, const QString &withName, const QString &forFile, Error *error) {
    const QByteArray data = dataArchivingProperty(value, error);
    if (data.isEmpty()) {
        systemLog("KTNSPropertiesManager setProperty:withName:forFile: the value of %@ can't be archived",
            withName);
        return false;
    }
    return perform("setProperty:withName:forFile:",
        "Error: failed to insert into the database with message '%s'.", error, [&] {
            QList<Row> rows;
            const int code = run(searchForUpdate, {withName, forFile}, &rows);
            if (code != SQLITE_DONE)
                return code;
            return rows.isEmpty() ? run(insertRow, {withName, forFile, data})
                                  : run(updateRow, {data, rows.first().data.toLongLong()});
        });
}

QVariant KTNSPropertiesManager::propertyWithName(const QString &name, const QString &forFile, Error *error) {
    const QList<Row> rows = read("propertyWithName:forFile:", search, {name, forFile}, error);
    return rows.isEmpty() ? QVariant() : propertyUnarchivingData(rows.first().data, error);
}

QVariantMap KTNSPropertiesManager::valuesByText(const QList<Row> &rows, Error *error) {
    QVariantMap values;
    for (const Row &row : rows) {
        const QVariant property = propertyUnarchivingData(row.data, error);
        if (property.isValid())
            values.insert(row.text, property);
    }
    return values;
}

QVariantMap KTNSPropertiesManager::propertiesForFile(const QString &fileName, Error *error) {
    return valuesByText(read("propertiesForFile:", getAllOfFile, {fileName}, error), error);
}

QVariantMap KTNSPropertiesManager::propertiesWithName(const QString &name, Error *error) {
    return valuesByText(read("propertiesWithName:", getAllOfName, {name}, error), error);
}

bool KTNSPropertiesManager::hasPropertiesBelow(const QString &name, Error *error) {
    return !read("hasPropertiesBelow:", getOneBelow, {name}, error).isEmpty();
}

bool KTNSPropertiesManager::deletePropertyWithName(
    const QString &name, const QString &forFile, Error *error) {
    return remove("deletePropertyWithName:forFile:", deleteOne, {name, forFile}, error);
}

bool KTNSPropertiesManager::deletePropertiesForFile(const QString &fileName, Error *error) {
    return remove("deletePropertiesForFile:", deleteAllOfFile, {fileName}, error);
}

bool KTNSPropertiesManager::deletePropertiesWithName(const QString &name, Error *error) {
    return remove("deletePropertiesWithName:", deleteAllOfName, {name}, error);
}

bool KTNSPropertiesManager::deleteAllProperties(Error *error) {
    return remove("deleteAllProperties", deleteAll, {}, error);
}

bool KTNSPropertiesManager::moveProperties(const QString &fromFile, const QString &toFile, Error *error) {
    const auto move = [&] {
        QList<Row> rows;
        int code = run(getOneOfFile, {fromFile}, &rows);
        if (code == SQLITE_DONE && !rows.isEmpty())
            code = run(deleteAllOfFile, {toFile});
        return code == SQLITE_DONE && !rows.isEmpty() ? run(renameFile, {toFile, fromFile}) : code;
    };
    return fromFile == toFile ||
           changeTogether(
               [&] {
                   return perform("moveProperties:toFile:",
                       "Error: failed to update the database with message '%s'.", error, move);
               },
               error);
}

QVariant KTNSPropertiesManager::propertyUnarchivingData(const QByteArray &data, Error *error) {
    return KeyedArchive::unarchive(
        data, ClassRegistry::shared().classNames(Archivable::purpose), rootKey, error);
}

QByteArray KTNSPropertiesManager::dataArchivingProperty(const QVariant &value, Error *error) {
    return KeyedArchive::archive(value, rootKey, error);
}

namespace {

/// Copies a database and gives the copy a new first page, which says that there is a table of properties.
/// Answers the size of its pages; 0 on failure.
int copyWithNewFirstPage(const QString &from, const QString &to) {
    DiskFile source, copy;
    if (!source.open(from, DiskFile::Mode::Reading))
        return 0;
    const QByteArray head = source.readAt(0, 18);
    const int stated = head.size() == 18 ? uchar(head[16]) << 8 | uchar(head[17]) : 0;
    const int pageSize = stated == 1                                              ? 65536
                         : stated >= 512 && std::has_single_bit(unsigned(stated)) ? stated
                                                                                  : 4096;
    const Database database = openDatabase(to);
    if (!execute(database.get(), ("PRAGMA page_size=" + QByteArray::number(pageSize)).constData()) ||
        !execute(database.get(), createTable) || !copy.open(to, DiskFile::Mode::Writing))
        return 0;
    // With 0 as the number of pages, the size of the file counts.
    constexpr quint64 numberOfPages = 28;
    const auto size = source.size();
    const bool isCopied =
        size && copy.writeAt(numberOfPages, QByteArray(4, '\0')) &&
        (*size <= quint64(pageSize) || copy.copyFrom(source, pageSize, *size - pageSize, pageSize));
    return isCopied ? pageSize : 0;
}

/// Copies what can be read of a damaged table to a new one.
class Rescue {
public:
    explicit Rescue(sqlite3 *backup)
        : m_insert(prepare(backup, insertRow)) {}

    /// `copyPath` is a free name.
    void run(const QString &damagedPath, const QString &copyPath) {
        const Database damaged = openDatabase(damagedPath);
        const int code = scan(damaged.get(), "SELECT name,fileName,data FROM properties");
        if (code == SQLITE_DONE || m_isInterrupted)
            return;
        // The rest lies behind the damage, so each page with rows is read as if it were the whole table.
        const int pageSize = copyWithNewFirstPage(damagedPath, copyPath);
        const Database copy = openDatabase(copyPath);
        DiskFile pages;
        m_isInterrupted = pageSize == 0 || !execute(copy.get(), "BEGIN") ||
                          !pages.open(copyPath, DiskFile::Mode::Reading) || !pages.size();
        const quint64 count = m_isInterrupted ? 0 : pages.size().value_or(0) / quint64(pageSize);
        for (quint64 page = 2; page <= count && !m_isInterrupted; ++page) {
            constexpr char pageWithRows = 13;
            if (pages.readAt((page - 1) * quint64(pageSize), 1) != QByteArray(1, pageWithRows))
                continue;
            const QByteArray choice =
                "PRAGMA writable_schema=ON; UPDATE sqlite_master SET rootpage=" + QByteArray::number(page) +
                "; PRAGMA writable_schema=RESET";
            if (!execute(copy.get(), choice.constData())) {
                note(sqlite3_errcode(copy.get()));
                execute(copy.get(), "ROLLBACK");
                execute(copy.get(), "BEGIN");
                continue;
            }
            // A damaged row ends a scan, so there is one from either end.
            if (scan(copy.get(), "SELECT name,fileName,data FROM properties ORDER BY pk") != SQLITE_DONE)
                scan(copy.get(), "SELECT name,fileName,data FROM properties ORDER BY pk DESC");
        }
    }
    qsizetype saved() const { return m_saved.size(); }
    /// Whether something else than damage kept rows from being copied, such as a lock or a full disk.
    bool isInterrupted() const { return m_isInterrupted; }

private:
    void note(int code) {
        m_isInterrupted |= code != SQLITE_DONE && code != SQLITE_ERROR && !isCorruption(code);
    }

    int scan(sqlite3 *database, const char *text) {
        const Statement rows = prepare(database, text);
        int code = rows ? sqlite3_step(rows.get()) : sqlite3_errcode(database);
        for (; code == SQLITE_ROW; code = sqlite3_step(rows.get())) {
            QByteArray key;
            for (int column = 0; column < 2; ++column)
                key += QByteArray(reinterpret_cast<const char *>(sqlite3_column_text(rows.get(), column))) +
                       '\0';
            if (m_saved.contains(key))
                continue;
            for (int column = 0; column < 3; ++column)
                sqlite3_bind_value(m_insert.get(), column + 1, sqlite3_column_value(rows.get(), column));
            if (sqlite3_step(m_insert.get()) == SQLITE_DONE)
                m_saved.insert(key);
            else
                m_isInterrupted = true;
            sqlite3_reset(m_insert.get());
        }
        note(code);
        return code;
    }

    Statement m_insert;
    /// The names and file names of the rows.
    QSet<QByteArray> m_saved;
    bool m_isInterrupted = false;
};

} // namespace

void KTNSPropertiesManager::fixCorruptedDB() {
    const std::lock_guard lock(monitor());
    closeDatabase();
    // SQLite's files stand beside the database itself, not beside a link to it.
    const QString filePath = Paths::resolvingSymlinks(m_filePath);
    const QString backupPath = filePath + u"~backup"_s;
    const QString copyPath = filePath + u"~copy"_s;
    const auto removeTemporaryFiles = [&] {
        for (const QString &path : {backupPath, copyPath})
            for (const QString &end : {QString(), u"-journal"_s})
                QFile::remove(path + end);
    };
    removeTemporaryFiles();
    qsizetype saved = 0;
    bool isWritten = false;
    {
        const Database backup = openDatabase(backupPath);
        if (execute(backup.get(), "BEGIN") && execute(backup.get(), createTable)) {
            Rescue rescue(backup.get());
            rescue.run(filePath, copyPath);
            saved = rescue.saved();
            isWritten = !rescue.isInterrupted() && execute(backup.get(), "COMMIT");
        }
    }
    if (isWritten) {
        // The old journal would be played into the new file.
        const QString journal = u"-journal"_s;
        Error error;
        if (saved == 0 && m_recreatable)
            QFile::remove(filePath + journal), QFile::remove(filePath);
        else if (!setAside(filePath, &error, {journal}) ||
                 (saved > 0 && !FileManager::defaultManager().moveItem(backupPath, filePath, &error)))
            systemLog("KTNSPropertiesManager fixCorruptedDB %@: %@", filePath, error.localizedDescription());
        else
            NotificationCenter::defaultCenter().post(wasRepaired, sharedFrom(this));
    }
    removeTemporaryFiles();
}
