/*
 * Turns a memo's sound into a transcript, from the choice of a service to the stored words.
 * start() asks the user and leads to begin(), which fetches a missing model through prepare() or
 * goes straight to recognize(); follow() maps both steps onto one progress, and finish() ends the
 * task. The list of running tasks keeps a task alive and tells late callbacks whether it has ended
 * already. Notes written along the way let beginUnfinishedTasks() take up the work at the next
 * start. Notes and transcripts are written on one serial queue, which keeps them in order.
 */
#include "Sonvera/Transcription/TranscriptionTaskCoordinator.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/LiveTranscription.h"
#include "Sonvera/Coordinator/MemoSound.h"
#include "Sonvera/Transcription/TranscriptDrafts.h"
#include "Sonvera/Transcription/TranscriptionServiceSelectorCoordinator.h"
#include "SonveraShared/Model/Files/LeftWords.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QScopeGuard>
#include <QUuid>

using Task = TranscriptionTaskCoordinator;

namespace {
/// What the user has chosen for the last memo.
const QString lastServiceKey = u"LastTranscriptionService"_s;

/// Tasks live as long as they work.
QList<Task::Pointer> &runningTasks() {
    // Made with new and not destroyed, so that no task is torn down among the static objects when
    // the program exits.
    static auto &tasks = *new QList<Task::Pointer>;
    return tasks;
}

// Writing and removing a task's note and storing transcripts share this serial queue. On a
// concurrent one, a removal could overtake an earlier write and the note would stay behind.
const std::shared_ptr<DispatchQueue> &notes() {
    static const auto queue = DispatchQueue::serial(u"Notes on transcriptions"_s);
    return queue;
}

/// Transcripts on the way to their memos.
std::atomic<int> storedNow = 0;

void forgetNotesOf(const QString &recordingUid) {
    // Notes on mere parts of the memo are kept, because a transcript of the whole doesn't settle
    // them here.
    for (const MissingWords::Note &note : MissingWords::all())
        if (note.isWholeMemo && note.recordingUid == recordingUid)
            MissingWords::remove(note.identifier);
}
} // namespace

Task::Pointer Task::runningTask(const Recording::Pointer &recording) {
    for (const Pointer &task : std::as_const(runningTasks()))
        if (task->m_recording == recording)
            return task;
    return nullptr;
}

void Task::beginUnfinishedTasks(const RecordingList::Pointer &list) {
    DispatchQueue::global()->async([list] {
        for (const MissingWords::Note &note : MissingWords::all()) {
            if (!note.isWholeMemo)
                continue;
            const auto recording = list->recordingForUid(note.recordingUid);
            // A scan may still find it.
            if (!recording)
                continue;
            TakeNotes::finishEarlier(recording);
            MainLoop::shared().post([recording, note] {
                // A service without its model is accepted only if the note says that the model was
                // being fetched. A memo that already has a transcription progress is left alone.
                SVSpeechRecognizer::fetchServiceWithIdentifier(note.serviceIdentifier,
                    [recording, note](const SVSpeechRecognizerService::Pointer &service) {
                        // A model that has gone may come back.
                        if (!service || !(service->isPrepared() || note.isDownloading) ||
                            recording->transcriptionProgress())
                            return;
                        // There is no presenter, as nothing is asked. The note has to be in place
                        // before begin(), because recognize() goes on from the words it holds and
                        // writeNote() keeps its identifier.
                        const auto task = make<Task>(nullptr, recording);
                        task->m_note = note;
                        task->m_isFromLastRun = true;
                        task->begin(service);
                    });
            });
        }
    });
}

void Task::init(const KTUIControllerCoordinator::Controller &presenter, const Recording::Pointer &recording) {
    m_presenter = presenter;
    m_recording = recording;
}

void Task::start() {
    const std::weak_ptr<Task> weak = sharedFrom(this);
    // Suggests the service chosen for the last memo or, before there was one, that of live
    // transcription.
    const QString last = UserDefaults::standardUserDefaults().string(lastServiceKey);
    m_question = make<TranscriptionServiceSelectorCoordinator>(m_presenter,
        last.isEmpty() ? LiveTranscription::chosenServiceIdentifier() : last,
        [weak](const SVSpeechRecognizerService::Pointer &service) {
            const auto self = weak.lock();
            if (!self)
                return;
            // Closes the question whether or not a service was chosen. `self` keeps the task alive
            // until begin() has put it among the running ones.
            self->stop();
            if (!service)
                return;
            UserDefaults::standardUserDefaults().set(lastServiceKey, service->identifier());
            self->begin(service);
        });
    m_question->startCoordinator();
}

