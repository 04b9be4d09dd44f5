#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Watch/KTWCSessionManager.h"

class KTWCFileManager;
class KTWCSessionManagerWithFileManager;

inline const QString KTWCSessionManagerWithFileManagerErrorDomain =
    u"KTWCSessionManagerWithFileManagerErrorDomain"_s;

// Commands. Those about one item have its path as "path", those with two "src" and "dst".
inline const QString KTWCSessionManagerWithFileManagerCommandFileListRequest = u"list"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandFileListUpdate = u"list-update"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandMove = u"move"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandCopy = u"copy"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandDelete = u"delete"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandCreateFolder = u"mkdir"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandAttributesRequest = u"att"_s;
inline const QString KTWCSessionManagerWithFileManagerCommandContentsRequest = u"contents"_s;

/// In parameters.
inline const QString KTWCSessionManagerWithFileManagerPathKey = u"path"_s;
/// In parameters; in what goes with a file, its path at the sender, for those who have asked for it.
inline const QString KTWCSessionManagerWithFileManagerSourceKey = u"src"_s;
/// In parameters; in what goes with a file, the path where it is to be stored.
inline const QString KTWCSessionManagerWithFileManagerDestinationKey = u"dst"_s;
/// The attributes of an item, or a list of those of a folder's items.
inline const QString KTWCSessionManagerWithFileManagerAttributesKey = u"att"_s;

/// Also gets the commands, files and contexts that aren't about the served files. Every operation is
/// optional.
class KTWCSessionManagerWithFileManagerDelegate : public KTWCSessionManagerDelegate {
public:
    using FilesManager = std::shared_ptr<KTWCSessionManagerWithFileManager>;

    /// Answers false to keep a served file from being sent.
    virtual bool sessionManagerWithFileManagerCanAccessFile(
        const FilesManager &, const Url & /*fileManagerURL*/, Error * /*error*/) {
        return true;
    }
    /// A file that was asked for, or that the other side has sent as news. It goes after this call.
    virtual void sessionManagerWithFileManagerReceivedFile(
        const FilesManager &, const Url & /*file*/, const QString & /*path*/) {}
    virtual void sessionManagerWithFileManagerReceivedFileListUpdate(
        const FilesManager &, const KTNSFileManager::AttributesList &, const QString & /*path*/) {}
};

/// Works on the files of the other device, and lets that one work on files of this one.
///
/// Paths are those of the tree that the other side serves, "/" being its root. This side serves nothing until
/// it has both a file manager and a folder, and never what lies outside of that, whatever links lead there.
///
/// Does nothing before activate(). All functions may be called from any thread; the blocks of requests come
/// on background threads. A progress that is given ends after the block.
class KTWCSessionManagerWithFileManager : public Object, public KTWCSessionManagerDelegate {
public:
    using Pointer = std::shared_ptr<KTWCSessionManagerWithFileManager>;
    using Progress = KTNSProgress::Pointer;
    using AttributesList = KTNSFileManager::AttributesList;

    static Pointer sharedManager();
    /// With another manager than the shared one.
    void init(const KTWCSessionManager::Pointer &sessionManager = nullptr);
    KTWCSessionManager::Pointer sharedSessionManager() const;
    /// Becomes its delegate, and activates it.
    void activate();
    /// The other device's files as a store.
    std::shared_ptr<KTWCFileManager> remoteFileManager();

    // To be set before activate().

    std::shared_ptr<KTWCSessionManagerWithFileManagerDelegate> delegate() const { return m_delegate.lock(); }
    void setDelegate(const std::shared_ptr<KTWCSessionManagerWithFileManagerDelegate> &delegate) {
        m_delegate = delegate;
    }
    const std::shared_ptr<KTNSFileManager> &fileManager() const { return m_fileManager; }
    void setFileManager(const std::shared_ptr<KTNSFileManager> &manager) { m_fileManager = manager; }
    const Url &fileManagerBaseURL() const { return m_fileManagerBaseURL; }
    void setFileManagerBaseURL(const Url &url) { m_fileManagerBaseURL = url; }

    // Requests

