#include "SonveraShared/AudioFiles/Repair/MovieRebuild.h"

#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"
#include "SonveraShared/AudioFiles/Repair/RawMediaScan.h"
#include "SonveraShared/AudioFiles/Repair/SalvagedTrack.h"

#include <algorithm>
#include <cmath>
#include <set>

// Without a movie header, the units of its tracks' durations follow from the tracks.
static quint32 timeScaleOf(const SalvagedMovie &movie) {
    if (movie.timeScale)
        return movie.timeScale;
    quint32 longest = 0, timeScale = 0;
    for (const SalvagedTrack &track : movie.tracks) {
        const Box *header = track.atom.find("tkhd"), *media = track.atom.find("mdia.mdhd");
        if (header->version() == 1 || media->version() == 1 || header->u32At(20) <= longest ||
            !media->u32At(16))
            continue;
        longest = header->u32At(20);
        timeScale = quint32(std::lround(double(longest) * media->u32At(12) / media->u32At(16)));
    }
    return timeScale;
}

// Gives every track a number of its own, and the sound the numbers of its chapters.
static quint32 numberTracks(SalvagedMovie &old, std::vector<MediaDescription> &rebuilt) {
    std::set<quint32> taken{0};
    // The old sound may name chapters that were lost and are now found.
    std::vector<quint32> expected;
    const auto freeID = [&] {
        for (quint32 trackID : expected)
            if (taken.insert(trackID).second)
                return trackID;
        quint32 trackID = 1;
        while (!taken.insert(trackID).second)
            ++trackID;
        return trackID;
    };
    std::vector<quint32> chapters;
    for (SalvagedTrack &track : old.tracks) {
        if (!taken.insert(track.trackID).second) {
            track.trackID = freeID();
            Box *header = track.atom.find("tkhd");
            header->setU32At(header->version() == 1 ? 20 : 12, track.trackID);
        }
        if (track.kind == MediaKind::ChapterText || track.kind == MediaKind::Picture)
            chapters.push_back(track.trackID);
    }
    for (const SalvagedTrack &track : old.tracks)
        if (const Box *references = track.atom.find("tref.chap");
            references && track.kind == MediaKind::Sound)
            for (BigEndianReader reader(references->content); reader.left() >= 4;)
                expected.push_back(reader.u32());
    for (MediaDescription &track : rebuilt) {
        track.trackID = freeID();
        if (track.kind != MediaKind::Sound)
            chapters.push_back(track.trackID);
    }
    for (MediaDescription &track : rebuilt)
        if (track.kind == MediaKind::Sound)
            track.chapterReferences = chapters;
    for (SalvagedTrack &track : old.tracks)
        if (track.isRenewed && !track.atom.find("tref"))
            for (quint32 chapter : chapters)
                addReference(track.atom, fourCharCode("chap"), chapter);
    return *taken.rbegin() + 1;
}

// Leaves to the old tracks what is theirs: their kind, or their samples where they have no kind.
static void removeSalvaged(const SalvagedMovie &old, std::vector<MediaDescription> &rebuilt) {
    std::set<quint64> taken;
    for (const SalvagedTrack &track : old.tracks) {
        if (track.kind == MediaKind::Other)
            for (const Mpeg4Sample &sample : track.samples)
                taken.insert(sample.offset);
        std::erase_if(rebuilt, [&](const MediaDescription &other) { return other.kind == track.kind; });
    }
    for (MediaDescription &track : rebuilt) {
        if (track.kind == MediaKind::Sound)
            continue;
        size_t kept = 0;
        for (size_t i = 0; i < track.sampleOffsets.size(); ++i) {
            if (taken.contains(track.sampleOffsets[i]))
                continue;
            track.sampleOffsets[kept] = track.sampleOffsets[i];
            track.sampleSizes[kept++] = track.sampleSizes[i];
        }
        track.sampleOffsets.resize(kept);
        track.sampleSizes.resize(kept);
    }
    std::erase_if(rebuilt, [](const MediaDescription &track) { return track.sampleOffsets.empty(); });
}

template <class Visit>
static void forEachSample(
    const SalvagedMovie &old, const std::vector<MediaDescription> &rebuilt, Visit visit) {
    for (const SalvagedTrack &track : old.tracks)
        for (const Mpeg4Sample &sample : track.samples)
            visit(sample.offset, sample.size);
    for (const MediaDescription &track : rebuilt)
        for (size_t i = 0; i < track.sampleOffsets.size(); ++i)
            visit(track.sampleOffsets[i], track.sampleSizes[i]);
}

