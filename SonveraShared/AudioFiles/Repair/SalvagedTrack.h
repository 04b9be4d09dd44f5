#pragma once

#include "MPEG4/SampleTable.h"
#include "SonveraShared/AudioFiles/Repair/M4AFile.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

/// A track of the old movie atom that is still good.
struct ReadMediaDescription_s {
    Box atom;
    /// Other for a track whose samples can't be checked.
    MediaKind kind = MediaKind::Other;
    quint32 trackID = 0;
    quint32 sampleRate = 0;
    // As the decoder's configuration tells them, for sound.
    quint8 objectType = 0;
    quint16 channels = 0;
    std::vector<Mpeg4Sample> samples;
};

/// What is left of the old movie atom.
struct SalvagedMovie {
    std::vector<ReadMediaDescription_s> tracks;
    std::optional<Box> userData;
    /// The units of the tracks' durations and edits; 0 when unknown.
    quint32 timeScale = 0;
    /// Its header and a sound track are whole: nothing has to be rebuilt.
    bool isFine = false;
};

/// Collects the good tracks, wherever they are, and turns damaged ones into free space. Takes 1000 units.
/// False when the progress asked to stop.
bool MP4FileFindAndRepairSubatoms_moov(MP4File_s &file, SalvagedMovie *movie, Progress_s *parent);

/// The sample rate that the description of a lost sound track still tells, or 0.
quint32 findDescribedSampleRate(MP4File_s &file, Progress_s *parent);
