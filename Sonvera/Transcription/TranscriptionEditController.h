#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "SonveraShared/Transcription/SVTranscription.h"

class TranscriptionEditController;

/// Decides what the user's wishes in a transcript's editor lead to.
class TranscriptionEditControllerDelegate {
public:
    virtual ~TranscriptionEditControllerDelegate() = default;
    /// A null transcript stands for none.
    virtual void transcriptionEditControllerDidFinish(
        TranscriptionEditController *, const SVTranscription &transcription) = 0;
    virtual void transcriptionEditControllerDidCancel(TranscriptionEditController *) = 0;
    virtual void transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) = 0;
    virtual void transcriptionEditControllerDidRequestCancelTranscription(TranscriptionEditController *) = 0;
    virtual void transcriptionEditControllerDidStartModifyingTranscription(TranscriptionEditController *) = 0;
    /// With each change by the user.
    virtual void transcriptionEditControllerDidModifyTranscription(TranscriptionEditController *) {}
    /// Why a running transcription brings no words yet, if there is a reason to tell.
    virtual QString transcriptionEditControllerReasonToWait(TranscriptionEditController *) { return {}; }
};

/// The editor of a transcript, as its coordinator sees it. It's made by the name
/// "TranscriptionEditViewController". Main thread only.
class TranscriptionEditController {
public:
    virtual ~TranscriptionEditController() = default;
    /// What it was opened with; unchanged.
    virtual SVTranscription intialTranscription() const = 0;
    virtual void setIntialTranscription(const SVTranscription &transcription) = 0;
    /// With the user's changes. Setting it counts as a change.
    virtual SVTranscription transcription() const = 0;
    virtual void setTranscription(const SVTranscription &transcription) = 0;
    /// Begins with the words that are said then, or behind what has no times.
    virtual void showWordsAt(double /*seconds*/) {}
    /// Of a running transcription, or of loading; the text can't be edited until it stops.
    virtual KTNSProgress::Pointer transcriptionProgress() const = 0;
    virtual void setTranscriptionProgress(const KTNSProgress::Pointer &progress) = 0;
    /// For files that are shared; without extension.
    virtual QString baseFileName() const = 0;
    virtual void setBaseFileName(const QString &name) = 0;
    virtual std::shared_ptr<TranscriptionEditControllerDelegate> delegate() const = 0;
    /// Held weakly.
    virtual void setDelegate(const std::shared_ptr<TranscriptionEditControllerDelegate> &delegate) = 0;
};
