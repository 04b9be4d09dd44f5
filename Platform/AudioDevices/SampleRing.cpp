#include "Platform/AudioDevices/SampleRing.h"

#include <algorithm>

SampleRing::SampleRing(AudioFormat format, qint64 capacity)
    : m_format(format)
    , m_capacity(capacity)
    , m_samples(size_t(capacity * format.channels)) {}

qint64 SampleRing::write(const float *samples, qint64 frames) {
    const qint64 written = m_written.load(std::memory_order_relaxed);
    frames = std::min(frames, space());
    const qint64 at = written % m_capacity;
    const qint64 first = std::min(frames, m_capacity - at);
    const int channels = m_format.channels;
    std::copy_n(samples, first * channels, m_samples.begin() + at * channels);
    std::copy_n(samples + first * channels, (frames - first) * channels, m_samples.begin());
    m_written.store(written + frames, std::memory_order_release);
    wake();
    return frames;
}

qint64 SampleRing::read(float *samples, qint64 frames) {
    const qint64 read = m_read.load(std::memory_order_relaxed);
    // The writer may take back what isn't claimed, at any moment: either it sees the claim, or it's seen
    // here.
    m_claimed = read + std::clamp<qint64>(m_written.load() - read, 0, frames);
    frames = std::clamp<qint64>(m_written.load() - read, 0, m_claimed - read);
    const qint64 at = read % m_capacity;
    const qint64 first = std::min(frames, m_capacity - at);
    const int channels = m_format.channels;
    std::copy_n(m_samples.begin() + at * channels, first * channels, samples);
    std::copy_n(m_samples.begin(), (frames - first) * channels, samples + first * channels);
    m_read.store(read + frames, std::memory_order_release);
    // A reader that waits for sound would only wake itself.
    if (frames > 0)
        wake();
    return frames;
}

AudioBuffer SampleRing::takeBack(qint64 kept) {
    const qint64 written = m_written;
    qint64 end = std::min(written, m_read + kept);
    m_written = end;
    if (const qint64 claimed = m_claimed; claimed > end) {
        end = claimed;
        m_written = end;
    }
    AudioBuffer taken(m_format, written - end);
    for (qint64 frame = end; frame < written; ++frame)
        std::copy_n(m_samples.begin() + frame % m_capacity * m_format.channels, m_format.channels,
            taken.samples(frame - end));
    return taken;
}

void SampleRing::close() {
    m_closed.store(true, std::memory_order_release);
    wake();
}

void SampleRing::wake() {
    m_changes.fetch_add(1, std::memory_order_release);
    m_changes.notify_all();
}
