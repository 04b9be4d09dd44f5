#pragma once

#include <QByteArray>

/// Samples as a file keeps them: little-endian integers of 16, 24 or 32 bits, or 32-bit floats. Louder than
/// full scale becomes full scale, except in floats.
QByteArray pcmSamples(const float *samples, qint64 count, int bitDepth, bool isFloat);
