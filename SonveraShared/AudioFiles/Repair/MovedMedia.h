#pragma once

#include "SonveraShared/AudioFiles/Repair/M4AFile.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

/// Tells how far media data lies from where the old movie says, since bytes were lost or added before it.
class MovedMedia {
public:
    /// Compares all places that the old movie names, whatever else is left of it, with those of the samples
    /// that were `found`.
    MovedMedia(M4AFile &file, const std::vector<MediaDescription> &found, const RepairProgress &progress);

    /// How far what was at `offset` has moved; 0 when that can't be told.
    qint64 distanceAt(quint64 offset) const;

private:
    void addNamed(M4AFile &file, AtomID table, quint32 entrySize, const RepairProgress &progress);

    // In the order of the file.
    std::vector<quint64> m_named, m_found;
};
