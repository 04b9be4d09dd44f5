#pragma once

#include <QtGlobal>

/// How much may come of a file that was listed with this size. It may have grown since, but an endless one
/// would fill the disk.
inline qint64 mostBytesOfFile(qint64 listedSize) {
    return 2 * listedSize + (qint64(256) << 20);
}
