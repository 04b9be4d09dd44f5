#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Transcription/TranscriptionEditController.h"
#include "Sonvera/Transcription/TranscriptionTaskCoordinator.h"

/// Lets the user read and edit a memo's transcript, and have it made.
class TranscriptionEditCoordinator : public KTUIControllerCoordinator,
                                     public TranscriptionEditControllerDelegate,
                                     public TranscriptionTaskCoordinator::Delegate {
public:
    void init(const Controller &presenter, const Recording::Pointer &recording);

    void transcriptionEditControllerDidFinish(
        TranscriptionEditController *, const SVTranscription &transcription) override;
    void transcriptionEditControllerDidCancel(TranscriptionEditController *) override;
    void transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidRequestCancelTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidStartModifyingTranscription(TranscriptionEditController *) override;
    void transcriptionEditControllerDidModifyTranscription(TranscriptionEditController *) override;

    void transcriptionTaskDidBegin(const KTNSProgress::Pointer &progress) override;
    void transcriptionTaskDidRecognize(const SVTranscription &transcriptionSoFar) override;
    void transcriptionTaskDidFinish(const SVTranscription &transcription) override;

protected:
    void setupController(const Controller &controller) override;
    void finishCoordinator() override;

private:
    std::shared_ptr<TranscriptionEditController> editor() const;
    /// Shows what the memo has, unless the user has changed it here.
    void loadTranscription(const KTNSProgress::Pointer &loading);
    void loadingDidFail(const Error &error);
    void keepDraft() const;

    Recording::Pointer m_recording;
    TranscriptionTaskCoordinator::Pointer m_task;
    std::shared_ptr<KTUIControllerCoordinator> m_question;
    /// What the editor showed when the task began.
    SVTranscription m_former;
    bool m_isModified = false;
    /// While there are changes that the draft lacks.
    Timer m_draftTimer;
    Observation m_observation;
};

/// Makes the screens of transcription known.
void registerTranscriptionScreens();
