#pragma once

#include "Platform/Audio/AudioFileWriter.h"

/// Opens a file to record into, and stands at its end. May go to any frame of it.
///
/// A file that is there keeps its own format, whatever the settings say; only M4A and WAV files can be gone
/// on with. One that isn't there, or is empty, is made with the settings, with the nearest sample rate that
/// its encoding knows. Either way the writer's format() tells what it takes. All but the last moment survives
/// a crash.
///
/// Null on failure, as for a file that can't be read.
std::unique_ptr<AudioFileWriter> openSoundWriter(
    const QString &path, const AudioFileSettings &settings = {}, Error *error = nullptr);

/// Whether a recording that was never finished has no sound at all. Only a look at all that the file holds
/// says so: one that can't be read, or is of another kind, may have some.
bool isWithoutSound(const QString &path);
