#pragma once

#include "Sonvera/ServiceClients/Box/BoxModel.h"
#include "Sonvera/ServiceClients/Box/BoxRequestBuilders.h"
#include "Sonvera/ServiceClients/Box/BoxTransferOperations.h"

class BoxAPIQueueManager;

/// Makes the service's calls. Each answers its operation, which ends with one of its blocks on a background
/// thread. Calls about items are enqueued at once.
class BoxAPIResourceManager : public Object {
public:
    using Operation = std::shared_ptr<BoxAPIAuthenticatedOperation>;
    template <typename Result>
    using Success = std::function<void(const Result &)>;

    /// `APIBaseURL` is without the version.
    void init(const QString &APIBaseURL, const std::shared_ptr<BoxOAuth2Session> &session,
        const std::shared_ptr<BoxAPIQueueManager> &queueManager);

protected:
    /// An address below the version: what stands between its slashes.
    using Resource = QStringList;
    static Url URLWithResource(const QString &baseURL, const Resource &resource);
    Url URLWithResource(const Resource &resource) const { return URLWithResource(m_APIBaseURL, resource); }

    template <typename Model>
    Operation send(
        const BoxAPICall &call, const Success<Model> &success, const BoxFailureBlock &failure) const {
        return sendJSON(
            call, [success](const QVariantMap &JSON) { success(Model(JSON)); }, failure);
    }
    Operation sendJSON(
        const BoxAPICall &call, const Success<QVariantMap> &success, const BoxFailureBlock &failure) const;
    std::shared_ptr<BoxOAuth2Session> session() const { return m_session.lock(); }

private:
    QString m_APIBaseURL;
    std::weak_ptr<BoxOAuth2Session> m_session;
    std::weak_ptr<BoxAPIQueueManager> m_queueManager;
};

/// What goes with items of both kinds, which are numbered apart.
class BoxItemsResourceManager : public BoxAPIResourceManager {
public:
    Operation infoWithID(const QString &ID, const BoxAPIRequestBuilder &builder,
        const Success<BoxItem> &success, const BoxFailureBlock &failure) const;
    /// Renames, moves and describes.
    Operation editWithID(const QString &ID, const BoxItemsRequestBuilder &builder,
        const Success<BoxItem> &success, const BoxFailureBlock &failure) const;
    Operation copyWithID(const QString &ID, const BoxItemsRequestBuilder &builder,
        const Success<BoxItem> &success, const BoxFailureBlock &failure) const;
    /// The block gets the identifier.
    Operation deleteWithID(const QString &ID, const BoxAPIRequestBuilder &builder,
        const Success<QString> &success, const BoxFailureBlock &failure) const;

protected:
    explicit BoxItemsResourceManager(const QString &items)
        : m_items(items) {}

private:
    /// What their addresses begin with.
    const QString m_items;
};

struct BoxFileContents {
    HttpBodyPiece content;
    QString MIMEType = {};
};

/// All parts of a file that has gone up in pieces.
struct BoxUploadCommit {
    QString sessionID;
    /// Of the whole file, as uploadPart() has them of each part.
    QByteArray SHA1;
    /// What the service has answered to each.
    QVariantList parts;
    BoxFilesRequestBuilder builder;
    bool isNewVersion = false;
};

/// Files. Transfers are left to the caller to enqueue, with their other blocks.
class BoxFilesResourceManager : public BoxItemsResourceManager {
public:
    BoxFilesResourceManager()
        : BoxItemsResourceManager(u"files"_s) {}
    /// Without the version.
    void setUploadBaseURL(const QString &url) { m_uploadBaseURL = url; }

    std::shared_ptr<BoxAPIDataOperation> downloadFileWithID(
        const QString &ID, const QString &outputFile, const BoxAPIRequestBuilder &builder) const;
    /// A picture of at least that many points on each side.
    std::shared_ptr<BoxAPIDataOperation> thumbnailForFileWithID(
        const QString &ID, const QString &outputFile, int thumbnailSize) const;

    std::shared_ptr<BoxAPIUploadOperation> uploadFile(const BoxFileContents &contents,
        const BoxFilesRequestBuilder &builder, const Success<BoxFile> &success) const;
    /// A new version.
    std::shared_ptr<BoxAPIUploadOperation> overwriteFileWithID(const QString &ID,
        const BoxFileContents &contents, const BoxFilesRequestBuilder &builder,
        const Success<BoxFile> &success) const;

    // Large files go up in parts, each of the size that the session's answer names ("part_size"), but for the
    // last.

    Operation createUploadSession(const BoxFilesRequestBuilder &builder, qint64 fileSize,
        const Success<QVariantMap> &success, const BoxFailureBlock &failure) const;
    Operation createUploadSessionForFileWithID(const QString &ID, qint64 fileSize,
        const Success<QVariantMap> &success, const BoxFailureBlock &failure) const;
    /// `range` is "first-last/total" in bytes. The block gets what the commit wants to know of the part.
    std::shared_ptr<BoxAPIUploadOperation> uploadPart(const QString &sessionID, const HttpBodyPiece &content,
        const QByteArray &SHA1, const QString &range, const Success<QVariantMap> &success) const;
    std::shared_ptr<BoxAPIUploadOperation> commitUploadSession(
        const BoxUploadCommit &commit, const Success<BoxFile> &success) const;
    Operation abortUploadSession(const QString &sessionID) const;

private:
    Url uploadURLWithResource(const Resource &resource) const {
        return URLWithResource(m_uploadBaseURL, resource);
    }
    std::shared_ptr<BoxAPIUploadOperation> sendForm(const Url &url, const BoxFileContents &contents,
        const BoxFilesRequestBuilder &builder, bool isNewVersion, const Success<BoxFile> &success) const;

    QString m_uploadBaseURL;
};

struct BoxSearch {
    /// The service wants one.
    QString query;
    /// Nothing for all folders.
    QString ancestorID = {};
    /// Not the contents.
    bool matchOnlyFilenames = false;
    QStringList fileExtensions = {};
};

class BoxFoldersResourceManager : public BoxItemsResourceManager {
public:
    BoxFoldersResourceManager()
        : BoxItemsResourceManager(u"folders"_s) {}

    Operation createFolder(const BoxFoldersRequestBuilder &builder, const Success<BoxFolder> &success,
        const BoxFailureBlock &failure) const;
    /// One page.
    Operation folderItemsWithID(const QString &ID, const BoxAPIRequestBuilder &builder,
        const Success<BoxCollection> &success, const BoxFailureBlock &failure) const;
    /// One page.
    Operation searchFolderItems(const BoxSearch &search, const BoxAPIRequestBuilder &builder,
        const Success<BoxCollection> &success, const BoxFailureBlock &failure) const;
    Operation folderInfoFromTrashWithID(const QString &ID, const BoxAPIRequestBuilder &builder,
        const Success<BoxFolder> &success, const BoxFailureBlock &failure) const;
    Operation restoreFolderFromTrashWithID(const QString &ID, const BoxFoldersRequestBuilder &builder,
        const Success<BoxFolder> &success, const BoxFailureBlock &failure) const;
    Operation deleteFolderFromTrashWithID(const QString &ID, const BoxAPIRequestBuilder &builder,
        const Success<QString> &success, const BoxFailureBlock &failure) const;
};
