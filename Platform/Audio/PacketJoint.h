#pragma once

#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioBuffer.h"

#include <functional>

// Packet i of compressed sound and the one before it together make the frames from i * 1024 on (of AAC), each
// with one half of itself. So where packets of two encodings meet, both sides must hold the same sound.
// Encoders also shape the halves differently; of a few places the one is taken where the two sound most like
// what should be heard.

namespace PacketJoint {
/// How many places are tried for a joint.
inline constexpr qint64 Places = 4;
/// Packets that an encoder gets before the first that counts, to know the sound.
inline constexpr qint64 WarmUp = 4;

/// How far two neighbours of an AAC stream are from the sound that they should make together.
double mismatch(const QByteArray &configuration, const QByteArray &before, const QByteArray &after,
    AudioFormat format, const float *expected);

/// The sum of the squares; as much as can be for another format or length.
double difference(const AudioBuffer &heard, AudioFormat format, qint64 frames, const float *expected);

/// The place with the least mismatch, from `first` up to, not including, `end`; the first of equals.
qint64 best(qint64 first, qint64 end, const std::function<double(qint64 packet)> &mismatch);
} // namespace PacketJoint
