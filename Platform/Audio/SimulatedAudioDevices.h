#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioDevices.h"
#include "Platform/Kernel/MainLoop.h"

#include <map>
#include <set>

/// Devices that exist on the main loop's clock alone, and do what a test tells them.
///
/// Streams move sound when the clock is advanced, 10 ms at a time, and never faster than the other end of the
/// ring works: nothing is lost or silent because a thread was late. All calls on the main thread, apart from
/// those of AudioDevices.
class SimulatedAudioDevices final : public AudioDevices {
public:
    /// Fills `frames` frames, the first of which is the stream's frame `position`.
    using Generator = std::function<void(float *samples, qint64 frames, qint64 position, AudioFormat format)>;
    /// What a test may let fail.
    enum class Operation { Apply, SelectDataSource, SetInputGain, Open };

    SimulatedAudioDevices();
    ~SimulatedAudioDevices() override;

    /// The port becomes the system's first choice. One with the same identifier is replaced.
    void plug(Direction direction, const AudioPort &port);
    /// Streams of the port fail.
    void unplug(const QString &portUid);
    /// What the microphones hear; silence by default.
    void setGenerator(Generator generator);
    /// All that was played since the last call, in the format of the latest stream.
    AudioBuffer takeOutput();
    void interrupt();
    void endInterruption(bool shouldResume);
    void loseServices();
    void resetServices();
    /// The calls fail until an empty Error is given.
    void refuse(Operation operation, const Error &error);
    void failStreams(const Error &error);
    /// Undetermined becomes `answer` when it's asked for.
    void setRecordPermission(RecordPermission permission, bool answer = true);
    AudioSetup setup() const;

    void setListener(Listener *listener) override;
    QList<AudioPort> ports(Direction direction) const override;
    bool apply(const AudioSetup &setup, Error *error) override;
    bool selectDataSource(Direction direction, const QString &portUid, qint64 id, Error *error) override;
    std::optional<float> inputGain(const QString &portUid) const override;
    bool setInputGain(const QString &portUid, float gain, Error *error) override;
    RecordPermission recordPermission() const override;
    void requestRecordPermission(std::function<void(bool)> answer) override;
    std::unique_ptr<AudioStream> open(Direction direction, const QString &portUid,
        std::shared_ptr<SampleRing> ring, std::function<void(const Error &)> failed, Error *error) override;

private:
    class Stream;
    bool isRefused(Operation operation, Error *error) const;
    void moveStreams();
    void failStreamsOf(const QString &portUid, const Error &error);

    mutable std::recursive_mutex m_mutex;
    Listener *m_listener = nullptr;
    QList<AudioPort> m_inputs, m_outputs;
    std::map<QString, float> m_gains;
    std::map<Operation, Error> m_refusals;
    std::set<Stream *> m_streams;
    Timer m_timer;
    Generator m_generator;
    AudioBuffer m_output;
    AudioSetup m_setup;
    RecordPermission m_permission = RecordPermission::Granted;
    bool m_permissionAnswer = true;
    bool m_hasServices = true;
};
