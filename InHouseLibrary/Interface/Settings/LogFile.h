#pragma once

#include "Platform/Kernel/Error.h"

#include <QString>

/// A stretch of a log file, in whole lines. Read on any thread but the main one.
struct LogLines {
    QString text;
    /// Bytes from the file's start.
    quint64 begin = 0, end = 0;
    /// When nothing could be read.
    Error error;
};

/// What one stretch holds at most, unless a single line is longer.
inline constexpr quint64 maximumLogLinesSize = 1 << 20;

LogLines lastLogLines(const QString &path);
/// Fewer at a time, so that scrolling never stops for them.
LogLines logLinesBefore(const QString &path, quint64 place);
/// The last lines where there are too many after that place, or where the file is shorter.
LogLines logLinesAfter(const QString &path, quint64 place);
