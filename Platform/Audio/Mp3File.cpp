#include "Platform/Audio/Mp3File.h"

#include <QtEndian>

#include <algorithm>
#include <array>

namespace {
constexpr qint64 PacketsInPlace = 16;
constexpr int HeaderSize = 4;
/// What the first frame must have room for behind its side information.
constexpr int TagSize = 156;

/// CRC-16 with the polynomial 0x8005, lowest bits first.
quint16 checksum(const QByteArray &bytes, quint16 start = 0) {
    static const auto table = [] {
        std::array<quint16, 256> table;
        for (unsigned index = 0; index < table.size(); ++index) {
            unsigned value = index;
            for (int bit = 0; bit < 8; ++bit)
                value = value >> 1 ^ (value & 1 ? 0xa001 : 0);
            table[index] = quint16(value);
        }
        return table;
    }();
    for (const char byte : bytes)
        start = quint16(start >> 8 ^ table[(start ^ quint8(byte)) & 0xff]);
    return start;
}

template <typename Number>
QByteArray bigEndian(Number number) {
    number = qToBigEndian(number);
    return QByteArray(reinterpret_cast<const char *>(&number), sizeof number);
}
} // namespace

bool Mp3File::open(const QString &path, qint64 priming, Error *error) {
    m_priming = priming;
    return m_target.open(path, AudioFileWriter::Placement::WhenFinished, error);
}

bool Mp3File::append(const QByteArray &packet, qint64 frames, Error *error) {
    if (m_header.isEmpty()) {
        m_header = packet.first(std::min<qsizetype>(HeaderSize, packet.size()));
        // Room for the first frame, which comes last.
        m_size = quint64(firstFrame().size());
    }
    m_frames += frames;
    // Taken from the middle of a sound, the first packets may need more room than there is.
    const auto header = Mp3Header::read(packet);
    const bool isSpare = !m_packets && header && m_priming >= 3 * header->frames();
    if (m_packets++ % PacketsInPlace == 0)
        m_places.append(m_size);
    return write(m_packer.add(isSpare ? silentMp3Packet(packet) : packet), error);
}

bool Mp3File::write(const QByteArray &bytes, Error *error) {
    if (bytes.isNull())
        return fail(error, Error::cocoa(CocoaError::FileWriteUnknown, m_target.file().path()));
    if (!m_target.file().writeAt(m_size, bytes, error))
        return false;
    m_checksum = checksum(bytes, m_checksum);
    m_size += quint64(bytes.size());
    return true;
}

bool Mp3File::finish(bool hasFailed, Error *error) {
    const bool isWritten = !hasFailed && write(m_packer.finish(), error) &&
                           m_target.file().writeAt(0, firstFrame(), error) && m_target.finish(error);
    m_target.abandon();
    return isWritten;
}

/// A silent frame with the tag that players look for. Empty without a kind of frame to follow.
QByteArray Mp3File::firstFrame() const {
    auto header = Mp3Header::read(m_header);
    if (!header)
        return {};
    const int headSize = HeaderSize + header->sideSize();
    int bitRate = 1;
    while (header->sizeAt(bitRate) < headSize + TagSize)
        ++bitRate;
    QByteArray frame = m_header;
    frame[2] = char(bitRate << 4 | (quint8(frame[2]) & 0x0c));
    frame += QByteArray(header->sideSize(), '\0');

    constexpr quint32 HasAll = 15;
    frame += "Xing" + bigEndian(HasAll) + bigEndian(quint32(m_packets)) + bigEndian(quint32(m_size));
    for (int part = 0; part < 100; ++part) {
        const qsizetype place = m_places.size() * part / 100;
        frame += m_size && !m_places.isEmpty() ? char(m_places[place] * 256 / m_size) : '\0';
    }
    constexpr quint32 Quality = 50;
    frame += bigEndian(Quality);
    // The frames to leave out at both ends, in 12 bits each.
    const qint64 before = m_priming - DecoderDelay;
    const qint64 after = std::max<qint64>(m_packets * header->frames() - m_frames + DecoderDelay, 0);
    const quint32 delays = quint32(std::clamp<qint64>(before, 0, 4095) << 12 | std::min<qint64>(after, 4095));
    constexpr char VariableRate = 4;
    frame += QByteArray("LAME3.100") + VariableRate + QByteArray(11, '\0') + bigEndian(delays).last(3) +
             QByteArray(4, '\0') + bigEndian(quint32(m_size)) + bigEndian(m_checksum);
    frame += bigEndian(checksum(frame));
    return frame.leftJustified(header->sizeAt(bitRate), '\0');
}
