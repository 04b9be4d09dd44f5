#include "Sonvera/Coordinator/LiveTranscription.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/MemoSound.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QSysInfo>
#include <QUuid>

namespace {
/// Words may come a little after the sound they belong to.
constexpr double Delay = 1;
/// In seconds.
constexpr double ShortestWord = 0.02;

/// What was said in a stretch, the latest words included where nothing follows.
SVTranscription wordsOf(const SVTranscription &result, const HeardStretch &place, bool isLast) {
    const double end = place.heardFrom + place.length;
    SVTranscription heard = result.transcriptionBySplittingAtTimestamp(place.heardFrom);
    if (!isLast)
        heard = heard.transcriptionBySplittingAtTimestamp(end);
    QList<SVTranscriptionSegment> words = heard.segments();
    words.removeIf(
        [&](const SVTranscriptionSegment &word) { return word.timestamp >= end + (isLast ? Delay : 0); });
    words = SVTranscription(words).subtranscriptionFromTimestamp(place.heardFrom).segments();
    for (SVTranscriptionSegment &word : words)
        word.timestamp = std::min(word.timestamp, std::max(place.length - ShortestWord, 0.0));
    return SVTranscription(words);
}

void logFailure(Date begin, const Error &error) {
    KTAKAnalyticsHelper::logEvent(u"Speech/Transcription"_s,
        {.timeSince = begin,
            .parameters = {{u"Type"_s, u"ErrorAutomatic"_s},
                {u"Error"_s, error.domain() + u' ' + QString::number(error.code())},
                {u"OS"_s, QSysInfo::prettyProductName()}},
            .handling = u"Error"_s});
}

bool hasWordsIn(const SVTranscription &transcription, const HeardStretch &stretch) {
    const auto segments = transcription.segments();
    return std::ranges::any_of(segments, [&](const SVTranscriptionSegment &segment) {
        return !segment.substring.isEmpty() && segment.timestamp >= stretch.position &&
               segment.timestamp < stretch.end();
    });
}
} // namespace

class LiveTranscription::Listener {
public:
    Recording::Pointer recording;
    MissingWords::Note note;
    /// What the memo shows until all of its words are there, for all who listen to it.
    KTNSProgress::Pointer progress;
    /// Its part of that: the first to end doesn't free the memo.
    KTNSProgress::Pointer step;
    /// For sound from before the program's start.
    std::shared_ptr<SVSpeechRecognizer> recognizer;
    /// How often the memo's sound has changed since.
    int edits = 0;
    Date begin = Date::now();
    bool hasResult = false, leavesWordsForLater = false;

    /// What was put there is heard next.
    void add(const RecordingEdit &edit) {
        if (edit.insertedLength <= 0)
            return;
        constexpr double Nothing = 1e-6;
        if (!note.stretches.isEmpty() && std::abs(note.stretches.last().end() - edit.position) < Nothing &&
            std::abs(note.stretches.last().heardFrom + note.stretches.last().length - m_heard) < Nothing)
            note.stretches.last().length += edit.insertedLength;
        else
            note.stretches.append({m_heard, edit.position, edit.insertedLength});
        m_heard += edit.insertedLength;
    }

    /// Whether nothing was heard behind the last stretch. Else something else was recorded over it.
    bool endsWithStretches() const {
        constexpr double Inexactness = 0.1;
        const HeardStretch last = note.stretches.isEmpty() ? HeardStretch() : note.stretches.last();
        return std::max(m_heard, note.heard.until) < last.heardFrom + last.length + Inexactness;
    }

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
    double m_heard = 0;
    std::mutex m_mutex;
    SVSpeechAudioBufferRecognitionRequest::Pointer m_request;
};

LiveTranscription::LiveTranscription(ErrorHandler errorHandler)
    : m_errorHandler(std::move(errorHandler))
    , m_queue(DispatchQueue::serial(u"Live transcripts"_s)) {}

LiveTranscription::~LiveTranscription() {
    for (const auto &listener : std::as_const(m_listeners)) {
        listener->endAudio();
        listener->progress->progressFinished();
    }
}

