#pragma once

#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"
#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <optional>

/// Where the first occurrence of four bytes begins that lies between `start` and `end`. Nothing when there is
/// none, a read fails, or the progress asks to stop.
std::optional<quint64> findIdentifier(
    RepairStream &stream, quint32 identifier, quint64 start, quint64 end, const RepairProgress &progress);
