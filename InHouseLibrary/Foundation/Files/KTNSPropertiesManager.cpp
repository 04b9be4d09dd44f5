#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QFile>

#include <sqlite3.h>

namespace {

constexpr const char *createTable =
    "CREATE TABLE properties ( 'pk' INTEGER PRIMARY KEY, 'name' VARCHAR, 'fileName' VARCHAR, 'data' BLOB )";
constexpr const char *probe = "SELECT * FROM properties WHERE filename=''";
constexpr const char *insertRow = "INSERT INTO properties (name,fileName,data) VALUES(?,?,?)";
constexpr const char *searchForUpdate = "SELECT pk FROM properties WHERE name=? AND fileName=?";
constexpr const char *updateRow = "UPDATE properties SET data=? WHERE pk=?";
constexpr const char *search = "SELECT data FROM properties WHERE name=? AND fileName=?";
constexpr const char *deleteOne = "DELETE FROM properties WHERE name=? AND fileName=?";
constexpr const char *getAllOfFile = "SELECT data,name FROM properties WHERE fileName=?";
constexpr const char *getAllOfName = "SELECT data,fileName FROM properties WHERE name=?";
constexpr const char *deleteAllOfFile = "DELETE FROM properties WHERE fileName=?";
constexpr const char *deleteAllOfName = "DELETE FROM properties WHERE name=?";
constexpr const char *deleteAll = "DELETE FROM properties";

const QString rootKey = QStringLiteral("Properties");

struct Release {
    void operator()(sqlite3 *database) const { sqlite3_close(database); }
    void operator()(sqlite3_stmt *statement) const { sqlite3_finalize(statement); }
};
using Database = std::unique_ptr<sqlite3, Release>;
using Statement = std::unique_ptr<sqlite3_stmt, Release>;

Database openDatabase(const QString &path) {
    sqlite3 *database = nullptr;
    sqlite3_open(QFile::encodeName(path).constData(), &database);
    sqlite3_busy_timeout(database, 5000);
    return Database(database);
}

Statement prepare(sqlite3 *database, const char *text) {
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v2(database, text, -1, &statement, nullptr);
    return Statement(statement);
}

bool isCorruption(int code) {
    return code == SQLITE_CORRUPT || code == SQLITE_NOTADB;
}

std::mutex registryMutex;
QMap<QString, KTNSPropertiesManager::Pointer> registry;

} // namespace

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

void KTNSPropertiesManager::openUsingFile(const QString &path, bool recreateOnError) {
    const std::lock_guard lock(monitor());
    m_recreatable = recreateOnError;
    QString problem;
    for (int attempt = 0; attempt < 3; ++attempt) {
        problem = KT_openUsingFile(path);
        if (problem.isNull())
            return;
    }
    if (!recreateOnError) {
        systemLog("KTNSPropertiesManager openUsingFile: %@", problem);
        return;
    }
    systemLog("Recreating properites because: %@", problem);
    QFile::remove(m_filePath);
    openUsingFile(path);
    m_recreatable = true;
}

QString KTNSPropertiesManager::KT_openUsingFile(const QString &path) {
    const std::lock_guard lock(monitor());
    if (m_database)
        return {};
    createPathInLibraryIfNeeded();
    m_filePath = pathInLibraryIfRelativePath(path);
    const bool exists = QFile::exists(m_filePath);
    Database database = openDatabase(m_filePath);
    const auto message = [&] { return QString::fromUtf8(sqlite3_errmsg(database.get())); };
    if (sqlite3_errcode(database.get()) != SQLITE_OK)
        return format("Failed to open %@database with message '%s'.",
            exists ? QStringLiteral("existing ") : QString(), message());
    if (!exists || !prepare(database.get(), probe)) {
        const Statement creation = prepare(database.get(), createTable);
        if (!creation)
            return format("Failed to create database with message '%s'.", message());
        if (sqlite3_step(creation.get()) != SQLITE_DONE)
            return format("Error: failed to create database with message '%s'.", message());
    }
    m_database = database.release();
    return {};
}

