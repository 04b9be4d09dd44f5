#pragma once

#include <QByteArray>

/// Full scale for what is louder, silence for what is no number. Encoders fail on either.
inline float clippedSample(float sample) {
    return sample >= -1 && sample <= 1 ? sample : sample > 1 ? 1.0f : sample < -1 ? -1.0f : 0.0f;
}

/// Samples as a file keeps them: little-endian integers of 16, 24 or 32 bits, or 32-bit floats. Louder than
/// full scale becomes full scale, except in floats.
QByteArray pcmSamples(const float *samples, qint64 count, int bitDepth, bool isFloat);
