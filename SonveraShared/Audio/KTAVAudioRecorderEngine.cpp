/*
 * Keeps the capture engine running as long as recording, metering, monitoring or listening needs
 * it, and handles the audio session along with it. The switches set their flag first;
 * needsEngine() sums the flags up, and the start and stop helpers go by it. startEngine() takes
 * the steps in order: permission, session, input, monitoring destination, engine. When others have
 * stopped the engine, or the permission has been answered, restartEngine() tries again, and
 * engineDidFail() ends what can't go on. init() must come before any of this, because it makes the
 * engine. Interruptions and route changes are left to a delegate that owns the session.
 */
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"

#include <cerrno>

namespace {
/// A card that changes its profile, as for a call or a headset, takes its microphones away and brings others.
constexpr double SecondsBetweenInputs = 2;
} // namespace

Error KTAVAudioRecorder::errorFor(KTAVAudioRecorderError code, const QString &description) {
    return Error(KTAVAudioRecorderErrorDomain, int(code), description);
}

KTAVAudioRecorder::KTAVAudioRecorder() {
    // The arrays have no initial values of their own, so without this a level asked for before the
    // first updateMeters() would be garbage.
    m_averagePower.fill(LevelMeter::Silence);
    m_peakPower.fill(LevelMeter::Silence);
}

void KTAVAudioRecorder::init(const std::shared_ptr<AudioSession> &session) {
    m_session = session;
    m_engine = make<CaptureEngine>(session);
    m_engine->setConfigurationChanged([restart = postedWhileAlive(this, &KTAVAudioRecorder::restartEngine)] {
        recorderLogger()->debug("Audio engine configuration changed");
        // Whoever looks after the session may have a word first: it can end the recording.
        restart();
    });
    m_engine->setFailed(whileAlive(this, &KTAVAudioRecorder::engineDidFail));
    // The blocks given to this hold a bare `this`, so the observations must not outlive the
    // recorder; that's why they are kept in a member.
    const auto observe = [&](const QString &name, std::function<void(const QVariantMap &)> block) {
        m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
            name, [block](const Notification &notice) { block(notice.userInfo); }, session));
    };
    observe(AudioSession::InterruptionNotification,
        [this](const QVariantMap &userInfo) { audioSessionInterruption(userInfo); });
    observe(AudioSession::RouteChangeNotification, [this](const QVariantMap &userInfo) {
        audioSessionRouteDidChange(
            RouteChangeReason(userInfo.value(AudioSession::RouteChangeReasonKey).toInt()));
    });
    observe(AudioSession::ServicesWereResetNotification, [this](const QVariantMap &) { restartEngine(); });
}

/// A failure is told before this answers false. While the user is asked for the permission, the engine
/// doesn't run yet.
bool KTAVAudioRecorder::startEngineIfNeeded() {
    if (!needsEngine() || m_engine->isRunning())
        return true;
    Error error;
    if (startEngine(&error))
        return true;
    notifyOfError(error);
    return false;
}

// Call it after the flag or the listener has been cleared, since needsEngine() reads them. With
// metering and monitoring both on, ending one leaves the engine running for the other.
void KTAVAudioRecorder::stopEngineUnlessNeeded() {
    if (needsEngine())
        return;
    if (m_engine->isRunning())
        recorderLogger()->info("Audio engine paused");
    m_engine->pause();
    Error error;
    // Only a session that the recorder has activated itself is given up; one that was active
    // before stays so. The exchange clears the mark even if deactivating fails, so it's tried once
    // for each activation.
    if (std::exchange(m_hasActivatedSession, false) && !m_session->setActive(false, &error))
        recorderLogger()->error("Audio Session: Could not deactivate: %@", error.localizedDescription());
}

/// After it was stopped by others.
void KTAVAudioRecorder::restartEngine() {
    // This may come late, after a permission request or a posted change: the use may have ended by
    // then, or somebody else may have started the engine.
    if (!needsEngine() || m_engine->isRunning())
        return;
    // Only a recording or a listener makes a failed restart count. Metering or monitoring alone
    // gets a line in the log and keeps its flag, so the next restart tries again for it.
    const auto isHeard = [this] { return m_recording || isListening(); };
    // Has to be read before the start, which may settle on another input.
    const QString formerInput = m_engine->inputUid();
    Error error;
    if (startEngine(&error)) {
        const auto delegate = m_delegate.lock();
        // startEngine() also answers true when it has merely asked for the permission, so the
        // engine must really be running before its input is compared.
        if (delegate && m_engine->isRunning() && isHeard() && m_engine->inputUid() != formerInput)
            delegate->audioRecorderInputDidChange(this);
        return;
    }
    // The engine tells as soon as there's an input.
    if (isHeard() && error.is(PosixErrorDomain, ENODEV))
        m_inputWait = MainLoop::shared().after(
            SecondsBetweenInputs, whileAlive(this, [isHeard, error](KTAVAudioRecorder &self) {
                if (isHeard() && !self.m_engine->isRunning())
                    self.engineDidFail(error);
            }));
    else if (isHeard())
        engineDidFail(error);
    else
        recorderLogger()->debug("Waiting for audio session availability to reconnect engine nodes");
}

