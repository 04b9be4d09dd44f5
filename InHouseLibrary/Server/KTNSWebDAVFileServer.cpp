/*
 * Answers WebDAV requests out of a file manager: maps the requested URL to one under the documents
 * root, checks existence and locks, acts on the store and turns the outcome into a status.
 * startProcessingRequest() picks a handler by method; COPY and MOVE go through readTransfer(),
 * which either fills in both ends or has already replied. Several store methods have two ways:
 * with a path on disk they use plain file operations, without one the file manager. Locks go by
 * remote path, so a handler that takes an item away must drop them too.
 */
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/FileUpload.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "Platform/Files/FileManager.h"

#include <QUuid>

#include <typeinfo>

namespace {
const QString allowField = u"Allow"_s;
const QString davField = u"DAV"_s;
// Class 2 promises locking, so it holds only while LOCK and UNLOCK are among the allowed methods.
const QString davClasses = u"1,2"_s;

FileManager &files() {
    return FileManager::defaultManager();
}

/// A path as it is compared: in one Unicode form, and without a "/" at its end.
QString comparable(const Url &url) {
    return url.path().normalized(QString::NormalizationForm_C);
}

// A failure is 409 whether or not something stood there. On success, 204 means that an item was
// replaced and 201 that a new one was made.
int transferStatus(bool isDone, bool replaces) {
    return !isDone ? 409 : replaces ? 204 : 201;
}
} // namespace

std::shared_ptr<KTNSWebDAVFileServer> KTNSWebDAVFileServer::sharedServer() {
    static const auto server = make<KTNSWebDAVFileServer>();
    return server;
}

void KTNSWebDAVFileServer::init(quint16 port, const std::shared_ptr<KTNSHTTPServerDelegate> &delegate) {
    KTNSHTTPServer::init(port, delegate);
    m_fileManager = KTNSFileManagerLocal::defaultManager();
}

// Paths

Url KTNSWebDAVFileServer::localURLForRemoteURL(const Url &url) const {
    if (m_documentsRoot.path().size() <= 1)
        return url;
    // Whole components are compared, so "a..b" passes and "a/../b" doesn't. An encoded "/" is
    // refused because it would become a separator once decoded. The result is then an empty Url.
    const QStringList components = url.path().split(u'/');
    if (components.contains(u"..") || components.contains(u"~") ||
        url.encodedPath().contains(u"%2F", Qt::CaseInsensitive))
        return {};
    const QString root = m_documentsRoot.toString();
    // The path stays encoded: the root "/srv/docs/" and the request "/a%20b" give
    // "/srv/docs/a%20b", with a single "/" between them.
    return Url::fromString((root.endsWith(u'/') ? root.chopped(1) : root) + url.encodedPath());
}

QString KTNSWebDAVFileServer::remotePathFromLocalURL(const Url &url) const {
    // Works on encoded paths, as the way in does: under the root "/srv/docs/" the item
    // "/srv/docs/a%20b" becomes "/a%20b", and the root itself becomes "/".
    QString root = m_documentsRoot.encodedPath(), path = url.encodedPath();
    if (root.endsWith(u'/'))
        root.chop(1);
    if (path.startsWith(root))
        path.remove(0, root.size());
    return path.startsWith(u'/') ? path : u'/' + path;
}

Url KTNSWebDAVFileServer::newItemURL(const Url &remoteUrl) const {
    // For items about to be made: their names take the server's Unicode form, while the source of
    // a transfer or a deletion is looked up as the client wrote it.
    return localURLForRemoteURL(KT_URLChangingPathEncoding(remoteUrl, 4, m_unicodeNormalization));
}

QString KTNSWebDAVFileServer::lockPath(const Url &remoteUrl) const {
    // Uses the same Unicode form as newItemURL(), so that locks go by the names that new items
    // get.
    return KT_stringByChangingUnicodeNormalization(remoteUrl.path(), m_unicodeNormalization);
}

QString KTNSWebDAVFileServer::pathOfURL(const Url &url) const {
    // Stores made of it have names of their own.
    const KTNSFileManager &manager = *m_fileManager;
    // Compares the exact type, so a manager of a class derived from KTNSFileManagerLocal gives a
    // null path too. Callers take null to mean that they must go through the manager.
    return typeid(manager) == typeid(KTNSFileManagerLocal)
               ? static_cast<const KTNSFileManagerLocal &>(manager).localURLForURL(url).path()
               : QString();
}

// What stores do

