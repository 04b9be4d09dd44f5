#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Date.h"
#include "SonveraShared/AudioFiles/Repair/MovieRebuild.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

#include <QtEndian>

#include <algorithm>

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
static bool isPlausibleMdat(const MP4File_s &file, quint64 offset) {
    const quint64 size = file.stream.size();
    return size <= smallFile || (offset <= size / 2 && size - offset >= size / 2);
}

// Finds media data whose header can't be reached from atom to atom. False when the progress asked to stop.
static bool findExistingMdat(MP4File_s &file, Progress_s *parent) {
    const quint64 end = file.stream.size();
    AtomHeader_s header;
    Progress_s progress;
    ProgressBecomeCurrentWithPendingUnitCount(ProgressInit(&progress, 1000, parent), 500);
    const auto first =
        findAtomNamed(file.stream, fourCharCode("mdat"), file.ftypSize, end, &header, &progress);
    if (!first)
        return !progress.isStopRequested;
    if (isPlausibleMdat(file, *first) && KT_isAtomContainerTreeValid(file.stream, *first, end)) {
        file.mdat = {*first, header.size};
        return true;
    }
    ProgressBecomeCurrentWithPendingUnitCount(&progress, 500);
    const auto valid = findValidAtomNamed(
        file.stream, fourCharCode("mdat"), *first + AtomHeaderSize, end, &header, &progress);
    if (valid && isPlausibleMdat(file, *valid))
        file.mdat = {*valid, header.size};
    else if (isPlausibleMdat(file, *first))
        file.mdat = {*first, 0};
    return !progress.isStopRequested;
}

// Media data that begins where a long run of zeros ends: the space that was left for a movie atom.
static bool findMdatBehindZeros(MP4File_s &file, Progress_s *parent) {
    constexpr quint64 shortestRun = 100;
    const quint64 end = file.stream.size();
    const auto first = findNonZero(file.stream, shortestRun, file.ftypSize + AtomHeaderSize, end, parent);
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
static void locateRootAtoms(MP4File_s &file, quint64 offset) {
    file.laterMdats.clear();
    for (AtomHeader_s header; readAtomHeaderFrom(file.stream, offset, &header); offset += header.size) {
        if (header.identifier == fourCharCode("moov") && !file.moov.isFound())
            file.moov = {offset, header.size};
        else if (header.identifier == fourCharCode("mdat") && !file.mdat.isFound())
            file.mdat = {offset, header.size};
        else if (header.identifier == fourCharCode("mdat"))
            file.laterMdats.push_back({offset, header.size});
        if (header.size < AtomHeaderSize)
            break;
    }
}

// Step 1 of the repair: afterwards the media data has its place and size, and the movie atom a place if there
// is one for it.
static bool MP4FileFindAndRepairRootAtoms(MP4File_s &file, Progress_s *parent) {
    const quint64 end = file.stream.size();
    const quint8 *start = file.stream.bytesAt(0, 28);
    if (!start || qFromBigEndian<quint32>(start + 4) != fourCharCode("ftyp") ||
        qFromBigEndian<quint32>(start + 8) != fourCharCode("M4A "))
        return false;
    file.ftypSize = qFromBigEndian<quint32>(start);
    if (file.ftypSize < 16 || file.ftypSize > end)
        return false;
    // The recorder notes the rate here until it's done.
    if (const quint32 noted = qFromBigEndian<quint32>(start + 12); AACSampleRateIndexFor(noted) != 15)
        file.expectedSampleRate = noted;

    Progress_s progress;
    ProgressInit(&progress, 2000, parent);
    const auto step = [&] { return ProgressBecomeCurrentWithPendingUnitCount(&progress, 500); };
    locateRootAtoms(file, 0);
    if (!file.mdat.isFound()) {
        if (!findExistingMdat(file, step()) || !ProgressResignCurrent(&progress))
            return false;
        if (!file.mdat.isFound() && !findMdatBehindZeros(file, step())) {
            // Its header is lost, but not all that follows.
            file.mdat = {file.moov.isFound() ? file.moov.end() : file.ftypSize, 0};
        }
        if (progress.isStopRequested || file.mdat.offset + AtomHeaderSize >= end)
            return false;
        if (file.moov.isFound() && file.moov.end() < file.mdat.offset) {
            const quint64 gap = file.mdat.offset - file.moov.end();
            if (gap >= AtomHeaderSize
                    ? !file.writeHeader(file.moov.end(), fourCharCode("free"), gap)
                    : !file.writeHeader(file.moov.offset, fourCharCode("moov"), file.moov.size += gap))
                return false;
        }
    }
    if (file.mdat.size < 10) {
        const auto next = findValidAtomFrom(file.stream, file.mdat.offset + AtomHeaderSize, end, step());
        if (progress.isStopRequested)
            return false;
        const quint64 size = next.value_or(end) - file.mdat.offset;
        if (size < 10) {
            findMdatBehindZeros(file, step());
        } else {
            file.mdat.size = size;
            if (!file.writeHeader(file.mdat.offset, fourCharCode("mdat"), size))
                return false;
        }
    }
    if (file.mdat.size >= AtomHeaderSize)
        locateRootAtoms(file, file.mdat.end());
    if (!file.moov.isFound() && file.mdat.offset >= file.ftypSize + AtomHeaderSize) {
        file.moov = {file.ftypSize, file.mdat.offset - file.ftypSize};
        AtomHeader_s first;
        if (readAtomHeaderFrom(file.stream, file.moov.offset + AtomHeaderSize, &first) &&
            first.identifier == fourCharCode("mvhd"))
            return file.writeHeader(file.moov.offset, fourCharCode("moov"), file.moov.size);
    }
    return !progress.isStopRequested;
}

// Step 3: what no player should look into becomes free space, and every atom leads to the next.
static bool MP4FileMakeUniqueAndValidRootAtoms(MP4File_s &file) {
    std::vector<quint64> media{file.mdat.offset};
    for (const ReadAtom_s &mdat : file.laterMdats)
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
        ReadAtom_s place;
        AtomID identifier = 0;
    } previous{{0, file.ftypSize}, fourCharCode("ftyp")};
    AtomHeader_s header;
    while (readAtomHeaderFrom(file.stream, previous.place.end(), &header)) {
        const quint64 offset = previous.place.end(), room = nextKnown(offset) - offset;
        const AtomHeader_s old = header;
        if (header.size < AtomHeaderSize || header.size > room)
            header.size = quint32(room);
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
        previous = {{offset, header.size}, header.identifier};
    }
    return true;
}

bool M4ARepair(
    const QString &path, const ProgressCallback &callback, quint32 expectedSampleRate, Error *error) {
    MP4File_s file;
    if (!file.stream.open(path, error))
        return false;
    file.creationTime = creationTimeOf(path);
    file.expectedSampleRate = expectedSampleRate;

    Progress_s progress;
    ProgressInitWithBlock(&progress, 11000, callback);
    const auto step = [&](quint64 units) {
        return ProgressBecomeCurrentWithPendingUnitCount(&progress, units);
    };
    const bool isRepaired = MP4FileFindAndRepairRootAtoms(file, step(2000)) &&
                            ProgressResignCurrent(&progress) &&
                            MP4FileFindAndRepairAtom_moov(file, step(8000)) &&
                            ProgressResignCurrent(&progress) && MP4FileMakeUniqueAndValidRootAtoms(file);
    ProgressSetCompletedUnitCount(&progress, progress.totalUnitCount);
    if (file.isFull)
        return fail(error, Error::cocoa(CocoaError::FileReadTooLarge, path));
    return isRepaired && file.isModified;
}
