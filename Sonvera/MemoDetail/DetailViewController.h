#pragma once

#include "Platform/Interface/ViewController.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// One memo: its details, or, while it's open for recording, the recording itself. Main thread only.
///
/// It is the coordinator's delegate, and shows the memo that is loaded there, whoever loads it. While that is
/// open for recording, isEditing() is true.
class DetailViewController : public ViewController, public RecordingAudioManagerDelegate {
public:
    void init(const RecordingAudioManager::Pointer &coordinator);

    /// Null when none is shown.
    const Recording::Pointer &recording() const { return m_recording; }
    /// Loads the memo, to be played, or to be recorded into from its end on. The one that is shown stays as
    /// it is, but for the mode.
    void setRecording(const Recording::Pointer &recording,
        RecordingAudioManager::Mode mode = RecordingAudioManager::PlayingMode);
    /// Begins a take in the way the user has set, which may ask or wait first; pauses or disarms one that was
    /// begun.
    void toggleRecording();
    /// Whether a take runs, or is waited for.
    bool isRecordingOrWaitingForActivation() const;
    /// Ends recording: the memo is saved, and its details are shown.
    void finishRecording();

    void recordingAudioManagerWillSplitRecording(
        RecordingAudioManager *manager, const Recording::Pointer &newRecording) override;
    void recordingAudioManagerErrorDidOccur(RecordingAudioManager *manager, const Error &error) override;

protected:
    QWidget *loadView() override;

private:
    void follow();
    void update();

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    std::vector<Observation> m_observations;
    QPointer<class RecordingTimeView> m_time;
    QPointer<class QLabel> m_title;
};
