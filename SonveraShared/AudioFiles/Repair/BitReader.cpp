#include "SonveraShared/AudioFiles/Repair/BitReader.h"

#include <algorithm>
#include <cstring>

static constexpr quint32 refillSize = 16384;
static constexpr quint32 padding = 8;

bool BitReader::fill(quint32 count) {
    const quint32 firstByte = std::min(m_position, m_bitCount) / 8;
    const quint32 keptBytes = m_bitCount / 8 - firstByte;
    const quint64 readOffset = m_bufferOffset + m_bitCount / 8;
    if (readOffset < m_stream->size()) {
        const quint32 wanted =
            quint32(std::min<quint64>(std::max(refillSize, count / 8 + 1), m_stream->size() - readOffset));
        if (firstByte > 0)
            std::memmove(m_buffer.data(), m_buffer.data() + firstByte, keptBytes);
        if (m_buffer.size() < size_t(keptBytes) + wanted + padding)
            m_buffer.resize(size_t(keptBytes) + wanted + padding);
        const qint64 got = m_stream->read(readOffset, m_buffer.data() + keptBytes, wanted);
        const quint32 valid = keptBytes + quint32(std::max(got, qint64(0)));
        std::memset(m_buffer.data() + valid, 0, padding);
        m_bufferOffset += firstByte;
        m_position -= firstByte * 8;
        m_bitCount = valid * 8;
        if (got < 0)
            return false;
    }
    return m_position <= m_bitCount && m_bitCount - m_position >= count;
}

bool BitReader::skip(qint64 count) {
    const qint64 position = qint64(m_position) + count;
    if (position >= 0 && position <= m_bitCount) {
        m_position = quint32(position);
        return true;
    }
    const qint64 target = qint64(m_bufferOffset) * 8 + position;
    if (target < 0 || quint64(target) > m_stream->size() * 8)
        return false;
    m_bufferOffset = quint64(target) / 8;
    m_position = quint32(target % 8);
    m_bitCount = 0;
    return true;
}
