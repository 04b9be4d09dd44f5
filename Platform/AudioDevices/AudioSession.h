#pragma once

#include "Platform/AudioDevices/AudioDevices.h"
#include "Platform/Kernel/Object.h"

namespace AudioCategory {
inline const QString Ambient = u"AVAudioSessionCategoryAmbient"_s;
inline const QString SoloAmbient = u"AVAudioSessionCategorySoloAmbient"_s;
inline const QString Playback = u"AVAudioSessionCategoryPlayback"_s;
inline const QString Record = u"AVAudioSessionCategoryRecord"_s;
inline const QString PlayAndRecord = u"AVAudioSessionCategoryPlayAndRecord"_s;
inline const QString MultiRoute = u"AVAudioSessionCategoryMultiRoute"_s;
bool records(const QString &category);
} // namespace AudioCategory

namespace AudioCategoryOption {
enum Option : unsigned {
    MixWithOthers = 1,
    AllowBluetooth = 4,
    DefaultToSpeaker = 8,
    AllowBluetoothA2DP = 32,
    AllowAirPlay = 64,
};
}

namespace AudioMode {
inline const QString Default = u"AVAudioSessionModeDefault"_s;
/// The sound as the microphone gives it, unfiltered.
inline const QString Measurement = u"AVAudioSessionModeMeasurement"_s;
} // namespace AudioMode

enum class RouteChangeReason {
    NewDeviceAvailable = 1,
    OldDeviceUnavailable = 2,
    CategoryChange = 3,
    Override = 4,
    Unknown = 5,
    WakeFromSleep = 6,
    NoSuitableRoute = 7,
    ConfigurationChange = 8,
};
/// For log messages.
QString nameOf(RouteChangeReason reason);

/// Ports in use; the first one counts.
struct AudioRoute {
    QList<AudioPort> inputs;
    QList<AudioPort> outputs;

    bool operator==(const AudioRoute &) const = default;
};

/// What the application does with sound, and the ports that this leads to.
///
/// Any thread may call, and any call may fail. Notices are posted on the main thread with the session as
/// their object, after the call that caused them. "availableInputs", "inputDataSources" and
/// "outputDataSources" are observable, in the same way.
class AudioSession : public Object, private AudioDevices::Listener {
public:
    /// Notices, and the keys of what they tell.
    static inline const QString InterruptionNotification = u"AVAudioSessionInterruptionNotification"_s;
    /// True when an interruption begins.
    static inline const QString InterruptionBeganKey = u"began"_s;
    /// At the beginning: whether the application was suspended then and has nothing left to interrupt.
    static inline const QString WasSuspendedKey = u"wasSuspended"_s;
    /// At the end: whether to go on with what was interrupted.
    static inline const QString ShouldResumeKey = u"shouldResume"_s;
    static inline const QString RouteChangeNotification = u"AVAudioSessionRouteChangeNotification"_s;
    /// The number of a RouteChangeReason. Told as well when ports come or go that aren't in use. While
    /// recording, an output that nothing is played to isn't.
    static inline const QString RouteChangeReasonKey = u"reason"_s;
    static inline const QString ServicesWereLostNotification =
        u"AVAudioSessionMediaServicesWereLostNotification"_s;
    static inline const QString ServicesWereResetNotification =
        u"AVAudioSessionMediaServicesWereResetNotification"_s;

    /// The session that the application uses. Without devices until the launch has set one that has them.
    static std::shared_ptr<AudioSession> shared();
    static void setShared(const std::shared_ptr<AudioSession> &session);

    /// Null devices have no ports, and nothing can be opened.
    explicit AudioSession(std::shared_ptr<AudioDevices> devices = nullptr);
    ~AudioSession() override;

    QString category() const;
    unsigned categoryOptions() const;
    bool setCategory(const QString &category, unsigned options = 0, Error *error = nullptr);
    QString mode() const;
    bool setMode(const QString &mode, Error *error = nullptr);
    bool isActive() const;
    bool setActive(bool active, Error *error = nullptr);

