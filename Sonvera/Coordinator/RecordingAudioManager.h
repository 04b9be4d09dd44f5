#pragma once

#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/LiveTranscription.h"
#include "Sonvera/Coordinator/MemoLoading.h"
#include "Sonvera/Coordinator/RecordingTake.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/Model/RecordingList.h"

#include <variant>

class RecordingAudioManager;
struct UserActivity;

/// Called on the main thread.
class RecordingAudioManagerDelegate {
public:
    virtual ~RecordingAudioManagerDelegate() = default;
    /// A long take goes on in a new memo, which is the coordinator's `recording` right after this.
    virtual void recordingAudioManagerWillSplitRecording(
        RecordingAudioManager *, const Recording::Pointer &) {}
    /// A failure for the user to see: the title says what has failed, the error why.
    virtual void recordingAudioManagerErrorDidOccur(
        RecordingAudioManager *manager, const Error &error, const QString &title) = 0;
    /// A take is to begin that nobody has asked for on a screen. It goes where the coordinator stands after
    /// this. `isPressed` as for startUnseen().
    virtual void recordingAudioManagerWillTakeUnseen(RecordingAudioManager *, bool /*isPressed*/) {}
    /// The same with its pause. It may only be about to begin.
    virtual void recordingAudioManagerWillPauseUnseen(RecordingAudioManager *, bool /*isPressed*/) {}
    /// The memo that was recorded into is about to be closed because its user throws it away.
    virtual void recordingAudioManagerWillDiscardRecording(RecordingAudioManager *) {}
    /// What had to wait for its memo won't start.
    virtual void recordingAudioManagerDidDropStart(RecordingAudioManager *) {}
};

/// The one object that records into memos and plays them. Screens load a memo, choose the mode, move the
/// position, start and pause, and follow the observable keys.
///
/// For the main thread, which never waits for a memo's files: loading takes a moment, and a start during it
/// answers false and comes when it can. Notices come on the main thread.
class RecordingAudioManager : public Object, public KTAVAudioRecorderDelegate {
public:
    using Pointer = std::shared_ptr<RecordingAudioManager>;
    enum Mode { PlayingMode = 0, RecordingMode = 1 };
    enum ActionAtPlaybackEnd { DoNothing = 0, RepeatMemo = 1, PlayNextMemo = 2, PlayPreviousMemo = 3 };

    // Observable keys. The position is told 25 times a second while playing, 5 times while recording.
    static const QString positionKey, recordingKey, runningKey, modeKey, recordingListKey;
    using Object::observe;

    static const Pointer &sharedRecordingAudioManager();
    static const std::shared_ptr<KTNSLogger> &audioLogger();

    RecordingAudioManager();
    ~RecordingAudioManager() override;
    void init();

    void setDelegate(const std::weak_ptr<RecordingAudioManagerDelegate> &delegate) { m_delegate = delegate; }
    /// For previous and next memos, and for new ones that long takes go on in. Takes that a crash has cut off
    /// are finished now; while the list is being loaded, this is to be called again afterwards.
    void setRecordingList(const RecordingList::Pointer &list);
    const RecordingList::Pointer &recordingList() const { return m_recordingList; }

    // Loading

    /// Null when none is loaded.
    const Recording::Pointer &recording() const { return m_recording; }
    /// Stops, saves the memo so far, and stands at the new one's end for recording, at its start for playing.
    /// The same memo keeps its position.
    void setRecording(const Recording::Pointer &recording, Mode mode = PlayingMode);
    /// To be called before the memo is closed, if it's to be deleted then.
    void willDiscardRecording();
    /// Loads a memo for a screen that edits it and plays parts of it. Until something else is loaded, nothing
    /// follows at its end, and who shows what is loaded keeps showing what was there before.
    void setPreviewedRecording(const Recording::Pointer &recording);
    bool isPreviewing() const { return m_isPreviewing; }
    Mode mode() const { return m_mode; }
    /// Stops and loads the memo anew, also where the mode stays. The speed is 1 again, and `inserting` false.
    void setMode(Mode mode);
    /// Whether a memo is loaded to be recorded into, also between its takes.
    bool isOpenForRecording() const { return m_recording && m_mode == RecordingMode; }
    bool isOpenForRecording(const Recording &recording) const {
        return isOpenForRecording() && m_recording.get() == &recording;
    }
    /// Whether a start would begin at once.
    bool isReadyToStart() const { return !is<Loading>(); }

