#include "Sonvera/Coordinator/LiveTranscription.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
/// A stretch of what was heard, and where it is in the memo now.
struct Place {
    double heardFrom = 0, position = 0, length = 0;
    double end() const { return position + length; }
};

/// Words may come a little after the sound they belong to.
constexpr double Delay = 1;

/// What follows the edit moves, what it removed goes, and a stretch around it falls into two.
QList<Place> placesAfter(const RecordingEdit &edit, const QList<Place> &places) {
    QList<Place> kept;
    const double removedEnd = edit.position + edit.removedLength;
    const double shift = edit.insertedLength - edit.removedLength;
    for (const Place &place : places) {
        if (place.position < edit.position)
            kept.append(
                {place.heardFrom, place.position, std::min(place.end(), edit.position) - place.position});
        if (const double from = std::max(place.position, removedEnd); place.end() > from)
            kept.append({place.heardFrom + from - place.position, from + shift, place.end() - from});
    }
    return kept;
}

/// What was said in a stretch, the latest words included where nothing follows.
SVTranscription wordsOf(const SVTranscription &result, const Place &place, bool isLast) {
    QList<SVTranscriptionSegment> words = result.subtranscriptionFromTimestamp(place.heardFrom).segments();
    words.removeIf([&](const SVTranscriptionSegment &word) {
        return word.timestamp >= place.length + (isLast ? Delay : 0);
    });
    for (SVTranscriptionSegment &word : words)
        word.timestamp = std::min(word.timestamp, std::max(place.length - 0.001, 0.0));
    return SVTranscription(words);
}
} // namespace

class LiveTranscription::Listener {
public:
    Recording::Pointer recording;
    SVSpeechRecognitionTask::Pointer task;
    QList<Place> places;
    /// Seconds of the memo that were heard so far.
    double heard = 0;
    /// How often the memo's sound has changed since.
    int edits = 0;

    void take(const AudioBuffer &buffer) {
        const std::lock_guard lock(m_mutex);
        if (m_request)
            m_request->appendAudioPCMBuffer(buffer);
    }
    void setRequest(const SVSpeechAudioBufferRecognitionRequest::Pointer &request) { m_request = request; }
    void endAudio() {
        const std::lock_guard lock(m_mutex);
        if (const auto request = std::exchange(m_request, nullptr))
            request->endAudio();
    }

private:
    std::mutex m_mutex;
    SVSpeechAudioBufferRecognitionRequest::Pointer m_request;
};

LiveTranscription::LiveTranscription(ErrorHandler errorHandler)
    : m_errorHandler(std::move(errorHandler))
    , m_queue(DispatchQueue::serial(u"Live transcripts"_qs)) {}

LiveTranscription::~LiveTranscription() {
    for (const auto &listener : std::as_const(m_listeners))
        listener->endAudio();
}

QString LiveTranscription::chosenServiceIdentifier() {
    const QString chosen = UserDefaults::transcriptionDefaultServiceIdentifier();
    return chosen.isEmpty() ? SVSpeechRecognizer::catalogue().defaultServiceIdentifier() : chosen;
}

void LiveTranscription::updateServiceIfNeeded() {
    const QString identifier =
        UserDefaults::isAutomaticallyTranscribeMemos() ? chosenServiceIdentifier() : QString();
    if (identifier == m_wantedIdentifier)
        return;
    m_wantedIdentifier = identifier;
    m_service = nullptr;
    if (identifier.isEmpty())
        return;
    SVSpeechRecognizer::fetchServiceWithIdentifier(
        identifier, [weak = weak_from_this(), identifier](const SVSpeechRecognizerService::Pointer &service) {
            const auto self = weak.lock();
            if (self && self->m_wantedIdentifier == identifier)
                self->m_service = service;
        });
}