    /// All that are plugged in, whatever the options allow.
    QList<AudioPort> ports(AudioDevices::Direction direction) const;
    /// Until they are, whoever asks for them waits for the sound server. Its answer changes the route.
    bool arePortsKnown() const { return !m_devices || m_devices->arePortsKnown(); }
    /// Bluetooth ports that the options don't allow are left out where there are others, and so are ports
    /// that need to be chosen, unless one is preferred.
    QList<AudioPort> availableInputs() const;
    bool isInputAvailable() const { return !availableInputs().isEmpty(); }
    /// What other options would leave. The system chooses the first.
    QList<AudioPort> inputsWith(unsigned options) const { return inputsFor({.options = options}); }
    /// Without inputs while the category doesn't record, without outputs while it only records. An output
    /// that the options don't allow is used where there is no other.
    AudioRoute currentRoute() const;
    /// What that would lead to.
    AudioRoute routeWith(const QString &category, unsigned options) const;
    /// An empty text leaves the choice to the system. A port that is unplugged is preferred again when it
    /// comes back.
    bool setPreferredInput(const QString &portUid, Error *error = nullptr);
    QString preferredInput() const;
    /// Wins over the options, but not over overrideOutputToSpeaker(). Holds until an output is plugged in
    /// that the system itself would choose; one that is unplugged is preferred again when it comes back.
    bool setPreferredOutput(const QString &portUid, Error *error = nullptr);
    QString preferredOutput() const;
    QList<AudioDataSource> inputDataSources() const;
    QList<AudioDataSource> outputDataSources() const;
    std::optional<AudioDataSource> inputDataSource() const;
    std::optional<AudioDataSource> outputDataSource() const;
    bool setInputDataSource(qint64 id, Error *error = nullptr);
    bool setOutputDataSource(qint64 id, Error *error = nullptr);
    /// For an available input, in use or not. Nothing leaves the choice to the system.
    bool setPreferredDataSource(const QString &inputUid, std::optional<qint64> id, Error *error = nullptr);
    bool setPreferredPolarPattern(
        const QString &inputUid, qint64 dataSource, const QString &pattern, Error *error = nullptr);
    StereoOrientation preferredInputOrientation() const;
    bool setPreferredInputOrientation(StereoOrientation orientation, Error *error = nullptr);
    /// Until the category changes.
    bool overrideOutputToSpeaker(bool toSpeaker, Error *error = nullptr);

    /// 0 without an input.
    int inputNumberOfChannels() const;
    int maximumInputNumberOfChannels() const;
    int maximumOutputNumberOfChannels() const;
    /// An input that has fewer gives what it has.
    bool setPreferredInputNumberOfChannels(int channels, Error *error = nullptr);
    /// Of the input, or else of the output; 0 without both.
    int sampleRate() const;

    bool isInputGainSettable() const;
    /// From 0 to 1.
    float inputGain() const;
    /// Returns at once; the gain follows. It holds until the session ends, or only plays.
    bool setInputGain(float gain, Error *error = nullptr);
    /// For when nobody records, though the session could.
    void giveInputGainsBack();

    /// Whether the machine improves the sound of a microphone, unless the mode is AudioMode::Measurement.
    bool canImproveInputs() const;

    /// Whether another program plays something now.
    bool isOtherAudioPlaying() const;

    RecordPermission recordPermission() const;
    /// The answer comes on the main thread.
    void requestRecordPermission(std::function<void(bool granted)> answer);

    /// A stream from or to the current route. As AudioDevices::open().
    std::unique_ptr<AudioStream> open(AudioDevices::StreamRequest request, Error *error = nullptr);

private:
    QList<AudioPort> inputsFor(const AudioSetup &setup) const;
    AudioRoute routeFor(const AudioSetup &setup) const;
    bool apply(const AudioSetup &setup, Error *error);
    bool selectDataSource(AudioDevices::Direction direction, qint64 id, Error *error);
    bool noteIf(bool done, RouteChangeReason reason);
    void noteRoute(RouteChangeReason reason, bool isNews = false);
    void post(const QString &name, const QVariantMap &userInfo = {});

    void portsDidChange() override;
    void interruptionDidBegin(bool wasSuspended) override;
    void interruptionDidEnd(bool shouldResume) override;
    void servicesWereLost() override;
    void servicesWereReset() override;

    const std::shared_ptr<AudioDevices> m_devices;
    AudioSetup m_setup;
    StereoOrientation m_inputOrientation = StereoOrientation::None;
    /// As last told.
    AudioRoute m_route;
    QList<AudioPort> m_availableInputs;
    /// As the devices had them when they last changed.
    QList<AudioPort> m_inputs, m_outputs;
    /// Lives as long as something is played.
    std::weak_ptr<SampleRing> m_played;
};
