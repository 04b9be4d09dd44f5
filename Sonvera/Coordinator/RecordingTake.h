#pragma once

#include "SonveraShared/Model/RecordingList.h"

class Semaphore;

/// One stretch of recording, from a start to the next pause, and where it goes in its memo.
struct RecordingTake {
    /// Names its note.
    QString identifier;
    /// When its file was opened. Takes are finished in this order.
    Date date;
    QString recordingUid;
    /// Of what is recorded into: the memo's own file, while it has no other sound, else that of a segment.
    QString fileName;
    bool isOwnFile = false;
    bool isInserting = false;
    /// Nothing was recorded, so that its file can go.
    bool isEmpty = false;
    /// The uids of those behind the place where it's inserted.
    QStringList bookmarksToMove;
    /// Other bookmarks may be in the memo's file, which can't be read.
    bool areBookmarksUnread = false;
    /// In the trash; null without one.
    QString safetyCopy;
    /// Names the note on the words that it still lacks. Null without transcription.
    QString wordsNote;

    // What was there before the take, in seconds.
    /// Where its file's sound begins in the memo.
    double positionOfFile = 0;
    /// Where the memo's part of that file begins.
    double offsetInFile = 0;
    double lengthInFile = 0;
    double recordingDuration = 0;

    /// Where it began.
    double position() const { return positionOfFile + lengthInFile; }
    /// Bookmarks before this place stay, where the take is inserted.
    double positionOfBookmarksToMove() const { return position() + 0.1; }
    /// The memo's, when the file is that long.
    double recordingDurationFor(double fileDuration) const;
};

/// Gives the take its place in the memo, now that its file is that long: what it replaces goes, and bookmarks
/// behind an insertion move, as does the transcript. Any thread.
RecordingEdit placeTake(const Recording::Pointer &recording, const RecordingTake &take, double fileDuration);

/// The extension of the file that all takes of the memo go into in the end.
QString formatOfJoinedTakes(const Recording &recording);
/// How much sound that can hold.
double mostSecondsOfJoinedTakes(const Recording &recording);

/// Notes on disk which files are being recorded into, so that a crash loses nothing: the next start finishes
/// these takes. The notes are written on a queue, in order. Any thread.
namespace TakeNotes {
/// Saves the memo's row, too, which has a place for the take. Signals when that is done, or failed.
void write(const Recording::Pointer &recording, const RecordingTake &take,
    const std::shared_ptr<Semaphore> &end = {});
/// Saves the memo's row, then forgets the take, whose file is closed.
void remove(const Recording::Pointer &recording, const RecordingTake &take);
/// The same for a memo that was never recorded into, before its first take, for as long as the answer lives.
/// Without sound, a crash then leaves nothing of it. Returns when it's saved; not for the main thread.
std::shared_ptr<const void> expectFirst(const Recording::Pointer &recording);
/// A memo's own file takes no bookmarks while it's recorded into. Until it does, they are kept beside it.
void keepBookmarks(const Recording::Pointer &recording);
/// Leaves a take whose file broke off to the calls below.
void leave(const RecordingTake &take);
/// Runs `close`, which may wait for the disk, in the background. Until it has ended, finishEarlier() waits
/// for it.
void whileClosing(const Recording::Pointer &recording, std::function<void()> close);
/// Whether nothing of that is left.
bool areAllClosed();
/// No scan takes what a crash has cut off for new memos, or deletes memos that lack it, before finishAll()
/// has ended. For whoever is about to load the memos; not for the main thread.
void keepFilesFromScans();
// The next two repair the file, and give the take its place by what it holds. Each memo is finished by one
// thread at a time.
/// For all that a crash has left, also of new memos. Calls on the main thread, with the number of memos that
/// were being recorded into.
void finishAll(const RecordingList::Pointer &list, const std::function<void(int)> &completion);
/// Returns when that is done. Not for the main thread.
void waitForAll();
/// For one memo, on which nobody else works; waits for no other. Tells where the sound of the last one ends
/// in the memo, before anybody else who asks goes on. Not for the main thread.
void finishEarlier(const Recording::Pointer &recording, const std::function<void(double end)> &tell = {});
/// Names the notes on words whose takes still wait for a repair. Not for the main thread.
QSet<QString> wordsOfLeftTakes();
} // namespace TakeNotes
