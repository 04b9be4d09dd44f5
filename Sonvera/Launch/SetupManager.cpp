#include "Sonvera/Launch/SetupManager.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "InHouseLibrary/Usage/KTAKMatomoTracker.h"
#include "InHouseLibrary/Usage/KTAKMixpanelHelper.h"
#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "InHouseLibrary/Watch/KTNSSharedObjectSyncLocal.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemPath.h"
#include "Platform/Linux/LauncherBadge.h"
#include "Platform/Linux/NoticeSchedule.h"
#include "Sonvera/Coordinator/RecordingTake.h"
#include "Sonvera/Watch/ParentApplicationManager.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/UserActivityManager.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

#include <QVersionNumber>

#include <algorithm>
#include <cerrno>

class SetupManager::Badge : public NotificationManagerBadgeDelegate {
public:
    qint64 applicationIconBadgeNumber() const override { return m_number; }
    void setApplicationIconBadgeNumber(qint64 number) override {
        m_number = number;
        showLauncherBadge(number);
    }

private:
    qint64 m_number = 0;
};

namespace {
/// What SQLite hasn't written into the database yet goes first: without it the database would be an older
/// one.
bool moveDatabase(const Url &from, const Url &to, Error *error) {
    auto &files = FileManager::defaultManager();
    const auto hasNone = [](const QString &path) { return !isThere(systemPath(path)) && errno == ENOENT; };
    if (!from || hasNone(from.path()) || files.fileExists(to.path()))
        return true;
    return files.createFolder(to.deletingLastPathComponent().path(), true, {}, error) &&
           std::ranges::all_of(QStringList{u"-wal"_s, u"-journal"_s, QString()}, [&](const QString &suffix) {
               const QString place = from.path() + suffix;
               return hasNone(place) || files.moveItem(place, to.path() + suffix, error);
           });
}

/// Only where the library's settings name a server, usage is reported.
void setUpAnalytics() {
    const auto setting = [](const QString &key) {
        return KTLibrarySettings::sharedSettings().objectForKey(key).toString();
    };
    const auto &matomo = KTAKMatomoTracker::sharedTracker();
    matomo->setSiteId(setting(u"MatomoSiteID"_s), Url::fromString(setting(u"MatomoURL"_s)));
    matomo->setDimension(Identity::version, 1);
    const auto &mixpanel = KTAKMixpanelHelper::sharedHelper();
    mixpanel->setToken(setting(u"MixpanelToken"_s), Url::fromString(setting(u"MixpanelURL"_s)));
    mixpanel->registerSuperProperties({{u"Version"_s, Identity::version}});
}

void linkWatch() {
    const auto &watch = ParentApplicationManager::sharedManager();
    watch->addActivationHandler([](const auto &manager) { manager->sendSettingsUpdateForModifiedKeys(); });
    watch->activate();
    watch->setSyncWatch(KTNSSharedObjectManager::sharedManager()->startWatchConnectivitySharing());
    UserActivityManager::updateSuggestedSiriShortcuts();
}
} // namespace

const std::shared_ptr<SetupManager> &SetupManager::sharedManager() {
    static const auto manager = make<SetupManager>();
    return manager;
}

void SetupManager::init() {
    m_isFirstRun = !UserDefaults::firstRunDate() && UserDefaults::standardUserDefaults().isFileRead();
    m_badge = std::make_shared<Badge>();
}