QString LiveTranscription::chosenServiceIdentifier() {
    const QString chosen = UserDefaults::transcriptionDefaultServiceIdentifier();
    return chosen.isEmpty() ? SVSpeechRecognizer::catalogue().defaultServiceIdentifier() : chosen;
}

void LiveTranscription::updateServiceIfNeeded() {
    const QString identifier =
        UserDefaults::isAutomaticallyTranscribeMemos() ? chosenServiceIdentifier() : QString();
    if (identifier == m_wantedIdentifier && m_service)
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
    // The next file may have one that has come meanwhile.
    if (!m_service)
        updateServiceIfNeeded();
    const auto recognizer = m_service ? m_service->recognizer() : nullptr;
    const auto request = recognizer ? recognizer->audioBufferRequest() : nullptr;
    if (!request)
        return nullptr;
    const auto listener = std::make_shared<Listener>();
    listener->recording = recording;
    listener->note = {QUuid::createUuid().toString(QUuid::WithoutBraces), recording->uid(),
        m_service->identifier(), false, {}};
    listener->setRequest(request);
    add(listener);
    saveNote(*listener);
    if (const auto task = recognizer->recognitionTaskWithRequest(request, handlerFor(listener)))
        listener->progress->addSubprogress(task->progress());
    return listener;
}

void LiveTranscription::add(const std::shared_ptr<Listener> &listener) {
    const auto other = std::ranges::find_if(m_listeners, [&](const auto &each) {
        return each->recording == listener->recording && !each->progress->isCanceled();
    });
    if (other != m_listeners.end()) {
        listener->progress = (*other)->progress;
    } else {
        listener->progress = KTNSProgress::progress();
        listener->progress->setCancelable(true);
    }
    listener->step = listener->progress->addSyncSubprogress();
    // It may still wait for its turn.
    listener->step->setProgressProcessorBlock(
        [weak = weak_from_this(), weakListener = std::weak_ptr(listener)](const auto &) {
            MainLoop::shared().post([weak, weakListener] {
                const auto self = weak.lock();
                const auto listener = weakListener.lock();
                if (self && listener)
                    self->didRecognize(listener, {}, Error::cocoa(CocoaError::UserCancelled));
            });
        });
    m_listeners.append(listener);
    listener->recording->setTranscriptionProgress(listener->progress);
}

SVSpeechRecognizer::ResultHandler LiveTranscription::handlerFor(const std::shared_ptr<Listener> &listener) {
    return [weak = weak_from_this(), listener, before = listener->note.heard](
               const SVSpeechRecognitionResult &result, const Error &error) {
        MainLoop::shared().post(
            [weak, listener, all = before.followedBy(result), isOver = result.isFinal || error, error] {
                const auto self = weak.lock();
                if (!self)
                    return;
                if (isOver)
                    self->didRecognize(listener, all.words, error);
                else if (!listener->hasResult && listener->note.hear(all))
                    self->saveNote(*listener);
            });
    };
}

void LiveTranscription::saveNote(const Listener &listener) {
    WorkNotes::queue()->async([note = listener.note] { MissingWords::write(note); });
}

