#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Network/KTNSNetworkReachability.h"
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "InHouseLibrary/Storage/Transfers/KnownPlaces.h"
#include "InHouseLibrary/Storage/Transfers/TransferJournal.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/HttpDate.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"

namespace {
constexpr double longestWaitOfMainThread = 5;
constexpr qint64 largestUnasked = 256 << 10;

/// Servers that have shown, since the program's start, that they understand "100-continue".
KnownPlaces &continuingServers() {
    static auto &servers = *new KnownPlaces(KnownPlaces::Kind::Servers);
    return servers;
}

const QByteArray probeBody =
    R"(<?xml version="1.0" encoding="utf-8" ?><D:propfind xmlns:D="DAV:"><D:prop><D:getlastmodified/>)"
    R"(<D:creationdate/><D:getcontentlength/><D:resourcetype/></D:prop></D:propfind>)";
} // namespace

void KTNSURLDownload::init(const HttpRequest &request, const Url &bodyContentURL,
    const QString &sessionIdentifier, const Delegate &delegate, const KTNSProgress::Pointer &progress) {
    m_request = request;
    m_bodyContentURL = bodyContentURL;
    m_sessionIdentifier = sessionIdentifier;
    m_delegate = delegate;
    m_progress = progress ? progress : KTNSProgress::progress();
    m_progress->setCancelable(true);
    m_progress->setProgressProcessorDelegate(sharedFrom(this));
}

KTNSURLDownload::~KTNSURLDownload() {
    if (!m_progress)
        return;
    m_progress->setProgressProcessorDelegate(nullptr);
    m_progress->progressFinished();
}

const std::shared_ptr<KTNSLogger> &KTNSURLDownload::logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"KTNSURLDownload"_s);
    return logger;
}

const DatePattern &KTNSURLDownload::headerDateFormatter() {
    static const DatePattern formatter(
        u"EEE,' 'dd' 'MMM' 'yyyy' 'HH:mm:ss' 'zzz"_s, u"en_US_POSIX"_s, u"UTC"_s);
    return formatter;
}

bool KTNSURLDownload::claimStart() {
    const std::lock_guard lock(monitor());
    if (!std::exchange(m_started, true))
        return true;
    systemLog("KTLibrary: KTNSURLDonwload: download already in progress");
    return false;
}

QByteArray KTNSURLDownload::getSynchronousData() {
    if (!claimStart())
        return {};
    start(true);
    m_progress->waitForFinishWithTimeout();
    const QByteArray result = data();
    return result.isNull() ? QByteArray("") : result;
}

QByteArray KTNSURLDownload::getSynchronousDataForRequest(
    const HttpRequest &request, const KTNSProgress::Pointer &progress) {
    return make<KTNSURLDownload>(request, Url(), QString(), nullptr, progress)->getSynchronousData();
}

void KTNSURLDownload::getDataWithHandler(std::function<void(const QByteArray &, const Error &)> handler) {
    if (!claimStart())
        return;
    m_progress->addProgressListeningBlock(
        [self = sharedFrom(this), handler = std::move(handler)](const KTNSProgress::Pointer &progress) {
            if (const Error error = progress->error())
                handler({}, error);
            else
                handler(self->data(), {});
        });
    start(false);
}

void KTNSURLDownload::startDownloadToDestination(
    const Url &destination, qint64 overwriteMode, bool synchronous) {
    if (!claimStart())
        return;
    FileManager &files = FileManager::defaultManager();
    {
        const std::lock_guard lock(monitor());
        m_destinationURL = destination;
        const QVariant date =
            files.attributesOfItem(destination.path()).value(FileAttribute::modificationDate);
        if (overwriteMode == IfModified && date.isValid()) {
            // The names of that time zone differ; HTTP knows this one.
            const QString text = headerDateFormatter().text(date.value<Date>()).replace(u"UTC"_s, u"GMT"_s);
            m_request.headers.set(u"If-Modified-Since"_s, text);
        }
    }
    if (overwriteMode == KeepExisting && files.fileExists(destination.path())) {
        m_progress->setProgressFinishedWithError();
        return;
    }
    start(synchronous);
    if (synchronous)
        m_progress->waitForFinishWithTimeout();
}

void KTNSURLDownload::cancel() {
    logger()->info("Canceling connection");
    std::shared_ptr<HttpTransfer> task;
    {
        const std::lock_guard lock(monitor());
        m_cancelled = true;
        task = m_sessionTask;
    }
    if (task)
        task->cancel();
    if (!m_progress->isCanceled())
        m_progress->cancel();
}

bool KTNSURLDownload::prepareBodyFile(QString *path) {
    if (!m_bodyContentURL)
        return true;
    if (!KT_isUbiquitous(m_bodyContentURL)) {
        *path = m_bodyContentURL.path();
        return true;
    }
    // The cloud may take the file away while it is sent.
    const Url copy = KTNSURLSessionRestorationManager::temporaryCopyOfItemAtURL(m_bodyContentURL);
    if (!copy)
        return false;
    *path = copy.path();
    m_progress->addProgressListeningBlock(
        [copy](const KTNSProgress::Pointer &) { FileManager::defaultManager().removeItem(copy.path()); });
    return true;
}

