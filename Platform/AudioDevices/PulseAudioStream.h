#pragma once

#include "Platform/AudioDevices/PulseAudioServer.h"

/// Sound between a ring and a port of a PulseAudio server.
class PulseAudioStream final : public AudioStream {
public:
    PulseAudioStream(std::shared_ptr<PulseAudioServer> server, AudioDevices::StreamRequest request);
    ~PulseAudioStream() override;

    /// Under the server's lock.
    bool connect(const PulseAudioPort &place, Error *error);
    AudioDevices::Direction direction() const { return m_direction; }
    double latency() const override;
    void setPrompt(bool prompt) override;
    void fetchRest() override;

private:
    size_t frameSize() const { return sizeof(float) * size_t(m_ring->format().channels); }
    void capture();
    void play();
    void playSoon();
    void followState();
    bool askForPieces(double seconds);

    const std::shared_ptr<PulseAudioServer> m_server;
    const AudioDevices::Direction m_direction;
    const bool m_isMonitor;
    bool m_isPrompt = false;
    /// When it came.
    pa_usec_t m_lastPiece = 0;
    const std::shared_ptr<SampleRing> m_ring;
    const std::shared_ptr<std::function<void(const Error &)>> m_failed;
    std::unique_ptr<PulseAudioServer::SocketChoice> m_socket;
    pa_stream *m_stream = nullptr;
    pa_time_event *m_retry = nullptr;
    bool m_getsRoleLater = false;
    /// Frames of the oldest captured piece that are in the ring already.
    qint64 m_taken = 0;
};
