/*
 * Finds the stretches of an asset whose AAC packets can go into a new file as they are. The asset
 * is copied first and then divided into runs that point into that copy, so moving a run's sound
 * changes the result and not the caller's asset. The packets of each run's file are then lined up
 * with those of the result. A run at frame 0 sets the priming that later runs are measured
 * against, so the runs must be gone through in the order of time.
 */
#include "SonveraShared/Audio/AacCopies.h"

#include <QHash>

#include <algorithm>
#include <cmath>

namespace {
constexpr qint64 PacketFrames = AacEncoder::FramesInPacket;
// In seconds. At 44100 Hz it's 529 frames, more than half of a packet of 1024, so the nearest
// place will do. At 32000 Hz it's 384, and some runs can't be copied.
constexpr double LongestShift = 0.012;

/// A stretch of one file without cuts. Its segments stand in the asset; frames are the result's.
struct Run {
    std::vector<RenderSegment *> segments;
    bool isPlain = false;
    qint64 first = 0, end = 0;
    /// In the file.
    qint64 sourceFrame = 0;
};

qint64 frameOf(const MediaTime &time, int sampleRate) {
    return time.converted(sampleRate).value();
}

/// In the order of time. Nothing where stretches sound together.
std::vector<Run> runsOf(AudioAsset &asset, int sampleRate) {
    struct Place {
        RenderSegment *segment;
        bool isPlain;
    };
    std::vector<Place> places;
    for (RenderTrack &track : asset.tracks)
        for (RenderSegment &segment : track.segments)
            places.push_back({&segment, !track.boost && track.rate == 1});
    std::ranges::sort(places, {}, [](const Place &place) { return place.segment->start; });

    std::vector<Run> runs;
    for (const auto &[segment, isPlain] : places) {
        // The end is converted from the sum, not from the duration alone, so that it gives the
        // same frame as the start of a segment that follows at once.
        const qint64 first = frameOf(segment->start, sampleRate);
        const qint64 end = frameOf(segment->start + segment->source.duration, sampleRate);
        const qint64 sourceFrame = frameOf(segment->source.start, sampleRate);
        if (!runs.empty() && first < runs.back().end)
            return {};
        // The run goes on if file and result advance alike: source frame 5000 at frame 0 and 53000
        // at 48000 are both 5000 ahead.
        const bool goesOn = !runs.empty() && runs.back().end == first && runs.back().isPlain == isPlain &&
                            runs.back().segments.back()->path == segment->path &&
                            sourceFrame - first == runs.back().sourceFrame - runs.back().first;
        if (!goesOn)
            runs.push_back({{}, isPlain, first, end, sourceFrame});
        runs.back().segments.push_back(segment);
        runs.back().end = end;
    }
    return runs;
}

/// Whether all packets of a file are of the usual length, and fit a file of the format.
bool isUsable(const AudioFileReader &file, const QByteArray &configuration) {
    // The first two bytes tell all but extensions, which would show in the format.
    if (file.fileFormat().formatID != AudioFileFormat::Aac || file.packetCount() == 0 ||
        file.decoderConfiguration().first(std::min<qsizetype>(2, file.decoderConfiguration().size())) !=
            configuration.first(2))
        return false;
    for (qint64 packet = 1; packet < file.packetCount(); ++packet)
        if (file.firstFrameOf(packet) - file.firstFrameOf(packet - 1) != PacketFrames)
            return false;
    return true;
}
} // namespace

AacCopies AacCopies::find(const AudioAsset &asset, AudioFormat format) {
    AacCopies result{asset};
    const auto encoder = AacEncoder::create(format, 64);
    std::vector<Run> runs = runsOf(result.asset, format.sampleRate);
    // Null for those that can't be used.
    QHash<QString, std::shared_ptr<AudioFileReader>> files;
    for (Run &run : runs) {
        if (!encoder)
            return result;
        const QString &path = run.segments.front()->path;
        // All stay open until the end.
        constexpr qsizetype MostFiles = 64;
        if (!files.contains(path) && files.size() < MostFiles) {
            std::shared_ptr<AudioFileReader> file = AudioFileReader::open(path);
            const bool isSame = file && file->format() == format && isUsable(*file, encoder->configuration());
            // Null is kept as well, so that a file that can't be used isn't opened again for its
            // next run.
            files.insert(path, isSame ? file : nullptr);
            result.bitRate = std::max(result.bitRate, isSame ? file->bitRate() : 0);
        }
        const auto file = files.value(path);
        // Rounding to whole packets can cost almost one at each end, hence the 2.
        const bool isLong = run.end - run.first >= (AacExport::LeastCopiedPackets + 2) * PacketFrames;
        if (!file || !run.isPlain || !isLong)
            continue;

        // Counted in frames of the packets, not of the sound.
        const qint64 inFile = run.sourceFrame - file->firstFrameOf(0);
        const bool isStart = run.first == 0;
        const bool isEnd = run.end == runs.back().end;
        AacExport::Copy copy{file};
        if (isStart) {
            // Begins a packet early if there is one, since a packet is decoded with the help of
            // the one before. With 1024 frames to a packet and inFile at 5000, the offset is 3 and
            // the priming 5000 - 3072 = 1928.
            copy.offset = std::max<qint64>(inFile / PacketFrames - 1, 0);
            result.priming = inFile - copy.offset * PacketFrames;
        } else {
            // How far the file's packets are ahead of the result's. A distance of 5000 is nearest
            // to 5 packets, or 5120 frames, so the sound moves by 120.
            const qint64 distance = inFile - run.first - result.priming;
            copy.offset = qint64(std::floor(double(distance) / PacketFrames + 0.5));
            const qint64 shift = copy.offset * PacketFrames - distance;
            if (std::abs(double(shift)) > LongestShift * format.sampleRate)
                continue;
            for (RenderSegment *segment : run.segments)
                segment->source.start = segment->source.start + MediaTime(shift, format.sampleRate);
        }
        const qint64 first = run.first + result.priming, end = run.end + result.priming;
        // Packets that a cut runs through are left out at both ends. Behind a cut, the lower bound
        // begins with the file's packet 1 at the earliest, so that one precedes it.
        copy.first = isStart ? 0 : std::max((first + PacketFrames - 1) / PacketFrames, 1 - copy.offset);
        copy.end = std::min(isEnd ? (end + PacketFrames - 1) / PacketFrames : end / PacketFrames,
            file->packetCount() - copy.offset);
        // The priming was chosen for the copy at the start. If that one is too short, the priming
        // doesn't hold, nor do copies measured against it, so the asset is returned as it came.
        if (copy.end - copy.first >= AacExport::LeastCopiedPackets)
            result.copies.push_back(copy);
        else if (isStart)
            return {asset};
    }
    return result;
}