    Progress moveRemoteFileAtPath(const QString &path, const QString &toPath);
    Progress copyRemoteFileAtPath(const QString &path, const QString &toPath);
    Progress deleteRemoteFileAtPath(const QString &path);
    /// With its parents.
    Progress createRemoteFolderAtPath(const QString &path);
    /// Without a block, the delegate hears of the listing.
    Progress requestFileListForPath(const QString &path,
        const std::function<void(const AttributesList &items, const Error &error)> &withReply = {});
    Progress requestAttributesForPath(const QString &path,
        const std::function<void(const QVariantMap &attributes, const Error &error)> &withReply);
    /// The file is the block's own, which may move it away, and goes after the call.
    Progress requestContentsForPath(
        const QString &path, const std::function<void(const Url &file, const Error &error)> &withReply);
    Progress sendCommand(const QString &command, const QVariantMap &parameters);

    // Sending. A file that is sent must stay as it is until the progress has ended.

    /// With a path there, it is stored under it, and the progress fails if that does. `localPath` is that of
    /// the file in the tree that is served here.
    Progress sendFileAtFileURL(const Url &file, const QString &toRemotePath, const QString &localPath = {});
    /// A served file.
    Progress sendFileAtLocalPath(const QString &path, const QString &toRemoteDirectory);
    Progress sendContentsUpdateForLocalPath(const QString &path) { return sendFileAtLocalPath(path); }
    Progress sendFileAtLocalPath(const QString &path);
    Progress sendFileListUpdate(const AttributesList &items, const QString &forPath);
    /// Of a served folder.
    Progress sendFileListUpdateForLocalPath(const QString &path);

    /// What is still on its way to a place there: files, and folders to be made. The block answers whether to
    /// go on.
    void enumerateOutstandingTransfersUsingBlock(const std::function<bool(const QString &remotePath,
            const QVariantMap &attributes, const Progress &progress)> &block) const;

    /// The served item. Null when nothing is served there.
    Url fileManagerURLForLocalPath(const QString &path) const;

    bool sessionManagerProcessCommand(const Manager &manager, const QString &command,
        const QVariant &parameters, const Reply &reply) override;
    bool sessionManagerProcessFile(
        const Manager &manager, const Url &file, const QVariantMap &metadata, const Reply &reply) override;
    void sessionManagerProcessContext(const Manager &manager, const QVariantMap &context) override;
    bool sessionManagerShouldProcessMessage(
        const Manager &manager, const QVariantMap &message, const WatchSession::Reply &reply) override;
    std::optional<QVariantMap> sessionManagerTransferableUserDefaultsDictionary(
        const Manager &manager) override;
    Error sessionManagerCannotConnectError(const Manager &manager, const Error &error) override;

private:
    /// May make a failure of it.
    using Answer = std::function<void(const QVariantMap &answer, Error &error)>;
    using FileBlock = std::function<void(const Url &file, const Error &error)>;
    struct FileRequest {
        Progress progress;
        FileBlock block;
    };

    Progress request(const QString &command, const QVariantMap &parameters, const Answer &answer = {});
    /// Requests that wait for the file, the latest first; with a progress, only its own.
    QList<FileRequest> takeFileRequests(const QString &path, const Progress &progress = nullptr);
    void failFileRequest(const QString &path, const Progress &progress, const Error &error);
    void handOutFile(const Url &file, const QString &path);

    QVariantMap serve(const QString &command, const QVariantMap &parameters, Error *error);
    QVariantMap listing(const QString &path, Error *error);
    void receiveListing(const QVariantMap &parameters);
    Progress sendServedFile(const QString &path, const QString &toRemotePath);
    Url copyOfServedFile(const Url &url, Error *error, const Progress &progress);
    void storeFile(const Url &file, const QString &path, const QVariantMap &attributes, const Reply &reply);

    KTWCSessionManager::Pointer m_sessionManager;
    std::weak_ptr<KTWCSessionManagerWithFileManagerDelegate> m_delegate;
    std::shared_ptr<KTNSFileManager> m_fileManager;
    Url m_fileManagerBaseURL;
    const std::shared_ptr<DispatchQueue> m_fileOperationQueue =
        DispatchQueue::concurrent(u"KTWCSessionManagerWithFileManager file operations"_s);
    // Guarded by the monitor.
    QHash<QString, QList<FileRequest>> m_fileRequests;
};
