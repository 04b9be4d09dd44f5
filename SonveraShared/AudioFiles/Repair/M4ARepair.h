#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

/// Brings an MPEG-4 memo whose recording was interrupted, or that was damaged, back to a playable state. The
/// file is changed in place, and stays changed when the repair fails half-way: repair a copy. True when the
/// repair succeeded and wrote something.
///
/// `expectedSampleRate` is what the memo was recorded with, or 0; the media data alone doesn't tell some
/// rates apart. An error is given only for a file that can't be opened or is too large to be repaired.
bool M4ARepair(const QString &path, const ProgressCallback &callback = {}, quint32 expectedSampleRate = 0,
    Error *error = nullptr);
