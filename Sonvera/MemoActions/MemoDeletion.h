#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

class ViewController;

/// Deletes memos for the user. Main thread only.
namespace MemoDeletion {
/// Asks first, unless the settings say otherwise and the user sees all of them. One that is loaded is
/// unloaded, one that is open for recording is left out, and the user hears of failures. `changed` is called
/// when the user has agreed and the memos are going, and again if some of them stay.
void deleteRecordings(const QList<Recording::Pointer> &recordings,
    const RecordingAudioManager::Pointer &coordinator, const std::shared_ptr<ViewController> &controller,
    const std::function<void()> &changed = {}, qsizetype unseen = 0);
/// That so many of those that were chosen aren't in view.
QString unseenText(qsizetype unseen);
} // namespace MemoDeletion
