#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

/// Parses one chapter text sample: its text, and the atom that names the encoding. False when
/// there is none at the reader's position.
bool readChapterText(BitReader &reader);
