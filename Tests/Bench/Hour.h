#pragma once

#include "Platform/Audio/AudioFileWriter.h"

#include <QProcess>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <numbers>
#include <random>

inline double secondsFor(const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void require(bool done, const Error &error) {
    if (done)
        return;
    std::fprintf(stderr, "%s\n", qPrintable(error.localizedDescription()));
    std::exit(1);
}

/// Something like a voice: a gliding, pulsing tone with overtones, and a little noise.
inline void makeHour(const QString &path, AudioFileSettings settings = {}) {
    const AudioFormat format{44100, 1};
    settings.format = format;
    auto writer = AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished);
    std::minstd_rand random;
    std::vector<float> second(size_t(format.sampleRate));
    double phase = 0;
    for (int index = 0; index < 3600; ++index) {
        for (int frame = 0; frame < format.sampleRate; ++frame) {
            const double time = index + double(frame) / format.sampleRate;
            phase += 2 * std::numbers::pi * (140 + 40 * std::sin(time * 3)) / format.sampleRate;
            double sample = 0;
            for (int overtone = 1; overtone < 8; ++overtone)
                sample += std::sin(phase * overtone) / overtone;
            second[size_t(frame)] = float(sample * 0.2 * (0.55 + 0.45 * std::sin(time * 20)) +
                                          (double(random()) / random.max() - 0.5) * 0.004);
        }
        writer->write(second.data(), format.sampleRate);
    }
    writer->finish();
}

/// ffmpeg, at the priority that exports have. Its failure ends the program.
inline void run(const QStringList &arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(u"nice"_s,
        QStringList{u"-n"_s, u"10"_s, u"ffmpeg"_s, u"-nostdin"_s, u"-v"_s, u"fatal"_s, u"-y"_s} + arguments);
    process.waitForFinished(-1);
    if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        std::exit(1);
}
