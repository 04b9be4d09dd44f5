#include "SonveraShared/AudioFiles/Repair/SalvagedTrack.h"

#include "MPEG4/BigEndian.h"
#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"
#include "SonveraShared/AudioFiles/Repair/RawMediaScan.h"

#include <algorithm>

// Reads a whole atom; nothing unless it has that name and lies in the file.
static std::optional<Box> readAtom(RepairStream &stream, quint64 offset, AtomID identifier) {
    // A day of the shortest frames fits, and a damaged size doesn't take all memory.
    constexpr quint64 largest = 256 << 20;
    AtomHeader_s header;
    if (!readAtomHeaderFrom(stream, offset, &header) || header.identifier != identifier ||
        header.size < AtomHeaderSize || header.size > std::min(largest, stream.size() - offset))
        return {};
    QByteArray bytes(qsizetype(header.size), Qt::Uninitialized);
    if (stream.read(offset, bytes.data(), header.size) != qint64(header.size))
        return {};
    return Box::parse(bytes);
}

// Goes into a descriptor with the given tag; false when there is another one, or it is longer than what is
// left.
static bool enterDescriptor(BigEndianReader &reader, quint8 tag) {
    if (reader.u8() != tag)
        return false;
    qsizetype size = 0;
    for (int i = 0; i < 4; ++i) {
        const quint8 part = reader.u8();
        size = size << 7 | (part & 0x7F);
        if (!(part & 0x80))
            break;
    }
    return reader.ok() && size <= reader.left();
}

static void readAudioConfiguration(const Box &esds, ReadMediaDescription_s *track) {
    BigEndianReader reader(esds.content);
    reader.skip(4);
    if (!enterDescriptor(reader, 3))
        return;
    reader.skip(3);
    if (!enterDescriptor(reader, 4))
        return;
    reader.skip(13);
    if (!enterDescriptor(reader, 5))
        return;
    const quint16 configuration = reader.u16();
    if (!reader.ok())
        return;
    const int frequency = configuration >> 7 & 15;
    track->objectType = quint8(configuration >> 11);
    track->sampleRate = frequency < AACSamplingFrequencyCount ? AACSamplingFrequencies[frequency] : 0;
    track->channels = configuration >> 3 & 15;
}

static MediaKind kindOf(quint32 handler, const Box &descriptions) {
    switch (handler) {
    case fourCharCode("soun"):
        return MediaKind::Sound;
    case fourCharCode("vide"):
        return descriptions.find("jpeg") ? MediaKind::Picture : MediaKind::Other;
    case fourCharCode("text"):
        return descriptions.find("text") ? MediaKind::ChapterText : MediaKind::Other;
    default:
        return MediaKind::Other;
    }
}

// Players refuse a whole file for a table that claims more rows than it has.
static bool areTablesWhole(const Box &table) {
    const struct {
        const char *name;
        qsizetype headerSize, rowSize;
        bool isNeeded;
    } tables[] = {{"stts", 8, 8, true}, {"stsc", 8, 12, true}, {"stsz", 12, 4, true}, {"stco", 8, 4, false},
        {"co64", 8, 8, false}, {"ctts", 8, 8, false}, {"stss", 8, 4, false}};
    for (const auto &[name, headerSize, rowSize, isNeeded] : tables) {
        const Box *box = table.find(name);
        if (!box && !isNeeded)
            continue;
        const bool hasRows = box && !(headerSize == 12 && box->u32At(4) != 0);
        if (!box || box->content.size() < headerSize ||
            (hasRows && box->u32At(headerSize - 4) > (box->content.size() - headerSize) / rowSize))
            return false;
    }
    const Box *descriptions = table.find("stsd"), *runs = table.find("stsc");
    const quint32 runCount = runs->u32At(4);
    return descriptions && !descriptions->children.empty() &&
           descriptions->u32At(4) == descriptions->children.size() && runCount > 0 &&
           runs->u32At(qsizetype(runCount) * 12 - 4) <= readChunkOffsets(table).size();
}

static bool areReferencesWhole(const Box *references) {
    if (!references)
        return false;
    BigEndianReader reader(references->content);
    reader.skip(4);
    const quint32 count = reader.u32();
    for (quint32 i = 0; i < count && reader.ok(); ++i) {
        const quint32 size = reader.u32();
        reader.skip(size >= 12 ? qsizetype(size) - 4 : -1);
    }
    return count > 0 && reader.ok();
}

