#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"

#include <QtEndian>

#include <algorithm>
#include <cstring>

std::optional<quint64> findIdentifier(
    RepairStream &stream, quint32 identifier, quint64 start, quint64 end, const RepairProgress &progress) {
    constexpr quint64 blockSize = 8192;
    quint8 wanted[4];
    qToBigEndian(identifier, wanted);
    while (start + 4 <= end) {
        const quint32 size = quint32(std::min(blockSize, end - start));
        const quint8 *block = stream.bytesAt(start, size);
        if (!block)
            return {};
        const quint8 *found = std::search(block, block + size, wanted, wanted + 4);
        if (found != block + size)
            return start + quint64(found - block);
        start += size - 3;
        if (!progress.report(start, end))
            return {};
    }
    return {};
}
