#pragma once

#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"
#include "SonveraShared/Model/RecordingList.h"

class QMimeData;

/// Makes memos of sound that comes from outside: opened, dropped, pasted or chosen. The user's own files stay
/// where they are, as they are.
///
/// For the main thread, which doesn't wait: the work is among the running operations, where it can be
/// cancelled.
namespace MemoImport {
/// Gets a memo for each file, in their order, on the main thread: the new one, or the one that the file
/// belongs to already. Folders stand for the sounds in them. Files that failed are missing; an alert has
/// named them.
using Completion = std::function<void(const QList<Recording::Pointer> &)>;

/// Shows the first one, unless that would end a recording or stop what plays; the others are in the list.
void showFirst(const QList<Recording::Pointer> &memos);

void importFiles(const RecordingList::Pointer &list, const QList<Url> &files, Completion completion = {});

/// Whether dropped or pasted data names files of a recognized type, or is sound itself. Asks no disk.
bool canImport(const QMimeData *data);
void importData(const RecordingList::Pointer &list, const QMimeData *data, Completion completion = {});

/// So many memos wait for the disk together.
constexpr int MemosAtATime = 16;

using Failure = NamedFailure;
/// One alert for all files that weren't imported, none for none. From any thread.
void tellFailures(const QList<Failure> &failures);

/// Makes a memo of a file of the application's own, whose name is to be `name`, and moves it there. When it
/// holds sound, `prepare` is called first; if that answers false, there is no memo. Null with an error on
/// failure: the file is gone then, unless it holds sound, which becomes a memo with the next start. Not for
/// the main thread.
Recording::Pointer takeFile(const RecordingList::Pointer &list, const QString &path, const QString &name,
    const std::function<bool(const Url &file)> &prepare, Error *error = nullptr);

/// The same for a file whose owner sees to it after the program's end, and which has the extension of `name`.
/// On failure it stays where it is.
Recording::Pointer takeFetchedFile(
    const RecordingList::Pointer &list, const QString &path, const QString &name, Error *error = nullptr);

/// Makes a memo of a file of the application's own, which has the name that the memo is to get, and moves it
/// there. On failure it stays where it is. Not for the main thread.
Recording::Pointer takeOwnFile(const RecordingList::Pointer &list, const Url &file, Error *error = nullptr);

/// Files given to the application are copied here first; what an earlier run has left becomes memos now, and
/// so does what it hadn't come to. Not for the main thread.
void importInbox(const RecordingList::Pointer &list);
} // namespace MemoImport
