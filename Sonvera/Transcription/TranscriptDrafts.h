#pragma once

#include "SonveraShared/Model/RecordingList.h"

/// What the user has written into a memo's transcript and not finished yet, so that the next start has it
/// when the program didn't end by itself. By the memos' uids.
namespace TranscriptDrafts {

struct Draft {
    SVTranscription words;
    /// What the memo had then, if that was known.
    std::optional<SVTranscription> former = {};
};

/// Return at once; what they do happens in their order. The completion hears why it couldn't be kept, if so.
void keep(const Draft &draft, const QString &uid, const std::function<void(const Error &)> &completion = {});
void drop(const QString &uid);
/// Drops drafts of memos that aren't there any more.
void dropUnknown(const RecordingList::Pointer &list);

/// Nothing when there is none. Not for the main thread.
std::optional<Draft> find(const QString &uid);

} // namespace TranscriptDrafts