// Ends the question, not the work: a running transcription is cancelled through its progress. The
// exchange empties the member first, so a second call finds nothing to stop.
void Task::stop() {
    if (const auto question = std::exchange(m_question, nullptr))
        question->stopCoordinator();
    m_presenter = nullptr;
}

void Task::begin(const SVSpeechRecognizerService::Pointer &service) {
    const auto self = sharedFrom(this);
    // Has to precede the steps below, since finish() ignores a task that isn't listed, and
    // recognize() can fail at once.
    runningTasks().append(self);
    m_progress = KTNSProgress::progress();
    m_progress->setCancelable(true);
    m_progress->setProgressProcessorBlock(postedWhileAlive(this, &Task::cancel));
    m_recording->setTranscriptionProgress(m_progress);
    if (const auto delegate = m_delegate.lock())
        delegate->transcriptionTaskDidBegin(m_progress);

    // Remembers the transcript as it is at the start, so that store() can tell what was changed
    // during the work. If it can't be read, m_former stays unset and nothing is merged later.
    DispatchQueue::global()->async(
        [recording = m_recording,
            tell = postedWhileAlive(
                this, [](Task &self, const SVTranscription &former) { self.m_former = former; })] {
            Error unreadable;
            if (const SVTranscription former = recording->transcription(&unreadable); !unreadable)
                tell(former);
        });

    if (service->isPrepared())
        return recognize(service);
    prepare(service);
}

void Task::prepare(const SVSpeechRecognizerService::Pointer &service) {
    writeNote(*service, true);
    // Read before prepare(), which may begin a download itself; null here means that this task is
    // the one to begin it.
    const auto running = service->preparation();
    const auto isOwner = [&](const Pointer &task) {
        return task->m_ownsDownload && task->m_download == running;
    };
    // Tasks that join a task's download own it too. If A begins one and B joins, cancelling A
    // leaves it to B, and cancelling B then stops it. A download begun outside the tasks is owned
    // by none of them and outlasts their cancelling.
    m_ownsDownload = !running || std::ranges::any_of(std::as_const(runningTasks()), isOwner);
    m_download = service->prepare();
    // The download takes the first half of the progress; recognize() continues from there to 1.
    follow(m_download, 0, 0.5);
    m_download->addProgressListeningBlock(
        [self = sharedFrom(this), service](const KTNSProgress::Pointer &download) {
            MainLoop::shared().post([self, service, error = download->error()] {
                // It may have been cancelled alone.
                if (!runningTasks().contains(self))
                    return;
                // Cleared before recognition begins. Otherwise cancel() could take the task for
                // one still waiting for a shared download, and end it without stopping the
                // recognizer.
                self->m_download = nullptr;
                error ? self->finish({}, error) : self->recognize(service);
            });
        });
}

void Task::cancel() {
    const bool isWanted = std::ranges::any_of(std::as_const(runningTasks()),
        [this](const Pointer &task) { return task.get() != this && task->m_download == m_download; });
    // If others want the download, or no task began it, this task ends alone. Otherwise the step
    // is cancelled, and its own end leads to finish().
    if (m_download && (isWanted || !m_ownsDownload))
        finish({}, Error::cocoa(CocoaError::UserCancelled));
    else if (m_step)
        m_step->cancel();
}

/// The next start goes on when the program ends before the words have come.
void Task::writeNote(const SVSpeechRecognizerService &service, bool isDownloading) {
    // One identifier serves for the whole task, also across a restart, so that finish() can remove
    // what was written under it.
    if (m_note.identifier.isNull())
        m_note.identifier = QUuid::createUuid().toString(QUuid::WithoutBraces);
    m_note.recordingUid = m_recording->uid();
    m_note.serviceIdentifier = service.identifier();
    m_note.isWholeMemo = true;
    m_note.isDownloading = isDownloading;
    saveNote();
}

void Task::saveNote() {
    // The note is copied, so m_note may change while the write is waiting.
    notes()->async([note = m_note] { MissingWords::write(note); });
}

