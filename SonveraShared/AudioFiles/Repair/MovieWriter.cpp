#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/FourCharCode.h"
#include "SonveraShared/AudioFiles/Repair/AACTables.h"

#include <algorithm>

static constexpr quint32 longestChunk = 6;

static void addUnityMatrix(BigEndianWriter &out) {
    for (quint32 value : {0x00010000u, 0u, 0u, 0u, 0x00010000u, 0u, 0u, 0u, 0x40000000u})
        out.u32(value);
}

static Box mvhdAtom(const MediaDescription &movie, size_t trackCount) {
    BigEndianWriter out;
    out.u32(0).u32(movie.creationTime).u32(movie.creationTime).u32(movie.sampleRate);
    out.u32(0).u32(0x00010000).u16(0x0100).zeros(10);
    addUnityMatrix(out);
    out.zeros(24).u32(quint32(trackCount) + 1);
    return {.type = fourCharCode("mvhd"), .content = out};
}

static Box tkhdAtom(const MediaDescription &track) {
    const quint32 flags = track.kind == MediaKind::Sound ? 1 : track.kind == MediaKind::Picture ? 3 : 14;
    BigEndianWriter out;
    out.u32(flags).u32(track.creationTime).u32(track.creationTime).u32(track.trackID).u32(0);
    out.u32(0).zeros(12).u16(track.kind == MediaKind::Sound ? 0x0100 : 0).u16(0);
    addUnityMatrix(out);
    return {.type = fourCharCode("tkhd"), .content = out.zeros(8)};
}

static Box chapterReferencesAtom(const MediaDescription &track) {
    BigEndianWriter out;
    for (quint32 reference : track.chapterReferences)
        out.u32(reference);
    return {.type = fourCharCode("tref"), .children = {{.type = fourCharCode("chap"), .content = out}}};
}

static Box mdhdAtom(const MediaDescription &track) {
    return {.type = fourCharCode("mdhd"),
        .content = BigEndianWriter()
                       .u32(0)
                       .u32(track.creationTime)
                       .u32(track.creationTime)
                       .u32(track.sampleRate)
                       .u32(0)
                       .u32(0)};
}

static Box hdlrAtom(const MediaDescription &track) {
    const quint32 handler = track.kind == MediaKind::Sound     ? fourCharCode("soun")
                            : track.kind == MediaKind::Picture ? fourCharCode("vide")
                                                               : fourCharCode("text");
    return {.type = fourCharCode("hdlr"), .content = BigEndianWriter().zeros(8).u32(handler).zeros(13)};
}

static Box gmhdAtom() {
    BigEndianWriter matrix;
    addUnityMatrix(matrix);
    return {.type = fourCharCode("gmhd"),
        .children = {
            {.type = fourCharCode("gmin"),
                .content = BigEndianWriter().u32(0).u16(0x0040).u16(0x8000).u16(0x8000).u16(0x8000).u32(0)},
            {.type = fourCharCode("text"), .content = matrix}}};
}

Box dinfAtom() {
    const Box sameFile{.type = fourCharCode("url "), .content = BigEndianWriter().u32(1)};
    const Box references{
        .type = fourCharCode("dref"), .content = BigEndianWriter().u32(0).u32(1).bytes(sameFile.toBytes())};
    return {.type = fourCharCode("dinf"), .children = {references}};
}

static Box esdsAtom(const MediaDescription &track) {
    const auto descriptor = [](quint8 tag, quint8 size) {
        return BigEndianWriter().u8(tag).u8(0x80).u8(0x80).u8(0x80).u8(size).result();
    };
    const int configuration =
        track.objectType << 11 | sampleRateIndexOf(track.sampleRate) << 7 | track.channels << 3;
    return {.type = fourCharCode("esds"),
        .content = BigEndianWriter()
                       .u32(0)
                       .bytes(descriptor(3, 34))
                       .u16(0)
                       .u8(0)
                       .bytes(descriptor(4, 20))
                       .u8(0x40)
                       .u8(0x15)
                       .u8(0)
                       .u16(track.bufferSize)
                       .u32(track.maximumBitRate)
                       .u32(track.averageBitRate)
                       .bytes(descriptor(5, 2))
                       .u16(quint16(configuration))
                       .bytes(descriptor(6, 1))
                       .u8(2)};
}

static Box mp4aAtom(const MediaDescription &track) {
    return {.type = fourCharCode("mp4a"),
        .content = BigEndianWriter()
                       .zeros(6)
                       .u16(1)
                       .zeros(8)
                       .u16(std::max<quint16>(track.channels, 2))
                       .u16(16)
                       .u32(0)
                       .u32(track.sampleRate << 16),
        .children = {esdsAtom(track)}};
}

static Box jpegAtom(const MediaDescription &track) {
    return {.type = fourCharCode("jpeg"),
        .content = BigEndianWriter()
                       .zeros(6)
                       .u16(1)
                       .zeros(16)
                       .u16(track.width)
                       .u16(track.height)
                       .u32(0x00480000)
                       .u32(0x00480000)
                       .u32(0)
                       .u16(1)
                       .zeros(32)
                       .u16(24)
                       .u16(0xFFFF)};
}

