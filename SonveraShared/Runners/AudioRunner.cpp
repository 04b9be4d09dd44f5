#include "SonveraShared/Runners/AudioRunner.h"

#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/Kernel/Date.h"
#include "SonveraShared/Audio/AudioSessionManager.h"

namespace {
constexpr double SkipsInARow = 1, SamePlace = 0.1, WorthASkip = 0.2;
constexpr qint32 Milliseconds = 1000;
} // namespace

bool AudioRunner::skipToBookmarkInDirection(int direction) {
    const MediaTime now = currentTime();
    const double uptime = MainLoop::shared().uptime();
    const bool isBack = direction < 0, isRunning = rate() != 0;
    const auto distance = [](const MediaTime &one, const MediaTime &other) {
        return std::abs((one - other).seconds());
    };
    MediaTime from = now;
    if (m_lastSkipTime.isValid() && ((uptime - m_lastSkipUptime < SkipsInARow && isBack == isRunning) ||
                                        (!isRunning && distance(m_lastSkipTime, now) < SamePlace)))
        from = m_lastSkipTime;
    const auto bookmark = !m_bookmarkList ? nullptr
                          : isBack        ? m_bookmarkList->bookmarkBeforeTime(from)
                                          : m_bookmarkList->bookmarkAfterTime(from);
    const MediaTime target = bookmark ? bookmark->time() : isBack ? MediaTime::zero() : duration();
    const bool isAnywhere = bookmark || distance(target, from) > WorthASkip;
    m_lastSkipTime = target;
    m_lastSkipUptime = uptime;
    return setCurrentTime(target) && isAnywhere;
}

AudioRunnerState AudioRunner::audioRunnerState() const {
    return {.currentTime = currentTime(),
        .duration = duration(),
        .timeStamp = Date::now().secondsSince1970(),
        .rate = rate(),
        .isMeteringEnabled = isMeteringEnabled()};
}

// Recording

void AudioRecorder::stop() {
    ++m_start;
    m_recorder->stop();
}

bool AudioRecorder::setRate(float rate, Error *error) {
    if (rate == 1)
        return startRecording();
    if (rate != 0)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    ++m_start;
    m_recorder->pause();
    return true;
}

bool AudioRecorder::startRecording() {
    if (m_recorder->isRecording())
        return true;
    if (!m_recorder->prepareToRecord())
        return false;
    AudioSessionManager::playStartRecordingSound(whileAlive(this, [start = ++m_start](AudioRecorder &self) {
        if (self.m_start == start)
            self.m_recorder->record();
    }));
    return true;
}

MediaTime AudioRecorder::timeOf(qint64 frame) const {
    const int rate = format().sampleRate;
    return rate > 0 ? MediaTime(frame, rate) : MediaTime::zero();
}

bool AudioRecorder::setCurrentTime(const MediaTime &time, Error *error) {
    const int rate = format().sampleRate;
    if (!time.isNumeric() || rate <= 0)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return m_recorder->setFramePosition(time.converted(rate).value(), error);
}

AudioRunnerState AudioRecorder::audioRunnerState() const {
    AudioRunnerState state = AudioRunner::audioRunnerState();
    state.mode = AudioRunnerState::Mode::Recorder;
    state.isMonitoringEnabled = m_recorder->isMonitoringEnabled();
    return state;
}

// Playing

void AudioFilePlayer::init(const Url &url, std::unique_ptr<AudioSource> sound) {
    m_url = url;
    m_format = sound->format();
    m_player = make<AudioPlayer>();
    m_player->replaceItem(std::move(sound));
    // Posted: not while the player is still at work.
    m_rateObservation = m_player->observe(u"rate"_s, postedWhileAlive(this, [](AudioFilePlayer &self) {
        if (self.m_rateChanged)
            self.m_rateChanged(self.m_player->error());
    }));
}

void AudioFilePlayer::stop() {
    m_player->pause();
}

float AudioFilePlayer::rate() const {
    return m_player->rate();
}

bool AudioFilePlayer::setRate(float rate, Error *error) {
    // From the end, it begins anew.
    if (rate != 0 && m_player->rate() == 0 && currentTime() >= duration())
        m_player->seek(MediaTime::zero());
    return m_player->setRate(rate) || fail(error, m_player->error());
}

MediaTime AudioFilePlayer::currentTime() const {
    return m_player->currentTime().converted(Milliseconds);
}

bool AudioFilePlayer::setCurrentTime(const MediaTime &time, Error *error) {
    if (!time.isNumeric())
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    m_player->seek(time);
    return true;
}

MediaTime AudioFilePlayer::duration() const {
    return m_player->duration().converted(Milliseconds);
}

float AudioFilePlayer::averagePowerForChannel(int channel) const {
    return m_player->averagePower(channel);
}

float AudioFilePlayer::peakPowerForChannel(int channel) const {
    return m_player->peakPower(channel);
}
