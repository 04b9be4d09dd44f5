#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Transcription/TranscriptDrafts.h"
#include "Sonvera/Transcription/TranscriptionEditController.h"
#include "Sonvera/Transcription/TranscriptionTaskCoordinator.h"

/// Lets the user read and edit a memo's transcript, and have it made.
class TranscriptionEditCoordinator : public KTUIControllerCoordinator,
                                     public TranscriptionEditControllerDelegate,
                                     public TranscriptionTaskCoordinator::Delegate {
public:
    void init(const Controller &presenter, const Recording::Pointer &recording);
    /// Where the user is in the memo, before the start.
    void setPosition(double seconds) { m_position = seconds; }
    /// Goes on with another memo's transcript. One that the user is changing stays, unless they have asked
    /// for the other memo: then it's stored as with Done.
    void setRecording(const Recording::Pointer &recording, bool isAsked);

    void transcriptionEditControllerDidFinish(
        TranscriptionEditController *, const SVTranscription &transcription) override;
    void transcriptionEditControllerDidCancel(TranscriptionEditController *) override;
    void transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidRequestCancelTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidStartModifyingTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidModifyTranscription(TranscriptionEditController *) override;
    QString transcriptionEditControllerReasonToWait(TranscriptionEditController *) override;

    void transcriptionTaskDidBegin(const KTNSProgress::Pointer &progress) override;
    void transcriptionTaskDidRecognize(const SVTranscription &transcriptionSoFar) override;
    void transcriptionTaskDidFinish(const SVTranscription &transcription) override;

protected:
    void setupController(const Controller &controller) override;
    void finishCoordinator() override;

private:
    std::shared_ptr<TranscriptionEditController> editor() const;
    void showRecording(TranscriptionEditController &editor);
    /// Shows what the memo has, unless the user has changed it here.
    void loadTranscription(const KTNSProgress::Pointer &loading);
    /// Until then, nobody writes what words that are just coming would follow, or take the place of.
    void loadAgainAfter(const KTNSProgress::Pointer &running);
    void didLoad(const SVTranscription &transcription, const std::optional<TranscriptDrafts::Draft> &draft);
    void loadingDidFail(const Error &error);
    void keepDraft();
    /// Tries again, and tells the user what a crash would cost.
    void didKeepDraft(const Error &error);
    void startTask();
    void store(const SVTranscription &transcription);
    /// The running task may end without words.
    void storeFormer();

    Recording::Pointer m_recording;
    TranscriptionTaskCoordinator::Pointer m_task;
    std::shared_ptr<KTUIControllerCoordinator> m_question;
    /// Until it has ended, nobody knows what is there.
    KTNSProgress::Pointer m_loading;
    /// What the memo had that the user's changes began with, once that's known.
    std::optional<SVTranscription> m_loaded;
    /// What the editor shows when the running task brings nothing.
    SVTranscription m_former;
    /// What it has brought last.
    SVTranscription m_recognized;
    /// Until it's shown.
    std::optional<double> m_position = 0;
    bool m_isModified = false;
    /// Whether the editor shows what the draft has.
    bool m_hasDraft = false;
    /// While there are changes that the draft lacks.
    Timer m_draftTimer;
    int m_failedDrafts = 0;
    Observation m_observation;
    /// While it's shown, the memo isn't sent by itself.
    std::shared_ptr<const void> m_unfinished;
};

/// Makes the screens of transcription known.
void registerTranscriptionScreens();
