#pragma once

#include "Platform/Kernel/Object.h"

#include <optional>

/// Calls the block, on a thread of its own, whenever any program has written to the file, until the
/// Observation goes; many writes may come as one call. Nothing when the file can't be watched.
[[nodiscard]] std::optional<Observation> observeWrites(const QString &path, std::function<void()> block);
