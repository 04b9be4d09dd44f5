/*
 * Turns float samples into the bytes of a PCM file, either as unchanged floats or as scaled,
 * clipped and rounded integers.
 */
#include "Platform/Audio/PcmSamples.h"

#include <QtEndian>

#include <algorithm>
#include <bit>
#include <cmath>

namespace {
/// Full scale is 2 to the power of Bits - 1.
template <int Bits>
void pack(const float *samples, qint64 count, char *to) {
    constexpr double Scale = double(1LL << (Bits - 1));
    for (qint64 index = 0; index < count; ++index, to += Bits / 8) {
        // Clamping would let NaN through, so it becomes 0 here. With 16 bits, 0.5 becomes 16384.
        const double sample = std::isnan(samples[index]) ? 0 : samples[index] * Scale;
        // So large a number keeps no fraction: its lowest bits are the rounded sample.
        constexpr double Rounder = 0x1.8p52;
        // At this size doubles lie 1 apart, so the addition itself rounds. A sum for -1 ends in
        // the bits FFFFFFFF, which is its two's complement.
        const double rounded = std::clamp(sample, -Scale, Scale - 1) + Rounder;
        const auto value = qToLittleEndian(quint32(std::bit_cast<quint64>(rounded)));
        // In little-endian order the first Bits / 8 bytes are the low ones.
        std::copy_n(reinterpret_cast<const char *>(&value), Bits / 8, to);
    }
}
} // namespace

QByteArray pcmSamples(const float *samples, qint64 count, int bitDepth, bool isFloat) {
    QByteArray bytes(count * (bitDepth / 8), Qt::Uninitialized);
    if (isFloat)
        qToLittleEndian<quint32>(samples, count, bytes.data());
    else if (bitDepth == 16)
        pack<16>(samples, count, bytes.data());
    else if (bitDepth == 24)
        pack<24>(samples, count, bytes.data());
    else
        pack<32>(samples, count, bytes.data());
    return bytes;
}
