#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "InHouseLibrary/Storage/Transfers/TransferJournal.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>

using Manager = KTNSURLSessionRestorationManager;

namespace {
/// The settings reach the disk a little later than the journal.
QStringList storedIdentifiers() {
    QStringList identifiers =
        Defaults::standard().value(KTNSURLSessionRestorationManagerIdentifiersKey).toStringList();
    identifiers += TransferJournal::identifiers();
    identifiers.removeDuplicates();
    return identifiers;
}

struct Sessions {
    std::recursive_mutex mutex;
    QStringList identifiers = storedIdentifiers();
    /// Left by the last run, and not begun again in this one.
    QStringList interrupted = identifiers;
    QHash<QString, Manager::Pointer> managers;
    std::function<Manager::Pointer()> factory = [] { return std::make_shared<Manager>(); };
    Manager::TaskStartingHandler taskStartingHandler;
    bool restored = false;

    void note() const {
        Defaults::standard().set(KTNSURLSessionRestorationManagerIdentifiersKey,
            QVariantList(identifiers.begin(), identifiers.end()));
    }
};

Sessions &sessions() {
    static auto &sessions = *new Sessions;
    return sessions;
}

QString quoted(const QString &text) {
    QString result = u'"' + QString();
    for (const QChar c : text) {
        if (c == u'"' || c == u'\\')
            result += u'\\';
        if (c < u' ')
            result += u"\\u%1"_s.arg(c.unicode(), 4, 16, QChar(u'0'));
        else
            result += c;
    }
    return result + u'"';
}

Manager::Handler inTurn(const Manager::Handler &first, const Manager::Handler &second) {
    return [first, second] {
        if (first)
            first();
        if (second)
            second();
    };
}

bool isTemporaryCopy(const Url &url) {
    for (const bool shared : {false, true})
        if (url.path().startsWith(Manager::temporaryFolderURLInSharedContainer(shared).path() + u'/'))
            return true;
    return false;
}

/// The lock that a WebDAV server has granted for an upload; null without one.
QString lockOf(const HttpRequest &upload) {
    static const QRegularExpression token(u"\\(<([^>]+)>\\)"_s);
    return token.match(upload.headers.value(u"If"_s)).captured(1);
}

/// Others may have taken the place of an upload since, unless its lock still holds.
Error keepOthersFile(HttpRequest *upload, const QString &lock, const QStringList &trustedHosts) {
    if (lock.isEmpty() && !upload->headers.contains(u"If-None-Match"_s))
        return {};
    HttpRequest request = {.url = upload->url,
        .method = u"PROPFIND"_s,
        .body = R"(<?xml version="1.0" encoding="utf-8" ?><D:propfind xmlns:D="DAV:"><D:prop>)"
                R"(<D:lockdiscovery/></D:prop></D:propfind>)"};
    request.headers.set(u"Depth"_s, u"0"_s);
    request.headers.set(u"Content-Type"_s, u"application/xml; charset=\"utf-8\""_s);
    const auto looking = make<KTNSURLDownload>(request);
    looking->setTrustedHosts(trustedHosts);
    const QByteArray present = looking->getSynchronousData();
    if (looking->response().status == 0)
        return looking->error();
    if (!lock.isEmpty() && present.contains(lock.toUtf8()))
        return {};
    upload->headers.remove(u"If"_s);
    // Not all servers heed it.
    upload->headers.set(u"If-None-Match"_s, u"*"_s);
    return looking->response().status == 207
               ? Error::cocoa(CocoaError::FileWriteFileExists, upload->url.path())
               : Error();
}

/// Whoever took the lock doesn't run any more, and it would keep everybody out for an hour.
void unlock(const Url &url, const QString &lock, const QStringList &trustedHosts) {
    if (lock.isEmpty())
        return;
    HttpRequest request = {.url = url, .method = u"UNLOCK"_s};
    request.headers.set(u"Lock-Token"_s, u'<' + lock + u'>');
    const auto unlocking = make<KTNSURLDownload>(request);
    unlocking->setTrustedHosts(trustedHosts);
    unlocking->getSynchronousData();
}
} // namespace

