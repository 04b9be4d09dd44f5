#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/Watch/ParentApplicationManager.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QCryptographicHash>
#include <QDir>
#include <QUuid>

namespace {
/// What the disk doesn't have yet would be lost with the power, and with the watch's copy.
bool isOnDisk(const Url &file, Error *error) {
    DiskFile disk;
    return disk.open(file.path(), DiskFile::Mode::Reading, error) && disk.sync(error);
}

// Each file of the inbox has a folder of its name, which stays until the watch is told that the file has
// become a memo. So that isn't forgotten if it can't be reached now, or the program ends before.

/// False unless it was there, and empty.
bool removeFolderOf(const Url &file) {
    const Url folder = file.deletingLastPathComponent();
    const bool isRemoved = QDir().rmdir(folder.path());
    QDir().rmdir(folder.deletingLastPathComponent().path());
    return isRemoved;
}

/// Null on failure. The folder comes together with its file, since an empty one stands for a memo.
Url movedIntoInbox(const Url &file, Error *error) {
    const Url own = KT_makeFileAtURLTemporary(file, error);
    if (!own)
        return {};
    const QString name = own.lastPathComponent();
    const Url place = ParentApplicationManager::inboxURL().appendingPathComponent(
        QUuid::createUuid().toString(QUuid::WithoutBraces), true);
    const Url folder = place.appendingPathComponent(name, true);
    FileManager &files = FileManager::defaultManager();
    if (files.createFolder(place.path(), true, {}, error) &&
        files.moveItem(own.deletingLastPathComponent().path(), folder.path(), error))
        return folder.appendingPathComponent(name);
    QDir().rmdir(place.path());
    KT_removeTemporaryFileURL(own);
    return {};
}

const QString damagedSuffix = u".damaged"_s;

/// A repair can take minutes, and would fail again. The file stays in the inbox.
void setAside(const Url &file) {
    const QString place = file.deletingLastPathComponent().deletingLastPathComponent().path();
    FileManager::defaultManager().moveItem(place, place + damagedSuffix);
}

bool isDamaged(const Error &error) {
    return error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile);
}

/// Also those that have become memos, but none that was set aside.
QList<Url> filesOfInbox() {
    const FileManager &files = FileManager::defaultManager();
    const Url inbox = ParentApplicationManager::inboxURL();
    QList<Url> found;
    QStringList places = files.contentsOfFolder(inbox.path());
    places.removeIf([](const QString &place) { return place.endsWith(damagedSuffix); });
    for (const QString &place : std::as_const(places))
        for (const QString &name : files.contentsOfFolder(inbox.appendingPathComponent(place).path()))
            found << inbox.appendingPathComponent(place, true)
                         .appendingPathComponent(name, true)
                         .appendingPathComponent(name);
    return found;
}

// A watch that hasn't heard of a recording's arrival sends it again. So the memos of the last ones are on
// record.

const WorkNotes arrivals(u"WatchArrivals"_s);
const QString memoKey = u"Memo"_s;

/// Made of its name and its bytes; null when it can't be read.
QString arrivalKeyOf(const Url &file) {
    QFile contents(file.path());
    QCryptographicHash hash(QCryptographicHash::Sha256);
    return contents.open(QFile::ReadOnly) && hash.addData(&contents)
               ? file.lastPathComponent() + u'/' + QString::fromLatin1(hash.result().toHex())
               : QString();
}

void noteArrival(const QString &key, const Recording &memo) {
    constexpr qsizetype mostArrivals = 100;
    if (!key.isNull())
        arrivals.write(key, {{memoKey, memo.uid()}}, WorkNotes::Outlives::Program);
    for (QStringList keys = arrivals.keys(); keys.size() > mostArrivals;)
        arrivals.remove(keys.takeFirst());
}

/// False unless the file has become a memo before, which is still there.
bool removeRepeated(const Url &file, const QString &key, const RecordingList &list) {
    const QString uid = arrivals.read(key).value_or(QVariantMap()).value(memoKey).toString();
    const auto memo = uid.isEmpty() ? nullptr : list.recordingForUid(uid);
    if (!memo || !KT_fileExistsAtURL(memo->currentURL()))
        return false;
    // The watch is to hear of it only once. Folders that hold a file refuse to go.
    for (const Url &other : filesOfInbox())
        if (other.lastPathComponent() == file.lastPathComponent())
            removeFolderOf(other);
    return FileManager::defaultManager().removeItem(file.path());
}

