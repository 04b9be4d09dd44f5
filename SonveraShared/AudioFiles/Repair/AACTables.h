#pragma once

#include <QtGlobal>

// Tables of ISO/IEC 14496-3, subpart 4.

inline constexpr int AACSamplingFrequencyCount = 13;
/// In hertz, by sampling frequency index.
extern const quint32 AACSamplingFrequencies[AACSamplingFrequencyCount];

/// Where the scale factor bands begin, with the end of the last one.
struct AACBandTable {
    const quint16 *offsets;
    int count;
};
// For one window of 1024 spectral lines, and for each of eight windows of 128, by sampling frequency index.
extern const AACBandTable AACSWBOffset1024[AACSamplingFrequencyCount];
extern const AACBandTable AACSWBOffset128[AACSamplingFrequencyCount];
extern const quint8 AACMaximumPredictionBands[AACSamplingFrequencyCount];

/// Codes and their lengths by index; a scale factor changes by the index minus 60.
inline constexpr int AACScalefactorCodeCount = 121;
extern const quint32 AACScalfactorCodes[AACScalefactorCodeCount];
extern const quint8 AACScalefactorLengths[AACScalefactorCodeCount];

/// A codeword stands for `dimension` values, which are the digits of its index to `base`, the first one
/// highest.
struct AACSpectralCodebook {
    const quint16 *codes;
    const quint8 *lengths;
    int count;
    int dimension;
    int base;
    /// Each value that isn't zero is followed by its sign.
    bool isUnsigned;
};
/// Codebooks 1 to 11.
extern const AACSpectralCodebook AACSpectralCodebooks[11];
