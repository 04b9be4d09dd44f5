#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

enum AACObjectType { AACMain = 1, AACLowComplexity = 2, AACLongTermPrediction = 4 };

/// What a raw data block has to be read with, since it doesn't say so itself.
struct AACContext {
    int objectType = AACLowComplexity;
    /// 0 to 7; 0 takes any channel elements.
    int channelConfiguration = 1;
    int samplingFrequencyIndex = 0;
    // What the frame was found to hold.
    int channelElementCount = 0;
    bool hasProgramConfiguration = false;
};

/// How many channel elements make a whole frame.
int channelElementCountOf(int channelConfiguration);

/// Parses one raw data block, without decoding it, up to the byte boundary behind it. False when the
/// bits at the reader's position are no such block; the reader's position is then of no meaning.
bool readAACFrame(BitReader &reader, AACContext *context);
