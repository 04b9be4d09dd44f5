#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Kernel/Date.h"
#include "SonveraShared/Transcription/SVTranscription.h"

class SVSpeechRecognizer;

/// An engine with a language and, where it has several, a model.
class SVSpeechRecognizerService : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechRecognizerService>;

    virtual QString identifier() const = 0;
    virtual std::shared_ptr<SVSpeechRecognizer> recognizer() = 0;
};

/// Sound to be recognised while it is being recorded.
class SVSpeechAudioBufferRecognitionRequest : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechAudioBufferRecognitionRequest>;

    /// Any thread; returns at once, and nothing is dropped.
    virtual void appendAudioPCMBuffer(const AudioBuffer &buffer) = 0;
    /// Nothing may follow. The task finishes with what it has received.
    virtual void endAudio() = 0;
};

struct SVSpeechRecognitionResult {
    /// Its times count from the request's start.
    SVTranscription bestTranscription;
    bool isFinal = false;
};

/// Recognition under way.
class SVSpeechRecognitionTask : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechRecognitionTask>;

    /// Cancelling it ends the task, with the Cocoa domain's "user cancelled".
    virtual KTNSProgress::Pointer progress() const = 0;
    virtual Date startDate() const = 0;
};

class SVSpeechRecognizer : public Object {
public:
    /// Comes on any thread: with partial results, and last with the final one or an error.
    using ResultHandler = std::function<void(const SVSpeechRecognitionResult &result, const Error &error)>;
    using ServiceHandler = std::function<void(const SVSpeechRecognizerService::Pointer &service)>;
    /// Looks a service up. Calls the handler once, on the main thread.
    using Catalogue = std::function<void(const QString &identifier, const ServiceHandler &handler)>;

    virtual SVSpeechAudioBufferRecognitionRequest::Pointer audioBufferRequest() = 0;
    /// Runs until its result is final. The recogniser may go meanwhile.
    virtual SVSpeechRecognitionTask::Pointer recognitionTaskWithRequest(
        const SVSpeechAudioBufferRecognitionRequest::Pointer &request,
        const ResultHandler &resultHandler) = 0;

    /// The handler gets null when there is no such service here. Main thread.
    static void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler);
    /// Knows no service until somebody sets one that does. Main thread.
    static void setCatalogue(const Catalogue &catalogue);
};
