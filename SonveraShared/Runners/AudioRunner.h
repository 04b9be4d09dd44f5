#pragma once

// The program doesn't use the runners: its memos play and record in
// Sonvera/Coordinator/RecordingAudioManager.

#include "Platform/Audio/AudioSource.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/Bookmarks/BookmarkList.h"

#include <array>

class AudioPlayer;

/// What a screen shows of a runner, at the moment of the time stamp.
struct AudioRunnerState {
    enum class Mode { Player = 0, Recorder = 1 };

    MediaTime currentTime = MediaTime::zero(), duration = MediaTime::zero();
    /// Seconds since 1970.
    double timeStamp = 0;
    /// 0 while nothing runs, 1 while recording.
    float rate = 0;
    Mode mode = Mode::Player;
    bool isMeteringEnabled = false, isMonitoringEnabled = false;
};

/// One audio file that is played, or recorded into. Main thread only.
class AudioRunner : public Object {
public:
    using Pointer = std::shared_ptr<AudioRunner>;

    /// Answers whether it runs, or is about to.
    bool start() { return setRate(1); }
    void pause() { setRate(0); }
    void toggleStartPause() { rate() != 0 ? pause() : (void)start(); }
    virtual void stop() = 0;
    virtual float rate() const = 0;
    virtual bool setRate(float rate, Error *error = nullptr) = 0;
    virtual MediaTime currentTime() const = 0;
    virtual bool setCurrentTime(const MediaTime &time, Error *error = nullptr) = 0;
    virtual MediaTime duration() const = 0;
    virtual Url url() const = 0;
    virtual AudioFormat format() const = 0;

    virtual void setMeteringEnabled(bool isEnabled) = 0;
    virtual bool isMeteringEnabled() const = 0;
    virtual void updateMeters() {}
    // In decibels.
    virtual float averagePowerForChannel(int channel) const = 0;
    virtual float peakPowerForChannel(int channel) const = 0;

    const BookmarkList::Pointer &bookmarkList() const { return m_bookmarkList; }
    void setBookmarkList(const BookmarkList::Pointer &list) { m_bookmarkList = list; }
    // Several in a row go on from each other, though playing has moved on meanwhile. Answer whether there was
    // anywhere to go; without a bookmark, that is the file's start or end.
    bool skipToPreviousBookmark() { return skipToBookmarkInDirection(-1); }
    bool skipToNextBookmark() { return skipToBookmarkInDirection(1); }
    bool skipToBookmarkInDirection(int direction);

    virtual AudioRunnerState audioRunnerState() const;

private:
    BookmarkList::Pointer m_bookmarkList;
    MediaTime m_lastSkipTime;
    double m_lastSkipUptime = 0;
};

/// Records into a file. A start sounds first.
class AudioRecorder : public AudioRunner {
public:
    using Pointer = std::shared_ptr<AudioRecorder>;

    void init() { m_recorder = make<KTAVAudioRecorder>(); }
    /// The engine, which also chooses the devices.
    const std::shared_ptr<KTAVAudioRecorder> &recorder() const { return m_recorder; }

    void stop() override;
    float rate() const override { return m_recorder->isRecording() ? 1 : 0; }
    /// There is only 1 and 0.
    bool setRate(float rate, Error *error = nullptr) override;
    MediaTime currentTime() const override { return timeOf(m_recorder->framePosition()); }
    bool setCurrentTime(const MediaTime &time, Error *error = nullptr) override;
    MediaTime duration() const override { return timeOf(m_recorder->frameLength()); }
    Url url() const override { return m_recorder->url(); }
    AudioFormat format() const override { return m_recorder->format(); }
    void setMeteringEnabled(bool isEnabled) override { m_recorder->setMeteringEnabled(isEnabled); }
    bool isMeteringEnabled() const override { return m_recorder->isMeteringEnabled(); }
    void updateMeters() override { m_recorder->updateMeters(); }
    float averagePowerForChannel(int channel) const override {
        return m_recorder->averagePowerForChannel(unsigned(channel));
    }
    float peakPowerForChannel(int channel) const override {
        return m_recorder->peakPowerForChannel(unsigned(channel));
    }
    AudioRunnerState audioRunnerState() const override;

private:
    bool startRecording();
    MediaTime timeOf(qint64 frame) const;

    std::shared_ptr<KTAVAudioRecorder> m_recorder;
    /// The start that waits for the end of the sound; another one, or a pause, takes its place.
    int m_start = 0;
};

/// Plays a file. (AudioPlayer is what plays any sound.)
class AudioFilePlayer : public AudioRunner {
public:
    using Pointer = std::shared_ptr<AudioFilePlayer>;

    /// The file's sound, opened already.
    void init(const Url &url, std::unique_ptr<AudioSource> sound);
    /// Calls on the main thread after the rate changed by itself, too: at the end, or with an error.
    void setRateChanged(std::function<void(const Error &)> changed) { m_rateChanged = std::move(changed); }

    void stop() override;
    float rate() const override;
    bool setRate(float rate, Error *error = nullptr) override;
    MediaTime currentTime() const override;
    bool setCurrentTime(const MediaTime &time, Error *error = nullptr) override;
    MediaTime duration() const override;
    Url url() const override { return m_url; }
    AudioFormat format() const override { return m_format; }
    void setMeteringEnabled(bool isEnabled) override { m_isMeteringEnabled = isEnabled; }
    bool isMeteringEnabled() const override { return m_isMeteringEnabled; }
    float averagePowerForChannel(int channel) const override;
    float peakPowerForChannel(int channel) const override;

private:
    std::shared_ptr<AudioPlayer> m_player;
    Url m_url;
    AudioFormat m_format;
    bool m_isMeteringEnabled = false;
    std::function<void(const Error &)> m_rateChanged;
    Observation m_rateObservation;
};
