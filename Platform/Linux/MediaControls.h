#pragma once

#include <QString>

#include <functional>
#include <memory>
#include <optional>

/// What the desktop shows of what is being played or recorded.
struct NowPlaying {
    QString title, artist;
    QString identifier;
    /// The address of its file, or empty.
    QString file;
    /// That of its picture, or empty.
    QString picture;
    /// Seconds.
    double duration = 0;
    double rate = 1;
    bool isRunning = false;
    bool isSeekable = true;

    bool operator==(const NowPlaying &) const = default;
};

/// Lets the desktop's media keys, its lock screen and the buttons of headsets drive what is played.
///
/// For the main thread.
class MediaControls {
public:
    /// What the desktop may ask for. Positions are in seconds.
    class Target {
    public:
        virtual ~Target() = default;
        virtual void play() = 0;
        virtual void pause() = 0;
        /// What keys and buttons ask for that do both. Programs that pause a player for a while, such as when
        /// the phone rings, say which one they mean.
        virtual void playOrPause() = 0;
        virtual void stop() = 0;
        virtual void next() = 0;
        virtual void previous() = 0;
        virtual void setRate(double rate) = 0;
        virtual void setPosition(double seconds) = 0;
        virtual double position() const = 0;
        /// Brings the player's window to the front.
        virtual void raise() = 0;
    };

    /// The target must outlive this.
    explicit MediaControls(Target &target);
    ~MediaControls();
    /// Without anything, the desktop sees no player.
    void setNowPlaying(const std::optional<NowPlaying> &nowPlaying);
    /// The position is another one than time alone would have made it.
    void positionDidJump();

private:
    class Service;
    const std::unique_ptr<Service> m_service;
};
