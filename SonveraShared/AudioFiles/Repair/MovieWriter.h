#pragma once

#include "MPEG4/Box.h"

enum class MediaKind : quint32 { Other = 0, Picture = 1, Sound = 2, ChapterText = 3, UserData = 101 };

/// A track to be written. Of the one that describes the whole movie only the times count.
struct MediaDescription {
    MediaKind kind = MediaKind::Sound;
    quint32 trackID = 0;
    /// In seconds since 1904; the modification time as well.
    quint32 creationTime = 0;
    /// In units of `sampleRate`.
    quint64 duration = 0;
    // For sound: the AAC object type, and the channel configuration.
    quint8 objectType = 2;
    quint16 channels = 0;
    /// The time scale; for sound the sample rate.
    quint32 sampleRate = 0;
    /// For pictures.
    quint16 width = 0, height = 0;
    // For the decoder of sound: bytes, and bits a second.
    quint16 bufferSize = 0;
    quint32 maximumBitRate = 0, averageBitRate = 0;
    /// Where each sample lies in the file, and its bytes.
    std::vector<quint64> sampleOffsets;
    std::vector<quint32> sampleSizes;
    /// The tracks that hold the chapters of this one.
    std::vector<quint32> chapterReferences;
};

/// A movie atom with a track for each description, in their order.
Box movieAtom(const MediaDescription &movie, const std::vector<MediaDescription> &tracks);

/// Says that a track's samples lie in its own file.
Box dinfAtom();

/// The index of ISO/IEC 14496-3 for a rate; 15 for one without.
quint8 sampleRateIndexOf(quint32 sampleRate);
