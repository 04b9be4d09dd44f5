#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/AudioDevices/AudioDevices.h"
#include "Platform/Kernel/MainLoop.h"

#include <limits>
#include <map>
#include <mutex>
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
    enum class Operation {
        SetCategory,
        SetMode,
        SetActive,
        PreferInput,
        PreferOutput,
        PreferInputChannels,
        OverrideOutput,
        SelectDataSource,
        PreferDataSource,
        PreferPolarPattern,
        PreferInputOrientation,
        SetInputGain,
        Open,
    };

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
    void interrupt(bool wasSuspended = false);
    void endInterruption(bool shouldResume);
    void loseServices();
    void resetServices();
    /// Calls that would change something fail until an empty Error is given, or only the next few.
    void refuse(Operation operation, const Error &error, int times = std::numeric_limits<int>::max());
    void failStreams(const Error &error);
    /// No sound moves, and nobody is told.
    void setStandingStill(bool isStandingStill);
    /// Undetermined becomes `answer` when it's asked for.
    void setRecordPermission(RecordPermission permission, bool answer = true);
    void setInputGainSettable(bool settable);
    AudioSetup setup() const;
    StereoOrientation inputOrientation() const;

    void setListener(Listener *listener) override;
    QList<AudioPort> ports(Direction direction) const override;
    bool apply(const AudioSetup &setup, Error *error) override;
    bool selectDataSource(Direction direction, const QString &portUid, qint64 id, Error *error) override;
    bool preferDataSource(const QString &inputUid, std::optional<qint64> id, Error *error) override;
    /// An input has two channels while the data source in use listens in stereo.
    bool preferPolarPattern(
        const QString &inputUid, qint64 dataSource, const QString &pattern, Error *error) override;
    bool preferInputOrientation(StereoOrientation orientation, Error *error) override;
    std::optional<float> inputGain(const QString &portUid) const override;
    bool setInputGain(const QString &portUid, float gain, Error *error) override;
    void giveInputGainsBack() override;
    bool isOtherAudioPlaying() const override { return false; }
    RecordPermission recordPermission() const override;
    void requestRecordPermission(std::function<void(bool)> answer) override;
    std::unique_ptr<AudioStream> open(const QString &portUid, StreamRequest request, Error *error) override;

private:
    class Stream;
    bool isRefused(Operation operation, Error *error);
    AudioPort *portWith(Direction direction, const QString &uid, qint64 dataSource);
    static void countChannels(AudioPort &port);
    void moveStreams();
    void failStreamsOf(const QString &portUid, const Error &error);

    mutable std::recursive_mutex m_mutex;
    Listener *m_listener = nullptr;
    QList<AudioPort> m_inputs, m_outputs;
    std::map<QString, float> m_gains;
    std::map<Operation, std::pair<Error, int>> m_refusals;
    std::set<Stream *> m_streams;
    Timer m_timer;
    Generator m_generator;
    AudioBuffer m_output;
    AudioSetup m_setup;
    StereoOrientation m_inputOrientation = StereoOrientation::None;
    bool m_isGainSettable = true;
    RecordPermission m_permission = RecordPermission::Granted;
    bool m_permissionAnswer = true;
    bool m_hasServices = true, m_isStandingStill = false;
};
