#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AacDecoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
/// Syllables with silence between them, which encoders like to spend too much on.
AudioBuffer voice(int sampleRate, int seconds) {
    AudioBuffer sound({sampleRate, 1}, qint64(sampleRate) * seconds);
    double phase = 0;
    for (qint64 frame = 0; frame < sound.frames(); ++frame) {
        const double turn = 2 * std::numbers::pi, time = double(frame) / sampleRate;
        const double pitch = 130 + 30 * std::sin(turn * 1.3 * time);
        phase = std::fmod(phase + pitch / sampleRate, 1);
        const double since = phase / pitch;
        const double pulse = 0.3 * std::exp(-400 * since) * std::sin(turn * 700 * since) +
                             0.15 * std::exp(-500 * since) * std::sin(turn * 2400 * since);
        *sound.samples(frame) = float(pulse * std::max(0.0, std::sin(turn * 3 * time)));
    }
    return sound;
}
} // namespace

TEST(AacEncoder, KeepsTheBitRateAndGarblesNothing) {
    const struct { int sampleRate, bitRate; } cases[] = {{16000, 24}, {16000, 32}, {44100, 64}, {44100, 96}};
    for (const auto &[sampleRate, bitRate] : cases) {
        SCOPED_TRACE(testing::Message() << sampleRate << ' ' << bitRate);
        constexpr int Seconds = 40, Block = AacEncoder::FramesInPacket;
        const AudioBuffer sound = voice(sampleRate, Seconds);
        const auto encoder = AacEncoder::create(sound.format(), bitRate);
        QList<AacEncoder::Packet> packets;
        ASSERT_TRUE(encoder->encode(sound.samples(), sound.frames(), packets) && encoder->drain(packets));

        const auto decoder = AacDecoder::create(encoder->configuration());
        qint64 size = 0, frame = -AacEncoder::Priming;
        for (const AacEncoder::Packet &packet : packets) {
            size += packet.data.size();
            const AudioBuffer heard = decoder->decode(packet.data);
            ASSERT_EQ(heard.frames(), Block);
            double power = 0, noise = 0;
            for (qint64 i = 0; frame >= 0 && frame + Block <= sound.frames() && i < Block; ++i) {
                power += std::pow(*sound.samples(frame + i), 2);
                noise += std::pow(*heard.samples(i) - *sound.samples(frame + i), 2);
            }
            if (power > Block * 0.03 * 0.03)
                EXPECT_LT(std::sqrt(noise / power), 0.5) << frame;
            frame += Block;
        }
        EXPECT_LT(double(size) * 8 / 1000 / Seconds, bitRate * 1.1);
    }
}
