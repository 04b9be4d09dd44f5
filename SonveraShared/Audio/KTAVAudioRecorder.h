#pragma once

#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/AudioDevices/LevelMeter.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Url.h"
#include "SonveraShared/Audio/KTAVAudioDevice.h"
#include "SonveraShared/Audio/RecorderFiles.h"

#include <array>

class DispatchQueue;
class KTAVAudioRecorder;

inline const QString KTAVAudioRecorderErrorDomain = u"KTAVAudioRecorderErrorDomain"_s;
enum class KTAVAudioRecorderError {
    RecordPermissionRefused = 1,
    /// The input delivers only silence; recording goes on.
    EmptyAudioInput = 2,
    MonitoringDestinationIncompatible = 3,
    CannotModifyFile = 4,
};

/// What a start fails with that the delegate, or the session, didn't allow.
inline const QString AVFAudioErrorDomain = u"com.apple.coreaudio.avfaudio"_s;
inline constexpr qint64 AVFAudioErrorCannotStartRecording = 0x21726563;

/// Called on the main thread.
class KTAVAudioRecorderDelegate {
public:
    virtual ~KTAVAudioRecorderDelegate() = default;
    /// After stop(), and after a failure that ended the recording: what had been recorded is in the target,
    /// or follows in the background.
    virtual void audioRecorderDidFinishRecording(KTAVAudioRecorder *recorder, bool successfully) = 0;
    /// A failure that record() itself meets is told before record() answers false.
    virtual void audioRecorderErrorDidOccur(KTAVAudioRecorder *recorder, const Error &error) = 0;
    /// A target that the recorder has left couldn't be closed, or the disk didn't take all of it. The
    /// recorder may be at another one by now, or gone.
    virtual void audioRecorderFormerTargetDidFail(const Url &, const Error &) {}
    /// Told for changes that have taken place: a start that fails isn't one.
    virtual void audioRecorderRecordingStateDidChange(KTAVAudioRecorder *recorder, bool isRecording) = 0;
    /// The target has room for one more minute. Nothing is lost if the recorder is pointed at another file
    /// within it.
    virtual void audioRecorderTargetIsNearlyFull(KTAVAudioRecorder *) {}
    /// The recording, or the listening, goes on with another input.
    virtual void audioRecorderInputDidChange(KTAVAudioRecorder *) {}

    /// Whether the delegate looks after the audio session: its category, interruptions, unplugged devices.
    /// Otherwise the recorder does.
    virtual bool ownsAudioSession() const { return false; }
    /// Asked of an owner when the session isn't ready to record. Answers whether the recorder may.
    virtual bool audioRecorderActivateAccessToHardware(KTAVAudioRecorder *) { return false; }
};

/// Where recorded sound stands.
struct AudioTime {
    qint64 sampleTime = 0;
    double sampleRate = 0;
};

/// Records the session's input into a target file, and into a backup file beside it if there's to be one.
///
/// A target that exists is written into at any position: from there on its sound is replaced, and goes on
/// behind its end. It keeps its own format. For the main thread; "framePosition", "currentTime",
/// "frameLength" and "duration" are observable.
///
/// Files are written and closed in the background, so that nobody here waits for the disk; only setURL()
/// does, with one that exists the longer the more it holds. Positions follow what is written.
///
/// What happens to the backup is logged and never disturbs the recording.
class KTAVAudioRecorder : public Object {
public:
    static inline const QString FramePositionKey = u"framePosition"_s;
    static inline const QString CurrentTimeKey = u"currentTime"_s;
    static inline const QString FrameLengthKey = u"frameLength"_s;
    static inline const QString DurationKey = u"duration"_s;

    /// Gets every buffer as the input delivered it, once it's written, with the target's frame that follows
    /// it and the buffer's own sample rate. On the recorder's thread, which may wait, but never for the main
    /// one.
    using RecordingTapBlock = std::function<void(const AudioBuffer &buffer, const AudioTime &time)>;

    // Presets are qualities from 0 to 3; the format follows the file's extension.
    static int audioQualityForPreset(qint64 preset);
    static double sampleRateForPreset(qint64 preset);
    static int bitDepthForPreset(qint64 preset);
    static qint64 presetForSampleRate(double sampleRate);
    static AudioFileSettings audioSettingsForPreset(qint64 preset, const Url &fileURL, int numberOfChannels);
    static qint64 presetForAudioSettings(const AudioFileSettings &settings);
    /// For more sound beside what has that rate. It's kept, or the nearest is taken that can be recorded.
    static AudioFileSettings audioSettingsForSampleRate(
        double sampleRate, const Url &fileURL, int numberOfChannels);
    /// 0 for an invalid format.
    static double secondsFromFramePosition(qint64 framePosition, const AudioFormat &fileFormat);
    /// Rounds down. The largest number for an infinite time.
    static qint64 framePositionFromSeconds(double seconds, const AudioFormat &fileFormat);

