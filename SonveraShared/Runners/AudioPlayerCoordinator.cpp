#include "SonveraShared/Runners/AudioPlayerCoordinator.h"

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/DispatchQueue.h"

namespace {
constexpr double StateInterval = 0.1;
}

void AudioPlayerCoordinator::init(const Controller &presenter, const Url &fileURL, Completion completion) {
    AudioRunnerCoordinator::init(presenter, u"AudioPlayerViewController"_s, fileURL, std::move(completion));
}

void AudioPlayerCoordinator::openRunner(const Url &url, std::function<void(const Opened &)> completion) {
    fileOperationQueue()->async([url, completion = std::move(completion)] {
        Opened opened;
        opened.metadata = AudioFileMetadata::metadataWithURL(url, &opened.error);
        if (opened.error)
            opened.metadata.reset();
        // A function's copies share it.
        const auto sound =
            std::make_shared<std::unique_ptr<AudioSource>>(AudioFileReader::open(url.path(), &opened.error));
        MainLoop::shared().post([url, completion, opened, sound]() mutable {
            if (*sound)
                opened.runner = make<AudioFilePlayer>(url, std::move(*sound));
            completion(opened);
        });
    });
}

void AudioPlayerCoordinator::runnerDidOpen() {
    std::static_pointer_cast<AudioFilePlayer>(audioRunner())->setRateChanged([this](const Error &error) {
        playerRateDidChange(error);
    });
}

void AudioPlayerCoordinator::playerRateDidChange(const Error &error) {
    rateDidChange();
    showError(error);
    m_currentTimeTimer.invalidate();
    if (audioRunner() && audioRunner()->rate() != 0)
        m_currentTimeTimer = MainLoop::shared().repeat(StateInterval, [this] { updateState(); });
}

bool AudioPlayerCoordinator::startAudioSession(Error *error) {
    const auto session = AudioSession::shared();
    return session->setCategory(AudioCategory::Playback, 0, error) && session->setActive(true, error);
}

void AudioPlayerCoordinator::setRate(float rate) {
    Error error;
    if (audioRunner() && !audioRunner()->setRate(rate, &error))
        showError(error);
    rateDidChange();
}

void AudioPlayerCoordinator::updateDevices() {
    if (auto *screen = dynamic_cast<AudioPlayerController *>(this->screen()))
        screen->setOutputDestination(KTAVAudioDevice::defaultDeviceForType(KTAVAudioDevice::Output));
}

void AudioPlayerCoordinator::setPreferredOutputDestination(const KTAVAudioDevice::Pointer &device) {
    Error error;
    if (!device->activate(KTAVAudioDevice::Output, &error))
        showError(error);
    updateDevices();
}

void AudioPlayerCoordinator::selectOutput() {
    selectDevice(nullptr, KTAVAudioDevice::Output,
        [this](const auto &device) { setPreferredOutputDestination(device); });
}

void AudioPlayerCoordinator::finishCoordinator() {
    m_currentTimeTimer.invalidate();
    AudioRunnerCoordinator::finishCoordinator();
}
