#pragma once

#include "Platform/Interface/ViewController.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class MemoDetailsViewController;
class TakeStarter;

/// One memo: its details, or, while it's open for recording, the recording itself. Main thread only.
///
/// It is the coordinator's delegate, and shows the memo that is loaded there, whoever loads it. While that is
/// open for recording, isEditing() is true.
class DetailViewController : public ViewController, public RecordingAudioManagerDelegate {
public:
    using Mode = RecordingAudioManager::Mode;

    void init(const RecordingAudioManager::Pointer &coordinator);
    ~DetailViewController() override;

    /// Null when none is shown.
    const Recording::Pointer &recording() const { return m_recording; }
    /// Loads the memo, to be played where it was left, or to be recorded into from its end on. The one that
    /// is shown stays as it is, but for the mode.
    void setRecording(const Recording::Pointer &recording, Mode mode = RecordingAudioManager::PlayingMode);
    /// Begins a take in the way the user has set, which may ask or wait first; pauses one that was begun, or
    /// no longer waits for it.
    void toggleRecording();
    /// Whether a take runs, or is waited for.
    bool isRecordingOrWaitingForActivation() const;
    /// Ends recording: the memo is saved, and its details are shown. One that is still empty goes.
    void finishRecording();

    void recordingAudioManagerWillSplitRecording(
        RecordingAudioManager *manager, const Recording::Pointer &newRecording) override;
    void recordingAudioManagerErrorDidOccur(RecordingAudioManager *manager, const Error &error) override;

protected:
    QWidget *loadView() override;
    void viewDidLoad() override;
    QList<std::shared_ptr<ViewController>> seenChildren() const override;

private:
    class Frame;
    class RecordingTitle;
    /// A memo that is open for recording, as it was before.
    struct Session {
        Recording::Pointer recording;
        bool isNew = false;
        QString title, tags;
    };
    /// Where a take goes.
    struct Place {
        double position = 0;
        bool isInserting = false;
    };
    void follow();
    /// It's another memo than before.
    void beginFollowing();
    void recordingDidChange();
    void dismissRecording();
    void keepPosition();
    void beginSession(bool isOther);
    void endSession();
    /// Whether nobody would miss it.
    static bool isEmpty(const Session &session);

    void askForPlace();
    void beginTake(const std::optional<Place> &place);
    void starterDidChange();

    void showState();
    void showContent();
    void updateToolbar();
    void programWillEnd();
    void convertRecording();
    void deleteRecording();
    void showError(const Error &error);

    RecordingAudioManager::Pointer m_coordinator;
    std::shared_ptr<TakeStarter> m_starter;
    std::shared_ptr<MemoDetailsViewController> m_details;
    std::shared_ptr<BarButtonItem> m_recordItem, m_convertItem, m_deleteItem, m_doneItem;
    QPointer<RecordingTitle> m_recordingTitle;
    std::vector<Observation> m_observations, m_recordingObservations;
    Recording::Pointer m_recording;
    Session m_session;
    /// Where the last take ended, as long as nobody has moved the position.
    std::optional<double> m_endOfTake;
    /// The memo in which a long take goes on.
    Recording::Pointer m_nextPart;
    bool m_wasPlaying = false, m_wasRecording = false;
    /// While the alert stands.
    QString m_shownError;
};