    // Running

    /// False when it fails, which the delegate is told, and while the memo is being loaded.
    bool start();
    /// Goes on where it was. A paused recording keeps its file open.
    bool pause();
    void stop();
    void toggleStartPause();
    // The same for who doesn't see the screens: media keys, other devices, and programs that pause whatever
    // plays while the phone rings. `isPressed` where somebody has pressed a key for it.
    bool startUnseen(bool isPressed = false);
    void pauseUnseen(bool isPressed = false);
    /// What memos have in common that one recording is spread over.
    struct Series {
        /// Without the number that each of them gets.
        QString title, tags;
        /// The user's titles count the memos themselves, or tell when each began.
        bool hasTitlesOfTheirOwn = false;
    };
    /// The one that begins with the loaded memo.
    Series series() const;
    /// Records into the next memo of a series, after the loaded one.
    void startInNewRecording(const Series &series);
    /// Makes that memo ready, so that it can start at once. It isn't in the list before it does.
    void prepareNewRecording(const Series &series);
    bool isRunning() const { return runs(m_state); }
    /// Also while the memo that was started is still being loaded.
    bool isRunningOrStarting() const { return isRunning() || isStarting(); }
    /// Whether it goes on by itself when the call ends that has interrupted it.
    bool isInterrupted() const { return m_interruption && m_interruption->resumesThen; }
    /// Whether sound is being recorded.
    bool isTaking() const { return is<Taking>(); }

    /// Seconds of the memo.
    double position() const;
    /// Does nothing while recording.
    void setPosition(double seconds);
    double duration() const;

    // Recording. At the memo's end a take is appended; elsewhere it replaces what is there, for as long as it
    // lasts, or is put in.

    /// In seconds. So near to the end counts as there.
    static constexpr double AtEnd = 0.1;
    /// Whether no other work on the memo is under way that needs its sound to stay as it is.
    bool canRecord() const;
    bool inserting() const { return m_isInserting; }
    void setInserting(bool inserting) { m_isInserting = inserting; }
    quint32 numberOfChannels() const;
    /// Listens between takes, so that the next one begins with what was heard right before it. The call hears
    /// why nobody listens any more.
    bool startListening(std::function<void(const Error &)> failed, Error *error = nullptr);
    void stopListening();
    /// How much of that it is, in seconds.
    void setLeadIn(double seconds) { m_recorder->setLeadIn(seconds); }
    int inputNumberOfChannels() const { return m_recorder->inputNumberOfChannels(); }
    // Levels of the input in decibels, as of the last update.
    void updateMeters() { m_recorder->updateMeters(); }
    float peakPowerForChannel(unsigned channel) const { return m_recorder->peakPowerForChannel(channel); }
    float averagePowerForChannel(unsigned channel) const {
        return m_recorder->averagePowerForChannel(channel);
    }

    // Playing

    /// Answers whether the position moved.
    bool skipToPreviousBookmark();
    bool skipToNextBookmark();
    /// The bookmark before the position, else the memo before this one.
    void previous();
    void next();
    // Load another memo for playing, and play it if this one was running. False when there is none.
    bool skipToPreviousRecording();
    bool skipToNextRecording();
    /// The bookmark lies that many seconds before the position.
    Bookmark::Pointer addBookmarkWithOffset(double seconds);
    double speedMultiplier() const { return m_speedMultiplier; }
    /// Holds until the mode or the memo changes. False when the player refuses.
    bool setSpeedMultiplier(double speed);
    /// Whether another memo has followed by itself just now, which its user may not have noticed yet.
    bool hasJustMovedOn() const;
    ActionAtPlaybackEnd actionAtPlaybackEnd() const { return m_actionAtPlaybackEnd; }
    void setActionAtPlaybackEnd(ActionAtPlaybackEnd action) { m_actionAtPlaybackEnd = action; }
    /// What two presses of a headset's button in a row do, where the user has set so.
    void setStartNewRecording(std::function<void()> start) {
        m_startNewRecording = std::move(start);
        updateNowPlayingInfo();
    }
    /// Meanwhile the desktop sees neither title nor file, and its media keys begin to play nothing: they
    /// drive what ran when the lock came, and what is recorded.
    void setLocked(bool isLocked);

