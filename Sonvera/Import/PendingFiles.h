#pragma once

#include "Platform/Kernel/Url.h"

#include <QStringList>

/// Which of the user's files are to become memos, on record until they have: the next start goes on with
/// them. From any thread.
namespace PendingFiles {
/// Answers an identifier for each, in their order, and waits for no disk.
QStringList add(const QList<Url> &files);
/// Before any is removed. Not for the main thread.
void waitUntilAdded();
void remove(const QString &identifier);
struct Entry {
    QString identifier;
    Url file;
};
/// What an earlier run has left, once in each run. Not for the main thread.
QList<Entry> takeLeft();
/// Whoever asks next gets it once more.
void leave(const QString &identifier);
} // namespace PendingFiles
