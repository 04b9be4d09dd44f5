#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"

#include "MPEG4/Document.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Date.h"
#include "SonveraShared/AudioFiles/Repair/MovieRebuild.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

#include <QtEndian>

#include <algorithm>
#include <cmath>

// In smaller files the media data may lie anywhere.
static constexpr quint64 smallFile = 8000;

static quint32 creationTimeOf(const QString &path) {
    constexpr double secondsFrom1904To1970 = 2082844800;
    const QVariantMap attributes = FileManager::defaultManager().attributesOfItem(path);
    QVariant date = attributes.value(FileAttribute::creationDate);
    if (!date.isValid())
        date = attributes.value(FileAttribute::modificationDate);
    return quint32(
        std::clamp(date.value<Date>().secondsSince1970() + secondsFrom1904To1970, 0.0, double(~0u)));
}

// Media data makes up most of a memo and begins near its start.
static bool isPlausibleMdat(const M4AFile &file, quint64 offset) {
    const quint64 size = file.stream.size();
    return size <= smallFile || (offset <= size / 2 && size - offset >= size / 2);
}

// Finds media data whose header can't be reached from atom to atom. False when the progress asked to stop.
static bool findExistingMdat(M4AFile &file, const RepairProgress &progress) {
    const quint64 end = file.stream.size();
    AtomHeader header;
    const auto first =
        findAtomNamed(file.stream, fourCharCode("mdat"), file.ftypSize, end, &header, progress.part(0, 0.5));
    if (!first)
        return !progress.isStopped();
    if (isPlausibleMdat(file, *first) && isValidAtomAt(file.stream, *first, end)) {
        file.mdat = {*first, header.size, header.headerSize};
        return true;
    }
    const auto valid = findValidAtomNamed(
        file.stream, fourCharCode("mdat"), *first + AtomHeaderSize, end, &header, progress.part(0.5, 1));
    if (valid && isPlausibleMdat(file, *valid))
        file.mdat = {*valid, header.size, header.headerSize};
    else if (isPlausibleMdat(file, *first))
        file.mdat = {*first, 0};
    return !progress.isStopped();
}

// Media data that begins where a long run of zeros ends: the space that was left for a movie atom.
static bool findMdatBehindZeros(M4AFile &file, const RepairProgress &progress) {
    constexpr quint64 shortestRun = 100;
    const quint64 end = file.stream.size();
    const auto first = findNonZero(file.stream, shortestRun, file.ftypSize + AtomHeaderSize, end, progress);
    if (!first)
        return false;
    const quint64 offset = *first - AtomHeaderSize;
    if (file.moov.isFound() && offset <= file.moov.offset + shortestRun)
        return false;
    file.mdat = {offset, end - offset};
    return file.writeHeader(file.ftypSize, fourCharCode("free"), offset - file.ftypSize) &&
           file.writeHeader(offset, fourCharCode("mdat"), file.mdat.size);
}

// Notes the root atoms from `offset` on, as far as their sizes lead.
static void locateRootAtoms(M4AFile &file, quint64 offset) {
    file.laterMdats.clear();
    for (AtomHeader header; readAtomHeader(file.stream, offset, &header); offset += header.size) {
        const AtomPlace place{offset, header.size, header.headerSize};
        if (header.identifier == fourCharCode("moov") && !file.moov.isFound())
            file.moov = place;
        else if (header.identifier == fourCharCode("mdat") && !file.mdat.isFound())
            file.mdat = place;
        else if (header.identifier == fourCharCode("mdat"))
            file.laterMdats.push_back(place);
        if (header.size < AtomHeaderSize)
            break;
    }
}

// Where the movie atom behind the media lies, if only its own name and size are damaged. Free space may have
// former ones, whose titles were cleared.
static std::optional<quint64> findUnnamedMovie(M4AFile &file) {
    quint64 offset = file.mdat.end();
    for (AtomHeader header, first; readAtomHeader(file.stream, offset, &header) &&
                                   readAtomHeader(file.stream, offset + AtomHeaderSize, &first);
         offset += header.size) {
        if (header.identifier != fourCharCode("free") && first.identifier == fourCharCode("mvhd"))
            return offset;
        if (header.size < AtomHeaderSize)
            break;
    }
    return {};
}