    QVariant valueForKey(const QString &key) const override;

    /// Plays, records, pauses or skips, if that is what the activity says and the mode allows; only while the
    /// user lets other devices control the program.
    void performAudioUserActivity(const UserActivity &activity);

    // KTAVAudioRecorderDelegate
    void audioRecorderDidFinishRecording(KTAVAudioRecorder *, bool) override {}
    void audioRecorderErrorDidOccur(KTAVAudioRecorder *recorder, const Error &error) override;
    void audioRecorderRecordingStateDidChange(KTAVAudioRecorder *, bool) override {}
    void audioRecorderTargetIsNearlyFull(KTAVAudioRecorder *recorder) override;
    void audioRecorderInputDidChange(KTAVAudioRecorder *recorder) override;
    bool ownsAudioSession() const override { return true; }
    bool audioRecorderActivateAccessToHardware(KTAVAudioRecorder *recorder) override;

private:
    // What it is at.
    /// Nothing, or what is loaded can start.
    struct Standing {
        /// A new memo is being made, in which it goes on.
        bool isStarting;
    };
    struct Loading {
        std::shared_ptr<MemoLoading> result;
        bool isStarting;
        /// Where the last take ends if none of it was lost, which is only found out now.
        std::optional<double> expectedEnd;
    };
    struct Playing {};
    struct Taking {
        /// One new memo to go on in is enough.
        bool isSplitting;
        /// After a failure, the position from which the next one is made.
        double splitsAgainAt;
    };
    /// Something has ended, which is still to be told.
    struct Ending {};
    using State = std::variant<Standing, Loading, Playing, Taking, Ending>;
    /// What the recorder writes, from the first take into it until it turns to another one.
    struct OpenFile {
        /// The latest one.
        RecordingTake take;
        std::shared_ptr<LiveTranscription::Listener> listener;
        /// To the memo's own file; none for a segment.
        MemoFileAccess access;
        /// Signalled when a segment may have its file.
        std::shared_ptr<Semaphore> isNoted;
        bool hasFailed = false, isNearlyFull = false;
        /// When it's closed, by what it holds.
        bool isPlacedLater = false;
    };
    /// What a take goes on in. A long one has it opened in the background.
    struct NextFile {
        MemoFileAccess access;
        /// Until the take has a note of its own.
        std::shared_ptr<const void> expectation;
        FreeNames names;
        std::unique_ptr<RecorderFile> file;
        Error error;
    };
    /// A memo that is ready for the next take.
    struct NextMemo {
        Recording::Pointer former, recording;
        LoadedMemo loaded;
    };
    /// Where a take would go that begins now.
    struct Place {
        double position = 0;
        bool isAtEnd = false;
        /// Into the file that is open already.
        bool goesOn = false;
    };
    /// Something else has the audio devices.
    struct Interruption {
        bool resumesThen, monitorsThen;
    };
    class RemoteControl;

    template <typename T>
    bool is() const {
        return std::holds_alternative<T>(m_state);
    }
    static bool runs(const State &state) { return state.index() >= State(Playing()).index(); }
    /// The only way from one state to another. Tells observers when something begins or has ended.
    void enter(State state);
    bool isStarting() const;
    /// Does nothing while something runs.
    void setStarting(bool isStarting);
    /// Whatever was to begin by itself doesn't.
    void dropStart();

    void changeRecording(const Recording::Pointer &recording, Mode mode, bool isPreviewing);
    void load(std::optional<double> expectedEnd = {});
    /// For the case that the next take doesn't go on in the file that is open, or the present one can't.
    void findNamesForLater();
    void didLoad(LoadedMemo loaded);
    /// How much of it there is was only found out now.
    void takeDidEnd(const Recording::Pointer &recording, double end);
    void reportLoadingError();
    void followRecording();
    void recordingDidChange();
    /// A cut or another speed moves it; what still plays is the old sound then, and ends.
    void lastPositionDidChange();
    void bookmarksDidChange();
    void volumeSettingDidChange();
    void applicationWillTerminate();
    void interruptionWillBegin();
    void interruptionDidEnd();
    void end(bool closesFile);
    void tellPosition();
    void reportError(const Error &error, const QString &title);
    /// The calls come on the main thread, while this lives.
    void listen(const QString &notification, void (RecordingAudioManager::*call)());