void Task::recognize(const SVSpeechRecognizerService::Pointer &service) {
    const auto recognizer = service->recognizer();
    if (!recognizer)
        return finish({}, Error::cocoa(CocoaError::FileReadNoSuchFile));
    const double length = m_recording->duration();
    // The length the earlier run noted, or 0 without one. If it differs from the present length by
    // more than the tolerance, the words heard so far no longer fit, and recognition starts over.
    const double former = m_note.stretches.isEmpty() ? 0 : m_note.stretches.last().length;
    // It was cut since.
    if (std::abs(former - length) > MissingWords::Inaccuracy)
        m_note.heard = {};
    // Has to follow the comparison, which reads the old stretch.
    m_note.stretches = {{0, 0, length}};
    writeNote(*service, false);
    // Results are joined to this fixed start and not to m_note.heard, which moves on as words come
    // in; joining to that could repeat words.
    const HeardWords before = m_note.heard;
    // The sound is loaded when the request asks for it: the whole memo if nothing was heard yet,
    // else just the stretches behind the last word heard.
    const auto request = make<SVSpeechSourceRecognitionRequest>(
        [recording = m_recording, rest = stretchesBehind(before.until, m_note.stretches),
            isWhole = before.until == 0](Error *error) {
            return isWhole ? soundOfMemo(recording, error) : soundOfStretches(recording, rest, error);
        });
    const auto self = sharedFrom(this);
    const auto task = recognizer->recognitionTaskWithRequest(
        request, [self, before](const SVSpeechRecognitionResult &result, const Error &error) {
            // An error ends the task just as a final result does.
            MainLoop::shared().post(
                [self, all = before.followedBy(result), isOver = result.isFinal || error, error] {
                    isOver ? self->finish(all.words, error) : self->didRecognize(all);
                });
        });
    // The part heard earlier counts as done. After a download, with 30 of 60 seconds heard, it
    // starts at 0.5 + 0.5 * 0.5 = 0.75; without either, at 0. The lower bound of 1 prevents a
    // division by zero for an empty memo.
    const float done = m_progress->currentProgress();
    follow(task->progress(), done + (1 - done) * float(before.until / std::max(length, 1.0)), 1);
}

void Task::didRecognize(const HeardWords &soFar) {
    // The note is written again only when hear() returns true, not for each result.
    if (m_note.hear(soFar))
        saveNote();
    if (const auto delegate = m_delegate.lock())
        delegate->transcriptionTaskDidRecognize(soFar.words);
}

void Task::follow(const KTNSProgress::Pointer &step, float from, float to) {
    m_step = step;
    // Maps the step's share onto its range: from 0.5 to 1, a step at 0.4 shows 0.5 + 0.5 * 0.4 =
    // 0.7.
    m_observation = step->observe(
        u"currentProgress"_s, whileAlive(step.get(), [=, progress = m_progress](KTNSProgress &running) {
            progress->setCurrentProgress(from + (to - from) * running.currentProgressPercentage());
        }));
    // A cancel may have come between two steps, when the former one had ended and there was
    // nothing left to pass it to.
    if (m_progress->isCanceled())
        step->cancel();
}