// Afterwards the media data has its place and size, and the movie atom a place if there
// is one for it.
static bool repairRootAtoms(M4AFile &file, const RepairProgress &progress) {
    const quint64 end = file.stream.size();
    const quint8 *start = file.stream.bytesAt(0, 28);
    if (!start || qFromBigEndian<quint32>(start + 4) != fourCharCode("ftyp") ||
        qFromBigEndian<quint32>(start + 8) != fourCharCode("M4A "))
        return false;
    file.ftypSize = qFromBigEndian<quint32>(start);
    if (file.ftypSize < 16 || file.ftypSize > end)
        return false;
    // The recorder notes the rate here until it's done, and how more than two channels are arranged.
    const quint32 noted = qFromBigEndian<quint32>(start + 12), rate = noted & 0xffffff;
    if (sampleRateIndexOf(rate) != 15 && noted >> 24 <= 7) {
        file.expectedSampleRate = rate;
        file.expectedChannels = quint16(noted >> 24);
        file.isUnfinished = true;
    }

    locateRootAtoms(file, 0);
    if (!file.mdat.isFound()) {
        if (!findExistingMdat(file, progress.part(0, 0.25)))
            return false;
        if (!file.mdat.isFound() && !findMdatBehindZeros(file, progress.part(0.25, 0.5))) {
            // Its header is lost, but not all that follows.
            file.mdat = {file.moov.isFound() ? file.moov.end() : file.ftypSize, 0};
        }
        if (progress.isStopped() || file.mdat.offset + AtomHeaderSize >= end)
            return false;
        if (file.moov.isFound() && file.moov.end() < file.mdat.offset) {
            const quint64 gap = file.mdat.offset - file.moov.end();
            if (gap >= AtomHeaderSize ? !file.writeHeader(file.moov.end(), fourCharCode("free"), gap)
                                      : !file.resizeMovie(file.moov.size + gap))
                return false;
        }
    }
    if (file.mdat.size < 10) {
        const auto next =
            findValidAtomFrom(file.stream, file.mdat.offset + AtomHeaderSize, end, progress.part(0.5, 0.75));
        if (progress.isStopped())
            return false;
        const quint64 size = next.value_or(end) - file.mdat.offset;
        if (size < 10) {
            findMdatBehindZeros(file, progress.part(0.75, 1));
        } else {
            file.mdat.size = size;
            if (!file.writeHeader(file.mdat.offset, fourCharCode("mdat"), size))
                return false;
        }
    }
    if (file.mdat.size >= AtomHeaderSize)
        locateRootAtoms(file, file.mdat.end());
    if (const auto movie = file.moov.isFound() ? std::nullopt : findUnnamedMovie(file)) {
        file.moov = {*movie, end - *movie};
        return file.writeHeader(file.moov.offset, fourCharCode("moov"), file.moov.size);
    }
    if (!file.moov.isFound() && file.mdat.offset >= file.ftypSize + AtomHeaderSize) {
        file.moov = {file.ftypSize, file.mdat.offset - file.ftypSize};
        AtomHeader first;
        if (readAtomHeader(file.stream, file.moov.offset + AtomHeaderSize, &first) &&
            first.identifier == fourCharCode("mvhd"))
            return file.writeHeader(file.moov.offset, fourCharCode("moov"), file.moov.size);
    }
    return !progress.isStopped();
}