void KTAVAudioRecorder::engineDidFail(const Error &error) {
    // The listener is copied because stopListening() clears the member, and it's called last, when
    // the recorder no longer listens and it may start anew. During a recording the failure goes to
    // the delegate instead, and the listener stays.
    if (const auto listener = m_recording ? nullptr : m_listener) {
        stopListening();
        return listener(error);
    }
    setRecording(false);
    notifyOfError(error);
}

// Answers true in two cases: the engine runs, or the user is being asked for the permission.
// Callers that need sound at once have to ask the engine itself.
bool KTAVAudioRecorder::startEngine(Error *error) {
    switch (m_session->recordPermission()) {
    case RecordPermission::Denied:
        return fail(error, errorFor(KTAVAudioRecorderError::RecordPermissionRefused,
                               localizedText(u"Error-RecordPermissionRefused"_s)));
    case RecordPermission::Undetermined:
        recorderLogger()->info("Requesting record permission");
        // The answer leads back through restartEngine(). After a yes the start is made up for;
        // after a no it fails as refused, which a listener or a recording then hears through
        // engineDidFail().
        m_session->requestRecordPermission(whileAlive(this, &KTAVAudioRecorder::restartEngine));
        return true;
    case RecordPermission::Granted:
        break;
    }
    if (!activateAudioSession(error))
        return false;
    // Comes after the session is active with a category that records, because inputs can't be
    // chosen before. A preferred device that fails doesn't stop the start.
    useInputSource();
    if (m_monitoringEnabled)
        useMonitoringDestination();
    if (!m_engine->start(error)) {
        // Whoever can't hear the input may still record it.
        if (!m_monitoringEnabled || !m_engine->setMonitoringEnabled(false))
            return false;
        // The second try passes no error, so that the caller gets the reason of the first one if
        // both fail. Monitoring is then switched on again in the engine, to match
        // m_monitoringEnabled, which hasn't changed yet.
        if (!m_engine->start()) {
            m_engine->setMonitoringEnabled(true);
            return false;
        }
        m_monitoringEnabled = false;
        recorderLogger()->error("Monitoring disabled");
    }
    recorderLogger()->info("Audio engine started");
    return true;
}

void KTAVAudioRecorder::useInputSource() {
    Error problem;
    if (m_preferredInputSource && !m_preferredInputSource->isActive(KTAVAudioDevice::Input) &&
        !m_preferredInputSource->activate(KTAVAudioDevice::Input, &problem))
        recorderLogger()->errorWithError(problem);
}

void KTAVAudioRecorder::useMonitoringDestination() {
    Error problem;
    if (m_preferredMonitoringDestination &&
        !m_preferredMonitoringDestination->isActive(KTAVAudioDevice::Output) &&
        !activateMonitoringDestination(&problem))
        recorderLogger()->errorWithError(problem);
}

// Asked anew each time. Without a delegate, or when it's gone, the recorder looks after the
// session itself.
bool KTAVAudioRecorder::isSessionOwned() const {
    const auto delegate = m_delegate.lock();
    return delegate && delegate->ownsAudioSession();
}

