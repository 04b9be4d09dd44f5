/*
 * Judges how well packets of two encodings fit together by decoding them and summing the squared
 * error, then picks the candidate place where that sum is least.
 */
#include "Platform/Audio/PacketJoint.h"

#include "Platform/Audio/AacDecoder.h"

#include <cmath>
#include <limits>

double PacketJoint::difference(
    const AudioBuffer &heard, AudioFormat format, qint64 frames, const float *expected) {
    // Checked first because the loop reads frames * channels samples from both sides.
    if (heard.format() != format || heard.frames() != frames)
        return std::numeric_limits<double>::max();
    double sum = 0;
    for (qint64 i = 0; i < frames * format.channels; ++i)
        sum += std::pow(double(heard.samples()[i]) - double(expected[i]), 2);
    return sum;
}

double PacketJoint::mismatch(const QByteArray &configuration, const QByteArray &before,
    const QByteArray &after, AudioFormat format, const float *expected) {
    const auto decoder = AacDecoder::create(configuration);
    if (!decoder)
        return std::numeric_limits<double>::max();
    // Its output is dropped: it only gives the decoder the first half of what `after` completes.
    decoder->decode(before);
    return difference(decoder->decode(after), format, AacEncoder::FramesInPacket, expected);
}

qint64 PacketJoint::best(qint64 first, qint64 end, const std::function<double(qint64 packet)> &mismatch) {
    qint64 best = first;
    double least = std::numeric_limits<double>::max();
    // An empty range returns `first`, and so does one where each place yields the largest double.
    for (qint64 packet = first; packet < end; ++packet)
        if (const double difference = mismatch(packet); difference < least) {
            least = difference;
            best = packet;
        }
    return best;
}