// Reads a track but for its samples. False when it isn't well formed.
static bool readTrackAndValidate(const Box &atom, ReadMediaDescription_s *track) {
    const Box *header = atom.find("tkhd");
    const Box *mediaHeader = atom.find("mdia.mdhd");
    const Box *handler = atom.find("mdia.hdlr");
    const Box *table = atom.find("mdia.minf.stbl");
    if (!header || !mediaHeader || !handler || !table || !areTablesWhole(*table) ||
        !areReferencesWhole(atom.find("mdia.minf.dinf.dref")))
        return false;
    if (header->version() > 1 || mediaHeader->version() > 1)
        return false;
    const bool isSound = handler->u32At(8) == fourCharCode("soun");
    if (!isSound && table->find("stsd.mp4a"))
        return false;

    // Version 1 has longer times.
    track->trackID = header->u32At(header->version() == 1 ? 20 : 12);
    track->sampleRate = mediaHeader->u32At(mediaHeader->version() == 1 ? 20 : 12);
    track->kind = kindOf(handler->u32At(8), *table->find("stsd"));
    if (const Box *esds = table->find("stsd.mp4a.esds"))
        readAudioConfiguration(*esds, track);
    return true;
}

// Takes the samples that the file still holds. False when none is left, or sound is missing: its frames are
// rather looked up in the media data.
static bool readWholeSamples(RepairStream &stream, ReadMediaDescription_s *track, bool *isChanged) {
    Box &table = *track->atom.find("mdia.minf.stbl");
    // A damaged table may claim any number.
    if (sampleCount(table) > stream.size())
        return false;
    track->samples = readSamples(table).value_or(std::vector<Mpeg4Sample>());
    const size_t descriptionCount = table.find("stsd")->children.size();
    const auto isDescribed = [&](const Mpeg4Sample &sample) {
        return sample.description >= 1 && sample.description <= descriptionCount;
    };
    if (track->samples.size() != sampleCount(table) || !std::ranges::all_of(track->samples, isDescribed))
        return false;
    const auto isLost = [&](const Mpeg4Sample &sample) {
        return sample.size > stream.size() || sample.offset > stream.size() - sample.size;
    };
    if (std::erase_if(track->samples, isLost) > 0) {
        if (track->kind == MediaKind::Sound)
            return false;
        writeSamples(table, track->samples);
        *isChanged = true;
    }
    return !track->samples.empty() && !(track->samples.size() == 1 && track->samples.front().size == 0);
}

// Whether the first samples are what the track's kind says.
static bool hasReadableSamples(RepairStream &stream, const ReadMediaDescription_s &track) {
    constexpr size_t checkedCount = 500;
    constexpr size_t toleratedCount = 50;
    if (track.kind == MediaKind::Other)
        return true;
    MediaDescription_s description{.kind = track.kind,
        .objectType = track.objectType,
        .channels = track.channels,
        .sampleRate = track.sampleRate};
    // Titles may hold any character where a sample is known to be one.
    const auto isText = [&](const Mpeg4Sample &sample) {
        const quint8 *length = sample.size >= 2 ? stream.bytesAt(sample.offset, 2) : nullptr;
        return length && quint32(qFromBigEndian<quint16>(length)) + 2 <= sample.size;
    };
    const size_t count = std::min(checkedCount, track.samples.size());
    // Wherever the table of sizes was overwritten with zeros, players lose sound.
    size_t badCount = track.kind == MediaKind::Sound
                          ? size_t(std::ranges::count(track.samples, 0u, &Mpeg4Sample::size))
                          : 0;
    BitReader_s reader(&stream);
    for (size_t i = 0; i < count && badCount <= toleratedCount; ++i) {
        if (track.kind == MediaKind::ChapterText) {
            badCount += !isText(track.samples[i]);
            continue;
        }
        const quint64 end = track.samples[i].offset + track.samples[i].size;
        for (quint64 position = track.samples[i].offset; position < end;) {
            BRSetReaderPosition(&reader, position * 8);
            const int length = lengthOfFrame(&reader, description);
            if (length < 0) {
                ++badCount;
                break;
            }
            position += quint64(length);
        }
    }
    return badCount <= toleratedCount && badCount < count;
}

// The movie atom has to lead to another root atom or to the end of the file. Else it reaches as far as it
// can.
static bool correctMovieSize(MP4File_s &file) {
    AtomHeader_s next;
    const quint64 end = file.moov.end();
    if (end == file.stream.size())
        return true;
    if (readAtomHeaderFrom(file.stream, end, &next)) {
        const bool isInside =
            next.identifier == fourCharCode("trak") || next.identifier == fourCharCode("udta");
        const bool fits = next.size >= AtomHeaderSize && next.size <= file.stream.size() - end;
        // Media data has no size while it grows.
        if (next.identifier == fourCharCode("mdat") || (fits && !isInside))
            return true;
    }
    file.moov.size =
        (file.mdat.offset > file.moov.offset ? file.mdat.offset : file.stream.size()) - file.moov.offset;
    return file.writeHeader(file.moov.offset, fourCharCode("moov"), file.moov.size);
}

