#pragma once

#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "InHouseLibrary/Storage/Transfers/TransferJournal.h"
#include "Platform/Kernel/Date.h"

#include <optional>

inline const QString KTNSURLSessionRestorationManagerTemporaryFolderName =
    u"KTNSURLSessionRestorationManager"_s;

// Who runs a transfer, as its identifier names it.
inline const QString KTNSURLSessionRestorationManagerRelatedClassWebDAV = u"KTNSFileManagerWebDAV"_s;
inline const QString KTNSURLSessionRestorationManagerRelatedClassOneDrive = u"KTNSFileManagerOneDrive"_s;
inline const QString KTNSURLSessionRestorationManagerRelatedClassBox = u"BoxAPIOperation"_s;
inline const QString KTNSURLSessionRestorationManagerRelatedClassDropbox = u"DropboxRequest"_s;
inline const QString KTNSURLSessionRestorationManagerRelatedClassGoogleDriveSession = u"GoogleDriveFetcher"_s;

inline const QString KTNSURLSessionRestorationManagerIdentifiersKey =
    u"KTNSURLSessionRestorationManagerIdentifiers"_s;

/// A transfer, for those who follow it and for the record of it.
struct BackgroundTransfer {
    enum Operation : quint64 { Unknown = 0, Download = 1, Upload = 2 };

    /// Who runs it: the name that a TransferService is registered under.
    QString className;
    quint64 operationType = Unknown;
    Url localURL = {};
    /// The file that a temporary copy was made of, which then is the local one.
    Url originalLocalURL = {};
    Url remoteURL = {};
    QString user = {};
    /// A text for who runs it.
    QString info = {};
    // Not on record.
    std::shared_ptr<HttpTransfer> task = {};
    KTNSProgress::Pointer progress = {};
};

/// An account, as far as its transfers need it.
struct TransferAccount {
    QString typeIdentifier, username;
    /// As the user has entered it: host, port and folder.
    QString serverAddress;
    /// With the account's login.
    Url serviceURL;
};

/// What there is to know of a service whose transfers can be taken up after the program's end.
struct TransferService {
    /// Adds to the request what the service demands, such as a fresh token, or tells why it can't; `account`
    /// is the service URL. It may take its time.
    using Authorizer = std::function<Error(HttpRequest *request, const Url &account)>;

    QString className;
    /// The accounts that it serves; the first one is its own.
    QStringList accountTypeIdentifiers;
    /// Without one, no transfer begins anew.
    Authorizer authorizer = {};
    /// Where the JSON answer to an upload has the new file's identifier: the keys on the way to it. None
    /// where the file's address has its name.
    QStringList keysOfCreatedItem = {};
    /// Null for a service whose transfers aren't logged.
    std::shared_ptr<KTNSLogger> logger = {};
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

    /// No URL's user or password is kept.
    static QString sessionIdentifierForTransfer(const BackgroundTransfer &transfer);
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

    /// All that a service has to do for its transfers, but for those calls around each of them. WebDAV is
    /// registered.
    static void registerService(const TransferService &service);
    /// Asked when a transfer begins anew.
    using AccountList = std::function<QList<TransferAccount>()>;
    static void setAccountList(AccountList list);

    /// Null for an unknown class.
    static QString accountTypeIdentifierForRelatedClassName(const QString &className);
    /// Null for a class whose transfers aren't logged.
    static std::shared_ptr<KTNSLogger> loggerForRelatedClassName(const QString &className);
    static std::optional<TransferAccount> accountForSessionIdentifier(const QString &identifier);
    /// The remote file's address with the account's login; null without an account.
    static Url serviceURLForSessionIdentifier(const QString &identifier);

    using TaskStartingHandler = std::function<void(const BackgroundTransfer &)>;
    static void setTaskStartingHandler(TaskStartingHandler handler);
    static TaskStartingHandler taskStartingHandler();
    /// Without an operation type, the task tells it.
    static void taskWillStart(BackgroundTransfer transfer);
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
    quint64 m_type = BackgroundTransfer::Unknown;
    Url m_localURL, m_originalLocalURL;
    KTNSProgress::Pointer m_progress;
    std::shared_ptr<KTNSLogger> m_logger;
    // Guarded by the monitor.
    Url m_remoteURL;
    std::shared_ptr<KTNSURLDownload> m_transfer;
    Handler m_completionHandler;
    bool m_calledCompletionHandler = false;
};