bool KTNSURLDownload::adopt(const std::shared_ptr<HttpTransfer> &task) {
    const std::lock_guard lock(monitor());
    if (m_cancelled || m_progress->isCanceled())
        return false;
    m_sessionTask = task;
    return true;
}

bool KTNSURLDownload::serverUnderstandsContinue(const HttpRequest &request) {
    if (continuingServers().contains(request.url))
        return true;
    HttpTransferOptions options = {.request = request, .highestWantedStatus = 999, .logsIn = false};
    options.request.method = u"PROPFIND"_s;
    options.request.headers.set(u"Expect"_s, u"100-continue"_s);
    options.request.headers.set(u"Depth"_s, u"0"_s);
    options.request.headers.set(u"Content-Type"_s, u"application/xml; charset=\"utf-8\""_s);
    options.request.body = probeBody;

    struct Answer {
        Semaphore arrived;
        int status = 0;
        bool failed = false;
    };
    const auto answer = std::make_shared<Answer>();
    const auto task = HttpTransfer::create(
        options, {
                     .response = [answer](const HttpResponse &response) { answer->status = response.status; },
                     .finished =
                         [answer](const Error &error, const QByteArray &) {
                             answer->failed = static_cast<bool>(error);
                             answer->arrived.signal();
                         },
                 });
    if (!adopt(task))
        return false;
    task->resume();
    answer->arrived.wait();
    const int status = answer->status;
    const bool understands =
        !answer->failed && (status < 400 || status == 401 || status == 403 || status == 404);
    if (understands)
        continuingServers().add(request.url);
    return understands;
}

void KTNSURLDownload::start(bool synchronous) {
    {
        const std::lock_guard lock(monitor());
        double &timeout = m_request.timeoutSeconds;
        if (MainLoop::shared().isMainThread() && (timeout <= 0 || timeout > longestWaitOfMainThread))
            timeout = longestWaitOfMainThread;
    }
    recordForNextLaunch(request());
    if (synchronous)
        return setupAndStartDownload();
    // Getting the body from the cloud and asking the server what it understands may take a while.
    DispatchQueue::global()->async([self = sharedFrom(this)] { self->setupAndStartDownload(); });
}

void KTNSURLDownload::setupAndStartDownload() {
    const auto self = sharedFrom(this);
    HttpTransferOptions options;
    QString bodyFile;
    if (!prepareBodyFile(&bodyFile)) {
        didComplete(Error(KTNSURLDownloadErrorDomain, 30, u"Error creating URL task"_s));
        return;
    }
    if (m_sessionIdentifier.isEmpty())
        m_progress->setBackgroundTask(true);

    HttpRequest request = this->request();
    if (!bodyFile.isEmpty()) {
        options.body = {{.file = bodyFile}};
        // A small file is there before the server's answer to the question would be.
        if (FileManager::defaultManager().attributesOfItem(bodyFile).value(FileAttribute::size).toLongLong() >
                largestUnasked &&
            serverUnderstandsContinue(request))
            request.headers.set(u"Expect"_s, u"100-continue"_s);
    }
    {
        const std::lock_guard lock(monitor());
        m_request = request;
        options.destinationFile = m_destinationURL.path();
        options.isDestinationPrivate = m_isDestinationPrivate;
        options.mostBytesInFile = m_mostBytes;
        options.trustedHosts = m_trustedHosts;
        options.clientCertificates = m_clientCredentials;
    }
    options.request = request;
    options.highestWantedStatus = highestWantedStatus();

    const QString address = KT_absoluteStringWithoutCredentials(request.url);
    logger()->info("-------- Starting session task to %@ (method %@, timeout %d, cache %d) --------", address,
        request.method, static_cast<int>(request.timeoutSeconds), static_cast<int>(request.cachePolicy));
    if (m_showNetworkActivity)
        KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStart(self);
    m_progress->addProgressListeningBlock(
        [address, weak = std::weak_ptr(self)](const KTNSProgress::Pointer &) {
            const auto transfer = weak.lock();
            if (transfer && transfer->m_showNetworkActivity)
                KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStop(transfer);
            logger()->info("-------- Finished session task %@ --------", address);
        });
    const auto task = HttpTransfer::create(
        options, {
                     .loggingIn =
                         [](const QString &host, const QString &method) {
                             logger()->debug("Authentifying (%@ %@)", host, method);
                         },
                     .response = [self](const HttpResponse &response) { self->didReceiveResponse(response); },
                     .progress = [self](const HttpTransfer::Counts &counts) { self->didProgress(counts); },
                     .finished =
                         [self](const Error &error, const QByteArray &data) {
                             {
                                 const std::lock_guard lock(self->monitor());
                                 if (self->m_destinationURL.isNull())
                                     self->m_data = data.isNull() ? QByteArray("") : data;
                             }
                             // An unwanted answer was reported when it came.
                             const bool isRefused = self->isUnwanted(self->response());
                             self->didComplete(isRefused ? Error::url(UrlError::Cancelled) : error);
                         },
                 });
    if (!adopt(task)) {
        didComplete(Error::url(UrlError::Cancelled));
        return;
    }
    if (const auto delegate = m_delegate.lock())
        delegate->URLDownloadDidBegin(self);
    task->resume();
}

