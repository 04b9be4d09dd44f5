/*
 * Reads MP3 frame headers and converts between frames, whose data may begin inside earlier frames,
 * and packets, which hold a header, side information and all their own data. Mp3Unpacker gathers a
 * packet's data from the frames before it. Mp3Packer does the reverse: add() queues packets,
 * placeFirst() looks ahead at their needs, place() chooses a bit rate and lays out the data, and
 * ready() returns finished frames. The packer's positions count data bytes only, without headers
 * and side information.
 */
#include "Platform/Audio/Mp3Stream.h"

#include <algorithm>

namespace {
constexpr int HeaderSize = 4, ChecksumSize = 2, HighestIndex = 14;

quint8 byteAt(const QByteArray &bytes, qsizetype place) {
    return quint8(bytes[place]);
}

// Reads the highest bit first: of the byte 10110000, three bits from bit 1 are 011, thus 3.
int bitsAt(const QByteArray &bytes, int bit, int count) {
    int value = 0;
    for (int end = bit + count; bit < end; ++bit)
        value = value * 2 + (byteAt(bytes, bit / 8) >> (7 - bit % 8) & 1);
    return value;
}

/// How much data belongs to a frame, by its side information.
int dataSize(const Mp3Header &header, const QByteArray &side) {
    constexpr int LengthBits = 12;
    const bool isMono = header.channels == 1;
    // Where the first length stands, behind the back pointer, private bits and, for MPEG-1, the
    // scale factor flags. MPEG-1 stereo gives 9 + 3 + 8 = 20, and with steps of 59 the lengths are
    // at bits 20, 79, 138 and 197.
    const int first = header.isMpeg1 ? 9 + (isMono ? 5 : 3) + 4 * header.channels : 8 + (isMono ? 1 : 2);
    const int step = header.isMpeg1 ? 59 : 63, parts = (header.isMpeg1 ? 2 : 1) * header.channels;
    int bits = 0;
    for (int part = 0; part < parts; ++part)
        bits += bitsAt(side, first + part * step, LengthBits);
    return (bits + 7) / 8;
}

qsizetype headSize(const Mp3Header &header) {
    return HeaderSize + header.sideSize();
}
} // namespace

int Mp3Header::sizeAt(int bitRateIndex) const {
    constexpr int Mpeg1[] = {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320};
    constexpr int Mpeg2[] = {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160};
    // At 1152 frames, 44100 Hz and index 9 (128 kbit/s) this is 144000 * 128 / 44100 = 417,
    // rounded down. The padding byte isn't counted.
    return frames() / 8 * 1000 * (isMpeg1 ? Mpeg1 : Mpeg2)[bitRateIndex] / sampleRate;
}

std::optional<Mp3Header> Mp3Header::read(const QByteArray &frame, qsizetype offset) {
    if (frame.size() < offset + HeaderSize)
        return std::nullopt;
    const quint8 second = byteAt(frame, offset + 1), third = byteAt(frame, offset + 2);
    const int version = second >> 3 & 3, layer = second >> 1 & 3, bitRate = third >> 4, rate = third >> 2 & 3;
    // Takes Layer III only, and neither reserved values nor a free bit rate. The bytes ff fb 90
    // pass as MPEG-1 without a checksum, 128 kbit/s at 44100 Hz.
    if (byteAt(frame, offset) != 0xff || (second & 0xe0) != 0xe0 || version == 1 || layer != 1 ||
        bitRate == 0 || bitRate > HighestIndex || rate == 3)
        return std::nullopt;
    constexpr int Rates[] = {44100, 48000, 32000};
    Mp3Header header;
    header.isMpeg1 = version == 3;
    header.isHalfOfMpeg2 = version == 0;
    header.hasChecksum = !(second & 1);
    header.channels = byteAt(frame, offset + 3) >> 6 == 3 ? 1 : 2;
    header.sampleRate = Rates[rate] / (version == 3 ? 1 : version == 2 ? 2 : 4);
    header.size = header.sizeAt(bitRate) + (third >> 1 & 1);
    return header;
}

QByteArray silentMp3Packet(const QByteArray &like) {
    const auto header = Mp3Header::read(like);
    return header ? like.first(HeaderSize) + QByteArray(header->sideSize(), '\0') : QByteArray();
}

QList<QByteArray> mp3Frames(const QByteArray &stream) {
    QList<QByteArray> frames;
    for (qsizetype offset = 0;;) {
        const auto header = Mp3Header::read(stream, offset);
        // Ends at the first place without a header or at a frame that is cut off; what follows is
        // left out.
        if (!header || offset + header->size > stream.size())
            return frames;
        frames.append(stream.mid(offset, header->size));
        offset += header->size;
    }
}

