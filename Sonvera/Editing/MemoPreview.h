#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Borrows the coordinator to play memos while they are being edited. With this object's end, what was loaded
/// before is back, as it was. Whoever loads another memo meanwhile, such as to record, has the coordinator
/// until the next one is played here, and then at the end.
class MemoPreview {
public:
    /// Stops what runs.
    explicit MemoPreview(const RecordingAudioManager::Pointer &coordinator);
    ~MemoPreview();
    MemoPreview(const MemoPreview &) = delete;
    MemoPreview &operator=(const MemoPreview &) = delete;

    bool isLoaded(const Recording::Pointer &recording) const;
    /// Does nothing for the loaded one, which may go on playing. False while a memo is open for recording.
    bool load(const Recording::Pointer &recording);
    bool isRunning() const { return m_coordinator->isPreviewing() && m_coordinator->isRunning(); }
    void pause();

private:
    struct Former {
        Recording::Pointer recording;
        RecordingAudioManager::Mode mode = RecordingAudioManager::PlayingMode;
        double speed = 1, position = 0;
    };

    void borrow(const Recording::Pointer &recording);

    const RecordingAudioManager::Pointer m_coordinator;
    Former m_former;
};
