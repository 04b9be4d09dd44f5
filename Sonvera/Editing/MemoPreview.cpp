#include "Sonvera/Editing/MemoPreview.h"

MemoPreview::MemoPreview(const RecordingAudioManager::Pointer &coordinator)
    : m_coordinator(coordinator)
    , m_actionAtEnd(coordinator->actionAtPlaybackEnd())
    , m_recording(coordinator->recording())
    , m_mode(coordinator->mode()) {
    coordinator->stop();
    m_position = coordinator->position();
    coordinator->setActionAtPlaybackEnd(RecordingAudioManager::DoNothing);
    if (m_recording)
        m_lastPositions.insert(m_recording, m_recording->lastPosition());
}

MemoPreview::~MemoPreview() {
    m_coordinator->stop();
    const auto before = m_recording && !m_recording->isDeleted() ? m_recording : nullptr;
    if (m_coordinator->recording() != before || m_coordinator->mode() != m_mode)
        m_coordinator->setRecording(before, m_mode);
    if (before)
        m_coordinator->setPosition(m_position);
    m_coordinator->setActionAtPlaybackEnd(m_actionAtEnd);
    for (auto heard = m_lastPositions.cbegin(); heard != m_lastPositions.cend(); ++heard) {
        if (heard.key()->isDeleted() || heard.key()->lastPosition() == heard.value())
            continue;
        heard.key()->setLastPosition(heard.value());
        heard.key()->commit();
    }
}

bool MemoPreview::isLoaded(const Recording::Pointer &recording) const {
    return m_coordinator->recording() == recording &&
           m_coordinator->mode() == RecordingAudioManager::PlayingMode;
}

void MemoPreview::load(const Recording::Pointer &recording) {
    if (isLoaded(recording))
        return;
    if (!m_lastPositions.contains(recording))
        m_lastPositions.insert(recording, recording->lastPosition());
    m_coordinator->setRecording(recording);
}
