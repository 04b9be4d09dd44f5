#pragma once

#include "Platform/Audio/AudioSource.h"
#include "SonveraShared/Model/Recording.h"

/// All of a memo as it plays. Null when a part of it can't be read. Not for the main thread.
///
/// It goes on when the memo's files get other names meanwhile.
std::unique_ptr<AudioSource> soundOfMemo(const Recording::Pointer &recording, Error *error);
