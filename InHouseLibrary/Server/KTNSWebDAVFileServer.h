#pragma once

#include "InHouseLibrary/Server/KTNSHTTPServer.h"
#include "InHouseLibrary/Server/KTNSWebDAVLock.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"

class FileUpload;
enum class ExistingItem;
class KTNSXMLTreeNode;
struct PropertyWish;

/// Serves the items of a store: to browsers as pages with an upload form, to WebDAV clients (classes 1 and 2)
/// as a network drive. The store is used by several threads at once.
class KTNSWebDAVFileServer : public KTNSHTTPServer {
public:
    /// One for the whole process. It serves all of this machine's files until it is told otherwise.
    static std::shared_ptr<KTNSWebDAVFileServer> sharedServer();

    void init(quint16 port = 8080, const std::shared_ptr<KTNSHTTPServerDelegate> &delegate = nullptr);

    // To be set before it starts.
    const std::shared_ptr<KTNSFileManager> &fileManager() const { return m_fileManager; }
    void setFileManager(const std::shared_ptr<KTNSFileManager> &fileManager) { m_fileManager = fileManager; }
    /// What the clients see as "/".
    const Url &documentsRoot() const { return m_documentsRoot; }
    void setDocumentsRoot(const Url &root) { m_documentsRoot = root; }
    /// The Unicode form of new names: 1 to 4 as KT_stringByChangingUnicodeNormalization() has them, 0 for the
    /// client's.
    void setUnicodeNormalization(qint64 form) { m_unicodeNormalization = form; }

    /// The item's address in the store. Null for what lies outside the root.
    Url localURLForRemoteURL(const Url &url) const;
    /// Encoded, as clients name it; that of a folder ends in "/".
    QString remotePathFromLocalURL(const Url &url) const;

protected:
    QStringList allowedHTTPMethodsForRequest(const Request &request) override;
    QStringList continuableHTTPMethods() override;
    void startProcessingRequest(const Request &request, const Connection &connection) override;
    void continueProcessingRequest(const Request &request, const Connection &connection) override;
    void replyMethodNotAllowed(const Request &request, const Connection &connection) override;

    // One for each method. They answer the request, or take the first piece of its body.
    virtual void startProcessingOptions(const Request &request, const Connection &connection);
    virtual void startProcessingPropfind(const Request &request, const Connection &connection);
    virtual void startProcessingProppatch(const Request &request, const Connection &connection);
    virtual void startProcessingMkcol(const Request &request, const Connection &connection);
    virtual void startProcessingGetOrHead(const Request &request, const Connection &connection);
    virtual void startProcessingPost(const Request &request, const Connection &connection);
    virtual void startProcessingDelete(const Request &request, const Connection &connection);
    virtual void startProcessingPut(const Request &request, const Connection &connection);
    virtual void startProcessingCopy(const Request &request, const Connection &connection);
    virtual void startProcessingMove(const Request &request, const Connection &connection);
    virtual void startProcessingLock(const Request &request, const Connection &connection);
    virtual void startProcessingUnlock(const Request &request, const Connection &connection);

    /// The page of a folder.
    virtual void serveIndex(const Request &request, const Connection &connection);
    /// Answers a browser whose upload was refused.
    virtual void replyRefusedForm(const Connection &connection, int status);
    virtual QString mimeTypeForRespondingToRequest(const Request &request, bool *prefersDownload);

    // What stores do in ways of their own. Addresses are the store's.

    /// Null when there is no such file.
    virtual KTNSData64 dataWithContentsOfURL(const Url &url);
    /// The status that refuses an upload before its body has come; 200 for one that may come.
    virtual int statusForUpload(const Url &url, ExistingItem existing);
    /// A new file in which an upload is kept until it is complete. Null on failure.
    virtual QString temporaryFileForUpload(const Url &url);
    /// Moves a complete upload there, whatever stands there by now. Answers the status.
    virtual int storeUpload(const QString &file, const Url &url, ExistingItem existing);
    /// An empty file, for a client that is about to write it.
    virtual bool createPlaceholder(const Url &url);
    /// Answers the status.
    virtual int removeItem(const Url &url);
    // In the place of what stands there, if they replace that. They answer the status.
    virtual int copyItem(const Url &from, const Url &to, bool withContents, bool replaces);
    virtual int moveItem(const Url &from, const Url &to, bool replaces);

    /// Whether the client may not change the item, for want of a lock's token.
    bool isLocked(const Url &remoteUrl, const Request &request);
    QString lockPath(const Url &remoteUrl) const;
    void replyNotFound(const Request &request, const Connection &connection);
    static void replyWithPage(const Connection &connection, int code, const QString &page);
    static void replyWithXML(
        const Connection &connection, int code, QString document, HttpHeaders headers = {});
    static void replyBadRequest(const Connection &connection);
    /// The element that a request's body consists of; null for any other body.
    static std::shared_ptr<KTNSXMLTreeNode> elementInBody(const Request &request, QStringView name);

private:
    struct Transfer;
    /// The item's address in the store, with its name in the form that new ones get.
    Url newItemURL(const Url &remoteUrl) const;
    /// Where the item is for a store that keeps it as a file; null for any other.
    QString pathOfURL(const Url &url) const;
    bool replaceItem(const Url &url, const std::function<bool()> &make);
    QString lockDiscovery(const QString &path);
    QString propertiesOfItem(const Url &item, const QVariantMap &attributes, const PropertyWish &wish);
    bool readTransfer(const Request &request, const Connection &connection, Transfer &transfer);
    int beginUpload(const Request &request, const Url &remoteUrl, FileUpload &upload);
    /// Answers the status.
    int finishUpload(FileUpload &upload);
    void continuePut(const Request &request, const Connection &connection);
    void continuePost(const Request &request, const Connection &connection);

    std::shared_ptr<KTNSFileManager> m_fileManager;
    Url m_documentsRoot = Url::fromString(u"file:///"_s);
    qint64 m_unicodeNormalization = 1;
    KTNSWebDAVLockDB m_locks;
};
