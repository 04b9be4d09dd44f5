#pragma once

#include "Platform/Audio/AudioDevices.h"
#include "Platform/Kernel/MainLoop.h"

#include <QByteArray>

struct pa_context;
struct pa_sink_info;
struct pa_source_info;
struct pa_threaded_mainloop;

/// The devices of a PulseAudio server, or of one that speaks like it.
///
/// Each socket of a card is a port. A server that goes away is looked for until it's back. For the main
/// thread, apart from what AudioDevices allows.
class PulseAudioDevices final : public AudioDevices {
public:
    /// An empty address means the user's own server.
    explicit PulseAudioDevices(const QByteArray &server = {});
    ~PulseAudioDevices() override;

    void setListener(Listener *listener) override;
    /// Waits for the server's first answer, but not for long.
    QList<AudioPort> ports(Direction direction) const override;
    bool apply(const AudioSetup &setup, Error *error) override;
    bool selectDataSource(Direction direction, const QString &portUid, qint64 id, Error *error) override;
    std::optional<float> inputGain(const QString &portUid) const override;
    bool setInputGain(const QString &portUid, float gain, Error *error) override;
    RecordPermission recordPermission() const override { return RecordPermission::Granted; }
    void requestRecordPermission(std::function<void(bool)> answer) override;
    std::unique_ptr<AudioStream> open(Direction direction, const QString &portUid,
        std::shared_ptr<SampleRing> ring, std::function<void(const Error &)> failed, Error *error) override;

private:
    class Stream;
    struct Private;
    const std::shared_ptr<Private> d;
};
