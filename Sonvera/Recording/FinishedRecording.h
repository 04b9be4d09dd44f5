#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Does what remains when a memo is no longer open for recording, in the background: its takes become one
/// file, which moves into the cloud if memos are kept there. A new one that isn't worth keeping is deleted.
void completeRecording(
    const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording);
