#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Waits until a memo is one file that nothing is being recorded into, and that no conversion is about to
/// replace; takes that still lie beside each other are joined first. False when the memo goes meanwhile,
/// can't be joined, or the progress is cancelled. Not for the main thread.
bool waitForFinishedMemo(const RecordingAudioManager::Pointer &coordinator,
    const Recording::Pointer &recording, const KTNSProgress::Pointer &progress, Error *error);
/// The same until it also has the words that are being recognised, which may take as long as recording did.
bool waitForFinishedMemoWithWords(const RecordingAudioManager::Pointer &coordinator,
    const Recording::Pointer &recording, const KTNSProgress::Pointer &progress, Error *error);
