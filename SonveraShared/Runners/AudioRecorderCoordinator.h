#pragma once

#include "SonveraShared/Runners/AudioRunnerCoordinator.h"

/// Records into a new file as soon as its screen, "AudioRecorderViewController", is there.
class AudioRecorderCoordinator : public AudioRunnerCoordinator, public KTAVAudioRecorderDelegate {
public:
    /// The file gets the metadata at the end.
    void init(const Controller &presenter, const Url &fileURL, const AudioFileMetadata &metadata,
        Completion completion);

    bool start() override;
    void setMonitoringEnabled(bool isEnabled);
    void setPreferredInputSource(const KTAVAudioDevice::Pointer &device);
    void setPreferredMonitoringDestination(const KTAVAudioDevice::Pointer &device);
    void selectInput() override;
    void selectMonitoring() override;

    void audioRecorderDidFinishRecording(KTAVAudioRecorder *, bool successfully) override;
    void audioRecorderErrorDidOccur(KTAVAudioRecorder *, const Error &error) override { showError(error); }
    void audioRecorderFormerTargetDidFail(const Url &, const Error &error) override { showError(error); }
    void audioRecorderRecordingStateDidChange(KTAVAudioRecorder *, bool) override { rateDidChange(); }
    bool ownsAudioSession() const override { return true; }
    bool audioRecorderActivateAccessToHardware(KTAVAudioRecorder *) override;

protected:
    void openRunner(const Url &url, std::function<void(const Opened &)> completion) override;
    bool canRecreateAudioRunner() const override { return false; }
    bool startAudioSession(Error *error) override;
    bool stopAudioSession(Error *error) override;
    void runnerDidOpen() override;
    void interruptionDidBegin() override;
    void interruptionDidEnd(bool shouldResume) override;
    void updateDevices() override;

private:
    /// Null while the file isn't open.
    KTAVAudioRecorder *recorder() const;
    void restoreAfterInterruption();

    bool m_isSessionActive = false, m_hasStarted = false;
    bool m_isInterrupted = false, m_wasMetering = false, m_wasMonitoring = false;
};
