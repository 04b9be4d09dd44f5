#pragma once

#include "InHouseLibrary/Storage/KTNSURLDownload.h"
#include "InHouseLibrary/Storage/TransferJournal.h"
#include "Platform/Kernel/Date.h"

#include <optional>

inline const QString KTNSURLSessionRestorationManagerTemporaryFolderName =
    QStringLiteral("KTNSURLSessionRestorationManager");

// Who runs a transfer, as its identifier names it.
inline const QString KTNSURLSessionRestorationManagerRelatedClassWebDAV =
    QStringLiteral("KTNSFileManagerWebDAV");
inline const QString KTNSURLSessionRestorationManagerRelatedClassOneDrive =
    QStringLiteral("KTNSFileManagerOneDrive");
inline const QString KTNSURLSessionRestorationManagerRelatedClassBox = QStringLiteral("BoxAPIOperation");
inline const QString KTNSURLSessionRestorationManagerRelatedClassDropbox = QStringLiteral("DropboxRequest");
inline const QString KTNSURLSessionRestorationManagerRelatedClassGoogleDriveSession =
    QStringLiteral("GoogleDriveFetcher");

inline const QString KTNSURLSessionRestorationManagerIdentifiersKey =
    QStringLiteral("KTNSURLSessionRestorationManagerIdentifiers");

/// An account, as far as its transfers need it.
struct TransferAccount {
    QString typeIdentifier, username;
    /// As the user has entered it: host, port and folder.
    QString serverAddress;
    /// With the account's login.
    Url serviceURL;
};

/// Ends what the last run of the program has begun to transfer; each object stands for one such transfer.
///
/// A transfer's identifier is a line of JSON that tells who runs it, for whom, from where and to where. It is
/// on record while the transfer runs. At the next launch, a file that was being sent with PUT or fetched with
/// GET by a KTNSURLDownload is transferred anew, once, if its account is still there; everything else ends
/// with an error.
///
/// The class also knows where transfers keep their files, and what it shares with the application's other
/// programs.
class KTNSURLSessionRestorationManager : public Object, public KTNSProgressProcessorDelegate {
public:
    using Pointer = std::shared_ptr<KTNSURLSessionRestorationManager>;
    using Handler = std::function<void()>;
    enum OperationType : quint64 { Unknown = 0, Download = 1, Upload = 2 };

    /// `originalLocalURL` is the file that a temporary copy was made of. No URL's user or password is kept.
    static QString sessionIdentifierForClassName(const QString &className, quint64 operationType,
        const Url &localURL, const Url &originalLocalURL, const Url &remoteURL, const QString &user,
        const QString &info = {});
    // Called around each transfer; null identifiers are ignored.
    static void sessionWillStartWithIdentifier(const QString &identifier);
    static void sessionDidStopWithIdentifier(const QString &identifier);
    static QStringList sessionIdentifiers();
    static QList<Pointer> restoredSessionManagers();

    /// At launch. The handler comes on the main thread once all transfers have ended; at once when there are
    /// none. Only the first call restores.
    static void restoreSessionsWithCompletionHandler(const Handler &handler = {});
    /// For events of a transfer that came while the program didn't run; the handler comes once it has ended,
    /// at once when it isn't known. A service may name the transfer by the `info` that it was recorded with.
    static void restoreSessionWithIdentifier(const QString &identifier, const Handler &completionHandler);
    /// Null for a text that is no identifier; the handler then isn't called.
    static Pointer restorationManagerWithSessionIdentifier(
        const QString &identifier, const Handler &addingCompletionHandler = {});
    static void cancelAllSessions();
    /// Makes the objects, so that the application can have its own class.
    static void setFactory(std::function<Pointer()> factory);

    // What the accounts provide. Both are asked when a transfer begins anew.
    using AccountList = std::function<QList<TransferAccount>()>;
    static void setAccountList(AccountList list);
    /// Adds to the request what its service demands, such as a fresh token, or tells why it can't; `account`
    /// is the service URL. It may take its time. WebDAV has one already.
    using Authorizer = std::function<Error(HttpRequest *request, const Url &account)>;
    static void setAuthorizer(const QString &relatedClassName, Authorizer authorizer);

