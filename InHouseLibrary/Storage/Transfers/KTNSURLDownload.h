#pragma once

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Network/HttpTransfer.h"

class KTNSURLDownload;

inline const QString KTNSURLDownloadErrorDomain = u"KTNSURLDownloadErrorDomain"_s;
/// In the user info of an error: the status that the server has refused with.
inline const QString KTNSURLDownloadStatusKey = u"HttpStatus"_s;

/// Hears of a transfer, never on the main thread unless that one waits for the transfer. Whoever waits for it
/// may go on before the last call comes.
class KTNSURLDownloadDelegate {
public:
    using Transfer = std::shared_ptr<KTNSURLDownload>;
    virtual ~KTNSURLDownloadDelegate() = default;
    virtual void URLDownloadDidBegin(const Transfer &) {}
    virtual void URLDownloadDidReceiveResponse(const Transfer &, const HttpResponse &) {}
    virtual void URLDownloadDidFinish(const Transfer &) {}
    /// Comes twice for an answer that tells of a failure: for the failure, and for the end of the transfer.
    virtual void URLDownloadDidFailWithError(const Transfer &, const Error &) {}
};

/// A delegate made of blocks. The transfer holds it weakly: whoever makes it keeps it.
class KTNSURLDownloadBlockDelegate : public Object, public KTNSURLDownloadDelegate {
public:
    void setDidBeginHandler(std::function<void(const Transfer &)> handler) {
        m_didBegin = std::move(handler);
    }
    void setDidReceiveResponseHandler(std::function<void(const Transfer &, const HttpResponse &)> handler) {
        m_didReceiveResponse = std::move(handler);
    }
    void setDidFinishHandler(std::function<void(const Transfer &)> handler) {
        m_didFinish = std::move(handler);
    }
    void setDidFailHandler(std::function<void(const Transfer &, const Error &)> handler) {
        m_didFail = std::move(handler);
    }

    void URLDownloadDidBegin(const Transfer &transfer) override {
        if (m_didBegin)
            m_didBegin(transfer);
    }
    void URLDownloadDidReceiveResponse(const Transfer &transfer, const HttpResponse &response) override {
        if (m_didReceiveResponse)
            m_didReceiveResponse(transfer, response);
    }
    void URLDownloadDidFinish(const Transfer &transfer) override {
        if (m_didFinish)
            m_didFinish(transfer);
    }
    void URLDownloadDidFailWithError(const Transfer &transfer, const Error &error) override {
        if (m_didFail)
            m_didFail(transfer, error);
    }

private:
    std::function<void(const Transfer &)> m_didBegin, m_didFinish;
    std::function<void(const Transfer &, const HttpResponse &)> m_didReceiveResponse;
    std::function<void(const Transfer &, const Error &)> m_didFail;
};

/// One HTTP request: its answer goes to memory or into a file, its body may come from a file.
///
/// It runs once, and lives until it has ended. Any thread may start it, wait for it and cancel it; on the
/// main thread it gives up after 5 seconds without an answer. The user and password in the request's address
/// answer a demand for a login from the server of that address, and from no other.
class KTNSURLDownload : public Object, public KTNSProgressProcessorDelegate {
public:
    using Delegate = std::shared_ptr<KTNSURLDownloadDelegate>;
    enum OverwriteMode : qint64 {
        /// Nothing is sent when the file exists.
        KeepExisting = 0,
        /// Only when the server's is newer.
        IfModified = 1,
        Always = 2,
    };

    void init(const HttpRequest &request, const Delegate &delegate = nullptr) {
        init(request, {}, {}, delegate, nullptr);
    }
    void init(const HttpRequest &request, const Url &bodyContentURL, const QString &sessionIdentifier,
        const Delegate &delegate, const KTNSProgress::Pointer &progress);
    ~KTNSURLDownload() override;

    static const std::shared_ptr<KTNSLogger> &logger();
    /// For the dates of HTTP headers.
    static const DatePattern &headerDateFormatter();

    /// Waits for the answer's body: empty on failure, null when the transfer was started before.
    QByteArray getSynchronousData();
    static QByteArray getSynchronousDataForRequest(
        const HttpRequest &request, const KTNSProgress::Pointer &progress = nullptr);
    /// The handler gets the body or an error.
    void getDataWithHandler(std::function<void(const QByteArray &data, const Error &error)> handler);
    /// The file is replaced when the whole body is there. When nothing comes, an old one goes, unless
    /// setDeletesFileUponFailure() keeps it; when the new one can't be written, the old one stays.
    void startDownloadToDestination(const Url &destination, qint64 overwriteMode, bool synchronous);
    void cancel();
    void stopProcessingProgress(const KTNSProgress::Pointer &) override { cancel(); }

