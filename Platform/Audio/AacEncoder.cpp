#include "Platform/Audio/AacEncoder.h"

#include "Platform/Audio/Libav.h"
#include "Platform/Audio/PcmSamples.h"

#include <algorithm>
#include <vector>

struct AacEncoder::Private {
    CodecContext codec;
    ::Packet packet{av_packet_alloc()};
    Frame frame{av_frame_alloc()};
    /// Samples that don't fill a packet yet.
    std::vector<float> waiting;
    qint64 time = 0;
    /// What was asked for, in bit/s.
    int bitRate = 0;
    /// By how much the packets so far are too large, in packets of the right size.
    double excess = 0;

    void keepBitRate(int packetSize);
    bool send(const float *samples, int frames, QList<AacEncoder::Packet> &packets, Error *error);
};

std::unique_ptr<AacEncoder> AacEncoder::create(AudioFormat format, int bitRate, Error *error) {
    prepareLibav();
    auto d = std::make_unique<Private>();
    const AVCodec *codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    int result = AVERROR_ENCODER_NOT_FOUND;
    if (codec) {
        d->codec.reset(avcodec_alloc_context3(codec));
        d->codec->sample_fmt = AV_SAMPLE_FMT_FLTP;
        d->codec->sample_rate = format.sampleRate;
        d->codec->time_base = {1, format.sampleRate};
        av_channel_layout_default(&d->codec->ch_layout, format.channels);
        d->codec->bit_rate = d->bitRate = bitRate * 1000;
        d->codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
        // The default search garbles single packets, of speech as well as of tones. This one leaves less
        // noise that can be heard, at all bit rates, and is faster.
        av_opt_set(d->codec->priv_data, "aac_coder", "fast", 0);
        result = avcodec_open2(d->codec.get(), codec, nullptr);
    }
    if (result < 0) {
        fail(
            error, Error::cocoa(CocoaError::FeatureUnsupported).withUnderlying(libavError(result, {}, true)));
        return nullptr;
    }
    return std::unique_ptr<AacEncoder>(new AacEncoder(std::move(d)));
}

bool AacEncoder::isAvailable() {
    return avcodec_find_encoder(AV_CODEC_ID_AAC);
}

AacEncoder::AacEncoder(std::unique_ptr<Private> other)
    : d(std::move(other)) {}

AacEncoder::~AacEncoder() = default;

QByteArray AacEncoder::configuration() const {
    return QByteArray(reinterpret_cast<const char *>(d->codec->extradata), d->codec->extradata_size);
}

bool AacEncoder::encode(const float *samples, qint64 frames, QList<Packet> &packets, Error *error) {
    const int channels = d->codec->ch_layout.nb_channels;
    const auto size = size_t(FramesInPacket * channels);
    const float *const end = samples + frames * channels;
    while (samples < end) {
        const size_t count = std::min(size_t(end - samples), size - d->waiting.size());
        d->waiting.insert(d->waiting.end(), samples, samples + count);
        samples += count;
        if (d->waiting.size() < size)
            break;
        if (!d->send(d->waiting.data(), FramesInPacket, packets, error))
            return false;
        d->waiting.clear();
    }
    return true;
}

bool AacEncoder::drain(QList<Packet> &packets, Error *error) {
    const int rest = int(d->waiting.size()) / d->codec->ch_layout.nb_channels;
    return (!rest || d->send(d->waiting.data(), rest, packets, error)) && d->send(nullptr, 0, packets, error);
}

/// After silence the search takes too many bits, up to half more over a whole speech. So it's asked for less
/// while there are too many. What pauses save, the words after them may take.
void AacEncoder::Private::keepBitRate(int packetSize) {
    constexpr double Allowance = 1.05, Memory = 60, LeastPart = 0.25;
    const double rightSize = Allowance * bitRate / 8 * FramesInPacket / codec->sample_rate;
    excess = std::clamp(excess + packetSize / rightSize - 1, -Memory, (1 - LeastPart) * Memory);
    codec->bit_rate = int64_t(bitRate * (1 - std::max(excess, 0.0) / Memory));
}

bool AacEncoder::Private::send(
    const float *samples, int frames, QList<AacEncoder::Packet> &packets, Error *error) {
    int result = 0;
    if (samples) {
        frame->format = AV_SAMPLE_FMT_FLTP;
        frame->nb_samples = frames;
        frame->sample_rate = codec->sample_rate;
        av_channel_layout_copy(&frame->ch_layout, &codec->ch_layout);
        result = av_frame_get_buffer(frame.get(), 0);
        frame->pts = time;
        time += frames;
        const int channels = codec->ch_layout.nb_channels;
        for (int channel = 0; result >= 0 && channel < channels; ++channel) {
            auto to = reinterpret_cast<float *>(frame->extended_data[channel]);
            for (int index = 0; index < frames; ++index)
                to[index] = clippedSample(samples[index * channels + channel]);
        }
    }
    if (result >= 0)
        result = avcodec_send_frame(codec.get(), samples ? frame.get() : nullptr);
    av_frame_unref(frame.get());
    while (result >= 0) {
        result = avcodec_receive_packet(codec.get(), packet.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF)
            return true;
        if (result < 0)
            break;
        packets.append(
            {QByteArray(reinterpret_cast<const char *>(packet->data), packet->size), int(packet->duration)});
        keepBitRate(packet->size);
        av_packet_unref(packet.get());
    }
    return fail(error, libavError(result, {}, true));
}
