#include "Sonvera/Editing/MemoPreview.h"

#include "Sonvera/Navigation/RootScreens.h"

MemoPreview::MemoPreview(const RecordingAudioManager::Pointer &coordinator)
    : m_coordinator(coordinator)
    , m_recording(coordinator->recording())
    , m_mode(coordinator->mode())
    , m_speed(coordinator->speedMultiplier()) {
    coordinator->stop();
    m_position = coordinator->position();
    coordinator->setPreviewedRecording(nullptr);
}

MemoPreview::~MemoPreview() {
    if (!m_coordinator->isPreviewing())
        return;
    if (m_recording && m_recording->isDeleted()) {
        m_coordinator->setRecording(nullptr);
        if (auto *screens = RootScreens::shared())
            screens->dismissPresentedRecording();
        return;
    }
    m_coordinator->setRecording(m_recording, m_mode);
    m_coordinator->setPosition(m_position);
    m_coordinator->setSpeedMultiplier(m_speed);
}

bool MemoPreview::isLoaded(const Recording::Pointer &recording) const {
    return m_coordinator->isPreviewing() && m_coordinator->recording() == recording;
}

bool MemoPreview::load(const Recording::Pointer &recording) {
    if (isLoaded(recording))
        return true;
    if (m_coordinator->isOpenForRecording())
        return false;
    m_coordinator->setPreviewedRecording(recording);
    return true;
}

void MemoPreview::pause() {
    if (m_coordinator->isPreviewing())
        m_coordinator->pause();
}
