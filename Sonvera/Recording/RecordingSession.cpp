#include "Sonvera/Recording/RecordingSession.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/UserPresence.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/ThreadRules.h"
#include "Platform/Linux/SleepInhibitor.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Recording/FinishedRecording.h"
#include "Sonvera/Recording/UnclosedMemos.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Audio/RecordingQuality.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
constexpr double MostSecondsToEnd = 3;
/// In seconds. The machine may have stayed awake after all.
constexpr double ShortestSleep = 15;
/// In seconds. Who presses a key so long after the last take may have meant the music.
constexpr double LongPause = 10 * 60;

bool isSilence(const Error &error) {
    return error.is(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::EmptyAudioInput));
}

/// For who doesn't see the window, and speaks on.
void notify(const Error &error) {
    const auto notifications = NotificationManager::sharedManager();
    if (isSilence(error))
        notifications->scheduleEmptyAudioInputNotification();
    else
        notifications->scheduleRecordingStoppedNotification();
}
} // namespace

void RecordingSession::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    coordinator->setDelegate(sharedFrom(this));
    m_starter = make<TakeStarter>(coordinator);
    m_starter->setFailed([this](const Error &error) {
        showError(error, localizedText(isSilence(error) ? "Failure-Silence" : "CantRecordAlertViewTitle"));
    });
    for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::modeKey})
        m_observations.push_back(coordinator->observe(key, [this](const Change &) { follow(); }));
    m_observations.push_back(
        m_starter->observe(TakeStarter::stateKey, [this](const Change &) { starterDidChange(); }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willTerminate, [this](const Notification &) { programWillEnd(); }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::didEnterBackground, [this](const Notification &) {
            if (isRecordingOrWaitingForActivation())
                m_sleepBegin = Date::now();
        }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        AppLifecycle::willEnterForeground, [this](const Notification &) { tellSleep(); }));
    follow();
}

RecordingSession::~RecordingSession() {
    if (m_recording)
        AudioSessionManager::sharedAudioSessionManager()->audioDidStop(this, true);
}

// Memos

Recording::Pointer RecordingSession::beginNew() {
    const auto &list = m_coordinator->recordingList();
    if (!list)
        return nullptr;
    // A title may count the memos: this one is in the total, and the next one of today comes after it.
    UserDefaults::setCreatedRecordingsCount(UserDefaults::createdRecordingsCount() + 1);
    const auto recording = list->recordingCreatingRecording();
    if (!recording)
        return nullptr;
    UserDefaults::incrementCreatedRecordingsDailyCount();
    recording->setSampleRate(sampleRateFromQuality(quint64(UserDefaults::defaultRecordingQuality())));
    recording->setNumberOfChannels(UserDefaults::isDefaultRecordingStereo() ? 2 : 1);
    recording->setReminderDate(UserDefaults::reminderDateForNewMemo());
    list->addRecording(recording);
    NewMemos::add(*recording);
    m_coordinator->setRecording(recording, RecordingAudioManager::RecordingMode);
    return recording;
}

void RecordingSession::follow() {
    // What was there before comes back.
    if (m_coordinator->isPreviewing())
        return;
    // Once the memo was closed, nobody expects that the next take replaces what follows the last one.
    if (!m_coordinator->isOpenForRecording() || m_coordinator->recording() != m_taken.lock()) {
        m_endOfTake = {};
        m_pause.reset();
    }
    const Recording::Pointer recording =
        m_coordinator->isOpenForRecording() ? m_coordinator->recording() : nullptr;
    if (recording == m_recording)
        return;
    const Recording::Pointer former = std::exchange(m_recording, recording);
    m_lateAlerts = recording ? LateAlerts::holdBack() : nullptr;
    // While a sound is awaited, or has come, the next memo belongs to the same recording.
    if (!isRecordingOrWaitingForActivation())
        m_starter->useSettings();
    const auto audio = AudioSessionManager::sharedAudioSessionManager();
    if (recording) {
        // Who records more into a memo wants it all there.
        m_starter->setBeginsSeries(recording->duration() <= 0);
        // Shows which microphone there is.
        audio->audioWillStart(this, AudioCategory::Record, true);
        m_coordinator->setActionAtPlaybackEnd(RecordingAudioManager::DoNothing);
    } else {
        audio->audioDidStop(this, true);
        m_coordinator->setActionAtPlaybackEnd(
            RecordingAudioManager::ActionAtPlaybackEnd(UserDefaults::defaultActionAtPlaybackEnd()));
    }
    const bool hasTaken = std::exchange(m_hasTaken, false);
    // A long take goes on in the next memo.
    if (recording && m_coordinator->isTaking())
        noteTake();
    if (!former)
        return;
    completeRecording(m_coordinator, former);
    if (hasTaken)
        UnclosedMemos::remove(*former, m_recordedHandler ? m_recordedHandler(former) : nullptr);
}

void RecordingSession::finish() {
    const Recording::Pointer recording = m_recording;
    if (!recording)
        return;
    m_starter->stop();
    m_coordinator->stop();
    m_coordinator->setRecording(NewMemos::isUntouched(*recording) ? nullptr : recording);
}

void RecordingSession::programWillEnd() {
    const Recording::Pointer recording = std::exchange(m_recording, nullptr);
    if (!recording)
        return;
    AudioSessionManager::sharedAudioSessionManager()->audioDidStop(this, true);
    m_coordinator->setRecording(nullptr);
    if (NewMemos::isWorthKeeping(*recording))
        return;
    // Nothing is left to do it later.
    const auto isGone = std::make_shared<std::atomic<bool>>(false);
    recording->deleteFromDatabase([isGone](const Error &) { *isGone = true; });
    MainLoop::shared().runUntil([&] { return bool(*isGone); }, MostSecondsToEnd);
}

