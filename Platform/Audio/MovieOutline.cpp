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
    /// Named as something else, too.
    bool isOther = false;
    quint32 timescale = 0;
    QByteArray edits;
    /// The most that the file claims without listing them one by one.
    quint32 sampleCount = 0;
    quint32 listedCount = 0, chunkCount = 0;
    /// Uncompressed sound, whose samples are frames. Nothing keeps a file from claiming both.
    bool hasFrames = false, hasPackets = false;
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
            readBoxes({0, *size}, 0, Inside::Movie);
        // Then libav looks for a movie in what was left free.
        m_isSecondLook = !m_hasMovie;
        if (m_isSecondLook && size)
            readBoxes({0, *size}, 0, Inside::Movie);
        MovieOutline outline{m_isInPieces, edits()};
        std::vector<MovieEdit> &edits = outline.edits;
        if (m_isInPieces && !edits.empty() && edits.front().start < 0)
            outline.silence = edits.front().duration;
        if (m_isInPieces || (edits.size() == 1 && edits.front().start >= 0))
            edits.clear();
        // libav takes memory for as many as a few bytes claim. Each has at least one, but for small files
        // that were cut off. It cares for edits only where there are none to be cared for here.
        constexpr quint64 AlwaysAllowed = 1 << 20;
        const quint64 claimed = m_claimedPackets + (edits.empty() ? m_repeatedPackets : 0);
        if (!m_problem && (m_isRefused || m_boxesLeft < 0 || claimed > *size + AlwaysAllowed))
            m_problem = Error::cocoa(CocoaError::FileReadCorruptFile, m_file.path());
        if (m_problem) {
            fail(error, m_problem);
            return {};
        }
        return outline;
    }