KTNSData64 KTNSWebDAVFileServer::dataWithContentsOfURL(const Url &url) {
    QString path = pathOfURL(url);
    if (path.isNull()) {
        // The manager may name a file for the contents; that file is then mapped below, and the
        // bytes needn't be copied into memory. With neither path nor contents the result is an
        // empty KTNSData64.
        const MappedFile contents = m_fileManager->contentsAtURL(url, nullptr, &path);
        if (path.isNull())
            return contents.isNull() ? KTNSData64() : KTNSData64::dataWithData(contents.toByteArray());
    }
    return KTNSData64::dataWithContentsOfMappedFile(path);
}

int KTNSWebDAVFileServer::statusForUpload(const Url &url, ExistingItem) {
    // What counts is the folder above: without it the client gets 409. An item already in the
    // place is left for storeUpload() to deal with.
    const QVariantMap folder = m_fileManager->attributesOfItemAtURL(url.deletingLastPathComponent());
    return FileAttribute::isFolder(folder) ? 200 : 409;
}

QString KTNSWebDAVFileServer::temporaryFileForUpload(const Url &url) {
    const QString path = pathOfURL(url);
    return files().createTemporaryFile(
        path.isNull() ? KTNSFileManager::defaultTempURL().path() + "/upload" : path);
}

int KTNSWebDAVFileServer::storeUpload(const QString &file, const Url &givenURL, ExistingItem existing) {
    const auto isThere = [&](const Url &url) { return !m_fileManager->attributesOfItemAtURL(url).isEmpty(); };
    Url url = givenURL;
    // To keep the old item, the upload looks for a free name beside it, made from the same base
    // name and extension. All that follows goes by the new URL, not the given one.
    if (existing == ExistingItem::IsKept && isThere(url)) {
        const auto named = [&](const QString &name) {
            return KT_URLByReplacingLastPathComponent(givenURL, name);
        };
        url = named(KT_uniqueFileNameWithName(givenURL.deletingPathExtension().lastPathComponent(),
            givenURL.pathExtension(), [&](const QString &name) { return !isThere(named(name)); }));
    }
    const bool replaces = isThere(url);
    if (replaces && existing == ExistingItem::RefusesOthers)
        return 412;
    const QString path = pathOfURL(url);
    const auto create = [&] { return m_fileManager->createFileAtURL(url, Url::fromFilePath(file, false)); };
    // With a path on disk the finished file goes straight into place, whether or not something is
    // there. Otherwise the manager creates the item from the file, and one in the way is first set
    // aside by replaceItem().
    const bool isStored = !path.isNull() ? files().replaceItem(path, file)
                          : replaces     ? replaceItem(url, create)
                                         : create();
    return !isStored ? 500 : replaces ? 200 : 201;
}

bool KTNSWebDAVFileServer::createPlaceholder(const Url &url) {
    return m_fileManager->createFileAtURL(url, MappedFile(QByteArray("")));
}

int KTNSWebDAVFileServer::removeItem(const Url &url) {
    return m_fileManager->removeItemAtURL(url) ? 204 : 400;
}

int KTNSWebDAVFileServer::copyItem(const Url &from, const Url &to, bool withContents, bool replaces) {
    const auto copy = [&] {
        return withContents ? m_fileManager->copyItemAtURL(from, to)
                            : m_fileManager->createDirectoryAtURL(to, false);
    };
    const QString source = pathOfURL(from), target = pathOfURL(to);
    // The source path is null unless the manager is the plain local one, so this one test tells
    // which way to take.
    if (replaces && withContents && !source.isNull())
        return transferStatus(files().copyItemReplacing(source, target), replaces);
    return transferStatus(replaces ? replaceItem(to, copy) : copy(), replaces);
}

int KTNSWebDAVFileServer::moveItem(const Url &from, const Url &to, bool replaces) {
    const auto move = [&] { return m_fileManager->moveItemAtURL(from, to); };
    const QString source = pathOfURL(from), target = pathOfURL(to);
    if (replaces && !source.isNull())
        return transferStatus(files().replaceItem(target, source), replaces);
    return transferStatus(replaces ? replaceItem(to, move) : move(), replaces);
}

/// The old item steps aside, and comes back if nothing takes its place.
bool KTNSWebDAVFileServer::replaceItem(const Url &url, const std::function<bool()> &make) {
    const Url aside = KT_URLByReplacingLastPathComponent(
        url, u".%1.archive"_s.arg(QUuid::createUuid().toString(QUuid::WithoutBraces)));
    // The manager tells where the item really went, and that URL is the one to remove or bring
    // back. Without it the new item isn't even tried.
    const Url kept = m_fileManager->urlForMovingItemAtURL(url, aside);
    if (!kept)
        return false;
    // The new item stands by now, so the result is true even if the old one can't be removed.
    if (make())
        return m_fileManager->removeItemAtURL(kept), true;
    m_fileManager->moveItemAtURL(kept, url);
    return false;
}

