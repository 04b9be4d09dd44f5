#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Model/Editing/MemoRange.h"
#include "SonveraShared/Model/MemoNotes.h"

// Recording descriptions are ranges of memos: what a merge takes. Reads files; not for the main thread.

/// Whether the parts are the files' themselves or temporary copies', which the caller removes.
enum class FileOperation { None, Copy, CopyWhatCanBeRead };
/// What the ranges play. Nothing on failure.
std::optional<QList<MemoPart>> effectiveRecordingDescriptionsForDescriptions(
    const QList<MemoRange> &ranges, FileOperation fileOperation, Error *error = nullptr);
void removeTemporaryCopy(const Url &copy);
/// Null when none falls into the ranges.
BookmarkList::Pointer bookmarksForRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate);
/// For a new memo. Text without times comes along only from memos of which it takes half or more.
SVTranscription transcriptionForRecordingDescriptions(
    const QList<MemoRange> &ranges, double playbackRate, qint64 *transcriptionType);
/// Both, for that memo's own new sound: with these notes of it, whatever it has by now.
MemoNotes notesForRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate,
    const std::shared_ptr<Recording> &memo, const MemoNotes &notes);
/// Where that moment of the memo plays, or what follows it there.
double positionInRecordingDescriptions(const QList<MemoRange> &ranges, double playbackRate,
    const std::shared_ptr<Recording> &memo, double position);
