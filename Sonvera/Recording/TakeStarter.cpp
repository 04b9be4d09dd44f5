#include "Sonvera/Recording/TakeStarter.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Audio/MeterTable.h"
#include "SonveraShared/Settings/UserDefaults.h"

const QString TakeStarter::stateKey = u"state"_s;
const QString TakeStarter::secondsLeftKey = u"secondsLeft"_s;

namespace {
constexpr double ListeningInterval = 1.0 / 30, CountingInterval = 0.1;
/// In place of a number of seconds: each sound gets a memo of its own.
constexpr double EachSound = -1;
constexpr double MostSecondsOfSilence = 10;
} // namespace

void TakeStarter::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    m_meter = make<InputMeter>();
    m_meter->setFailed([this](const Error &error) {
        setState(State::Off);
        if (m_failed)
            m_failed(error);
    });
    m_observations.push_back(coordinator->observe(
        RecordingAudioManager::runningKey, [this](const Change &) { coordinatorDidChange(); }));
    m_observations.push_back(coordinator->observe(
        RecordingAudioManager::modeKey, [this](const Change &) { coordinatorDidChange(); }));
}

TakeStarter::Mode TakeStarter::mode() {
    const qint64 mode = UserDefaults::defaultRecordingControllerType();
    return mode == BySound || mode == ByTimer ? Mode(mode) : AtOnce;
}

void TakeStarter::setMode(Mode mode) {
    UserDefaults::setDefaultRecordingControllerType(mode);
    if (m_state == State::WaitsForSound || m_state == State::CountsDown)
        stop();
}

double TakeStarter::soundLevel() {
    return double(UserDefaults::defaultSoundActivationLevel());
}

double TakeStarter::secondsLeft() const {
    return m_state == State::CountsDown ? std::max(0.0, m_startTime - MainLoop::shared().uptime()) : 0;
}

void TakeStarter::setState(State state) {
    if (state == m_state)
        return;
    m_timer.invalidate();
    {
        const ChangeScope scope(this, stateKey);
        m_state = state;
    }
    // Not before the take has the microphone.
    if (state != State::WaitsForSound && state != State::Starting)
        m_meter->stop();
}

void TakeStarter::start() {
    if (m_state != State::Off)
        return;
    m_hasPaused = false;
    keepPlace();
    switch (mode()) {
    case AtOnce:
        return signal();
    case BySound:
        return waitForSound();
    case ByTimer:
        return countDown();
    }
}

void TakeStarter::stop() {
    // Whoever is told of the end finds the place where the take ended: its last sound comes with the pause.
    if (m_state == State::Starting || m_state == State::Recording)
        m_coordinator->pause();
    setState(State::Off);
}

void TakeStarter::startDidFail() {
    if (m_state == State::Starting && !m_coordinator->isRunning())
        setState(State::Off);
}

void TakeStarter::coordinatorDidChange() {
    if (m_coordinator->isTaking()) {
        if (m_state != State::Recording)
            takeDidBegin();
    } else if (!m_coordinator->isOpenForRecording() || m_state == State::Recording) {
        setState(State::Off);
    }
}

void TakeStarter::countDown() {
    m_startTime = MainLoop::shared().uptime() + UserDefaults::defaultRecordingActivationTimer();
    setState(State::CountsDown);
    m_timer = MainLoop::shared().repeat(CountingInterval, [this] {
        if (secondsLeft() <= 0)
            return signal();
        const ChangeScope scope(this, secondsLeftKey);
    });
}

void TakeStarter::waitForSound() {
    Error error;
    if (!m_meter->start(&error)) {
        setState(State::Off);
        if (m_failed)
            m_failed(error);
        return;
    }
    setState(State::WaitsForSound);
    m_lastSound = MainLoop::shared().uptime();
    m_timer = MainLoop::shared().repeat(ListeningInterval, [this] {
        if (isLoud())
            return beginTake();
        const double now = MainLoop::shared().uptime();
        // The quietest room gives noise.
        if (std::ranges::any_of(
                levels(), [](const auto &level) { return level.average > LevelMeter::Silence; }))
            m_lastSound = now;
        if (now - m_lastSound < MostSecondsOfSilence)
            return;
        m_lastSound = std::numeric_limits<double>::infinity();
        if (m_failed)
            m_failed(Error(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::EmptyAudioInput),
                localizedText(u"Error-EmptyAudioInputMessage"_s)));
    });
}

void TakeStarter::listen() {
    m_lastSound = MainLoop::shared().uptime();
    m_timer = MainLoop::shared().repeat(ListeningInterval, [this] {
        const double now = MainLoop::shared().uptime();
        if (mode() != BySound || isLoud())
            m_lastSound = now;
        if (now - m_lastSound < double(UserDefaults::defaultSoundActivationDecay()))
            return;
        m_hasPaused = true;
        waitForSound();
        m_coordinator->pause();
        keepPlace();
    });
}

// A signal would drown the sound that begins a take; the other ways can wait for its end.
void TakeStarter::signal() {
    setState(State::Starting);
    if (!UserDefaults::isVibrateWhenRecordingStarts())
        return beginTake();
    AudioSessionManager::playStartRecordingSound(whileAlive(this, [](TakeStarter &self) {
        if (self.m_state == State::Starting)
            self.beginTake();
    }));
}

bool TakeStarter::isAtEnd() const {
    return m_coordinator->position() > m_coordinator->duration() - RecordingAudioManager::AtEnd;
}

void TakeStarter::keepPlace() {
    // How long the memo is may only be found out while it's made ready.
    m_place = isAtEnd() ? std::nullopt : std::optional(m_coordinator->position());
}

void TakeStarter::returnToPlace() {
    // Whoever looked around meanwhile has chosen no other place for the take.
    if (m_place && m_coordinator->position() != *m_place)
        m_coordinator->setPosition(*m_place);
    else if (!m_place && !isAtEnd())
        m_coordinator->setPosition(m_coordinator->duration());
}

void TakeStarter::beginTake() {
    setState(State::Starting);
    returnToPlace();
    if (m_hasPaused && !m_place && UserDefaults::autoSplitRecordingTime() == EachSound)
        m_coordinator->startInNewRecording();
    else
        m_coordinator->start();
}

void TakeStarter::takeDidBegin() {
    setState(State::Recording);
    if (UserDefaults::isCreateBookmarkWhenRecordingStarts() ||
        (m_coordinator->inserting() && UserDefaults::isCreateBookmarkWhenInsertingAudio()))
        m_coordinator->addBookmarkWithOffset(0);
    listen();
}

QList<LevelMeters::Level> TakeStarter::levels() {
    if (m_state == State::Recording)
        return LevelMeters::sourceOf(m_coordinator)();
    const QList<LevelMeters::Level> heard = m_meter->levels();
    // As many as the take will have.
    QList<LevelMeters::Level> levels;
    for (unsigned i = 0; i < std::clamp(m_coordinator->numberOfChannels(), 1U, 2U); ++i)
        levels.append(heard.isEmpty() ? LevelMeters::Level{LevelMeter::Silence, LevelMeter::Silence}
                                      : heard[std::min(qsizetype(i), heard.size() - 1)]);
    return levels;
}

bool TakeStarter::isLoud() {
    return std::ranges::any_of(levels(), [](const LevelMeters::Level &level) {
        return double(DBConverter::convert(level.average)) >= soundLevel();
    });
}
