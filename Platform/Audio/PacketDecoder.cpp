#include "Platform/Audio/PacketDecoder.h"

#include <algorithm>
#include <cmath>

bool PacketDecoder::open(const AVCodecParameters &parameters, const QString &path, Error *error) {
    const AVCodec *codec = avcodec_find_decoder(parameters.codec_id);
    if (!codec)
        return fail(error, libavError(AVERROR_DECODER_NOT_FOUND, path));
    m_codec.reset(avcodec_alloc_context3(codec));
    m_frame.reset(av_frame_alloc());
    int result = avcodec_parameters_to_context(m_codec.get(), &parameters);
    m_codec->thread_count = 1;
    // The packet table knows which samples count.
    m_codec->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    if (result >= 0)
        result = avcodec_open2(m_codec.get(), codec, nullptr);
    m_format = {parameters.sample_rate, parameters.ch_layout.nb_channels};
    if (result >= 0)
        return true;
    m_codec.reset();
    return fail(error, libavError(result, path));
}

void PacketDecoder::flush() {
    avcodec_flush_buffers(m_codec.get());
}

bool PacketDecoder::decode(AVPacket *packet, std::vector<float> &samples) {
    samples.clear();
    if (avcodec_send_packet(m_codec.get(), packet) < 0)
        return false;
    while (avcodec_receive_frame(m_codec.get(), m_frame.get()) >= 0)
        appendFrame(samples);
    return !samples.empty();
}

AudioBuffer PacketDecoder::decode(const QByteArray &bytes) {
    const Packet packet(av_packet_alloc());
    std::vector<float> samples;
    if (av_new_packet(packet.get(), int(bytes.size())) < 0)
        return {};
    std::copy(bytes.begin(), bytes.end(), packet->data);
    if (!decode(packet.get(), samples))
        return {};
    AudioBuffer sound(m_format, qint64(samples.size()) / m_format.channels);
    std::copy(samples.begin(), samples.end(), sound.samples());
    return sound;
}

namespace {
/// Whoever adds or measures samples would never get rid of one that is no number.
float numberOrSilence(float value) {
    return std::isfinite(value) ? value : 0;
}

template <typename Sample, typename Convert>
void appendSamples(const AVFrame &frame, std::vector<float> &samples, Convert convert) {
    const int channels = frame.ch_layout.nb_channels;
    const size_t start = samples.size();
    samples.resize(start + size_t(frame.nb_samples) * size_t(channels));
    float *to = samples.data() + start;
    if (av_sample_fmt_is_planar(AVSampleFormat(frame.format))) {
        for (int channel = 0; channel < channels; ++channel) {
            auto from = reinterpret_cast<const Sample *>(frame.extended_data[channel]);
            for (int index = 0; index < frame.nb_samples; ++index)
                to[index * channels + channel] = convert(from[index]);
        }
    } else {
        auto from = reinterpret_cast<const Sample *>(frame.extended_data[0]);
        std::transform(from, from + frame.nb_samples * channels, to, convert);
    }
}
} // namespace

void PacketDecoder::appendFrame(std::vector<float> &samples) {
    m_format = {m_frame->sample_rate, m_frame->ch_layout.nb_channels};
    switch (av_get_packed_sample_fmt(AVSampleFormat(m_frame->format))) {
    case AV_SAMPLE_FMT_U8:
        return appendSamples<quint8>(
            *m_frame, samples, [](quint8 value) { return float(value - 128) / 0x80; });
    case AV_SAMPLE_FMT_S16:
        return appendSamples<qint16>(*m_frame, samples, [](qint16 value) { return float(value) / 0x8000; });
    case AV_SAMPLE_FMT_S32:
        return appendSamples<qint32>(*m_frame, samples, [](qint32 value) { return float(value) / 0x1p31f; });
    case AV_SAMPLE_FMT_FLT:
        return appendSamples<float>(*m_frame, samples, numberOrSilence);
    case AV_SAMPLE_FMT_DBL:
        return appendSamples<double>(
            *m_frame, samples, [](double value) { return numberOrSilence(float(value)); });
    default:
        return;
    }
}
