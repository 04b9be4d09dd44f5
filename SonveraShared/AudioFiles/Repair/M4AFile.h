#pragma once

#include "SonveraShared/AudioFiles/Repair/M4AAtoms.h"

/// An MPEG-4 file under repair.
struct MP4File_s {
    RepairStream stream;
    /// Something was written.
    bool isModified = false;
    /// There is no room for a new movie atom below the largest size.
    bool isFull = false;
    /// When the file was made, in seconds since 1904.
    quint32 creationTime = 0;
    quint64 ftypSize = 0;
    /// Not found where a new one goes to the end of the file.
    ReadAtom_s moov;
    ReadAtom_s mdat;
    /// Media data atoms behind the first one: a memo gets them when it is added to.
    std::vector<ReadAtom_s> laterMdats;
    /// What the sound was recorded with, as the caller knows it, or 0.
    quint32 expectedSampleRate = 0;

    bool write(quint64 offset, QByteArrayView bytes) {
        isModified = true;
        return stream.write(offset, bytes);
    }
    bool writeHeader(quint64 offset, AtomID identifier, quint64 size) {
        isModified = true;
        return writeAtomIDAndSize(stream, offset, identifier, size);
    }
};