void KTNSPropertiesManager::close() {
    const std::lock_guard lock(monitor());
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
    const char *operation, const char *failure, const std::function<int()> &work) {
    const std::lock_guard lock(monitor());
    for (bool isRepaired = false; m_database; isRepaired = true) {
        const int code = work();
        if (code == SQLITE_DONE)
            return true;
        if (isCorruption(code) && !isRepaired) {
            fixCorruptedDB();
            continue;
        }
        systemLog("KTNSPropertiesManager %s %@: %@", operation, m_filePath,
            format(failure, QString::fromUtf8(sqlite3_errmsg(m_database))));
        return false;
    }
    return false;
}

QList<KTNSPropertiesManager::Row> KTNSPropertiesManager::read(
    const char *operation, const char *statement, const QVariantList &values) {
    QList<Row> rows;
    const bool isSound =
        perform(operation, "Error: failed to read from the database with message '%s'.", [&] {
            rows.clear();
            return run(statement, values, &rows);
        });
    return isSound ? rows : QList<Row>();
}

bool KTNSPropertiesManager::remove(const char *operation, const char *statement, const QVariantList &values) {
    return perform(operation, "Error: failed to delete from database with message '%s'.",
        [&] { return run(statement, values); });
}

bool KTNSPropertiesManager::setProperty(
    const QVariant &value, const QString &withName, const QString &forFile) {
    const QByteArray data = dataArchivingProperty(value);
    if (data.isEmpty()) {
        systemLog("KTNSPropertiesManager setProperty:withName:forFile: the value of %@ can't be archived",
            withName);
        return false;
    }
    return perform(
        "setProperty:withName:forFile:", "Error: failed to insert into the database with message '%s'.", [&] {
            QList<Row> rows;
            const int code = run(searchForUpdate, {withName, forFile}, &rows);
            if (code != SQLITE_DONE)
                return code;
            return rows.isEmpty() ? run(insertRow, {withName, forFile, data})
                                  : run(updateRow, {data, rows.first().data.toLongLong()});
        });
}

QVariant KTNSPropertiesManager::propertyWithName(const QString &name, const QString &forFile) {
    const QList<Row> rows = read("propertyWithName:forFile:", search, {name, forFile});
    return rows.isEmpty() ? QVariant() : propertyUnarchivingData(rows.first().data);
}

QVariantMap KTNSPropertiesManager::valuesByText(const QList<Row> &rows) {
    QVariantMap values;
    for (const Row &row : rows) {
        const QVariant property = propertyUnarchivingData(row.data);
        if (property.isValid())
            values.insert(row.text, property);
    }
    return values;
}

QVariantMap KTNSPropertiesManager::propertiesForFile(const QString &fileName) {
    return valuesByText(read("propertiesForFile:", getAllOfFile, {fileName}));
}

QVariantMap KTNSPropertiesManager::propertiesWithName(const QString &name) {
    return valuesByText(read("propertiesWithName:", getAllOfName, {name}));
}

bool KTNSPropertiesManager::deletePropertyWithName(const QString &name, const QString &forFile) {
    return remove("deletePropertyWithName:forFile:", deleteOne, {name, forFile});
}

bool KTNSPropertiesManager::deletePropertiesForFile(const QString &fileName) {
    return remove("deletePropertiesForFile:", deleteAllOfFile, {fileName});
}

bool KTNSPropertiesManager::deletePropertiesWithName(const QString &name) {
    return remove("deletePropertiesWithName:", deleteAllOfName, {name});
}

bool KTNSPropertiesManager::deleteAllProperties() {
    return remove("deleteAllProperties", deleteAll, {});
}