KTNSProgress::Pointer backgroundProgress(const std::shared_ptr<KTNSProgressListeningDelegate> &listener) {
    auto progress = KTNSProgress::progress();
    progress->setName(localizedText(u"Import-Progress"_s));
    progress->setBackgroundTask(true);
    progress->addProgressListeningDelegate(listener);
    return progress;
}
} // namespace

// Recordings from the watch

Url ParentApplicationManager::inboxURL() {
    return Url::fromFilePath(Containers::library() + u"/WatchInbox"_s, true);
}

void ParentApplicationManager::sessionDidReceiveFile(const Url &file, const QVariantMap &) {
    const QString name = file.lastPathComponent();
    logger()->debug("Received file: %@", name);
    Error error;
    const Url kept = movedIntoInbox(file, &error);
    if (!kept) {
        // The watch hears nothing, and so keeps it.
        logger()->errorWithError(error);
        MemoImport::tellFailures({{name, UserAlert::reasonOf(error)}});
        return;
    }
    m_imports->async(whileAlive(this, [kept](ParentApplicationManager &self) {
        if (Error problem; !self.importReceivedFile(kept, &problem) && problem)
            MemoImport::tellFailures({{kept.lastPathComponent(), UserAlert::reasonOf(problem)}});
    }));
}

void ParentApplicationManager::importInbox() {
    m_imports->async(whileAlive(this, [](ParentApplicationManager &self) {
        for (const Url &file : filesOfInbox()) {
            Error error;
            KT_attributesOfItemAtURL(file, &error);
            if (error.isNoSuchFile())
                onMainWhileAlive(&self, [file](ParentApplicationManager &main) { main.acknowledge(file); });
            else if (!self.importReceivedFile(file, &error) && isDamaged(error))
                MemoImport::tellFailures({{file.lastPathComponent(), UserAlert::reasonOf(error)}});
        }
    }));
}

void ParentApplicationManager::acknowledge(const Url &file) {
    // Never twice: by then the watch may have made another recording of this name.
    if (reachableSession() && removeFolderOf(file))
        sendTransferCompletionRequest(file.lastPathComponent());
}

bool ParentApplicationManager::importReceivedFile(const Url &file, Error *error) {
    const auto list = recordingList();
    // The file may have become a memo since it was found.
    if (!list->knowsItsRecordings() || !KT_fileExistsAtURL(file))
        return false;
    const QString key = arrivalKeyOf(file);
    if (removeRepeated(file, key, *list)) {
        onMainWhileAlive(this, [file](ParentApplicationManager &self) { self.acknowledge(file); });
        return true;
    }
    const auto progress = backgroundProgress(sharedFrom(this));
    Error problem;
    const auto memo =
        isOnDisk(file, &problem) ? MemoImport::takeOwnFile(list, file, &problem) : Recording::Pointer();
    if (!memo || !isOnDisk(memo->currentURL(), &problem)) {
        logger()->errorWithError(problem);
        if (!memo && isDamaged(problem))
            setAside(file);
        progress->setProgressFailedWithError(problem);
        return fail(error, problem);
    }
    noteArrival(key, *memo);
    KTAKAnalyticsHelper::logEvent(u"Data/Created recording"_s);
    KTAKAnalyticsHelper::logEvent(u"Data/Watch created recording"_s);
    UserDefaults::standardUserDefaults().increment(UserDefaults::createdRecordingsCount.key());
    UserDefaults::incrementCreatedRecordingsDailyCount();
    if (const auto date = UserDefaults::reminderDateForNewMemo())
        memo->setReminderDate(date);
    memo->commit();
    onMainWhileAlive(this, [memo, progress, file](ParentApplicationManager &self) {
        self.acknowledge(file);
        const auto screens = self.rootViewControllerManager();
        const bool isSent = memo->containsAudio() && !UserDefaults::defaultSendServerDescription().isEmpty();
        if (const auto sending =
                isSent && screens ? screens->sendRecordingsToDefaultDestination({memo}) : nullptr)
            progress->addSubprogress(sending);
        else
            progress->setProgressFinishedWithError();
    });
    return true;
}

void ParentApplicationManager::progressDidIncreaseBy(const KTNSProgress::Pointer &progress, float) {
    progress->setBackgroundTask(false);
}

// Memo files sent to the watch

Url ParentApplicationManager::temporaryFileTransferFolderURL() {
    return KTNSFileManager::tempFolderURLWithFolderName(u"Transfers"_s);
}

Url ParentApplicationManager::temporaryFileTransferURLForFileURL(const Url &file) {
    return temporaryFileTransferFolderURL().appendingPathComponent(file.lastPathComponent());
}

