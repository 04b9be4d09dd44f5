/*
 * Finds the packets that an export can copy from its source files instead of encoding them anew.
 * Segments are first joined into runs, uninterrupted stretches of one file. For each run that is
 * long enough and plain, the packets of the file are then lined up with those of the result, if
 * need be by moving the run's source position in a copy of the asset. The first run may set the
 * priming that the later ones are lined up with, so the order of time matters.
 */
#include "SonveraShared/Audio/PacketCopies.h"

#include <QHash>

#include <algorithm>
#include <cmath>

namespace {
constexpr double LongestShift = 0.0131;

/// A stretch of one file without cuts. Its segments stand in the asset; frames are the result's.
struct Run {
    // Point into the asset given to runsOf(), so that find() can move them there. Its lists must
    // not change meanwhile.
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
        const qint64 first = frameOf(segment->start, sampleRate);
        const qint64 end = frameOf(segment->start + segment->source.duration, sampleRate);
        const qint64 sourceFrame = frameOf(segment->source.start, sampleRate);
        if (!runs.empty() && first < runs.back().end)
            return {};
        // Joins segments that touch and read on without a jump. If result frame 0 plays file frame
        // 1000, the segment at 5000 has to read from 6000.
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
} // namespace

PacketCopies PacketCopies::find(const AudioAsset &asset, AudioFormat format, PacketCodec &codec) {
    const PacketCopies none{asset, codec.priming()};
    PacketCopies result = none;
    const qint64 packetFrames = codec.packetFrames();
    std::vector<Run> runs = runsOf(result.asset, format.sampleRate);
    struct File {
        /// Where its sound starts, counted in frames of the packets.
        qint64 priming = 0, packetCount = 0;
        std::shared_ptr<PacketSource> packets;
    };
    QHash<QString, File> files;
    for (Run &run : runs) {
        const QString &path = run.segments.front()->path;
        // All stay open until the end.
        constexpr qsizetype MostFiles = 64;
        // Files beyond the limit get no entry and so no packets; their runs are skipped below.
        // Failed files do get one, which saves another attempt.
        if (!files.contains(path) && files.size() < MostFiles) {
            const std::shared_ptr<AudioFileReader> reader = AudioFileReader::open(path);
            File file;
            file.packets = reader ? codec.open(reader) : nullptr;
            if (file.packets) {
                file.priming = -reader->firstFrameOf(0);
                file.packetCount = reader->packetCount();
                codec.keepUpWith(*reader);
            }
            files.insert(path, file);
        }
        const File file = files.value(path);
        // Two packets more than needed, as a run may cover the packets at its two ends only in
        // part.
        const bool isLong = run.end - run.first >= (PacketExport::LeastCopiedPackets + 2) * packetFrames;
        if (!file.packets || !run.isPlain || !isLong)
            continue;

        // Counted in frames of the packets, not of the sound.
        const qint64 inFile = run.sourceFrame + file.priming;
        const bool isStart = run.first == 0 && inFile >= codec.leastPriming();
        const bool isEnd = run.end == runs.back().end;
        PacketExport::Copy copy{file.packets};
        if (isStart) {
            // The offset is the file's packet number less the result's. With packets of 1024
            // frames, a lead-in of 1 and `inFile` 5000, it is 4 - 1 = 3, and the priming 5000 -
            // 3072 = 1928.
            copy.offset = std::max<qint64>(inFile / packetFrames - codec.leadIn(), 0);
            result.priming = inFile - copy.offset * packetFrames;
        } else {
            const qint64 distance = inFile - run.first - result.priming;
            // Rounds to the nearest packet, below zero too, where a plain cast would round
            // wrongly. A distance of 10500 with packets of 1024 gives 10 and a shift of -260
            // frames.
            copy.offset = qint64(std::floor(double(distance) / packetFrames + 0.5));
            const qint64 shift = copy.offset * packetFrames - distance;
            if (std::abs(double(shift)) > LongestShift * format.sampleRate)
                continue;
            // All segments of the run move alike, so it stays without cuts.
            for (RenderSegment *segment : run.segments)
                segment->source.start = segment->source.start + MediaTime(shift, format.sampleRate);
        }
        const qint64 first = run.first + result.priming, end = run.end + result.priming;
        // Rounds up to the first packet that lies wholly in the run, and leaves out the file's
        // packet 0. Frame 5000 with packets of 1024 gives 5.
        copy.first = isStart ? 0 : std::max((first + packetFrames - 1) / packetFrames, 1 - copy.offset);
        // Exclusive. A packet shared with the next run is left out, but the last run may fill its
        // final packet in part: 20000 frames give 19, or 20 at the end.
        copy.end = std::min(isEnd ? (end + packetFrames - 1) / packetFrames : end / packetFrames,
            file.packetCount - copy.offset);
        // A later run that is too short is just not copied. If the first one fails, all is
        // dropped, since the priming was taken from it.
        if (copy.end - copy.first >= PacketExport::LeastCopiedPackets)
            result.copies.push_back(copy);
        else if (isStart)
            return none;
    }
    return result;
}
