#pragma once

#include "Platform/Audio/AudioBuffer.h"

#include <QtGlobal>

#include <atomic>
#include <vector>

/// Sound on its way between a device's thread and a thread that may wait.
///
/// One writer, one reader. Reading and writing neither allocate nor lock; only wait() blocks.
class SampleRing {
public:
    SampleRing(AudioFormat format, qint64 capacity);

    AudioFormat format() const { return m_format; }
    qint64 capacity() const { return m_capacity; }
    /// Frames that can be read, and written, at once.
    qint64 available() const { return framesWritten() - framesRead(); }
    qint64 space() const { return m_capacity - available(); }
    /// Altogether, since the ring was made.
    qint64 framesWritten() const { return m_written.load(std::memory_order_acquire); }
    qint64 framesRead() const { return m_read.load(std::memory_order_acquire); }

    /// Answers how many frames found room.
    qint64 write(const float *samples, qint64 frames);
    /// Answers how many frames there were.
    qint64 read(float *samples, qint64 frames);
    /// Gives the writer back what the reader hasn't come to, but for the next `kept` frames.
    AudioBuffer takeBack(qint64 kept);
    /// The writer's last word: nothing more will come.
    void close();
    bool isClosed() const { return m_closed.load(std::memory_order_acquire); }
    /// Closed, and everything read.
    bool isFinished() const { return isClosed() && available() == 0; }

    /// Grows with every write, close and wake(), and with every read that found something.
    unsigned changes() const { return m_changes.load(std::memory_order_acquire); }
    /// Blocks until changes() is no longer `seen`.
    void wait(unsigned seen) const { m_changes.wait(seen, std::memory_order_acquire); }
    void wake();

private:
    const AudioFormat m_format;
    const qint64 m_capacity;
    std::vector<float> m_samples;
    std::atomic<qint64> m_written = 0;
    std::atomic<qint64> m_read = 0;
    /// Where the reader will be after its current read.
    std::atomic<qint64> m_claimed = 0;
    std::atomic<bool> m_closed = false;
    std::atomic<unsigned> m_changes = 0;
};
