#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/Libav.h"

/// Makes a stream of sound faster or slower and keeps its pitch. The result starts with the input.
class TempoFilter {
public:
    TempoFilter(AudioFormat format, double tempo);

    /// What is ready of the result; `frames` of 0 tells that nothing more comes.
    AudioBuffer convert(const float *samples, qint64 frames);

private:
    FilterGraph m_graph;
    AVFilterContext *m_input = nullptr, *m_output = nullptr;
    Frame m_frame{av_frame_alloc()};
    AudioFormat m_format;
    qint64 m_time = 0;
};
