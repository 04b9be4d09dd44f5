#pragma once

#include "SonveraShared/Runners/AudioRunnerCoordinator.h"

/// Plays a file on the screen "AudioPlayerViewController".
class AudioPlayerCoordinator : public AudioRunnerCoordinator {
public:
    void init(const Controller &presenter, const Url &fileURL, Completion completion);

    void setRate(float rate);
    void setPreferredOutputDestination(const KTAVAudioDevice::Pointer &device);
    void selectOutput() override;

protected:
    void openRunner(const Url &url, std::function<void(const Opened &)> completion) override;
    bool canRecreateAudioRunner() const override { return true; }
    bool startAudioSession(Error *error) override;
    void runnerDidOpen() override;
    void updateDevices() override;
    void finishCoordinator() override;

private:
    void playerRateDidChange(const Error &error);

    Timer m_currentTimeTimer;
};