// Takes

std::optional<RecordingSession::Place> RecordingSession::nextPlace() const {
    const double position = m_coordinator->position();
    if (position > m_coordinator->duration() - RecordingAudioManager::AtEnd)
        return Place();
    // A take goes on where it was paused, however little of the old sound is left behind it.
    if (position == m_endOfTake.position)
        return m_endOfTake;
    // At the very start, the position is hardly one that was chosen.
    const bool inserts = UserDefaults::isAlwaysInsertAudio();
    if ((inserts || UserDefaults::isAlwaysOverwriteAudio()) && position > RecordingAudioManager::AtEnd)
        return Place{position, inserts};
    return {};
}

void RecordingSession::record(const Place &place) {
    expectMainThread();
    const Recording::Pointer recording = m_coordinator->recording();
    if (!recording || isRecordingOrWaitingForActivation())
        return;
    if (!m_recording)
        m_coordinator->setRecording(recording, RecordingAudioManager::RecordingMode);
    goTo(place);
    m_starter->start();
}

void RecordingSession::goTo(const Place &place) {
    if (place.position)
        m_coordinator->setPosition(*place.position);
    else if (m_coordinator->position() < m_coordinator->duration() - RecordingAudioManager::AtEnd)
        m_coordinator->setPosition(m_coordinator->duration());
    m_coordinator->setInserting(place.isInserting);
}

void RecordingSession::recordingAudioManagerWillTakeUnseen(RecordingAudioManager *, bool isPressed) {
    // Whoever looked around during a call has chosen no other place for the take that goes on.
    if (isRecordingOrWaitingForActivation())
        return m_starter->returnToPlace();
    if (m_pause) {
        const bool isForgotten = -m_pause->begin.secondsSinceNow() > LongPause && !isUserPresent();
        m_pause->isUnnoticed = isForgotten || (m_pause->isUnnoticed && !isPressed);
    }
    if (m_coordinator->isInterrupted())
        return goTo(m_endOfTake);
    Place place = nextPlace().value_or(Place());
    // A key may have been pressed in a pocket: no old sound goes for it.
    place.isInserting = place.position.has_value();
    goTo(place);
}

void RecordingSession::recordingAudioManagerWillPauseUnseen(RecordingAudioManager *, bool isPressed) {
    if (!isRecordingOrWaitingForActivation())
        return;
    // The key may have been meant for another program.
    if (!isUserPresent())
        NotificationManager::sharedManager()->scheduleRecordingStoppedNotification();
    m_starter->stop();
    m_pause = {Date::now(), !isPressed};
}

void RecordingSession::recordingAudioManagerWillDiscardRecording(RecordingAudioManager *) {
    // Nobody gets it, nor after a crash.
    if (m_recording && std::exchange(m_hasTaken, false))
        UnclosedMemos::remove(*m_recording, nullptr);
}

void RecordingSession::recordingAudioManagerDidDropStart(RecordingAudioManager *) {
    m_starter->startDidFail();
}

void RecordingSession::noteTake() {
    if (m_recording && !std::exchange(m_hasTaken, true))
        UnclosedMemos::add(*m_recording);
}

void RecordingSession::starterDidChange() {
    // Who waits for the next sound touches nothing either.
    m_wakefulness = isRecordingOrWaitingForActivation() ? inhibitSleep() : nullptr;
    const bool isTaking = m_starter->state() == TakeStarter::State::Recording;
    if (isTaking) {
        noteTake();
        tellPause();
    }
    if (std::exchange(m_wasTaking, isTaking) && !isTaking) {
        m_taken = m_coordinator->recording();
        m_pause = {Date::now(), AudioSessionManager::sharedAudioSessionManager()->interrupted()};
        const double position = m_coordinator->position();
        const bool isAtEnd = position > m_coordinator->duration() - RecordingAudioManager::AtEnd;
        m_endOfTake = isAtEnd ? Place() : Place{position, m_coordinator->inserting()};
    }
}

// Failures

void RecordingSession::recordingAudioManagerErrorDidOccur(
    RecordingAudioManager *, const Error &error, const QString &title) {
    m_starter->startDidFail();
    // Who waits for sound expects silence.
    if (!isSilence(error) || m_starter->mode() != TakeStarter::BySound)
        showError(error, title);
}

void RecordingSession::tellSleep() {
    const auto begin = std::exchange(m_sleepBegin, {});
    if (!begin || -begin->secondsSinceNow() < ShortestSleep)
        return;
    const auto time = DatePattern::styled(DatePattern::Style::None, DatePattern::Style::Short);
    UserAlert{localizedText("Recording-SleptTitle"),
        format(localizedText("Recording-SleptMessage"), time.text(*begin), time.text(Date::now())), {}}
        .present();
}

void RecordingSession::tellPause() {
    if (const auto pause = std::exchange(m_pause, {}); pause && pause->isUnnoticed)
        NotificationManager::sharedManager()->scheduleRecordingResumedNotification(pause->begin);
}

void RecordingSession::showError(const Error &error, const QString &title) {
    const bool isOpen = m_coordinator->isOpenForRecording();
    // A take goes on when its transcription fails.
    if (isOpen && !isUserPresent() && (isSilence(error) || !m_coordinator->isTaking()))
        notify(error);
    UserAlert::ofFailure(title, error, isOpen ? UserAlert::Sound::Recording : UserAlert::Sound::Playing)
        .present();
}
