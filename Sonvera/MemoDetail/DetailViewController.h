#pragma once

#include "Platform/Interface/ViewController.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Sonvera/Recording/TakeStarter.h"

class MemoDetailsViewController;
struct UserActivity;

/// One memo: its details, or, while it's open for recording, the recording itself. Main thread only.
///
/// It shows the memo that is loaded in the coordinator, whoever loads it. While that is open for recording,
/// isEditing() is true.
class DetailViewController : public ViewController {
public:
    using Mode = RecordingAudioManager::Mode;

    void init(const RecordingSession::Pointer &session);
    ~DetailViewController() override;

    /// Null when none is shown.
    const Recording::Pointer &recording() const { return m_recording; }
    /// Loads the memo, to be played where it was left, or to be recorded into from its end on. The one that
    /// is shown stays as it is, but for the mode.
    void setRecording(const Recording::Pointer &recording, Mode mode = RecordingAudioManager::PlayingMode);
    /// That this memo is open, and where: to be offered again by whoever keeps what the user does. None
    /// without a memo.
    std::optional<UserActivity> userActivity() const;
    /// Begins a take in the way the user has set, which may ask or wait first; pauses one that was begun, or
    /// no longer waits for it.
    void toggleRecording();
    /// Whether a take runs, or is waited for.
    bool isRecordingOrWaitingForActivation() const { return m_session->isRecordingOrWaitingForActivation(); }
    /// Ends recording: the memo's details are shown. One that is still empty goes.
    void finishRecording();

    /// While memos are chosen in the list, that has the toolbar.
    void setShowsToolbar(bool shows) {
        m_showsToolbar = shows;
        updateToolbar();
    }

protected:
    QWidget *loadView() override;
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;
    QList<std::shared_ptr<ViewController>> seenChildren() const override;

private:
    class Frame;
    class RecordingTitle;
    void follow();
    /// It's another memo than before.
    void beginFollowing();
    void recordingDidChange();
    void dismissRecording();
    void playingDidChange();
    void keepPosition();
    void askForPlace();
    void starterDidChange();

    void showState();
    void showContent();
    void updateToolbar();
    void convertRecording();
    void deleteRecording();

    RecordingSession::Pointer m_session;
    RecordingAudioManager::Pointer m_coordinator;
    std::shared_ptr<MemoDetailsViewController> m_details;
    std::shared_ptr<BarButtonItem> m_recordItem, m_convertItem, m_sendItem, m_deleteItem, m_doneItem;
    QPointer<RecordingTitle> m_recordingTitle;
    std::vector<Observation> m_observations, m_recordingObservations;
    Recording::Pointer m_recording;
    bool m_showsToolbar = true, m_wasPlaying = false, m_isCovered = false;
    /// When the last screen that lay over it had gone.
    double m_uncoveredTime = -std::numeric_limits<double>::infinity();
    /// While it plays.
    Timer m_positionKeeper;
    TakeStarter::State m_announced = TakeStarter::State::Off;
};
