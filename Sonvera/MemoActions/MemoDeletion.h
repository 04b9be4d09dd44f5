#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

class ViewController;

/// Deletes memos for the user. Main thread only.
namespace MemoDeletion {
/// One that is open for recording only if it's new and paused: that was a false start.
bool isPossible(const Recording &recording, const RecordingAudioManager &coordinator);
/// Asks first, unless the settings say otherwise, and there is only one, which the user sees, and which was
/// sent if it's to be. One that is loaded is unloaded, one that can't be deleted is left out, and the user
/// hears of failures. `changed` is called when the user has agreed and the memos are going, and again if some
/// of them stay.
void deleteRecordings(const QList<Recording::Pointer> &recordings,
    const RecordingAudioManager::Pointer &coordinator, const std::shared_ptr<ViewController> &controller,
    const std::function<void()> &changed = {}, qsizetype unseen = 0);
/// That so many of those that were chosen aren't in view.
QString unseenText(qsizetype unseen);
} // namespace MemoDeletion