// Forgets the later media data atoms that no track uses.
static void dropUnusedMedia(
    M4AFile &file, const SalvagedMovie &old, const std::vector<MediaDescription> &rebuilt) {
    std::vector<AtomPlace> used;
    forEachSample(old, rebuilt, [&](quint64 offset, quint32) {
        const auto holdsSample = [&](const AtomPlace &mdat) {
            return offset > mdat.offset && offset < mdat.end();
        };
        if (holdsSample(file.mdat) || std::ranges::any_of(used, holdsSample))
            return;
        const auto found = std::ranges::find_if(file.laterMdats, holdsSample);
        if (found != file.laterMdats.end())
            used.push_back(*found);
    });
    file.laterMdats = std::move(used);
}

// Writes a filler over what isn't media: an atom, or where that doesn't fit, frames that end where they
// begin.
static bool fillMedia(M4AFile &file, quint64 offset, quint64 size) {
    if (size >= AtomHeaderSize)
        return file.writeHeader(offset, fourCharCode("free"), size);
    return size == 0 || file.write(offset, QByteArray(qsizetype(size), '\xE0'));
}

// Cuts garbage off both ends of the media data atom.
static bool trimMedia(M4AFile &file, const SalvagedMovie &old, const std::vector<MediaDescription> &rebuilt) {
    const AtomPlace whole{file.mdat.offset, std::min(file.mdat.size, file.stream.size() - file.mdat.offset)};
    quint64 start = whole.end(), end = whole.offset + AtomHeaderSize;
    forEachSample(old, rebuilt, [&](quint64 offset, quint32 size) {
        if (offset >= whole.offset + AtomHeaderSize && offset + size <= whole.end()) {
            start = std::min(start, offset);
            end = std::max(end, offset + size);
        }
    });
    if (start >= end)
        return true;
    const quint64 before = start - AtomHeaderSize - whole.offset;
    const quint64 behind = whole.end() - end;
    AtomPlace trimmed{whole.offset, whole.size - behind};
    if (before >= AtomHeaderSize)
        trimmed = {trimmed.offset + before, trimmed.size - before};
    if (trimmed.size != file.mdat.size &&
        !file.writeHeader(trimmed.offset, fourCharCode("mdat"), trimmed.size))
        return false;
    file.mdat = trimmed;
    return fillMedia(file, before >= AtomHeaderSize ? whole.offset : whole.offset + AtomHeaderSize, before) &&
           fillMedia(file, end, behind);
}

// Follows the media data, which has moved by `distance`.
static void moveSamples(
    M4AFile &file, SalvagedMovie &old, std::vector<MediaDescription> &rebuilt, quint64 distance) {
    const quint64 from = file.mdat.offset;
    file.mdat.offset += distance;
    for (AtomPlace &mdat : file.laterMdats)
        mdat.offset += distance;
    for (MediaDescription &track : rebuilt)
        for (quint64 &offset : track.sampleOffsets)
            offset += distance;
    for (SalvagedTrack &track : old.tracks) {
        Box &table = *track.atom.find("mdia.minf.stbl");
        std::vector<quint64> offsets = readChunkOffsets(table);
        for (quint64 &offset : offsets)
            offset += offset >= from ? distance : 0;
        writeChunkOffsets(table, offsets);
    }
}

// Makes the last atom end with the file, so that another one can follow it.
static bool closeLastAtom(M4AFile &file) {
    const quint64 end = file.stream.size();
    AtomHeader header;
    for (quint64 offset = 0; readAtomHeader(file.stream, offset, &header); offset += header.size) {
        // Less than a header can't stand behind it.
        if (header.size >= AtomHeaderSize && header.size + AtomHeaderSize <= end - offset)
            continue;
        return header.size == end - offset || file.writeHeader(offset, header.identifier, end - offset);
    }
    return true;
}

// Players leave damaged tracks alone when they are free space.
static bool freeDamagedAtoms(M4AFile &file, const SalvagedMovie &old) {
    return std::ranges::all_of(old.damaged, [&](const AtomPlace &place) {
        return file.writeHeader(place.offset, fourCharCode("free"), place.size);
    });
}

// Gives the old sound the frames that the media data holds, where they are clearly more than those it knows.
// False when it can stay as it is.
static bool updateSound(SalvagedMovie &old, const MediaDescription *found) {
    SalvagedTrack *sound = old.sound();
    if (!sound)
        return true;
    const size_t foundCount = found && sound->objectType != 0 ? found->sampleOffsets.size() : 0;
    if (foundCount > sound->readableCount + toleratedLoss(foundCount)) {
        // What tells how to decode it may be damaged, too.
        if (sound->channels != found->channels || sound->sampleRate != found->sampleRate) {
            old.tracks.erase(old.tracks.begin() + (sound - old.tracks.data()));
            return true;
        }
        std::vector<Mpeg4Sample> samples;
        for (size_t i = 0; i < foundCount; ++i)
            samples.push_back({.offset = found->sampleOffsets[i], .size = found->sampleSizes[i]});
        setSoundSamples(*sound, samples, old.timeScale);
        sound->isRenewed = true;
        return true;
    }
    if (!sound->isTimed)
        setSoundSamples(*sound, std::vector(sound->samples), old.timeScale);
    return !old.isWhole;
}

