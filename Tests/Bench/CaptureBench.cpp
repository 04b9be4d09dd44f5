#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Bench/Memory.h"

#include <QTemporaryDir>

#include <chrono>
#include <cstdio>

namespace {
constexpr AudioFormat format{16000, 1};
} // namespace

// Four hours of recording on the simulated clock: frames that didn't arrive, and memory after each hour.
int main() {
    MainLoop::shared().useManualClock();
    const auto devices = std::make_shared<SimulatedAudioDevices>();
    devices->plug(AudioDevices::Direction::Input,
        {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .sampleRate = format.sampleRate});
    // Every frame tells its place.
    devices->setGenerator([](float *samples, qint64 frames, qint64 position, AudioFormat) {
        for (qint64 frame = 0; frame < frames; ++frame)
            samples[frame] = float((position + frame) % 30011) / 60000;
    });
    const auto session = make<AudioSession>(devices);
    session->setCategory(AudioCategory::PlayAndRecord);
    for (const bool isWriting : {false, true}) {
        QTemporaryDir folder;
        AudioFileSettings settings;
        settings.format = format;
        const auto writer = AudioFileWriter::create(
            folder.filePath(u"memo.m4a"_s), settings, AudioFileWriter::Placement::AtOnce);
        const auto engine = make<CaptureEngine>(session);
        qint64 heard = 0, wrong = 0;
        engine->setTap([&](const AudioBuffer &buffer) {
            for (qint64 frame = 0; frame < buffer.frames(); ++frame, ++heard)
                wrong += *buffer.samples(frame) != float(heard % 30011) / 60000;
            if (isWriting)
                writer->write(buffer.samples(), buffer.frames());
        });
        engine->setMeteringEnabled(true);
        engine->start();
        const auto start = std::chrono::steady_clock::now();
        std::printf("%s, kB after each hour:", isWriting ? "recording into M4A" : "capturing");
        for (int hour = 0; hour < 4; ++hour) {
            for (int second = 0; second < 3600; ++second)
                MainLoop::shared().advance(1);
            std::printf(" %lld", memoryInKilobytes());
            std::fflush(stdout);
        }
        engine->pause();
        std::printf("; %lld frames lost, %lld wrong; %.0f s\n", 4LL * 3600 * format.sampleRate - heard, wrong,
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
}
