#pragma once

#include "Platform/AudioDevices/AudioDevices.h"
#include "Platform/AudioDevices/ChangedVolumes.h"

#include <QByteArray>

/// The devices of a PulseAudio server, or of one that speaks like it.
///
/// Each socket of a card is a port; the server mixes what its programs play. A microphone whose echoes it
/// takes out is heard that way, unless the setup asks for the sound as it is. A server that goes away is
/// looked for until it's back. For the main thread, apart from what AudioDevices allows.
class PulseAudioDevices final : public AudioDevices {
public:
    /// An empty address means the user's own server.
    explicit PulseAudioDevices(const QByteArray &server = {});
    ~PulseAudioDevices() override;

    void setListener(Listener *listener) override;
    /// Waits for the server's first answer, but not for long.
    QList<AudioPort> ports(Direction direction) const override;
    bool arePortsKnown() const override;
    bool apply(const AudioSetup &setup, Error *error) override;
    bool canImproveInputs() const override;
    std::optional<float> inputGain(const QString &portUid) const override;
    bool setInputGain(const QString &portUid, float gain, Error *error) override;
    void giveInputGainsBack() override;
    bool isOtherAudioPlaying() const override;
    RecordPermission recordPermission() const override { return RecordPermission::Granted; }
    void requestRecordPermission(std::function<void(bool)> answer) override;
    std::unique_ptr<AudioStream> open(const QString &portUid, StreamRequest request, Error *error) override;

private:
    const std::shared_ptr<PulseAudioServer> m_server;
    ChangedVolumes m_changedVolumes;
};