void KTNSURLDownload::didReceiveResponse(const HttpResponse &response) {
    {
        const std::lock_guard lock(monitor());
        m_response = response;
    }
    if (const auto delegate = m_delegate.lock())
        delegate->URLDownloadDidReceiveResponse(sharedFrom(this), response);
    logger()->debug("Received response %d", response.status);
    if (!isUnwanted(response))
        return;
    // Nobody cancelled the operation, whose next step may well succeed.
    if (const auto task = sessionTask())
        task->cancel();
    didComplete(Error(KTNSURLDownloadErrorDomain, 1,
        format("%@ (%ld)", localizedTextForHttpStatus(response.status), static_cast<long>(response.status)),
        {{KTNSURLDownloadStatusKey, response.status}}));
}

void KTNSURLDownload::didProgress(const HttpTransfer::Counts &counts) {
    m_sentBytes = counts.sent;
    const HttpResponse answer = response();
    const qint64 expected = std::max<qint64>(0, answer.expectedContentLength);
    const qint64 total = std::max<qint64>(1, counts.toSend + expected);
    if (m_progress->maxProgress() != static_cast<float>(total))
        m_progress->setMaxProgress(static_cast<float>(total));
    m_progress->setCurrentProgress(static_cast<float>(counts.sent + counts.received));
    if (!answer)
        logger()->debug("Sending body %.2f%% (%ld B)",
            100.0 * static_cast<double>(counts.sent) /
                static_cast<double>(std::max<qint64>(1, counts.toSend)),
            counts.sent);
    else if (expected > 0)
        logger()->debug("Received data %.2f%%",
            100.0 * static_cast<double>(counts.received) / static_cast<double>(expected));
    else
        logger()->debug("Received data %.2f", static_cast<double>(counts.received));
}

void KTNSURLDownload::recordForNextLaunch(const HttpRequest &request) {
    if (m_sessionIdentifier.isEmpty())
        return;
    TransferJournal::Entry entry;
    entry.method = request.method;
    // A query may hold a token, which must not be kept.
    if (request.url.query().isNull() && request.body.isEmpty())
        entry.address = KT_absoluteStringWithoutCredentials(request.url);
    // The server may have locked the file for this request. No other header is known to be free of secrets.
    for (const char *name : {"Content-Type", "If", "If-None-Match", "Overwrite"})
        if (const QString header = QString::fromLatin1(name); request.headers.contains(header))
            entry.headers.set(header, request.headers.value(header));
    entry.bodyFile = m_bodyContentURL;
    entry.destination = destinationURL();
    entry.trustedHosts = trustedHosts();
    TransferJournal::add(m_sessionIdentifier, entry);
}

void KTNSURLDownload::didComplete(const Error &error) {
    const auto delegate = m_delegate.lock();
    const HttpRequest request = this->request();
    // The second time, the caller may have begun the same transfer again.
    if (!std::exchange(m_hasCompleted, true)) {
        if (!m_sessionIdentifier.isEmpty())
            TransferJournal::remove(m_sessionIdentifier);
        // Who finds a file takes it for what the server has now.
        const QString file = destinationURL().path();
        bool isFolder = false;
        if (error && error.domain() != CocoaErrorDomain && m_deletesFileUponFailure &&
            FileManager::defaultManager().fileExists(file, &isFolder) && !isFolder)
            FileManager::defaultManager().removeItem(file);
    }
    logger()->debug("Total bytes sent %lld", m_sentBytes.load());
    if (error) {
        if (logger()->loggingMessagesForLevel(KTNSLogLevel::error)) {
            logger()->error("Error connecting to %@ : %@", KT_absoluteStringWithoutCredentials(request.url),
                error.localizedDescription());
            const QString host = request.url.host();
            if (const auto reachability = KTNSNetworkReachability::reachabilityWithHostName(host))
                logger()->error(
                    "Reachability of %@: %@", host, reachability->currentReachabilityDescription());
        }
        const bool isFirst = !m_progress->isStopped();
        {
            const std::lock_guard lock(monitor());
            if (m_deletesFileUponFailure)
                m_data.clear();
            if (isFirst)
                m_error = error;
        }
        if (isFirst)
            m_progress->setProgressFailedWithError(error);
        if (delegate)
            delegate->URLDownloadDidFailWithError(sharedFrom(this), error);
        return;
    }
    const HttpResponse answer = response();
    logger()->debug("Finished loading (response: %d)", answer.status);
    const Url destination = destinationURL();
    const auto modified = readHttpDate(answer.headers.value(u"Last-Modified"_s));
    if (destination && modified)
        FileManager::defaultManager().setAttributes(
            {{FileAttribute::modificationDate, QVariant::fromValue(*modified)}}, destination.path());
    m_progress->setProgressFinishedWithError();
    if (delegate)
        delegate->URLDownloadDidFinish(sharedFrom(this));
}
