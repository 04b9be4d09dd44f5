#pragma once

#include "Platform/Audio/AudioSource.h"

#include <QString>

/// A small model of random weights for whisper.
void writeSpeechModel(const QString &path);

/// Noise, which the model of random weights takes for words.
class Noise : public AudioSource {
public:
    explicit Noise(double seconds)
        : m_length(qint64(seconds * 16000)) {}
    AudioFormat format() const override { return {16000, 1}; }
    qint64 length() const override { return m_length; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = frame; }
    qint64 read(float *samples, qint64 frames, Error *) override {
        const qint64 count = std::min(frames, m_length - m_position);
        for (qint64 frame = 0; frame < count; ++frame)
            samples[frame] = float((m_position + frame) * 7919 % 1009) / 2018;
        m_position += count;
        return count;
    }

private:
    const qint64 m_length;
    qint64 m_position = 0;
};
