#include "Platform/Audio/RenderGraph.h"
#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Bundle.h"
#include "SonveraShared/Audio/AudioSessionManager.h"

namespace {
constexpr MediaTime SoundLength(4, 10);
/// An output that hangs must not hold up a recording.
constexpr double MostSeconds = 1.5;

/// One playing of the sound, and who waits for its end. On the main thread.
struct Playing {
    int number = 0;
    std::shared_ptr<AudioPlayer> player;
    Observation rate;
    Timer limit;
    QList<std::function<void()>> completions;
};

std::unique_ptr<Playing> &playing() {
    static auto &current = *new std::unique_ptr<Playing>;
    return current;
}

void finish(int number) {
    if (!playing() || playing()->number != number)
        return;
    // Who is called may want the sound again.
    const std::unique_ptr<Playing> ended = std::move(playing());
    AudioSessionManager::sessionLogger()->debug("Finished start recording sound");
    for (const auto &completion : ended->completions) {
        if (completion)
            completion();
    }
}

void play(const std::function<void()> &completion) {
    if (playing()) {
        playing()->completions << completion;
        return;
    }
    AudioSessionManager::sessionLogger()->debug("Playing start recording sound");
    playing() = std::make_unique<Playing>();
    Playing &current = *playing();
    static int last = 0;
    const int number = current.number = ++last;
    current.completions << completion;
    current.player = make<AudioPlayer>(AudioSession::shared());
    const QString path = Bundle::mainBundle()->pathForResource(u"soundStartRecording"_s, u"aiff"_s);
    current.player->replaceItem(std::make_unique<RenderGraph>(
        QList<RenderTrack>{{{{path, {MediaTime::zero(), SoundLength}, MediaTime::zero()}}}},
        AudioFormat{44100, 1}));
    if (!current.player->setRate(1)) {
        AudioSessionManager::sessionLogger()->error(
            "Can't play start recording sound: %@", current.player->error().localizedDescription());
        return finish(number);
    }
    current.rate = current.player->observe(u"rate"_s, [number](const Change &) {
        // Not while the player is still at work.
        MainLoop::shared().post([number] { finish(number); });
    });
    current.limit = MainLoop::shared().after(MostSeconds, [number] { finish(number); });
}
} // namespace

void AudioSessionManager::playStartRecordingSound(std::function<void()> completion) {
    MainLoop::shared().post([completion = std::move(completion)] { play(completion); });
}
