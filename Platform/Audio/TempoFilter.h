#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/Libav.h"

/// Makes a stream of sound faster or slower and keeps its pitch. The result starts with the input.
class TempoFilter {
public:
    static std::unique_ptr<TempoFilter> create(AudioFormat format, double tempo, Error *error);

    /// Gives what is ready; `frames` of 0 tells that nothing more comes.
    [[nodiscard]] bool convert(const float *samples, qint64 frames, AudioBuffer &result, Error *error);

private:
    explicit TempoFilter(AudioFormat format)
        : m_format(format) {}
    /// libav's error number, or at least 0.
    int build(double tempo);

    FilterGraph m_graph{avfilter_graph_alloc()};
    AVFilterContext *m_input = nullptr, *m_output = nullptr;
    Frame m_frame{av_frame_alloc()};
    AudioFormat m_format;
    qint64 m_time = 0;
};
