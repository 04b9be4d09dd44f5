#pragma once

#include "Platform/AudioDevices/PulseAudioServer.h"

/// Sound between a ring and a port of a PulseAudio server.
class PulseAudioStream final : public AudioStream {
public:
    PulseAudioStream(std::shared_ptr<PulseAudioServer> server, std::shared_ptr<SampleRing> ring,
        std::function<void(const Error &)> failed);
    ~PulseAudioStream() override;

    /// Under the server's lock.
    bool connect(AudioDevices::Direction direction, const PulseAudioPort &place, Error *error);
    double latency() const override;

private:
    size_t frameSize() const { return sizeof(float) * size_t(m_ring->format().channels); }
    void capture();
    void play(size_t size);
    void followState();

    const std::shared_ptr<PulseAudioServer> m_server;
    const std::shared_ptr<SampleRing> m_ring;
    const std::shared_ptr<std::function<void(const Error &)>> m_failed;
    std::unique_ptr<PulseAudioServer::SocketChoice> m_socket;
    pa_stream *m_stream = nullptr;
    bool m_getsRoleLater = false;
    /// Frames of the oldest captured piece that are in the ring already.
    qint64 m_taken = 0;
};
