#pragma once

#include "Platform/Kernel/Object.h"

// Notices without content that all programs of this user hear, the sender too. Where no session bus runs,
// none arrives.

/// The block comes on the main thread, until the answer goes. From any thread.
[[nodiscard]] Observation observeProgramSignal(const QString &name, std::function<void()> block);
/// From any thread.
void postProgramSignal(const QString &name);
