#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Watch/KTMPSharedNowPlayingInfoCenter.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Coordinator/RemoteControl.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <cmath>

/// In seconds.
static constexpr double HeardAsSame = 0.2;

static void logNavigation(const QString &type) {
    KTAKAnalyticsHelper::logEvent(u"Audio/Navigation"_s, u"Type"_s, type);
}

bool RecordingAudioManager::startPlaying() {
    if (!m_player) {
        m_player = make<AudioPlayer>();
        m_observations.push_back(
            m_player->observe(u"rate"_s, postedWhileAlive(this, [](RecordingAudioManager &self) {
                if (self.is<Playing>() && self.m_player->rate() == 0)
                    self.playerDidStop();
            })));
        m_observations.push_back(
            m_player->observe(u"currentTime"_s, whileAlive(this, [](RecordingAudioManager &self) {
                if (self.is<Playing>())
                    self.tellPosition();
            })));
    }
    const AudioAsset &asset = *m_loaded.asset;
    m_player->replaceItem(std::make_unique<RenderGraph>(asset.tracks, asset.format()));
    if (m_position > m_player->duration().seconds() - AtEnd)
        m_position = 0;
    m_player->seek(MediaTime::fromSeconds(m_position, 48000));
    const auto session = AudioSessionManager::sharedAudioSessionManager();
    session->audioWillStart(this, AudioCategory::Playback);
    if (!m_player->setRate(float(m_speedMultiplier))) {
        const Error error = m_player->error();
        m_player->replaceItem(nullptr);
        session->audioDidStop(this);
        audioLogger()->errorWithError(error);
        reportError(
            error ? error : Error::cocoa(CocoaError::FileReadUnknown), localizedText(u"Failure-CantPlay"_s));
        return false;
    }
    m_remoteControl->playingDidBegin();
    audioLogger()->info("Audio Manager: Started audio player");
    KTAKAnalyticsHelper::logEvent(u"Audio/Play"_s);
    enter(Playing());
    if (m_recording->isReminderActive())
        m_recording->setReminderActive(false);
    // Some of its parts are missing.
    if (m_loaded.error)
        reportLoadingError();
    return true;
}

void RecordingAudioManager::endPlaying() {
    if (!is<Playing>())
        return;
    m_position = m_player->currentTime().seconds();
    enter(Ending());
    m_player->replaceItem(nullptr);
    tellPosition();
}

void RecordingAudioManager::playerDidStop() {
    const Error error = m_player->error();
    const bool isAtEnd = !error && m_player->currentTime() >= m_player->duration();
    end(false);
    if (error && m_recording && m_loaded.source != sourceOf(*m_recording)) {
        // Its files were replaced under way.
        start();
    } else if (error) {
        audioLogger()->errorWithError(error);
        reportError(error, localizedText(u"Failure-CantPlay"_s));
    } else if (isAtEnd) {
        performActionForItemEnd();
    }
}

void RecordingAudioManager::performActionForItemEnd() {
    switch (m_isPreviewing ? DoNothing : m_actionAtPlaybackEnd) {
    case RepeatMemo:
        start();
        break;
    case PlayNextMemo:
        logNavigation(u"Memo+"_s);
        moveOn(1);
        break;
    case PlayPreviousMemo:
        logNavigation(u"Memo-"_s);
        moveOn(-1);
        break;
    case DoNothing:
        break;
    }
}

void RecordingAudioManager::moveOn(qint64 distance) {
    if (skipToRecording(distance, true))
        start();
}

bool RecordingAudioManager::hasJustMovedOn() const {
    constexpr double secondsUntilNoticed = 2;
    return m_moveOnTime && MainLoop::shared().uptime() - *m_moveOnTime < secondsUntilNoticed;
}

bool RecordingAudioManager::skipToPreviousBookmark() {
    logNavigation(u"Bookmark-"_s);
    if (!m_recording)
        return false;
    const double now = MainLoop::shared().uptime();
    // While playing, the bookmark that was just reached lies behind already.
    const double from = isRunning() && now - m_lastSkipTime < 1 ? m_lastSkipPosition : position();
    const auto bookmark = m_bookmarks->bookmarkBeforePosition(from);
    const bool moves = bookmark || position() >= HeardAsSame;
    m_lastSkipTime = now;
    m_lastSkipPosition = bookmark ? bookmark->position() : 0;
    setPosition(m_lastSkipPosition);
    return moves;
}

bool RecordingAudioManager::skipToNextBookmark() {
    logNavigation(u"Bookmark+"_s);
    if (!m_recording)
        return false;
    const auto bookmark = m_bookmarks->bookmarkAfterPosition(position());
    const double target = bookmark ? bookmark->position() : duration();
    const bool moves = bookmark || std::abs(position() - target) >= HeardAsSame;
    m_lastSkipTime = MainLoop::shared().uptime();
    m_lastSkipPosition = target;
    setPosition(target);
    return moves;
}

void RecordingAudioManager::previous() {
    // Who went a memo too far comes back, and that one keeps its place.
    const bool hasJustCome = m_arrival && std::abs(position() - *m_arrival) < 1;
    if (!m_recording || position() < 1 || hasJustCome || !skipToPreviousBookmark())
        skipToPreviousRecording();
}

void RecordingAudioManager::next() {
    const bool hasBookmark = m_recording && m_bookmarks->bookmarkAfterPosition(position());
    if (!hasBookmark || !skipToNextBookmark())
        skipToNextRecording();
}

