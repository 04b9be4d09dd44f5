#pragma once

#include "Platform/Audio/AudioSource.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/MediaTime.h"

/// Plays sound to the session's output. The item can be swapped, the player stays.
///
/// For the main thread. "rate" is observable and falls to 0 at the end, on a failure, when the session is
/// interrupted and when the output in use is unplugged; where the output changes otherwise, playing goes on
/// there. Those who observed the session's notices before the player was made find it still playing when they
/// hear of an interruption. "currentTime" is observable and tells 25 times a second while playing, and after
/// a seek.
class AudioPlayer : public Object {
public:
    AudioPlayer();
    ~AudioPlayer() override;
    void init(const std::shared_ptr<AudioSession> &session = AudioSession::shared());

    /// Starts at 0, playing if the one before was. Null stops. Clears the error.
    void replaceItem(std::unique_ptr<AudioSource> item, bool keepsPitch = true);

    /// 0 while paused.
    float rate() const;
    /// From 1/16 to 16; 0 pauses. While playing, it's heard a moment later. Answers false without an item,
    /// and where the output can't be opened: error() tells.
    bool setRate(float rate);
    void pause() { setRate(0); }

    /// What is heard now, on the item's own timeline. Both are zero without an item.
    MediaTime currentTime() const;
    MediaTime duration() const;
    /// Clamped to the item.
    void seek(const MediaTime &time);

    /// How loud is what is heard now, in decibels, for a channel below LevelMeter::MaximumChannels; -120
    /// while nothing plays.
    float averagePower(int channel) const;
    float peakPower(int channel) const;

    /// Why the item or the output failed, until the next item or start.
    Error error() const;

    QVariant valueForKey(const QString &key) const override;

private:
    struct Item;
    class Feed;
    bool start();
    void stop();
    void restart();
    void follow();
    void failWith(const Error &error);
    void storeRate(float rate);
    void tellTime();

    std::shared_ptr<AudioSession> m_session;
    std::shared_ptr<Item> m_item;
    std::shared_ptr<Feed> m_feed;
    QString m_outputUid;
    /// In frames of the item, while nothing plays.
    qint64 m_position = 0;
    float m_rate = 0;
    Error m_error;
    Timer m_timer;
    Observation m_interruptions, m_routeChanges;
};
