/*
 * Repairs a WAV file in place by walking its chunks and rewriting headers until they lead from the
 * start of the file to its end. One pass corrects the file header, then the chunks, then the
 * format; the chunk walk notes where format and sound lie, and later steps depend on these
 * offsets. The result counts when the audio reader can play it and it isn't clearly shorter than
 * before. Otherwise a format is built from the file's first bytes, which were copied before
 * anything was written, and the same pass runs once more.
 */
#include "SonveraShared/AudioFiles/Repair/RIFFRepair.h"

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/FourCharCode.h"
#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"
#include "SonveraShared/AudioFiles/Repair/RepairStream.h"
#include "SonveraShared/AudioFiles/Repair/WaveFormat.h"

#include <QtEndian>

#include <algorithm>
#include <array>
#include <utility>

// The chunks that a memo is made of.
static constexpr quint32 memoChunkIDs[] = {fourCharCode("fmt "), fourCharCode("data"), fourCharCode("FLLR"),
    fourCharCode("JUNK"), fourCharCode("cue "), fourCharCode("LIST"), fourCharCode("labl"),
    fourCharCode("SVif"), fourCharCode("SVbl"), fourCharCode("SVtr")};

namespace {

// Test for it before adding to it: notFound + headerSize wraps around to 7.
constexpr quint64 notFound = ~quint64(0);
// Four bytes of name, four of size.
constexpr quint64 headerSize = 8;
// "RIFF", the size and "WAVE" come first, four bytes each.
constexpr quint64 firstChunk = 12;

// The name is held as a big-endian number so that it compares with fourCharCode; the size is
// little-endian in the file.
struct ChunkHeader {
    quint32 identifier = 0;
    /// Without the header.
    quint32 size = 0;

    // A listed name is enough for leadsOn to stop at; a chunk with another name has to prove
    // itself by its size and what follows.
    bool isListed() const { return std::ranges::find(memoChunkIDs, identifier) != std::end(memoChunkIDs); }
    // Demands 0x20 to 0x7E for all four bytes, so a run of zeros isn't taken for a row of empty
    // chunks.
    bool isPrintable() const {
        for (int shift = 0; shift < 32; shift += 8)
            if (const quint32 letter = identifier >> shift & 0xFF; letter < 0x20 || letter > 0x7E)
                return false;
        return true;
    }
    bool isFiller() const { return identifier == fourCharCode("FLLR") || identifier == fourCharCode("JUNK"); }
};

// Holds the open file and what the last pass found in it. Code that changes the file goes through
// writeHeader or sets m_isModified itself. New code has to do the same, because RIFFRepair tells
// from the flag whether anything was done.
class DamagedWave {
public:
    bool open(const QString &path, Error *error) { return m_stream.open(path, error); }
    const Error &error() const { return m_stream.error(); }
    bool isModified() const { return m_isModified; }
    /// Whether all of the sound can now be heard.
    bool plays(const QString &path);

    bool repair(const RepairProgress &progress);
    QByteArray head();
    bool rebuildHead(const QByteArray &head);

private:
    bool readHeader(quint64 offset, ChunkHeader *header);
    bool writeHeader(quint64 offset, quint32 identifier, quint64 size);
    /// Where the chunk's content ends, and where the next chunk begins.
    static quint64 endOf(quint64 offset, const ChunkHeader &header) {
        // Summed in 64 bits, so even a damaged size of 0xFFFFFFFF gives an end that can be
        // compared with the size of the file.
        return offset + headerSize + header.size;
    }
    quint64 nextAfter(quint64 offset, const ChunkHeader &header);
    bool isValidChunkAt(quint64 offset);
    // Sets `reached` only when it returns true.
    bool leadsOn(quint64 offset, quint64 *reached = nullptr);
    bool isKnownOrForeign(quint64 offset);
    quint64 findUsableData(quint64 offset, const RepairProgress &progress);
    quint64 findLastChunks(quint64 offset, const RepairProgress &progress);
    bool skipToData(quint64 &offset, quint64 previous, const RepairProgress &progress);
    bool repairLastChunk(quint64 &offset, bool followsData, const RepairProgress &progress);
    bool repairFileHeader();
    bool repairChunks(const RepairProgress &progress);
    bool repairFormat(const RepairProgress &progress);
    bool repairFormatSize(quint64 offset, ChunkHeader *header);
    WaveFormat formatAt(quint64 offset);

