#include "Platform/Audio/AacEncoder.h"

#include "Platform/Audio/Libav.h"
#include "Platform/Audio/PcmSamples.h"

extern "C" {
#include <libavutil/tx.h>
}

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#define av_tx_init LATE_FUNCTION(libavFunction, av_tx_init)
#define av_tx_uninit LATE_FUNCTION(libavFunction, av_tx_uninit)

namespace {
constexpr int Half = AacEncoder::FramesInPacket;

/// The encoder's search spends all bits that it's given. On a whistle or a beep, its steps become so fine
/// that the peak exceeds the largest code, and comes out garbled. Noise far below the tone gives it other
/// work. Fewer bits would do, too, but libav narrows the frequencies with them, and the tone would be gone.
class ToneGuard {
public:
    ToneGuard() {
        const float scale = 1;
        if (av_tx_init(&m_context, &m_transform, AV_TX_FLOAT_MDCT, 0, Half, &scale, 0) < 0)
            m_transform = nullptr;
        // Unlike the encoder's own window, this one leaves a pure tone only a few lines.
        for (size_t index = 0; index < m_window.size(); ++index)
            m_window[index] =
                float(std::pow(std::sin(std::numbers::pi * (double(index) + 0.5) / 2 / Half), 4));
    }
    ~ToneGuard() { av_tx_uninit(&m_context); }
    ToneGuard(const ToneGuard &) = delete;
    ToneGuard &operator=(const ToneGuard &) = delete;

    /// For the next `Half` samples of a channel, of which `before` holds the last ones. `bits` is what a
    /// packet has for them.
    void guard(float *samples, std::array<float, Half> &before, double bits) {
        for (size_t index = 0; index < Half; ++index) {
            m_samples[index] = before[index] * m_window[index];
            m_samples[index + Half] = samples[index] * m_window[index + Half];
        }
        std::copy_n(samples, Half, before.begin());
        // At 1, it makes lines of this size.
        constexpr float LineOfNoise = 9.66F;
        const float noise = noiseFor(bits) / LineOfNoise;
        std::uniform_real_distribution<float> distribution(-noise, noise);
        for (int index = 0; noise > 0 && index < Half; ++index)
            samples[index] += distribution(m_random);
    }

private:
    /// The size of its lines.
    float noiseFor(double bits) {
        if (!m_transform)
            return 0;
        m_transform(m_context, m_lines.data(), m_samples.data(), sizeof(float));
        float peak = 0;
        for (const float line : m_lines)
            peak = std::max(peak, std::abs(line));
        // By measurement. More would only be heard.
        const double needed = std::min(200 + 0.8 * bits, 3500.0);
        constexpr float Least = 1e-5F, Most = 3e-3F, Step = 1.4F;
        float noise = 0;
        while (peak > 0 && noise < Most && !hasWork(noise, peak, needed))
            noise = std::max(noise * Step, Least);
        return noise * peak;
    }
    /// Whether the lines take that many bits while the peak stays at half of the largest code.
    bool hasWork(float noise, float peak, double bits) const {
        constexpr float PeakCode = 4096;
        for (size_t index = 0; index < m_lines.size() && bits > 0; ++index) {
            const float size = m_lines[index] / peak;
            const float root = std::sqrt(std::sqrt(size * size + noise * noise));
            // Codes are sizes to the power of 3/4.
            bits -= std::log2(1 + 2 * PeakCode * root * std::sqrt(root));
        }
        return bits <= 0;
    }

    AVTXContext *m_context = nullptr;
    av_tx_fn m_transform = nullptr;
    std::minstd_rand m_random;
    std::array<float, 2 * Half> m_window;
    alignas(64) std::array<float, 2 * Half> m_samples;
    alignas(64) std::array<float, Half> m_lines;
};
} // namespace

struct AacEncoder::Private {
    CodecContext codec;
    ::Packet packet{av_packet_alloc()};
    Frame frame{av_frame_alloc()};
    ToneGuard toneGuard;
    /// Each channel's last samples.
    std::vector<std::array<float, Half>> before;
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
        d->before.resize(size_t(format.channels));
        // At the lowest rate, libav would leave out half a kilohertz more, which speech needs.
        if (bitRate < 18 * format.channels)
            d->codec->cutoff = 3600;
        // The default search garbles single packets, of speech as well as of tones. This one leaves less
        // noise that can be heard, at all bit rates, and is faster.
        av_opt_set(d->codec->priv_data, "aac_coder", "fast", 0);
        // What is meant to shape noise in time adds bursts of it to singing.
        av_opt_set(d->codec->priv_data, "aac_tns", "0", 0);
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
            // The last ones don't fill a packet.
            if (frames == FramesInPacket)
                toneGuard.guard(to, before[size_t(channel)],
                    double(bitRate) * FramesInPacket / codec->sample_rate / channels);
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
