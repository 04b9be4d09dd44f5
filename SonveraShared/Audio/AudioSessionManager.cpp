#include "SonveraShared/Audio/AudioSessionManager.h"

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Audio/AudioSessionWork.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {
constexpr double SecondsBeforeDeactivation = 1;
} // namespace

const std::shared_ptr<AudioSessionManager> &AudioSessionManager::sharedAudioSessionManager() {
    static const auto &manager = *new std::shared_ptr<AudioSessionManager>([] {
        auto made = ::make<AudioSessionManager>();
        made->followSettings();
        return made;
    }());
    return manager;
}

const std::shared_ptr<KTNSLogger> &AudioSessionManager::sessionLogger() {
    static const auto &logger = *new std::shared_ptr<KTNSLogger>(
        KTNSLogger::loggerForIdentifier(u"Audio"_s)->loggerWithSubCategory(u"Audio Session"_s));
    return logger;
}

void AudioSessionManager::init(const std::shared_ptr<AudioSession> &session) {
    m_session = session;
    const auto observe = [&](const QString &name, std::function<void(const Notification &)> block) {
        m_observations.push_back(
            NotificationCenter::defaultCenter().addObserver(name, std::move(block), session));
    };
    observe(AudioSession::InterruptionNotification,
        [this](const Notification &notice) { sessionInterruptionNotification(notice.userInfo); });
    observe(AudioSession::RouteChangeNotification, [this](const Notification &notice) {
        sessionRouteChangeNotification(
            RouteChangeReason(notice.userInfo.value(AudioSession::RouteChangeReasonKey).toInt()));
    });
    observe(AudioSession::ServicesWereLostNotification, [this](const Notification &) {
        sessionLogger()->info("Media service connection lost");
        const std::lock_guard lock(monitor());
        m_areServicesLost = true;
    });
    observe(AudioSession::ServicesWereResetNotification,
        [this](const Notification &) { sessionMediaServicesWereResetNotification(); });
    // The program starts without waiting for them.
    m_isInputChosen = session->arePortsKnown();
    if (m_isInputChosen) {
        updateInputSource();
        updateRouteDescriptionIfNeeded();
    }
    const int permission = recordPermissionState();
    sessionLogger()->debug("Session %@ with permission %@", "received",
        permission > 0   ? "granted"
        : permission < 0 ? "denied"
                         : "unknown");
}

AudioSessionManager::Work::~Work() {
    QList<bool> untold;
    if (--m_manager.m_depth == 0)
        untold = std::exchange(m_manager.m_untoldInterruptions, {});
    m_lock.unlock();
    for (const bool begins : untold)
        m_manager.tellInterruption(begins);
}

void AudioSessionManager::audioWillStart(const Object *client, const QString &category, bool isDefault) {
    const Work work(*this);
    if (std::exchange(m_areServicesLost, false))
        reset();
    const auto known = std::ranges::find(m_clients, client, &Client::object);
    const bool isNew = known == m_clients.end();
    const bool isChanged = isNew || known->category != category;
    if (isNew)
        m_clients.append({client, category, isDefault});
    else
        known->category = category;

    const bool starts = m_needsStart || (isNew ? m_clients.size() == 1 : !m_active);
    if (isChanged || starts)
        updateSessionProperties();
    if (starts)
        activateSession();
    else if (isChanged)
        updateActiveSessionProperties();
}

void AudioSessionManager::audioDidStop(const Object *client, bool isDefault) {
    const Work work(*this);
    if (!m_clients.removeIf([&](const Client &known) { return known.object == client; }))
        return;
    if (m_clients.isEmpty())
        requestSessionDeactivation(1);
    else if (!isDefault)
        updateSessionProperties();
    applyInputGain();
}

bool AudioSessionManager::isAudioStarted(const Object *client) const {
    const std::lock_guard lock(monitor());
    return std::ranges::count(m_clients, client, &Client::object);
}

bool AudioSessionManager::isActive() const {
    const std::lock_guard lock(monitor());
    return m_active;
}

bool AudioSessionManager::interrupted() const {
    const std::lock_guard lock(monitor());
    return m_interrupted;
}

void AudioSessionManager::reset() {
    sessionLogger()->info("Reseting audio session");
    const Work work(*this);
    m_isConfigured = false;
    if (m_clients.isEmpty()) {
        // The next client finds a session that it starts itself.
        cancelDeactivation();
        if (m_active)
            deactivateSession(1);
        return;
    }
    const bool starts = std::exchange(m_active, false) || m_needsStart;
    updateSessionProperties();
    if (starts)
        activateSession();
}

void AudioSessionManager::activateSession() {
    m_needsStart = false;
    if (m_deactivation) {
        sessionLogger()->debug("Canceling session deactivation");
        cancelDeactivation();
    }
    Error error;
    // An interruption takes the session away without a word to its clients.
    if (!m_active || !m_session->isActive()) {
        if (m_session->setActive(true, &error)) {
            m_active = true;
            m_recordedInput.clear();
            setInterrupted(false);
            sessionLogger()->debug("Activated session");
        } else {
            sessionLogger()->error("Failed activating session: %@", error.localizedDescription());
            m_needsStart = true;
        }
        MainLoop::shared().post([self = sharedFrom(this)] { self->updateRouteDescriptionIfNeeded(); });
    }
    updateActiveSessionProperties();
}

void AudioSessionManager::cancelDeactivation() {
    m_deactivation = 0;
}

