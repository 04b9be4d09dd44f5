#include "MPEG4/BoxHeader.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"

std::optional<BoxHeader> parseBoxHeader(QByteArrayView bytes, quint64 offset, quint64 end) {
    if (offset >= end)
        return {};
    BigEndianReader reader(bytes);
    BoxHeader header;
    header.offset = offset;
    header.size = reader.u32();
    header.type = reader.u32();
    if (header.size == 1) {
        header.size = reader.u64();
        header.headerSize = 16;
    } else if (header.size == 0) {
        header.size = end - offset;
        header.isOpenEnded = true;
    }
    if (!reader.ok() || header.size < header.headerSize || header.size > end - offset)
        return {};
    return header;
}

std::optional<std::vector<BoxHeader>> readBoxHeaders(
    const DiskFile &file, Error *error, quint64 offset, quint64 end) {
    const auto size = file.size(error);
    if (!size)
        return {};
    std::vector<BoxHeader> headers;
    end = std::min(end, *size);
    while (headers.size() < mostBoxes && offset < end) {
        char bytes[16];
        const size_t length = std::min<quint64>(sizeof(bytes), end - offset);
        if (!file.readAt(offset, bytes, length, error))
            return {};
        const auto header =
            parseBoxHeader(QByteArrayView(bytes, static_cast<qsizetype>(length)), offset, end);
        // Zeros are the space that a crash left, not a box.
        if (!header || (header->type == 0 && header->isOpenEnded))
            break;
        headers.push_back(*header);
        offset = header->end();
    }
    return headers;
}
