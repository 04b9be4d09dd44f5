#include "SonveraShared/AudioFiles/Repair/SalvagedTrack.h"

#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"
#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"
#include "SonveraShared/AudioFiles/Repair/RawMediaScan.h"

#include <algorithm>
#include <cmath>

// Reads a whole atom; nothing unless it has that name and lies in the file.
static std::optional<Box> readAtom(
    RepairStream &stream, quint64 offset, AtomID identifier, ReadingBudget &budget) {
    // A day of the shortest frames fits, and a damaged size doesn't take all memory.
    constexpr quint64 largest = 256 << 20;
    AtomHeader header;
    if (!readAtomHeader(stream, offset, &header) || header.identifier != identifier ||
        header.size < AtomHeaderSize || header.size > std::min(largest, stream.size() - offset))
        return {};
    QByteArray bytes(qsizetype(header.size), Qt::Uninitialized);
    if (stream.read(offset, bytes.data(), header.size) != qint64(header.size))
        return {};
    return Box::parse(bytes, budget);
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

static void readAudioConfiguration(const Box &esds, SalvagedTrack *track) {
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
    const int frequency = configuration >> 7 & 15;
    if (!reader.ok() || frequency >= AACSamplingFrequencyCount)
        return;
    track->objectType = quint8(configuration >> 11);
    track->sampleRate = AACSamplingFrequencies[frequency];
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
    const Box *runs = table.find("stsc");
    const quint32 runCount = runs->u32At(4);
    return runCount > 0 && runs->u32At(qsizetype(runCount) * 12 - 4) <= readChunkOffsets(table).size();
}

// How many samples the chunks take, as the runs of them say.
static quint64 chunkCapacity(const Box &table) {
    const Box &runs = *table.find("stsc");
    const auto valueAt = [&](quint32 run, int column) {
        return quint64(runs.u32At(8 + qsizetype(run) * 12 + column * 4));
    };
    const quint32 count = runs.u32At(4);
    quint64 capacity = 0;
    for (quint32 run = 0; run < count; ++run) {
        const quint64 next = run + 1 < count ? valueAt(run + 1, 0) : readChunkOffsets(table).size() + 1;
        capacity += next > valueAt(run, 0) ? (next - valueAt(run, 0)) * valueAt(run, 1) : 0;
    }
    return capacity;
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

// Reads a track but for its samples, and corrects what players refuse. False when it isn't well formed.
static bool readDescription(SalvagedTrack *track, bool *isChanged) {
    Box &atom = track->atom;
    const Box *header = atom.find("tkhd");
    const Box *mediaHeader = atom.find("mdia.mdhd");
    const Box *handler = atom.find("mdia.hdlr");
    Box *table = atom.find("mdia.minf.stbl");
    Box *descriptions = table ? table->find("stsd") : nullptr;
    if (!header || !mediaHeader || !handler || !descriptions || descriptions->children.empty())
        return false;
    if (header->version() > 1 || mediaHeader->version() > 1)
        return false;
    const BoxType type = trackTypeOf(atom);
    if (type != fourCharCode("soun") && table->find("stsd.mp4a"))
        return false;

    track->trackID = trackIDOf(atom);
    track->sampleRate = trackTimescale(atom);
    track->kind = kindOf(type, *table->find("stsd"));
    if (const Box *esds = table->find("stsd.mp4a.esds"))
        readAudioConfiguration(*esds, track);
    if (table->find("stsd.mp4a") && track->objectType == 0)
        return false;
    if (descriptions->u32At(4) != descriptions->children.size()) {
        descriptions->setU32At(4, quint32(descriptions->children.size()));
        *isChanged = true;
    }
    if (!areReferencesWhole(atom.find("mdia.minf.dinf.dref"))) {
        Box &information = *atom.find("mdia.minf");
        information.removeChildren(fourCharCode("dinf"));
        const auto behind = std::ranges::find(information.children, fourCharCode("stbl"), &Box::type);
        information.children.insert(behind, dinfAtom());
        *isChanged = true;
    }
    return true;
}

// False when the tables contradict each other.
static bool readAllSamples(RepairStream &stream, SalvagedTrack *track, ReadingBudget &budget) {
    Box &table = *track->atom.find("mdia.minf.stbl");
    // A damaged table may claim any number.
    if (!areTablesWhole(table) || sampleCount(table) > stream.size())
        return false;
    track->samples = readSamples(table, budget).value_or(std::vector<Mpeg4Sample>());
    const size_t descriptionCount = table.find("stsd")->children.size();
    const auto isDescribed = [&](const Mpeg4Sample &sample) {
        return sample.description >= 1 && sample.description <= descriptionCount;
    };
    return track->samples.size() == sampleCount(table) && std::ranges::all_of(track->samples, isDescribed);
}

// Keeps the samples that the file still holds. False when none is left.
static bool dropLostSamples(RepairStream &stream, SalvagedTrack *track, bool *isChanged) {
    const auto isLost = [&](const Mpeg4Sample &sample) {
        return sample.size > stream.size() || sample.offset > stream.size() - sample.size;
    };
    if (std::erase_if(track->samples, isLost) > 0) {
        writeSamples(*track->atom.find("mdia.minf.stbl"), track->samples);
        *isChanged = true;
    }
    return !track->samples.empty() && !(track->samples.size() == 1 && track->samples.front().size == 0);
}

// Counts the samples that are what the track's kind says. Only the first ones of other tracks than sound.
static void countReadableSamples(RepairStream &stream, SalvagedTrack *track, const RepairProgress &progress) {
    constexpr size_t checkedCount = 500;
    const std::vector<Mpeg4Sample> &samples = track->samples;
    track->readableCount = samples.size();
    const bool isSound = track->kind == MediaKind::Sound;
    if (track->kind == MediaKind::Other || (isSound && track->objectType == 0))
        return;
    MediaDescription description{.kind = track->kind,
        .objectType = track->objectType,
        .channels = track->channels,
        .sampleRate = track->sampleRate};
    // Titles may hold any character where a sample is known to be one.
    const auto isText = [&](const Mpeg4Sample &sample) {
        const quint8 *length = sample.size >= 2 ? stream.bytesAt(sample.offset, 2) : nullptr;
        return length && quint32(qFromBigEndian<quint16>(length)) + 2 <= sample.size;
    };
    BitReader reader(stream);
    const auto isReadable = [&](const Mpeg4Sample &sample) {
        if (track->kind == MediaKind::ChapterText)
            return isText(sample);
        const quint64 end = sample.offset + sample.size;
        quint64 position = sample.offset;
        while (position < end) {
            reader.setPosition(position * 8);
            const int length = lengthOfFrame(reader, description);
            if (length <= 0)
                return false;
            position += quint64(length);
        }
        return position == end && sample.size > 0;
    };
    const size_t count = isSound ? samples.size() : std::min(checkedCount, samples.size());
    for (size_t i = 0; i < count && progress.report(i, count); ++i)
        track->readableCount -= !isReadable(samples[i]);
}

static bool isNear(double value, double expected) {
    return std::abs(value - expected) <= expected / 10 + 0.1;
}

double playedDuration(const Box &track, quint32 movieTimeScale) {
    const double duration = double(mediaDuration(track)) / std::max<quint32>(trackTimescale(track), 1);
    const std::vector<Mpeg4Edit> edits = editsOf(track);
    if (edits.empty() || movieTimeScale == 0)
        return duration;
    double played = 0;
    for (const Mpeg4Edit &edit : edits)
        if (edit.mediaStart >= 0) {
            const double start = double(edit.mediaStart) / std::max<quint32>(trackTimescale(track), 1);
            played += std::clamp(duration - start, 0.0, double(edit.duration) / movieTimeScale);
        }
    return played;
}

// Whether the times of sound agree with each other and with its frames. What an edit list hides may be meant
// to be hidden, but hardly all of it.
static bool hasRightTimes(const SalvagedTrack &track, quint32 movieTimeScale) {
    constexpr double frameDuration = 1024;
    const quint32 timeScale = trackTimescale(track.atom);
    if (track.samples.empty() || timeScale == 0 || movieTimeScale == 0)
        return false;
    std::vector<quint32> durations;
    quint64 total = 0;
    for (const Mpeg4Sample &sample : track.samples) {
        durations.push_back(sample.duration);
        total += sample.duration;
    }
    const auto middle = durations.begin() + qsizetype(durations.size() / 2);
    std::ranges::nth_element(durations, middle);
    const double duration = double(total) / timeScale;
    if (!isNear(double(mediaDuration(track.atom)) / timeScale, duration) ||
        (track.objectType != 0 &&
            std::abs(*middle * double(track.sampleRate) / timeScale / frameDuration - 1) > 0.1))
        return false;
    double edited = 0;
    for (const Mpeg4Edit &edit : editsOf(track.atom))
        edited += edit.mediaStart >= 0 ? double(edit.duration) / movieTimeScale : 0;
    const double played = playedDuration(track.atom, movieTimeScale);
    return played > duration / 10 && (edited == 0 || isNear(played, edited));
}

void setSoundSamples(SalvagedTrack &track, const std::vector<Mpeg4Sample> &samples, quint32 movieTimeScale) {
    constexpr quint32 frameDuration = 1024;
    // Encoders begin with up to three frames that aren't heard.
    constexpr qint64 longestPriming = 3 * frameDuration;
    const std::vector<Mpeg4Edit> edits = editsOf(track.atom);
    track.samples = samples;
    quint64 duration = 0;
    for (Mpeg4Sample &sample : track.samples)
        duration += track.objectType != 0 ? sample.duration = frameDuration : sample.duration;

    Box &media = *track.atom.find("mdia"), &information = *media.find("minf"),
        &table = *information.find("stbl");
    for (Box *damaged : {&track.atom, &media, &information, &table})
        damaged->tail.clear();
    std::erase_if(table.children, [](const Box &child) { return child.type != fourCharCode("stsd"); });
    writeSamples(table, track.samples);
    Box &header = *media.find("mdhd");
    header.setU32At(header.version() == 1 ? 20 : 12, track.sampleRate);
    setMediaDuration(track.atom, duration);

    const qint64 start = edits.empty() ? 0 : edits.front().mediaStart;
    const quint64 heard = duration - quint64(start > 0 && start <= longestPriming ? start : 0);
    const quint64 shown = heard * movieTimeScale / std::max<quint32>(track.sampleRate, 1);
    setEdits(track.atom, {});
    if (heard < duration)
        setEdits(track.atom, {{.duration = shown, .mediaStart = start}});
    setTrackDuration(track.atom, shown);
    track.isTimed = true;
}

SalvagedTrack *SalvagedMovie::sound() {
    const auto found = std::ranges::find(tracks, MediaKind::Sound, &SalvagedTrack::kind);
    return found == tracks.end() ? nullptr : &*found;
}

// The movie atom has to lead to another root atom or to the end of the file. Else it reaches as far as it
// can.
static bool correctMovieSize(M4AFile &file) {
    AtomHeader next;
    const quint64 end = file.moov.end();
    if (end == file.stream.size())
        return true;
    if (readAtomHeader(file.stream, end, &next)) {
        const bool isInside =
            next.identifier == fourCharCode("trak") || next.identifier == fourCharCode("udta");
        const bool fits = next.size >= AtomHeaderSize && next.size <= file.stream.size() - end;
        // Media data has no size while it grows.
        if (next.identifier == fourCharCode("mdat") || (fits && !isInside))
            return true;
    }
    return file.resizeMovie(
        (file.mdat.offset > file.moov.offset ? file.mdat.offset : file.stream.size()) - file.moov.offset);
}

static bool isMostlyReadable(const SalvagedTrack &track) {
    constexpr size_t toleratedCount = 50;
    return track.readableCount > 0 && track.samples.size() - track.readableCount <= toleratedCount;
}

// Takes over a track if it's good. For sound it's enough to know how to decode it.
static bool salvageTrack(RepairStream &stream, ReadingBudget &budget, SalvagedTrack track,
    SalvagedMovie *movie, bool *isChanged, const RepairProgress &progress) {
    if (!readDescription(&track, isChanged))
        return false;
    const bool isListed = readAllSamples(stream, &track, budget);
    Box &table = *track.atom.find("mdia.minf.stbl");
    if (isListed && chunkCapacity(table) != track.samples.size()) {
        writeSamples(table, track.samples);
        *isChanged = true;
    }
    SalvagedTrack whole = track;
    const bool hasSamples = isListed && dropLostSamples(stream, &track, isChanged);
    if (hasSamples)
        countReadableSamples(stream, &track, progress);
    if (track.kind == MediaKind::Sound ? track.objectType != 0 || hasSamples
                                       : hasSamples && isMostlyReadable(track)) {
        movie->tracks.push_back(track.samples.size() < whole.samples.size() && track.kind != MediaKind::Sound
                                    ? std::move(whole)
                                    : std::move(track));
        return true;
    }
    if (isListed && track.kind != MediaKind::Sound)
        movie->lostTracks.push_back(std::move(whole));
    return false;
}

void followMedia(
    RepairStream &stream, const MovedMedia &media, SalvagedMovie *movie, const RepairProgress &progress) {
    std::vector<SalvagedTrack> tracks;
    const auto follow = [&](SalvagedTrack &track) {
        SalvagedTrack moved = track;
        for (Mpeg4Sample &sample : moved.samples)
            sample.offset += quint64(media.distanceAt(sample.offset));
        for (SalvagedTrack *candidate : {&moved, &track}) {
            bool isChanged = false;
            if (!dropLostSamples(stream, candidate, &isChanged))
                continue;
            writeSamples(*candidate->atom.find("mdia.minf.stbl"), candidate->samples);
            countReadableSamples(stream, candidate, progress);
            if (isMostlyReadable(*candidate)) {
                tracks.push_back(std::move(*candidate));
                return;
            }
        }
    };
    for (SalvagedTrack &track : movie->tracks)
        if (track.kind == MediaKind::Sound)
            tracks.push_back(std::move(track));
        else
            follow(track);
    std::ranges::for_each(movie->lostTracks, follow);
    movie->tracks = std::move(tracks);
}

// Where bytes were lost, the size of a track leads into the next one.
static bool isPartOfTrack(AtomID identifier) {
    constexpr AtomID parts[] = {fourCharCode("tkhd"), fourCharCode("edts"), fourCharCode("tref"),
        fourCharCode("mdia"), fourCharCode("mdhd")};
    return std::ranges::find(parts, identifier) != std::end(parts);
}

// The units of the movie's times may be damaged, or a track's times are.
static void checkTimes(SalvagedMovie *movie) {
    for (SalvagedTrack &track : movie->tracks) {
        if (track.kind != MediaKind::Sound || hasRightTimes(track, movie->timeScale))
            continue;
        movie->isWhole = false;
        const quint64 duration = mediaDuration(track.atom);
        const double timeScale =
            duration ? double(trackDuration(track.atom)) * trackTimescale(track.atom) / double(duration) : 0;
        if (timeScale >= 1 && timeScale < 1e6 && hasRightTimes(track, quint32(std::lround(timeScale))))
            movie->timeScale = quint32(std::lround(timeScale));
        else
            track.isTimed = false;
    }
}

bool salvageMovie(M4AFile &file, SalvagedParts parts, SalvagedMovie *movie, const RepairProgress &progress) {
    if (parts == SalvagedParts::None)
        return true;
    RepairStream &stream = file.stream;
    ReadingBudget budget(stream.size());
    quint64 offset = file.moov.isFound() ? file.moov.contentOffset() : file.ftypSize;
    quint64 end = stream.size();
    const std::optional<Box> header = readAtom(stream, offset, fourCharCode("mvhd"), budget);
    if (header) {
        movie->timeScale = header->u32At(header->version() == 1 ? 20 : 12);
        if (!correctMovieSize(file))
            return false;
        end = file.moov.end();
    }

    const auto search = [&](AtomID identifier, quint64 from) {
        AtomHeader found;
        return findValidAtomNamed(stream, identifier, from, end, &found, progress.part(0, 0.5));
    };
    bool isChanged = !header, isFragmented = false;
    // Without its header, the place of the movie atom says nothing about its tracks.
    bool isLost = !header;
    // Where the last good atom begins: when it lost bytes, the next one begins before its end.
    quint64 previous = offset;
    for (AtomHeader atom; offset + AtomHeaderSize <= end; offset += atom.size) {
        if (isLost || !readAtomHeader(stream, offset, &atom) || atom.size < AtomHeaderSize ||
            atom.size > end - offset || isPartOfTrack(atom.identifier)) {
            // A damaged atom hides those behind it.
            const auto next =
                movie->sound() && !header ? std::nullopt : search(fourCharCode("trak"), previous + !isLost);
            const quint64 reached = next.value_or(end);
            // Where no atom fits that would lead players on, the movie has to be written anew.
            if (reached >= offset + AtomHeaderSize)
                movie->damaged.push_back({offset, reached - offset});
            else
                isChanged = true;
            isLost = false;
            if (!next || !readAtomHeader(stream, *next, &atom))
                break;
            offset = *next;
        }
        previous = offset;
        if (atom.identifier == fourCharCode("udta") && !movie->userData)
            movie->userData = readAtom(stream, offset, atom.identifier, budget);
        isFragmented |= atom.identifier == fourCharCode("mvex");
        if (atom.identifier == fourCharCode("trak") &&
            !salvageTrack(stream, budget,
                {.atom = readAtom(stream, offset, atom.identifier, budget).value_or(Box())}, movie,
                &isChanged, progress.part(0.5, 1)))
            movie->damaged.push_back({offset, atom.size});
        if (progress.isStopped())
            return false;
    }
    // The movie of a fragmented file describes only the beginning of the sound.
    if (isFragmented || parts == SalvagedParts::AllButSound) {
        std::erase_if(
            movie->tracks, [](const SalvagedTrack &track) { return track.kind == MediaKind::Sound; });
        isChanged = true;
    }
    movie->isWhole = !isChanged && movie->sound();
    checkTimes(movie);
    if (!movie->isWhole && !movie->userData) {
        end = stream.size();
        if (const auto found = search(fourCharCode("udta"), file.ftypSize))
            movie->userData = readAtom(stream, *found, fourCharCode("udta"), budget);
    }
    return !progress.isStopped();
}

quint32 findDescribedSampleRate(M4AFile &file, const RepairProgress &progress) {
    constexpr quint32 entrySize = 32;
    const auto search = [&](AtomID identifier, auto sampleRateIn) {
        quint64 from = file.ftypSize;
        while (
            const auto found = findIdentifier(file.stream, identifier, from, file.stream.size(), progress)) {
            from = *found + 1;
            const quint8 *entry = file.stream.bytesAt(*found, entrySize);
            if (!entry)
                break;
            if (const quint32 sampleRate = sampleRateIn(entry); sampleRateIndexOf(sampleRate) != 15)
                return sampleRate;
        }
        return 0u;
    };
    // The letters, six zeros, the data reference, and behind other fields the rate in 16.16 bits.
    const quint32 described = search(fourCharCode("mp4a"), [](const quint8 *entry) -> quint32 {
        const bool isEntry =
            qFromBigEndian<quint32>(entry + 4) == 0 && qFromBigEndian<quint32>(entry + 8) == 1;
        return isEntry ? qFromBigEndian<quint16>(entry + 28) : 0;
    });
    if (described)
        return described;
    // Times of sound are mostly counted in its samples.
    return search(fourCharCode("mdhd"), [](const quint8 *header) {
        const quint32 sampleRate = qFromBigEndian<quint32>(header + 16);
        return sampleRateIndexOf(sampleRate) != 15 ? sampleRate : qFromBigEndian<quint32>(header + 24);
    });
}