// Requests

QStringList KTNSWebDAVFileServer::allowedHTTPMethodsForRequest(const Request &) {
    // Each name here needs its entry in startProcessingRequest() too; one that is missing there
    // passes admit() and gets a 400.
    static const QStringList methods = {"OPTIONS", "PROPFIND", "PROPPATCH", "GET", "HEAD", "POST", "PUT",
        "DELETE", "COPY", "MOVE", "MKCOL", "LOCK", "UNLOCK"};
    return methods;
}

QStringList KTNSWebDAVFileServer::continuableHTTPMethods() {
    static const QStringList methods = {"POST", "PUT"};
    return methods;
}

void KTNSWebDAVFileServer::startProcessingRequest(const Request &request, const Connection &connection) {
    using Handler = void (KTNSWebDAVFileServer::*)(const Request &, const Connection &);
    using Self = KTNSWebDAVFileServer;
    static const QMap<QString, Handler> handlers = {{"OPTIONS", &Self::startProcessingOptions},
        {"PROPFIND", &Self::startProcessingPropfind}, {"PROPPATCH", &Self::startProcessingProppatch},
        {"MKCOL", &Self::startProcessingMkcol}, {"HEAD", &Self::startProcessingGetOrHead},
        {"GET", &Self::startProcessingGetOrHead}, {"POST", &Self::startProcessingPost},
        {"DELETE", &Self::startProcessingDelete}, {"PUT", &Self::startProcessingPut},
        {"COPY", &Self::startProcessingCopy}, {"MOVE", &Self::startProcessingMove},
        {"LOCK", &Self::startProcessingLock}, {"UNLOCK", &Self::startProcessingUnlock}};
    if (const Handler handler = handlers.value(request->method().toUpper()))
        (this->*handler)(request, connection);
    else
        replyBadRequest(connection);
}

void KTNSWebDAVFileServer::replyMethodNotAllowed(const Request &request, const Connection &connection) {
    HttpHeaders headers;
    headers.set(davField, davClasses);
    headers.set(allowField, allowedHTTPMethodsForRequest(request).join(u", "_s));
    connection->replyWithStatusCode(405, headers);
}

void KTNSWebDAVFileServer::replyBadRequest(const Connection &connection) {
    connection->replyWithStatusCode(400, u"Bad Request"_s);
}

// The page is sent as it is, so the caller has to escape what comes from a request, as
// replyNotFound() does with the path.
void KTNSWebDAVFileServer::replyWithPage(const Connection &connection, int code, const QString &page) {
    HttpHeaders headers;
    headers.set(u"Content-Type"_s, u"text/html; charset=utf-8"_s);
    connection->replyWithStatusCode(code, headers, KTNSData64::dataWithData(page.toUtf8()));
}

