#include "SonveraShared/AudioFiles/Repair/BitReader.h"

#include <algorithm>
#include <cstring>

static constexpr quint32 refillSize = 16384;
static constexpr quint32 padding = 8;

bool BRFillBits(BitReader_s *reader, quint32 count) {
    const quint32 firstByte = std::min(reader->bitPosition, reader->bitCount) / 8;
    const quint32 keptBytes = reader->bitCount / 8 - firstByte;
    const quint64 readOffset = reader->bufferOffset + reader->bitCount / 8;
    if (readOffset < reader->stream->size()) {
        const quint32 wanted = quint32(
            std::min<quint64>(std::max(refillSize, count / 8 + 1), reader->stream->size() - readOffset));
        if (firstByte > 0)
            std::memmove(reader->buffer.data(), reader->buffer.data() + firstByte, keptBytes);
        if (reader->buffer.size() < size_t(keptBytes) + wanted + padding)
            reader->buffer.resize(size_t(keptBytes) + wanted + padding);
        const qint64 got = reader->stream->read(readOffset, reader->buffer.data() + keptBytes, wanted);
        const quint32 valid = keptBytes + quint32(std::max(got, qint64(0)));
        std::memset(reader->buffer.data() + valid, 0, padding);
        reader->bufferOffset += firstByte;
        reader->bitPosition -= firstByte * 8;
        reader->bitCount = valid * 8;
        if (got < 0)
            return false;
    }
    return reader->bitPosition <= reader->bitCount && reader->bitCount - reader->bitPosition >= count;
}

bool BRSkipBits(BitReader_s *reader, qint64 count) {
    const qint64 position = qint64(reader->bitPosition) + count;
    if (position >= 0 && position <= reader->bitCount) {
        reader->bitPosition = quint32(position);
        return true;
    }
    const qint64 target = qint64(reader->bufferOffset) * 8 + position;
    if (target < 0 || quint64(target) > reader->stream->size() * 8)
        return false;
    reader->bufferOffset = quint64(target) / 8;
    reader->bitPosition = quint32(target % 8);
    reader->bitCount = 0;
    return true;
}
