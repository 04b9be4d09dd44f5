#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

struct JPEGContextType_s {
    // The largest seen.
    quint16 width = 0;
    quint16 height = 0;
};

/// Parses one JPEG picture, from its start of image to its end of image. Returns 0, or -1 when there is none
/// at the reader's position.
int JPEGReadFrame(BitReader_s *reader, JPEGContextType_s *context);
