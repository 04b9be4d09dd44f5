#pragma once

#include "SonveraShared/Audio/SoundPart.h"

#include <memory>

class Recording;

/// A range of a memo as it plays.
struct MemoRange {
    std::shared_ptr<Recording> memo;
    /// Seconds of the memo.
    double from = 0;
    /// Seconds. Nothing: up to the memo's end.
    std::optional<double> length = {};
    /// Whether the memo's volume boost belongs to it.
    bool isNormalized = false;
};

/// A part of a file that a range plays.
struct MemoPart {
    SoundPart sound;
    /// The same as the memo plays it.
    MemoRange range;
    /// Where `sound` is a temporary copy's: the file that was copied, and its state then, which stateOfFile()
    /// tells.
    Url source = {};
    QByteArray sourceState = {};
};