    KTAVAudioRecorder();
    /// Stops without telling the delegate.
    ~KTAVAudioRecorder() override;
    void init(const std::shared_ptr<AudioSession> &session = AudioSession::shared());
    void setDelegate(const std::weak_ptr<KTAVAudioRecorderDelegate> &delegate) { m_delegate = delegate; }
    /// On a full disk the backup goes first. What then is called, on other threads, answers whether it has
    /// removed something. Holds for files that are opened later.
    void setMakesRoom(std::function<bool()> call) { m_makesRoom = std::move(call); }

    /// Opens the files, and stands at the target's end. While recording, that goes on in the new files
    /// without losing a frame. If the new target can't be opened then, everything stays as it was. Without
    /// settings, preset 2 holds.
    bool setURL(const Url &url, const Url &backupURL = {},
        const std::optional<AudioFileSettings> &settings = {},
        const RecordingTapBlock &recordingTapBlock = {}, Error *error = nullptr);
    bool setURL(const Url &url, const Url &backupURL, qint64 preset, Error *error = nullptr);
    /// The same for files that aren't there yet: they are made in the background, the target once `before`
    /// has returned, which is called there, too. What is recorded until then isn't lost. If it can't be made,
    /// the recording breaks off.
    bool setNewURL(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
        const RecordingTapBlock &recordingTapBlock, const std::function<void()> &before,
        Error *error = nullptr);
    /// The same for a target that somebody has opened already, so that nobody here waits for it.
    bool setOpenedURL(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
        const RecordingTapBlock &recordingTapBlock, std::unique_ptr<RecorderFile> file);
    /// The same without a backup, and without waiting for a file that takes its time: it's opened on the
    /// queue. Not while recording. Calls back on the main thread; until then, nothing may be asked of the
    /// recorder.
    void openURL(const Url &url, const AudioFileSettings &settings,
        const RecordingTapBlock &recordingTapBlock, const std::shared_ptr<DispatchQueue> &queue,
        std::function<void(const Error &)> completion);
    const Url &url() const { return m_url; }
    const Url &backupURL() const { return m_backupURL; }
    /// All files of the backup, which goes on in a further one when a file is full.
    QList<Url> backupURLs() const;
    struct FormerFiles {
        std::shared_ptr<RecorderClosing> target = std::make_shared<RecorderClosing>();
        std::shared_ptr<RecorderClosing> backup;
        QList<Url> backupURLs;
    };
    /// What the recorder has left last.
    const FormerFiles &formerFiles() const { return m_formerFiles; }
    const AudioFileSettings &settings() const { return m_settings; }
    /// The target's; with no file open, the one that the settings describe.
    AudioFormat format() const;

    bool prepareToRecord();
    /// Answers true when it records already. After a stop it goes on in the same files, at the same position.
    /// While the user is asked for the permission, this answers false, and recording begins with a yes.
    bool record();
    /// The files stay open.
    void pause();
    /// Closes the files.
    void stop();
    bool isRecording() const { return m_recording; }
    /// Whether more than a second of sound still waits for the target's disk, or the target has failed.
    bool isTargetBehind() const;

    /// Move both files. Positions behind the end are the end; an infinite one is refused.
    bool setCurrentTime(double seconds, Error *error = nullptr);
    bool setFramePosition(qint64 framePosition, Error *error = nullptr);
    qint64 framePosition() const { return m_position.frame; }
    qint64 frameLength() const { return m_position.length; }
    double currentTime() const;
    double duration() const;
    /// How long the former target had become when the recorder turned to this one.
    double formerDuration() const { return m_formerDuration; }
    QVariant valueForKey(const QString &key) const override;

    /// The last one that the delegate was told.
    const Error &error() const { return m_error; }

    /// Listens between recordings, and measures the input. The next one begins with the latest sound, without
    /// what the one before has. The call hears when the input fails, or goes for good, while nothing is
    /// recorded; then nobody listens any more.
    bool startListening(std::function<void(const Error &)> failed, Error *error = nullptr);
    void stopListening();
    bool isListening() const { return bool(m_listener); }
    /// How much of the sound before it a recording begins with.
    void setLeadIn(double seconds) { m_engine->setLeadIn(seconds); }

