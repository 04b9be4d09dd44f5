#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "SonveraShared/Audio/AudioSessionAudioSource.h"

#include <QHash>

#include <atomic>

class ViewController;

// Posted with the manager as their object. The first two come on the thread on which the session was
// interrupted or activated, the third on the main thread.
inline const QString kAudioSessionManagerInterruptionWillBegin =
    u"AudioSessionManagerInterruptionWillBegin"_s;
/// What was interrupted may go on.
inline const QString kAudioSessionManagerInterruptionDidEnd = u"AudioSessionManagerInterruptionDidEnd"_s;
inline const QString kAudioSessionManagerAudioRouteChanged = u"AudioSessionManagerAudioRouteChanged"_s;
/// True when the device in use went away; there is no such key otherwise.
inline const QString kAudioSessionManagerAudioRouteChangeAsOldDeviceNotAvailable =
    u"AudioSessionManagerAudioRouteChangeAsOldDeviceNotAvailable"_s;

/// The one owner of the audio session. Whoever plays, records or measures sound is its client meanwhile and
/// says what for; the session follows from all of them and from the settings.
///
/// Any thread may call, but for what says otherwise. Nothing here reports an error, unless it has one to
/// give: what fails is logged, and tried again when the next client starts.
class AudioSessionManager : public Object {
public:
    static const std::shared_ptr<AudioSessionManager> &sharedAudioSessionManager();
    static const std::shared_ptr<KTNSLogger> &sessionLogger();
    void init(const std::shared_ptr<AudioSession> &session = AudioSession::shared());

    /// Makes somebody a client, or changes a client's category: one of AudioCategory. A client isn't kept
    /// alive, and stops before it goes. With `isDefault`, it only shows what it would record with: the
    /// microphone keeps its level.
    void audioWillStart(const Object *client, const QString &category, bool isDefault = false);
    /// The session stays active for another second after the last client.
    void audioDidStop(const Object *client, bool isDefault = false);
    bool isAudioStarted(const Object *client) const;
    QString currentCategory() const { return m_session->category(); }
    /// Sets the session up anew, for when it refuses to work.
    void reset();
    bool isActive() const;
    bool interrupted() const;

    /// 1 when granted, -1 when denied, 0 when nobody has been asked.
    int recordPermissionState() const;
    /// Asks the user, unless that has been done.
    void requestRecordPermission();
    /// Has other programs make way.
    void requestSessionFocus();
    /// Calls once, on the main thread: when the sound has ended, and also when it can't be played. Whoever
    /// comes while it plays waits for the same end.
    static void playStartRecordingSound(std::function<void()> completion = {});

    // What is used now. "routeDescription" is observable, and told whenever the route may have changed.
    void updateRouteDescriptionIfNeeded();
    QString routeDescription() const;
    AudioSessionAudioSource::Pointer inputAudioSource() const;
    AudioSessionAudioSource::Pointer outputAudioSource() const;
    AudioSessionAudioSource::List availableInputs() const;
    AudioSessionAudioSource::List availableOutputs() const;
    /// The title; "-" without a source.
    QString inputRouteDescription() const;
    QString outputRouteDescription() const;
    /// Empty without an input.
    QString inputRouteUID() const;
    int channelsCount() const { return m_session->inputNumberOfChannels(); }
    /// Also while nobody records.
    AudioSessionAudioSource::List allAvailableInputs() const;
    /// What a recording gets if the settings name this one; null stands for the system's choice. The same
    /// again while nobody can tell.
    AudioSessionAudioSource::Pointer inputForSetting(const AudioSessionAudioSource::Pointer &source) const;
    bool detectBluetoothHeadset() const;
    /// Without an error when there is no such source.
    bool setInputAudioSource(const AudioSessionAudioSource &source, Error *error = nullptr);
    /// Among those of the output in use.
    bool setOutputAudioSource(const AudioSessionAudioSource &source, Error *error = nullptr);
    /// Takes the input that the settings name, else the system's.
    void updateInputSource();
    /// Takes it if it was missing and has come. For when nobody records: one that is still missing then
    /// doesn't take over a recording that begins without it.
    void useArrivedInputSource();