bool RecordingAudioManager::skipToPreviousRecording() {
    logNavigation(u"Memo-"_s);
    return skipToRecording(-1);
}

bool RecordingAudioManager::skipToNextRecording() {
    logNavigation(u"Memo+"_s);
    return skipToRecording(1);
}

bool RecordingAudioManager::skipToRecording(qint64 distance, bool onlyWithSound) {
    if (!m_recordingList || m_isPreviewing)
        return false;
    const qint64 count = m_recordingList->count();
    qint64 index = distance > 0 ? -1 : count;
    if (m_recording)
        index = m_recordingList->indexOfObject(m_recording);
    if (index == NotFound)
        return false;
    qint64 target = index + distance;
    const auto isThere = [&] { return target >= 0 && target < count; };
    while (onlyWithSound && isThere() && m_recordingList->recordingAtIndex(target)->duration() <= 0)
        target += distance;
    if (!isThere())
        return false;
    const bool wasRunning = isRunningOrStarting();
    // Whoever is told of the other memo may ask whether it came by itself.
    m_moveOnTime.reset();
    if (onlyWithSound)
        m_moveOnTime = MainLoop::shared().uptime();
    setRecording(m_recordingList->recordingAtIndex(target));
    if (distance > 0)
        m_arrival = position();
    if (wasRunning)
        start();
    return true;
}

Bookmark::Pointer RecordingAudioManager::addBookmarkWithOffset(double seconds) {
    if (!m_recording)
        return nullptr;
    KTAKAnalyticsHelper::logEvent(u"Data/Create bookmark"_s);
    return m_bookmarks->addBookmarkAtPosition(
        std::clamp(position() - seconds, 0.0, std::max(duration(), 0.0)));
}

bool RecordingAudioManager::setSpeedMultiplier(double speed) {
    if (!(speed > 0))
        return false;
    if (speed != 1)
        KTAKAnalyticsHelper::logEvent(u"Audio/Set speed"_s, u"Speed"_s,
            QString::number(speed, 'f', std::round(speed) == speed ? 0 : 1));
    if (is<Playing>() && !m_player->setRate(float(speed)))
        return false;
    m_speedMultiplier = speed;
    updateNowPlayingInfo();
    return true;
}

void RecordingAudioManager::setLocked(bool isLocked) {
    m_remoteControl->setLocked(isLocked);
    updateNowPlayingInfo();
}

void RecordingAudioManager::performAudioUserActivity(const UserActivity &activity) {
    const auto is = [&](const QString &partialType) {
        return UserActivityManager::isActivityOfPartialType(activity, partialType);
    };
    if (!UserDefaults::isRemoteControlButtonsEnabled())
        return;
    if (is(m_mode == RecordingMode ? UserActivityManagerPartialTypeRecord
                                   : UserActivityManagerPartialTypePlay)) {
        if (m_remoteControl->mayStart())
            startUnseen(true);
    } else if (is(UserActivityManagerPartialTypePause)) {
        pauseUnseen(true);
    } else if (is(UserActivityManagerPartialTypePrevious)) {
        m_remoteControl->previous();
    } else if (is(UserActivityManagerPartialTypeNext)) {
        m_remoteControl->next();
    }
}

void RecordingAudioManager::updateNowPlayingInfo() {
    if (!m_remoteControl)
        return;
    shareNowPlayingInfo(position());
    // Once all memos were sent and deleted, the key still begins a new one.
    const bool isOfUse = m_recording || UserDefaults::isRemoteDoublePlayStartsNewRecording();
    if (!isOfUse || !UserDefaults::isRemoteControlButtonsEnabled()) {
        m_remoteControl->setNowPlaying({});
        return;
    }
    NowPlaying playing{
        .title = m_recording ? m_recording->title() : localizedText(u"BlankRecordingButtonTitle"_s),
        .artist = u"Sonvera"_s,
        .identifier = m_recording ? m_recording->uid() : QString(),
        .duration = duration(),
        .rate = m_speedMultiplier,
        .isRunning = isRunning(),
        .isSeekable = !isTaking()};
    // A file that is recorded into, or is only a part of the memo, isn't what is heard.
    if (m_recording && m_mode == PlayingMode && !m_recording->fileName().isEmpty() &&
        !m_recording->containsSourceFileDescriptions())
        playing.file = m_recording->currentURL().toString();
    if (m_remoteControl->isLocked()) {
        playing.title = localizedText(u"Detail-Memo"_s);
        playing.file.clear();
    }
    // The desktop needn't hear of every moment that a recording grows by.
    if (isTaking())
        playing.duration = std::floor(playing.duration);
    m_remoteControl->setNowPlaying(playing);
}

void RecordingAudioManager::shareNowPlayingInfo(double position) {
    const auto center = KTMPSharedNowPlayingInfoCenter::defaultCenter();
    const qint64 type =
        m_mode == RecordingMode ? KTMPSharedNowPlayingTypeRecording : KTMPSharedNowPlayingTypePlaying;
    NowPlaying playing{.duration = duration(), .rate = m_speedMultiplier, .isRunning = isRunning()};
    if (m_recording) {
        playing.title = m_recording->title();
        playing.identifier = m_recording->uid();
    }
    const bool onlyGrows = isTaking() && center->type() == type && center->rate() == playing.rate &&
                           center->title() == playing.title &&
                           center->contentIdentifier() == playing.identifier;
    if (!onlyGrows)
        center->setNowPlayingInfo(playing, position, type);
}
