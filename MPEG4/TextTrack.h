#pragma once

#include "MPEG4/Document.h"

// Tracks whose samples are texts: chapter titles and subtitles. Each sample is a 16-bit length, the text in
// UTF-8 and a box that says so.

/// One sample of a text track.
struct MP4TextSample {
    /// In the track's timescale.
    quint64 start = 0;
    quint64 duration = 0;
    /// UTF-8; null when the file doesn't hold the sample.
    QByteArray text;
};

/// Empty when there is no such track.
/// More of them than the file can have make the document refuse changes.
std::vector<MP4TextSample> MP4ReadTextSamples(const Mpeg4Document &document, quint32 trackID);
/// Adds the samples behind those that are there; the starts follow from the durations. A text that is longer
/// than 65535 bytes is cut at a character.
bool MP4AddTextSamples(Mpeg4Document &document, quint32 trackID, const std::vector<MP4TextSample> &samples);

/// Adds an empty track, which counts milliseconds. They answer its identifier.
quint32 MP4AddSubtitleTrack(Mpeg4Document &document);
quint32 MP4AddChapterTextTrack(Mpeg4Document &document, quint32 referencingTrackID);

/// The longest start of `text` in at most `size` bytes that ends at a character.
QByteArray cutAtCharacter(const QByteArray &text, qsizetype size);