QString Manager::sessionIdentifierForTransfer(const BackgroundTransfer &transfer) {
    QStringList members;
    const auto add = [&](const char *key, const QString &value) {
        members << quoted(QString::fromLatin1(key)) + u':' + quoted(value);
    };
    add("class", transfer.className);
    add("operation", transfer.operationType == BackgroundTransfer::Download ? u"download"_s
                     : transfer.operationType == BackgroundTransfer::Upload ? u"upload"_s
                                                                            : u"unknown"_s);
    add("user", transfer.user);
    add("local", KT_relativePathAndIdentifier(transfer.localURL));
    add("remote", KT_absoluteStringWithoutCredentials(transfer.remoteURL));
    if (transfer.originalLocalURL && transfer.originalLocalURL != transfer.localURL)
        add("originalLocal", KT_relativePathAndIdentifier(transfer.originalLocalURL));
    if (!transfer.info.isNull())
        add("info", transfer.info);
    return u'{' + members.join(u',') + u'}';
}

void Manager::sessionWillStartWithIdentifier(const QString &identifier) {
    const std::lock_guard lock(sessions().mutex);
    sessions().interrupted.removeAll(identifier);
    if (identifier.isNull() || sessions().identifiers.contains(identifier))
        return;
    sessions().identifiers << identifier;
    sessions().note();
}

void Manager::sessionDidStopWithIdentifier(const QString &identifier) {
    if (identifier.isNull())
        return;
    TransferJournal::remove(identifier);
    const std::lock_guard lock(sessions().mutex);
    if (sessions().identifiers.removeAll(identifier) > 0)
        sessions().note();
    sessions().managers.remove(identifier);
}

QStringList Manager::sessionIdentifiers() {
    const std::lock_guard lock(sessions().mutex);
    return sessions().identifiers;
}

QList<Manager::Pointer> Manager::restoredSessionManagers() {
    const std::lock_guard lock(sessions().mutex);
    return sessions().managers.values();
}

void Manager::restoreSessionsWithCompletionHandler(const Handler &handler) {
    QStringList identifiers;
    {
        const std::lock_guard lock(sessions().mutex);
        if (!std::exchange(sessions().restored, true))
            identifiers = sessions().interrupted;
        else
            return handler ? handler() : void();
    }
    const auto end = [handler, date = Date::now()] {
        if (handler)
            handler();
        removeAllTemporaryItemsSince(date);
    };
    if (identifiers.isEmpty())
        return end();
    const auto left = std::make_shared<std::atomic<qsizetype>>(identifiers.size());
    const auto endOne = [left, end] {
        if (--*left == 0)
            MainLoop::shared().post(end);
    };
    for (const QString &identifier : identifiers) {
        if (restorationManagerWithSessionIdentifier(identifier, endOne))
            continue;
        // Nobody could ever end this one.
        sessionDidStopWithIdentifier(identifier);
        endOne();
    }
}

void Manager::restoreSessionWithIdentifier(const QString &identifier, const Handler &completionHandler) {
    {
        const std::lock_guard lock(sessions().mutex);
        for (const Pointer &manager : std::as_const(sessions().managers))
            if (!manager->m_info.isEmpty() && manager->m_info == identifier) {
                const std::lock_guard managerLock(manager->monitor());
                manager->m_completionHandler = inTurn(completionHandler, manager->m_completionHandler);
                return;
            }
    }
    if (!restorationManagerWithSessionIdentifier(identifier, completionHandler) && completionHandler)
        completionHandler();
}

Manager::Pointer Manager::restorationManagerWithSessionIdentifier(
    const QString &identifier, const Handler &addingCompletionHandler) {
    const auto known = [&] {
        const Pointer manager = sessions().managers.value(identifier);
        if (manager) {
            const std::lock_guard lock(manager->monitor());
            manager->m_completionHandler = inTurn(manager->m_completionHandler, addingCompletionHandler);
        }
        return manager;
    };
    std::function<Pointer()> factory;
    {
        const std::lock_guard lock(sessions().mutex);
        if (const Pointer manager = known())
            return manager;
        factory = sessions().factory;
    }
    // The application's own class may need other locks for this.
    const Pointer manager = factory();
    if (!manager->init(identifier, addingCompletionHandler))
        return nullptr;
    {
        const std::lock_guard lock(sessions().mutex);
        if (const Pointer earlier = known())
            return earlier;
        sessions().managers.insert(identifier, manager);
    }
    manager->startHandlingEvents();
    return manager;
}

