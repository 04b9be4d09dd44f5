#pragma once

#include "Sonvera/Coordinator/MissingWords.h"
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
    using ErrorHandler = std::function<void(const Error &error, const QString &title)>;
    explicit LiveTranscription(ErrorHandler errorHandler);
    ~LiveTranscription();

    /// The user's choice, else what suits the user.
    static QString chosenServiceIdentifier();
    /// Follows the settings. A file that is being recorded is transcribed to its end.
    void updateServiceIfNeeded();
    /// Null while transcription is off.
    std::shared_ptr<Listener> listen(const Recording::Pointer &recording);
    static KTAVAudioRecorder::RecordingTapBlock tapFor(const std::shared_ptr<Listener> &listener);
    /// The listener's file is complete; the result may come later.
    static void endAudio(const std::shared_ptr<Listener> &listener);
    /// Where a take goes, and what it replaces, is only found out from its file: the next start brings the
    /// words that are still to come.
    void leaveWordsForLater(const Recording &recording);
    /// Names the note on its words, which outlives the program.
    static QString noteOf(const std::shared_ptr<Listener> &listener);
    /// Whether words of the memo may still come.
    bool isTranscribing(const Recording &recording) const;
    /// A take has been placed, and words that are still to come follow. The listener, if any, is the one of
    /// its file.
    void recordingDidChange(const Recording::Pointer &recording, const RecordingEdit &edit,
        const std::shared_ptr<Listener> &listener);
    /// Recognises what the program didn't get to before it ended, one memo after another.
    void findMissingWords(const RecordingList::Pointer &list);
    /// Waits until all is noted for the next start.
    void finishNotes();

private:
    /// The memo is busy until the listener leaves.
    void add(const std::shared_ptr<Listener> &listener);
    SVSpeechRecognizer::ResultHandler handlerFor(const std::shared_ptr<Listener> &listener);
    void saveNote(const Listener &listener);
    void didRecognize(
        const std::shared_ptr<Listener> &listener, const SVTranscription &words, const Error &error);
    void placeWords(const std::shared_ptr<Listener> &listener, const SVTranscription &words);
    bool isListening(const QString &noteIdentifier) const;
    void addMissing(const Recording::Pointer &recording, const MissingWords::Note &note,
        const std::shared_ptr<SVSpeechRecognizer> &recognizer);
    void recognizeNextMissing();
    void recognizeMissing();
    /// No more words come.
    void leave(const std::shared_ptr<Listener> &listener, bool keepsNote = false);
    void tellError(const Recording &recording, const Error &error);

    const ErrorHandler m_errorHandler;
    SVSpeechRecognizerService::Pointer m_service;
    QString m_wantedIdentifier;
    /// Listeners whose result may still come.
    QList<std::shared_ptr<Listener>> m_listeners;
    /// Of those that bring words from before the program's start, the one whose turn it is.
    std::shared_ptr<Listener> m_missing;
    const std::shared_ptr<DispatchQueue> m_queue;
};
