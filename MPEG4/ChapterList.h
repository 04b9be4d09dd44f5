#pragma once

#include "MPEG4/Document.h"

#include <QSize>

#include <vector>

// Chapters as the file keeps them: a list of titles with durations, in either of two forms, and a track of
// pictures. Failures answer 0 or false and are logged.

enum MP4ChapterType {
    MP4ChapterTypeNone = 0,
    MP4ChapterTypeAny = 1,
    MP4ChapterTypeQt = 2,
    MP4ChapterTypeNero = 4
};

/// One entry of a chapter list; it starts where the one before it ends.
struct MP4Chapter_s {
    /// In milliseconds.
    quint64 duration = 0;
    /// UTF-8.
    QByteArray title;
};

/// Fills the list and answers in which form it was found.
MP4ChapterType MP4GetChapters(
    const Mpeg4Document *document, std::vector<MP4Chapter_s> *chapters, MP4ChapterType type);
/// Replaces the chapters of that form and answers what was written.
MP4ChapterType MP4SetChapters(
    Mpeg4Document *document, const std::vector<MP4Chapter_s> &chapters, MP4ChapterType type);
/// Writes the chapters of the other form in the form given.
MP4ChapterType MP4ConvertChapters(Mpeg4Document *document, MP4ChapterType type);
/// Answers which forms were there.
MP4ChapterType MP4DeleteChapters(Mpeg4Document *document, MP4ChapterType type);
/// Adds a text sample. A null title becomes "Chapter 001" and so on.
bool MP4AddChapter(
    Mpeg4Document *document, quint32 chapterTrackID, quint64 duration, const QByteArray &title = {});

/// The track of titles or pictures that some track refers to; 0 when there is none.
quint32 MP4FindChapterTrack(const Mpeg4Document *document);
quint32 MP4FindChapterImageTrack(const Mpeg4Document *document);
/// Answers true when no picture track is left.
bool MP4DeleteChapterImageTrack(Mpeg4Document *document);
/// Replaces the picture track by an empty one. 0 without a track of titles.
quint32 MP4AddChapterImageTrack(Mpeg4Document *document, QSize size);
/// Makes the first sound or video track refer to a chapter track.
bool MP4ActivateChapterTrack(Mpeg4Document *document, quint32 trackID);

/// In units of the movie.
bool MP4SetDuration(Mpeg4Document *document, quint64 duration);
/// Gives one track the other's edits; without any, one that shows it as long as the other lasts.
bool MP4CopyTrackEditsToTrack(Mpeg4Document *document, quint32 sourceTrackID, quint32 destinationTrackID);

struct MP4SampleData {
    QByteArray bytes;
    // In the track's timescale.
    quint64 start = 0;
    quint64 duration = 0;
    qint32 renderingOffset = 0;
    bool isSync = false;
};
/// `sampleID` counts from 1.
std::optional<MP4SampleData> MP4ReadSampleData(
    const Mpeg4Document *document, quint32 trackID, quint32 sampleID);
