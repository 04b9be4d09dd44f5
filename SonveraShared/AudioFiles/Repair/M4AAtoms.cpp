#include "SonveraShared/AudioFiles/Repair/M4AAtoms.h"

#include "MPEG4/BigEndian.h"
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

bool readAtomHeaderFrom(RepairStream &stream, quint64 offset, AtomHeader_s *header) {
    const quint8 *bytes = stream.bytesAt(offset, AtomHeaderSize);
    if (!bytes)
        return false;
    *header = {qFromBigEndian<quint32>(bytes), qFromBigEndian<quint32>(bytes + 4)};
    return true;
}

bool writeAtomIDAndSize(RepairStream &stream, quint64 offset, AtomID identifier, quint64 size) {
    return stream.write(offset, BigEndianWriter().u32(quint32(size)).u32(identifier).result());
}

bool isAtomValid(const AtomHeader_s &header) {
    return header.size >= AtomHeaderSize &&
           std::ranges::find(memoAtomIDs, header.identifier) != std::end(memoAtomIDs);
}

bool KT_isAtomContainerTreeValid(RepairStream &stream, quint64 start, quint64 end) {
    const auto isValid = [&](quint64 offset, AtomHeader_s *header) {
        return readAtomHeaderFrom(stream, offset, header) && header->size <= end - offset &&
               isAtomValid(*header);
    };
    AtomHeader_s header;
    if (start >= end || !isValid(start, &header))
        return false;
    const quint64 next = start + header.size;
    return next == end || isValid(next, &header);
}

std::optional<quint64> findAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader_s *header, Progress_s *parent) {
    const auto found = findIdentifier(stream, identifier, start + 4, end, parent);
    if (!found || !readAtomHeaderFrom(stream, *found - 4, header))
        return {};
    return *found - 4;
}

std::optional<quint64> findValidAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader_s *header, Progress_s *parent) {
    Progress_s progress;
    ProgressBecomeCurrentWithPendingUnitCount(ProgressInit(&progress, end, parent), end);
    progress.ignoresChildren = true;
    while (const auto found = findAtomNamed(stream, identifier, start, end, header, &progress)) {
        if (KT_isAtomContainerTreeValid(stream, *found, end))
            return found;
        start = *found + 1;
    }
    return {};
}

std::optional<quint64> findValidAtomFrom(
    RepairStream &stream, quint64 start, quint64 end, Progress_s *parent) {
    const auto isPrintable = [](quint32 letter) { return letter >= 0x20 && letter <= 0x7E; };
    Progress_s progress;
    ProgressInit(&progress, end, parent);
    quint64 reported = start;
    while (start + AtomHeaderSize < end) {
        AtomHeader_s header;
        if (!readAtomHeaderFrom(stream, start, &header))
            return {};
        if (header.size >= AtomHeaderSize && header.size <= end - start &&
            KT_isAtomContainerTreeValid(stream, start, end))
            return start;
        // The next atom's letters can't begin before the printable ones that end these four.
        quint32 skip = 4;
        while (skip > 1 && isPrintable(header.identifier >> (8 * (4 - skip)) & 0xFF))
            --skip;
        start += skip;
        if (start - reported > reportingInterval) {
            reported = start;
            if (!ProgressSetCompletedUnitCount(&progress, start))
                return {};
        }
    }
    return {};
}

std::optional<quint64> findNonZero(
    RepairStream &stream, quint64 minimum, quint64 start, quint64 end, Progress_s *parent) {
    Progress_s progress;
    ProgressInit(&progress, end, parent);
    for (quint64 offset = start; offset < end; ++offset) {
        const quint8 *byte = stream.bytesAt(offset, 1);
        if (!byte)
            return {};
        if (*byte != 0)
            return offset - start > minimum ? std::optional(offset) : std::nullopt;
        if ((offset - start) % reportingInterval == reportingInterval - 1 &&
            !ProgressSetCompletedUnitCount(&progress, offset))
            return {};
    }
    return {};
}

bool copyFromOffsetToOffset(RepairStream &stream, quint64 from, quint64 to, quint64 count) {
    QByteArray block(qsizetype(std::min<quint64>(count, 1 << 20)), Qt::Uninitialized);
    for (quint64 done = 0; done < count;) {
        const quint64 size = std::min<quint64>(quint64(block.size()), count - done);
        const quint64 position = to > from ? count - done - size : done;
        if (stream.read(from + position, block.data(), size) != qint64(size) ||
            !stream.write(to + position, QByteArrayView(block).first(qsizetype(size))))
            return false;
        done += size;
    }
    return true;
}