void KTNSWebDAVFileServer::replyWithXML(
    const Connection &connection, int code, QString document, HttpHeaders headers) {
    // Names may have characters that XML can't carry in any form; one would spoil the whole answer.
    for (QChar &c : document)
        if ((c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c >= QChar(0xFFFE))
            c = QChar::ReplacementCharacter;
    headers.set(u"Content-Type"_s, u"application/xml; charset=utf-8"_s);
    connection->replyWithStatusCode(code, headers, KTNSData64::dataWithData(document.toUtf8()));
}

std::shared_ptr<KTNSXMLTreeNode> KTNSWebDAVFileServer::elementInBody(
    const Request &request, QStringView name) {
    KTNSXMLTreeMaker maker;
    Error error;
    const auto root = maker.parseXMLData(request->bodyData(), &error);
    // Malformed XML, an unknown namespace and another root element all give null, so a caller
    // can't tell them apart.
    return root && !error && maker.areNamespacesKnown() && root->name() == name ? root : nullptr;
}

void KTNSWebDAVFileServer::replyNotFound(const Request &request, const Connection &connection) {
    replyWithPage(connection, 404,
        format("<html><body><h1>%@:</h1><br/>%@</body></html>", localizedText(u"HTTPFileNotFound"_s),
            request->url().path().toHtmlEscaped()));
}

void KTNSWebDAVFileServer::startProcessingOptions(const Request &request, const Connection &connection) {
    HttpHeaders headers;
    headers.set(davField, davClasses);
    headers.set(allowField, allowedHTTPMethodsForRequest(request).join(u", "_s));
    connection->replyWithStatusCode(200, headers);
}

void KTNSWebDAVFileServer::startProcessingMkcol(const Request &request, const Connection &connection) {
    const Url url = newItemURL(request->url());
    // MKCOL isn't allowed on an item that exists, hence 405. The other refusals follow in turn:
    // 423 for a lock, 415 for a body, and 409 when the folder can't be made.
    if (!m_fileManager->attributesOfItemAtURL(url).isEmpty())
        return replyMethodNotAllowed(request, connection);
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    if (!request->bodyData().isEmpty())
        return void(connection->replyWithStatusCode(415));
    connection->replyWithStatusCode(m_fileManager->createDirectoryAtURL(url, false) ? 201 : 409);
}

void KTNSWebDAVFileServer::startProcessingDelete(const Request &request, const Connection &connection) {
    const Url url = localURLForRemoteURL(request->url());
    if (m_fileManager->attributesOfItemAtURL(url).isEmpty())
        return replyNotFound(request, connection);
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    const int status = removeItem(url);
    if (status == 400)
        return replyBadRequest(connection);
    // Only an item that is gone loses its locks. If they stayed, the next item of that name would
    // be locked from the start.
    if (status == 204)
        m_locks.removeLocks(lockPath(request->url()), {});
    connection->replyWithStatusCode(status);
}

/// Where an item is to go.
struct KTNSWebDAVFileServer::Transfer {
    Url from, to;
    bool replaces = false;
};

/// False when the request has been answered.
bool KTNSWebDAVFileServer::readTransfer(
    const Request &request, const Connection &connection, Transfer &transfer) {
    transfer.from = localURLForRemoteURL(request->url());
    if (m_fileManager->attributesOfItemAtURL(transfer.from).isEmpty()) {
        replyNotFound(request, connection);
        return false;
    }
    const auto refuse = [&](int code) {
        connection->replyWithStatusCode(code);
        return false;
    };
    const Url remote = KTNSHTTPRequest::urlWithTarget(request->valueForHeaderName(u"Destination"_s).toUtf8());
    if (!remote) {
        replyBadRequest(connection);
        return false;
    }
    // The place would hold the item itself.
    const QString source = comparable(request->url()) + u'/', target = comparable(remote);
    // The added "/" makes whole components match: for the source "/a/b" the targets "/a/b" and
    // "/a" are refused, but for "/a/bc" the target "/a/b" isn't.
    if (target == u"/" || source.startsWith(target + u'/'))
        return refuse(403);
    transfer.to = newItemURL(remote);
    transfer.replaces = !m_fileManager->attributesOfItemAtURL(transfer.to).isEmpty();
    // Only "F" forbids replacing; a request without the field may replace, as WebDAV has it.
    if (transfer.replaces && request->valueForHeaderName(u"Overwrite"_s) == u"F")
        return refuse(412);
    // The lock is looked up by the remote URL, not by transfer.to. refuse() replies and gives
    // false, so true means that nothing has been sent yet.
    return !isLocked(remote, request) || refuse(423);
}

void KTNSWebDAVFileServer::startProcessingCopy(const Request &request, const Connection &connection) {
    Transfer transfer;
    if (!readTransfer(request, connection, transfer))
        return;
    const bool isFolder = FileAttribute::isFolder(m_fileManager->attributesOfItemAtURL(transfer.from));
    // Depth matters only for folders. Without the field, a folder is copied with all it holds.
    const bool withContents = !isFolder || request->valueForHeaderName(u"Depth"_s) != u"0";
    connection->replyWithStatusCode(copyItem(transfer.from, transfer.to, withContents, transfer.replaces));
}

void KTNSWebDAVFileServer::startProcessingMove(const Request &request, const Connection &connection) {
    Transfer transfer;
    // A move takes the item away from its old place, so a lock there forbids it. A copy leaves its
    // source alone and needs only the target's check in readTransfer().
    if (isLocked(request->url(), request))
        return void(connection->replyWithStatusCode(423));
    if (!readTransfer(request, connection, transfer))
        return;
    const int status = moveItem(transfer.from, transfer.to, transfer.replaces);
    // What comes to stand there later is another item.
    if (status < 300)
        m_locks.removeLocks(lockPath(request->url()), {});
    // Sent after the locks are dropped, so that the client's next request doesn't meet the old
    // ones.
    connection->replyWithStatusCode(status);
}
