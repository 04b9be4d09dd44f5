#include "Sonvera/Recording/TakeStarter.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Audio/MeterTable.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

const QString TakeStarter::stateKey = u"state"_s;
const QString TakeStarter::secondsLeftKey = u"secondsLeft"_s;

namespace {
constexpr double ListeningInterval = 1.0 / 30, CountingInterval = 0.1;
/// In place of a number of seconds: each sound gets a memo of its own.
constexpr double EachSound = -1;
constexpr double MostSecondsOfSilence = 10;
/// A word is well under way when it's loud enough.
constexpr double LeadIn = 0.6;
/// How long a sound may have gone on when it's found to be loud.
constexpr double SecondsToGetLoud = 0.3;
/// What comes while the memo is still being made ready isn't lost.
constexpr double LongestLeadIn = 10;
} // namespace

void TakeStarter::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    m_observations.push_back(coordinator->observe(
        RecordingAudioManager::runningKey, [this](const Change &) { coordinatorDidChange(); }));
    m_observations.push_back(coordinator->observe(
        RecordingAudioManager::modeKey, [this](const Change &) { coordinatorDidChange(); }));
    m_observations.push_back(
        coordinator->observe(RecordingAudioManager::recordingKey, [this](const Change &) {
            // A take goes on in the next memo; any other memo is something new, also while a sound is
            // awaited.
            if (m_state == State::Starting || m_state == State::Recording)
                return;
            m_series.reset();
            keepPlace();
        }));
}

TakeStarter::~TakeStarter() {
    m_coordinator->stopListening();
}

TakeStarter::Mode TakeStarter::mode() const {
    const qint64 mode = m_isSetToSound ? BySound : UserDefaults::defaultRecordingControllerType();
    return mode == BySound || mode == ByTimer ? Mode(mode) : AtOnce;
}

void TakeStarter::setMode(Mode mode) {
    m_isSetToSound = mode == BySound;
    if (mode != BySound)
        UserDefaults::setDefaultRecordingControllerType(mode);
    if (m_state == State::WaitsForSound || m_state == State::CountsDown) {
        stop();
        returnToPlace();
        return start();
    }
    // Record begins at once, before anybody can choose.
    if (m_state != State::Recording || mode != BySound)
        return;
    m_isBySound = true;
    listen();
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
    // While a take runs, too: the next one begins with what comes after it.
    if (state == State::Off)
        m_coordinator->stopListening();
}

void TakeStarter::start() {
    if (m_state != State::Off)
        return;
    m_isBySound = mode() == BySound;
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

void TakeStarter::startEarly() {
    if (m_state != State::WaitsForSound)
        return;
    m_isEarly = true;
    beginTake();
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
    if (!m_coordinator->isOpenForRecording())
        m_series.reset();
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
    const auto fail = [this](const Error &problem) {
        setState(State::Off);
        if (m_failed)
            m_failed(problem);
    };
    if (Error error; !m_coordinator->startListening(fail, &error))
        return fail(error);
    m_coordinator->setLeadIn(LeadIn);
    setState(State::WaitsForSound);
    if (beginsNewMemo())
        m_coordinator->prepareNewRecording(*m_series);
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
    if (!m_isBySound)
        return;
    m_lastSound = std::exchange(m_isEarly, false) ? std::numeric_limits<double>::infinity()
                                                  : MainLoop::shared().uptime();
    m_timer = MainLoop::shared().repeat(ListeningInterval, [this, begin = m_lastSound] {
        const double now = MainLoop::shared().uptime();
        if (mode() != BySound || isLoud())
            m_lastSound = now;
        if (now - m_lastSound < double(UserDefaults::defaultSoundActivationDecay()))
            return;
        // A take of nothing but silence gets the first sound, too.
        if (m_lastSound > begin)
            beginSeries();
        waitForSound();
        m_coordinator->pause();
        m_lastSilence = MainLoop::shared().uptime();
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

bool TakeStarter::beginsNewMemo() const {
    return m_isBySound && m_series && !m_place && UserDefaults::autoSplitRecordingTime() == EachSound;
}

void TakeStarter::dateFirstSound() {
    Recording &memo = *m_coordinator->recording();
    if (!m_isBySound || !m_beginsSeries || m_series || memo.duration() > 0)
        return;
    memo.setDate(Date::now());
    const QString format = defaultTitleFormat();
    // Its number is that of when it was made.
    if (!tellsTime(format) || countsMemos(format) || !NewMemos::hasFirstTitle(memo))
        return;
    memo.setTitle(defaultTitle());
    NewMemos::add(memo);
}

void TakeStarter::beginTake() {
    dateFirstSound();
    // Who has begun speaks at once. What fails here, the start tells.
    if (!m_isBySound)
        m_coordinator->startListening([](const Error &) {});
    m_coordinator->setLeadIn(LongestLeadIn);
    setState(State::Starting);
    returnToPlace();
    // What gets loud just after a pause may have begun before it, in the memo that is open.
    if (beginsNewMemo() && MainLoop::shared().uptime() - m_lastSilence >= SecondsToGetLoud)
        m_coordinator->startInNewRecording(*m_series);
    else
        m_coordinator->start();
}

void TakeStarter::beginSeries() {
    if (!m_isBySound || !m_beginsSeries || m_series)
        return;
    m_series = m_coordinator->series();
    const QString format = defaultTitleFormat();
    m_series->hasTitlesOfTheirOwn =
        (countsMemos(format) || tellsTime(format)) && NewMemos::hasFirstTitle(*m_coordinator->recording());
}

void TakeStarter::takeDidBegin() {
    setState(State::Recording);
    // What is typed from now on belongs to this memo alone.
    beginSeries();
    if (UserDefaults::isCreateBookmarkWhenRecordingStarts() ||
        (m_coordinator->inserting() && UserDefaults::isCreateBookmarkWhenInsertingAudio()))
        m_coordinator->addBookmarkWithOffset(0);
    listen();
}

QList<LevelMeters::Level> TakeStarter::levels() {
    return LevelMeters::sourceOf(m_coordinator)();
}

bool TakeStarter::isLoud() {
    return std::ranges::any_of(levels(), [](const LevelMeters::Level &level) {
        return double(DBConverter::convert(level.average)) >= soundLevel();
    });
}