bool KTAVAudioRecorder::activateAudioSession(Error *error) {
    // PlayAndRecord serves both cases, so a session that has it isn't switched back to Record when
    // monitoring ends. Record alone is enough only without monitoring.
    const auto isReady = [this] {
        const QString category = m_session->category();
        return category == AudioCategory::PlayAndRecord ||
               (!m_monitoringEnabled && category == AudioCategory::Record);
    };
    if (isSessionOwned()) {
        if ((isReady() && m_session->isActive()) ||
            m_delegate.lock()->audioRecorderActivateAccessToHardware(this))
            return true;
        recorderLogger()->warn("AVAudioSession not setup correctly");
        return fail(error, Error(AVFAudioErrorDomain, AVFAudioErrorCannotStartRecording,
                               localizedText(u"CantRecordAlertViewMSG"_s)));
    }
    const QString category = m_monitoringEnabled ? AudioCategory::PlayAndRecord : AudioCategory::Record;
    Error problem;
    if (!isReady() && !m_session->setCategory(category, 0, &problem)) {
        recorderLogger()->error(
            "Audio Session: Could not set category %@: %@", category, problem.localizedDescription());
        return fail(error, problem);
    }
    // Returns without setting m_hasActivatedSession: whoever activated the session may still use
    // it, and stopEngineUnlessNeeded() must leave it alone.
    if (m_session->isActive())
        return true;
    if (!m_session->setActive(true, &problem)) {
        recorderLogger()->error("Audio Session: Could not activate: %@", problem.localizedDescription());
        return fail(error, problem);
    }
    return m_hasActivatedSession = true;
}

void KTAVAudioRecorder::audioSessionInterruption(const QVariantMap &userInfo) {
    if (isSessionOwned() || userInfo.value(AudioSession::WasSuspendedKey).toBool())
        return;
    const bool begins = userInfo.value(AudioSession::InterruptionBeganKey).toBool();
    recorderLogger()->info("Audio Session: Interruption %@", begins ? u"began"_s : u"ended"_s);
    // A second "began" would otherwise save the uses that the first has already switched off, and
    // the end would bring nothing back.
    if (begins == m_isInterrupted)
        return;
    m_isInterrupted = begins;
    if (begins) {
        // Saved before and stored after the three calls, because the setters write into
        // m_interruptedUses too. If somebody changes metering or monitoring during the
        // interruption, the same writes make the end follow that latest wish.
        const Uses uses{m_recording, m_meteringEnabled, m_monitoringEnabled};
        setMeteringEnabled(false);
        setMonitoringEnabled(false);
        setRecording(false);
        m_interruptedUses = uses;
    } else {
        const Uses uses = m_interruptedUses;
        setMeteringEnabled(uses.metering);
        setMonitoringEnabled(uses.monitoring);
        // Metering and monitoring come back in any case, a recording only if the system suggests
        // it. With {recording, metering} saved and no ShouldResume, just the metering returns.
        if (uses.recording && userInfo.value(AudioSession::ShouldResumeKey).toBool())
            record();
    }
}

void KTAVAudioRecorder::audioSessionRouteDidChange(RouteChangeReason reason) {
    if (isSessionOwned())
        return;
    recorderLogger()->info("Audio Session: Audio route changed for reason: %@", nameOf(reason));
    // Only a device that has gone pauses the recording, so that it doesn't go on unnoticed with
    // another microphone. Other reasons are just logged.
    if (reason == RouteChangeReason::OldDeviceUnavailable)
        pause();
}

bool KTAVAudioRecorder::startListening(std::function<void(const Error &)> failed, Error *error) {
    // Set before the start, so that needsEngine() holds and a later failure finds somebody to
    // tell. If the start fails for good, stopListening() takes it back.
    m_listener = std::move(failed);
    m_engine->setMeteringEnabled(true);
    Error problem;
    // One that has just gone may be replaced in a moment.
    if (m_engine->isRunning() || startEngine(&problem) ||
        (m_inputWait.isValid() && problem.is(PosixErrorDomain, ENODEV)))
        return true;
    stopListening();
    return fail(error, problem);
}

void KTAVAudioRecorder::stopListening() {
    m_listener = nullptr;
    m_engine->setLeadIn(0);
    // Listening had switched the engine's metering on by itself; now the caller's own setting
    // holds again.
    m_engine->setMeteringEnabled(m_meteringEnabled);
    stopEngineUnlessNeeded();
}

void KTAVAudioRecorder::setMeteringEnabled(bool enabled) {
    m_meteringEnabled = m_interruptedUses.metering = enabled;
    recorderLogger()->info("Metering %@", enabled ? u"enabled"_s : u"disabled"_s);
    // A listener needs the levels even when nobody has asked for metering.
    m_engine->setMeteringEnabled(enabled || isListening());
    // Who ends something hears no second time why the engine can't run.
    if (enabled)
        startEngineIfNeeded();
    stopEngineUnlessNeeded();
}

void KTAVAudioRecorder::updateMeters() {
    for (int channel = 0; channel < LevelMeter::MaximumChannels; ++channel) {
        m_averagePower[size_t(channel)] = m_engine->averagePower(channel);
        m_peakPower[size_t(channel)] = m_engine->peakPower(channel);
    }
}

