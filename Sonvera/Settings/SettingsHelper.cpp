#include "Sonvera/Settings/SettingsHelper.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Settings/KTUILogsViewController.h"
#include "InHouseLibrary/Services/KTUILockSettingsViewController.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Sonvera/Coordinator/LiveTranscription.h"
#include "Sonvera/Serving/MemoSharing.h"
#include "Sonvera/Settings/AudioSourceSelector.h"
#include "Sonvera/Settings/CloudSetting.h"
#include "Sonvera/Settings/LostPicturesViewController.h"
#include "Sonvera/Settings/MemoCleanUp.h"
#include "Sonvera/Settings/SoundLevelSlider.h"
#include "Sonvera/Settings/TrashViewController.h"
#include "Sonvera/Transcription/ServiceDownload.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {

using Call = KTUISettingsHelper::Call;
using Cell = KTUIDetailTableViewCell;

constexpr qint64 lowestPort = 1024, highestPort = 65535;

void reloadTableOf(const Call &call) {
    if (auto *table = call.cell ? call.cell->tableView() : nullptr)
        table->reloadData();
}

/// The row shows that it's at work until the progress ends; then the user hears what became of it.
void follow(const KTNSProgress::Pointer &progress, const Call &call, const QString &failureTitle,
    const std::function<QString()> &result) {
    const QPointer cell(call.cell);
    if (cell)
        cell->setType(Cell::Type::Activity);
    progress->addProgressListeningBlock([cell, failureTitle, result](const KTNSProgress::Pointer &ended) {
        MainLoop::shared().post([cell, failureTitle, result, ended] {
            if (cell && cell->type() == Cell::Type::Activity)
                cell->setType(Cell::Type::Plain);
            if (ended->error() && !ended->error().isCancelled())
                UserAlert::ofFailure(failureTitle, ended->error()).present();
            else if (!ended->isCanceled())
                UserAlert{result(), {}, {}}.present();
        });
    });
}

/// One text for one thing, another for several.
QString countedText(qsizetype count, const QString &none, const QString &one, const QString &several) {
    return count == 0 ? none : count == 1 ? one : format(several, count);
}

void findMemos(const Call &call, bool inCloud) {
    const auto list = RecordingList::sharedRecordingList();
    const auto before = list->arrayCopy();
    const auto progress = inCloud ? list->updateAndAddUbiquitousRecordings()
                                  : list->updateAndAddRecordingsForReferenceLocations();
    follow(progress, call, localizedText("Settings-FindFailed"),
        [list, known = QSet(before.begin(), before.end())] {
            const auto found = list->arrayCopy();
            return countedText(std::count_if(found.begin(), found.end(),
                                   [&](const auto &recording) { return !known.contains(recording); }),
                localizedText("Settings-FoundNone"), localizedText("Settings-FoundOne"),
                localizedText("Settings-FoundSeveral"));
        });
}

void cleanUpMemos(const Call &call) {
    const auto cleanUp = make<MemoCleanUp>(RecordingList::sharedRecordingList());
    follow(cleanUp->start(), call, localizedText("Settings-CleanUpFailed"), [cleanUp] {
        return countedText(cleanUp->removedCount(), localizedText("Settings-CleanedUpNone"),
            localizedText("Settings-CleanedUpOne"), localizedText("Settings-CleanedUpSeveral"));
    });
}

void emptyTrash(const Call &call) {
    TrashViewController::emptyTrash([cell = QPointer(call.cell)] { reloadTableOf({cell}); });
}

void resetSettings(const Call &call) {
    // Where the memos are is no matter of taste.
    QStringList changedKeys = KTUISettingsViewController::setSettingsUsingFileName(
        KTUISettingsViewController::defaultSettingsFileName(), true, {UserDefaults::isUseiCloud.key()});
    // What one chooses among what there is has no default.
    Defaults &store = UserDefaults::standardUserDefaults();
    for (const QString &key : {UserDefaults::defaultInputAudioSource.key(),
             UserDefaults::transcriptionDefaultServiceIdentifier.key(),
             UserDefaults::defaultSendServerDescription.key()}) {
        const QVariant before = store.value(key);
        store.remove(key);
        if (store.value(key) != before)
            changedKeys << key;
    }
    // What was changed before goes with the rest, but for the lock and the password.
    if (call.values)
        call.values->removeIf([](const auto &value) {
            return !value.key().startsWith(KTUILockViewControllerCodeKey) &&
                   !value.key().startsWith(KTNSLockCodesManagerCodeValidity) &&
                   value.key() != UserDefaults::webDAVPassword.key();
        });
    reloadTableOf(call);
    NotificationCenter::defaultCenter().post(
        kKTSettingsChangedNotification, nullptr, {{KTSettingsChangedNotificationKeyKeySet, changedKeys}});
    if (const auto list =
            std::dynamic_pointer_cast<RecordingListWithDBStorage>(RecordingList::sharedRecordingList()))
        list->optimizeWithCompletion();
}

