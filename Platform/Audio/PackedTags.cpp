#include "Platform/Audio/PackedTags.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/Error.h"

#include <QtEndian>

#include <zlib.h>

#include <algorithm>

namespace {
constexpr quint64 TagHeader = 10;

class TagReader {
public:
    TagReader(const DiskFile &file, quint64 size)
        : m_file(file)
        , m_size(size) {}

    bool readAll(Error *error) {
        quint64 place = 0;
        while (const quint64 length = readTag(place))
            place += length;
        const QByteArray start = bytesAt(place, 4);
        const bool isSound = start.size() == 4 && start[0] == '\xff' && (start[1] & 0xe0) == 0xe0;
        if (start == "RIFF" || start == "RIFX" || start == "RF64" || start == "FORM") {
            readChunks(place + 12, start == "RIFF" || start == "RF64");
        } else if (isSound && !(start[1] & 6)) {
            // AAC has them between its packets, too.
            search(place, m_size);
        } else if (!isSound && start != "caff") {
            // Nobody looks further.
            constexpr quint64 Searched = 4 << 20;
            search(place, std::min(place + Searched, m_size));
            search(std::max(place, m_size - std::min(m_size, Searched)), m_size);
        }
        if (!m_problem && (m_left < 0 || m_chunksLeft < 0))
            m_problem = Error::cocoa(CocoaError::FileReadCorruptFile, m_file.path());
        return !m_problem || fail(error, m_problem);
    }

private:
    QByteArray bytesAt(quint64 place, quint64 most) {
        return place < m_size ? m_file.readAt(place, std::min(most, m_size - place), &m_problem)
                              : QByteArray();
    }

    /// Its length; 0 where none begins.
    quint64 readTag(quint64 place) {
        const QByteArray header = bytesAt(place, TagHeader);
        const auto isInSize = [](char byte) { return !(byte & 0x80); };
        if (m_left < 0 || m_problem || header.size() < qsizetype(TagHeader) || !header.startsWith("ID3") ||
            !std::all_of(header.begin() + 6, header.end(), isInSize))
            return 0;
        quint64 length = 0;
        for (const char byte : header.sliced(6))
            length = length << 7 | quint8(byte);
        QByteArray frames = bytesAt(place + TagHeader, length);
        // What only looks like a tag may overlap others, but not without end.
        m_lookedAt += quint64(frames.size());
        constexpr quint64 Most = 16;
        if (m_lookedAt > Most * m_size)
            m_left = -1;
        unpack(frames);
        // The zeros that keep a tag from looking like sound.
        const QByteArrayView guarded("\xff\0", 2);
        if (frames.contains(guarded))
            unpack(frames.replace(guarded, "\xff"));
        constexpr char HasFooter = 0x10;
        return TagHeader + length + (header[5] & HasFooter ? TagHeader : 0);
    }

    void search(quint64 from, quint64 end) {
        constexpr quint64 Block = 4 << 20, Overlap = 2;
        for (; from < end && m_left >= 0 && !m_problem; from += Block) {
            const QByteArray bytes = bytesAt(from, Block + Overlap);
            for (qsizetype place = 0; (place = bytes.indexOf("ID3", place)) >= 0; ++place)
                readTag(from + quint64(place));
        }
    }

    void readChunks(quint64 place, bool isLittleEndian) {
        while (place + 8 <= m_size && !m_problem && m_chunksLeft-- > 0) {
            const QByteArray header = bytesAt(place, 8);
            BigEndianReader reader(header);
            reader.skip(4);
            const quint32 size = reader.u32();
            place += 8;
            if (header.first(std::min<qsizetype>(header.size(), 3)).toUpper() == "ID3")
                readTag(place);
            const quint64 length = isLittleEndian ? qbswap(size) : size;
            place += length + (length & 1);
        }
    }

    /// Looks for packed frames at every place, since libraries differ in where they find one, and a frame may
    /// hold others.
    void unpack(QByteArrayView bytes, int level = 0) {
        constexpr qsizetype FrameHeader = 10;
        const auto isLetter = [](char byte) {
            return (byte >= 'A' && byte <= 'Z') || (byte >= '0' && byte <= '9');
        };
        for (qsizetype place = 0; place + FrameHeader < bytes.size() && m_left >= 0; ++place) {
            const QByteArrayView frame = bytes.sliced(place);
            // In version 3 and 4.
            constexpr char IsPacked = char(0x80) | 0x08;
            if (!(frame[9] & IsPacked) || !std::all_of(frame.begin(), frame.begin() + 4, isLetter))
                continue;
            // Its group and its size may stand before what is packed.
            for (const qsizetype extra : {0, 1, 4, 5})
                if (FrameHeader + extra < frame.size())
                    unpackStream(frame.sliced(FrameHeader + extra), level);
        }
    }

    void unpackStream(QByteArrayView packed, int level) {
        // As the format wants it to begin.
        const bool isPacked = packed.size() > 2 && (packed[0] & 0xf) == Z_DEFLATED &&
                              (quint8(packed[0]) << 8 | quint8(packed[1])) % 31 == 0;
        z_stream stream = {};
        if (!isPacked || m_left < 0 || inflateInit(&stream) != Z_OK)
            return;
        stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(packed.data()));
        stream.avail_in = uInt(packed.size());
        QByteArray bytes, block(1 << 16, Qt::Uninitialized);
        int result = Z_OK;
        while (result == Z_OK && m_left >= 0) {
            stream.next_out = reinterpret_cast<Bytef *>(block.data());
            stream.avail_out = uInt(block.size());
            const uInt unread = stream.avail_in;
            result = inflate(&stream, Z_NO_FLUSH);
            const qsizetype count = block.size() - qsizetype(stream.avail_out);
            bytes += QByteArrayView(block).first(count);
            // A tag can begin at thousands of places that give nothing.
            constexpr qint64 Attempt = 1024;
            m_left -= std::max<qint64>(count, unread - stream.avail_in) + Attempt;
        }
        inflateEnd(&stream);
        constexpr int DeepestLevel = 8;
        if (level == DeepestLevel && !bytes.isEmpty())
            m_left = -1;
        else
            unpack(bytes, level + 1);
    }

    const DiskFile &m_file;
    const quint64 m_size;
    Error m_problem;
    qint64 m_left = 64 << 20;
    quint64 m_lookedAt = 0;
    int m_chunksLeft = 100'000;
};
} // namespace

bool hasModestTags(const DiskFile &file, Error *error) {
    const auto size = file.size(error);
    return size && TagReader(file, *size).readAll(error);
}
