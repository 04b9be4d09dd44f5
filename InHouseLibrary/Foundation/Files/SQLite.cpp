/*
 * Wraps SQLite's C handles in owning pointers and turns its result codes into the system's errors.
 * Opening hands back a handle whose state the caller then asks for with errorCode(), and from
 * which statements are prepared. A code that came from any call can be sorted by isCorruption()
 * into damage or something else, and by errorFor() into an error that names the file.
 */
#include "InHouseLibrary/Foundation/Files/SQLite.h"

#include <QFile>

#include <sqlite3.h>

void SQLite::Release::operator()(sqlite3 *database) const {
    // SQLite refuses to close a connection that still has statements, so they have to be released
    // before their database.
    sqlite3_close(database);
}

void SQLite::Release::operator()(sqlite3_stmt *statement) const {
    sqlite3_finalize(statement);
}

static SQLite::Database openWith(const QString &path, int flags, std::chrono::milliseconds patience) {
    sqlite3 *database = nullptr;
    // A failed open usually yields a handle too, which holds the code and message and has to be
    // closed like any other.
    sqlite3_open_v2(QFile::encodeName(path).constData(), &database, flags, nullptr);
    sqlite3_busy_timeout(database, int(patience.count()));
    return SQLite::Database(database);
}

SQLite::Database SQLite::open(const QString &path, std::chrono::milliseconds patience) {
    return openWith(path, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, patience);
}

SQLite::Database SQLite::openForReading(const QString &path, std::chrono::milliseconds patience) {
    return openWith(path, SQLITE_OPEN_READONLY, patience);
}

int SQLite::errorCode(sqlite3 *database) {
    return sqlite3_errcode(database);
}

QString SQLite::message(sqlite3 *database) {
    return QString::fromUtf8(sqlite3_errmsg(database));
}

SQLite::Statement SQLite::prepare(sqlite3 *database, const char *text) {
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v2(database, text, -1, &statement, nullptr);
    return Statement(statement);
}

bool SQLite::execute(sqlite3 *database, const char *text) {
    return sqlite3_exec(database, text, nullptr, nullptr, nullptr) == SQLITE_OK;
}

bool SQLite::isCorruption(int code) {
    // The low byte is the primary code, the rest tells details: 267, a damaged virtual table, is
    // 11 + 256 and counts as SQLITE_CORRUPT.
    return (code & 0xff) == SQLITE_CORRUPT || (code & 0xff) == SQLITE_NOTADB;
}

Error SQLite::errorFor(int code, const QString &path) {
    switch (code & 0xff) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
        return Error::cocoa(CocoaError::FileLocking, path);
    case SQLITE_FULL:
        return Error::cocoa(CocoaError::FileWriteOutOfSpace, path);
    case SQLITE_PERM:
    case SQLITE_READONLY:
        return Error::cocoa(CocoaError::FileWriteNoPermission, path);
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
        return Error::cocoa(CocoaError::FileReadCorruptFile, path);
    default:
        return Error::cocoa(CocoaError::FileReadUnknown, path);
    }
}