QByteArray Mp3Unpacker::add(const QByteArray &frame) {
    const auto header = Mp3Header::read(frame);
    if (!header)
        return {};
    const qsizetype sideStart = HeaderSize + (header->hasChecksum ? ChecksumSize : 0);
    const qsizetype dataStart = sideStart + header->sideSize();
    if (frame.size() < dataStart)
        return {};
    QByteArray side = frame.mid(sideStart, header->sideSize());
    const int back = bitsAt(side, 0, header->isMpeg1 ? 9 : 8), size = dataSize(*header, side);
    // Taken before this frame's data is appended, as the pointer counts back from there. With 150
    // bytes held and a pointer of 200 it is -50: the start is missing and the packet stays null,
    // but the frame's data is still kept for later ones.
    const qsizetype first = m_data.size() - back;
    m_data += frame.mid(dataStart, std::max<qsizetype>(header->size - dataStart, 0));
    QByteArray packet;
    if (first >= 0 && first + size <= m_data.size()) {
        // Clears the back pointer, 9 bits in MPEG-1 and 8 otherwise, since the packet's data now
        // follows directly.
        side[0] = '\0';
        if (header->isMpeg1)
            side[1] = char(byteAt(side, 1) & 0x7f);
        packet = frame.first(HeaderSize) + side + m_data.mid(first, size);
        // Without a checksum, and with the lowest bit rate whatever it was.
        packet[1] = char(byteAt(packet, 1) | 1);
        packet[2] = char(1 << 4 | (byteAt(packet, 2) & 0x0d));
    }
    m_data = m_data.right(header->furthestBack());
    return packet;
}

QByteArray Mp3Packer::add(const QByteArray &packet) {
    // So many that the room before a large one can be found in time.
    constexpr size_t Ahead = 12;
    m_waiting.push_back(packet);
    // An empty result means that nothing is ready yet, a null one that packing failed. The first
    // packet is placed when the thirteenth arrives.
    return m_waiting.size() <= Ahead ? QByteArray("") : placeFirst() ? ready(false) : QByteArray();
}

QByteArray Mp3Packer::finish() {
    while (!m_waiting.empty())
        if (!placeFirst())
            return {};
    return ready(true);
}

bool Mp3Packer::placeFirst() {
    // What doesn't fit into the largest frames begins before them.
    int needed = 0;
    // Goes from the last waiting packet to the second, handing each one's shortage to the one
    // before. With a room of 1000 and a reach of 511, a packet of 800 asks for all 511, and one of
    // 700 before it passes on 700 + 511 - 1000 = 211.
    for (size_t index = m_waiting.size(); index-- > 1;) {
        const auto header = Mp3Header::read(m_waiting[index]);
        if (!header)
            return false;
        const int size = int(m_waiting[index].size() - headSize(*header));
        const int room = header->sizeAt(HighestIndex) + 1 - int(headSize(*header));
        // At the highest bit rates many may follow that need a little more than they have.
        needed = size > room * 3 / 4 ? header->furthestBack()
                                     : std::clamp(size + needed - room, 0, header->furthestBack());
    }
    const QByteArray first = std::move(m_waiting.front());
    m_waiting.pop_front();
    return place(first, needed);
}

bool Mp3Packer::place(const QByteArray &packet, int neededBehind) {
    const auto header = Mp3Header::read(packet);
    if (!header)
        return false;
    const qint64 size = packet.size() - headSize(*header);
    // The unused bytes at the end of the frames laid out so far, as far as this frame may point
    // back.
    const qint64 back = std::min<qint64>(m_slotsEnd - (m_dataStart + m_data.size()), header->furthestBack());
    const auto roomAt = [&](int index) { return header->sizeAt(index) - headSize(*header); };
    int index = 1;
    // Takes the lowest bit rate that suffices. With 100 bytes free before, a size of 400 and 50
    // needed behind, the frame itself must have room for 350.
    while (index < HighestIndex && (roomAt(index) < 0 || back + roomAt(index) < size + neededBehind))
        ++index;
    // A frame may be a byte longer.
    const bool isPadded = back + roomAt(index) < size + neededBehind;
    const qint64 room = roomAt(index) + isPadded;
    // Room for later packets is only a wish; the packet's own data must fit.
    if (back + room < size)
        return false;

    QByteArray head = packet.first(headSize(*header));
    head[2] = char(index << 4 | isPadded << 1 | (byteAt(head, 2) & 0x0d));
    if (header->isMpeg1) {
        // The pointer's upper eight bits fill this byte and the lowest one leads the next: 301
        // becomes 150 and 1.
        head[HeaderSize] = char(back >> 1);
        head[HeaderSize + 1] = char((byteAt(head, HeaderSize + 1) & 0x7f) | (back & 1) << 7);
    } else {
        head[HeaderSize] = char(back);
    }
    // Fills the gap that lies too far back to be used, so that the data starts exactly `back`
    // bytes before the old end. This has to precede the change of `m_slotsEnd`.
    m_data += QByteArray(m_slotsEnd - back - m_dataStart - m_data.size(), '\0');
    m_data += packet.mid(headSize(*header));
    m_slotsEnd += room;
    m_slots.push_back({head, m_slotsEnd});
    return true;
}

QByteArray Mp3Packer::ready(bool isEnd) {
    if (isEnd)
        m_data += QByteArray(m_slotsEnd - m_dataStart - m_data.size(), '\0');
    QByteArray bytes("");
    // A frame can leave only when its whole room is filled, as later packets may still put data
    // there. At the end, the zeros above fill what is left.
    while (!m_slots.empty() && m_slots.front().end <= m_dataStart + m_data.size()) {
        const Slot slot = std::move(m_slots.front());
        m_slots.pop_front();
        bytes += slot.head + m_data.first(slot.end - m_dataStart);
        m_data.remove(0, slot.end - m_dataStart);
        m_dataStart = slot.end;
    }
    return bytes;
}
