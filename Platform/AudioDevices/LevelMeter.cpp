#include "Platform/AudioDevices/LevelMeter.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr double AverageSeconds = 0.1;
constexpr double PeakFallDecibelsPerSecond = 20;

float decibels(double power) {
    return power > 0 ? std::max(LevelMeter::Silence, float(10 * std::log10(power))) : LevelMeter::Silence;
}
} // namespace

LevelMeter::Levels::Levels() {
    average.fill(Silence);
    peak.fill(Silence);
}

void LevelMeter::reset() {
    m_power.fill(0);
    m_levels = {};
}

const LevelMeter::Levels &LevelMeter::measure(const float *samples, qint64 frames, AudioFormat format) {
    const double seconds = double(frames) / format.sampleRate;
    const double kept = std::exp(-seconds / AverageSeconds);
    for (int channel = 0; channel < std::min(format.channels, MaximumChannels); ++channel) {
        const auto index = size_t(channel);
        double sum = 0, peak = 0;
        for (qint64 frame = 0; frame < frames; ++frame) {
            const double sample = samples[frame * format.channels + channel];
            sum += sample * sample;
            peak = std::max(peak, sample * sample);
        }
        m_power[index] = m_power[index] * kept + sum / double(std::max<qint64>(frames, 1)) * (1 - kept);
        m_levels.average[index] = decibels(m_power[index]);
        const double fallen = m_levels.peak[index] - PeakFallDecibelsPerSecond * seconds;
        m_levels.peak[index] = std::max({decibels(peak), float(fallen), Silence});
    }
    return m_levels;
}