void Task::finish(const SVTranscription &transcription, const Error &problem) {
    // Taken before the removal, as the list may hold the last reference. Being listed also makes
    // the end happen once: a download that reports after its task was cancelled finds nothing to
    // finish.
    const auto self = sharedFrom(this);
    if (!runningTasks().removeOne(self))
        return;
    // An empty result must not take the place of a transcript.
    const bool isNothing = !problem && transcription.isEmpty();
    const Error error =
        isNothing ? Error(u"SVTranscriptionErrorDomain"_s, 2, localizedText(u"Error-TranscriptionNothing"_s))
                  : problem;
    m_observation.end();
    m_step = nullptr;
    // Captures the identifier alone, since it may run when the task is gone.
    const auto forgetNote = [note = m_note.identifier] {
        if (!note.isNull())
            notes()->async([note] { MissingWords::remove(note); });
    };
    const bool isEnding = AppLifecycle::shared()->state() >= AppLifecycle::State::Background;
    // The next start tries again where the end has come between, or where sound that the last run had begun
    // with can't be reached.
    const bool comesAgain = error && !error.isCancelled() && !m_recording->isDeleted() &&
                            (isEnding || (m_isFromLastRun && !MissingWords::isLasting(error)));
    // After a success the note stays until the words are kept: as a draft if there is a delegate,
    // else in the memo by store().
    if (m_recording->isDeleted() || (error && !comesAgain))
        forgetNote();
    // With a delegate, the words become a draft and the memo isn't changed here. If keeping the
    // draft fails, the note remains and the next start can try again.
    if (const auto delegate = m_delegate.lock()) {
        if (!error)
            TranscriptDrafts::keep(
                {transcription, m_former}, m_recording->uid(), [forgetNote](const Error &failure) {
                    if (!failure)
                        forgetNote();
                });
        delegate->transcriptionTaskDidFinish(error ? SVTranscription() : transcription);
    } else if (!error && !m_recording->isDeleted()) {
        // Whoever waits for its end wants the words.
        return store(transcription, m_former, m_recording, Recording::AutomaticTranscription,
            [progress = m_progress] { progress->setProgressFinishedWithError(); });
    }
    m_progress->setProgressFinishedWithError(error);
    // Nothing is shown for a cancelled task, a deleted memo, or work that will be tried again.
    if (error && !error.isCancelled() && !m_recording->isDeleted() && !comesAgain)
        UserAlert{localizedText(u"Alert-Title-TranscriptionError"_s),
            UserAlert::reasonOf(error) + u"\n("_s + m_recording->title() + u')', {}}
            .present();
}

void Task::store(const SVTranscription &transcription, const std::optional<SVTranscription> &former,
    const Recording::Pointer &recording, Recording::TranscriptionType origin,
    const std::function<void()> &completion) {
    // finish() has already taken its own task off the list, so true means that another one works
    // on this memo. Its note must then survive.
    const bool isAtWork = bool(runningTask(recording));
    // The transcript has to be the memo's before the program ends, which saves the memo.
    const auto lifecycle = AppLifecycle::shared();
    const qint64 work = lifecycle->beginBackgroundTask(u"Saving a transcript"_s);
    // Raised before queueing and lowered by the guard, so that areAllStored() also counts what
    // still waits. The guard covers the early return for a deleted memo too.
    ++storedNow;
    notes()->async([=] {
        const QScopeGuard end([=] {
            if (completion)
                completion();
            --storedNow;
            lifecycle->endBackgroundTask(work);
        });
        if (recording->isDeleted()) {
            keepWordsOfDeletedMemo(recording->title(), transcription);
            TranscriptDrafts::drop(recording->uid());
            return;
        }
        // Read before the transcript is replaced, because an edited one keeps these flags below.
        const qint64 type = recording->transcriptionType();
        SVTranscription all;
        quint64 changes = 0;
        // The count is read before the transcript. If someone changes the transcript in between,
        // replacing with the stale count fails, and the merge is repeated on the newer text.
        do {
            changes = recording->transcriptionChanges();
            Error unreadable;
            const SVTranscription present = recording->transcription(&unreadable);
            // Without a former transcript, or if the present one can't be read, there is nothing
            // to compare, and the new words replace the old ones whole.
            all = former && !unreadable
                      ? transcription.transcriptionByKeepingChangesOfOthers(present, *former)
                      : transcription;
        } while (!recording->replaceTranscription(all, changes));
        // Holds only if the merge left the recognized words as they were; once changes of others
        // are in it, the transcript counts as edited.
        const bool isRecognized = origin == Recording::AutomaticTranscription && all == transcription;
        recording->setTranscriptionType(all.isEmpty()  ? 0
                                        : isRecognized ? origin
                                                       : type | Recording::EditedTranscription);
        // Nor is it deleted as one that is elsewhere as it is here.
        if (isRecognized && recording->downloaded())
            recording->setSent({});
        // The draft and the notes go once the row is written, so a failed write leaves them for
        // another try. A memo without a database has no row to wait for.
        if (!recording->database() || recording->commitRow()) {
            TranscriptDrafts::drop(recording->uid());
            // A start that takes up what couldn't be done before would replace it.
            if (!isAtWork)
                forgetNotesOf(recording->uid());
        }
        recording->commit();
    });
}

void Task::waitForStored() {
    // The queue is serial, so this empty block runs after what was queued before it. Calling this
    // from the queue itself would wait forever.
    notes()->sync([] {});
}

bool Task::areAllStored() {
    // Answers at once and covers store() alone, not notes that are still to be written.
    return storedNow == 0;
}
