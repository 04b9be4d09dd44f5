#include "Platform/Audio/MovieOutline.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/FourCharCode.h"

#include <algorithm>
#include <cmath>

namespace {
struct Place {
    quint64 start = 0, end = 0;
};

struct Track {
    bool isSound = false;
    quint32 timescale = 0;
    QByteArray edits;
    /// Of each sample; 0 where the file lists them one by one.
    quint32 sampleSize = 0;
    quint32 sampleCount = 0, chunkCount = 0;
    /// Uncompressed sound, whose samples are frames.
    bool hasFrames = false;
    /// How many samples there are in the chunks.
    Place runs;
};

class OutlineReader {
public:
    explicit OutlineReader(const DiskFile &file)
        : m_file(file) {}

    std::optional<MovieOutline> read(Error *error) {
        const auto size = m_file.size(&m_problem);
        if (size)
            readBoxes({0, *size}, 0);
        // libav takes memory for as many as a few bytes claim. Each has at least one, but for small files
        // that were cut off.
        constexpr quint64 AlwaysAllowed = 1 << 20;
        const bool isEndless = m_boxesLeft < 0 && !m_isInPieces;
        if (!m_problem && (isEndless || m_claimedPackets > *size + AlwaysAllowed))
            m_problem = Error::cocoa(CocoaError::FileReadCorruptFile, m_file.path());
        if (m_problem) {
            fail(error, m_problem);
            return {};
        }
        MovieOutline outline{m_isInPieces, edits()};
        std::vector<MovieEdit> &edits = outline.edits;
        if (m_isInPieces && !edits.empty() && edits.front().start < 0)
            outline.silence = edits.front().duration;
        if (m_isInPieces || (edits.size() == 1 && edits.front().start >= 0))
            edits.clear();
        return outline;
    }

private:
    void readBoxes(Place inside, int level) {
        constexpr int DeepestLevel = 5;
        while (level <= DeepestLevel && inside.start + 8 <= inside.end && m_boxesLeft-- > 0 && !m_problem) {
            const QByteArray header = bytesAt(inside, 16);
            BigEndianReader reader(header);
            quint64 size = reader.u32();
            const quint32 type = reader.u32();
            if (size == 1)
                size = reader.u64();
            else if (size == 0)
                size = inside.end - inside.start;
            const quint64 headerSize = quint64(reader.position());
            if (!reader.ok() || size < headerSize || size > inside.end - inside.start)
                return;
            readBox(type, {inside.start + headerSize, inside.start + size}, level);
            inside.start += size;
        }
    }

    void readBox(quint32 type, Place content, int level) {
        // More edits than that are nobody's work.
        constexpr quint64 LongestList = 1 << 20;
        switch (type) {
        case fourCharCode("moof"):
            m_isInPieces = true;
            return readBoxes(content, level + 1);
        case fourCharCode("moov"):
        case fourCharCode("mdia"):
        case fourCharCode("minf"):
        case fourCharCode("stbl"):
        case fourCharCode("edts"):
        case fourCharCode("traf"):
            return readBoxes(content, level + 1);
        case fourCharCode("trak"):
            m_track = {};
            readBoxes(content, level + 1);
            m_claimedPackets += claimedPackets();
            // The first sound is the one that's heard.
            if (m_track.isSound && !m_sound.isSound)
                m_sound = m_track;
            return;
        case fourCharCode("mvhd"):
            m_movieTimescale = timescaleIn(content);
            return;
        case fourCharCode("mdhd"):
            m_track.timescale = timescaleIn(content);
            return;
        case fourCharCode("hdlr"):
            // A second one tells how the media are stored.
            m_track.isSound |= bytesAt(content, 12).mid(8).toLower() == "soun";
            return;
        case fourCharCode("elst"):
            m_track.edits = bytesAt(content, LongestList);
            return;
        case fourCharCode("stsz"):
            m_track.sampleSize = valueAt(content, 1);
            m_track.sampleCount = valueAt(content, 2);
            return;
        case fourCharCode("stts"):
            m_track.hasFrames = valueAt(content, 1) == 1 && valueAt(content, 3) == 1;
            return;
        case fourCharCode("stsc"):
            m_track.runs = content;
            return;
        case fourCharCode("stco"):
        case fourCharCode("co64"):
            m_track.chunkCount = valueAt(content, 1);
            return;
        case fourCharCode("trun"):
            // Without any value for each.
            if (!(valueAt(content, 0) & 0xf00))
                m_claimedPackets += valueAt(content, 1);
            return;
        }
    }

    /// How many packets libav makes of the track without reading anything for each of them.
    quint64 claimedPackets() {
        if (!m_track.sampleSize)
            return 0;
        if (!m_track.hasFrames)
            return m_track.sampleCount;
        constexpr quint32 FramesInPacket = 1024;
        const QByteArray runs = bytesAt(m_track.runs, UINT32_MAX);
        BigEndianReader reader(runs);
        reader.skip(8);
        quint64 packets = 0, first = reader.u32();
        while (reader.ok()) {
            const quint64 packetsInChunk = reader.u32() / FramesInPacket + 1;
            reader.skip(4);
            const quint64 next = reader.left() >= 12 ? reader.u32() : quint64(m_track.chunkCount) + 1;
            packets += next > first ? (next - first) * packetsInChunk : 0;
            first = next;
            if (reader.left() < 8)
                break;
        }
        return packets;
    }

    QByteArray bytesAt(Place place, quint64 most) {
        return m_file.readAt(place.start, std::min(place.end - place.start, most), &m_problem);
    }

    /// One of the first four, or 0 where there are fewer.
    quint32 valueAt(Place place, int index) {
        const QByteArray bytes = bytesAt(place, 16);
        BigEndianReader reader(bytes);
        reader.skip(index * 4);
        return reader.u32();
    }

    /// Of a movie's or a track's header, where it follows two dates.
    quint32 timescaleIn(Place header) {
        const QByteArray bytes = bytesAt(header, 24);
        BigEndianReader reader(bytes);
        reader.skip(reader.u8() == 1 ? 19 : 11);
        return reader.u32();
    }

    std::vector<MovieEdit> edits() const {
        std::vector<MovieEdit> edits;
        BigEndianReader reader(m_sound.edits);
        const bool isWide = reader.u8() == 1;
        reader.skip(3);
        // The ends are rounded, not the lengths, so that a long list doesn't drift.
        double end = 0;
        qint64 last = 0;
        for (quint32 count = reader.u32(); count > 0 && m_movieTimescale; --count) {
            end += double(isWide ? reader.u64() : reader.u32()) * m_sound.timescale / m_movieTimescale;
            const qint64 start = isWide ? qint64(reader.u64()) : qint32(reader.u32());
            reader.skip(4);
            constexpr qint64 Longest = qint64(1) << 50;
            if (!reader.ok() || end > double(Longest))
                break;
            const qint64 next = std::llround(end);
            edits.push_back({next - last, std::clamp<qint64>(start, -1, Longest)});
            last = next;
        }
        return edits;
    }

    const DiskFile &m_file;
    Error m_problem;
    Track m_track, m_sound;
    /// Walking through a damaged file must end.
    int m_boxesLeft = 100'000;
    bool m_isInPieces = false;
    quint32 m_movieTimescale = 0;
    quint64 m_claimedPackets = 0;
};
} // namespace

std::optional<MovieOutline> readMovieOutline(const DiskFile &file, Error *error) {
    return OutlineReader(file).read(error);
}
