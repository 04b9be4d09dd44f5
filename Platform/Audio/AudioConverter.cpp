/*
 * Mixes and resamples a stream block by block. convert() brings the channels down before
 * resampling and up after it, and counts the frames that go in and come out. drain() empties the
 * resampler, uses these counts to give the whole stream its due length, and sets them back, so it
 * has to end one stream before the next begins.
 */
#include "Platform/Audio/AudioConverter.h"

#include "Platform/Audio/LateLibav.h"

#include <algorithm>
#include <cmath>

static void freeResampler(SwrContext *resampler) {
    swr_free(&resampler);
}

AudioConverter::AudioConverter(AudioFormat from, AudioFormat to)
    : m_from(from)
    , m_to(to)
    , m_resampler(nullptr, freeResampler) {
    if (from.sampleRate == to.sampleRate)
        return;
    AVChannelLayout layout = {};
    // Without an order the resampler knows only a number of channels, the same on both sides, so
    // it leaves them unmixed; mixChannels() does that part.
    layout.order = AV_CHANNEL_ORDER_UNSPEC;
    layout.nb_channels = std::min(from.channels, to.channels);
    SwrContext *resampler = nullptr;
    swr_alloc_set_opts2(&resampler, &layout, AV_SAMPLE_FMT_FLT, to.sampleRate, &layout, AV_SAMPLE_FMT_FLT,
        from.sampleRate, 0, nullptr);
    swr_init(resampler);
    m_resampler.reset(resampler);
}

AudioConverter::~AudioConverter() = default;

static AudioBuffer mixed(const float *samples, qint64 frames, AudioFormat from, int channels) {
    AudioBuffer buffer({from.sampleRate, channels}, frames);
    mixChannels(samples, from.channels, buffer.samples(), channels, frames);
    return buffer;
}

AudioBuffer AudioConverter::convert(const float *samples, qint64 frames) {
    m_framesIn += frames;
    // Resampled where there are fewer channels.
    AudioBuffer buffer = mixed(samples, frames, m_from, std::min(m_from.channels, m_to.channels));
    if (m_resampler)
        buffer = resample(buffer.samples(), frames);
    if (buffer.format().channels != m_to.channels)
        buffer = mixed(buffer.samples(), buffer.frames(), buffer.format(), m_to.channels);
    m_framesOut += buffer.frames();
    return buffer;
}

AudioBuffer AudioConverter::resample(const float *samples, qint64 frames) {
    const int room = swr_get_out_samples(m_resampler.get(), int(frames));
    AudioBuffer buffer({m_to.sampleRate, std::min(m_from.channels, m_to.channels)}, std::max(room, 0));
    auto to = reinterpret_cast<uint8_t *>(buffer.samples());
    auto from = reinterpret_cast<const uint8_t *>(samples);
    // Null input makes swr_convert() give out what it has held back, which is how drain() gets the
    // rest.
    const int count = swr_convert(m_resampler.get(), &to, room, samples ? &from : nullptr, int(frames));
    buffer.resize(std::max(count, 0));
    return buffer;
}

AudioBuffer AudioConverter::drain() {
    AudioBuffer buffer(m_to);
    if (m_resampler) {
        const AudioBuffer rest = resample(nullptr, 0);
        buffer = mixed(rest.samples(), rest.frames(), rest.format(), m_to.channels);
        // Cuts or adds silence: 1000 frames from 44100 to 48000 Hz make 1088, so if convert() gave
        // 1070, 18 are left.
        buffer.resize(std::max<qint64>(
            std::llround(double(m_framesIn) * m_to.sampleRate / m_from.sampleRate) - m_framesOut, 0));
        // A flushed resampler has to be initialised again before it takes another stream.
        swr_init(m_resampler.get());
    }
    m_framesIn = m_framesOut = 0;
    return buffer;
}

void mixChannels(const float *from, int fromChannels, float *to, int toChannels, qint64 frames) {
    if (fromChannels == toChannels) {
        std::copy_n(from, frames * fromChannels, to);
        return;
    }
    // Surplus channels go round robin; what meets on one channel is averaged.
    for (qint64 frame = 0; frame < frames; ++frame, from += fromChannels, to += toChannels)
        for (int channel = 0; channel < toChannels; ++channel) {
            float sum = 0;
            int count = 0;
            // From 5 channels to 2, the first averages 0, 2 and 4, the second 1 and 3. From 1 to
            // 2, both take source 0. The start lies below fromChannels, so count is at least 1.
            for (int source = channel % fromChannels; source < fromChannels; source += toChannels, ++count)
                sum += from[source];
            to[channel] = sum / float(count);
        }
}