void AudioSessionManager::requestSessionDeactivation(int retries) {
    if (retries < 0) {
        sessionLogger()->error("Failed deactivated session");
        m_session->setCategory(AudioCategory::SoloAmbient);
        return;
    }
    if (m_deactivation) {
        sessionLogger()->debug("Session deactivation is already pending");
        return;
    }
    m_deactivation = ++m_lastDeactivation;
    MainLoop::shared()
        .after(SecondsBeforeDeactivation,
            whileAlive(this,
                [retries, deactivation = m_deactivation](AudioSessionManager &self) {
                    const Work work(self);
                    if (self.m_deactivation == deactivation) {
                        self.cancelDeactivation();
                        self.deactivateSession(retries);
                    }
                }))
        .release();
}

void AudioSessionManager::deactivateSession(int retries) {
    Error error;
    if (m_session->setActive(false, &error)) {
        m_active = false;
        sessionLogger()->debug("Deactivated session");
        return;
    }
    m_isConfigured = false;
    sessionLogger()->error(
        "Error deactivating session (retries left: %ld): %@", qint64(retries), error.localizedDescription());
    requestSessionDeactivation(retries - 1);
}

void AudioSessionManager::setInterrupted(bool interrupted) {
    if (interrupted == m_interrupted)
        return;
    m_interrupted = interrupted;
    m_needsStart |= interrupted;
    m_untoldInterruptions << interrupted;
}

void AudioSessionManager::tellInterruption(bool begins) {
    AppLifecycle &application = *AppLifecycle::shared();
    // Who hears of it may have something to finish before the machine sleeps.
    const qint64 task = application.beginBackgroundTask(u"Audio interruption"_s);
    NotificationCenter::defaultCenter().post(
        begins ? kAudioSessionManagerInterruptionWillBegin : kAudioSessionManagerInterruptionDidEnd,
        sharedFrom(this));
    application.endBackgroundTask(task);
}

void AudioSessionManager::sessionInterruptionNotification(const QVariantMap &userInfo) {
    const Work work(*this);
    if (userInfo.value(AudioSession::InterruptionBeganKey).toBool()) {
        sessionLogger()->info("Interruption began");
        if (!userInfo.value(AudioSession::WasSuspendedKey).toBool())
            setInterrupted(true);
    } else {
        sessionLogger()->info("Interruption ended");
        if (userInfo.value(AudioSession::ShouldResumeKey).toBool())
            setInterrupted(false);
    }
}

void AudioSessionManager::sessionRouteChangeNotification(RouteChangeReason reason) {
    sessionLogger()->info("Route changed for reason: %@", nameOf(reason));
    logSourcesIfNeeded();
    if (!std::exchange(m_isInputChosen, true))
        updateInputSource();
    else if (isInputMissing())
        m_lacksInput = true;
    // The system may have chosen another one that was there already.
    applyInputGain();
    updateRouteDescriptionIfNeeded();
    if (reason != RouteChangeReason::CategoryChange && reason != RouteChangeReason::Override &&
        reason != RouteChangeReason::ConfigurationChange) {
        const Work work(*this);
        updateSessionProperties();
        if (m_active)
            updateActiveSessionProperties();
    }
    QVariantMap userInfo;
    if (reason == RouteChangeReason::OldDeviceUnavailable)
        userInfo.insert(kAudioSessionManagerAudioRouteChangeAsOldDeviceNotAvailable, true);
    NotificationCenter::defaultCenter().post(
        kAudioSessionManagerAudioRouteChanged, sharedFrom(this), userInfo);
}

void AudioSessionManager::sessionMediaServicesWereResetNotification() {
    sessionLogger()->info("Media service reset");
    const Work work(*this);
    // A client may have tried in vain in the meantime.
    if (std::exchange(m_areServicesLost, false) || m_needsStart)
        reset();
}

void AudioSessionManager::followSettings() {
    m_observations.push_back(
        UserDefaults::follow({UserDefaults::isAudioFiltersEnabled}, [this] { updateFiltersMode(); }));
    m_observations.push_back(
        UserDefaults::follow({UserDefaults::defaultInputAudioSource}, [this] { updateInputSource(); }));
    m_observations.push_back(UserDefaults::follow({UserDefaults::isAlwaysOutputToSpeaker}, [this] {
        const Work work(*this);
        // The speaker can be forced in one category only.
        if (UserDefaults::isAlwaysOutputToSpeaker() != m_alwaysOutputToSpeaker)
            updateSessionProperties();
    }));
}

int AudioSessionManager::recordPermissionState() const {
    switch (m_session->recordPermission()) {
    case RecordPermission::Granted:
        return 1;
    case RecordPermission::Denied:
        return -1;
    default:
        return 0;
    }
}

void AudioSessionManager::requestRecordPermission() {
    if (recordPermissionState() == 0)
        m_session->requestRecordPermission([](bool) {});
}

void AudioSessionManager::requestSessionFocus() {
    sessionLogger()->info("Playing blank sound");
    audioWillStart(this, AudioCategory::PlayAndRecord);
    constexpr AudioFormat format{11025, 1};
    const auto silence = std::make_shared<SampleRing>(format, format.sampleRate / 2);
    const AudioBuffer sound(format, silence->capacity());
    silence->write(sound.samples(), sound.frames());
    m_session->open({AudioDevices::Direction::Output, silence, [](const Error &) {}}).reset();
    audioDidStop(this);
}