bool MP4FileFindAndRepairSubatoms_moov(MP4File_s &file, SalvagedMovie *movie, Progress_s *parent) {
    RepairStream &stream = file.stream;
    quint64 offset = file.moov.isFound() ? file.moov.offset + AtomHeaderSize : file.ftypSize;
    quint64 end = stream.size();
    const std::optional<Box> header = readAtom(stream, offset, fourCharCode("mvhd"));
    if (header) {
        movie->timeScale = header->u32At(header->version() == 1 ? 20 : 12);
        if (!correctMovieSize(file))
            return false;
        end = file.moov.end();
    }

    Progress_s progress;
    ProgressInit(&progress, 1000, parent);
    const auto search = [&](AtomID identifier, quint64 from) {
        ProgressBecomeCurrentWithPendingUnitCount(&progress, 500);
        AtomHeader_s found;
        return findValidAtomNamed(stream, identifier, from, end, &found, &progress);
    };
    bool hasSound = false, isChanged = false, isFragmented = false;
    // Without its header, the place of the movie atom says nothing about its tracks.
    bool isLost = !header;
    for (AtomHeader_s atom; offset + AtomHeaderSize <= end; offset += atom.size) {
        if (isLost || !readAtomHeaderFrom(stream, offset, &atom) || atom.size < AtomHeaderSize ||
            atom.size > end - offset) {
            // A damaged atom hides those behind it.
            const auto next =
                hasSound && !header ? std::nullopt : search(fourCharCode("trak"), offset + !isLost);
            const quint64 gap = next.value_or(end) - offset;
            if (header && gap >= AtomHeaderSize && !file.writeHeader(offset, fourCharCode("free"), gap))
                return false;
            // No atom fits there that would lead players on.
            isChanged |= gap < AtomHeaderSize;
            isLost = false;
            if (!next || !readAtomHeaderFrom(stream, *next, &atom))
                break;
            offset = *next;
        }
        if (atom.identifier == fourCharCode("udta") && !movie->userData)
            movie->userData = readAtom(stream, offset, atom.identifier);
        isFragmented |= atom.identifier == fourCharCode("mvex");
        if (atom.identifier != fourCharCode("trak"))
            continue;
        ReadMediaDescription_s track{.atom = readAtom(stream, offset, atom.identifier).value_or(Box())};
        if (readTrackAndValidate(track.atom, &track) && readWholeSamples(stream, &track, &isChanged) &&
            hasReadableSamples(stream, track)) {
            hasSound |= track.kind == MediaKind::Sound;
            movie->isFine |= header && track.kind == MediaKind::Sound && track.channels != 0;
            movie->tracks.push_back(std::move(track));
        } else if (!file.writeHeader(offset, fourCharCode("free"), atom.size)) {
            return false;
        }
    }
    if (isFragmented) {
        // The movie describes only the beginning of the sound.
        std::erase_if(movie->tracks,
            [](const ReadMediaDescription_s &track) { return track.kind == MediaKind::Sound; });
        isChanged = true;
    }
    movie->isFine &= !isChanged;
    if (!movie->isFine && !movie->userData && !progress.isStopRequested) {
        end = stream.size();
        if (const auto found = search(fourCharCode("udta"), file.ftypSize))
            movie->userData = readAtom(stream, *found, fourCharCode("udta"));
    }
    return !progress.isStopRequested;
}

quint32 findDescribedSampleRate(MP4File_s &file, Progress_s *parent) {
    constexpr quint32 entrySize = 32;
    const quint64 end = file.stream.size();
    quint64 from = file.ftypSize;
    while (const auto found = findIdentifier(file.stream, fourCharCode("mp4a"), from, end, parent)) {
        from = *found + 1;
        // The letters, six zeros, the data reference, and behind other fields the rate in 16.16 bits.
        const quint8 *entry = file.stream.bytesAt(*found, entrySize);
        if (!entry)
            break;
        const quint32 sampleRate = qFromBigEndian<quint16>(entry + 28);
        if (qFromBigEndian<quint32>(entry + 4) == 0 && qFromBigEndian<quint32>(entry + 8) == 1 &&
            AACSampleRateIndexFor(sampleRate) != 15)
            return sampleRate;
    }
    return 0;
}
