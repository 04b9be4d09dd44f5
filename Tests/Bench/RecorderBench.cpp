#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Memory.h"

#include <QTemporaryDir>

#include <chrono>
#include <cmath>
#include <cstdio>

// An hour of recording in the best quality with a backup, on the simulated clock: memory after each quarter,
// and how much of the sound's own time the recorder takes. The first input has the files' sample rate, the
// second one hasn't.
int main() {
    MainLoop::shared().useManualClock();
    for (const int sampleRate : {48000, 44100}) {
        const auto devices = std::make_shared<SimulatedAudioDevices>();
        devices->plug(AudioDevices::Direction::Input,
            {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .channels = 2, .sampleRate = sampleRate});
        std::vector<float> sound(size_t(2 * sampleRate));
        for (size_t i = 0; i < sound.size(); ++i)
            sound[i] = float(0.3 * std::sin(double(i * i % 100003) / 50) + 0.2 * std::sin(double(i) / 20));
        devices->setGenerator([&](float *samples, qint64 frames, qint64 position, AudioFormat) {
            for (qint64 i = 0; i < 2 * frames; ++i)
                samples[i] = sound[size_t(2 * position + i) % sound.size()];
        });
        QTemporaryDir folder;
        const Url memo = Url::fromFilePath(folder.filePath(u"memo.m4a"_s), false);
        const Url backup = Url::fromFilePath(folder.filePath(u"backup.wav"_s), false);
        const auto recorder = make<KTAVAudioRecorder>(make<AudioSession>(devices));
        recorder->setURL(memo, backup, KTAVAudioRecorder::audioSettingsForPreset(3, memo, 2));
        recorder->setMeteringEnabled(true);
        recorder->record();
        const auto start = std::chrono::steady_clock::now();
        std::printf("%d Hz, kB after each quarter:", sampleRate);
        for (int quarter = 0; quarter < 4; ++quarter) {
            for (int second = 0; second < 900; ++second) {
                MainLoop::shared().advance(1);
                // The clock waits for the file: a recorder whose disk is a minute behind gives up.
                MainLoop::shared().runUntil(
                    [&] { return !recorder->isRecording() || !recorder->isTargetBehind(); }, 60);
            }
            require(recorder->isRecording(), recorder->error());
            std::printf(" %lld", memoryInKilobytes());
            std::fflush(stdout);
        }
        recorder->pause();
        const double seconds =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        std::printf("; %.0f s recorded in %.0f s: %.1f %%\n", recorder->duration(), seconds,
            100 * seconds / recorder->duration());
        recorder->stop();
    }
}
