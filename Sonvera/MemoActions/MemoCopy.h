#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

class QWidget;

/// Gives other programs copies of memos' files, so that whatever they do with them, the memos stay as they
/// are. The user hears why some weren't copied. Main thread only, which doesn't wait for the copies.
namespace MemoCopy {
void toClipboard(
    const QList<Recording::Pointer> &recordings, const RecordingAudioManager::Pointer &coordinator);
/// While the mouse button is held, with a picture below the mouse.
void drag(const QList<Recording::Pointer> &recordings, const RecordingAudioManager::Pointer &coordinator,
    QWidget *source, const QPixmap &picture);
} // namespace MemoCopy