static bool writeMovie(M4AFile &file, SalvagedMovie &old, std::vector<MediaDescription> &rebuilt) {
    removeSalvaged(old, rebuilt);
    dropUnusedMedia(file, old, rebuilt);
    if (!trimMedia(file, old, rebuilt))
        return false;
    MediaDescription movie{.creationTime = file.creationTime, .sampleRate = old.timeScale};
    for (const SalvagedTrack &track : old.tracks)
        movie.duration = std::max(movie.duration, trackDuration(track.atom));
    for (const MediaDescription &track : rebuilt)
        movie.duration = std::max(movie.duration, track.duration * old.timeScale / track.sampleRate);
    const quint32 nextTrackID = numberTracks(old, rebuilt);
    const auto toBytes = [&] {
        Box atom = movieAtom(movie, rebuilt);
        Box &header = atom.children.front();
        header.setU32At(header.content.size() - 4, nextTrackID);
        for (const SalvagedTrack &track : old.tracks)
            atom.children.push_back(track.atom);
        if (old.userData)
            atom.children.push_back(*old.userData);
        return atom.toBytes();
    };

    QByteArray bytes = toBytes();
    file.isFull = file.stream.size() + quint64(bytes.size()) > RepairStream::largestFile;
    if (file.isFull)
        return false;
    bool hasRoom = file.moov.isFound() && file.moov.offset < file.mdat.offset;
    forEachSample(old, rebuilt, [&](quint64 offset, quint32) { hasRoom &= offset >= file.mdat.offset; });
    if (!hasRoom) {
        if (!closeLastAtom(file))
            return false;
        file.moov = {file.stream.size(), quint64(bytes.size())};
        return file.write(file.moov.offset, bytes);
    }

    // The movie stands before the media data, which makes room where there is too little.
    const quint64 room = file.mdat.offset - file.moov.offset;
    file.moov = {file.moov.offset, quint64(bytes.size())};
    if (file.moov.size > room) {
        const quint64 from = file.mdat.offset, distance = file.moov.size - room;
        if (!file.stream.move(from, from + distance, file.stream.size() - from))
            return false;
        moveSamples(file, old, rebuilt, distance);
        bytes = toBytes();
    } else if (room - file.moov.size >= AtomHeaderSize) {
        if (!file.writeHeader(file.moov.end(), fourCharCode("free"), room - file.moov.size))
            return false;
    } else {
        bytes.append(QByteArray(qsizetype(room - file.moov.size), '\0'));
        file.moov.size = room;
        qToBigEndian(quint32(room), bytes.data());
    }
    return file.write(file.moov.offset, bytes);
}

bool repairMovie(M4AFile &file, SalvagedParts parts, const RepairProgress &progress) {
    SalvagedMovie old;
    if (!salvageMovie(file, parts, &old, progress.part(0, 0.2)))
        return false;
    file.hasOldParts = !old.tracks.empty() || !old.lostTracks.empty() || old.userData;
    const SalvagedTrack *sound = old.sound();
    if (sound)
        file.oldFrameCount = file.frameCount = sound->readableCount;
    const auto keep = [&] {
        file.duration = playedDuration(old.sound()->atom, old.timeScale);
        return freeDamagedAtoms(file, old);
    };
    if (old.isWhole && sound->readableCount == sound->samples.size())
        return keep();

    const SoundProperties known[] = {
        sound ? SoundProperties{sound->sampleRate, sound->channels} : SoundProperties(),
        {file.expectedSampleRate, file.expectedChannels},
        {findDescribedSampleRate(file, progress.part(0.2, 0.25))}};
    SoundProperties properties;
    std::vector<MediaDescription> rebuilt;
    if (!findSoundProperties(file, known, &properties, progress.part(0.25, 0.75)) ||
        !describeMedia(file, properties, &rebuilt, progress.part(0.75, 1)))
        rebuilt.clear();
    if (progress.isStopped() || (rebuilt.empty() && !(sound && sound->readableCount > 0)))
        return false;
    old.timeScale = timeScaleOf(old);
    if (!old.timeScale)
        old.timeScale = rebuilt.empty() ? sound->sampleRate : rebuilt.front().sampleRate;
    if (!updateSound(old, rebuilt.empty() ? nullptr : &rebuilt.front()))
        return keep();
    if (file.hasOldParts)
        followMedia(file.stream, MovedMedia(file, rebuilt, progress), &old, progress);
    if (const SalvagedTrack *kept = old.sound()) {
        file.duration = playedDuration(kept->atom, old.timeScale);
        file.frameCount = kept->samples.size();
    } else {
        file.duration = double(rebuilt.front().duration) / rebuilt.front().sampleRate;
        file.frameCount = rebuilt.front().sampleOffsets.size();
    }
    return writeMovie(file, old, rebuilt);
}
