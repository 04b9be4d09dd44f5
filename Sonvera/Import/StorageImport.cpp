#include "Sonvera/Import/StorageImport.h"

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/PendingImports.h"

#include <QFileInfo>

namespace {
using Entry = PendingImports::Entry;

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

/// The copy that the end of an interrupted transfer has left, or null.
QString copyOfResumed(const KTNSFileManager &store, const Entry &entry) {
    const QFileInfo copy(store.tempPathForURL(entry.file.url));
    return entry.recordedAt.isValid() && entry.file.sizeInBytes && copy.exists() &&
                   quint64(copy.size()) == *entry.file.sizeInBytes &&
                   copy.fileTime(QFileDevice::FileMetadataChangeTime) >= entry.recordedAt
               ? copy.filePath()
               : QString();
}

/// Fetches one file after the other, and makes memos of them meanwhile.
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
        for (const Entry &entry : m_entries) {
            m_steps << KTNSProgress::progressWithParent(m_progress);
            m_steps.last()->setMaxProgress(float(std::max<quint64>(entry.file.sizeInBytes.value_or(1), 1)));
        }
    }

    /// Not for the main thread.
    QList<Recording::Pointer> run() {
        Error lost;
        for (qsizetype i = 0; i < m_entries.size(); ++i) {
            Error error = m_progress->isCanceled() ? Error::cocoa(CocoaError::UserCancelled) : lost;
            const QString path = error ? QString() : fetch(m_entries[i], m_steps[i], &error);
            if (!path.isNull()) {
                m_queue->async([this, entry = m_entries[i], path] { take(entry, path); });
                continue;
            }
            if (isConnectionLost(error))
                lost = error;
            m_steps[i]->setProgressFinishedWithError(error);
            PendingImports::remove(m_entries[i].identifier);
            if (!error.isCancelled())
                addFailure(m_entries[i], error);
        }
        m_queue->drain();
        m_memosStep->setProgressFinishedWithError();
        MemoImport::tellFailures(m_failures);
        return m_memos;
    }

private:
    QString fetch(const Entry &entry, const KTNSProgress::Pointer &progress, Error *error) {
        if (!entry.fetchedPath.isNull()) {
            progress->setProgressFinishedWithError();
            return entry.fetchedPath;
        }
        const auto type = entry.account->accountType();
        const auto store = type ? type->fileManagerForAccount(entry.account) : nullptr;
        QString path = store ? copyOfResumed(*store, entry) : QString();
        if (!path.isNull())
            progress->setProgressFinishedWithError();
        else if (!store)
            fail(error,
                Error(CocoaErrorDomain, CocoaError::FeatureUnsupported, localizedText("Import-AccountGone")));
        else if (store->contentsAtURL(entry.file.url, error, &path, progress).isNull() ||
                 !isComplete(*store, entry.file, path, error))
            path = QString();
        if (path.isNull())
            return {};
        if (entry.file.modificationDate)
            FileManager::defaultManager().setAttributes(
                {{FileAttribute::modificationDate, QVariant::fromValue(*entry.file.modificationDate)}}, path);
        PendingImports::didFetch(entry.identifier, path);
        return path;
    }

    void take(const Entry &entry, const QString &path) {
        Error error;
        const auto memo = MemoImport::takeFile(
            m_list, path, fittingFileName(entry.file.name), [] { return true; }, &error);
        PendingImports::remove(entry.identifier);
        const std::lock_guard lock(m_mutex);
        if (memo)
            m_memos << memo;
        else
            m_failures << format("%@: %@", entry.file.name, error.localizedDescription());
    }

    void addFailure(const Entry &entry, const Error &error) {
        const std::lock_guard lock(m_mutex);
        m_failures << format("%@: %@", entry.file.name, error.localizedDescription());
    }

    const RecordingList::Pointer m_list;
    const QList<Entry> m_entries;
    const KTNSProgress::Pointer m_progress;
    KTNSProgress::Pointer m_memosStep;
    QList<KTNSProgress::Pointer> m_steps;
    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial(QStringLiteral("Storage import"));
    std::mutex m_mutex;
    // Guarded by the mutex.
    QList<Recording::Pointer> m_memos;
    QStringList m_failures;
};

void run(const RecordingList::Pointer &list, const QList<Entry> &entries, MemoImport::Completion completion) {
    const auto import = std::make_shared<Import>(list, entries);
    DispatchQueue::global()->async([import, completion = std::move(completion)] {
        const auto memos = import->run();
        if (completion)
            MainLoop::shared().post([completion, memos] { completion(memos); });
    });
}
} // namespace

void StorageImport::importFiles(const RecordingList::Pointer &list, const KTACAccount::Pointer &account,
    const QList<RemoteFile> &files, MemoImport::Completion completion) {
    QList<Entry> entries;
    for (const RemoteFile &file : files)
        entries << Entry{PendingImports::add(account, file), account, file};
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
            run(list, entries, {});
    });
}
