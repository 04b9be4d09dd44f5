#include "SonveraShared/Model/RecordingListWithDBStorage.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"

RecordingListWithDBStorage::Pointer RecordingListWithDBStorage::sharedRecordingList() {
    auto list = std::dynamic_pointer_cast<RecordingListWithDBStorage>(RecordingList::sharedRecordingList());
    if (!list) {
        systemLog("WARNING: Shared recording list has wrong class");
        list = make<RecordingListWithDBStorage>();
        setSharedRecordingList(list);
    }
    return list;
}

void RecordingListWithDBStorage::init(const QString &databasePath) {
    init();
    setDatabasePath(databasePath);
}

RecordingListWithDBStorage::~RecordingListWithDBStorage() = default;

QString RecordingListWithDBStorage::databasePath() const {
    const std::lock_guard lock(monitor());
    return m_databasePath;
}

void RecordingListWithDBStorage::setDatabasePath(const QString &path) {
    {
        const std::lock_guard lock(monitor());
        if (m_databasePath == path)
            return;
        m_databasePath = path;
    }
    reloadFromDatabase();
}

bool RecordingListWithDBStorage::openDatabase(Error *error) {
    const auto database = RecordingDatabase::open(databasePath(), error);
    const std::lock_guard lock(monitor());
    m_database = database;
    return database != nullptr;
}

void RecordingListWithDBStorage::closeDatabase() {
    const std::lock_guard lock(monitor());
    m_database = nullptr;
}

void RecordingListWithDBStorage::reloadFromDatabase() {
    closeDatabase();
    removeRecordings(arrayCopy());
    openDatabase();
}

bool RecordingListWithDBStorage::commitSynchronously(bool) {
    return false;
}

Recording::Pointer RecordingListWithDBStorage::recordingCreatingRecordingWithTitle(const QString &, Date) {
    return nullptr;
}

void RecordingListWithDBStorage::optimizeWithCompletion(const std::function<void()> &completion) {
    if (completion)
        MainLoop::shared().post(completion);
}

void RecordingListWithDBStorage::upgradeDBAddingBookmarksTexts() {}

QSet<QString> RecordingListWithDBStorage::recordingUIDsContainingText(
    const QString &, const KTNSProgress::Pointer &progress) {
    progress->setProgressFailedWithError(Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}

std::optional<QList<Recording::Pointer>> RecordingListWithDBStorage::recordingsContainingText(
    const QString &, const KTNSProgress::Pointer &progress) {
    progress->setProgressFailedWithError(Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}
