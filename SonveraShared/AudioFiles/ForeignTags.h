#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

/// Gives a new file what other programs have written into the one that it replaces: artist, cover and so on.
/// What belongs to the memo isn't among it, nor what speaks of moments of the sound. Where the formats
/// differ, texts and covers come along. Both files must not be open.
bool takeForeignTags(const Url &from, const Url &to, Error *error = nullptr);
