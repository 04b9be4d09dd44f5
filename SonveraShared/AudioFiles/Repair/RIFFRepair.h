#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

/// Corrects the sizes in a WAV file whose recording was interrupted, and hides what is garbage, without
/// moving any sound. The file is changed in place, and stays changed when the repair fails half-way: repair a
/// copy. True when the repair succeeded and wrote something.
///
/// An error is given only for a file that can't be opened or is too large to be repaired.
bool RIFFRepair(const QString &path, const ProgressCallback &callback = {}, Error *error = nullptr);
