#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Whether the memo has several takes, which fit into one file.
bool canJoinTakes(const Recording &recording);

/// Does what remains when a memo is no longer open for recording, in the background: its takes become one
/// file, which moves into the cloud if memos are kept there. A new one that isn't worth keeping is deleted.
void completeRecording(
    const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording);