    HttpRequest request() const { return locked(m_request); }
    Url bodyContentURL() const { return m_bodyContentURL; }
    Url destinationURL() const { return locked(m_destinationURL); }
    QString sessionIdentifier() const { return m_sessionIdentifier; }
    Delegate delegate() const { return m_delegate.lock(); }
    KTNSProgress::Pointer progress() const { return m_progress; }
    /// Null before the transfer starts.
    std::shared_ptr<HttpTransfer> sessionTask() const { return locked(m_sessionTask); }
    /// The last one received; false when there was none.
    HttpResponse response() const { return locked(m_response); }
    QByteArray data() const { return locked(m_data); }
    Error error() const { return locked(m_error); }

    // To be set before the start.
    bool deletesFileUponFailure() const { return m_deletesFileUponFailure; }
    /// Whether data() forgets the part of a body that came before a failure, and a file from an earlier
    /// transfer goes. No file ever gets a part.
    void setDeletesFileUponFailure(bool deletes) { m_deletesFileUponFailure = deletes; }
    /// Nobody else looks at the file, which needn't be replaced whole then.
    void setDestinationPrivate(bool isPrivate) { m_isDestinationPrivate = isPrivate; }
    /// More than this is an error in a file; 0 for no limit.
    void setMostBytes(qint64 bytes) { m_mostBytes = bytes; }
    bool showNetworkActivity() const { return m_showNetworkActivity; }
    void setShowNetworkActivity(bool show) { m_showNetworkActivity = show; }
    bool accept400Responses() const { return m_accept400Responses; }
    /// Lets the statuses 400 to 499 count as success.
    void setAccept400Responses(bool accept) { m_accept400Responses = accept; }
    QHash<QString, ClientCertificate> clientCredentials() const { return locked(m_clientCredentials); }
    void setClientCredentials(const QHash<QString, ClientCertificate> &credentials) {
        const std::lock_guard lock(monitor());
        m_clientCredentials = credentials;
    }
    QStringList trustedHosts() const { return locked(m_trustedHosts); }
    /// Their certificates are accepted unseen.
    void setTrustedHosts(const QStringList &hosts) {
        const std::lock_guard lock(monitor());
        m_trustedHosts = hosts;
    }

private:
    template <typename Value>
    Value locked(const Value &value) const {
        const std::lock_guard lock(monitor());
        return value;
    }
    int highestWantedStatus() const { return m_accept400Responses ? 499 : 399; }
    bool isUnwanted(const HttpResponse &response) const { return response.status > highestWantedStatus(); }
    bool claimStart();
    void start(bool synchronous);
    void setupAndStartDownload();
    /// False when there is none to send.
    bool prepareBodyFile(QString *path);
    bool serverUnderstandsContinue(const HttpRequest &request);
    /// Makes it the one that cancel() reaches. False when the transfer was cancelled already.
    bool adopt(const std::shared_ptr<HttpTransfer> &task);
    void didReceiveResponse(const HttpResponse &response);
    void didProgress(const HttpTransfer::Counts &counts);
    void didComplete(const Error &error);
    void recordForNextLaunch(const HttpRequest &request);

    QString m_sessionIdentifier;
    Url m_bodyContentURL;
    std::weak_ptr<KTNSURLDownloadDelegate> m_delegate;
    KTNSProgress::Pointer m_progress;
    qint64 m_mostBytes = 0;
    bool m_deletesFileUponFailure = true, m_isDestinationPrivate = false;
    bool m_showNetworkActivity = true;
    bool m_accept400Responses = false;
    bool m_hasCompleted = false;
    std::atomic<qint64> m_sentBytes = 0;
    // Guarded by the monitor.
    HttpRequest m_request;
    Url m_destinationURL;
    std::shared_ptr<HttpTransfer> m_sessionTask;
    HttpResponse m_response;
    QByteArray m_data;
    Error m_error;
    QHash<QString, ClientCertificate> m_clientCredentials;
    QStringList m_trustedHosts;
    bool m_started = false;
    bool m_cancelled = false;
};
