#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"
#include "SonveraShared/AudioFiles/Repair/M4AFile.h"
#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"

#include <span>

// What can be told of a memo's sound, chapter titles and chapter pictures from the media data alone, in which
// they follow each other without any framing.

struct SoundProperties {
    quint32 sampleRate = 0;
    quint16 channels = 0;
};

/// The bytes of the frame at the reader's position, or -1 when it holds none of the description's kind.
int lengthOfFrame(BitReader &reader, MediaDescription &description);

/// Walks from frame to frame and gives each one to its description. Answers how many bytes were no frames;
/// nothing when those were too many, or the progress asked to stop. In strict mode no frame may reach behind
/// `end`.
std::optional<quint64> checkRawStream(RepairStream &stream, quint64 start, quint64 end, bool isStrict,
    quint64 maximumSkipped, std::vector<MediaDescription> &descriptions, const RepairProgress &progress);

/// Finds the sample rate and channels with which the media data makes most sense. Rates that are coded alike
/// can't be told apart (44100 and 48000; 11025, 12000 and 16000; 22050 and 24000): of those the first one
/// known counts. What is 0 isn't known.
bool findSoundProperties(M4AFile &file, std::span<const SoundProperties> known, SoundProperties *properties,
    const RepairProgress &progress);
/// Describes what the media data holds: its sound, which is never empty, its chapter titles and its chapter
/// pictures.
bool describeMedia(M4AFile &file, const SoundProperties &properties,
    std::vector<MediaDescription> *descriptions, const RepairProgress &progress);

/// The most bits that any second of a stream takes. Each size is that of a frame of `frameDuration`; `window`
/// is how long a second is.
quint32 highestBitRate(const std::vector<quint32> &sizes, quint32 frameDuration, quint32 window);
