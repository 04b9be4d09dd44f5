#include "SonveraShared/AudioFiles/Repair/M4AAtoms.h"

#include "Platform/Formats/BigEndian.h"
#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"

#include <algorithm>

// Searches report their progress each time they have gone so far.
static constexpr quint64 reportingInterval = 10000;

static constexpr AtomID memoAtomIDs[] = {fourCharCode("free"), fourCharCode("ftyp"), fourCharCode("moov"),
    fourCharCode("mvhd"), fourCharCode("trak"), fourCharCode("tkhd"), fourCharCode("mdia"),
    fourCharCode("mdhd"), fourCharCode("hdlr"), fourCharCode("minf"), fourCharCode("smhd"),
    fourCharCode("gmhd"), fourCharCode("vmhd"), fourCharCode("nmhd"), fourCharCode("dinf"),
    fourCharCode("dref"), fourCharCode("sdbl"), fourCharCode("stsd"), fourCharCode("mp4a"),
    fourCharCode("esds"), fourCharCode("text"), fourCharCode("tx3g"), fourCharCode("ftab"),
    fourCharCode("stts"), fourCharCode("stsz"), fourCharCode("stsc"), fourCharCode("stco"),
    fourCharCode("tref"), fourCharCode("chap"), fourCharCode("edts"), fourCharCode("elst"),
    fourCharCode("udta"), fourCharCode("meta"), fourCharCode("ilst"), fourCharCode("----"),
    fourCharCode("mean"), fourCharCode("name"), fourCharCode("data"), fourCharCode("\251nam"),
    fourCharCode("\251day"), fourCharCode("\251too"), fourCharCode("covr"), fourCharCode("mdat"),
    // Where other programs keep their descriptions.
    fourCharCode("uuid")};

bool readAtomHeader(RepairStream &stream, quint64 offset, AtomHeader *header) {
    const quint8 *bytes = stream.bytesAt(offset, AtomHeaderSize);
    if (!bytes)
        return false;
    *header = {qFromBigEndian<quint32>(bytes), qFromBigEndian<quint32>(bytes + 4)};
    constexpr quint32 wideHeaderSize = 16;
    if (header->size != 1)
        return true;
    if (const quint8 *wide = stream.bytesAt(offset, wideHeaderSize))
        if (const quint64 size = qFromBigEndian<quint64>(wide + AtomHeaderSize);
            size >= wideHeaderSize && size <= stream.size() - offset) {
            header->size = size;
            header->headerSize = wideHeaderSize;
        }
    return true;
}

bool writeAtomHeader(RepairStream &stream, quint64 offset, AtomID identifier, quint64 size) {
    return stream.write(offset, BigEndianWriter().u32(quint32(size)).u32(identifier).result());
}

bool isAtomValid(const AtomHeader &header) {
    return header.size >= AtomHeaderSize &&
           std::ranges::find(memoAtomIDs, header.identifier) != std::end(memoAtomIDs);
}

bool isValidAtomAt(RepairStream &stream, quint64 start, quint64 end) {
    const auto isValid = [&](quint64 offset, AtomHeader *header) {
        return readAtomHeader(stream, offset, header) && header->size <= end - offset && isAtomValid(*header);
    };
    AtomHeader header;
    if (start >= end || !isValid(start, &header))
        return false;
    const quint64 next = start + header.size;
    return next == end || isValid(next, &header);
}

std::optional<quint64> findAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader *header, const RepairProgress &progress) {
    const auto found = findIdentifier(stream, identifier, start + 4, end, progress);
    if (!found || !readAtomHeader(stream, *found - 4, header))
        return {};
    return *found - 4;
}

std::optional<quint64> findValidAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader *header, const RepairProgress &progress) {
    while (const auto found = findAtomNamed(stream, identifier, start, end, header, progress)) {
        if (isValidAtomAt(stream, *found, end))
            return found;
        start = *found + 1;
    }
    return {};
}

std::optional<quint64> findValidAtomFrom(
    RepairStream &stream, quint64 start, quint64 end, const RepairProgress &progress) {
    const auto isPrintable = [](quint32 letter) { return letter >= 0x20 && letter <= 0x7E; };
    quint64 reported = start;
    while (start + AtomHeaderSize < end) {
        AtomHeader header;
        if (!readAtomHeader(stream, start, &header))
            return {};
        if (header.size >= AtomHeaderSize && header.size <= end - start && isValidAtomAt(stream, start, end))
            return start;
        // The next atom's letters can't begin before the printable ones that end these four.
        quint32 skip = 4;
        while (skip > 1 && isPrintable(header.identifier >> (8 * (4 - skip)) & 0xFF))
            --skip;
        start += skip;
        if (start - reported > reportingInterval) {
            reported = start;
            if (!progress.report(start, end))
                return {};
        }
    }
    return {};
}

std::optional<quint64> findNonZero(
    RepairStream &stream, quint64 minimum, quint64 start, quint64 end, const RepairProgress &progress) {
    for (quint64 offset = start; offset < end; ++offset) {
        const quint8 *byte = stream.bytesAt(offset, 1);
        if (!byte)
            return {};
        if (*byte != 0)
            return offset - start > minimum ? std::optional(offset) : std::nullopt;
        if ((offset - start) % reportingInterval == reportingInterval - 1 && !progress.report(offset, end))
            return {};
    }
    return {};
}
