#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Does what remains when a memo is no longer open for recording, in the background: its takes become one
/// file, which moves into the cloud if memos are kept there. Where `removesEmpty` is set, a memo without any
/// sound is deleted instead.
void completeRecording(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
    bool removesEmpty);

/// Whether the memo has no sound at all. Reads its file; one that can't be read isn't taken for an empty one.
bool hasNoSound(const Recording &recording);
