/*
 * Lends the coordinator to a preview and gives it back afterwards. borrow stops it and notes memo,
 * mode, speed and position, which the destructor restores if a preview is still loaded. If another
 * memo was loaded in between, load borrows anew, and that memo is the one that comes back.
 */
#include "Sonvera/Editing/MemoPreview.h"

#include "Sonvera/Navigation/RootScreens.h"

MemoPreview::MemoPreview(const RecordingAudioManager::Pointer &coordinator)
    : m_coordinator(coordinator) {
    borrow(nullptr);
}

void MemoPreview::borrow(const Recording::Pointer &recording) {
    m_coordinator->stop();
    // Has to be read before the next call puts another recording in place.
    m_former = {m_coordinator->recording(), m_coordinator->mode(), m_coordinator->speedMultiplier(),
        m_coordinator->position()};
    m_coordinator->setPreviewedRecording(recording);
}

MemoPreview::~MemoPreview() {
    if (!m_coordinator->isPreviewing())
        return;
    // A memo deleted meanwhile isn't loaded again; its screen is closed as well.
    if (m_former.recording && m_former.recording->isDeleted()) {
        m_coordinator->setRecording(nullptr);
        if (auto *screens = RootScreens::shared())
            screens->dismissPresentedRecording();
        return;
    }
    m_coordinator->setRecording(m_former.recording, m_former.mode);
    // The position belongs to the memo, so that is loaded first.
    m_coordinator->setPosition(m_former.position);
    m_coordinator->setSpeedMultiplier(m_former.speed);
}

bool MemoPreview::isLoaded(const Recording::Pointer &recording) const {
    return m_coordinator->isPreviewing() && m_coordinator->recording() == recording;
}

bool MemoPreview::load(const Recording::Pointer &recording) {
    if (isLoaded(recording))
        return true;
    if (m_coordinator->isOpenForRecording())
        return false;
    if (m_coordinator->isPreviewing())
        m_coordinator->setPreviewedRecording(recording);
    else
        // Such as after a reminder, whose memo comes back at the end.
        borrow(recording);
    return true;
}

void MemoPreview::pause() {
    if (m_coordinator->isPreviewing())
        m_coordinator->pause();
}
