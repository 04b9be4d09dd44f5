#pragma once

#include "InHouseLibrary/Foundation/Application/KTUIRemoteControlManager.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/MediaControls.h"
#include "Sonvera/Coordinator/LockScreenPicture.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "SonveraShared/Settings/UserDefaults.h"

/// What the desktop's media keys, lock screen and headset buttons do, and those of other devices.
class RecordingAudioManager::RemoteControl : public MediaControls::Target,
                                             private KTUIRemoteControlManagerResponder {
public:
    explicit RemoteControl(RecordingAudioManager &manager)
        : m_manager(manager)
        , m_controls(*this)
        , m_picture([this] { setNowPlaying(m_playing); }) {
        KTUIRemoteControlManager::sharedManager().setCurrentResponder(this);
    }
    ~RemoteControl() override { KTUIRemoteControlManager::sharedManager().resignCurrentResponder(this); }
    /// Nothing is shown before something has run, nor after a recording: desktops give their Play key to the
    /// newest player, and a memo would play in place of the music that was paused.
    void setNowPlaying(const std::optional<NowPlaying> &playing) {
        const bool records = m_manager.isOpenForRecording();
        const bool hasRecorded = std::exchange(m_records, records) && !records;
        m_hasRun = (m_hasRun && !hasRecorded) || (playing && playing->isRunning);
        const bool isShown = m_hasRun || UserDefaults::isRemoteDoublePlayStartsNewRecording();
        m_playing = isShown ? playing : std::nullopt;
        m_picture.setNeeded(m_playing.has_value());
        if (m_playing)
            m_playing->picture = m_picture.address();
        m_controls.setNowPlaying(m_playing);
    }
    void positionDidJump() { m_controls.positionDidJump(); }
    bool isLocked() const { return m_isLocked; }
    void setLocked(bool isLocked) {
        if (isLocked != std::exchange(m_isLocked, isLocked))
            m_goesOn = m_manager.isRunning();
    }
    /// What the user's watch has opened beneath the lock goes on like what ran before.
    void playingDidBegin() { m_goesOn = true; }
    bool mayStart() const { return !m_isLocked || m_goesOn || m_manager.isOpenForRecording(); }

    void play() override { start(false); }
    void pause() override { pause(false); }
    void playOrPause() override { m_manager.isRunning() ? pause(true) : start(true); }
    void stop() override {
        m_manager.pauseUnseen();
        m_manager.stop();
    }
    // Another memo would end a recording, and behind the lock be heard by whoever stands there.
    void next() override {
        if (m_manager.isOpenForRecording() || !mayStart())
            return;
        if (!m_isLocked)
            m_manager.next();
        else if (m_manager.m_bookmarks->bookmarkAfterPosition(m_manager.position()))
            m_manager.skipToNextBookmark();
    }
    void previous() override {
        if (m_manager.isOpenForRecording() || !mayStart())
            return;
        if (m_isLocked)
            m_manager.skipToPreviousBookmark();
        else
            m_manager.previous();
    }
    void setRate(double rate) override {
        if (!m_manager.isOpenForRecording())
            m_manager.setSpeedMultiplier(rate);
    }
    void setPosition(double seconds) override { m_manager.setPosition(seconds); }
    double position() const override { return m_manager.position(); }
    void raise() override {
        if (auto *window = Window::keyWindow())
            window->bringToFront();
    }

private:
    void remoteControlReceivedWithEvent(RemoteControlEvent event) override {
        switch (event) {
        case RemoteControlEvent::TogglePlayPause:
            return playOrPause();
        case RemoteControlEvent::NextTrack:
            return next();
        case RemoteControlEvent::PreviousTrack:
            return previous();
        }
    }

    void start(bool isPressed) {
        if (!isSecondPress() && mayStart())
            m_manager.startUnseen(isPressed);
    }
    void pause(bool isPressed) {
        if (!isSecondPress())
            m_manager.pauseUnseen(isPressed);
    }

    /// Where the user has set so, that begins a new memo.
    bool isSecondPress() {
        constexpr double longestPause = 0.5;
        const double now = MainLoop::shared().uptime();
        const double last = std::exchange(m_lastPress, now);
        if (now - last > longestPause || !UserDefaults::isRemoteDoublePlayStartsNewRecording() ||
            !m_manager.m_startNewRecording)
            return false;
        m_lastPress = -1000;
        m_manager.m_startNewRecording();
        return true;
    }

    RecordingAudioManager &m_manager;
    MediaControls m_controls;
    std::optional<NowPlaying> m_playing;
    LockScreenPicture m_picture;
    double m_lastPress = -1000;
    bool m_hasRun = false, m_records = false;
    /// Of the application's lock: whether it's there, and whether something ran when it came.
    bool m_isLocked = false, m_goesOn = false;
};
