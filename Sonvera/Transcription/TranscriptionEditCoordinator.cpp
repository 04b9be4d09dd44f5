#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIAlertCoordinator.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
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

void Coordinator::setupController(const Controller &) {
    const auto editor = this->editor();
    if (!editor)
        return;
    editor->setDelegate(sharedFrom(this));
    m_task = TranscriptionTaskCoordinator::runningTask(m_recording);
    if (m_task)
        m_task->setDelegate(sharedFrom(this));
    const auto running = m_recording->transcriptionProgress();
    const auto loading = KTNSProgress::progress();
    editor->setTranscriptionProgress(running ? running : loading);
    editor->setBaseFileName(m_recording->fileName().section(u'.', 0, -2));
    loadTranscription(loading);
    // What is recognised while recording comes by way of the memo.
    m_observation = m_recording->observe(Recording::transcriptionTypeKey,
        postedWhileAlive(this, [](Coordinator &self) { self.loadTranscription(nullptr); }));
}

void Coordinator::loadTranscription(const KTNSProgress::Pointer &loading) {
    MemoWork::fileOperationQueue()->async(
        [weak = std::weak_ptr(sharedFrom(this)), recording = m_recording, loading] {
            Error error;
            const SVTranscription transcription = recording->transcription(&error);
            const auto draft = loading ? TranscriptDrafts::find(recording->uid()) : std::nullopt;
            MainLoop::shared().post([weak, transcription, draft, loading, error] {
                const auto self = weak.lock();
                const auto editor = self ? self->editor() : nullptr;
                if (editor && !self->m_isModified && !error) {
                    editor->setIntialTranscription(transcription);
                    if (draft) {
                        self->m_isModified = true;
                        editor->setTranscription(*draft);
                    }
                }
                if (!loading)
                    return;
                if (editor && error)
                    self->loadingDidFail(error);
                loading->setProgressFinishedWithError(error);
            });
        });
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
    // The running task may end without words.
    if (m_isModified && !m_former.isNull() && TranscriptionTaskCoordinator::runningTask(m_recording))
        TranscriptionTaskCoordinator::store(m_former, m_recording);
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
    m_draftTimer = {};
    // A running task brings its own.
    if (!TranscriptionTaskCoordinator::runningTask(m_recording))
        TranscriptionTaskCoordinator::store(transcription, m_recording);
    stopCoordinator();
}

void Coordinator::transcriptionEditControllerDidCancel(TranscriptionEditController *) {
    m_draftTimer = {};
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

void Coordinator::keepDraft() const {
    if (const auto editor = this->editor())
        TranscriptDrafts::keep(editor->transcription(), m_recording->uid());
}

void Coordinator::transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) {
    if (TranscriptionTaskCoordinator::runningTask(m_recording))
        return;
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
    const auto stop = Action::actionWithTitle(localizedText(u"Transcription-Stop"_s),
        AlertAction::Style::Destructive, [progress](const Action::Pointer &) { progress->cancel(); });
    m_question = make<KTUIAlertCoordinator>(
        controller(), KTUIAlertCoordinator::Contents{localizedText(u"Transcription-StopTitle"_s),
                          localizedText(u"Transcription-StopMessage"_s), AlertController::Style::Alert,
                          {stop, Action::cancelActionWithTitle()}});
    m_question->startCoordinator();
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
        m_isModified = true;
        editor->setTranscription(transcription);
        transcriptionEditControllerDidModifyTranscription(editor.get());
    } else if (m_isModified) {
        editor->setTranscription(m_former);
    } else {
        editor->setIntialTranscription(m_former);
    }
}
