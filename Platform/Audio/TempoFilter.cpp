#include "Platform/Audio/TempoFilter.h"

#include <algorithm>
#include <cmath>

TempoFilter::TempoFilter(AudioFormat format, double tempo)
    : m_graph(avfilter_graph_alloc())
    , m_format(format) {
    AVFilterGraph *graph = m_graph.get();
    graph->nb_threads = 1;
    const QByteArray arguments =
        u"time_base=1/%1:sample_rate=%1:sample_fmt=flt:channel_layout=%2c"_s.arg(format.sampleRate)
            .arg(format.channels)
            .toLatin1();
    avfilter_graph_create_filter(
        &m_input, avfilter_get_by_name("abuffer"), nullptr, arguments.constData(), nullptr, graph);
    avfilter_graph_create_filter(
        &m_output, avfilter_get_by_name("abuffersink"), nullptr, nullptr, nullptr, graph);

    // One stage alone leaves sound out above 2, and does its worst below 0.5.
    const int stages = std::max(1, int(std::ceil(std::abs(std::log2(tempo)) - 1e-9)));
    const QByteArray stage = QByteArray::number(std::pow(tempo, 1.0 / stages), 'g', 17);
    AVFilterContext *last = m_input;
    for (int index = 0; index < stages; ++index) {
        AVFilterContext *next = nullptr;
        avfilter_graph_create_filter(
            &next, avfilter_get_by_name("atempo"), nullptr, stage.constData(), nullptr, graph);
        avfilter_link(last, 0, next, 0);
        last = next;
    }
    avfilter_link(last, 0, m_output, 0);
    avfilter_graph_config(graph, nullptr);
}

AudioBuffer TempoFilter::convert(const float *samples, qint64 frames) {
    if (frames) {
        m_frame->format = AV_SAMPLE_FMT_FLT;
        m_frame->sample_rate = m_format.sampleRate;
        m_frame->nb_samples = int(frames);
        m_frame->pts = m_time;
        m_time += frames;
        av_channel_layout_uninit(&m_frame->ch_layout);
        m_frame->ch_layout.order = AV_CHANNEL_ORDER_UNSPEC;
        m_frame->ch_layout.nb_channels = m_format.channels;
        av_frame_get_buffer(m_frame.get(), 0);
        std::copy_n(samples, frames * m_format.channels, reinterpret_cast<float *>(m_frame->data[0]));
    }
    AudioBuffer result(m_format);
    if (av_buffersrc_add_frame(m_input, frames ? m_frame.get() : nullptr) < 0)
        return result;
    while (av_buffersink_get_frame(m_output, m_frame.get()) >= 0) {
        const qint64 old = result.frames();
        result.resize(old + m_frame->nb_samples);
        std::copy_n(reinterpret_cast<const float *>(m_frame->data[0]),
            m_frame->nb_samples * m_format.channels, result.samples(old));
        av_frame_unref(m_frame.get());
    }
    return result;
}
