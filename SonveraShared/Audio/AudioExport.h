#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "Platform/Audio/AudioFileWriter.h"

class KTNSProgress;

// Both write all of a sound to a new file; the progress follows the seconds written, and cancels. Without
// success there is no file. For threads that may wait; others are used as well.

/// Sound of the asset's own files that has the right format already isn't encoded again.
bool exportAsset(const AudioAsset &asset, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error);
/// Fails, and says why to the user, where the new file's format has no room for that many frames.
bool hasRoom(const AudioFileWriter &writer, qint64 frames, Error *error);
/// Encodes no worse than the file `like`, if one is given. The source has the settings' format.
bool exportSound(AudioSource &source, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error, const AudioFileReader *like = nullptr);
