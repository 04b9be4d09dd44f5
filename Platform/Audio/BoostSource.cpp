#include "Platform/Audio/BoostSource.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {
/// What the compressor makes of a level from 0 to 1, as a factor: nothing up to -10 dB, and from there on
/// less and less, so that 5 dB above it are never reached.
class Compression {
public:
    Compression() {
        constexpr double Threshold = -10, Headroom = 5;
        for (size_t index = 1; index < m_factors.size(); ++index) {
            const double level = 20 * std::log10(double(index) / Steps),
                         over = std::max(level - Threshold, 0.0);
            const double result = std::min(level, Threshold) + Headroom * (1 - std::exp(-over / Headroom));
            m_factors[index] = float(std::pow(10, (result - level) / 20));
        }
        m_factors[0] = 1;
    }
    float factor(float level) const {
        const float place = std::min(level, 1.0f) * Steps;
        const auto index = std::min(size_t(place), size_t(Steps - 1));
        return std::lerp(m_factors[index], m_factors[index + 1], place - float(index));
    }

private:
    static constexpr int Steps = 1024;
    std::array<float, Steps + 1> m_factors;
};

float factorOf(float decibels) {
    return std::pow(10.0f, decibels / 20);
}
} // namespace

void RenderBoost::follow(const MediaTime &time) {
    float decibels = 0;
    for (const Change &change : m_schedule)
        if (change.time <= time)
            decibels = change.decibels;
    m_decibels = decibels;
    m_isSetByHand = false;
}

BoostSource::BoostSource(std::unique_ptr<AudioSource> source, std::shared_ptr<RenderBoost> boost)
    : m_source(std::move(source))
    , m_boost(std::move(boost)) {}

void BoostSource::seek(qint64 frame) {
    if (frame == position())
        return;
    m_source->seek(frame);
    m_level = 0;
    m_gain = -1;
    if (!m_boost->schedule().isEmpty() && !m_boost->isSetByHand())
        m_boost->follow(MediaTime(position(), format().sampleRate));
}

qint64 BoostSource::read(float *samples, qint64 frames, Error *error) {
    qint64 done = 0;
    while (done < frames) {
        // Up to the next change, which takes effect at its very frame.
        qint64 count = frames - done;
        for (const RenderBoost::Change &change : m_boost->schedule()) {
            const qint64 frame = change.time.converted(format().sampleRate).value();
            if (frame == position() && frame > 0)
                m_boost->follow(change.time);
            if (frame > position()) {
                count = std::min(count, frame - position());
                break;
            }
        }
        const qint64 read = m_source->read(samples + done * format().channels, count, error);
        if (read < 0)
            return done ? done : -1;
        process(samples + done * format().channels, read);
        done += read;
        if (read < count)
            break;
    }
    return done;
}

void BoostSource::process(float *samples, qint64 frames) {
    static const Compression compression;
    const int channels = format().channels;
    const float sampleRate = float(format().sampleRate);
    const float release = std::exp(-1 / (0.15f * sampleRate));
    // A change of gain takes a few milliseconds, or it would click.
    const float approach = 1 - std::exp(-1 / (0.005f * sampleRate));
    const float gain = factorOf(m_boost->gain());
    if (m_gain < 0)
        m_gain = gain;
    for (qint64 frame = 0; frame < frames; ++frame, samples += channels) {
        float peak = m_level * release;
        for (int channel = 0; channel < channels; ++channel)
            peak = std::max(peak, std::abs(samples[channel]));
        m_level = peak;
        m_gain += (gain - m_gain) * approach;
        float factor = compression.factor(peak) * m_gain;
        // Nothing gets louder than full scale.
        if (factor * peak > 1)
            factor = 1 / peak;
        for (int channel = 0; channel < channels; ++channel)
            samples[channel] *= factor;
    }
}
