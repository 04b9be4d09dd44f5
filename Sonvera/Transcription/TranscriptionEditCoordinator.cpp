#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIAlertCoordinator.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Navigation/BottomLayoutGuide.h"
#include "Sonvera/Sending/FinishedMemo.h"
#include "Sonvera/Transcription/TranscriptDrafts.h"
#include "Sonvera/Transcription/TranscriptionServiceSelectorViewController.h"
#include "SonveraShared/Model/Files/MemoWork.h"

using Coordinator = TranscriptionEditCoordinator;

void registerTranscriptionScreens() {
    ClassRegistry::shared().add(
        u"TranscriptionServiceSelectorViewController"_s,
        [] { return make<TranscriptionServiceSelectorViewController>(); }, KTUIControllerPurpose);
}

void Coordinator::init(const Controller &presenter, const Recording::Pointer &recording) {
    KTUIControllerCoordinator::init(presenter, u"TranscriptionEditViewController"_s);
    m_recording = recording;
}

std::shared_ptr<TranscriptionEditController> Coordinator::editor() const {
    return std::dynamic_pointer_cast<TranscriptionEditController>(controller());
}

void Coordinator::setupController(const Controller &controller) {
    const auto editor = this->editor();
    if (!editor)
        return;
    // Who writes down what is said pauses and goes back all the time.
    if (const auto *container = presenter() ? BottomBarContainer::around(*presenter()) : nullptr)
        controller->presentation()->setBottomView(container->bottomBar());
    editor->setDelegate(sharedFrom(this));
    showRecording(*editor);
}

void Coordinator::setRecording(const Recording::Pointer &recording, bool isAsked) {
    const auto editor = this->editor();
    // A question above it is about this one, too.
    if (!editor || recording == m_recording || controller()->presentedViewController() ||
        (m_isModified && (!isAsked || m_recording->isDeleted())))
        return;
    if (m_isModified)
        store(editor->transcription());
    storeFormer();
    m_isModified = m_hasDraft = false;
    if (m_task)
        m_task->setDelegate({});
    m_recording = recording;
    m_loaded = {};
    m_former = m_recognized = {};
    m_position = 0;
    editor->setIntialTranscription({});
    showRecording(*editor);
}

void Coordinator::showRecording(TranscriptionEditController &editor) {
    m_unfinished = nameMemo(*m_recording);
    m_task = TranscriptionTaskCoordinator::runningTask(m_recording);
    if (m_task)
        m_task->setDelegate(sharedFrom(this));
    const auto running = m_recording->transcriptionProgress();
    const auto edit = m_recording->isBeingEdited() ? m_recording->convertionProgress() : nullptr;
    m_loading = KTNSProgress::progress();
    if (edit)
        m_loading->setName(localizedText(u"Transcript-Edited"_s));
    editor.setTranscriptionProgress(running ? running : m_loading);
    editor.setBaseFileName(m_recording->fileName().section(u'.', 0, -2));
    // A cut's end moves the words: until then, they can only be read.
    loadTranscription(edit ? nullptr : m_loading);
    if (edit)
        loadAgainAfter(edit);
    // A task tells its end itself.
    if (running && !m_task)
        loadAgainAfter(running);
    // What is recognised while recording comes by way of the memo.
    m_observation = m_recording->observe(Recording::transcriptionTypeKey,
        postedWhileAlive(this, [](Coordinator &self) { self.loadTranscription(nullptr); }));
}

void Coordinator::loadTranscription(const KTNSProgress::Pointer &loading) {
    MemoWork::fileOperationQueue()->async(
        [weak = std::weak_ptr(sharedFrom(this)), recording = m_recording, loading] {
            // Whoever has just left it comes back to what they typed, and not to an earlier draft of it.
            TranscriptionTaskCoordinator::waitForStored();
            Error error;
            const SVTranscription transcription = recording->transcription(&error);
            const auto draft = loading ? TranscriptDrafts::find(recording->uid()) : std::nullopt;
            MainLoop::shared().post([weak, recording, transcription, draft, loading, error] {
                const auto self = weak.lock();
                const auto editor = self && self->m_recording == recording ? self->editor() : nullptr;
                if (editor && !self->m_isModified && !error)
                    self->didLoad(transcription, draft);
                if (!loading)
                    return;
                // What could only be read until a cut's end is loaded again.
                if (editor)
                    self->m_position.reset();
                if (editor && error)
                    self->loadingDidFail(error);
                loading->setProgressFinishedWithError(error);
            });
        });
}

