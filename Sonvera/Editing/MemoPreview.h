#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Borrows the coordinator to play memos while they are being edited. Nothing follows at a memo's end
/// meanwhile. With this object's end, all is as it was before: the loaded memo with its position, and where
/// the user has stopped listening to the others.
class MemoPreview {
public:
    /// Stops what runs.
    explicit MemoPreview(const RecordingAudioManager::Pointer &coordinator);
    ~MemoPreview();
    MemoPreview(const MemoPreview &) = delete;
    MemoPreview &operator=(const MemoPreview &) = delete;

    bool isLoaded(const Recording::Pointer &recording) const;
    /// Does nothing for the loaded one, which may go on playing.
    void load(const Recording::Pointer &recording);

private:
    const RecordingAudioManager::Pointer m_coordinator;
    const RecordingAudioManager::ActionAtPlaybackEnd m_actionAtEnd;
    const Recording::Pointer m_recording;
    const RecordingAudioManager::Mode m_mode;
    double m_position = 0;
    QHash<Recording::Pointer, double> m_lastPositions;
};
