#pragma once

#include "MPEG4/SampleTable.h"
#include "SonveraShared/AudioFiles/Repair/M4AFile.h"
#include "SonveraShared/AudioFiles/Repair/MovedMedia.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

/// A track of the old movie atom that is still good.
struct SalvagedTrack {
    Box atom;
    /// Other for a track whose samples can't be checked.
    MediaKind kind = MediaKind::Other;
    quint32 trackID = 0;
    quint32 sampleRate = 0;
    // As the decoder's configuration tells them, for sound. Without an object type nothing can be checked.
    quint8 objectType = 0;
    quint16 channels = 0;
    std::vector<Mpeg4Sample> samples;
    /// Samples that are what they should be. Tables of sound may be damaged: its frames can be found again.
    size_t readableCount = 0;
    /// For sound: its times agree with its samples.
    bool isTimed = true;
    /// For sound: its tables were damaged, and what stood behind them may be lost, too.
    bool isRenewed = false;
};

/// What is taken over from the old movie atom.
enum class SalvagedParts { All, AllButSound, None };

/// What is left of the old movie atom.
struct SalvagedMovie {
    std::vector<SalvagedTrack> tracks;
    /// Well-formed ones whose samples aren't where they should be.
    std::vector<SalvagedTrack> lostTracks;
    std::optional<Box> userData;
    /// The units of the tracks' durations and edits; 0 when unknown.
    quint32 timeScale = 0;
    /// What is no use to anybody in there.
    std::vector<AtomPlace> damaged;
    /// The old movie atom can stay as it is, if its sound can.
    bool isWhole = false;

    /// Null when there is none.
    SalvagedTrack *sound();
};

/// Collects the good tracks, wherever they are. False when the progress asked to stop.
bool salvageMovie(M4AFile &file, SalvagedParts parts, SalvagedMovie *movie, const RepairProgress &progress);

/// Has the tracks, but for sound, follow media data that has moved, and takes back those that this makes
/// good.
void followMedia(
    RepairStream &stream, const MovedMedia &media, SalvagedMovie *movie, const RepairProgress &progress);

/// How long a track plays, in seconds.
double playedDuration(const Box &track, quint32 movieTimeScale);
/// Gives sound the samples, which follow each other without a break.
void setSoundSamples(SalvagedTrack &track, const std::vector<Mpeg4Sample> &samples, quint32 movieTimeScale);

/// The sample rate that the description of a lost sound track still tells, or 0.
quint32 findDescribedSampleRate(M4AFile &file, const RepairProgress &progress);
