#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <QList>
#include <QSet>

/// Which memos are on their way to storage accounts, on record until their end: what the program's end has
/// cut off or a server that was away is sent later. From any thread.
namespace PendingSends {
struct Entry {
    /// The memo's identifier, and a text like that of the default destination.
    QString memo, destination;
    /// What its files are called there, or the archive with them; empty while it waits for its turn.
    QString name = {};
    /// What is sent: a copy of the memo's file, or the archive.
    QString copyName = {};
    bool isInArchive = false;
    /// What of the memo is in the archive.
    QByteArray state = {};
    /// All of it is there, and only the mark may be missing.
    bool hasArrived = false;
    /// Why it couldn't be sent yet, as far as the user knows.
    QString toldReason = {};

    bool operator==(const Entry &) const = default;
};

bool write(const Entry &entry, Error *error = nullptr);
void remove(const Entry &entry);
/// Whether nobody has removed it.
bool contains(const Entry &entry);
/// All of a memo.
void removeMemo(const QString &memo);
/// In the order in which they were begun.
QList<Entry> all();
/// The memos that some destination still waits for.
QSet<QString> awaitedMemos();

/// What those have in common that go in one archive; null for others.
QString archiveOf(const Entry &entry);

/// Lets what was sent last outlive its transfer, until the next cleaning. False if that changed nothing.
bool keepCopy(const QString &copyName);
/// Not of an archive, which may have other memos.
void removeKeptCopy(const Entry &entry);
/// What an earlier run has sent, if it is still here.
Url copyOf(const Entry &entry);
/// This start's cleaning then leaves that copy alone.
void keepFromCleaning(const Entry &entry);
} // namespace PendingSends
