#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioSource.h"
#include "Platform/Kernel/Date.h"
#include "SonveraShared/Transcription/SVTranscription.h"

class SVSpeechRecognizer;

/// An engine with a language and, where it has several, a model. Main thread.
class SVSpeechRecognizerService : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechRecognizerService>;

    virtual QString identifier() const = 0;
    /// Null until the service is prepared.
    virtual std::shared_ptr<SVSpeechRecognizer> recognizer() = 0;

    /// An ISO 639 code.
    virtual QString language() const { return {}; }
    /// What tells it from the language's other services, for the user.
    virtual QString title() const { return {}; }
    /// Whether it can work now.
    virtual bool isPrepared() { return true; }
    /// About how many bytes prepare() fetches.
    virtual qint64 preparationSize() const { return 0; }
    /// Gets what the service lacks.
    virtual KTNSProgress::Pointer prepare() { return KTNSProgress::finishedProgressWithError({}); }
    /// What prepare() is still doing, whoever has called it; else null.
    virtual KTNSProgress::Pointer preparation() { return nullptr; }
};

/// Sound to be recognised.
class SVSpeechRecognitionRequest : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechRecognitionRequest>;
};

/// Sound to be recognised while it is being recorded.
class SVSpeechAudioBufferRecognitionRequest : public SVSpeechRecognitionRequest {
public:
    using Pointer = std::shared_ptr<SVSpeechAudioBufferRecognitionRequest>;

    /// Any thread; returns at once, and nothing is dropped.
    virtual void appendAudioPCMBuffer(const AudioBuffer &buffer) = 0;
    /// Nothing may follow. The task finishes with what it has received.
    virtual void endAudio() = 0;
};

/// Sound that is there already.
class SVSpeechSourceRecognitionRequest : public SVSpeechRecognitionRequest {
public:
    /// Called once, on a thread that may wait for files. Null on failure.
    using Opener = std::function<std::unique_ptr<AudioSource>(Error *error)>;

    explicit SVSpeechSourceRecognitionRequest(Opener opener)
        : m_opener(std::move(opener)) {}
    std::unique_ptr<AudioSource> open(Error *error) const { return m_opener(error); }

private:
    const Opener m_opener;
};

struct SVSpeechRecognitionResult {
    /// Its times count from the request's start.
    SVTranscription bestTranscription;
    bool isFinal = false;
    /// How much of the sound it covers, in seconds, where it isn't final.
    double heardUntil = 0;
};

/// Recognition under way.
class SVSpeechRecognitionTask : public Object {
public:
    using Pointer = std::shared_ptr<SVSpeechRecognitionTask>;
    /// The progresses of all tasks have this tag.
    static constexpr quint64 progressTag = 2;

    /// Cancelling it ends the task, with the Cocoa domain's "user cancelled".
    virtual KTNSProgress::Pointer progress() const = 0;
    virtual Date startDate() const = 0;
};

/// Makes the services of one engine, or of several. Main thread.
class SVSpeechRecognizerCatalogue {
public:
    using ServiceHandler = std::function<void(const SVSpeechRecognizerService::Pointer &service)>;
    using ServicesHandler = std::function<void(const QList<SVSpeechRecognizerService::Pointer> &services)>;
    virtual ~SVSpeechRecognizerCatalogue() = default;

    // Both call the handler once, on the main thread.
    virtual void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) = 0;
    /// The same at once, by what was known when somebody last asked.
    virtual SVSpeechRecognizerService::Pointer serviceWithIdentifier(const QString &) { return nullptr; }
    /// The simplest first.
    virtual void fetchServicesForLanguage(const QString &, const ServicesHandler &handler) { handler({}); }
    /// ISO 639 codes, the user's own languages first.
    virtual QStringList languages() const { return {}; }
    /// How many of them are the user's own.
    virtual qsizetype numberOfPreferredLanguages() const { return 0; }
    /// What suits this user, before any choice; null when there is nothing.
    virtual QString defaultServiceIdentifier() const { return {}; }
};

class SVSpeechRecognizer : public Object {
public:
    /// Comes on any thread: with partial results, and last with the final one or an error.
    using ResultHandler = std::function<void(const SVSpeechRecognitionResult &result, const Error &error)>;
    using ServiceHandler = SVSpeechRecognizerCatalogue::ServiceHandler;

    virtual SVSpeechAudioBufferRecognitionRequest::Pointer audioBufferRequest() = 0;
    /// Runs until its result is final. The recogniser may go meanwhile.
    virtual SVSpeechRecognitionTask::Pointer recognitionTaskWithRequest(
        const SVSpeechRecognitionRequest::Pointer &request, const ResultHandler &resultHandler) = 0;

    /// The handler gets null when there is no such service here. Main thread.
    static void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler);
    /// Knows no service until somebody sets one that does. Main thread.
    static SVSpeechRecognizerCatalogue &catalogue();
    static void setCatalogue(const std::shared_ptr<SVSpeechRecognizerCatalogue> &catalogue);
};
