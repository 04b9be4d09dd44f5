#pragma once

#include "Platform/Kernel/Error.h"

#include <chrono>
#include <memory>

struct sqlite3;
struct sqlite3_stmt;

/// What everybody needs who keeps a database: owning handles, and errors as the rest of the system has them.
namespace SQLite {
struct Release {
    void operator()(sqlite3 *database) const;
    void operator()(sqlite3_stmt *statement) const;
};
using Database = std::unique_ptr<sqlite3, Release>;
using Statement = std::unique_ptr<sqlite3_stmt, Release>;

/// Makes the file if there is none. Ask errorCode() whether it's open. A call that finds the database locked
/// waits for `patience`.
Database open(const QString &path, std::chrono::milliseconds patience);
/// The same for one that stays as it is, whatever is asked of it. Makes no file.
Database openForReading(const QString &path, std::chrono::milliseconds patience);
int errorCode(sqlite3 *database);
QString message(sqlite3 *database);
/// Null on failure.
Statement prepare(sqlite3 *database, const char *text);
bool execute(sqlite3 *database, const char *text);
/// Whether the code says that the file is damaged or no database, rather than out of reach for now.
bool isCorruption(int code);
Error errorFor(int code, const QString &path);
} // namespace SQLite