// What no player should look into becomes free space, and every atom leads to the next.
static bool tidyRootAtoms(M4AFile &file) {
    std::vector<quint64> media{file.mdat.offset};
    for (const AtomPlace &mdat : file.laterMdats)
        media.push_back(mdat.offset);
    const auto isKnown = [&](AtomID identifier, quint64 offset) {
        return identifier == fourCharCode("moov") ? offset == file.moov.offset
                                                  : std::ranges::find(media, offset) != media.end();
    };
    const auto nextKnown = [&](quint64 offset) {
        quint64 next = file.stream.size();
        for (quint64 known : media)
            next = known > offset ? std::min(next, known) : next;
        return file.moov.offset > offset ? std::min(next, file.moov.offset) : next;
    };

    struct {
        AtomPlace place;
        AtomID identifier = 0;
    } previous{{0, file.ftypSize}, fourCharCode("ftyp")};
    AtomHeader header;
    while (readAtomHeader(file.stream, previous.place.end(), &header)) {
        const quint64 offset = previous.place.end(), room = nextKnown(offset) - offset;
        const AtomHeader old = header;
        if (header.size < AtomHeaderSize || header.size > room)
            header.size = room;
        if (!isAtomValid(header) ||
            ((header.identifier == fourCharCode("mdat") || header.identifier == fourCharCode("moov")) &&
                !isKnown(header.identifier, offset)))
            header.identifier = fourCharCode("free");
        const bool isFreed = header.identifier != old.identifier;
        // Less than a header can't stand alone.
        if (room < AtomHeaderSize || (isFreed && previous.identifier == fourCharCode("free"))) {
            previous.place.size += header.size;
            if (!file.writeHeader(previous.place.offset, previous.identifier, previous.place.size))
                return false;
            continue;
        }
        if ((isFreed || header.size != old.size) && !file.writeHeader(offset, header.identifier, header.size))
            return false;
        previous = {{offset, header.size, header.headerSize}, header.identifier};
    }
    return true;
}

// Whether the sound can be opened and has the length that it should have.
static bool plays(const QString &path, double duration) {
    const auto sound = AudioFileReader::open(path);
    if (!sound || sound->length() == 0)
        return false;
    // What frames are added or left out at the ends doesn't matter.
    const double found = double(sound->length()) / sound->format().sampleRate;
    return duration == 0 || std::abs(found - duration) < 0.25 + duration / 20;
}

// The recorder's sound begins with what its encoder needs to start, which isn't heard.
static void hidePriming(const QString &path) {
    Mpeg4Document document;
    if (!document.open(path, DiskFile::Mode::Writing))
        return;
    Box &movie = document.movie();
    for (Box *track : tracksOf(movie)) {
        const quint64 rate = trackTimescale(*track), duration = mediaDuration(*track);
        if (trackTypeOf(*track) != fourCharCode("soun") || !editsOf(*track).empty() || rate == 0 ||
            duration <= AacEncoder::Priming)
            continue;
        // So that the length is exact.
        setMovieTimescale(movie, quint32(rate));
        setEdits(*track, {{duration - AacEncoder::Priming, AacEncoder::Priming}});
        setTrackDuration(*track, duration - AacEncoder::Priming);
        setMovieDuration(movie, duration - AacEncoder::Priming);
        document.commit();
        return;
    }
}

bool M4ARepair(
    const QString &path, const ProgressCallback &callback, quint32 expectedSampleRate, Error *error) {
    const RepairProgress progress(callback);
    const quint32 creationTime = creationTimeOf(path);
    bool isModified = false;
    bool isUnfinished = false, isRepaired = false;
    size_t oldFrameCount = 0;
    // What was taken over from the old movie may be damaged in a way that only shows when it's played.
    for (SalvagedParts parts : {SalvagedParts::All, SalvagedParts::AllButSound, SalvagedParts::None}) {
        M4AFile file{.creationTime = creationTime, .expectedSampleRate = expectedSampleRate};
        if (!file.stream.open(path, error))
            return false;
        isRepaired = repairRootAtoms(file, progress.part(0, 0.2)) &&
                     repairMovie(file, parts, progress.part(0.2, 0.99)) && tidyRootAtoms(file);
        isModified |= file.isModified;
        if (file.isFull)
            return fail(error, Error::cocoa(CocoaError::FileReadTooLarge, path));
        if (file.stream.error())
            return fail(error, file.stream.error());
        if (progress.isStopped())
            return fail(error, Error::cocoa(CocoaError::UserCancelled, path));
        oldFrameCount = std::max(oldFrameCount, file.oldFrameCount);
        const bool isShorter = file.frameCount + toleratedLoss(oldFrameCount) < oldFrameCount;
        isUnfinished = file.isUnfinished;
        isRepaired = isRepaired && !isShorter && plays(path, file.duration);
        if (isRepaired || !file.hasOldParts)
            break;
    }
    if (isRepaired) {
        if (isUnfinished)
            hidePriming(path);
        progress.report(1, 1);
        return isModified;
    }
    return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path));
}