    void setMeteringEnabled(bool enabled);
    bool isMeteringEnabled() const { return m_meteringEnabled; }
    /// Takes the levels from the input; without metering they become silent.
    void updateMeters();
    /// In decibels, as of the last updateMeters(); -120 for what isn't measured.
    float averagePowerForChannel(unsigned channel) const;
    float peakPowerForChannel(unsigned channel) const;

    /// Lets the input be heard.
    void setMonitoringEnabled(bool enabled);
    bool isMonitoringEnabled() const { return m_monitoringEnabled; }

    /// The devices in use now, or null.
    KTAVAudioDevice::Pointer inputSource() const;
    KTAVAudioDevice::Pointer monitoringDestination() const;
    /// Hold for later starts too.
    bool setPreferredInputSource(const KTAVAudioDevice::Pointer &device, Error *error = nullptr);
    bool setPreferredMonitoringDestination(const KTAVAudioDevice::Pointer &device, Error *error = nullptr);
    /// Of the input in use, or which would be.
    int inputNumberOfChannels() const;

private:
    struct Files {
        std::unique_ptr<RecorderFile> target;
        std::shared_ptr<RecorderBackup> backup;
        RecordingTapBlock tapBlock;
        int number = 0;
        bool isNearlyFull = false;
    };
    struct Uses {
        bool recording = false, metering = false, monitoring = false;
    };
    struct Position {
        qint64 frame = 0, length = 0;
        int sampleRate = 0;
        bool operator==(const Position &) const = default;
    };
    static Error errorFor(KTAVAudioRecorderError code, const QString &description);

    using Opening = std::function<std::unique_ptr<RecorderFile>(Error *error)>;
    bool setTarget(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
        const RecordingTapBlock &recordingTapBlock, const Opening &openTarget, bool areNew, Error *error);
    Files openFiles(const Url &url, const Url &backupURL, const AudioFileSettings &settings,
        const Opening &openTarget, bool areNew, Error *error);
    Files exchangeFiles(Files files);
    void close(Files files, bool tellsFailure = true);
    void measureClosedTarget();
    void takePosition();
    void setPosition(const Position &position);

    bool setRecording(bool recording);
    void take(const AudioBuffer &buffer);
    bool isNewlySilent(const AudioBuffer &buffer);
    void targetDidFail(const Error &error);
    void notifyOfError(const Error &error);

    bool needsEngine() const {
        return m_recording || m_meteringEnabled || m_monitoringEnabled || isListening();
    }
    bool startEngineIfNeeded();
    void stopEngineUnlessNeeded();
    void restartEngine();
    void engineDidFail(const Error &error);
    bool startEngine(Error *error);
    // What was chosen and can't be had is logged; then the system's choice holds.
    void useInputSource();
    void useMonitoringDestination();
    bool activateMonitoringDestination(Error *error);
    bool activateAudioSession(Error *error);
    bool isSessionOwned() const;
    void audioSessionInterruption(const QVariantMap &userInfo);
    void audioSessionRouteDidChange(RouteChangeReason reason);

    std::shared_ptr<AudioSession> m_session;
    std::shared_ptr<CaptureEngine> m_engine;
    std::vector<Observation> m_observations;
    /// For another input, where there is none.
    Timer m_inputWait;
    std::weak_ptr<KTAVAudioRecorderDelegate> m_delegate;
    Url m_url, m_backupURL;
    AudioFileSettings m_settings;
    std::function<bool()> m_makesRoom;
    Error m_error;
    bool m_recording = false, m_meteringEnabled = false, m_monitoringEnabled = false;
    std::function<void(const Error &)> m_listener;
    /// What the end of an interruption brings back.
    Uses m_interruptedUses;
    bool m_isInterrupted = false;
    /// The recorder itself has activated the session.
    bool m_hasActivatedSession = false;
    KTAVAudioDevice::Pointer m_preferredInputSource, m_preferredMonitoringDestination;
    std::array<float, LevelMeter::MaximumChannels> m_averagePower, m_peakPower;

    // Guarded by the mutex, which the recording thread holds while it writes.
    mutable std::recursive_mutex m_filesMutex;
    Files m_files;
    int m_lastNumber = 0;
    double m_secondsOfSilence = 0;
    /// In this take.
    bool m_hasHeardSound = false;

    FormerFiles m_formerFiles;
    /// The target, as it was when it was closed.
    std::optional<RecorderFile::Former> m_closedTarget;
    Position m_position;
    /// The last piece of sound that it counts.
    quint64 m_lastPiece = 0;
    double m_formerDuration = 0;
    /// Nobody knows yet where in the file to go on.
    bool m_startsAtEnd = true;
};
