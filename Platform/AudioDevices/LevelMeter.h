#pragma once

#include "Platform/Audio/AudioFormat.h"

#include <QtGlobal>

#include <array>

/// How loud sound is, in decibels of full scale: the average power of the last tenth of a second, and the
/// peak, which sinks slowly.
class LevelMeter {
public:
    static constexpr int MaximumChannels = 10;
    static constexpr float Silence = -120;
    struct Levels {
        Levels();
        std::array<float, MaximumChannels> average, peak;
    };

    LevelMeter() { reset(); }
    void reset();
    /// Channels beyond the maximum aren't measured.
    const Levels &measure(const float *samples, qint64 frames, AudioFormat format);

private:
    /// Mean squares.
    std::array<double, MaximumChannels> m_power;
    Levels m_levels;
};
