#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

/// Parses one chapter text sample: its text, and the atom that names the encoding. Returns 0 or -1.
int CTReadFrame(BitReader_s *reader);