void Manager::cancelAllSessions() {
    QList<Pointer> managers;
    {
        const std::lock_guard lock(sessions().mutex);
        managers = sessions().managers.values();
        for (const QString &identifier : std::as_const(sessions().identifiers))
            TransferJournal::remove(identifier);
        sessions().identifiers.clear();
        sessions().managers.clear();
        sessions().note();
    }
    for (const Pointer &manager : managers)
        manager->progress()->cancel();
    removeAllTemporaryItemsSince({});
}

void Manager::setFactory(std::function<Pointer()> factory) {
    const std::lock_guard lock(sessions().mutex);
    sessions().factory = std::move(factory);
}

void Manager::setTaskStartingHandler(TaskStartingHandler handler) {
    const std::lock_guard lock(sessions().mutex);
    sessions().taskStartingHandler = std::move(handler);
}

Manager::TaskStartingHandler Manager::taskStartingHandler() {
    const std::lock_guard lock(sessions().mutex);
    return sessions().taskStartingHandler;
}

void Manager::taskWillStart(BackgroundTransfer transfer) {
    if (transfer.operationType == BackgroundTransfer::Unknown && transfer.task)
        transfer.operationType =
            transfer.task->isDownload() ? BackgroundTransfer::Download : BackgroundTransfer::Upload;
    if (const auto handler = taskStartingHandler())
        handler(transfer);
}

bool Manager::setValuesForSessionIdentifier(const QString &identifier) {
    const QJsonObject values = QJsonDocument::fromJson(identifier.toUtf8()).object();
    m_sessionIdentifier = identifier;
    m_relatedClassName = values["class"].toString();
    const QString operation = values["operation"].toString();
    m_type = operation == u"download" ? BackgroundTransfer::Download
             : operation == u"upload" ? BackgroundTransfer::Upload
                                      : BackgroundTransfer::Unknown;
    m_userIdentifier = values["user"].toString();
    m_info = values["info"].toString();
    if (values["local"].isString())
        m_localURL = KT_URLWithRelativePathAndIdentifier(values["local"].toString());
    m_originalLocalURL = values["originalLocal"].isString()
                             ? KT_URLWithRelativePathAndIdentifier(values["originalLocal"].toString())
                             : m_localURL;
    m_remoteURL = Url::fromString(values["remote"].toString());
    m_logger = loggerForRelatedClassName(m_relatedClassName);
    return !m_relatedClassName.isEmpty();
}

bool Manager::init(const QString &sessionIdentifier, const Handler &completionHandler) {
    if (!setValuesForSessionIdentifier(sessionIdentifier))
        return false;
    m_completionHandler = completionHandler;
    const QString name = m_originalLocalURL.lastPathComponent();
    m_progress = m_type == BackgroundTransfer::Download ? KTNSProgress::downloadingProgress(name)
                                                        : KTNSProgress::uploadingProgress(name);
    m_progress->setProgressProcessorDelegate(sharedFrom(this));
    m_progress->setCancelable(true);
    return true;
}

void Manager::startHandlingEvents() {
    if (m_logger)
        m_logger->info("-------- Continuing background session to %@ --------",
            KT_absoluteStringWithoutCredentials(m_remoteURL));
    const auto entry = TransferJournal::takeOnce(m_sessionIdentifier);
    if (m_progress->isCanceled() || !entry) {
        // The transfer had ended before the program did.
        removeTemporaryFiles();
        informDidCompleteIfNeeded();
        return;
    }
    m_progress->setDisplaysNetworkActivity(true);
    sessionWillStartWithIdentifier(m_sessionIdentifier);
    const auto end = [this](UrlError::Code code) {
        didCompleteWithError(Error::url(code));
        informDidCompleteIfNeeded();
    };
    const bool isWhole =
        (entry->method == u"GET" && entry->destination) || (entry->method == u"PUT" && entry->bodyFile);
    if (entry->address.isEmpty() || !isWhole)
        return end(UrlError::NetworkConnectionLost);
    const Url account = serviceURLForSessionIdentifier(m_sessionIdentifier);
    if (!account)
        return end(UrlError::UserAuthenticationRequired);
    // Getting a token and asking the server what it understands may take a while.
    DispatchQueue::global()->async(
        [self = sharedFrom(this), entry, account] { self->transferAnew(*entry, account); });
}