std::shared_ptr<LiveTranscription::Listener> LiveTranscription::listen(const Recording::Pointer &recording) {
    const auto recognizer = m_service ? m_service->recognizer() : nullptr;
    const auto request = recognizer ? recognizer->audioBufferRequest() : nullptr;
    if (!request)
        return nullptr;
    const auto listener = std::make_shared<Listener>();
    listener->recording = recording;
    listener->setRequest(request);
    listener->task = recognizer->recognitionTaskWithRequest(request,
        [weak = weak_from_this(), listener](const SVSpeechRecognitionResult &result, const Error &error) {
            if (!result.isFinal && !error)
                return;
            MainLoop::shared().post([weak, listener, result, error] {
                if (const auto self = weak.lock())
                    self->didRecognize(listener, result, error);
            });
        });
    m_listeners.append(listener);
    if (listener->task)
        recording->setTranscriptionProgress(listener->task->progress());
    return listener;
}

KTAVAudioRecorder::RecordingTapBlock LiveTranscription::tapFor(const std::shared_ptr<Listener> &listener) {
    if (!listener)
        return {};
    return [listener](const AudioBuffer &buffer, const AudioTime &) { listener->take(buffer); };
}

void LiveTranscription::endAudio(const std::shared_ptr<Listener> &listener) {
    if (listener)
        listener->endAudio();
}

bool LiveTranscription::isTranscribing(const Recording &recording) const {
    return std::ranges::any_of(
        m_listeners, [&](const auto &listener) { return listener->recording.get() == &recording; });
}

void LiveTranscription::recordingDidChange(const Recording::Pointer &recording, const RecordingEdit &edit,
    const std::shared_ptr<Listener> &listener) {
    for (const auto &other : std::as_const(m_listeners))
        if (other->recording == recording) {
            other->places = placesAfter(edit, other->places);
            ++other->edits;
        }
    if (listener) {
        listener->places.append({listener->heard, edit.position, edit.insertedLength});
        listener->heard += edit.insertedLength;
    }
}

void LiveTranscription::didRecognize(
    const std::shared_ptr<Listener> &listener, const SVSpeechRecognitionResult &result, const Error &error) {
    listener->endAudio();
    const Recording::Pointer recording = listener->recording;
    const SVTranscription words = result.bestTranscription;
    if (result.isFinal && !words.isEmpty() && !listener->places.isEmpty() && !recording->isDeleted())
        placeWords(listener, words);
    else
        m_listeners.removeAll(listener);
    if (listener->task && recording->transcriptionProgress() == listener->task->progress())
        recording->setTranscriptionProgress(nullptr);
    listener->task = nullptr;
    if (error && !error.is(CocoaErrorDomain, CocoaError::UserCancelled))
        tellError(*recording, error);
}

void LiveTranscription::placeWords(const std::shared_ptr<Listener> &listener, const SVTranscription &words) {
    m_queue->async(
        [weak = weak_from_this(), listener, words, places = listener->places, edits = listener->edits] {
            Error unreadable;
            SVTranscription transcription = listener->recording->transcription(&unreadable);
            for (const Place &place : places)
                transcription =
                    transcriptionByReplacing(transcription, {place.position, place.length, place.length},
                        wordsOf(words, place, &place == &places.last()));
            MainLoop::shared().post([weak, listener, words, edits, unreadable, transcription] {
                const auto self = weak.lock();
                if (!self)
                    return;
                // Its sound is elsewhere by now.
                if (listener->edits != edits)
                    return self->placeWords(listener, words);
                self->m_listeners.removeAll(listener);
                const auto &recording = listener->recording;
                // The new words can be had again from the sound; the old ones may have been edited.
                if (unreadable && recording->transcriptionType() != 0)
                    return self->tellError(*recording, unreadable);
                recording->setTranscription(transcription);
                recording->setTranscriptionType(recording->transcriptionType() <= 1 ? 1 : 3);
                recording->commit();
            });
        });
}

void LiveTranscription::tellError(const Recording &recording, const Error &error) {
    Recording::memosLogger()->errorWithError(error);
    m_errorHandler(error, localizedText(u"Alert-Title-TranscriptionError"_qs),
        error.localizedDescription() + u"\n("_qs + recording.title() + u')');
}
