#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Audio/AudioSource.h"

/// Writes all of a sound to a new file. Without success there is none.
struct AudioExport {
    AudioSource &source;
    QString path;
    AudioFileSettings settings;
    /// Follows the seconds of sound written. Cancelling it ends the export.
    KTNSProgress &progress;

    bool run(Error *error);
};
