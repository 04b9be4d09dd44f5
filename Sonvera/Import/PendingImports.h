#pragma once

#include "Sonvera/Import/RemoteFile.h"

#include <QDateTime>
#include <QSet>

/// What is being fetched from storage accounts, on record until it is a memo: the next start goes on with it.
/// From any thread.
namespace PendingImports {
struct Entry {
    QString identifier;
    /// The stored one with the same identifier has the login.
    KTACAccount::Pointer account;
    /// Without the login.
    RemoteFile file;
    /// Whether the whole file has come to its place, which it leaves when it becomes a memo.
    bool isFetched = false;
    /// Invalid for one that this run has begun.
    QDateTime recordedAt = {};
};

/// Not on record yet.
Entry newEntry(const KTACAccount::Pointer &account, const RemoteFile &file);
void add(const Entry &entry);
/// With the file's own extension. What lies there goes with the entry.
QString placeForFile(const Entry &entry);
void didFetch(const Entry &entry);
void remove(const Entry &entry);
/// One that can't be read just now is left out, and stays on record.
QList<Entry> all();
/// Removes what has the identifier of no entry on record, and none of these.
void removeLeftovers(const QSet<QString> &keptIdentifiers);
} // namespace PendingImports
