#pragma once

#include "Platform/Audio/AudioFormat.h"

#include <QtGlobal>

#include <array>
#include <atomic>

/// How loud sound is, in decibels of full scale: the average power of the last tenth of a second, and the
/// peak, which sinks slowly. Measured on one thread, read from any.
class LevelMeter {
public:
    static constexpr int MaximumChannels = 10;
    static constexpr float Silence = -120;

    LevelMeter() { reset(); }
    void reset();
    /// Channels beyond the maximum aren't measured.
    void measure(const float *samples, qint64 frames, AudioFormat format);
    float averagePower(int channel) const { return m_average.at(size_t(channel)); }
    float peakPower(int channel) const { return m_peak.at(size_t(channel)); }

private:
    /// Mean squares, apart from the decibels that others read.
    std::array<double, MaximumChannels> m_power;
    std::array<std::atomic<float>, MaximumChannels> m_average, m_peak;
};
