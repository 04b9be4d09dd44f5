#pragma once

#include "Sonvera/Import/RemoteFile.h"

#include <QDateTime>

/// What is being fetched from storage accounts, on record until it is a memo: the next start goes on with it.
/// From any thread.
namespace PendingImports {
struct Entry {
    QString identifier;
    /// The stored one with the same identifier has the login.
    KTACAccount::Pointer account;
    /// Without the login.
    RemoteFile file;
    /// Null while it is being fetched. The file leaves this place when it becomes a memo.
    QString fetchedPath = {};
    /// Invalid for one that this run has begun.
    QDateTime recordedAt = {};
};

/// Answers its identifier.
QString add(const KTACAccount::Pointer &account, const RemoteFile &file);
void didFetch(const QString &identifier, const QString &path);
void remove(const QString &identifier);
QList<Entry> all();
} // namespace PendingImports