Url ParentApplicationManager::fileURLForTemporaryFileTransferURL(const Url &temporaryFile) {
    return MemoFolders::localReferenceURL().appendingPathComponent(temporaryFile.lastPathComponent());
}

Url ParentApplicationManager::copyFileToTransfer(const Url &file, Error *error) {
    const Url copy = temporaryFileTransferURLForFileURL(file);
    return FileManager::defaultManager().copyItemReplacing(file.path(), copy.path(), error) ? copy : Url();
}

bool ParentApplicationManager::transferFile(const Url &file, Error *error) {
    logger()->debug("Sending file: %@", file.lastPathComponent());
    const auto session = wcsession();
    if (!session)
        return fail(error, Error::url(UrlError::CannotConnectToHost));
    const Url copy = copyFileToTransfer(file, error);
    if (!copy)
        return false;
    UserDefaults::setWatchFileTransfersCount(UserDefaults::watchFileTransfersCount() + 1);
    KT_notifyFileTransferObservers();
    session->transferFile(copy, {});
    return true;
}

void ParentApplicationManager::didFinishFileTransfer(const Url &temporaryFile, const Error &error) {
    FileManager &files = FileManager::defaultManager();
    if (!files.removeItem(temporaryFile.path()))
        return;
    const QString name = temporaryFile.lastPathComponent();
    const qint64 remaining = UserDefaults::watchFileTransfersCount() - 1;
    if (remaining >= 0) {
        UserDefaults::setWatchFileTransfersCount(remaining);
        KT_notifyFileTransferObservers();
    }
    if (error) {
        logger()->debug(
            "Failed file transfer: %@ (%@, remaining %ld)", name, error.localizedDescription(), remaining);
        return;
    }
    logger()->debug("Confirmed file transfer: %@ (remaining %ld)", name, remaining);
    files.removeItem(fileURLForTemporaryFileTransferURL(temporaryFile).path());
}

void ParentApplicationManager::cancelFileTransfer(const Url &file) {
    const Url copy = temporaryFileTransferURLForFileURL(file);
    if (const auto session = wcsession())
        for (const auto &transfer : session->outstandingFileTransfers())
            if (transfer->fileURL() == copy)
                transfer->cancel();
    didFinishFileTransfer(copy, Error::cocoa(CocoaError::UserCancelled));
}

void ParentApplicationManager::cancelAllFileTransfers() {
    const auto session = wcsession();
    const auto transfers =
        session ? session->outstandingFileTransfers() : QList<std::shared_ptr<WatchFileTransfer>>();
    if (!transfers.isEmpty())
        logger()->debug("Cancelling %ld transfers", qint64(transfers.size()));
    const qint64 count = UserDefaults::watchFileTransfersCount();
    if (count > 0)
        logger()->debug("Cancelling %ld custom transfers", count);
    for (const auto &transfer : transfers) {
        logger()->debug("Cancelling %@", transfer->fileURL().lastPathComponent());
        transfer->cancel();
    }
    UserDefaults::setWatchFileTransfersCount(0);
    if (count > 0)
        KT_notifyFileTransferObservers();
    const QString folder = temporaryFileTransferFolderURL().path();
    FileManager &files = FileManager::defaultManager();
    if (const QStringList names = files.contentsOfFolder(folder); !names.isEmpty())
        logger()->debug("Cancelling custom: %@", names.join(u", "_s));
    files.removeItem(folder);
    files.createFolder(folder, true);
}

quint64 ParentApplicationManager::addFileTransferObserver(const std::function<void()> &observer) {
    const std::lock_guard lock(monitor());
    m_fileTransferObservers.emplace_back(++m_lastObserver, observer);
    return m_lastObserver;
}

void ParentApplicationManager::removeFileTransferObserver(quint64 observer) {
    const std::lock_guard lock(monitor());
    std::erase_if(m_fileTransferObservers, [&](const auto &known) { return known.first == observer; });
}

void ParentApplicationManager::KT_notifyFileTransferObservers() {
    decltype(m_fileTransferObservers) observers;
    {
        const std::lock_guard lock(monitor());
        observers = m_fileTransferObservers;
    }
    for (const auto &[number, observer] : observers)
        observer();
}

void ParentApplicationManager::sessionDidFinishFileTransfer(
    const std::shared_ptr<WatchFileTransfer> &transfer, const Error &) {
    logger()->debug("Finished file transfer: %@", transfer->fileURL().lastPathComponent());
    if (transfer->userInfo().contains(ParentApplicationManagerDatabaseTagKey))
        KT_removeTemporaryFileURL(transfer->fileURL());
}