    // Recording
    bool needsFileForFirstTake() const;
    bool startRecording();
    Place nextPlace() const;
    /// The memo's duration follows its edit list only later.
    static double lengthOf(const Recording &recording);
    /// The next take still goes to the end when others have added something, or when it wasn't known how long
    /// the memo is. One that runs moves with what is before it.
    void followEnd();
    void followTake();
    QStringList bookmarksBehind(const RecordingTake &take) const;
    bool prepareTake(Error *error);
    /// The memo's own file with an access to it, else a new segment. Nothing when it can't be opened; a
    /// running recorder then keeps its file.
    std::optional<OpenFile> openFile(const Recording::Pointer &recording, const Url &url,
        MemoFileAccess access, bool isNew, const std::optional<FreeNames> &names, Error *error,
        std::unique_ptr<RecorderFile> opened = {});
    bool record(Error *error);
    void endRecording(bool closesFile);
    void closeTake(const Recording::Pointer &recording, OpenFile &file, double fileDuration);
    void leaveFile(const Recording::Pointer &recording, OpenFile file);
    void fileDidBreakOff(const Recording::Pointer &recording);
    void recorderDurationDidChange();
    /// Tells of another microphone where the memo's last one has gone.
    void followInput();
    /// In seconds. From then on, a take goes on in a new one.
    double longestMemo() const;
    void splitIfNeeded();
    /// The next one after the loaded memo, not in the list yet. The completion comes while that is loaded.
    void makeNextRecording(
        std::function<void(const Recording::Pointer &recording, NextFile next, const QString &title)>
            completion);
    void numberFirstPart(const QString &title);
    /// Whether a take at the memo's end belongs into the next one.
    bool isLongEnough();
    void goOnInSecondFile(const FreeNames &names);
    void goOnInNewRecording(const Recording::Pointer &recording, NextFile next, const QString &title);

    // Playing
    bool startPlaying();
    void endPlaying();
    void playerDidStop();
    bool skipToRecording(qint64 distance, bool onlyWithSound = false);
    void performActionForItemEnd();
    void moveOn(qint64 distance);
    void updateNowPlayingInfo();
    /// Also where nothing is told to the desktop, but not for what other devices work out themselves.
    void shareNowPlayingInfo(double position);

    std::weak_ptr<RecordingAudioManagerDelegate> m_delegate;
    RecordingList::Pointer m_recordingList;
    Recording::Pointer m_recording;
    /// The memo's own list, which stays the same one while this holds it.
    BookmarkList::Pointer m_bookmarks;
    Mode m_mode = PlayingMode;
    ActionAtPlaybackEnd m_actionAtPlaybackEnd = DoNothing;
    /// Of the main loop's clock.
    std::optional<double> m_moveOnTime;
    bool m_isPreviewing = false;
    /// While nothing runs.
    double m_position = 0;
    /// Since the last start.
    bool m_isPositionSetByHand = false;
    /// How long the memo was when last looked at.
    double m_end = 0;
    double m_speedMultiplier = 1;
    bool m_isNormalizing = false;

    State m_state;
    LoadedMemo m_loaded;
    std::optional<NextMemo> m_next;
    /// Lives while that is being made.
    std::weak_ptr<const void> m_makesNext;
    std::optional<Interruption> m_interruption;

    std::shared_ptr<KTAVAudioRecorder> m_recorder;
    /// The microphone of the last take, and that take's memo, or the next one of its series.
    QString m_lastInput;
    std::weak_ptr<Recording> m_heardLast;
    bool m_isInserting = false;
    std::optional<OpenFile> m_file;
    /// A file broke off, and the memo is to be loaded anew.
    bool m_hasLeftTake = false;
    double m_lastTold = 0;
    /// Takes what the recorder complains of while its caller deals with that.
    Error *m_recorderError = nullptr;
    std::shared_ptr<LiveTranscription> m_transcription;

    std::shared_ptr<AudioPlayer> m_player;
    double m_lastSkipPosition = 0, m_lastSkipTime = -1000;
    /// Where the memo stood when it was skipped to from the one before.
    std::optional<double> m_arrival;

    std::unique_ptr<RemoteControl> m_remoteControl;
    std::function<void()> m_startNewRecording;
    std::shared_ptr<const void> m_wakefulness;
    std::vector<Observation> m_observations, m_recordingObservations;
};
