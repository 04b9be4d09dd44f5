#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerCoordinator.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Transcribes a memo: asks how, fetches what that needs, and recognises. Main thread only.
///
/// Once begun it goes on whatever happens to the screens, as the memo's transcription progress, and puts the
/// transcript into the memo, unless somebody takes it to show it first.
class TranscriptionTaskCoordinator : public Object {
public:
    using Pointer = std::shared_ptr<TranscriptionTaskCoordinator>;

    class Delegate {
    public:
        virtual ~Delegate() = default;
        /// The user has chosen; `progress` is the memo's from now on.
        virtual void transcriptionTaskDidBegin(const KTNSProgress::Pointer &progress) = 0;
        virtual void transcriptionTaskDidRecognize(const SVTranscription &transcriptionSoFar) = 0;
        /// Null after a failure or a cancellation. The progress ends after this call.
        virtual void transcriptionTaskDidFinish(const SVTranscription &transcription) = 0;
    };

    /// The task at work on a memo, or null.
    static Pointer runningTask(const Recording::Pointer &recording);

    /// Begins again what the program had begun when it ended.
    static void beginUnfinishedTasks(const RecordingList::Pointer &list);

    void init(const KTUIControllerCoordinator::Controller &presenter, const Recording::Pointer &recording);
    /// Whoever is the delegate gets the transcript in place of the memo.
    void setDelegate(const std::weak_ptr<Delegate> &delegate) { m_delegate = delegate; }
    /// What the user has written before, and its result replaces.
    void setFormer(const SVTranscription &former) { m_former = former; }
    /// Null before there are any.
    SVTranscription wordsSoFar() const { return m_note.heard.words; }
    /// Of the model that it waits for; null once that's here.
    KTNSProgress::Pointer download() const { return m_download; }
    void start();
    /// Takes the question away. What has begun goes on.
    void stop();

    /// Puts it into the memo's file, as one that the user has asked for or edited. It takes the place of
    /// `former`, beside what another device has made of that meanwhile; nothing stands for whatever is there.
    /// The completion comes on another thread, once the memo has it.
    static void store(const SVTranscription &transcription, const std::optional<SVTranscription> &former,
        const Recording::Pointer &recording,
        Recording::TranscriptionType origin = Recording::EditedTranscription,
        const std::function<void()> &completion = {});
    /// Until each one that was given to store() is its memo's. Not for the main thread.
    static void waitForStored();
    /// Whether each one that was given to store() has reached its memo.
    static bool areAllStored();

private:
    void begin(const SVSpeechRecognizerService::Pointer &service);
    void writeNote(const SVSpeechRecognizerService &service, bool isDownloading);
    void saveNote();
    void prepare(const SVSpeechRecognizerService::Pointer &service);
    void cancel();
    void recognize(const SVSpeechRecognizerService::Pointer &service);
    void didRecognize(const HeardWords &soFar);
    /// Makes a step's progress a stretch of the whole.
    void follow(const KTNSProgress::Pointer &step, float from, float to);
    void finish(const SVTranscription &transcription, const Error &error);

    KTUIControllerCoordinator::Controller m_presenter;
    Recording::Pointer m_recording;
    std::weak_ptr<Delegate> m_delegate;
    std::shared_ptr<KTUIControllerCoordinator> m_question;
    KTNSProgress::Pointer m_progress, m_step;
    KTNSProgress::Pointer m_download;
    /// Whether only tasks wait for it.
    bool m_ownsDownload = false;
    Observation m_observation;
    /// What the memo had when it began, once that's known.
    std::optional<SVTranscription> m_former;
    /// Outlives the program.
    MissingWords::Note m_note;
    bool m_isFromLastRun = false;
};
