#pragma once

#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <QtEndian>

/// Reads a file bit by bit, most significant bit first, through a buffer of its own.
class BitReader {
public:
    explicit BitReader(RepairStream &stream, quint64 offset = 0)
        : m_stream(&stream)
        , m_bufferOffset(offset) {}

    /// Makes at least `count` unread bits available; false when the file can't supply them.
    bool ensure(quint32 count) {
        return (m_position <= m_bitCount && m_bitCount - m_position >= count) || fill(count);
    }
    /// The next `count` bits (1 to 32), with zeros in place of those that the file doesn't have.
    quint32 peekPadded(quint32 count) {
        if (!ensure(count) && m_position >= m_bitCount)
            return 0;
        const quint64 word = qFromBigEndian<quint64>(m_buffer.data() + m_position / 8);
        return quint32(word << (m_position % 8) >> (64 - count));
    }
    /// The next `count` bits (at most 32) without consuming them; all bits set when they aren't there.
    quint32 peek(quint32 count) {
        if (count == 0)
            return 0;
        return ensure(count) ? peekPadded(count) : ~0u;
    }
    /// The same, consuming them when they are there.
    quint32 read(quint32 count) {
        const quint32 bits = peek(count);
        if (ensure(count))
            consume(count);
        return bits;
    }
    /// Moves on by bits that are known to be there.
    void consume(quint32 count) { m_position += count; }
    /// Moves by `count` bits, forwards or backwards, also beyond the buffer. False, without a move, where the
    /// file ends before.
    bool skip(qint64 count);
    bool isAtByte() const { return m_position % 8 == 0; }
    /// Moves to the next byte boundary; stays when already on one.
    bool skipToNextByte() { return skip(-qint64(m_position) & 7); }

    /// The position in the file, in bits.
    quint64 position() const { return m_bufferOffset * 8 + m_position; }
    bool setPosition(quint64 position) { return skip(qint64(position - this->position())); }

private:
    bool fill(quint32 count);

    RepairStream *m_stream;
    /// Holds `m_bitCount` valid bits, and padding behind them, so that a peek may load eight bytes anywhere.
    std::vector<quint8> m_buffer;
    quint32 m_position = 0;
    quint32 m_bitCount = 0;
    /// Where in the file the buffer's first byte lies.
    quint64 m_bufferOffset;
};
