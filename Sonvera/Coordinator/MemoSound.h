#pragma once

#include "Platform/Audio/AudioSource.h"
#include "Sonvera/Coordinator/MissingWords.h"

/// All of a memo as it plays. Null when a part of it can't be read. Not for the main thread.
///
/// The sound goes on when the memo's files get other names meanwhile.
std::unique_ptr<AudioSource> soundOfMemo(const Recording::Pointer &recording, Error *error);
/// The same of some stretches of it, one after the other.
std::unique_ptr<AudioSource> soundOfStretches(
    const Recording::Pointer &recording, const QList<HeardStretch> &stretches, Error *error);