static Box textDescription() {
    return {
        .type = fourCharCode("text"), .content = BigEndianWriter().zeros(6).u16(1).u32(1).u32(1).zeros(35)};
}

static Box stsdAtom(const MediaDescription &track) {
    return {.type = fourCharCode("stsd"),
        .content = BigEndianWriter().u32(0).u32(1),
        .children = {track.kind == MediaKind::Sound     ? mp4aAtom(track)
                     : track.kind == MediaKind::Picture ? jpegAtom(track)
                                                        : textDescription()}};
}

static Box sttsAtom(const MediaDescription &track) {
    const quint32 count = quint32(track.sampleOffsets.size());
    BigEndianWriter out;
    if (track.kind == MediaKind::Sound) {
        out.u32(0).u32(1).u32(count).u32(1024);
    } else {
        // When the others began is lost: each takes a moment, and the last one what is left.
        out.u32(0).u32(count);
        for (quint32 i = 1; i < count; ++i)
            out.u32(1).u32(1);
        out.u32(1).u32(
            quint32(std::min<quint64>(std::max<quint64>(track.duration, count) - (count - 1), ~0u)));
    }
    return {.type = fourCharCode("stts"), .content = out};
}

namespace {
struct Chunks {
    std::vector<quint64> offsets;
    struct Run {
        quint32 firstChunk;
        quint32 samplesPerChunk;
    };
    std::vector<Run> runs;
};
} // namespace

static Chunks chunksOf(const MediaDescription &track) {
    Chunks chunks;
    quint32 samples = 0;
    const auto closeChunk = [&] {
        if (samples > 0 && (chunks.runs.empty() || chunks.runs.back().samplesPerChunk != samples))
            chunks.runs.push_back({quint32(chunks.offsets.size()), samples});
        samples = 0;
    };
    quint64 end = 0;
    for (size_t i = 0; i < track.sampleOffsets.size(); ++i) {
        if (samples == 0 || samples == longestChunk || track.sampleOffsets[i] != end) {
            closeChunk();
            chunks.offsets.push_back(track.sampleOffsets[i]);
        }
        ++samples;
        end = track.sampleOffsets[i] + track.sampleSizes[i];
    }
    closeChunk();
    return chunks;
}

static Box stblAtom(const MediaDescription &track) {
    Box table{.type = fourCharCode("stbl"), .children = {stsdAtom(track)}};
    if (track.sampleOffsets.empty())
        return table;
    const Chunks chunks = chunksOf(track);
    BigEndianWriter runs, sizes, offsets;
    runs.u32(0).u32(quint32(chunks.runs.size()));
    for (const Chunks::Run &run : chunks.runs)
        runs.u32(run.firstChunk).u32(run.samplesPerChunk).u32(1);
    sizes.u32(0).u32(0).u32(quint32(track.sampleSizes.size()));
    for (quint32 size : track.sampleSizes)
        sizes.u32(size);
    offsets.u32(0).u32(quint32(chunks.offsets.size()));
    for (quint64 offset : chunks.offsets)
        offsets.u32(quint32(offset));
    table.children.push_back(sttsAtom(track));
    table.children.push_back({.type = fourCharCode("stsc"), .content = runs});
    table.children.push_back({.type = fourCharCode("stsz"), .content = sizes});
    table.children.push_back({.type = fourCharCode("stco"), .content = offsets});
    return table;
}

static Box minfAtom(const MediaDescription &track) {
    const Box header = track.kind == MediaKind::Sound
                           ? Box{.type = fourCharCode("smhd"), .content = BigEndianWriter().zeros(8)}
                       : track.kind == MediaKind::Picture
                           ? Box{.type = fourCharCode("vmhd"), .content = BigEndianWriter().u32(1).zeros(8)}
                           : gmhdAtom();
    return {.type = fourCharCode("minf"), .children = {header, dinfAtom(), stblAtom(track)}};
}

static Box trakAtom(const MediaDescription &movie, const MediaDescription &track) {
    Box atom{.type = fourCharCode("trak"),
        .children = {tkhdAtom(track),
            {.type = fourCharCode("mdia"), .children = {mdhdAtom(track), hdlrAtom(track), minfAtom(track)}}}};
    if (!track.chapterReferences.empty())
        atom.children.push_back(chapterReferencesAtom(track));
    // Durations of more than a day take 64 bits.
    setMediaDuration(atom, track.duration);
    if (track.sampleRate)
        setTrackDuration(atom, (track.duration * movie.sampleRate + track.sampleRate - 1) / track.sampleRate);
    return atom;
}

Box movieAtom(const MediaDescription &movie, const std::vector<MediaDescription> &tracks) {
    Box atom{.type = fourCharCode("moov"), .children = {mvhdAtom(movie, tracks.size())}};
    for (const MediaDescription &track : tracks)
        atom.children.push_back(trakAtom(movie, track));
    setMovieDuration(atom, movie.duration);
    return atom;
}

quint8 sampleRateIndexOf(quint32 sampleRate) {
    const auto end = AACSamplingFrequencies + AACSamplingFrequencyCount;
    const auto found = std::find(AACSamplingFrequencies, end, sampleRate);
    return found == end ? 15 : quint8(found - AACSamplingFrequencies);
}
