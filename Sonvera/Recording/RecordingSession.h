#pragma once

#include "Sonvera/Recording/TakeStarter.h"

/// Recording into memos, from a memo's first take to one finished file, whether or not a screen watches. Main
/// thread only.
///
/// Whatever memo is open for recording in the coordinator, also one in which a long take goes on, is the
/// session's. When it's closed, its takes become one file, which moves into the cloud if memos are kept
/// there; a new memo that isn't worth keeping goes.
///
/// It is the coordinator's delegate, and tells the user of its failures.
class RecordingSession : public Object, public RecordingAudioManagerDelegate {
public:
    using Pointer = std::shared_ptr<RecordingSession>;
    /// Where a take goes.
    struct Place {
        /// None for the memo's end.
        std::optional<double> position;
        bool isInserting = false;
    };

    using RecordedHandler = std::function<KTNSProgress::Pointer(const Recording::Pointer &)>;

    void init(const RecordingAudioManager::Pointer &coordinator);
    ~RecordingSession() override;

    const RecordingAudioManager::Pointer &coordinator() const { return m_coordinator; }
    /// The memo that is open for recording; null without one.
    const Recording::Pointer &recording() const { return m_recording; }
    /// Tells how a take begins.
    const std::shared_ptr<TakeStarter> &starter() const { return m_starter; }
    /// Whether a take runs, or is waited for.
    bool isRecordingOrWaitingForActivation() const { return m_starter->state() != TakeStarter::State::Off; }
    /// The same, also while a call has the microphone, after which the take goes on.
    bool isTakeUnderWay() const {
        return isRecordingOrWaitingForActivation() || (m_recording && m_coordinator->isInterrupted());
    }

    /// Adds a memo to the coordinator's list, with what the settings say of new ones, and opens it for
    /// recording. Null when it can't be made.
    Recording::Pointer beginNew();
    /// Where the next take into the coordinator's memo goes. Nothing where only the user knows.
    std::optional<Place> nextPlace() const;
    /// Begins a take into the coordinator's memo, which is opened for recording if it isn't, in the way that
    /// the user has set: it may wait first.
    void record(const Place &place);
    /// Where the next one goes; at the end where only the user knows.
    void record() { record(nextPlace().value_or(Place())); }
    /// Closes the memo, which is then loaded for playing; a new one without anything isn't loaded any more.
    void finish();

    /// Called once for each time that a memo was open and something was recorded into it, when it's closed.
    /// Its takes may still be beside each other. What the program's end leaves open is among UnclosedMemos,
    /// and what it cuts off: the handler answers how far that is, or null.
    void setRecordedHandler(RecordedHandler handler) { m_recordedHandler = std::move(handler); }

    void recordingAudioManagerErrorDidOccur(
        RecordingAudioManager *manager, const Error &error, const QString &title) override;
    void recordingAudioManagerWillTakeUnseen(RecordingAudioManager *manager, bool isPressed) override;
    void recordingAudioManagerWillPauseUnseen(RecordingAudioManager *manager, bool isPressed) override;
    void recordingAudioManagerWillDiscardRecording(RecordingAudioManager *manager) override;
    void recordingAudioManagerDidDropStart(RecordingAudioManager *manager) override;

private:
    void follow();
    void goTo(const Place &place);
    void starterDidChange();
    void noteTake();
    void programWillEnd();
    /// Says what a take lacks that the machine has slept through.
    void tellSleep();
    void tellPause();
    void showError(const Error &error, const QString &title);

    RecordingAudioManager::Pointer m_coordinator;
    std::shared_ptr<TakeStarter> m_starter;
    std::vector<Observation> m_observations;
    Recording::Pointer m_recording;
    /// Where the last take ended, and whether it inserted, as long as its memo stays open for recording.
    Place m_endOfTake;
    std::weak_ptr<Recording> m_taken;
    bool m_wasTaking = false;
    struct Pause {
        Date begin;
        /// Whoever records may not know of it.
        bool isUnnoticed = false;
    };
    /// Since the memo's last take.
    std::optional<Pause> m_pause;
    std::shared_ptr<const void> m_wakefulness;
    /// None covers a memo that is open for recording.
    std::shared_ptr<const void> m_lateAlerts;
    /// Of the machine, while it recorded.
    std::optional<Date> m_sleepBegin;
    /// Since its memo was opened.
    bool m_hasTaken = false;
    RecordedHandler m_recordedHandler;
};
