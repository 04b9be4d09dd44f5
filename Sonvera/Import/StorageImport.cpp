#include "Sonvera/Import/StorageImport.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/PendingImports.h"

#include <QFile>
#include <QFileInfo>

namespace {
using Entry = PendingImports::Entry;

constexpr int FilesAtATime = 4;
constexpr quint64 SmallFileBytes = 8 << 20;

/// After which nothing else can be fetched from there either.
bool isConnectionLost(const Error &error) {
    static const QList<qint64> codes{UrlError::TimedOut, UrlError::CannotFindHost,
        UrlError::CannotConnectToHost, UrlError::NetworkConnectionLost, UrlError::DNSLookupFailed,
        UrlError::NotConnectedToInternet};
    return error.domain() == UrlErrorDomain && codes.contains(error.code());
}

/// Whether the whole file has come. It may have changed since its folder was listed.
bool isComplete(KTNSFileManager &store, const RemoteFile &file, const QString &path, Error *error) {
    const auto size = quint64(QFileInfo(path).size());
    if (!file.sizeInBytes || size == *file.sizeInBytes)
        return true;
    const QVariant present = store.attributesOfItemAtURL(file.url).value(FileAttribute::size);
    return (present.isValid() && present.toULongLong() == size) ||
           fail(error,
               Error(CocoaErrorDomain, CocoaError::FileReadCorruptFile, localizedText("Import-Incomplete")));
}

/// The path of a copy; null on failure.
QString fetchedFile(
    KTNSFileManager &store, const RemoteFile &file, Error *error, const KTNSProgress::Pointer &progress) {
    QString path;
    if (file.sizeInBytes.value_or(SmallFileBytes) >= SmallFileBytes)
        return store.contentsAtURL(file.url, error, &path, progress).isNull() ? QString() : path;
    // Without a path, stores don't note the transfer for the next start, which takes longer than a small file
    // itself. It is among the pending imports anyway.
    const MappedFile contents = store.contentsAtURL(file.url, error, nullptr, progress);
    path = store.tempPathForURL(file.url);
    QFile copy(path);
    if (!contents.isNull() && copy.open(QIODevice::WriteOnly) &&
        copy.write(contents.view()) == contents.size() && copy.flush())
        return path;
    if (!contents.isNull())
        fail(error, Error::cocoa(CocoaError::FileWriteUnknown, path));
    copy.remove();
    return {};
}

/// The copy that the end of an interrupted transfer has left, or null.
QString copyOfResumed(const KTNSFileManager &store, const Entry &entry) {
    const QFileInfo copy(store.tempPathForURL(entry.file.url));
    return entry.recordedAt.isValid() && entry.file.sizeInBytes && copy.exists() &&
                   quint64(copy.size()) == *entry.file.sizeInBytes &&
                   copy.fileTime(QFileDevice::FileMetadataChangeTime) >= entry.recordedAt
               ? copy.filePath()
               : QString();
}

/// Fetches some files at a time, and makes memos of them meanwhile.
class Import {
public:
    Import(const RecordingList::Pointer &list, const QList<Entry> &entries)
        : m_list(list)
        , m_entries(entries)
        , m_progress(KTNSProgress::progress()) {
        m_progress->setName(localizedText("Import-Progress"));
        m_progress->setCancelable(true);
        m_progress->setBackgroundTask(true);
        m_memosStep = m_progress->addSyncSubprogress();
        m_memos.resize(m_entries.size());
        for (const Entry &entry : m_entries) {
            // Not listed by itself.
            const auto step = std::make_shared<KTNSProgress>();
            step->setCancelable(true);
            step->setMaxProgress(float(std::max<quint64>(entry.file.sizeInBytes.value_or(1), 1)));
            m_progress->addSubprogress(step);
            m_steps << step;
        }
    }

    /// Not for the main thread.
    QList<Recording::Pointer> run() {
        for (qsizetype i = 0; i < m_entries.size(); ++i)
            m_fetching->async([this, i] { fetchNext(i); });
        m_fetching->drain();
        m_taking->drain();
        m_memosStep->setProgressFinishedWithError();
        MemoImport::tellFailures(m_failures);
        m_memos.removeAll(nullptr);
        return m_memos;
    }

private:
    void fetchNext(qsizetype index) {
        const Entry &entry = m_entries[index];
        const KTNSProgress::Pointer &progress = m_steps[index];
        Error error = m_progress->isCanceled() ? Error::cocoa(CocoaError::UserCancelled) : lostConnection();
        const QString path = error ? QString() : fetch(entry, progress, &error);
        if (!path.isNull()) {
            m_taking->async([this, index, path] { take(index, path); });
            return;
        }
        progress->setProgressFinishedWithError(error);
        PendingImports::remove(entry.identifier);
        const std::lock_guard lock(m_mutex);
        if (isConnectionLost(error))
            m_lostConnection = error;
        if (!error.isCancelled())
            m_failures << MemoImport::Failure{entry.file.name, accountErrorText(error)};
    }