void SetupManager::genericSetupWithCompletion(const std::function<void(const Error &)> &completion) {
    const auto list = RecordingListWithDBStorage::sharedRecordingList();
    if (!std::exchange(m_isDone, true)) {
        NotificationManager::sharedManager()->setBadgeDelegate(m_badge);
        list->setRecordingsSortingType(UserDefaults::recordingsSortingType());
        list->setUseiCloud(UserDefaults::isUseiCloud());
        MemoFolders::setUseiCloud(UserDefaults::isUseiCloud());
        setUpAnalytics();
        if (KTAKAnalyticsHelper::canReport())
            m_usageChoice = Defaults::standard().follow(KTAKAnalyticsHelper::settingsKeys(), [] {
                KTAKAnalyticsHelper::setEnabled(KTAKAnalyticsHelper::enabledFromUserDefaults());
                KTAKAnalyticsHelper::startAnalytics();
            });
    }
    // Scans wait on the same queue: before the memos are known, every file would look new.
    RecordingList::listOperationQueue()->async([self = sharedFrom(this), list, completion] {
        Error error;
        TakeNotes::keepFilesFromScans();
        if (list->databasePath().isNull()) {
            // An empty one in its place would keep the old one away for good.
            if (self->prepareFolders(&error)) {
                list->setDatabasePath(GroupContainerManager::databaseURL().path(), &error);
                self->upgrade(list);
            }
        } else {
            list->openDatabase(&error);
        }
        MainLoop::shared().post([self, completion, error] {
            // Commands are about memos.
            if (!std::exchange(self->m_isWatchLinked, true))
                linkWatch();
            completion(error);
        });
    });
}

bool SetupManager::prepareFolders(Error *error) {
    Error problem;
    if (!FileManager::defaultManager().createFolder(
            MemoFolders::localReferenceURL().path(), true, {}, &problem))
        MemoWork::memosLogger()->errorWithError(problem);
    const Url database = GroupContainerManager::databaseURL();
    if (!UserDefaults::isDBsLocationsWereUpdated()) {
        if (!moveDatabase(Url::fromFilePath(Containers::documents(), true)
                              .appendingPathComponent(database.lastPathComponent()),
                database, error))
            return false;
        UserDefaults::setDBsLocationsWereUpdated(true);
    }
    if (!UserDefaults::isDBsLocationsWereUpdated2()) {
        if (!moveDatabase(GroupContainerManager::groupContainerDatabaseURL(), database, error))
            return false;
        UserDefaults::setDBsLocationsWereUpdated2(true);
    }
    // What plays is shared with the watch alone. Of another sharing, nothing is to be left.
    KTNSSharedObjectSyncLocal::removeFilesOfGroup(GroupContainerManager::groupIdentifier());
    return true;
}

void SetupManager::upgrade(const RecordingListWithDBStorage::Pointer &list) {
    // The next start can tell which version ran last.
    if (!UserDefaults::standardUserDefaults().isFileRead())
        return;
    if (m_isFirstRun) {
        UserDefaults::setRecordingsFormat(u"2.0.0"_s);
    } else {
        const auto last = QVersionNumber::fromString(UserDefaults::versionOfLastRun());
        const bool isBeforeWhisper = last < QVersionNumber(5, 2, 0);
        // Who has memos transcribed automatically is asked, at each start until there is an answer.
        const bool isTranscribing = UserDefaults::isAutomaticallyTranscribeMemos();
        if (isBeforeWhisper && isTranscribing)
            UserDefaults::setTranscriptionOfferOpen(true);
        m_asksForTranscription = isTranscribing && UserDefaults::isTranscriptionOfferOpen();
        if (isBeforeWhisper && !isTranscribing)
            MainLoop::shared().post([] {
                UserDefaults::setTranscriptionDefaultServiceIdentifier(
                    SVSpeechRecognizer::catalogue().defaultServiceIdentifier());
            });
        if (last < QVersionNumber(5, 0, 1) && KT_fileExistsAtURL(KT_legacyTrashURL()))
            KT_mergeDirectoryAtURL(
                KT_legacyTrashURL(), KTNSFileManagerTrash::defaultManager()->baseURL(), KTMergeKeepsExisting);
        if (last < QVersionNumber(4, 9, 5))
            DispatchQueue::global()->async([list] { list->upgradeDBAddingBookmarksTexts(); });
        if (last < QVersionNumber(4, 9, 1)) {
            // Those of before say nothing of their memos.
            NoticeSchedule::shared()->change([](NoticeSchedule::Notices &waiting) { waiting.clear(); });
            list->ensureCorrectApplicationIconBadgeNumbers();
        }
        if (last < QVersionNumber(4, 2, 0))
            UserDefaults::setInputGains({});
    }
    UserDefaults::setVersionOfLastRun(Identity::version);
}
