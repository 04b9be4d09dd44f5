#pragma once

#include "MPEG4/Box.h"

#include <QSize>

#include <vector>

// What a movie ("moov") and its tracks ("trak") say about themselves. Times are whole units of a timescale,
// which counts units in a second.

/// 1, 0, 0 / 0, 1, 0 / 0, 0, 1 in fixed point: shown as it is.
QByteArray unityMatrix();

quint32 movieTimescale(const Box &movie);
/// Converts the durations that count in it.
void setMovieTimescale(Box &movie, quint32 timescale);
quint64 movieDuration(const Box &movie);
void setMovieDuration(Box &movie, quint64 duration);

std::vector<Box *> tracksOf(Box &movie);
std::vector<const Box *> tracksOf(const Box &movie);
/// Null when there is none. Adding or removing a track ends the life of such pointers.
Box *trackWithID(Box &movie, quint32 trackID);
const Box *trackWithID(const Box &movie, quint32 trackID);

quint32 trackIDOf(const Box &track);
/// "soun", "vide", "text", "sbtl" and so on; in small letters, since some write "SOUN".
BoxType trackTypeOf(const Box &track);
/// The type of the first sample description, such as "mp4a" or "jpeg".
BoxType sampleFormatOf(const Box &track);
quint32 trackTimescale(const Box &track);
quint64 mediaDuration(const Box &track);
/// In the movie's timescale; 0 when the track doesn't tell.
quint64 trackDuration(const Box &track);
void setTrackDuration(Box &track, quint64 duration);
void setMediaDuration(Box &track, quint64 duration);
void setTrackFlags(Box &track, quint32 flags);
void setTrackLayer(Box &track, qint16 layer);
/// The sample table; null when the track has none.
Box *sampleTableOf(Box &track);
const Box *sampleTableOf(const Box &track);
/// False for a track whose samples lie in another file.
bool isSelfContained(const Box &track);

/// Writes the samples and the durations that follow from them: the track's, its last edit's and the movie's.
void setTrackSamples(Box &movie, Box &track, const std::vector<struct Mpeg4Sample> &samples);

/// One stretch of a track's timeline.
struct Mpeg4Edit {
    /// In the movie's timescale.
    quint64 duration = 0;
    /// In the track's; -1 for silence.
    qint64 mediaStart = 0;
    /// Stands still at that place.
    bool isDwell = false;
};
std::vector<Mpeg4Edit> editsOf(const Box &track);
void setEdits(Box &track, const std::vector<Mpeg4Edit> &edits);

/// Adds an empty track and answers its identifier. `mediaHeader` is what "minf" begins with.
quint32 addTrack(Box &movie, BoxType type, quint32 timescale, const Box &mediaHeader,
    const Box &sampleDescription, QSize size = {0, 0});
/// Removes the track and every reference to it. False when there is none.
bool removeTrack(Box &movie, quint32 trackID);

/// The tracks that `track` refers to under a type such as "chap".
std::vector<quint32> referencesOf(const Box &track, BoxType type);
void addReference(Box &track, BoxType type, quint32 trackID);
void removeReference(Box &track, BoxType type, quint32 trackID);
