#pragma once

#include "Platform/Audio/RenderGraph.h"

/// Another source, made louder.
class BoostSource final : public AudioSource {
public:
    BoostSource(std::unique_ptr<AudioSource> source, std::shared_ptr<RenderBoost> boost);

    AudioFormat format() const override { return m_source->format(); }
    qint64 length() const override { return m_source->length(); }
    qint64 position() const override { return m_source->position(); }
    void seek(qint64 frame) override;
    qint64 read(float *samples, qint64 frames, Error *error) override;

private:
    void process(float *samples, qint64 frames);

    const std::unique_ptr<AudioSource> m_source;
    const std::shared_ptr<RenderBoost> m_boost;
    /// How loud it was just now, and the gain it has: both as factors.
    float m_level = 0;
    float m_gain = -1;
};
