#include "Platform/Audio/RenderGraph.h"
#include "Tests/Bench/Hour.h"
#include "Tests/Bench/Memory.h"

#include <QTemporaryDir>

#include <algorithm>

namespace {
constexpr AudioFormat format{44100, 1};
constexpr int cuts = 200;
} // namespace

// How long a thousand segments take to open, and memory over four hours.
int main() {
    QTemporaryDir folder;
    const QString hour = folder.filePath(u"hour.m4a"_s);
    makeHour(hour);

    std::vector<int> order(cuts);
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin(), order.end(), std::minstd_rand());
    constexpr int seconds = 3600 / cuts;
    RenderTrack track;
    for (int place = 0; place < cuts; ++place) {
        const int from = order[size_t(place)] * seconds;
        track.segments.append({hour, {{from, 1}, {seconds, 1}}, {place * seconds, 1}});
    }

    RenderTrack pieces;
    AudioFileSettings settings;
    settings.format = format;
    for (int index = 0; index < 1000; ++index) {
        const QString path = folder.filePath(u"%1.m4a"_s.arg(index));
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
