#pragma once

#include "Platform/Kernel/Error.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"

/// Brings an MPEG-4 memo whose recording was interrupted, or that was damaged, back to a playable state. The
/// file is changed in place, and stays changed when the repair fails half-way: repair a copy. True when
/// something was repaired and the sound can now be played. False without an error when there was nothing to
/// do.
///
/// `expectedSampleRate` is what the memo was recorded with, or 0; the media data alone doesn't tell some
/// rates apart.
bool M4ARepair(const QString &path, const ProgressCallback &callback = {}, quint32 expectedSampleRate = 0,
    Error *error = nullptr);
