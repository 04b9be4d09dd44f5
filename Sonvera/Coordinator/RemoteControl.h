#pragma once

#include "Platform/Linux/MediaControls.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// What the desktop's media keys, lock screen and headset buttons do.
class RecordingAudioManager::RemoteControl : public MediaControls::Target {
public:
    explicit RemoteControl(RecordingAudioManager &manager)
        : m_manager(manager)
        , m_controls(*this) {}
    void setNowPlaying(const std::optional<NowPlaying> &playing) { m_controls.setNowPlaying(playing); }
    void positionDidJump() { m_controls.positionDidJump(); }

    void play() override { m_manager.start(); }
    void pause() override { m_manager.pause(); }
    void stop() override { m_manager.stop(); }
    // Another memo would end a recording.
    void next() override {
        if (isPlaying())
            m_manager.next();
    }
    void previous() override {
        if (isPlaying())
            m_manager.previous();
    }
    void setRate(double rate) override {
        if (isPlaying())
            m_manager.setSpeedMultiplier(rate);
    }
    void setPosition(double seconds) override { m_manager.setPosition(seconds); }
    double position() const override { return m_manager.position(); }

private:
    bool isPlaying() const { return m_manager.mode() == PlayingMode; }

    RecordingAudioManager &m_manager;
    MediaControls m_controls;
};
