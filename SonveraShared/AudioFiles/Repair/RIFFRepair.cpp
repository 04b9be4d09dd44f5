#include "SonveraShared/AudioFiles/Repair/RIFFRepair.h"

#include "Platform/Kernel/FourCharCode.h"
#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"
#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <QtEndian>

#include <algorithm>
#include <array>

// The chunks that a memo is made of.
static constexpr quint32 validSubchunkIDs[] = {fourCharCode("fmt "), fourCharCode("data"),
    fourCharCode("FLLR"), fourCharCode("JUNK"), fourCharCode("cue "), fourCharCode("LIST"),
    fourCharCode("labl"), fourCharCode("SVif"), fourCharCode("SVbl"), fourCharCode("SVtr")};

namespace {

constexpr quint64 notFound = ~quint64(0);
constexpr quint64 headerSize = 8;
constexpr quint64 firstChunk = 12;

struct SubChunkHeader_s {
    quint32 identifier = 0;
    /// Without the header.
    quint32 size = 0;

    bool isFiller() const { return identifier == fourCharCode("FLLR") || identifier == fourCharCode("JUNK"); }
};

class RIFFFile_s {
public:
    bool open(const QString &path, Error *error) { return m_stream.open(path, error); }
    bool isModified() const { return m_isModified; }

    // The steps of the repair.
    bool RIFFRepairFindAndRepairChunks();
    bool RIFFRepairFindAndRepairSubChunks(Progress_s *parent);
    bool RIFFRepairRepairSubChunk_fmt(Progress_s *parent);

private:
    bool readSubChunkHeaderFrom(quint64 offset, SubChunkHeader_s *header);
    bool writeSubChunkIDAndSize(quint64 offset, quint32 identifier, quint64 size);
    static bool isListed(quint32 identifier) {
        return std::ranges::find(validSubchunkIDs, identifier) != std::end(validSubchunkIDs);
    }
    /// Where the chunk's content ends, and where the next chunk begins.
    static quint64 endOf(quint64 offset, const SubChunkHeader_s &header) {
        return offset + headerSize + header.size;
    }
    quint64 nextAfter(quint64 offset, const SubChunkHeader_s &header);
    bool KT_isSubChunkContainerTreeValid(quint64 offset);
    bool isKnownOrForeign(quint64 offset);
    quint64 findUsableData(quint64 offset, Progress_s *progress);

