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

TEST(AacEncoder, KeepsPureTonesPure) {
    // Loud ones, of which the search would make garbage, up to the highest that the rate leaves.
    const struct {
        int sampleRate, bitRate, frequency;
    } cases[] = {{8000, 16, 3500}, {8000, 48, 1730}, {16000, 64, 3500}, {24000, 48, 440}, {44100, 96, 1000},
        {48000, 160, 3500}, {48000, 160, 12000}};
    for (const auto &[sampleRate, bitRate, frequency] : cases) {
        SCOPED_TRACE(testing::Message() << sampleRate << ' ' << bitRate << ' ' << frequency);
        AudioBuffer sound({sampleRate, 1}, 40 * AacEncoder::FramesInPacket);
        for (qint64 frame = 0; frame < sound.frames(); ++frame)
            *sound.samples(frame) =
                float(0.9 * std::sin(2 * std::numbers::pi * frequency * double(frame) / sampleRate));
        const auto encoder = AacEncoder::create(sound.format(), bitRate);
        QList<AacEncoder::Packet> packets;
        ASSERT_TRUE(encoder->encode(sound.samples(), sound.frames(), packets) && encoder->drain(packets));

        const auto decoder = AacDecoder::create(encoder->configuration());
        double noise = 0;
        qint64 frame = -AacEncoder::Priming, count = 0;
        for (const AacEncoder::Packet &packet : packets) {
            const AudioBuffer heard = decoder->decode(packet.data);
            // The sudden start and end are no pure tones.
            constexpr qint64 Edge = 8 * AacEncoder::FramesInPacket;
            for (qint64 i = 0; i < heard.frames(); ++i, ++frame)
                if (frame >= Edge && frame < sound.frames() - Edge && ++count)
                    noise += std::pow(*heard.samples(i) - *sound.samples(frame), 2);
        }
        EXPECT_LT(std::sqrt(noise / double(count)), 0.9 / std::numbers::sqrt2 / 100);
    }
}