QString LiveTranscription::noteOf(const std::shared_ptr<Listener> &listener) {
    return listener ? listener->note.identifier : QString();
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

void LiveTranscription::leaveWordsForLater(const Recording &recording) {
    for (const auto &listener : std::as_const(m_listeners))
        if (listener->recording.get() == &recording)
            listener->leavesWordsForLater = true;
}

bool LiveTranscription::isTranscribing(const Recording &recording) const {
    return std::ranges::any_of(
        m_listeners, [&](const auto &listener) { return listener->recording.get() == &recording; });
}

void LiveTranscription::recordingDidChange(const Recording::Pointer &recording, const RecordingEdit &edit,
    const std::shared_ptr<Listener> &listener) {
    if (edit.insertedLength <= 0 && edit.removedLength <= 0)
        return;
    QSet<QString> notes;
    for (const auto &each : std::as_const(m_listeners))
        if (each->recording == recording && !each->leavesWordsForLater) {
            each->note.stretches = stretchesAfter(edit, each->note.stretches);
            if (each == listener)
                each->add(edit);
            ++each->edits;
            saveNote(*each);
            notes.insert(each->note.identifier);
        }
    WorkNotes::queue()->async(
        [uid = recording->uid(), edit, notes] { MissingWords::soundDidChange(uid, edit, notes); });
}

void LiveTranscription::finishNotes() {
    WorkNotes::queue()->drain();
}

void LiveTranscription::didRecognize(
    const std::shared_ptr<Listener> &listener, const SVTranscription &words, const Error &error) {
    if (std::exchange(listener->hasResult, true))
        return;
    listener->endAudio();
    const Recording::Pointer recording = listener->recording;
    const bool isLasting = MissingWords::isLasting(error);
    if (!error && !listener->leavesWordsForLater && !words.isEmpty() && !listener->note.stretches.isEmpty() &&
        !recording->isDeleted())
        placeWords(listener, words);
    else
        // What failed while recording gets another chance at the next start.
        leave(listener, listener->leavesWordsForLater ||
                            (error && !error.isCancelled() && !(isLasting && listener->recognizer)));
    if (error && !error.isCancelled()) {
        logFailure(listener->begin, error);
        if (isLasting || !listener->recognizer)
            tellError(*recording, error);
    }
    if (m_missing == listener)
        m_missing = nullptr;
    recognizeNextMissing();
}

// What the last run has left

void LiveTranscription::findMissingWords(const RecordingList::Pointer &list) {
    m_queue->async([weak = weak_from_this(), list] {
        const QSet<QString> expected = TakeNotes::wordsOfLeftTakes();
        for (const MissingWords::Note &note : MissingWords::all()) {
            // Where the words of a take belong is known once it could be repaired.
            if (note.isWholeMemo || expected.contains(note.identifier))
                continue;
            const auto recording = list->recordingForUid(note.recordingUid);
            // A scan may still find it.
            if (!recording)
                continue;
            if (note.stretches.isEmpty()) {
                MainLoop::shared().post([weak, identifier = note.identifier] {
                    if (const auto self = weak.lock(); self && !self->isListening(identifier))
                        WorkNotes::queue()->async([identifier] { MissingWords::remove(identifier); });
                });
                continue;
            }
            MainLoop::shared().post([weak, recording, note] {
                SVSpeechRecognizer::fetchServiceWithIdentifier(note.serviceIdentifier,
                    [weak, recording, note](const SVSpeechRecognizerService::Pointer &service) {
                        // Its model may come back.
                        const auto recognizer = service ? service->recognizer() : nullptr;
                        const auto self = weak.lock();
                        if (self && recognizer && !self->isListening(note.identifier))
                            self->addMissing(recording, note, recognizer);
                    });
            });
        }
    });
}

bool LiveTranscription::isListening(const QString &noteIdentifier) const {
    return std::ranges::any_of(
        m_listeners, [&](const auto &listener) { return listener->note.identifier == noteIdentifier; });
}

void LiveTranscription::addMissing(const Recording::Pointer &recording, const MissingWords::Note &note,
    const std::shared_ptr<SVSpeechRecognizer> &recognizer) {
    const auto listener = std::make_shared<Listener>();
    listener->recording = recording;
    listener->note = note;
    // It was cut since.
    if (note.stretches.last().end() > recording->duration() + MissingWords::Inaccuracy)
        listener->note.heard = {};
    listener->recognizer = recognizer;
    add(listener);
    recognizeNextMissing();
}

void LiveTranscription::recognizeNextMissing() {
    if (m_missing)
        return;
    const auto next = std::ranges::find_if(
        m_listeners, [](const auto &listener) { return listener->recognizer && !listener->hasResult; });
    if (next == m_listeners.end())
        return;
    m_missing = *next;
    recognizeMissing();
}

void LiveTranscription::recognizeMissing() {
    if (!isWithoutGaps(m_missing->note.stretches))
        m_missing->note.heard = {};
    DispatchQueue::global()->async(
        [weak = weak_from_this(), listener = m_missing, stretches = m_missing->note.stretches,
            heardUntil = m_missing->note.heard.until] {
            Error error;
            const auto sound = std::make_shared<std::unique_ptr<AudioSource>>(
                soundOfStretches(listener->recording, stretchesBehind(heardUntil, stretches), &error));
            MainLoop::shared().post([weak, listener, stretches, sound, error] {
                const auto self = weak.lock();
                if (!self || self->m_missing != listener)
                    return;
                if (listener->note.stretches != stretches)
                    return self->recognizeMissing();
                if (!*sound)
                    return self->didRecognize(listener, {}, error);
                double heard = 0;
                for (HeardStretch &stretch : listener->note.stretches)
                    stretch.heardFrom = std::exchange(heard, heard + stretch.length);
                const auto request =
                    make<SVSpeechSourceRecognitionRequest>([sound](Error *) { return std::move(*sound); });
                const auto task =
                    listener->recognizer->recognitionTaskWithRequest(request, self->handlerFor(listener));
                listener->progress->addSubprogress(task->progress());
            });
        });
}

void LiveTranscription::placeWords(const std::shared_ptr<Listener> &listener, const SVTranscription &words) {
    m_queue->async([weak = weak_from_this(), listener, words, stretches = listener->note.stretches,
                       edits = listener->edits, isWhole = listener->endsWithStretches()] {
        Error unreadable;
        const quint64 changes = listener->recording->transcriptionChanges();
        SVTranscription transcription = listener->recording->transcription(&unreadable);
        // Words from before the program's start leave what was written meanwhile.
        for (const HeardStretch &stretch : stretches)
            if (!listener->recognizer || !hasWordsIn(transcription, stretch))
                transcription = transcriptionByReplacing(transcription,
                    {stretch.position, stretch.length, stretch.length},
                    wordsOf(words, stretch, isWhole && &stretch == &stretches.last()));
        MainLoop::shared().post([weak, listener, words, edits, unreadable, transcription, changes] {
            const auto self = weak.lock();
            if (!self)
                return;
            if (listener->leavesWordsForLater)
                return self->leave(listener, true);
            // Its sound is elsewhere by now.
            if (listener->edits != edits)
                return self->placeWords(listener, words);
            const auto &recording = listener->recording;
            // The new words can be had again from the sound; the old ones may have been edited.
            if (unreadable && recording->transcriptionType() != 0) {
                self->leave(listener, true);
                return self->tellError(*recording, unreadable);
            }
            // Somebody has written something meanwhile.
            if (!recording->replaceTranscription(transcription, changes))
                return self->placeWords(listener, words);
            recording->setTranscriptionType(
                recording->transcriptionType() | Recording::AutomaticTranscription);
            recording->commit();
            KTAKAnalyticsHelper::logEvent(u"Speech/Transcription"_s,
                {.counterName = u"TranscriptionTaskCount"_s,
                    .timeSince = Date::now().addingSeconds(-recording->duration()),
                    .parameters = {{u"Type"_s, u"Automatic"_s}, {u"Id"_s, listener->note.serviceIdentifier}},
                    .handling = u"Id"_s});
            self->leave(listener);
        });
    });
}

void LiveTranscription::leave(const std::shared_ptr<Listener> &listener, bool keepsNote) {
    m_listeners.removeAll(listener);
    listener->step->setProgressFinishedWithError();
    // A cancelled recogniser may take a while to end.
    if (std::ranges::none_of(
            m_listeners, [&](const auto &other) { return other->progress == listener->progress; }))
        listener->progress->progressFinished();
    if (keepsNote)
        return;
    WorkNotes::queue()->async([recording = listener->recording, identifier = listener->note.identifier] {
        if (recording->isDeleted() || !recording->database() || recording->commitRow())
            MissingWords::remove(identifier);
    });
}

void LiveTranscription::tellError(const Recording &recording, const Error &error) {
    MemoWork::memosLogger()->errorWithError(error);
    // Another memo may be loaded by now.
    const QString description = UserAlert::reasonOf(error) + u"\n("_s + recording.title() + u')';
    m_errorHandler(
        Error(error.domain(), error.code(), description), localizedText(u"Alert-Title-TranscriptionError"_s));
}
