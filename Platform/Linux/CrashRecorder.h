#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/StackTrace.h"

#include <optional>

/// What a run that crashed has left.
struct CrashRecord {
    QString appVersion, systemVersion;
    Date date;
    QString exceptionName, reason;
    QList<StackFrame> frames;
};

/// Notes how the program crashes: by a fatal signal, or by an exception that nobody catches. The process then
/// ends as it would have without.
namespace CrashRecorder {
/// Once, on the main thread. Answers what the last run has left in the file, which is then used for this run.
/// Without the file, crashes leave nothing.
std::optional<CrashRecord> begin(const QString &path);
} // namespace CrashRecorder
