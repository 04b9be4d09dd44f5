#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

/// Corrects the sizes, names and the format in a WAV file whose recording was interrupted, or that was
/// damaged, and hides what is garbage. Sound is moved only where bytes were lost or added before it. The file
/// is changed in place, and stays changed when the repair fails half-way: repair a copy. True when something
/// was repaired and the sound can now be played. False without an error when there was nothing to do.
bool RIFFRepair(const QString &path, const ProgressCallback &callback = {}, Error *error = nullptr);