float KTAVAudioRecorder::averagePowerForChannel(unsigned channel) const {
    return channel < m_averagePower.size() ? m_averagePower[channel] : LevelMeter::Silence;
}

float KTAVAudioRecorder::peakPowerForChannel(unsigned channel) const {
    return channel < m_peakPower.size() ? m_peakPower[channel] : LevelMeter::Silence;
}

void KTAVAudioRecorder::setMonitoringEnabled(bool enabled) {
    m_monitoringEnabled = m_interruptedUses.monitoring = enabled;
    Error error;
    // With the engine at rest, session and destination are left to startEngine(), which prepares
    // both before it starts.
    const bool isStarting = enabled && m_engine->isRunning();
    // The session must play, too.
    bool isDone = !isStarting || activateAudioSession(&error);
    if (isStarting && isDone)
        useMonitoringDestination();
    isDone = isDone && m_engine->setMonitoringEnabled(enabled, &error);
    recorderLogger()->info("Monitoring %@", enabled && isDone ? u"enabled"_s : u"disabled"_s);
    if (!isDone) {
        m_engine->setMonitoringEnabled(false);
        m_monitoringEnabled = false;
        // Many stop at every error, and this one doesn't concern the recording.
        if (m_recording)
            recorderLogger()->errorWithError(error);
        else
            notifyOfError(error);
    }
    if (enabled)
        startEngineIfNeeded();
    // Also needed after enabling has failed: the flag is false again, and an engine that ran for
    // nothing else has to stop.
    stopEngineUnlessNeeded();
}

KTAVAudioDevice::Pointer KTAVAudioRecorder::inputSource() const {
    return KTAVAudioDevice::defaultDeviceForType(KTAVAudioDevice::Input);
}

KTAVAudioDevice::Pointer KTAVAudioRecorder::monitoringDestination() const {
    return KTAVAudioDevice::defaultDeviceForType(KTAVAudioDevice::Output);
}

bool KTAVAudioRecorder::setPreferredInputSource(const KTAVAudioDevice::Pointer &device, Error *error) {
    recorderLogger()->info(
        "Setting preferred input source %@ (%@)", device->localizedName(), device->uniqueID());
    // Kept even if activating it fails below, so each later start tries it again.
    m_preferredInputSource = device;
    // Inputs can only be chosen while the session records; the next start does the rest.
    return !m_engine->isRunning() || device->activate(KTAVAudioDevice::Input, error);
}

bool KTAVAudioRecorder::setPreferredMonitoringDestination(
    const KTAVAudioDevice::Pointer &device, Error *error) {
    recorderLogger()->info(
        "Setting preferred monitoring destination %@ (%@)", device->localizedName(), device->uniqueID());
    m_preferredMonitoringDestination = device;
    return activateMonitoringDestination(error);
}

// Needs a preferred destination; callers make sure of it. Judged by the route that PlayAndRecord
// would give, since the present category may have no output. The built-in receiver is refused only
// with a front-facing microphone, and with a headset's microphone as first input even the speaker
// is allowed.
bool KTAVAudioRecorder::activateMonitoringDestination(Error *error) {
    const auto &device = m_preferredMonitoringDestination;
    const AudioRoute route = m_session->routeWith(AudioCategory::PlayAndRecord, m_session->categoryOptions());
    const QString output = device->port().type;
    const auto source = m_session->inputDataSource();
    const bool isBuiltIn = !route.inputs.isEmpty() && route.inputs.first().type == AudioPortType::BuiltInMic;
    // The microphone would hear the speaker.
    if (isBuiltIn &&
        (output == AudioPortType::BuiltInSpeaker || (output == AudioPortType::BuiltInReceiver && source &&
                                                        source->orientation == AudioOrientation::Front)))
        return fail(error, errorFor(KTAVAudioRecorderError::MonitoringDestinationIncompatible,
                               localizedText(u"Error-MonitoringDestinationIncompatibleWithInputSource"_s)));
    return device->activate(KTAVAudioDevice::Output, error);
}

int KTAVAudioRecorder::inputNumberOfChannels() const {
    // Asked at every level that is shown.
    if (m_engine->isRunning())
        return m_engine->inputFormat().channels;
    if (const int channels = m_session->inputNumberOfChannels())
        return channels;
    // Nothing is active yet, so this asks which route recording would get. 0 means that there's no
    // input.
    const AudioRoute route = m_session->routeWith(AudioCategory::Record, m_session->categoryOptions());
    return route.inputs.isEmpty() ? 0 : route.inputs.first().channels;
}
