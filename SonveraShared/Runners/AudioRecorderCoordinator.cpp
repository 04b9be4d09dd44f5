#include "SonveraShared/Runners/AudioRecorderCoordinator.h"

#include "SonveraShared/Settings/UserDefaults.h"

void AudioRecorderCoordinator::init(const Controller &presenter, const Url &fileURL,
    const AudioFileMetadata &metadata, Completion completion) {
    AudioRunnerCoordinator::init(presenter, u"AudioRecorderViewController"_s, fileURL, std::move(completion));
    setAudioMetadata(metadata, true);
}

KTAVAudioRecorder *AudioRecorderCoordinator::recorder() const {
    const auto runner = std::static_pointer_cast<AudioRecorder>(audioRunner());
    return runner ? runner->recorder().get() : nullptr;
}

void AudioRecorderCoordinator::openRunner(const Url &url, std::function<void(const Opened &)> completion) {
    const auto runner = make<AudioRecorder>();
    const auto &recorder = runner->recorder();
    recorder->setDelegate(sharedFrom(this));
    const qint64 quality = UserDefaults::defaultRecordingQuality();
    const auto settings = KTAVAudioRecorder::audioSettingsForPreset(
        quality >= 1 && quality <= 3 ? quality : 0, url, recorder->inputNumberOfChannels());
    const auto tap = [update = postedWhileAlive(this, &AudioRecorderCoordinator::updateState)](
                         const AudioBuffer &, const AudioTime &) { update(); };
    // In its turn: the file may be deleted, or saved elsewhere, before it's open.
    recorder->openURL(url, settings, tap, fileOperationQueue(),
        [runner, completion = std::move(completion)](const Error &error) {
            completion({error ? nullptr : runner, {}, error});
        });
}

void AudioRecorderCoordinator::runnerDidOpen() {
    if (!std::exchange(m_hasStarted, true))
        start();
}

bool AudioRecorderCoordinator::startAudioSession(Error *error) {
    KTAVAudioDevice::setupDevices();
    const auto session = AudioSession::shared();
    m_isSessionActive = session->setCategory(AudioCategory::PlayAndRecord,
                            AudioCategoryOption::AllowBluetooth | AudioCategoryOption::AllowBluetoothA2DP |
                                AudioCategoryOption::AllowAirPlay,
                            error) &&
                        session->setActive(true, error);
    return m_isSessionActive;
}

bool AudioRecorderCoordinator::stopAudioSession(Error *error) {
    m_isSessionActive = false;
    return AudioRunnerCoordinator::stopAudioSession(error);
}

bool AudioRecorderCoordinator::audioRecorderActivateAccessToHardware(KTAVAudioRecorder *) {
    if (m_isInterrupted)
        return false;
    Error error;
    const bool isActive = m_isSessionActive || startAudioSession(&error);
    showError(error);
    return isActive;
}

void AudioRecorderCoordinator::audioRecorderDidFinishRecording(KTAVAudioRecorder *, bool successfully) {
    if (successfully)
        recordingDidFinish();
    rateDidChange();
}

// Interruptions

void AudioRecorderCoordinator::interruptionDidBegin() {
    AudioRunnerCoordinator::interruptionDidBegin();
    auto *recorder = this->recorder();
    if (!recorder || std::exchange(m_isInterrupted, true))
        return;
    m_wasMetering = recorder->isMeteringEnabled();
    m_wasMonitoring = recorder->isMonitoringEnabled();
    setMeteringEnabled(false);
    setMonitoringEnabled(false);
}

void AudioRecorderCoordinator::interruptionDidEnd(bool shouldResume) {
    m_isInterrupted = false;
    if (shouldResume)
        restoreAfterInterruption();
    AudioRunnerCoordinator::interruptionDidEnd(shouldResume);
}

void AudioRecorderCoordinator::restoreAfterInterruption() {
    if (std::exchange(m_wasMetering, false))
        setMeteringEnabled(true);
    if (std::exchange(m_wasMonitoring, false))
        setMonitoringEnabled(true);
}

bool AudioRecorderCoordinator::start() {
    // After an interruption that left it to the user to go on.
    if (!m_isInterrupted)
        restoreAfterInterruption();
    return AudioRunnerCoordinator::start();
}

// Devices

void AudioRecorderCoordinator::updateDevices() {
    auto *screen = dynamic_cast<AudioRecorderController *>(this->screen());
    const auto *recorder = this->recorder();
    if (!screen || !recorder)
        return;
    screen->setInputSource(recorder->inputSource());
    screen->setMonitoringDestination(recorder->monitoringDestination());
}

void AudioRecorderCoordinator::setMonitoringEnabled(bool isEnabled) {
    if (auto *recorder = this->recorder())
        recorder->setMonitoringEnabled(isEnabled);
    updateState();
    updateDevices();
}

void AudioRecorderCoordinator::setPreferredInputSource(const KTAVAudioDevice::Pointer &device) {
    Error error;
    if (auto *recorder = this->recorder(); recorder && !recorder->setPreferredInputSource(device, &error))
        showError(error);
    updateDevices();
}

void AudioRecorderCoordinator::setPreferredMonitoringDestination(const KTAVAudioDevice::Pointer &device) {
    Error error;
    auto *recorder = this->recorder();
    if (recorder && !recorder->setPreferredMonitoringDestination(device, &error))
        showError(error);
    updateDevices();
}

void AudioRecorderCoordinator::selectInput() {
    if (const auto *recorder = this->recorder())
        selectDevice(recorder->inputSource(), KTAVAudioDevice::Input,
            [this](const auto &device) { setPreferredInputSource(device); });
}

void AudioRecorderCoordinator::selectMonitoring() {
    if (const auto *recorder = this->recorder())
        selectDevice(recorder->monitoringDestination(), KTAVAudioDevice::Output,
            [this](const auto &device) { setPreferredMonitoringDestination(device); });
}
