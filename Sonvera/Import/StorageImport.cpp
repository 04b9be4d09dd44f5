#include "Sonvera/Import/StorageImport.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/ArrivingMemos.h"
#include "Sonvera/Import/PendingImports.h"
#include "SonveraShared/Model/RowSync.h"

#include <QFile>
#include <QFileInfo>

#include <cmath>

namespace {
using Entry = PendingImports::Entry;

constexpr quint64 SmallFileBytes = 8 << 20;

/// Web servers take as many connections as a browser opens. The others count logins, and may allow few.
int filesAtATime(const QList<Entry> &entries) {
    const auto isOnWebServer = [](const Entry &entry) { return entry.file.url.scheme().startsWith(u"http"); };
    return std::all_of(entries.begin(), entries.end(), isOnWebServer) ? 6 : 4;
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

/// When the file was last written. Lists of FTP servers may lack the time of old files, and give that of
/// others in a time zone of their own; they never have seconds then.
std::optional<Date> dateOf(KTNSFileManager &store, const RemoteFile &file) {
    const auto listed = file.modificationDate;
    if (!listed || !file.url.scheme().startsWith(u"ftp") || std::fmod(listed->secondsSince1970(), 60) != 0)
        return listed;
    const QVariant date = store.attributesOfItemAtURL(file.url).value(FileAttribute::modificationDate);
    return date.isValid() ? std::optional(date.value<Date>()) : listed;
}

/// The copy that the end of an interrupted transfer has left, or null.
QString copyOfResumed(const KTNSFileManager &store, const Entry &entry) {
    if (!entry.recordedAt.isValid() || !entry.file.sizeInBytes)
        return {};
    const QFileInfo copy(store.tempPathForURL(entry.file.url));
    return copy.exists() && quint64(copy.size()) == *entry.file.sizeInBytes &&
                   copy.fileTime(QFileDevice::FileMetadataChangeTime) >= entry.recordedAt
               ? copy.filePath()
               : QString();
}

/// Brings the file to the entry's place.
bool fetchFile(
    KTNSFileManager &store, const Entry &entry, Error *error, const KTNSProgress::Pointer &progress) {
    const RemoteFile &file = entry.file;
    const QString place = PendingImports::placeForFile(entry);
    QString copy = copyOfResumed(store, entry);
    const QVariant room = FileManager::defaultManager()
                              .attributesOfFileSystem(Containers::library())
                              .value(FileAttribute::systemFreeSize);
    if (!copy.isNull()) {
        progress->setProgressFinishedWithError();
    } else if (room.isValid() && file.sizeInBytes.value_or(0) > room.toULongLong()) {
        // It would only take the last room, which a recording may need.
        return fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace, place));
    } else if (file.sizeInBytes.value_or(SmallFileBytes) < SmallFileBytes) {
        // To note the transfer for the next start would take longer than a small file itself. It is among the
        // pending imports anyway.
        return store.fetchContentsAtURL(file.url, place, error, progress);
    } else if (store.contentsAtURL(file.url, error, &copy, progress).isNull()) {
        return false;
    }
    // A store that has read the file but names no copy has found no room for one.
    if (copy.isNull())
        return fail(error, Error::cocoa(CocoaError::FileWriteUnknown, place));
    // An attempt before may have left a part.
    QFile::remove(place);
    return FileManager::defaultManager().moveItem(copy, place, error);
}

/// Fetches some files at a time, and makes memos of them meanwhile.
class Import {
public:
    Import(const RecordingList::Pointer &list, const QList<Entry> &entries, bool isLastAttempt)
        : m_list(list)
        , m_entries(entries)
        , m_isLastAttempt(isLastAttempt)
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
            m_arriving << make<ArrivingMemo>(entry.file.name, step);
        }
        ArrivingMemos::shared()->add(m_arriving);
    }

    /// Not for the main thread.
    QList<Recording::Pointer> run() {
        for (qsizetype i = 0; i < m_entries.size(); ++i) {
            if (!m_entries[i].recordedAt.isValid())
                PendingImports::add(m_entries[i]);
            m_fetching->async([this, i] { fetchNext(i); });
        }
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
        if (!error && fetch(entry, progress, &error)) {
            m_taking->async([this, index] { take(index); });
            return;
        }
        progress->setProgressFinishedWithError(error);
        ArrivingMemos::shared()->remove(m_arriving[index]);
        const bool isUnreached = isUnreachedAccountServer(error);
        // What an earlier run has begun comes when it can.
        const bool isKept = isUnreached && entry.recordedAt.isValid();
        if (!isKept)
            PendingImports::remove(entry);
        const std::lock_guard lock(m_mutex);
        // Nothing else can be fetched from there either.
        if (isUnreached)
            m_lostConnection = error;
        if (!error.isCancelled() && !(isKept && !m_isLastAttempt))
            m_failures << MemoImport::Failure{entry.file.name, accountErrorText(error)};
    }

    Error lostConnection() {
        const std::lock_guard lock(m_mutex);
        return m_lostConnection;
    }

    static bool fetch(const Entry &entry, const KTNSProgress::Pointer &progress, Error *error) {
        if (entry.isFetched) {
            progress->setProgressFinishedWithError();
            return true;
        }
        const auto type = entry.account->accountType();
        const auto store = type ? type->fileManagerForAccount(entry.account) : nullptr;
        if (!store)
            return fail(error,
                Error(CocoaErrorDomain, CocoaError::FeatureUnsupported, localizedText("Import-AccountGone")));
        const QString place = PendingImports::placeForFile(entry);
        if (!fetchFile(*store, entry, error, progress) || !isComplete(*store, entry.file, place, error))
            return false;
        if (const auto date = dateOf(*store, entry.file))
            FileManager::defaultManager().setAttributes(
                {{FileAttribute::modificationDate, QVariant::fromValue(*date)}}, place);
        return true;
    }

    void take(qsizetype index) {
        const RowSync::Use use(m_rows);
        const Entry &entry = m_entries[index];
        const QString path = PendingImports::placeForFile(entry);
        PendingImports::didFetch(entry);
        Error error;
        const auto memo = MemoImport::takeFetchedFile(m_list, path, fittingFileName(entry.file.name), &error);
        ArrivingMemos::shared()->remove(m_arriving[index]);
        // Without a place for the memo, such as on a full disk, it stays as it was fetched.
        const bool isKept = !memo && !error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile);
        if (!isKept)
            PendingImports::remove(entry);
        const std::lock_guard lock(m_mutex);
        m_memos[index] = memo;
        // Once is enough for those that an earlier run has fetched.
        if (!memo && (!isKept || m_isLastAttempt))
            m_failures << MemoImport::Failure{entry.file.name, UserAlert::reasonOf(error)};
    }

    const RecordingList::Pointer m_list;
    const QList<Entry> m_entries;
    const bool m_isLastAttempt;
    const KTNSProgress::Pointer m_progress;
    KTNSProgress::Pointer m_memosStep;
    QList<KTNSProgress::Pointer> m_steps;
    QList<std::shared_ptr<ArrivingMemo>> m_arriving;
    const std::shared_ptr<DispatchQueue> m_fetching =
        DispatchQueue::concurrent(u"Storage import"_s, filesAtATime(m_entries));
    const std::shared_ptr<DispatchQueue> m_taking =
        DispatchQueue::concurrent(u"Imported memos"_s, MemoImport::MemosAtATime);
    RowSync m_rows;
    std::mutex m_mutex;
    // Guarded by the mutex.
    /// For each entry; null until it has become one.
    QList<Recording::Pointer> m_memos;
    QList<MemoImport::Failure> m_failures;
    Error m_lostConnection;
};

