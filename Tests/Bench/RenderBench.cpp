#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Audio/RenderGraph.h"
#include "Tests/Bench/Memory.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <random>

namespace {
constexpr AudioFormat format{44100, 1};
constexpr int cuts = 200;

double secondsFor(const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void require(bool done, const Error &error) {
    if (done)
        return;
    std::fprintf(stderr, "%s\n", qPrintable(error.localizedDescription()));
    std::exit(1);
}

void write(AudioSource &source, const QString &path, const AudioFileSettings &settings) {
    Error error;
    auto writer = AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished, &error);
    require(bool(writer), error);
    std::vector<float> samples(size_t(settings.format.sampleRate * settings.format.channels));
    qint64 frames = 0;
    while ((frames = source.read(samples.data(), settings.format.sampleRate, &error)) > 0)
        require(writer->write(samples.data(), frames, &error), error);
    require(frames == 0 && writer->finish(&error), error);
}

/// Something like a voice: a gliding, pulsing tone with overtones, and a little noise.
void makeHour(const QString &path) {
    AudioFileSettings settings;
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

void run(const QStringList &arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(QStringLiteral("ffmpeg"), QStringList{QStringLiteral("-nostdin"), QStringLiteral("-v"),
                                                QStringLiteral("fatal"), QStringLiteral("-y")} +
                                                arguments);
    process.waitForFinished(-1);
}
} // namespace

// An hour of sound from 200 stretches of a file, in another order, against ffmpeg doing the same cuts; how
// long a thousand segments take to open; and memory over four hours.
int main() {
    QTemporaryDir folder;
    const QString hour = folder.filePath(QStringLiteral("hour.m4a"));
    makeHour(hour);

    std::vector<int> order(cuts);
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin(), order.end(), std::minstd_rand());
    constexpr int seconds = 3600 / cuts;
    RenderTrack track;
    QByteArray list = "ffconcat version 1.0\n";
    for (int place = 0; place < cuts; ++place) {
        const int from = order[size_t(place)] * seconds;
        track.segments.append({hour, {{from, 1}, {seconds, 1}}, {place * seconds, 1}});
        list += "file hour.m4a\ninpoint " + QByteArray::number(from) + "\noutpoint " +
                QByteArray::number(from + seconds) + '\n';
    }
    QFile listFile(folder.filePath(QStringLiteral("list")));
    listFile.open(QIODevice::WriteOnly);
    listFile.write(list);
    listFile.close();

    const struct {
        const char *name;
        AudioFileSettings::Type type;
        QStringList options;
    } targets[] = {
        {"m4a", AudioFileSettings::Type::M4a,
            {QStringLiteral("-b:a"), QStringLiteral("64k"), QStringLiteral("-aac_coder"),
                QStringLiteral("fast")}},
        {"wav", AudioFileSettings::Type::Wav, {}},
        {"mp3", AudioFileSettings::Type::Mp3, {QStringLiteral("-q:a"), QStringLiteral("4")}},
    };
    for (const auto &target : targets) {
        AudioFileSettings settings;
        settings.type = target.type;
        settings.format = format;
        const double own = secondsFor([&] {
            RenderGraph graph({track}, format);
            write(
                graph, folder.filePath(QStringLiteral("own.") + QString::fromLatin1(target.name)), settings);
        });
        const double other = secondsFor([&] {
            run(QStringList{QStringLiteral("-i"), listFile.fileName()} + target.options +
                QStringList{folder.filePath(QStringLiteral("other.") + QString::fromLatin1(target.name))});
        });
        std::printf("an hour in %d cuts to %s: %.1f s, ffmpeg %.1f s, ratio %.2f\n", cuts, target.name, own,
            other, own / other);
    }

    RenderTrack pieces;
    AudioFileSettings settings;
    settings.format = format;
    for (int index = 0; index < 1000; ++index) {
        const QString path = folder.filePath(QStringLiteral("%1.m4a").arg(index));
        auto writer = AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished);
        writer->write(std::vector<float>(4410).data(), 4410);
        writer->finish();
        pieces.segments.append({path, {{0, 10}, {1, 10}}, {index, 10}});
    }
    RenderGraph many({pieces}, format);
    std::vector<float> samples(size_t(many.length()));
    std::printf("a thousand segments of a thousand files: %.0f ms\n",
        1000 * secondsFor([&] { many.read(samples.data(), many.length()); }));

    RenderTrack day;
    for (int index = 0; index < 4; ++index)
        for (RenderSegment segment : track.segments) {
            segment.start = segment.start + MediaTime(index * 3600, 1);
            day.segments.append(segment);
        }
    RenderGraph graph({day}, format);
    samples.resize(size_t(format.sampleRate));
    for (int second = 0; second < 4 * 3600; ++second) {
        graph.read(samples.data(), format.sampleRate);
        if (second % 3600 == 60 || second == 4 * 3600 - 1)
            std::printf("memory after %d minutes: %lld KiB\n", second / 60, memoryInKilobytes());
    }
}
