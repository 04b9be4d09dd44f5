#include "SonveraShared/AudioFiles/Repair/MovieRebuild.h"

#include "MPEG4/BigEndian.h"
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
    for (const ReadMediaDescription_s &track : movie.tracks) {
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
static quint32 numberTracks(SalvagedMovie &old, std::vector<MediaDescription_s> &rebuilt) {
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
    for (ReadMediaDescription_s &track : old.tracks) {
        if (!taken.insert(track.trackID).second) {
            track.trackID = freeID();
            Box *header = track.atom.find("tkhd");
            header->setU32At(header->version() == 1 ? 20 : 12, track.trackID);
        }
        if (track.kind == MediaKind::ChapterText || track.kind == MediaKind::Picture)
            chapters.push_back(track.trackID);
    }
    for (const ReadMediaDescription_s &track : old.tracks)
        if (const Box *references = track.atom.find("tref.chap");
            references && track.kind == MediaKind::Sound)
            for (BigEndianReader reader(references->content); reader.left() >= 4;)
                expected.push_back(reader.u32());
    for (MediaDescription_s &track : rebuilt) {
        track.trackID = freeID();
        if (track.kind != MediaKind::Sound)
            chapters.push_back(track.trackID);
    }
    for (MediaDescription_s &track : rebuilt)
        if (track.kind == MediaKind::Sound)
            track.chapterReferences = chapters;
    return *taken.rbegin() + 1;
}

// Leaves to the old tracks what is theirs: their kind, or their samples where they have no kind.
static void removeSalvaged(const SalvagedMovie &old, std::vector<MediaDescription_s> &rebuilt) {
    std::set<quint64> taken;
    for (const ReadMediaDescription_s &track : old.tracks) {
        if (track.kind == MediaKind::Other)
            for (const Mpeg4Sample &sample : track.samples)
                taken.insert(sample.offset);
        std::erase_if(rebuilt, [&](const MediaDescription_s &other) { return other.kind == track.kind; });
    }
    for (MediaDescription_s &track : rebuilt) {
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
    std::erase_if(rebuilt, [](const MediaDescription_s &track) { return track.sampleOffsets.empty(); });
}

template <class Visit>
static void forEachSample(
    const SalvagedMovie &old, const std::vector<MediaDescription_s> &rebuilt, Visit visit) {
    for (const ReadMediaDescription_s &track : old.tracks)
        for (const Mpeg4Sample &sample : track.samples)
            visit(sample.offset, sample.size);
    for (const MediaDescription_s &track : rebuilt)
        for (size_t i = 0; i < track.sampleOffsets.size(); ++i)
            visit(track.sampleOffsets[i], track.sampleSizes[i]);
}

// Forgets the later media data atoms that no track uses.
static void dropUnusedMedia(
    MP4File_s &file, const SalvagedMovie &old, const std::vector<MediaDescription_s> &rebuilt) {
    std::vector<ReadAtom_s> used;
    forEachSample(old, rebuilt, [&](quint64 offset, quint32) {
        const auto holdsSample = [&](const ReadAtom_s &mdat) {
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
static bool fillMedia(MP4File_s &file, quint64 offset, quint64 size) {
    if (size >= AtomHeaderSize)
        return file.writeHeader(offset, fourCharCode("free"), size);
    return size == 0 || file.write(offset, QByteArray(qsizetype(size), '\xE0'));
}

// Cuts garbage off both ends of the media data atom.
static bool trimMedia(
    MP4File_s &file, const SalvagedMovie &old, const std::vector<MediaDescription_s> &rebuilt) {
    const ReadAtom_s whole{file.mdat.offset, std::min(file.mdat.size, file.stream.size() - file.mdat.offset)};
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
    ReadAtom_s trimmed{whole.offset, whole.size - behind};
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
    MP4File_s &file, SalvagedMovie &old, std::vector<MediaDescription_s> &rebuilt, quint64 distance) {
    const quint64 from = file.mdat.offset;
    file.mdat.offset += distance;
    for (ReadAtom_s &mdat : file.laterMdats)
        mdat.offset += distance;
    for (MediaDescription_s &track : rebuilt)
        for (quint64 &offset : track.sampleOffsets)
            offset += distance;
    for (ReadMediaDescription_s &track : old.tracks) {
        Box &table = *track.atom.find("mdia.minf.stbl");
        std::vector<quint64> offsets = readChunkOffsets(table);
        for (quint64 &offset : offsets)
            offset += offset >= from ? distance : 0;
        writeChunkOffsets(table, offsets);
    }
}

// Makes the last atom end with the file, so that another one can follow it.
static bool closeLastAtom(MP4File_s &file) {
    const quint64 end = file.stream.size();
    AtomHeader_s header;
    for (quint64 offset = 0; readAtomHeaderFrom(file.stream, offset, &header); offset += header.size) {
        // Less than a header can't stand behind it.
        if (header.size >= AtomHeaderSize && header.size + AtomHeaderSize <= end - offset)
            continue;
        return header.size == end - offset || file.writeHeader(offset, header.identifier, end - offset);
    }
    return true;
}

static bool writeMovie(MP4File_s &file, SalvagedMovie &old, std::vector<MediaDescription_s> &rebuilt) {
    // The media data has told how many channels there are, and that is more than such a track does.
    std::erase_if(old.tracks, [](const ReadMediaDescription_s &track) {
        return track.kind == MediaKind::Sound && track.channels == 0;
    });
    MediaDescription_s movie{.creationTime = file.creationTime,
        .duration = rebuilt.front().duration,
        .sampleRate = rebuilt.front().sampleRate};
    removeSalvaged(old, rebuilt);
    dropUnusedMedia(file, old, rebuilt);
    if (!trimMedia(file, old, rebuilt))
        return false;
    if (const quint32 timeScale = timeScaleOf(old)) {
        movie.duration = movie.duration * timeScale / movie.sampleRate;
        movie.sampleRate = timeScale;
    }
    const quint32 nextTrackID = numberTracks(old, rebuilt);
    const auto toBytes = [&] {
        Box atom = addAtom_moov(movie, rebuilt);
        atom.children.front().setU32At(96, nextTrackID);
        for (const ReadMediaDescription_s &track : old.tracks)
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

    // It stands before the media data, which makes room where there is too little.
    const quint64 room = file.mdat.offset - file.moov.offset;
    file.moov.size = quint64(bytes.size());
    if (file.moov.size > room) {
        const quint64 from = file.mdat.offset, distance = file.moov.size - room;
        if (!copyFromOffsetToOffset(file.stream, from, from + distance, file.stream.size() - from))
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

bool MP4FileFindAndRepairAtom_moov(MP4File_s &file, Progress_s *parent) {
    Progress_s progress;
    ProgressInit(&progress, 8000, parent);
    SalvagedMovie old;
    ProgressBecomeCurrentWithPendingUnitCount(&progress, 1000);
    if (!MP4FileFindAndRepairSubatoms_moov(file, &old, &progress) || !ProgressResignCurrent(&progress))
        return false;
    if (!old.isFine) {
        std::vector<MediaDescription_s> rebuilt;
        ProgressBecomeCurrentWithPendingUnitCount(&progress, 0);
        const quint32 knownSampleRates[] = {
            file.expectedSampleRate, findDescribedSampleRate(file, &progress)};
        AudioProperties_s properties;
        ProgressBecomeCurrentWithPendingUnitCount(&progress, 6000);
        if (!MP4FileComputeAudioPropertiesFromRawData(file, knownSampleRates, &properties, &progress) ||
            !ProgressResignCurrent(&progress))
            return false;
        ProgressBecomeCurrentWithPendingUnitCount(&progress, 1000);
        if (!MP4FileComputeMediaDescriptionFromRawData(file, properties, &rebuilt, &progress) ||
            !ProgressResignCurrent(&progress))
            return false;
        return writeMovie(file, old, rebuilt);
    }
    return ProgressSetCompletedUnitCount(&progress, 8000);
}
