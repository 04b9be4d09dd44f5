#pragma once

#include "Platform/Audio/AudioFormat.h"

#include <QtGlobal>

#include <vector>

/// A stretch of sound that travels as a value: what a tap delivers and a converter gives back.
class AudioBuffer {
public:
    AudioBuffer() = default;
    /// Silence.
    explicit AudioBuffer(AudioFormat format, qint64 frames = 0)
        : m_format(format)
        , m_samples(size_t(frames * format.channels)) {}

    AudioFormat format() const { return m_format; }
    qint64 frames() const { return m_format.channels ? qint64(m_samples.size()) / m_format.channels : 0; }
    bool isEmpty() const { return m_samples.empty(); }
    /// New frames are silent.
    void resize(qint64 frames) { m_samples.resize(size_t(frames * m_format.channels)); }

    float *samples(qint64 frame = 0) { return m_samples.data() + frame * m_format.channels; }
    const float *samples(qint64 frame = 0) const { return m_samples.data() + frame * m_format.channels; }

private:
    AudioFormat m_format;
    std::vector<float> m_samples;
};
