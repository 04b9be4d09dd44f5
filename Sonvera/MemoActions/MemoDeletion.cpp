#include "Sonvera/MemoActions/MemoDeletion.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

void tellFailure(const QList<Recording::Pointer> &remaining) {
    const QString message =
        remaining.size() == 1
            ? format(localizedText(QStringLiteral("DeletingFailedMessage")), remaining.first()->title())
            : format(localizedText(QStringLiteral("DeletingSeveralFailedMessage")), remaining.size());
    KTUIAlertControllerManager::infoAlertControllerWithTitle(
        localizedText(QStringLiteral("DeletingFailedTitle")), message)
        ->tryPresentInKeyWindow();
}

void erase(QList<Recording::Pointer> recordings, const RecordingAudioManager::Pointer &coordinator,
    const std::function<void()> &changed) {
    // While the question stood, a recording may have begun.
    recordings.removeIf([&](const auto &recording) {
        return recording->isDeleted() || coordinator->isOpenForRecording(*recording);
    });
    if (recordings.isEmpty())
        return;
    if (recordings.contains(coordinator->recording())) {
        if (auto *screens = RootScreens::shared())
            screens->dismissPresentedRecording();
        if (recordings.contains(coordinator->recording()))
            coordinator->setRecording(nullptr);
    }
    const auto completion = [changed](const QList<Recording::Pointer> &remaining) {
        if (remaining.isEmpty())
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

void MemoDeletion::deleteRecordings(const QList<Recording::Pointer> &all,
    const RecordingAudioManager::Pointer &coordinator, const std::shared_ptr<ViewController> &controller,
    const std::function<void()> &changed) {
    QList<Recording::Pointer> recordings = all;
    recordings.removeIf([&](const auto &recording) { return coordinator->isOpenForRecording(*recording); });
    if (recordings.isEmpty())
        return;
    const auto run = [=] { erase(recordings, coordinator, changed); };
    if (UserDefaults::isAlwaysDeleteMemo()) {
        run();
        return;
    }
    const bool isOne = recordings.size() == 1, hasTrash = UserDefaults::isTrashcanEnabled();
    QString title, message;
    if (isOne) {
        title = localizedText(QStringLiteral("DeleteMemoTitle"));
        message = format(localizedText(hasTrash ? QStringLiteral("DeleteMemoMessage")
                                                : QStringLiteral("DeleteMemoForGoodMessage")),
            recordings.first()->title());
    } else {
        title = format(localizedText(QStringLiteral("DeleteMemosTitle")), recordings.size());
        message = localizedText(
            hasTrash ? QStringLiteral("DeleteMemosMessage") : QStringLiteral("DeleteMemosForGoodMessage"));
    }
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        title, message, KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle();
    alert->addActionWithTitle(localizedText(QStringLiteral("DeleteButtonTitle")),
        AlertAction::Style::Destructive, [run](const auto &) { run(); });
    alert->presentFromViewController(controller);
}