private:
    enum class Inside { Movie, Other };

    /// Goes wherever libav goes, whatever the boxes are meant to hold.
    void readBoxes(Place inside, int level, Inside parent = Inside::Other) {
        constexpr int DeepestLevel = 10;
        while (level <= DeepestLevel && inside.start + 8 <= inside.end && m_boxesLeft-- > 0 && !m_problem) {
            const QByteArray header = bytesAt(inside, 16);
            BigEndianReader reader(header);
            quint64 size = reader.u32();
            quint32 type = reader.u32();
            if (size == 1)
                size = reader.u64();
            else if (size == 0)
                size = inside.end - inside.start;
            const quint64 headerSize = quint64(reader.position());
            if (!reader.ok() || size < headerSize)
                return;
            // What is longer than its box ends with it.
            size = std::min(size, inside.end - inside.start);
            const Place content{inside.start + headerSize, inside.start + size};
            if (type == fourCharCode("hoov") || (type == fourCharCode("free") && m_isSecondLook)) {
                const quint32 first = valueAt(content, 1);
                if (first == fourCharCode("mvhd") || first == fourCharCode("cmov"))
                    type = fourCharCode("moov");
            }
            if (parent == Inside::Other && (type == fourCharCode("trak") || type == fourCharCode("mdat")))
                return;
            readBox(type, content, level);
            inside.start += size;
        }
    }

    void readBox(quint32 type, Place content, int level) {
        // More edits than that are nobody's work.
        constexpr quint64 LongestList = 1 << 20;
        switch (type) {
        case fourCharCode("moof"):
            m_isInPieces = true;
            // A long recording has many.
            m_boxesLeft += 100;
            return readBoxes(content, level + 1);
        case fourCharCode("moov"):
            if (!m_hasMovie)
                readBoxes(content, level + 1, Inside::Movie);
            m_hasMovie = true;
            return;
        case fourCharCode("cmov"):
            // A packed header, which nobody has written for decades, and which may unpack to anything.
            m_isRefused = true;
            return;
        case fourCharCode("mdia"):
        case fourCharCode("minf"):
        case fourCharCode("stbl"):
        case fourCharCode("edts"):
        case fourCharCode("traf"):
        case fourCharCode("dinf"):
        case fourCharCode("udta"):
        case fourCharCode("ilst"):
        case fourCharCode("mvex"):
        case fourCharCode("tref"):
        case fourCharCode("sinf"):
        case fourCharCode("schi"):
        case fourCharCode("wave"):
            return readBoxes(content, level + 1);
        case fourCharCode("meta"):
            return readBoxes(itemsIn(content), level + 1);
        case fourCharCode("stsd"):
            m_isRefused |= hasTables(content);
            return;
        case fourCharCode("trak"):
            m_track = {};
            readBoxes(content, level + 1);
            m_claimedPackets += claimedPackets();
            // Each edit may repeat them all.
            if (const quint64 edits = BigEndianReader(m_track.edits.mid(4)).u32(); edits > 1)
                m_repeatedPackets += std::max(m_track.sampleCount, m_track.listedCount) * (edits - 1);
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
        case fourCharCode("hdlr"): {
            // A second one tells how the media are stored.
            const QByteArray kind = bytesAt(content, 12).mid(8).toLower();
            m_track.isSound |= kind == "soun";
            m_track.isOther |= kind == "vide" || kind == "subp" || kind == "clcp";
            return;
        }
        case fourCharCode("elst"):
            m_track.edits = bytesAt(content, LongestList);
            return;
        case fourCharCode("stsz"):
        case fourCharCode("stz2"): {
            const bool isListed = type == fourCharCode("stsz") && !valueAt(content, 1);
            quint32 &count = isListed ? m_track.listedCount : m_track.sampleCount;
            count = std::max(count, valueAt(content, 2));
            return;
        }
        case fourCharCode("stts"): {
            const bool hasFrames = valueAt(content, 1) == 1 && valueAt(content, 3) == 1;
            m_track.hasFrames |= hasFrames;
            m_track.hasPackets |= !hasFrames;
            return;
        }
        case fourCharCode("stsc"):
            m_track.runs = content;
            return;
        case fourCharCode("stco"):
        case fourCharCode("co64"):
            m_track.chunkCount = std::max(m_track.chunkCount, valueAt(content, 1));
            return;
        case fourCharCode("trun"):
            // Without any value for each.
            if (!(valueAt(content, 0) & 0xf00))
                m_claimedPackets += valueAt(content, 1);
            return;
        case fourCharCode("senc"):
            // Keys, which may take no room in the file, either.
            m_claimedPackets += valueAt(content, 1);
            return;
        }
    }

    /// What libav takes for the boxes of metadata: all from the first handler on.
    Place itemsIn(Place content) {
        constexpr quint64 Block = 1 << 16;
        for (Place block = content; block.start < block.end && !m_problem; block.start += Block) {
            const QByteArray bytes = bytesAt(block, Block);
            for (qsizetype place = 0; place + 4 <= bytes.size(); place += 4)
                if (QByteArrayView(bytes).sliced(place, 4) == "hdlr")
                    return {block.start + quint64(place) - 4, content.end};
        }
        return {};
    }

    /// Whether the description of a format, in which boxes begin at any place, holds what belongs beside it.
    bool hasTables(Place description) {
        constexpr quint64 Longest = 1 << 20;
        const QByteArray bytes = bytesAt(description, Longest);
        const char *const tables[] = {"stsz", "stz2", "stts", "stsc", "stco", "co64", "trun", "senc", "cmov"};
        return description.end - description.start > Longest ||
               std::ranges::any_of(tables, [&](const char *name) { return bytes.contains(name); });
    }

    /// How many packets libav makes of the track without reading anything for each of them.
    quint64 claimedPackets() {
        const bool hasPackets = m_track.hasPackets || m_track.isOther || !m_track.isSound;
        const quint64 samples = hasPackets || !m_track.hasFrames ? m_track.sampleCount : 0;
        if (!m_track.hasFrames)
            return samples;
        // The fewest of any format.
        constexpr quint32 FramesInPacket = 160;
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
        return std::max(packets, samples);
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
    bool m_isInPieces = false, m_hasMovie = false, m_isSecondLook = false, m_isRefused = false;
    quint32 m_movieTimescale = 0;
    quint64 m_claimedPackets = 0, m_repeatedPackets = 0;
};
} // namespace

std::optional<MovieOutline> readMovieOutline(const DiskFile &file, Error *error) {
    return OutlineReader(file).read(error);
}
