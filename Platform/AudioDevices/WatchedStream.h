#pragma once

#include "Platform/AudioDevices/AudioDevices.h"
#include "Platform/Kernel/MainLoop.h"

/// Another stream, which fails with ETIMEDOUT when no sound has moved for a few seconds: a service that hangs
/// says nothing. One that waits for the ring's other end isn't to blame. Main thread.
class WatchedStream final : public AudioStream {
public:
    using Open =
        std::function<std::unique_ptr<AudioStream>(AudioDevices::StreamRequest request, Error *error)>;
    /// Null when the other one can't be opened.
    static std::unique_ptr<AudioStream> open(
        const AudioDevices::StreamRequest &request, const Open &open, Error *error);

    double latency() const override { return m_stream->latency(); }
    void setPrompt(bool prompt) override { m_stream->setPrompt(prompt); }
    void fetchRest() override { m_stream->fetchRest(); }

private:
    void look();

    AudioDevices::Direction m_direction = AudioDevices::Direction::Input;
    std::shared_ptr<SampleRing> m_ring;
    std::function<void(const Error &)> m_failed;
    std::unique_ptr<AudioStream> m_stream;
    qint64 m_moved = 0;
    int m_looksWithoutSound = 0;
    Timer m_timer;
};
