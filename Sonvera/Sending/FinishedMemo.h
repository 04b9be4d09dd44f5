#pragma once

#include "Platform/Kernel/NamesAtWork.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

struct MemoToSend {
    RecordingAudioManager::Pointer coordinator;
    Recording::Pointer memo;
    /// Nobody waits for it: it first gets the words that are being recognised, which may take as long as
    /// recording did, and the title, tags and text that its user is about to give it.
    bool isSentByItself = false;
    /// Since when it is to be sent, as MainLoop::uptime() counts.
    double since = 0;
    /// Whether a later one sends all of it to the same place, as when more was recorded into it.
    std::function<bool()> isFollowed = {};
};

/// Waits until a memo is one file that nothing is being recorded into, and that no conversion is about to
/// replace; takes that still lie beside each other are joined first. False when the memo goes meanwhile or is
/// sent by a later one, can't be joined, or the progress is cancelled. Not for the main thread.
bool waitForFinishedMemo(const MemoToSend &memo, const KTNSProgress::Pointer &progress, Error *error);

/// The uids of memos whose user is at their titles, tags, reminders, bookmarks or transcripts.
NamesAtWork &memosBeingNamed();
/// Has it there until nobody holds the answer any more.
[[nodiscard]] std::shared_ptr<const void> nameMemo(const Recording &memo);
