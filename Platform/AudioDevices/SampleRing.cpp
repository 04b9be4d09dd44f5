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
    frames = std::min(frames, available());
    const qint64 at = read % m_capacity;
    const qint64 first = std::min(frames, m_capacity - at);
    const int channels = m_format.channels;
    std::copy_n(m_samples.begin() + at * channels, first * channels, samples);
    std::copy_n(m_samples.begin(), (frames - first) * channels, samples + first * channels);
    m_read.store(read + frames, std::memory_order_release);
    wake();
    return frames;
}

void SampleRing::close() {
    m_closed.store(true, std::memory_order_release);
    wake();
}

void SampleRing::wake() {
    m_changes.fetch_add(1, std::memory_order_release);
    m_changes.notify_all();
}
