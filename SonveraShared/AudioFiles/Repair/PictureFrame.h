#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

struct PictureSize {
    // The largest seen.
    quint16 width = 0;
    quint16 height = 0;
};

/// Parses one JPEG picture, from its start of image to its end of image. False when there is none at the
/// reader's position.
bool readPicture(BitReader &reader, PictureSize *size);
