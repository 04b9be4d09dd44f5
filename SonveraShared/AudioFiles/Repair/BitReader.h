#pragma once

#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <QtEndian>

/// Reads a file bit by bit, most significant bit first, through a buffer of its own.
struct BitReader_s {
    explicit BitReader_s(RepairStream *stream, quint64 offset = 0)
        : stream(stream)
        , bufferOffset(offset) {}

    RepairStream *stream;
    /// Holds `bitCount` valid bits, and padding behind them, so that a peek may load eight bytes anywhere.
    std::vector<quint8> buffer;
    quint32 bitPosition = 0;
    quint32 bitCount = 0;
    /// Where in the file the buffer's first byte lies.
    quint64 bufferOffset;
};

/// Appends to the buffer until `count` unread bits are there; the part of BREnsureBits that reads.
bool BRFillBits(BitReader_s *reader, quint32 count);

/// Makes at least `count` unread bits available; false when the file can't supply them.
inline bool BREnsureBits(BitReader_s *reader, quint32 count) {
    return (reader->bitPosition <= reader->bitCount && reader->bitCount - reader->bitPosition >= count) ||
           BRFillBits(reader, count);
}

/// The next `count` bits (1 to 32), with zeros in place of those that the file doesn't have.
inline quint32 BRPeekPaddedBits(BitReader_s *reader, quint32 count) {
    if (!BREnsureBits(reader, count) && reader->bitPosition >= reader->bitCount)
        return 0;
    const quint64 word = qFromBigEndian<quint64>(reader->buffer.data() + reader->bitPosition / 8);
    return quint32(word << (reader->bitPosition % 8) >> (64 - count));
}

/// The next `count` bits (at most 32) without consuming them; all bits set when they aren't there.
inline quint32 BRPeekBits(BitReader_s *reader, quint32 count) {
    if (count == 0)
        return 0;
    return BREnsureBits(reader, count) ? BRPeekPaddedBits(reader, count) : ~0u;
}

/// Moves by `count` bits, forwards or backwards, also beyond the buffer. False, without a move, where the
/// file ends before.
bool BRSkipBits(BitReader_s *reader, qint64 count);

/// The same, consuming them when they are there.
inline quint32 BRReadBits(BitReader_s *reader, quint32 count) {
    const quint32 bits = BRPeekBits(reader, count);
    if (bits != ~0u || BREnsureBits(reader, count))
        reader->bitPosition += count;
    return bits;
}
inline quint32 BRRead1Bit(BitReader_s *reader) {
    return BRReadBits(reader, 1);
}

/// Moves to the next byte boundary; stays when already on one.
inline bool BRSkipBitsToNextByte(BitReader_s *reader) {
    return BRSkipBits(reader, -qint64(reader->bitPosition) & 7);
}

/// The position in the file, in bits.
inline quint64 BRReaderPosition(const BitReader_s *reader) {
    return reader->bufferOffset * 8 + reader->bitPosition;
}
inline bool BRSetReaderPosition(BitReader_s *reader, quint64 position) {
    return BRSkipBits(reader, qint64(position - BRReaderPosition(reader)));
}
