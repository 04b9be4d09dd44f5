#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// Memos that were made to be recorded into. One that got neither sound nor anything from its user isn't
/// worth keeping, and goes again: when it's closed, or at the next start after a crash. Any thread.
namespace NewMemos {
/// What the memo has now isn't from its user. Is noted before any take into it.
void add(Recording &recording);
/// The memo stays, whatever becomes of it.
void forget(const Recording &recording);
/// Whether it was made in this run of the program, and hasn't been closed since.
bool isNew(const Recording &recording);
/// Whether the memo still has the title that it was made with.
bool hasFirstTitle(const Recording &recording);
/// Whether the memo itself has neither sound nor anything from its user. Doesn't look at its file.
bool isUntouched(Recording &recording);
/// Looks at its file, too: what can't be read may be worth something. Memos that weren't made in this run of
/// the program are always worth keeping, but for those that removeLeft() has found open.
bool isWorthKeeping(Recording &recording);
/// Deletes what a crash has left of them, once its takes are finished; but not those that are open, or still
/// to get one, by their uids. On the notes' queue.
void removeLeft(const RecordingList::Pointer &list, const QSet<QString> &unfinished);
} // namespace NewMemos
