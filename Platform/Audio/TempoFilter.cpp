#include "Platform/Audio/TempoFilter.h"

#include <algorithm>
#include <cmath>

std::unique_ptr<TempoFilter> TempoFilter::create(AudioFormat format, double tempo, Error *error) {
    std::unique_ptr<TempoFilter> filter(new TempoFilter(format));
    const int status = filter->build(tempo);
    if (status >= 0)
        return filter;
    fail(error, libavError(status, {}));
    return nullptr;
}

int TempoFilter::build(double tempo) {
    AVFilterGraph *graph = m_graph.get();
    if (!graph)
        return AVERROR(ENOMEM);
    graph->nb_threads = 1;
    const QByteArray arguments =
        u"time_base=1/%1:sample_rate=%1:sample_fmt=flt:channel_layout=%2c"_s.arg(m_format.sampleRate)
            .arg(m_format.channels)
            .toLatin1();
    int status = avfilter_graph_create_filter(
        &m_input, avfilter_get_by_name("abuffer"), nullptr, arguments.constData(), nullptr, graph);
    if (status >= 0)
        status = avfilter_graph_create_filter(
            &m_output, avfilter_get_by_name("abuffersink"), nullptr, nullptr, nullptr, graph);

    // One stage alone leaves sound out above 2, and does its worst below 0.5.
    const int stages = std::max(1, int(std::ceil(std::abs(std::log2(tempo)) - 1e-9)));
    AVFilterContext *last = m_input;
    for (int index = 0; index < stages && status >= 0; ++index) {
        AVFilterContext *next = avfilter_graph_alloc_filter(graph, avfilter_get_by_name("atempo"), nullptr);
        if (!next)
            return AVERROR(ENOMEM);
        // As a number: libav reads text as the locale writes numbers.
        status = av_opt_set_double(next, "tempo", std::pow(tempo, 1.0 / stages), AV_OPT_SEARCH_CHILDREN);
        if (status >= 0)
            status = avfilter_init_str(next, nullptr);
        if (status >= 0)
            status = avfilter_link(last, 0, next, 0);
        last = next;
    }
    if (status >= 0)
        status = avfilter_link(last, 0, m_output, 0);
    return status < 0 ? status : avfilter_graph_config(graph, nullptr);
}

bool TempoFilter::convert(const float *samples, qint64 frames, AudioBuffer &result, Error *error) {
    result = AudioBuffer(m_format);
    int status = 0;
    if (frames) {
        m_frame->format = AV_SAMPLE_FMT_FLT;
        m_frame->sample_rate = m_format.sampleRate;
        m_frame->nb_samples = int(frames);
        m_frame->pts = m_time;
        m_time += frames;
        av_channel_layout_uninit(&m_frame->ch_layout);
        m_frame->ch_layout.order = AV_CHANNEL_ORDER_UNSPEC;
        m_frame->ch_layout.nb_channels = m_format.channels;
        status = av_frame_get_buffer(m_frame.get(), 0);
        if (status >= 0)
            std::copy_n(samples, frames * m_format.channels, reinterpret_cast<float *>(m_frame->data[0]));
    }
    if (status >= 0)
        status = av_buffersrc_add_frame(m_input, frames ? m_frame.get() : nullptr);
    if (status < 0)
        return fail(error, libavError(status, {}));
    while (av_buffersink_get_frame(m_output, m_frame.get()) >= 0) {
        const qint64 old = result.frames();
        result.resize(old + m_frame->nb_samples);
        std::copy_n(reinterpret_cast<const float *>(m_frame->data[0]),
            m_frame->nb_samples * m_format.channels, result.samples(old));
        av_frame_unref(m_frame.get());
    }
    return true;
}
