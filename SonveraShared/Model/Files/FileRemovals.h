#pragma once

#include "SonveraShared/Model/Recording.h"

struct FilesOfMemo {
    const Recording *owner = nullptr;
    QList<FileRemoval> files;
};

/// Removes the files, or moves them to the trash, and forgets the notes of those that are gone. Files that a
/// memo of the list other than their owner uses stay, and so do folders. Waits for those who have a file
/// open; not for the main thread.
///
/// Without an owner, which is after a crash, a file that has taken the place of the noted one stays, too.
///
/// Answers the deleted owners whose first file couldn't be removed, and why; their other files stay, too.
QHash<const Recording *, Error> removeNotedFiles(const QList<FilesOfMemo> &all,
    const RecordingDatabase::Pointer &database, const std::shared_ptr<RecordingList> &list);
inline void removeNotedFiles(const QList<FileRemoval> &files, const RecordingDatabase::Pointer &database,
    const std::shared_ptr<RecordingList> &list, const Recording *owner = nullptr) {
    removeNotedFiles({{owner, files}}, database, list);
}

/// Until all that is being removed now has gone, the trash lacks what belongs to some of its files, such as
/// bookmarks or the memo's other parts. Not for the main thread.
void waitForRemovals();
