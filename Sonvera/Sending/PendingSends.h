#pragma once

#include <QList>
#include <QString>

class Url;

/// Which memos are on their way to storage accounts, on record until their end: the next start goes on with
/// what the program's end has cut off. From any thread.
namespace PendingSends {
struct Entry {
    QString memo, account;
    /// Its files' name there; null while it waits for its turn.
    QString name = {};
    /// What is sent in the place of the memo's file.
    QString copyName = {};
    /// The identifier of the note that it belongs to, in an account that has notes.
    QString note = {};
};

void write(const Entry &entry);
void remove(const Entry &entry);
/// In the order in which they were begun.
QList<Entry> all();
} // namespace PendingSends
