/*
 * Gathers what a player needs to find the packets of a sound, and writes it as a "moov" box.
 * append() notes the size and duration of packets in the order in which they lie in the file, but
 * doesn't keep their bytes. From these notes, movie() builds the boxes from the inside out, since
 * a box's size stands before its content, and sampleTable() adds the lists of durations, chunks
 * and sizes. Both are const, so packets may still be appended after a movie has been written.
 */
#include "Platform/Audio/AacIndex.h"

#include "Platform/Formats/BigEndian.h"

#include <algorithm>
#include <limits>

namespace {
/// Players read a chunk in one go: about a second.
constexpr qint64 PacketsInChunk = 32;

QByteArray box(const char *type, const std::initializer_list<QByteArray> &contents) {
    // The size counts its own four bytes and the four of the type.
    qsizetype size = 8;
    for (const QByteArray &content : contents)
        size += content.size();
    BigEndianWriter writer;
    // The list of hours is long, and shouldn't be copied more often than it must.
    writer.reserve(size);
    writer.u32(quint32(size)).bytes({type, 4});
    for (const QByteArray &content : contents)
        writer.bytes(content);
    return writer;
}

QByteArray box(const char *type, const QByteArray &content) {
    return box(type, std::initializer_list<QByteArray>{content});
}

/// A part of the decoder's description, its length in the long form that all players know.
QByteArray descriptor(quint8 tag, const QByteArray &content) {
    // Each length byte holds 7 bits, and its top bit says that another follows. Only the last one
    // is filled here, so the content must stay below 128 bytes.
    return BigEndianWriter().u8(tag).u32(0x80808000 | quint32(content.size())).bytes(content);
}

/// Neither turned nor scaled.
void addMatrix(BigEndianWriter &writer) {
    // All are 16.16 fixed point but the last column, which is 2.30: there, 0x40000000 is 1.
    for (const quint32 value : {0x10000u, 0u, 0u, 0u, 0x10000u, 0u, 0u, 0u, 0x40000000u})
        writer.u32(value);
}

/// Sound of more than a day needs longer numbers. They come with version 1 of the boxes that hold them.
class Times {
public:
    explicit Times(quint64 longest)
        : m_areLong(longest > std::numeric_limits<quint32>::max()) {}
    BigEndianWriter head(quint32 flags = 0) const {
        // The version is the top byte, the flags are the 24 bits below it. A box must take its
        // head and its times from the same object, or readers would expect the wrong widths.
        return BigEndianWriter().u32(quint32(m_areLong) << 24 | flags);
    }
    void add(BigEndianWriter &writer, quint64 time) const {
        m_areLong ? writer.u64(time) : writer.u32(quint32(time));
    }

private:
    const bool m_areLong;
};

QByteArray sampleDescription(const AacIndex::Track &track, quint32 bitRate) {
    const QByteArray decoder = BigEndianWriter()
                                   .u8(0x40) // MPEG-4 audio
                                   .u8(0x15) // a stream of sound
                                   .zeros(3)
                                   .u32(std::max(quint32(track.bitRate) * 1000, bitRate))
                                   .u32(bitRate)
                                   .bytes(descriptor(5, track.configuration));
    const QByteArray stream =
        BigEndianWriter().u16(1).u8(0).bytes(descriptor(4, decoder)).bytes(descriptor(6, "\2"));
    const quint32 sampleRate = quint32(track.format.sampleRate);
    // The rate is 16.16 fixed point, so 44100 becomes 0xac440000. One above 65535, such as 96000,
    // doesn't fit and is written as 0; "mdhd" has it in full.
    const QByteArray entry = BigEndianWriter()
                                 .zeros(6)
                                 .u16(1)
                                 .zeros(8)
                                 .u16(quint16(track.format.channels))
                                 .u16(16)
                                 .zeros(4)
                                 .u32(sampleRate > 0xffff ? 0 : sampleRate << 16)
                                 .bytes(box("esds", BigEndianWriter().u32(0).bytes(descriptor(3, stream))));
    return box("stsd", BigEndianWriter().u32(0).u32(1).bytes(box("mp4a", entry)));
}
} // namespace

void AacIndex::append(qsizetype size, int frames) {
    // m_bytes doesn't include this packet yet, so it's where the chunk begins, counted from the
    // start of the sound.
    if (packets() % PacketsInChunk == 0)
        m_chunks.push_back(m_bytes);
    // Stored just as "stsz" wants them, so the whole list goes into the box without conversion.
    const quint32 stored = qToBigEndian(quint32(size));
    m_sizes.append(reinterpret_cast<const char *>(&stored), sizeof stored);
    m_bytes += quint64(size);
    m_frames += quint64(frames);
    // Packets of equal length share a run: 100 of 1024 frames and a last one of 500 make two
    // entries in "stts".
    if (m_runs.empty() || m_runs.back().frames != quint32(frames))
        m_runs.push_back({0, quint32(frames)});
    ++m_runs.back().packets;
}