/// The identifiers of the entries that this run is at, or has begun. For the main thread.
QSet<QString> &ownIdentifiers() {
    static QSet<QString> identifiers;
    return identifiers;
}

void run(const RecordingList::Pointer &list, const QList<Entry> &entries, MemoImport::Completion completion,
    bool isLastAttempt = true) {
    for (const Entry &entry : entries)
        ownIdentifiers() << entry.identifier;
    DispatchQueue::global()->async([list, entries, completion = std::move(completion), isLastAttempt] {
        const auto memos = Import(list, entries, isLastAttempt).run();
        MainLoop::shared().post([entries, completion, memos] {
            for (const Entry &entry : entries)
                ownIdentifiers().remove(entry.identifier);
            if (completion)
                completion(memos);
        });
    });
}
} // namespace

void StorageImport::importFiles(const RecordingList::Pointer &list, const KTACAccount::Pointer &account,
    const QList<RemoteFile> &files, MemoImport::Completion completion) {
    QList<Entry> entries, kept = PendingImports::all();
    kept.removeIf([](const Entry &entry) {
        return ownIdentifiers().contains(entry.identifier) ||
               (entry.isFetched && !QFileInfo::exists(PendingImports::placeForFile(entry)));
    });
    for (const RemoteFile &file : files) {
        const Url address = KT_URLSettingUser(file.url, {}, {});
        const auto earlier = std::ranges::find_if(kept, [&](const Entry &entry) {
            return entry.file.url == address && entry.account->identifier() == account->identifier() &&
                   entry.file.sizeInBytes == file.sizeInBytes &&
                   entry.file.modificationDate == file.modificationDate;
        });
        entries << PendingImports::newEntry(account, file);
        // It would come once more by itself.
        if (earlier != kept.end()) {
            entries.last().identifier = earlier->identifier;
            entries.last().isFetched = earlier->isFetched;
            entries.last().recordedAt = earlier->recordedAt;
            FileReading::allow(PendingImports::placeForFile(entries.last()));
            kept.erase(earlier);
        }
    }
    run(list, entries, std::move(completion));
}

void StorageImport::resume(const RecordingList::Pointer &list, bool isLastAttempt) {
    // Its new memos would have no place.
    if (!list->knowsItsRecordings())
        return;
    PendingImports::removeLeftovers(ownIdentifiers());
    QList<Entry> pending = PendingImports::all();
    // The user may have begun some while the interrupted transfers were ending.
    pending.removeIf([](const Entry &entry) {
        return ownIdentifiers().contains(entry.identifier) ||
               FileReading::turnOf(PendingImports::placeForFile(entry)) != FileReading::Turn::Now;
    });
    if (pending.isEmpty())
        return;
    const auto store = KTACAccountStore::sharedStore();
    store->loadCredentials([list, pending, store, isLastAttempt](bool success, const Error &) {
        QList<Entry> entries;
        for (Entry entry : pending) {
            const auto stored = store->accountWithIdentifier(entry.account->identifier());
            // What left its place is among the memos already, or about to be.
            if (entry.isFetched && !QFileInfo::exists(PendingImports::placeForFile(entry))) {
                PendingImports::remove(entry);
                continue;
            }
            if (stored && !success && !entry.isFetched)
                continue;
            if (stored)
                entry.account = stored;
            const Url login = entry.account->serviceURL();
            entry.file.url = KT_URLSettingUser(entry.file.url, login.user(), login.password());
            entries << entry;
        }
        if (!entries.isEmpty())
            run(list, entries, {}, isLastAttempt);
    });
}