    RepairStream m_stream;
    bool m_isModified = false;
    /// Up to here, chunks lead from one to the next.
    quint64 m_foreignEnd = 0;
    quint64 m_formatOffset = notFound;
    quint64 m_dataOffset = notFound;
};

bool RIFFFile_s::readSubChunkHeaderFrom(quint64 offset, SubChunkHeader_s *header) {
    const quint8 *bytes = m_stream.bytesAt(offset, headerSize);
    if (!bytes)
        return false;
    *header = {qFromBigEndian<quint32>(bytes), qFromLittleEndian<quint32>(bytes + 4)};
    return true;
}

bool RIFFFile_s::writeSubChunkIDAndSize(quint64 offset, quint32 identifier, quint64 size) {
    std::array<char, headerSize> bytes;
    qToBigEndian(identifier, bytes.data());
    qToLittleEndian(quint32(size), bytes.data() + 4);
    m_isModified = true;
    return m_stream.write(offset, bytes);
}

quint64 RIFFFile_s::nextAfter(quint64 offset, const SubChunkHeader_s &header) {
    const quint64 end = endOf(offset, header);
    // Some programs forget the pad byte after an odd size.
    SubChunkHeader_s next;
    const bool isPadded =
        header.size & 1 && !(readSubChunkHeaderFrom(end, &next) && isListed(next.identifier));
    return end + isPadded;
}

// True when a valid chunk starts there and, unless the file ends with it, another one follows.
bool RIFFFile_s::KT_isSubChunkContainerTreeValid(quint64 offset) {
    SubChunkHeader_s header;
    for (int count = 0; count < 2; ++count) {
        if (!readSubChunkHeaderFrom(offset, &header) || header.size < 2 || !isListed(header.identifier) ||
            endOf(offset, header) > m_stream.size())
            return false;
        offset = nextAfter(offset, header);
        if (offset + headerSize > m_stream.size())
            break;
    }
    return true;
}

// A listed chunk, or one that another program wrote: then it leads to a listed one, or to the end.
bool RIFFFile_s::isKnownOrForeign(quint64 offset) {
    SubChunkHeader_s header;
    for (; offset < m_stream.size() && offset >= m_foreignEnd; offset = nextAfter(offset, header)) {
        if (!readSubChunkHeaderFrom(offset, &header))
            return false;
        if (isListed(header.identifier))
            break;
        for (int shift = 0; shift < 32; shift += 8)
            if (const quint32 letter = header.identifier >> shift & 0xFF; letter < 0x20 || letter > 0x7E)
                return false;
        if (endOf(offset, header) > m_stream.size())
            return false;
    }
    m_foreignEnd = std::max(m_foreignEnd, offset);
    return true;
}

bool RIFFFile_s::RIFFRepairFindAndRepairChunks() {
    SubChunkHeader_s header;
    if (m_stream.size() < firstChunk || !readSubChunkHeaderFrom(0, &header) ||
        header.identifier != fourCharCode("RIFF"))
        return false;
    const quint64 size = m_stream.size() - headerSize;
    return header.size == size || writeSubChunkIDAndSize(0, header.identifier, size);
}

// A valid "data" chunk from `offset` on that isn't just named by what stands before the real one.
quint64 RIFFFile_s::findUsableData(quint64 offset, Progress_s *progress) {
    const quint64 end = m_stream.size();
    while (const auto found = findIdentifier(m_stream, fourCharCode("data"), offset, end, progress)) {
        offset = *found + 1;
        // Chunks begin at even places only.
        if (*found % 2 != 0 || !KT_isSubChunkContainerTreeValid(*found))
            continue;
        SubChunkHeader_s header;
        if (*found + 32 >= end || !readSubChunkHeaderFrom(*found + 24, &header) ||
            header.identifier != fourCharCode("data"))
            return *found;
        offset = *found + headerSize;
    }
    return notFound;
}

bool RIFFFile_s::RIFFRepairFindAndRepairSubChunks(Progress_s *parent) {
    const quint64 end = m_stream.size();
    Progress_s progress;
    ProgressBecomeCurrentWithPendingUnitCount(ProgressInit(&progress, end, parent), end);
    progress.ignoresChildren = true;
    bool followsData = false;
    for (quint64 offset = firstChunk; offset < end;) {
        SubChunkHeader_s header;
        const bool isReadable = readSubChunkHeaderFrom(offset, &header);
        const quint64 rest = end - offset - headerSize;
        const bool isData = isReadable && header.identifier == fourCharCode("data");
        if (isData)
            m_dataOffset = offset;
        if (isReadable && header.identifier == fourCharCode("fmt "))
            m_formatOffset = offset;

        bool isValid = isReadable && header.size <= rest && isKnownOrForeign(offset);
        if (isReadable && header.size == 0 && rest > 0)
            isValid = KT_isSubChunkContainerTreeValid(offset + headerSize);
        const bool isUnfinished = isReadable && header.size == 0 && isListed(header.identifier);
        if (!isValid && (isData || (isUnfinished && m_dataOffset != notFound))) {
            // Writing it was interrupted, or its end is lost.
            header.size = quint32(rest);
            if (!writeSubChunkIDAndSize(offset, header.identifier, rest))
                return false;
        } else if (!isValid && m_dataOffset != notFound) {
            // Sound that came after the size was last written.
            return followsData && writeSubChunkIDAndSize(
                                      m_dataOffset, fourCharCode("data"), end - headerSize - m_dataOffset);
        } else if (!isValid) {
            const quint64 data = findUsableData(offset + headerSize, &progress);
            if (data == notFound ||
                !writeSubChunkIDAndSize(offset, fourCharCode("FLLR"), data - offset - headerSize))
                return false;
            offset = data;
            continue;
        }
        followsData = isData;
        offset = nextAfter(offset, header);
        if (!ProgressSetCompletedUnitCount(&progress, offset))
            return false;
    }
    return true;
}

// Brings back a format chunk that lies inside a filler.
bool RIFFFile_s::RIFFRepairRepairSubChunk_fmt(Progress_s *parent) {
    constexpr quint32 smallestFormat = 16;
    if (m_formatOffset != notFound)
        return true;
    if (m_dataOffset == notFound)
        return false;
    const auto found = findIdentifier(m_stream, fourCharCode("fmt "), firstChunk, m_dataOffset, parent);
    SubChunkHeader_s format;
    if (!found || !readSubChunkHeaderFrom(*found, &format))
        return false;

    SubChunkHeader_s filler;
    quint64 offset = firstChunk;
    while (readSubChunkHeaderFrom(offset, &filler) && nextAfter(offset, filler) <= *found)
        offset = nextAfter(offset, filler);
    const quint64 next = nextAfter(offset, filler), formatEnd = nextAfter(*found, format);
    if (!filler.isFiller() || *found < offset + headerSize || *found % 2 != 0 ||
        format.size < smallestFormat || formatEnd > next ||
        (formatEnd < next && formatEnd + headerSize > next))
        return false;
    return writeSubChunkIDAndSize(offset, fourCharCode("FLLR"), *found - offset - headerSize) &&
           (formatEnd == next ||
               writeSubChunkIDAndSize(formatEnd, fourCharCode("FLLR"), next - formatEnd - headerSize));
}

} // namespace

bool RIFFRepair(const QString &path, const ProgressCallback &callback, Error *error) {
    RIFFFile_s file;
    if (!file.open(path, error))
        return false;
    Progress_s progress;
    ProgressInitWithBlock(&progress, 2100, callback);
    const auto step = [&](quint64 units) {
        return ProgressBecomeCurrentWithPendingUnitCount(&progress, units);
    };
    step(100);
    return file.RIFFRepairFindAndRepairChunks() && ProgressResignCurrent(&progress) &&
           file.RIFFRepairFindAndRepairSubChunks(step(1000)) && ProgressResignCurrent(&progress) &&
           file.RIFFRepairRepairSubChunk_fmt(step(1000)) && ProgressResignCurrent(&progress) &&
           file.isModified();
}
