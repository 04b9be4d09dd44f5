#include "Platform/Audio/MovieEdits.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/FourCharCode.h"

#include <algorithm>
#include <cmath>

namespace {
struct Place {
    quint64 start = 0, end = 0;
};

class OutlineReader {
public:
    explicit OutlineReader(const DiskFile &file)
        : m_file(file) {}

    std::optional<MovieOutline> read(Error *error) {
        const auto size = m_file.size(&m_problem);
        if (size)
            readBoxes({0, *size}, 0);
        if (m_problem) {
            fail(error, m_problem);
            return {};
        }
        MovieOutline outline{m_isInPieces, m_isInPieces ? std::vector<MovieEdit>() : edits()};
        if (outline.edits.size() == 1 && outline.edits.front().start >= 0)
            outline.edits.clear();
        return outline;
    }

private:
    void readBoxes(Place inside, int level) {
        while (inside.start + 8 <= inside.end && m_boxesLeft-- > 0 && !m_isInPieces && !m_problem) {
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
            break;
        case fourCharCode("trak"):
            // The first sound counts.
            if (m_isSound)
                break;
            m_list.clear();
            [[fallthrough]];
        case fourCharCode("moov"):
        case fourCharCode("mdia"):
        case fourCharCode("edts"):
            if (level < 3)
                readBoxes(content, level + 1);
            break;
        case fourCharCode("mvhd"):
            m_movieTimescale = timescaleIn(bytesAt(content, 24));
            break;
        case fourCharCode("mdhd"):
            m_timescale = timescaleIn(bytesAt(content, 24));
            break;
        case fourCharCode("hdlr"):
            m_isSound = bytesAt(content, 12).mid(8).toLower() == "soun";
            break;
        case fourCharCode("elst"):
            m_list = bytesAt(content, LongestList);
            break;
        }
    }

    QByteArray bytesAt(Place place, quint64 most) {
        return m_file.readAt(place.start, std::min(place.end - place.start, most), &m_problem);
    }

    /// Of a movie's or a track's header, where it follows two dates.
    static quint32 timescaleIn(const QByteArray &header) {
        BigEndianReader reader(header);
        reader.skip(reader.u8() == 1 ? 19 : 11);
        return reader.u32();
    }

    std::vector<MovieEdit> edits() const {
        std::vector<MovieEdit> edits;
        BigEndianReader reader(m_list);
        const bool isWide = reader.u8() == 1;
        reader.skip(3);
        // The ends are rounded, not the lengths, so that a long list doesn't drift.
        double end = 0;
        qint64 last = 0;
        for (quint32 count = reader.u32(); count > 0 && m_isSound && m_movieTimescale; --count) {
            end += double(isWide ? reader.u64() : reader.u32()) * m_timescale / m_movieTimescale;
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
    QByteArray m_list;
    /// Walking through a damaged file must end.
    int m_boxesLeft = 100'000;
    bool m_isInPieces = false, m_isSound = false;
    quint32 m_movieTimescale = 0, m_timescale = 0;
};
} // namespace

std::optional<MovieOutline> readMovieOutline(const DiskFile &file, Error *error) {
    return OutlineReader(file).read(error);
}
