#include "Platform/Audio/AacFile.h"

#include "Platform/Files/FileWrites.h"
#include "Platform/Formats/BigEndian.h"

#include <limits>

namespace {
constexpr quint32 UsualMinorVersion = 0x200;
constexpr quint64 MinorVersionOffset = 12;
/// Of the box with the sound. The empty one before it gives way to a size of 64 bits.
constexpr quint64 MediaOffset = 36, HeaderSize = 8;
} // namespace

bool AacFile::open(
    const QString &path, const AacIndex::Track &track, AudioFileWriter::Placement placement, Error *error) {
    if (!m_target.open(path, placement, error))
        return false;
    m_track = track;
    // The sound of an interrupted recording doesn't tell its rate, so it stands in the header until the end.
    // With more than two channels, so does how they are arranged.
    const quint32 arrangement = track.format.channels > 2 ? quint8(track.configuration[1]) >> 3 & 15 : 0;
    const quint32 minorVersion =
        isGrowing() ? arrangement << 24 | quint32(track.format.sampleRate) : UsualMinorVersion;
    // Without a size, the sound goes up to the file's end.
    const QByteArray header = BigEndianWriter()
                                  .u32(28)
                                  .bytes("ftypM4A ")
                                  .u32(minorVersion)
                                  .bytes("M4A isomiso2")
                                  .u32(HeaderSize)
                                  .bytes("free")
                                  .u32(0)
                                  .bytes("mdat");
    m_end = quint64(header.size());
    if (m_target.file().writeAt(0, header, error))
        return true;
    m_target.discard();
    return false;
}

bool AacFile::append(const QList<AacEncoder::Packet> &packets, Error *error) {
    for (const AacEncoder::Packet &packet : packets) {
        // When the disk is full, there is still room for the list of packets that a recording ends with.
        constexpr quint64 Step = 1 << 20, BytesInListPerPacket = 8;
        const quint64 needed = m_end + quint64(packet.data.size()) +
                               quint64(m_index.packets() + 1) * BytesInListPerPacket + 4096;
        if (isGrowing() && needed > m_reserved) {
            m_reserved = m_target.file().reserve(needed + Step) ? needed + Step : needed;
            for (Error problem; !m_target.file().reserve(m_reserved, &problem);)
                if (!RoomMaker::hasMadeRoom())
                    return fail(error, problem);
        }
        constexpr qsizetype Block = 1 << 16;
        m_waiting += packet.data;
        if ((isGrowing() || m_waiting.size() >= Block) && !writeWaiting(error))
            return false;
        m_index.append(packet.data.size(), packet.frames);
    }
    return true;
}

bool AacFile::writeWaiting(Error *error) {
    const QByteArray bytes = std::exchange(m_waiting, {});
    if (!m_target.file().writeAt(m_end, bytes, error))
        return false;
    m_end += quint64(bytes.size());
    return true;
}

bool AacFile::finish(bool hasFailed, Error *error) {
    const bool isClosed = (hasFailed && !isGrowing()) || (writeWaiting(error) && writeIndex(error));
    const bool isFinished = !hasFailed && isClosed && m_target.finish(error);
    m_target.abandon();
    return isFinished;
}

bool AacFile::writeIndex(Error *error) {
    DiskFile &file = m_target.file();
    const quint64 size = m_end - MediaOffset;
    const bool isSized =
        size <= std::numeric_limits<quint32>::max()
            ? file.writeAt(MediaOffset, BigEndianWriter().u32(quint32(size)).result(), error)
            : file.writeAt(MediaOffset - HeaderSize,
                  BigEndianWriter().u32(1).bytes("mdat").u64(size + HeaderSize).result(), error);
    const QByteArray movie = m_index.movie(m_track, MediaOffset + HeaderSize);
    return isSized && file.writeAt(m_end, movie, error) &&
           (!isGrowing() ||
               file.writeAt(MinorVersionOffset, BigEndianWriter().u32(UsualMinorVersion).result(), error)) &&
           file.truncate(m_end + quint64(movie.size()), error);
}