    // Each input keeps the gain, from 0 to 1, that it was last given: here, or elsewhere during a recording.
    // One that was never given any here has the system's, and so have all as long as nobody records.
    bool inputGainAvailable() const { return m_session->isInputGainSettable(); }
    /// While nobody records, that of the next recording.
    float inputGain() const;
    void setInputGain(float gain);
    void applyInputGain();
    /// What the input in use had before it was changed here.
    float defaultInputGainForCurrentRoute();

    // Stereo with the machine's own microphones: only where these can do it. With a screen: main thread.
    bool isBuiltinInputAndStereoAvailable() const;
    bool requestBuiltinStereoInputWithOrientationOfViewController(
        const std::shared_ptr<ViewController> &controller);
    bool stopBuiltinStereoInput();
    bool updateBuiltinStereoOrientationWithViewController(const std::shared_ptr<ViewController> &controller);
    /// From 1 to 4: portrait, upside down, landscape right and left.
    static StereoOrientation audioOrientationForInterfaceOrientation(int orientation);
    static StereoOrientation audioOrientationForViewController(
        const std::shared_ptr<ViewController> &controller);

    QVariant valueForKey(const QString &key) const override;

protected:
    virtual bool isScreenReaderRunning() const;

private:
    class Work;
    struct Client {
        const Object *object;
        QString category;
        bool isDefault;
    };

    QString preferredSessionCategory() const;
    /// Or waits for a sound.
    bool isRecording() const;
    bool isRecordingRead() const;
    void updateSessionProperties();
    unsigned optionsFor(const QString &category) const;
    bool setCategory(const QString &category, unsigned options);
    void updateFiltersMode();
    bool mustOutputToSpeaker();
    void updateOverrideInputOutput();
    void updateActiveSessionProperties();
    void activateSession();
    void cancelDeactivation();
    void requestSessionDeactivation(int retries);
    void deactivateSession(int retries);
    void setInterrupted(bool interrupted);
    void tellInterruption(bool begins);
    void logSourcesIfNeeded();
    /// Whether the settings name one that isn't plugged in.
    bool isInputMissing() const;

    void sessionInterruptionNotification(const QVariantMap &userInfo);
    void sessionRouteChangeNotification(RouteChangeReason reason);
    void sessionMediaServicesWereResetNotification();
    void followSettings();

    bool requestBuiltinStereoInput();
    bool updateBuiltinStereoOrientation(StereoOrientation orientation);

    std::shared_ptr<AudioSession> m_session;
    std::vector<Observation> m_observations;

    QList<Client> m_clients;
    bool m_active = false, m_interrupted = false, m_areServicesLost = false;
    /// Whether the session has the category that was last asked for.
    bool m_isConfigured = false;
    /// As the user has set it.
    bool m_isInputChosen = false;
    /// Whether the one that the settings name has been missing since it was last chosen.
    std::atomic<bool> m_lacksInput = false;
    /// Whether the next start activates the session, whoever else uses it.
    bool m_needsStart = false;
    bool m_alwaysOutputToSpeaker = false;
    /// The deactivation that waits; 0 for none.
    int m_deactivation = 0, m_lastDeactivation = 0;
    int m_depth = 0;
    /// Told when the lock is free.
    QList<bool> m_untoldInterruptions;

    AudioSessionAudioSource::Pointer m_inputSource, m_outputSource;
    AudioSessionAudioSource::List m_availableInputs, m_availableOutputs;
    QString m_routeDescription;
    QHash<QString, float> m_defaultGains;
    /// The input that has had its gain, whatever its level is since; empty while nobody records.
    QString m_recordedInput;
    bool m_isBuiltinStereoEnabled = false;
    StereoOrientation m_stereoOrientation = StereoOrientation::None;
    /// Of the logger's queue.
    QString m_loggedSources;
};
