#pragma once

#include "Platform/Kernel/Format.h"

#include <functional>

/// Writes one line to the system's log, for whoever looks after the machine. From any thread.
void writeToSystemLog(const QString &line);

template <typename Text, typename... Arguments>
void systemLog(const Text &text, const Arguments &...arguments) {
    writeToSystemLog(format(text, arguments...));
}

/// Takes the lines in place of the system's log, until called with nothing. For tests.
void setSystemLogHandler(std::function<void(const QString &)> handler);
