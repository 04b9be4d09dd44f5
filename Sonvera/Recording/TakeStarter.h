#pragma once

#include "Sonvera/Recording/LevelMeters.h"

/// Begins takes into the coordinator's memo in the way that the user has set: at once, when it gets loud, or
/// after a while. Main thread only.
///
/// A take that sound has started pauses when it gets quiet, and goes on with the next sound.
class TakeStarter : public Object {
public:
    /// As the settings store them.
    enum Mode { AtOnce = 0, BySound = 1, ByTimer = 2 };
    enum class State {
        Off,
        WaitsForSound,
        CountsDown,
        /// The signal is heard, or the memo is still being made ready.
        Starting,
        Recording,
    };
    // Observable. The second one is told while it counts down.
    static const QString stateKey, secondsLeftKey;

    void init(const RecordingAudioManager::Pointer &coordinator);
    ~TakeStarter() override;

    State state() const { return m_state; }
    Mode mode() const;
    /// For all later recordings, but by sound only until useSettings(): whoever forgets it loses the soft
    /// passages of the next one. A take that is waited for begins in the new way; one that runs then pauses
    /// in silence.
    void setMode(Mode mode);
    void useSettings() { m_isSetToSound = false; }

    /// Whether further sounds may get memos of their own, where the user has set so.
    void setBeginsSeries(bool begins) { m_beginsSeries = begins; }
    /// The coordinator is in recording mode, and stands where the take belongs.
    void start();
    /// Begins what waits for sound, however quiet it is. It pauses in the silence after its first sound.
    void startEarly();
    /// Pauses the take, or no longer waits for it.
    void stop();
    /// Has the coordinator stand where the take belongs that is waited for.
    void returnToPlace();
    /// Hears why sound can't be waited for, and when the microphone gives none at all, which ends no waiting.
    void setFailed(std::function<void(const Error &)> call) { m_failed = std::move(call); }
    /// To be called when the coordinator reports an error, or has dropped a start.
    void startDidFail();

    /// Until the take begins.
    double secondsLeft() const;
    /// From where on it's loud, on the meters' scale.
    static double soundLevel();
    /// Of the take, or of what is waited for; otherwise silence.
    QList<LevelMeters::Level> levels();

private:
    void setState(State state);
    void coordinatorDidChange();
    void waitForSound();
    void countDown();
    /// Until it gets quiet.
    void listen();
    void signal();
    bool isAtEnd() const;
    /// Whether the next sound gets a memo of its own.
    bool beginsNewMemo() const;
    void keepPlace();
    void beginTake();
    /// A new memo may have waited for hours.
    void dateFirstSound();
    void beginSeries();
    void takeDidBegin();
    bool isLoud();

    RecordingAudioManager::Pointer m_coordinator;
    std::vector<Observation> m_observations;
    std::function<void(const Error &)> m_failed;
    State m_state = State::Off;
    /// Of the main loop's clock.
    double m_startTime = 0, m_lastSound = 0;
    /// When silence paused a take.
    double m_lastSilence = 0;
    /// Where the take belongs; none for the memo's end.
    std::optional<double> m_place;
    /// Whatever the settings say.
    bool m_isSetToSound = false;
    /// As it was when the user began.
    bool m_isBySound = false;
    bool m_isEarly = false;
    bool m_beginsSeries = true;
    /// Since the first sound of a recording, until Done or another memo.
    std::optional<RecordingAudioManager::Series> m_series;
    Timer m_timer;
};
