#include "Sonvera/Sending/FinishedMemo.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Recording/FinishedRecording.h"

namespace {
class Wait : public Object {
public:
    void init(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
        bool isForWords) {
        m_coordinator = coordinator;
        m_recording = recording;
        m_isForWords = isForWords;
    }

    /// On the main thread, like all below but the two that end it.
    void begin() {
        const auto look = whileAlive(this, [](Wait &self) {
            // What has changed may just be changing on.
            MainLoop::shared().post(whileAlive(&self, &Wait::look));
        });
        for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::modeKey})
            m_observations.push_back(m_coordinator->observe(key, [look](const Change &) { look(); }));
        for (const QString &key :
            {Recording::totalProgressKey, Recording::sourceFileDescriptionsKey, Recording::deletedKey})
            m_observations.push_back(m_recording->observe(key, [look](const Change &) { look(); }));
        this->look();
    }
    void end(const Error &error = {}) {
        {
            const std::lock_guard lock(monitor());
            if (std::exchange(m_hasEnded, true))
                return;
            m_error = error;
        }
        m_end.signal();
    }
    Error wait() {
        m_end.wait();
        const std::lock_guard lock(monitor());
        return m_error;
    }

private:
    void look() {
        if (m_recording->isDeleted())
            return end(Error::cocoa(CocoaError::UserCancelled));
        if (m_coordinator->isOpenForRecording(*m_recording))
            return;
        if (m_recording->convertionProgress()) {
            m_wasJoined = true;
            return;
        }
        if (m_recording->hasReadPreventingProgress())
            return;
        if (!m_recording->containsSourceFileDescriptions()) {
            if (!m_isForWords || !m_recording->transcriptionProgress())
                end();
            return;
        }
        const bool canBeJoined = canJoinTakes(*m_recording);
        if (m_wasJoined || !canBeJoined)
            return end(Error(CocoaErrorDomain, CocoaError::FileReadUnknown,
                localizedText(canBeJoined ? "Send-NotJoined" : "Send-TooLargeForWav")));
        if (!std::exchange(m_hasAsked, true))
            completeRecording(m_coordinator, m_recording);
    }

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    std::vector<Observation> m_observations;
    bool m_isForWords = false, m_hasAsked = false, m_wasJoined = false;
    Semaphore m_end;
    // Guarded by the monitor.
    Error m_error;
    bool m_hasEnded = false;
};

bool waitFor(const std::shared_ptr<Wait> &wait, const KTNSProgress::Pointer &progress, Error *error) {
    const auto step = KTNSProgress::subprogressSyncProgress();
    step->setProgressProcessorBlock(
        [wait](const auto &) { wait->end(Error::cocoa(CocoaError::UserCancelled)); });
    progress->addSubprogress(step);
    MainLoop::shared().post([wait] { wait->begin(); });
    const Error reason = wait->wait();
    step->setProgressProcessorBlock({});
    step->setProgressFinishedWithError();
    // Its observations belong to the main thread.
    MainLoop::shared().post([wait] {});
    return !reason || fail(error, reason);
}
} // namespace

bool waitForFinishedMemo(const RecordingAudioManager::Pointer &coordinator,
    const Recording::Pointer &recording, const KTNSProgress::Pointer &progress, Error *error) {
    return waitFor(make<Wait>(coordinator, recording, false), progress, error);
}

bool waitForFinishedMemoWithWords(const RecordingAudioManager::Pointer &coordinator,
    const Recording::Pointer &recording, const KTNSProgress::Pointer &progress, Error *error) {
    return waitFor(make<Wait>(coordinator, recording, true), progress, error);
}