void Manager::transferAnew(const TransferJournal::Entry &entry, const Url &account) {
    HttpRequest request = {
        .url = Url::fromString(entry.address), .method = entry.method, .headers = entry.headers};
    const QString lock = lockOf(request);
    Error error = authorize(&request, account);
    if (!error)
        error = keepOthersFile(&request, lock, entry.trustedHosts);
    if (error) {
        didCompleteWithError(error);
        informDidCompleteIfNeeded();
        return;
    }
    // Without an identifier it isn't recorded again: a second interruption ends it.
    const auto transfer = make<KTNSURLDownload>(request, entry.bodyFile, QString(), nullptr, nullptr);
    transfer->setTrustedHosts(entry.trustedHosts);
    {
        const std::lock_guard lock(monitor());
        m_transfer = transfer;
    }
    if (m_progress->isCanceled())
        transfer->cancel();
    const Observation following = transfer->progress()->observe(
        KTNSProgressKey, [progress = m_progress, source = transfer->progress().get()](const Change &) {
            progress->setMaxProgress(source->maxProgress());
            progress->setCurrentProgress(source->currentProgress());
        });
    if (entry.destination)
        transfer->startDownloadToDestination(entry.destination, KTNSURLDownload::Always, true);
    else
        processDownloadedData(transfer->getSynchronousData());
    unlock(request.url, lock, entry.trustedHosts);
    didCompleteWithError(transfer->error());
    informDidCompleteIfNeeded();
}

void Manager::didCompleteWithError(const Error &error) {
    if (error && m_logger)
        m_logger->error("Background error: %@", error.localizedDescription());
    else if (m_logger && m_transfer)
        m_logger->debug("Finished loading (background response: %d)", m_transfer->response().status);
    m_progress->setProgressFinishedWithError(error);
    if (m_logger)
        m_logger->info("-------- Finished session (background) %@ --------",
            KT_absoluteStringWithoutCredentials(remoteURL()));
    removeTemporaryFiles();
}

Url Manager::remoteURL() const {
    const std::lock_guard lock(monitor());
    return m_remoteURL;
}

void Manager::removeTemporaryFiles() const {
    if (m_type == BackgroundTransfer::Download)
        return;
    FileManager &files = FileManager::defaultManager();
    if (isTemporaryCopy(m_localURL))
        files.removeItem(m_localURL.path());
    const QString name = u'/' + temporaryBodyNameForSessionIdentifier(m_sessionIdentifier);
    files.removeItem(Containers::temporary() + name);
    if (const QString caches = sharedCachesPath(); !caches.isEmpty())
        files.removeItem(caches + name);
}

void Manager::informDidCompleteIfNeeded() {
    MainLoop::shared().post([self = sharedFrom(this)] {
        Handler handler;
        {
            const std::lock_guard lock(self->monitor());
            if (std::exchange(self->m_calledCompletionHandler, true))
                return;
        }
        self->m_progress->progressFinished();
        sessionDidStopWithIdentifier(self->m_sessionIdentifier);
        {
            const std::lock_guard lock(self->monitor());
            handler = std::exchange(self->m_completionHandler, {});
        }
        if (handler)
            MainLoop::shared().post(handler);
    });
}

void Manager::stopProcessingProgress(const KTNSProgress::Pointer &) {
    std::shared_ptr<KTNSURLDownload> transfer;
    {
        const std::lock_guard lock(monitor());
        transfer = m_transfer;
    }
    if (transfer)
        transfer->cancel();
}
