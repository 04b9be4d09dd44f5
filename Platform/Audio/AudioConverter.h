#pragma once

#include "Platform/Audio/AudioBuffer.h"

#include <memory>

struct SwrContext;

/// Turns a stream of sound into another sample rate and channel count.
class AudioConverter {
public:
    AudioConverter(AudioFormat from, AudioFormat to);
    ~AudioConverter();

    AudioFormat from() const { return m_from; }
    AudioFormat to() const { return m_to; }
    /// What is ready of the result. A few frames stay behind until more input comes.
    AudioBuffer convert(const float *samples, qint64 frames);
    AudioBuffer convert(const AudioBuffer &buffer) { return convert(buffer.samples(), buffer.frames()); }
    /// The rest, at the end of the stream; the converter then stands at its start again. Altogether the
    /// result has the length of the input, to the nearest frame.
    AudioBuffer drain();

private:
    AudioBuffer resample(const float *samples, qint64 frames);

    AudioFormat m_from, m_to;
    std::unique_ptr<SwrContext, void (*)(SwrContext *)> m_resampler;
    qint64 m_framesIn = 0, m_framesOut = 0;
};

/// The same frames with another number of channels: one goes to all, and what finds no place of its own is
/// averaged in.
void mixChannels(const float *from, int fromChannels, float *to, int toChannels, qint64 frames);