void Coordinator::loadAgainAfter(const KTNSProgress::Pointer &running) {
    running->addProgressListeningBlock(
        postedWhileAlive(this, [recording = m_recording.get()](Coordinator &self, const auto &) {
            const auto editor = self.editor();
            if (!editor || self.m_isModified || self.m_recording.get() != recording)
                return;
            if (self.m_loading->isStopped())
                self.m_loading = KTNSProgress::progress();
            editor->setTranscriptionProgress(self.m_loading);
            self.loadTranscription(self.m_loading);
        }));
}

void Coordinator::didLoad(
    const SVTranscription &transcription, const std::optional<TranscriptDrafts::Draft> &draft) {
    m_former = draft ? draft->words : transcription;
    m_loaded = draft && draft->former ? draft->former : transcription;
    const auto task = TranscriptionTaskCoordinator::runningTask(m_recording);
    // The next ones may take a minute.
    const SVTranscription soFar = task ? task->wordsSoFar() : SVTranscription();
    editor()->setIntialTranscription(soFar.isEmpty() ? transcription : soFar);
    if (draft) {
        m_isModified = m_hasDraft = true;
        editor()->setTranscription(draft->words);
    }
    if (m_position)
        editor()->showWordsAt(*m_position);
}

void Coordinator::loadingDidFail(const Error &error) {
    // What the user would write now would take the place of what is there.
    stopCoordinator();
    UserAlert::ofFailure(localizedText(u"Alert-Title-TranscriptUnreadable"_s), error).present();
}

void Coordinator::finishCoordinator() {
    if (m_draftTimer.isValid())
        keepDraft();
    m_draftTimer = {};
    m_observation.end();
    m_unfinished = nullptr;
    storeFormer();
    KTUIControllerCoordinator::finishCoordinator();
    if (const auto question = std::exchange(m_question, nullptr))
        question->stopCoordinator();
    if (const auto task = std::exchange(m_task, nullptr)) {
        task->setDelegate({});
        task->stop();
    }
}

// The user's wishes

void Coordinator::transcriptionEditControllerDidFinish(
    TranscriptionEditController *, const SVTranscription &transcription) {
    store(transcription);
    stopCoordinator();
}

void Coordinator::store(const SVTranscription &transcription) {
    m_draftTimer = {};
    // A running task brings its own.
    if (!TranscriptionTaskCoordinator::runningTask(m_recording))
        TranscriptionTaskCoordinator::store(transcription.isEmpty() ? SVTranscription() : transcription,
            m_loaded, m_recording,
            transcription == m_recognized ? Recording::AutomaticTranscription
                                          : Recording::EditedTranscription);
}

void Coordinator::storeFormer() {
    const auto task = TranscriptionTaskCoordinator::runningTask(m_recording);
    if (!task || !m_isModified || m_former.isNull())
        return;
    TranscriptionTaskCoordinator::store(m_former, m_loaded, m_recording);
    task->setFormer(m_former);
}

void Coordinator::transcriptionEditControllerDidCancel(TranscriptionEditController *) {
    m_draftTimer = {};
    // One that wasn't found yet is still to be seen.
    if (m_hasDraft)
        TranscriptDrafts::drop(m_recording->uid());
    stopCoordinator();
}

void Coordinator::transcriptionEditControllerDidStartModifyingTranscription(TranscriptionEditController *) {
    m_isModified = true;
}

void Coordinator::transcriptionEditControllerDidModifyTranscription(TranscriptionEditController *) {
    constexpr double secondsUntilKept = 3;
    if (m_draftTimer.isValid())
        return;
    m_draftTimer = MainLoop::shared().after(secondsUntilKept, whileAlive(this, &Coordinator::keepDraft));
}

void Coordinator::keepDraft() {
    const auto editor = this->editor();
    if (!editor)
        return;
    m_hasDraft = true;
    TranscriptDrafts::keep({editor->transcription(), m_loaded}, m_recording->uid(),
        postedWhileAlive(this, &Coordinator::didKeepDraft));
}

