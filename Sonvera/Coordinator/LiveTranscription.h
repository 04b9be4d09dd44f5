#pragma once

#include "Sonvera/Coordinator/RecordingTake.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Transcribes what is being recorded, and puts the words where their sound is by the time they come.
///
/// For the main thread.
class LiveTranscription : public std::enable_shared_from_this<LiveTranscription> {
public:
    /// The sound that goes into one file, and its words.
    class Listener;

    /// Gets what is to be shown to the user, on the main thread.
    using ErrorHandler =
        std::function<void(const Error &error, const QString &title, const QString &message)>;
    explicit LiveTranscription(ErrorHandler errorHandler);
    ~LiveTranscription();

    /// The user's choice, else what suits the user.
    static QString chosenServiceIdentifier();
    /// Follows the settings. A file that is being recorded is transcribed to its end.
    void updateServiceIfNeeded();
    /// Null while transcription is off.
    std::shared_ptr<Listener> listen(const Recording::Pointer &recording);
    static KTAVAudioRecorder::RecordingTapBlock tapFor(const std::shared_ptr<Listener> &listener);
    /// Its file is complete; the result may come later.
    static void endAudio(const std::shared_ptr<Listener> &listener);
    /// Whether words of the memo may still come.
    bool isTranscribing(const Recording &recording) const;
    /// A take has been placed, and words that are still to come follow. The listener, if any, is the one of
    /// its file.
    void recordingDidChange(const Recording::Pointer &recording, const RecordingEdit &edit,
        const std::shared_ptr<Listener> &listener);

private:
    void didRecognize(const std::shared_ptr<Listener> &listener, const SVSpeechRecognitionResult &result,
        const Error &error);
    void placeWords(const std::shared_ptr<Listener> &listener, const SVTranscription &words);
    void tellError(const Recording &recording, const Error &error);

    const ErrorHandler m_errorHandler;
    SVSpeechRecognizerService::Pointer m_service;
    QString m_wantedIdentifier;
    /// Those whose result may still come.
    QList<std::shared_ptr<Listener>> m_listeners;
    const std::shared_ptr<DispatchQueue> m_queue;
};
