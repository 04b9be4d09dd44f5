#pragma once

#include "Platform/Files/DiskRoom.h"

/// How much may come of a file that was listed with this size, if with any; for GrowthLimit. It may have
/// grown since, but an endless one would fill the disk.
inline qint64 mostBytesOfFile(qint64 listedSize) {
    // Who knows none begins the progress with 1, and some servers list 0 for all.
    return listedSize > 1 ? 2 * listedSize + (qint64(256) << 20) : GrowthLimit::Room;
}