QVariant KTNSPropertiesManager::propertyUnarchivingData(const QByteArray &data) {
    return KeyedArchive::unarchive(data, ClassRegistry::shared().classNames(Archivable::purpose), rootKey);
}

QByteArray KTNSPropertiesManager::dataArchivingProperty(const QVariant &value) {
    return KeyedArchive::archive(value, rootKey);
}

namespace {

/// Copies what can be read of a damaged table. Answers the number of rows.
class Rescue {
public:
    Rescue(sqlite3 *damaged, sqlite3 *backup)
        : m_damaged(damaged)
        , m_insert(prepare(backup, insertRow)) {}

    int run() {
        // A scan ends at the first damaged page, so there is one from either end, and what lies between is
        // looked up row by row.
        const sqlite3_int64 first = scan("SELECT pk,name,fileName,data FROM properties ORDER BY pk", 0);
        if (m_isComplete)
            return m_saved;
        const sqlite3_int64 last =
            scan("SELECT pk,name,fileName,data FROM properties WHERE pk>? ORDER BY pk DESC", first);
        constexpr sqlite3_int64 largestGap = 1'000'000;
        const sqlite3_int64 end = last > first && last - first < largestGap ? last : first + largestGap;
        for (sqlite3_int64 pk = first + 1; pk < end; ++pk)
            scan("SELECT pk,name,fileName,data FROM properties WHERE pk=?", pk);
        return m_saved;
    }
    /// Whether a row could be read but not written, as on a full disk.
    bool hasLostRows() const { return m_hasLostRows; }

private:
    /// Answers the last row that it got.
    sqlite3_int64 scan(const char *text, sqlite3_int64 value) {
        sqlite3_int64 last = value;
        Statement &rows = m_scans[text];
        if (!rows)
            rows = prepare(m_damaged, text);
        sqlite3_bind_int64(rows.get(), 1, value);
        int code = sqlite3_step(rows.get());
        for (; code == SQLITE_ROW; code = sqlite3_step(rows.get())) {
            last = sqlite3_column_int64(rows.get(), 0);
            for (int column = 1; column <= 3; ++column)
                sqlite3_bind_value(m_insert.get(), column, sqlite3_column_value(rows.get(), column));
            const bool isSaved = sqlite3_step(m_insert.get()) == SQLITE_DONE;
            m_saved += isSaved;
            m_hasLostRows |= !isSaved;
            sqlite3_reset(m_insert.get());
        }
        m_isComplete = code == SQLITE_DONE;
        sqlite3_reset(rows.get());
        return last;
    }

    sqlite3 *m_damaged;
    Statement m_insert;
    std::map<const char *, Statement> m_scans;
    bool m_isComplete = false;
    bool m_hasLostRows = false;
    int m_saved = 0;
};

} // namespace

void KTNSPropertiesManager::fixCorruptedDB() {
    const std::lock_guard lock(monitor());
    close();
    const QString backupPath = m_filePath + QStringLiteral("~backup");
    QFile::remove(backupPath);
    int saved = 0;
    bool isWritten = false;
    {
        const Database damaged = openDatabase(m_filePath);
        const Database backup = openDatabase(backupPath);
        const auto execute = [&](const char *text) {
            return sqlite3_exec(backup.get(), text, nullptr, nullptr, nullptr) == SQLITE_OK;
        };
        if (execute("BEGIN") && execute(createTable)) {
            Rescue rescue(damaged.get(), backup.get());
            saved = rescue.run();
            isWritten = !rescue.hasLostRows() && execute("COMMIT");
        }
    }
    // The old journal would be played into the new file.
    if (isWritten && saved > 0) {
        QFile::remove(m_filePath + QStringLiteral("-journal"));
        FileManager::defaultManager().replaceItem(m_filePath, backupPath);
    } else if (isWritten && m_recreatable) {
        QFile::remove(m_filePath);
    }
    QFile::remove(backupPath);
    openUsingFile(m_filePath, m_recreatable);
}