    Error lostConnection() {
        const std::lock_guard lock(m_mutex);
        return m_lostConnection;
    }

    QString fetch(const Entry &entry, const KTNSProgress::Pointer &progress, Error *error) {
        const auto type = entry.account->accountType();
        const auto store = type ? type->fileManagerForAccount(entry.account) : nullptr;
        QString path = !entry.fetchedPath.isNull() ? entry.fetchedPath
                       : store                     ? copyOfResumed(*store, entry)
                                                   : QString();
        if (!path.isNull()) {
            progress->setProgressFinishedWithError();
            return path;
        }
        if (!store) {
            fail(error,
                Error(CocoaErrorDomain, CocoaError::FeatureUnsupported, localizedText("Import-AccountGone")));
            return {};
        }
        path = fetchedFile(*store, entry.file, error, progress);
        if (path.isNull())
            return {};
        if (!isComplete(*store, entry.file, path, error)) {
            FileManager::defaultManager().removeItem(path);
            return {};
        }
        if (entry.file.modificationDate)
            FileManager::defaultManager().setAttributes(
                {{FileAttribute::modificationDate, QVariant::fromValue(*entry.file.modificationDate)}}, path);
        PendingImports::didFetch(entry.identifier, path);
        return path;
    }

    void take(qsizetype index, const QString &path) {
        const Entry &entry = m_entries[index];
        Error error;
        const auto memo = MemoImport::takeFile(
            m_list, path, fittingFileName(entry.file.name), [] { return true; }, &error);
        PendingImports::remove(entry.identifier);
        const std::lock_guard lock(m_mutex);
        m_memos[index] = memo;
        if (!memo)
            m_failures << MemoImport::Failure{entry.file.name, UserAlert::reasonOf(error)};
    }

    const RecordingList::Pointer m_list;
    const QList<Entry> m_entries;
    const KTNSProgress::Pointer m_progress;
    KTNSProgress::Pointer m_memosStep;
    QList<KTNSProgress::Pointer> m_steps;
    const std::shared_ptr<DispatchQueue> m_fetching =
        DispatchQueue::concurrent(u"Storage import"_s, FilesAtATime);
    const std::shared_ptr<DispatchQueue> m_taking =
        DispatchQueue::concurrent(u"Imported memos"_s, MemoImport::MemosAtATime);
    std::mutex m_mutex;
    // Guarded by the mutex.
    /// For each entry; null until it has become one.
    QList<Recording::Pointer> m_memos;
    QList<MemoImport::Failure> m_failures;
    Error m_lostConnection;
};

void run(const RecordingList::Pointer &list, const std::function<QList<Entry>()> &entries,
    MemoImport::Completion completion) {
    DispatchQueue::global()->async([list, entries, completion = std::move(completion)] {
        const auto memos = Import(list, entries()).run();
        if (completion)
            MainLoop::shared().post([completion, memos] { completion(memos); });
    });
}
} // namespace

void StorageImport::importFiles(const RecordingList::Pointer &list, const KTACAccount::Pointer &account,
    const QList<RemoteFile> &files, MemoImport::Completion completion) {
    const auto entries = [account, files] {
        QList<Entry> entries;
        for (const RemoteFile &file : files)
            entries << Entry{PendingImports::add(account, file), account, file};
        return entries;
    };
    run(list, entries, std::move(completion));
}

void StorageImport::resume(const RecordingList::Pointer &list) {
    const QList<Entry> pending = PendingImports::all();
    if (pending.isEmpty())
        return;
    const auto store = KTACAccountStore::sharedStore();
    store->loadCredentials([list, pending, store](bool success, const Error &) {
        QList<Entry> entries;
        for (Entry entry : pending) {
            const auto stored = store->accountWithIdentifier(entry.account->identifier());
            const bool isHere = !entry.fetchedPath.isNull();
            // What left its place is among the memos already, or about to be.
            if (isHere && !QFileInfo::exists(entry.fetchedPath)) {
                PendingImports::remove(entry.identifier);
                continue;
            }
            if (stored && !success && !isHere)
                continue;
            if (stored)
                entry.account = stored;
            const Url login = entry.account->serviceURL();
            entry.file.url = KT_URLSettingUser(entry.file.url, login.user(), login.password());
            entries << entry;
        }
        if (!entries.isEmpty())
            run(list, [entries] { return entries; }, {});
    });
}