QByteArray AacIndex::sampleTable(const Track &track, quint64 offset) const {
    const double seconds = double(m_frames) / track.format.sampleRate;
    const quint32 bitRate = m_frames ? quint32(double(m_bytes) * 8 / seconds) : 0;

    BigEndianWriter times;
    times.u32(0).u32(quint32(m_runs.size()));
    for (const Run &run : m_runs)
        times.u32(run.packets).u32(run.frames);

    // An entry holds from its first chunk, counted from 1, up to the next entry's. So 70 packets
    // give 1, 32 and 3, 6: two chunks of 32, then one of 6.
    const qint64 wholeChunks = packets() / PacketsInChunk, rest = packets() % PacketsInChunk;
    BigEndianWriter chunks;
    chunks.u32(0).u32(quint32(wholeChunks > 0) + quint32(rest > 0));
    if (wholeChunks)
        chunks.u32(1).u32(quint32(PacketsInChunk)).u32(1);
    if (rest)
        chunks.u32(quint32(wholeChunks) + 1).u32(quint32(rest)).u32(1);

    // Judged by the end of the sound, which no chunk starts beyond, as all offsets in the table
    // must have the same width.
    const bool isLarge = offset + m_bytes > std::numeric_limits<quint32>::max();
    BigEndianWriter offsets;
    offsets.u32(0).u32(quint32(m_chunks.size()));
    for (const quint64 chunk : m_chunks)
        isLarge ? offsets.u64(offset + chunk) : offsets.u32(quint32(offset + chunk));

    // A decoder must have read the packet before the one it starts with.
    const QByteArray roll = BigEndianWriter().u32(1 << 24).bytes("roll").u32(2).u32(1).u16(0xffff);
    // One run puts all packets into group 1, the single entry of "roll", whose 0xffff is -1: one
    // packet back.
    const QByteArray rolling = BigEndianWriter().u32(0).bytes("roll").u32(1).u32(quint32(packets())).u32(1);
    // The first 0 after the version is a common size; being 0, it says that a list of sizes
    // follows.
    const QByteArray sizes = BigEndianWriter().u32(0).u32(0).u32(quint32(packets()));
    return box("stbl", {sampleDescription(track, bitRate), box("stts", times), box("stsc", chunks),
                           box("stsz", {sizes, m_sizes}), box(isLarge ? "co64" : "stco", offsets),
                           box("sgpd", roll), box("sbgp", rolling)});
}

QByteArray AacIndex::movie(const Track &track, quint64 offset) const {
    // No time below exceeds m_frames, so it decides the width for all of these boxes.
    const Times times(m_frames);
    // The movie counts in frames, too, so that its length is exact.
    const quint32 sampleRate = quint32(track.format.sampleRate);
    // What is heard, without the priming: 10240 frames with 1024 of priming leave 9216. The
    // smaller of the two is taken off, as the unsigned difference would wrap for a very short
    // sound.
    const quint64 length = m_frames - std::min(m_frames, quint64(track.priming));

    BigEndianWriter movie = times.head();
    times.add(movie, 0);
    times.add(movie, 0);
    movie.u32(sampleRate);
    times.add(movie, length);
    movie.u32(0x10000).u16(0x100).zeros(10);
    addMatrix(movie);
    movie.zeros(24).u32(2);

    constexpr quint32 IsShown = 3;
    BigEndianWriter header = times.head(IsShown);
    times.add(header, 0);
    times.add(header, 0);
    header.u32(1).u32(0);
    times.add(header, length);
    header.zeros(8).u16(0).u16(1).u16(0x100).u16(0);
    addMatrix(header);
    header.zeros(8);

    // The one edit starts playback after the priming. Its length counts in the movie's timescale
    // and its start in the track's, which are the same here.
    BigEndianWriter edit = times.head();
    edit.u32(1);
    times.add(edit, length);
    times.add(edit, quint64(track.priming));
    edit.u32(0x10000);

    BigEndianWriter media = times.head();
    times.add(media, 0);
    times.add(media, 0);
    media.u32(sampleRate);
    // Unlike the length above, this includes the priming, to agree with the sum of the durations
    // in "stts".
    times.add(media, m_frames);
    constexpr quint16 NoLanguage = 0x55c4;
    media.u16(NoLanguage).u16(0);

    const QByteArray handler =
        BigEndianWriter().zeros(8).bytes("soun").zeros(12).bytes("SoundHandler").zeros(1);
    // The flag 1 says that the sound is in the same file, so no address follows.
    const QByteArray inThisFile =
        BigEndianWriter().u32(0).u32(1).bytes(box("url ", BigEndianWriter().u32(1)));
    const QByteArray information = box("minf",
        {box("smhd", QByteArray(8, '\0')), box("dinf", box("dref", inThisFile)), sampleTable(track, offset)});
    const QByteArray content = box("mdia", {box("mdhd", media), box("hdlr", handler), information});
    return box("moov",
        {box("mvhd", movie), box("trak", {box("tkhd", header), box("edts", box("elst", edit)), content})});
}
