#pragma once

#include "Platform/Formats/BigEndian.h"
#include "SonveraShared/AudioFiles/Repair/M4AAtoms.h"

/// So few frames of sound may be missing where another way to find them promises nothing better.
constexpr size_t toleratedLoss(size_t frameCount) {
    return frameCount / 200 + 2;
}

/// An MPEG-4 file under repair.
struct M4AFile {
    RepairStream stream;
    /// Something was written.
    bool isModified = false;
    /// There is no room for a new movie atom below the largest size.
    bool isFull = false;
    /// When the file was made, in seconds since 1904.
    quint32 creationTime = 0;
    quint64 ftypSize = 0;
    /// Not found where a new one goes to the end of the file.
    AtomPlace moov;
    AtomPlace mdat;
    /// Media data atoms behind the first one: a memo gets them when it is added to.
    std::vector<AtomPlace> laterMdats;
    /// What the sound was recorded with, as the caller knows it, or 0.
    quint32 expectedSampleRate = 0;
    /// How more than two channels are arranged, as far as the recorder has noted it, or 0.
    quint16 expectedChannels = 0;
    /// The recorder was ended before it could close the file.
    bool isUnfinished = false;
    /// How long its sound plays, in seconds, once the movie is repaired; 0 when that can't be told.
    double duration = 0;
    /// Whether anything of the old movie atom was taken over.
    bool hasOldParts = false;
    /// The frames of sound that the old movie leads to, and those that the repaired one does.
    size_t oldFrameCount = 0, frameCount = 0;

    bool write(quint64 offset, QByteArrayView bytes) {
        isModified = true;
        return stream.write(offset, bytes);
    }
    bool writeHeader(quint64 offset, AtomID identifier, quint64 size) {
        isModified = true;
        return writeAtomHeader(stream, offset, identifier, size);
    }
    /// Where the size takes 64 bits, it goes on doing so: what follows the header stays where it is.
    bool resizeMovie(quint64 size) {
        moov.size = size;
        if (moov.headerSize == AtomHeaderSize)
            return writeHeader(moov.offset, fourCharCode("moov"), size);
        return write(moov.offset + AtomHeaderSize, BigEndianWriter().u64(size).result());
    }
};