void Coordinator::didKeepDraft(const Error &error) {
    m_failedDrafts = error ? m_failedDrafts + 1 : 0;
    if (!error || !isRunning())
        return;
    transcriptionEditControllerDidModifyTranscription(nullptr);
    // What fails only for a moment is nothing to tell of.
    if (m_failedDrafts == 2)
        UserAlert{localizedText(u"SavingFailedTitle"_s),
            format(localizedText(u"SavingFailedMessage"_s), m_recording->title()) + u'\n' +
                UserAlert::reasonOf(error),
            {}}
            .present();
}

void Coordinator::transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) {
    using Action = KTUIAlertCoordinatorAction;
    const auto editor = this->editor();
    if (!editor || TranscriptionTaskCoordinator::runningTask(m_recording))
        return;
    if (editor->transcription().isEmpty())
        return startTask();
    const auto replace =
        Action::actionWithTitle(localizedText(u"Button-Transcribe"_s), AlertAction::Style::Destructive,
            whileAlive(this, [](Coordinator &self, const Action::Pointer &) { self.startTask(); }));
    m_question = make<KTUIAlertCoordinator>(
        controller(), KTUIAlertCoordinator::Contents{localizedText(u"Transcription-ReplaceTitle"_s),
                          localizedText(u"Transcription-ReplaceMessage"_s), AlertController::Style::Alert,
                          {replace, Action::cancelActionWithTitle()}});
    m_question->startCoordinator();
}

void Coordinator::startTask() {
    if (m_task)
        m_task->stop();
    m_task = make<TranscriptionTaskCoordinator>(controller(), m_recording);
    m_task->setDelegate(sharedFrom(this));
    m_task->start();
}

void Coordinator::transcriptionEditControllerDidRequestCancelTranscription(TranscriptionEditController *) {
    using Action = KTUIAlertCoordinatorAction;
    const auto progress = m_recording->transcriptionProgress();
    if (!progress)
        return;
    const auto task = TranscriptionTaskCoordinator::runningTask(m_recording);
    const bool isFetching = task && task->download();
    const auto stop = Action::actionWithTitle(localizedText(u"Transcription-Stop"_s),
        AlertAction::Style::Destructive, [progress](const Action::Pointer &) { progress->cancel(); });
    m_question = make<KTUIAlertCoordinator>(controller(),
        KTUIAlertCoordinator::Contents{localizedText(u"Transcription-StopTitle"_s),
            localizedText(
                isFetching ? u"Transcription-StopFetchingMessage"_s : u"Transcription-StopMessage"_s),
            AlertController::Style::Alert, {stop, Action::cancelActionWithTitle()}});
    m_question->startCoordinator();
}

QString Coordinator::transcriptionEditControllerReasonToWait(TranscriptionEditController *) {
    const auto task = TranscriptionTaskCoordinator::runningTask(m_recording);
    const auto download = task ? task->download() : nullptr;
    const float part = download ? download->currentProgressPercentage() : 1;
    return part < 1 ? format(localizedText(u"Transcription-Fetching"_s), int(100 * part)) : QString();
}

// What the task brings

void Coordinator::transcriptionTaskDidBegin(const KTNSProgress::Pointer &progress) {
    const auto editor = this->editor();
    if (!editor)
        return;
    m_former = editor->transcription();
    editor->setTranscriptionProgress(progress);
}

void Coordinator::transcriptionTaskDidRecognize(const SVTranscription &transcriptionSoFar) {
    if (const auto editor = this->editor())
        editor->setIntialTranscription(transcriptionSoFar);
}

void Coordinator::transcriptionTaskDidFinish(const SVTranscription &transcription) {
    const auto editor = this->editor();
    if (!editor)
        return;
    if (!transcription.isNull()) {
        m_isModified = m_hasDraft = true;
        m_recognized = transcription;
        editor->setTranscription(transcription);
    } else if (!m_loading->isStopped()) {
        editor->setTranscriptionProgress(m_loading);
    } else if (m_isModified) {
        editor->setTranscription(m_former);
    } else {
        editor->setIntialTranscription(m_former);
    }
}