    RepairStream m_stream;
    // Not reset by repair(), so the changes of a first, failed pass still count.
    bool m_isModified = false;
    /// Up to here, chunks lead from one to the next.
    quint64 m_foreignEnd = 0;
    // The first "fmt " chunk of the walk; one that repairFormat takes out of a filler isn't noted
    // here.
    quint64 m_formatOffset = notFound;
    // The first "data" chunk, or the one that was given this name.
    quint64 m_dataOffset = notFound;
};

// Leaves `header` as it was when the eight bytes can't be had.
bool DamagedWave::readHeader(quint64 offset, ChunkHeader *header) {
    const quint8 *bytes = m_stream.bytesAt(offset, headerSize);
    if (!bytes)
        return false;
    *header = {qFromBigEndian<quint32>(bytes), qFromLittleEndian<quint32>(bytes + 4)};
    return true;
}

// Counts as a change even when the values are the same, so repairFileHeader and repairFormatSize
// compare first and leave a correct header alone.
bool DamagedWave::writeHeader(quint64 offset, quint32 identifier, quint64 size) {
    std::array<char, headerSize> bytes;
    qToBigEndian(identifier, bytes.data());
    qToLittleEndian(quint32(size), bytes.data() + 4);
    m_isModified = true;
    return m_stream.write(offset, bytes);
}

// Goes at least a header forward, so walks that use it come to an end.
quint64 DamagedWave::nextAfter(quint64 offset, const ChunkHeader &header) {
    const quint64 end = endOf(offset, header);
    // Some programs forget the pad byte after an odd size.
    ChunkHeader next;
    // A chunk at 100 with size 5 ends at 113. A listed name at 113 is taken as the next chunk,
    // else 114 is. At the end of the file no header can be read and the pad counts, so the result
    // may lie one behind the end: compare it with < or >=, not with ==.
    const bool isPadded = header.size & 1 && !(readHeader(end, &next) && next.isListed());
    return end + isPadded;
}

// True when a valid chunk starts there and, unless the file ends with it, another one follows.
bool DamagedWave::isValidChunkAt(quint64 offset) {
    ChunkHeader header;
    for (int count = 0; count < 2; ++count) {
        if (!readHeader(offset, &header) || header.size < 2 || !header.isListed() ||
            endOf(offset, header) > m_stream.size())
            return false;
        offset = nextAfter(offset, header);
        // Up to seven bytes that are left over count as the end of the file.
        if (offset + headerSize > m_stream.size())
            break;
    }
    return true;
}

// Whether the file ends there, or a listed chunk follows, if only behind those of other programs.
bool DamagedWave::leadsOn(quint64 offset, quint64 *reached) {
    ChunkHeader header;
    // A listed name ends the walk whatever its size, which repairChunks judges when it gets there.
    // Chunks with other names have to be printable and fit into the file.
    for (; offset < m_stream.size(); offset = nextAfter(offset, header)) {
        if (!readHeader(offset, &header))
            return false;
        if (header.isListed())
            break;
        if (!header.isPrintable() || endOf(offset, header) > m_stream.size())
            return false;
    }
    if (reached)
        *reached = offset;
    return true;
}

// The same for a place to which chunks have led. Each of them is looked at once.
bool DamagedWave::isKnownOrForeign(quint64 offset) {
    // With foreign chunks at 100, 200 and 300 before a listed one at 400, the call for 100 sets
    // m_foreignEnd to 400, and those for 200 and 300 needn't walk. Otherwise a long row would be
    // walked anew from each of its chunks.
    return offset < m_foreignEnd || leadsOn(offset, &m_foreignEnd);
}

bool DamagedWave::repairFileHeader() {
    ChunkHeader header;
    const quint8 *bytes = m_stream.bytesAt(0, firstChunk);
    if (!bytes)
        return false;
    const bool isWave = qFromBigEndian<quint32>(bytes + headerSize) == fourCharCode("WAVE");
    // "RF64" is accepted only together with "WAVE", and becomes "RIFF" below.
    if (!readHeader(0, &header) ||
        (header.identifier != fourCharCode("RIFF") && !(header.identifier == fourCharCode("RF64") && isWave)))
        return false;
    // Can't fall below zero, as twelve bytes have been read. In a file of 1000 bytes, 992 is
    // right, and 991 passes too.
    const quint64 size = m_stream.size() - headerSize;
    // The byte that pads the last chunk may count or not.
    const bool isSized = header.size == size || (header.size & 1 && header.size + 1 == size);
    if ((header.identifier != fourCharCode("RIFF") || !isSized) &&
        !writeHeader(0, fourCharCode("RIFF"), size))
        return false;
    // This write doesn't go through writeHeader, so the flag is set here.
    m_isModified |= !isWave;
    return isWave || m_stream.write(headerSize, "WAVE");
}

// A valid "data" chunk from `offset` on that isn't just named by what stands before the real one.
quint64 DamagedWave::findUsableData(quint64 offset, const RepairProgress &progress) {
    const quint64 end = m_stream.size();
    while (const auto found = findIdentifier(m_stream, fourCharCode("data"), offset, end, progress)) {
        offset = *found + 1;
        // Chunks begin at even places only.
        if (*found % 2 != 0 || !isValidChunkAt(*found))
            continue;
        ChunkHeader header;
        // A header and the 16 bytes of a plain format make 24. Another "data" at that distance
        // means that this one stands where the format should, and the search goes on behind its
        // header.
        if (*found + 32 >= end || !readHeader(*found + 24, &header) ||
            header.identifier != fourCharCode("data"))
            return *found;
        offset = *found + headerSize;
    }
    return notFound;
}

// Where the chunks begin that stand behind the sound and lead exactly to the end of the file; else that end.
quint64 DamagedWave::findLastChunks(quint64 offset, const RepairProgress &progress) {
    constexpr quint32 blockSize = 8192;
    const quint64 end = m_stream.size();
    // The walk has to run to the end of the file without a break. A listed name alone could turn
    // up in the sound by chance.
    const auto isFirst = [&](quint64 place) {
        ChunkHeader header;
        while (readHeader(place, &header) && header.isPrintable() && endOf(place, header) <= end)
            place = nextAfter(place, header);
        return place >= end;
    };
    while (offset + headerSize <= end) {
        const quint32 size = quint32(std::min<quint64>(blockSize, end - offset));
        const quint8 *block = m_stream.bytesAt(offset, size);
        if (!block || !progress.report(offset, end))
            break;
        quint32 place = 0;
        for (; place + 4 <= size; ++place) {
            const quint32 identifier = qFromBigEndian<quint32>(block + place);
            // Markers name the sound, too.
            if (ChunkHeader{identifier}.isListed() && identifier != fourCharCode("data") &&
                identifier != fourCharCode("fmt "))
                break;
        }
        // Without a hit in 8192 bytes, `place` ends at 8189. The last three bytes are read again
        // with the next block, so a name across the border is found.
        offset += place;
        if (place + 4 > size)
            continue;
        if (isFirst(offset))
            return offset;
        // The name was chance; the search goes on one byte later.
        ++offset;
    }
    // Also the answer after a stop or a failed read, which is why repairLastChunk asks isStopped()
    // before it uses the result.
    return end;
}

// A format whose size is damaged would hide the chunks behind it, or be hidden itself.
bool DamagedWave::repairFormatSize(quint64 offset, ChunkHeader *header) {
    constexpr quint32 simple = 16, withExtension = 18, extensible = 40;
    const quint32 stated = header->size;
    // Leaves the size it tried in `header`, so the first one that is right stays there when the
    // tests below end.
    const auto isRight = [&](quint32 size) {
        header->size = size;
        return size >= simple && endOf(offset, *header) <= m_stream.size() &&
               leadsOn(nextAfter(offset, *header));
    };
    // The stated size is tried first, so a format that already leads on isn't written.
    if (isRight(stated) || isRight(simple) || isRight(withExtension) || isRight(extensible))
        return header->size == stated || writeHeader(offset, header->identifier, header->size);
    const quint8 *tag = m_stream.bytesAt(offset + headerSize, 2);
    const bool isExtensible = tag && qFromLittleEndian<quint16>(tag) == WaveFormat::Extensible;
    // No size leads on, so the tag decides. A stated 18 stays; a stated 5000 becomes 40 for an
    // extensible format and 16 for others. What follows is left to repairChunks.
    header->size = stated == withExtension ? stated : isExtensible ? extensible : simple;
    return header->size == stated || writeHeader(offset, header->identifier, header->size);
}

// Makes what lies before the next "data" chunk, where no chunk begins, a filler or a part of the last chunk.
bool DamagedWave::skipToData(quint64 &offset, quint64 previous, const RepairProgress &progress) {
    // Where bytes were lost, it begins before the end of the chunk that lost them.
    const quint64 data = findUsableData(previous == notFound ? offset : previous + headerSize, progress);
    // `offset` is unchanged here, and repairChunks can still give this place the name "data".
    if (data == notFound)
        return false;
    const quint64 start = std::exchange(offset, data);
    // There is room for a header: with the start at 200 and the data at 260, a filler of 52 bytes
    // covers the gap.
    if (data >= start + headerSize)
        return writeHeader(start, fourCharCode("FLLR"), data - start - headerSize);
    // Otherwise the chunk before is made to end at the data. One at 100 that claims to reach 300,
    // with the data found at 250, gets the size 142.
    ChunkHeader header;
    return previous != notFound && data >= previous + headerSize && readHeader(previous, &header) &&
           writeHeader(previous, header.identifier, data - previous - headerSize);
}

// Makes something of what follows the sound but isn't a chunk, and moves `offset` behind it.
bool DamagedWave::repairLastChunk(quint64 &offset, bool followsData, const RepairProgress &progress) {
    const quint64 end = m_stream.size();
    ChunkHeader header;
    if (!readHeader(offset, &header))
        return false;
    const quint64 contentOffset = offset + headerSize;
    // The size still leads to a good place, so only the name is damaged, and the chunk becomes a
    // filler of the same size.
    const bool isNameLost = header.size > 0 && endOf(offset, header) <= end && !header.isListed() &&
                            leadsOn(nextAfter(offset, header));
    // Behind a listed name the search starts at the content, or it could find the damaged chunk
    // itself.
    quint64 next = isNameLost ? nextAfter(offset, header)
                              : findLastChunks(header.isListed() ? contentOffset : offset, progress);
    if (progress.isStopped())
        return false;
    // Nameless bytes right behind the sound are added to it. That works only while no other chunk
    // lies between, hence `followsData`.
    const bool isSound = followsData && !isNameLost && !header.isListed();
    // Chunks begin at even places, and a filler takes some room: where that doesn't fit, the last chunks
    // move.
    const quint64 gap = next - offset, excess = gap < headerSize && !isSound ? gap : gap & 1;
    // A gap of 5 closes entirely, one of 13 shrinks to 12, and zeros fill the end. The file keeps
    // its length, so the size that repairFileHeader wrote stays right.
    if (next < end && excess > 0) {
        m_isModified = true;
        if (!m_stream.move(next, next - excess, end - next) ||
            !m_stream.write(end - excess, QByteArray(qsizetype(excess), '\0')))
            return false;
        next -= excess;
    }
    const quint64 start = std::exchange(offset, next);
    // Sound that came after the size was last written, or what is left of a chunk.
    if (isSound)
        return writeHeader(m_dataOffset, fourCharCode("data"), next - headerSize - m_dataOffset);
    // The gap was closed by the move, and no header is needed.
    if (next == start)
        return true;
    constexpr quint64 smallestRest = 4;
    // At least eight bytes are left: smaller gaps were closed above, and before the end of the
    // file repairChunks asks for room for a header.
    const quint64 size = next - headerSize - start;
    return writeHeader(
        start, header.isListed() && size >= smallestRest ? header.identifier : fourCharCode("FLLR"), size);
}

// In each round the chunk at `offset` is accepted, perhaps with a new size, and passed, or the
// place is mended and the loop looks again. Needs the file header to be right already.
bool DamagedWave::repairChunks(const RepairProgress &progress) {
    const quint64 end = m_stream.size();
    bool followsData = false;
    quint64 previous = notFound;
    // What may be the sound under another name.
    struct {
        quint64 offset = notFound;
        quint32 size = 0;
    } largest;
    for (quint64 offset = firstChunk; offset + headerSize <= end;) {
        ChunkHeader header;
        if (!readHeader(offset, &header))
            return false;
        // Comes before the test of the size, since a corrected format may pass it.
        if (header.identifier == fourCharCode("fmt ") && m_formatOffset == notFound) {
            if (!repairFormatSize(offset, &header))
                return false;
            m_formatOffset = offset;
        }
        const quint64 rest = end - offset - headerSize;
        const bool isData = header.identifier == fourCharCode("data") && m_dataOffset == notFound;
        if (isData)
            m_dataOffset = offset;

        // For a listed chunk it is enough to fit into the file. Another one must also lead to a
        // listed chunk or to the end.
        bool isValid = header.size <= rest && isKnownOrForeign(offset);
        // A size of 0 may just not have been filled in. It is believed when a valid chunk follows
        // directly.
        if (header.size == 0 && rest > 0)
            isValid = isValidChunkAt(offset + headerSize);
        // Changes the header in memory as well, because nextAfter below goes by it.
        const auto resize = [&](quint64 size) {
            header.size = quint32(size);
            return writeHeader(offset, header.identifier, size);
        };
        if (isValid) {
            // Remembered in case no "data" turns up: a chunk with a damaged name but a good size
            // passes as a foreign one.
            if (!header.isListed() && header.size > largest.size)
                largest = {offset, header.size};
        } else if (isData) {
            // Writing it was interrupted, or its end is lost.
            if (!resize(findLastChunks(offset + headerSize, progress) - offset - headerSize))
                return false;
        } else if (m_dataOffset == notFound) {
            // The next round starts at the "data" chunk, which `offset` now names.
            if (skipToData(offset, previous, progress))
                continue;
            // The sound has lost its name.
            if (m_formatOffset == notFound || rest < end / 2 || progress.isStopped())
                return false;
            // Done only behind a known format and with at least half of the file ahead. The stated
            // size stays for now; the next round meets the place as "data" and corrects a size
            // that doesn't fit.
            if (!writeHeader(offset, fourCharCode("data"), header.size))
                return false;
            continue;
        } else if (!repairLastChunk(offset, followsData, progress)) {
            return false;
        } else {
            // `offset` already stands behind the mended part, and what comes next no longer
            // touches the sound.
            followsData = false;
            continue;
        }
        followsData = isData;
        previous = offset;
        offset = nextAfter(offset, header);
        if (!progress.report(offset, end))
            return false;
    }
    // In a file of 10000 bytes the foreign chunk must hold more than 5000 to be taken for the
    // sound.
    if (m_dataOffset == notFound && largest.size > end / 2) {
        m_dataOffset = largest.offset;
        return writeHeader(largest.offset, fourCharCode("data"), largest.size);
    }
    return m_dataOffset != notFound;
}

// Gives a default WaveFormat when the bytes can't be read.
WaveFormat DamagedWave::formatAt(quint64 offset) {
    const quint8 *bytes = m_stream.bytesAt(offset + headerSize, WaveFormat::size);
    return bytes ? WaveFormat::fromBytes(bytes) : WaveFormat();
}

bool DamagedWave::repairFormat(const RepairProgress &progress) {
    if (m_formatOffset != notFound) {
        const WaveFormat format = formatAt(m_formatOffset), corrected = format.corrected();
        // Without this test a file in good order would be written and reported as repaired.
        if (corrected == format)
            return true;
        m_isModified = true;
        return m_stream.write(m_formatOffset + headerSize, corrected.toBytes());
    }
    // The format may lie inside a filler.
    const auto found = findIdentifier(m_stream, fourCharCode("fmt "), firstChunk, m_dataOffset, progress);
    ChunkHeader format, filler;
    if (!found || !readHeader(*found, &format))
        return false;
    quint64 offset = firstChunk;
    // Ends at the chunk that contains the found name: the first whose successor lies behind it.
    while (readHeader(offset, &filler) && nextAfter(offset, filler) <= *found)
        offset = nextAfter(offset, filler);
    const quint64 next = nextAfter(offset, filler);
    quint64 formatEnd = nextAfter(*found, format);
    // The filler must keep room for its own header before the format, and the format must end
    // inside the filler; else the new headers would overwrite other chunks.
    if (!filler.isFiller() || *found < offset + headerSize || *found % 2 != 0 ||
        format.size < WaveFormat::size || formatEnd > next)
        return false;
    // What is too short for a chunk belongs to the format.
    if (next - formatEnd < headerSize)
        formatEnd = next;
    // With a filler from 12 to 4096 and a format of 16 bytes at 100, the three chunks are a filler
    // of 80 bytes, the format, and a filler of 3964 bytes at 124.
    return writeHeader(offset, fourCharCode("FLLR"), *found - offset - headerSize) &&
           writeHeader(*found, fourCharCode("fmt "), formatEnd - *found - headerSize) &&
           (formatEnd == next || writeHeader(formatEnd, fourCharCode("FLLR"), next - formatEnd - headerSize));
}

// For a file whose chunks don't lead to its sound: puts a format before it that is told by its values. `head`
// is what the file began with.
bool DamagedWave::rebuildHead(const QByteArray &head) {
    // Neither this nor `chunkIn` tests the range; callers keep to places that lie wholly within
    // `head`.
    const auto formatIn = [&](qsizetype offset) {
        return WaveFormat::fromBytes(reinterpret_cast<const quint8 *>(head.constData()) + offset);
    };
    const auto chunkIn = [&](qsizetype offset) {
        return ChunkHeader{qFromBigEndian<quint32>(head.constData() + offset),
            qFromLittleEndian<quint32>(head.constData() + offset + 4)};
    };
    // When the name is missing, -1 plus 8 wraps to 7, which the next test recognizes as less than
    // a header.
    quint64 format = quint64(head.indexOf("fmt ")) + headerSize;
    if (format < headerSize || format + WaveFormat::size > quint64(head.size()) ||
        !formatIn(qsizetype(format)).isPlayable())
        for (format = firstChunk; format + WaveFormat::size <= quint64(head.size()); ++format)
            if (formatIn(qsizetype(format)).isConsistent())
                break;
    // If no place held a consistent format, the search begins behind the end of `head` and finds
    // nothing. The same goes for an empty `head`.
    const qsizetype found = head.indexOf("data", qsizetype(format + WaveFormat::size));
    if (found < 0)
        return false;
    const quint64 data = quint64(found);
    WaveFormat values = formatIn(qsizetype(format));
    if (values.tag == WaveFormat::Extensible) {
        // The longer form names the real one further behind.
        constexpr quint64 realTag = 24;
        // The real tag follows the 16 plain bytes, two fields of two bytes and the channel mask of
        // four: 24 in all.
        const quint16 tag = format + realTag + 2 <= data
                                ? qFromLittleEndian<quint16>(head.constData() + format + realTag)
                                : quint16(0);
        // With the real tag unreadable, 32 bits and more could be integer or float, so it gives
        // up. Narrower samples are taken for integers.
        if (tag != WaveFormat::Integer && tag != WaveFormat::Float && values.bitsPerSample >= 32)
            return false;
        values.tag = tag == WaveFormat::Float ? WaveFormat::Float : WaveFormat::Integer;
    }

    // Whole chunks before and behind the format stay.
    quint64 start = firstChunk, next = format + WaveFormat::size;
    // A chunk counts when it leaves eight bytes for the header of the format: one at 12 with size
    // 20 ends at 40, which suits a format whose values start at 48.
    for (quint64 offset = start; offset + headerSize <= format; offset = start) {
        const ChunkHeader chunk = chunkIn(qsizetype(offset));
        const quint64 end = endOf(offset, chunk) + (chunk.size & 1);
        if (!chunk.isPrintable() || chunk.size == 0 || end + headerSize > format)
            break;
        start = end;
    }
    const auto leadsToData = [&](quint64 offset) {
        while (offset + headerSize <= data) {
            const ChunkHeader chunk = chunkIn(qsizetype(offset));
            if (!chunk.isPrintable())
                return false;
            offset = endOf(offset, chunk) + (chunk.size & 1);
        }
        return offset == data;
    };
    // Ends at the data at the latest, since that place leads to itself.
    while (!leadsToData(next))
        ++next;
    const quint64 formatEnd = start + headerSize + WaveFormat::size;
    // If the format's values stand at 12, where its header belongs, they must end eight bytes
    // later, and what follows directly moves by eight. `place` is even and not before `formatEnd`,
    // so `room` can't fall below zero.
    const quint64 place = std::max(formatEnd, next + (next & 1)), room = place - formatEnd;
    m_isModified = true;
    // The order matters. The copy of the head undoes what the failed pass wrote there, as all
    // places were worked out from it. The move comes before the format, whose bytes might cover
    // what is to be moved. A room of 5 is added to the format's size; one of 20 becomes a filler
    // of 12.
    return m_stream.write(firstChunk, head.sliced(firstChunk, qsizetype(data - firstChunk))) &&
           (place == next || m_stream.move(next, place, m_stream.size() - next)) &&
           m_stream.write(start + headerSize, values.toBytes()) &&
           writeHeader(start, fourCharCode("fmt "), WaveFormat::size + (room < headerSize ? room : 0)) &&
           (room < headerSize || writeHeader(formatEnd, fourCharCode("FLLR"), room - headerSize));
}

// Needs the m_dataOffset of a finished repair().
bool DamagedWave::plays(const QString &path) {
    const auto sound = AudioFileReader::open(path);
    ChunkHeader format, data;
    if (!sound || sound->length() == 0 || !readHeader(m_dataOffset, &data))
        return false;
    quint64 offset = firstChunk;
    // Looks for the format anew, because repairFormat may have brought one out of a filler without
    // changing m_formatOffset.
    while (readHeader(offset, &format) && format.identifier != fourCharCode("fmt ") && offset < m_dataOffset)
        offset = nextAfter(offset, format);
    const WaveFormat wave = formatAt(offset);
    // The reader must find as many frames as the size promises: 1003 bytes at 4 a frame are 250.
    // Below 8 bits a sample, frames aren't counted in whole bytes this way, so the comparison is
    // left out.
    return wave.isPlayable() &&
           (wave.bitsPerSample < 8 || quint64(sound->length()) == data.size / wave.bytesPerFrame);
}

// At most the first 65536 bytes, and empty when they can't all be read. Has to be called before
// repair() changes them.
QByteArray DamagedWave::head() {
    constexpr quint64 largest = 1 << 16;
    QByteArray head(qsizetype(std::min(largest, m_stream.size())), Qt::Uninitialized);
    return m_stream.read(0, head.data(), quint64(head.size())) == head.size() ? head : QByteArray();
}

// Forgets the offsets of an earlier pass, as rebuildHead may have moved everything. repairFormat
// comes last because it searches up to m_dataOffset.
bool DamagedWave::repair(const RepairProgress &progress) {
    m_foreignEnd = 0;
    m_formatOffset = m_dataOffset = notFound;
    return repairFileHeader() && repairChunks(progress.part(0, 0.9)) && repairFormat(progress.part(0.9, 1));
}

/// What can be heard of a file.
struct Sound {
    // For a file that can't be opened, `seconds` stays 0, and no result is then shorter than it.
    explicit Sound(const QString &path) {
        if (const auto reader = AudioFileReader::open(path)) {
            format = reader->fileFormat();
            seconds = double(reader->length()) / format.format.sampleRate;
        }
    }
    /// Chunks behind the sound may have passed for a part of it. In another format a length says nothing.
    bool isShorterThan(const Sound &other) const {
        // After 100 seconds, a result under 94 counts as shorter: 5 percent and one second are
        // allowed.
        return format == other.format && seconds + 1 < other.seconds * 0.95;
    }

    AudioFileFormat format;
    double seconds = 0;
};

} // namespace

bool RIFFRepair(const QString &path, const ProgressCallback &callback, Error *error) {
    DamagedWave file;
    if (!file.open(path, error))
        return false;
    const RepairProgress progress(callback);
    // This and `before` have to be taken before the first repair, which writes to the same file.
    const QByteArray head = file.head();
    const Sound before(path);
    const auto repair = [&](double from, double to) {
        return file.repair(progress.part(from, to)) && file.plays(path) && !Sound(path).isShorterThan(before);
    };
    bool isRepaired = repair(0, 0.9);
    // A second try makes sense only when the chunks were the trouble, not reading, writing or a
    // stop by the user.
    if (!isRepaired && !file.error() && !progress.isStopped())
        isRepaired = file.rebuildHead(head) && repair(0.9, 0.99);
    // An error of the stream comes before a stop, so it isn't reported as a cancellation.
    if (file.error())
        return fail(error, file.error());
    if (!progress.report(1, 1))
        return fail(error, Error::cocoa(CocoaError::UserCancelled, path));
    return isRepaired ? file.isModified() : fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path));
}
