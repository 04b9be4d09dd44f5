#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

enum AACObjectType { AACMain = 1, AACLowComplexity = 2 };

/// What a raw data block has to be read with, since it doesn't say so itself.
struct AACContextType_s {
    int objectType = AACLowComplexity;
    /// 0 to 7; 0 takes any channel elements.
    int channelConfiguration = 1;
    int samplingFrequencyIndex = 0;
    /// Channel elements met in the frame so far.
    int channelElementCount = 0;
};

/// Parses one raw data block, without decoding it, up to the byte boundary behind it. Returns 0, or a
/// negative code when the bits at the reader's position are no such block; the reader's position is then of
/// no meaning.
int AACReadFrame(BitReader_s *reader, AACContextType_s *context);