void correctPort(const Call &call) {
    QVariant &port = (*call.values)[UserDefaults::webDAVServerPreferedHTTPPort.key()];
    port = std::clamp(port.toLongLong(), lowestPort, highestPort);
}

// At once, so that the address appears. What protects the memos comes first.
void shareMemos(const Call &call) {
    for (const SettingKey &setting : {SettingKey(UserDefaults::isWebDAVServerRequiresAuthentication),
             SettingKey(UserDefaults::webDAVUserName), SettingKey(UserDefaults::webDAVPassword),
             SettingKey(UserDefaults::isWebDAVServerEnabled)}) {
        const auto changed = call.values->constFind(setting.key());
        if (changed != call.values->constEnd())
            UserDefaults::standardUserDefaults().set(
                setting.key(), isNullValue(*changed) ? QVariant() : *changed);
    }
}

/// Without its model, nothing would be transcribed.
void offerTranscriptionModel(const Call &call) {
    if (!call.values->value(UserDefaults::isAutomaticallyTranscribeMemos.key()).toBool())
        return;
    const QString chosen =
        call.values->value(UserDefaults::transcriptionDefaultServiceIdentifier.key()).toString();
    SVSpeechRecognizer::fetchServiceWithIdentifier(
        chosen.isEmpty() ? LiveTranscription::chosenServiceIdentifier() : chosen,
        [cell = QPointer(call.cell)](const SVSpeechRecognizerService::Pointer &service) {
            if (cell && service && !service->isPrepared() && !service->preparation())
                ServiceDownload::offer(service, nullptr, [cell] { reloadTableOf({cell}); });
        });
}

void showMemoAddress(const Call &call) {
    showMemoAddressIn(call.cell);
    call.cell->setValueReadOnly(true);
}

bool hasScreen(const char *className) {
    return ClassRegistry::shared().contains(QString::fromLatin1(className), KTUIControllerPurpose);
}

} // namespace

void SettingsHelper::init() {
    const auto condition = [this](const char *name, const std::function<bool()> &isMet) {
        addMethod(QString::fromLatin1(name), [isMet](const Call &) { return isMet(); });
    };
    condition("hasCloudFolder", [] { return CloudContainer::shared() != nullptr; });
    condition("isAACEncoderAvailable", AudioFileConverter::AACEncoderAvailable);
    condition("canImproveSound", [] { return AudioSession::shared()->canImproveInputs(); });
    condition("hasTrash", TrashViewController::hasTrash);
    condition("isUseiCloud", UserDefaults::isUseiCloud);
    condition("canReportUsage", KTAKAnalyticsHelper::canReport);
    condition("isShowLogSettings", UserDefaults::isShowLogSettings);
    condition("canSend", [] { return hasScreen("KTUISendSelectorViewController"); });
    condition("hasMemoServer", [] { return ClassRegistry::shared().contains(u"SVWebDAVRecordingServer"_s); });

    addMethod(u"exampleTitle"_s, [](const Call &call) {
        const QVariant changed = call.values->value(UserDefaults::defaultRecordingTitle.key());
        return changed.isValid() ? titleFromFormat(changed.toString()) : defaultTitle();
    });
    addMethod(u"usedPort"_s, [](const Call &call) {
        const QVariant changed = call.values->value(UserDefaults::webDAVServerPreferedHTTPPort.key());
        const quint16 used = MemoSharing::shared()->port();
        return changed.isValid() ? changed
               : used > 0        ? QVariant(int(used))
                                 : QVariant(UserDefaults::webDAVServerPreferedHTTPPort());
    });
    addAction(u"correctPort"_s, correctPort);
    addAction(u"shareMemos"_s, shareMemos);
    addAction(u"offerTranscriptionModel"_s, offerTranscriptionModel);
    addAction(u"showMemoAddress"_s, showMemoAddress);
    addAction(u"emptyTrash"_s, emptyTrash);
    addAction(u"findLostMemos"_s, [](const Call &call) { findMemos(call, false); });
    addAction(u"synchronizeCloudMemos"_s, [](const Call &call) { findMemos(call, true); });
    addAction(u"cleanUpMemos"_s, cleanUpMemos);
    addAction(u"resetSettings"_s, resetSettings);
    TrashViewController::updateTrashSize();
}

void registerSettingsScreens() {
    auto &registry = ClassRegistry::shared();
    registry.add(u"SettingsHelper"_s, [] { return make<SettingsHelper>(); });
    registry.add(
        u"SoundLevelSlider"_s, [] { return make<KTUISliderClass>([] { return new SoundLevelSlider; }); });
    registry.add(
        u"AudioSourceSelector"_s, [] { return make<AudioSourceSelector>(); }, KTUIControllerPurpose);
    registry.add(
        u"TrashViewController"_s, [] { return make<TrashViewController>(); }, KTUIControllerPurpose);
    registry.add(
        u"LostPicturesViewController"_s, [] { return make<LostPicturesViewController>(); },
        KTUIControllerPurpose);
    registerLogScreens();
    registerLockSettings();
    CloudSetting::shared();
}
