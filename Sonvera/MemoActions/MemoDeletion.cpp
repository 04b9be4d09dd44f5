#include "Sonvera/MemoActions/MemoDeletion.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/SecondPress.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Coordinator/NewMemos.h"
#include "Sonvera/Coordinator/SafetyCopies.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Sending/FinishedMemo.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

void tellFailure(const RecordingList::Remaining &remaining) {
    QList<NamedFailure> failures;
    for (const auto &memo : remaining.recordings)
        failures << NamedFailure{memo->title(), UserAlert::reasonOf(remaining.error)};
    alertOfFailures(localizedText(u"DeletingFailedTitle"_s), failures).present();
}

/// Its server may be switched off until tomorrow.
bool isAnyToBeSent(const QList<Recording::Pointer> &recordings) {
    return std::ranges::any_of(recordings, [awaited = PendingSends::awaitedMemos()](const auto &memo) {
        return memo->uploadProgress() || awaited.contains(memo->uid());
    });
}

void erase(QList<Recording::Pointer> recordings, const RecordingAudioManager::Pointer &coordinator,
    const std::function<void()> &changed) {
    // While the question stood, a recording may have begun.
    recordings.removeIf([&](const auto &recording) {
        return recording->isDeleted() || !MemoDeletion::isPossible(*recording, *coordinator);
    });
    if (recordings.isEmpty())
        return;
    // The next memo takes its place beneath the pointer.
    SecondPress::ignore();
    if (recordings.contains(coordinator->recording())) {
        coordinator->willDiscardRecording();
        if (auto *screens = RootScreens::shared())
            screens->dismissPresentedRecording();
        if (recordings.contains(coordinator->recording()))
            coordinator->setRecording(nullptr);
    }
    const auto completion = [changed](const RecordingList::Remaining &remaining) {
        if (remaining.recordings.isEmpty())
            return;
        if (changed)
            changed();
        tellFailure(remaining);
    };
    const auto list = coordinator->recordingList();
    if (recordings.size() == 1)
        list->eraseAndRemoveRecording(recordings.first(), completion);
    else
        list->eraseAndRemoveRecordings(recordings, completion);
    if (changed)
        changed();
}

} // namespace

bool MemoDeletion::isPossible(const Recording &recording, const RecordingAudioManager &coordinator) {
    if (!coordinator.isOpenForRecording(recording))
        return true;
    const auto *screens = RootScreens::shared();
    const bool isRecording =
        coordinator.isRunningOrStarting() || (screens && screens->isRecordingOrWaitingForActivation());
    return !isRecording && NewMemos::isNew(recording);
}

QString MemoDeletion::unseenText(qsizetype unseen) {
    return unseen == 1 ? localizedText(u"DeleteUnseenMemo"_s)
                       : format(localizedText(u"DeleteUnseenMemos"_s), unseen);
}

void MemoDeletion::deleteRecordings(const QList<Recording::Pointer> &all,
    const RecordingAudioManager::Pointer &coordinator, const std::shared_ptr<ViewController> &controller,
    const std::function<void()> &changed, qsizetype unseen) {
    QList<Recording::Pointer> recordings = all;
    recordings.removeIf([&](const auto &recording) { return !isPossible(*recording, *coordinator); });
    if (recordings.isEmpty())
        return;
    const auto run = [=] { erase(recordings, coordinator, changed); };
    const bool areUnsent = isAnyToBeSent(recordings);
    // Whoever presses Delete then may mean the one that has just ended.
    const bool isUnheard = coordinator->hasJustMovedOn() && recordings.contains(coordinator->recording());
    const bool isOne = recordings.size() == 1, hasTrash = UserDefaults::isTrashcanEnabled();
    // Whoever presses Ctrl+A and Delete after a search may mean its text.
    if (UserDefaults::isAlwaysDeleteMemo() && isOne && unseen == 0 && !areUnsent && !isUnheard) {
        run();
        return;
    }
    QString title, message;
    if (isOne) {
        title = localizedText(u"DeleteMemoTitle"_s);
        message = format(localizedText(hasTrash ? u"DeleteMemoMessage"_s : u"DeleteMemoForGoodMessage"_s),
            recordings.first()->title());
    } else {
        title = format(localizedText(u"DeleteMemosTitle"_s), recordings.size());
        message = localizedText(hasTrash ? u"DeleteMemosMessage"_s : u"DeleteMemosForGoodMessage"_s);
    }
    if (!hasTrash && SafetyCopies::mayBeLeft())
        message += u' ' + localizedText(u"Trash-MayHaveCopies"_s);
    // Nor will it be, though its upload may be running.
    if (areUnsent)
        message += u' ' + localizedText(isOne ? u"DeleteUnsentMemo"_s : u"DeleteUnsentMemos"_s);
    if (unseen > 0)
        message = unseenText(unseen) + u' ' + message;
    // What is about to be thrown away isn't sent while its user reads the question.
    QList<std::shared_ptr<const void>> unfinished;
    for (const auto &recording : std::as_const(recordings))
        unfinished << nameMemo(*recording);
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        title, message, KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle();
    alert->addActionWithTitle(localizedText(u"DeleteButtonTitle"_s), AlertAction::Style::Destructive,
        [run, unfinished](const auto &) { run(); });
    alert->presentFromViewController(controller);
}