    /// Null for an unknown class.
    static QString accountTypeIdentifierForRelatedClassName(const QString &className);
    /// Null for a class whose transfers aren't logged.
    static std::shared_ptr<KTNSLogger> loggerForRelatedClassName(const QString &className);
    static std::optional<TransferAccount> accountForSessionIdentifier(const QString &identifier);
    /// The remote file's address with the account's login; null without an account.
    static Url serviceURLForSessionIdentifier(const QString &identifier);

    using TaskStartingHandler =
        std::function<void(const std::shared_ptr<HttpTransfer> &task, const QString &className,
            quint64 operationType, const Url &localURL, const Url &originalLocalURL, const Url &remoteURL,
            const QString &user, const QString &info, const KTNSProgress::Pointer &progress)>;
    static void setTaskStartingHandler(TaskStartingHandler handler);
    static TaskStartingHandler taskStartingHandler();
    static void taskWillStart(const std::shared_ptr<HttpTransfer> &task, const QString &className,
        quint64 operationType, const Url &localURL, const Url &originalLocalURL, const Url &remoteURL,
        const QString &user, const QString &info, const KTNSProgress::Pointer &progress);
    static void taskWillStart(
        const std::shared_ptr<HttpTransfer> &task, const QString &className, const Url &localURL);
    static void taskDidStop(const std::shared_ptr<HttpTransfer> &) {}

    /// False for a text that is no identifier.
    virtual bool init(const QString &sessionIdentifier, const Handler &completionHandler);
    /// The transfer has ended, as `progress` tells.
    virtual void didCompleteWithError(const Error &error);
    /// Takes the created file's identifier, where the service names files so, from its answer to an upload.
    void processDownloadedData(const QByteArray &data);
    void stopProcessingProgress(const KTNSProgress::Pointer &progress) override;

    QString sessionIdentifier() const { return m_sessionIdentifier; }
    QString relatedClassName() const { return m_relatedClassName; }
    quint64 type() const { return m_type; }
    Url localURL() const { return m_localURL; }
    Url originalLocalURL() const { return m_originalLocalURL; }
    Url remoteURL() const;
    QString userIdentifier() const { return m_userIdentifier; }
    QString info() const { return m_info; }
    KTNSProgress::Pointer progress() const { return m_progress; }

    /// Names the container that the programs of one application share; empty without one.
    static QString sharedContainerIdentifier();
    static void setSharedContainerIdentifier(const QString &identifier);
    static void setDefaultSharedContainerIdentifier();

    /// The caches of that container; null without one.
    static QString sharedCachesPath();

    /// The folder for copies of files that are being sent. It exists when answered.
    static Url temporaryFolderURL() { return temporaryFolderURLInSharedContainer(false); }
    static Url temporaryFolderURLInSharedContainer(bool inSharedContainer);
    /// A new name there for a copy of the file.
    static Url temporaryURLForItemAtURL(const Url &url);
    /// The file in which the Box client keeps the body of an upload.
    static QString temporaryBodyNameForSessionIdentifier(const QString &identifier);
    /// Null when the copy fails.
    static Url temporaryCopyOfItemAtURL(const Url &url);
    /// Removes what is older, or everything without a date, in the background.
    static void removeAllTemporaryItemsSince(const std::optional<Date> &date);

private:
    bool setValuesForSessionIdentifier(const QString &identifier);
    void startHandlingEvents();
    std::optional<TransferAccount> account() const;
    Error authorize(HttpRequest *request, const Url &account) const;
    void transferAnew(const TransferJournal::Entry &entry, const Url &account);
    void removeTemporaryFiles() const;
    void informDidCompleteIfNeeded();

    QString m_sessionIdentifier, m_relatedClassName, m_userIdentifier, m_info;
    quint64 m_type = Unknown;
    Url m_localURL, m_originalLocalURL;
    KTNSProgress::Pointer m_progress;
    std::shared_ptr<KTNSLogger> m_logger;
    // Guarded by the monitor.
    Url m_remoteURL;
    std::shared_ptr<KTNSURLDownload> m_transfer;
    Handler m_completionHandler;
    bool m_calledCompletionHandler = false;
};
