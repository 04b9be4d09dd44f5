#pragma once

#include "Platform/Kernel/Error.h"

/// What the user is told of a failure: what failed, and what helps.
struct FailureText {
    QString title, message;

    /// For an error that the coordinator reports while it records, or while it plays.
    static FailureText of(const Error &error, bool isRecording);
};
