/*
 * Grants, refreshes and releases WebDAV locks, and answers for the other methods whether an item
 * is locked. All locks live in m_locks, under the path that lockPath makes of the client's
 * address. A client proves its right with a token: LOCK hands it out, and later requests bring it
 * back in "If" or, for UNLOCK, in "Lock-Token".
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"

namespace {
// Counted from the request, for new and refreshed locks alike; a duration the client asks for is
// not read.
constexpr double lockSeconds = 600;

/// What stands between "<" and ">".
QString tokenIn(const QString &text) {
    // A missing "<" makes start 0, which the next line tells apart from a found one: "<abc>" gives
    // start 1 and end 4.
    const qsizetype start = text.indexOf(u'<') + 1, end = text.indexOf(u'>', start);
    return start > 0 && end >= 0 ? text.mid(start, end - start) : QString();
}

/// Of an "If" field, whose first "<" may belong to an address.
QString tokenFromIf(const QString &field) {
    // For "</a> (<abc>)" the search starts after the parenthesis and gives "abc". Without a
    // parenthesis the whole field is searched.
    return tokenIn(field.mid(field.indexOf(u'(') + 1));
}

/// Null for one that is too long to be told with every file.
QString ownerIn(const KTNSXMLTreeNode::Pointer &lockInfo) {
    constexpr qsizetype longestOwner = 1000;
    const auto owner = lockInfo->firstChildNamed(u"owner"_s);
    if (!owner)
        return {};
    const auto child = owner->firstChild();
    QString text = owner->content().trimmed().toHtmlEscaped();
    // An owner given as an element, such as an href, is rebuilt from its name and escaped content.
    // The limit below counts the escaped text.
    if (text.isEmpty() && child && !child->name().isEmpty())
        text = format("<D:%@>%@</D:%@>", child->name(), child->content().toHtmlEscaped(), child->name());
    return text.size() <= longestOwner ? text : QString();
}

QString lockAnswer(const KTNSWebDAVLock &lock) {
    return format("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n"
                  "<D:prop xmlns:D=\"DAV:\"><D:lockdiscovery>%@</D:lockdiscovery></D:prop>",
        lock.xmlDescription());
}
} // namespace

bool KTNSWebDAVFileServer::isLocked(const Url &remoteUrl, const Request &request) {
    return m_locks.isLocked(lockPath(remoteUrl), tokenFromIf(request->valueForHeaderName(u"If"_s)));
}

QString KTNSWebDAVFileServer::lockDiscovery(const QString &path) {
    QString result = u"<D:lockdiscovery>"_s;
    for (const KTNSWebDAVLock &lock : m_locks.locksFor(path))
        result += lock.xmlDescription();
    return result + u"</D:lockdiscovery>"_s;
}

void KTNSWebDAVFileServer::startProcessingLock(const Request &request, const Connection &connection) {
    const QString path = lockPath(request->url()), condition = request->valueForHeaderName(u"If"_s);
    const Date timeout = Date::now().addingSeconds(lockSeconds);
    // A LOCK with "If" only extends a lock that exists; its body is not looked at.
    if (!condition.isNull()) {
        const auto lock = m_locks.refreshLock(path, tokenFromIf(condition), timeout);
        return lock ? replyWithXML(connection, 200, lockAnswer(*lock))
                    : void(connection->replyWithStatusCode(423));
    }
    const auto lockInfo = elementInBody(request, u"lockinfo");
    if (!lockInfo)
        return replyBadRequest(connection);

    KTNSWebDAVLock lock;
    if (const auto scope = lockInfo->firstChildNamed(u"lockscope"_s))
        lock.scope = scope->firstChild() && scope->firstChild()->name() == u"exclusive"
                         ? KTNSWebDAVLock::Exclusive
                         : KTNSWebDAVLock::Shared;
    const QString depth = request->valueForHeaderName(u"Depth"_s);
    // No Depth means infinity; any value other than "infinity" counts as 0.
    lock.depth =
        depth.isNull() || depth.compare(u"infinity", Qt::CaseInsensitive) == 0 ? KTNSWebDAVLock::infinity : 0;
    lock.owner = ownerIn(lockInfo);
    lock.timeout = timeout;
    lock.token = KTNSWebDAVLock::randomToken();
    lock.root = path;
    switch (m_locks.addLock(lock)) {
    case KTNSWebDAVLockDB::Conflict::None:
        break;
    case KTNSWebDAVLockDB::Conflict::Excluded:
        return void(connection->replyWithStatusCode(423));
    case KTNSWebDAVLockDB::Conflict::Shared:
        return replyBadRequest(connection);
    }
    // A client that locks a name before it writes the file there wants the name to be taken.
    const Url url = newItemURL(request->url());
    // Looked up only after the lock is entered. The result also chooses between 201 and 200 below.
    const bool isNew = m_fileManager->attributesOfItemAtURL(url).isEmpty();
    if (isNew && !createPlaceholder(url)) {
        // The name could not be taken, so the lock just entered has to go again, or it would bar
        // others until it ran out.
        m_locks.removeLocks({}, lock.token);
        return void(connection->replyWithStatusCode(409));
    }
    HttpHeaders headers;
    headers.set(u"Lock-Token"_s, format("<%@>", lock.token));
    replyWithXML(connection, isNew ? 201 : 200, lockAnswer(lock), headers);
    // A client that has gone may never have received its token and could not unlock.
    if (connection->isClosed())
        m_locks.removeLocks({}, lock.token);
}

void KTNSWebDAVFileServer::startProcessingUnlock(const Request &request, const Connection &connection) {
    const QString condition = request->valueForHeaderName(u"If"_s);
    const QString token =
        condition.isNull() ? tokenIn(request->valueForHeaderName(u"Lock-Token"_s)) : tokenFromIf(condition);
    const QString path = lockPath(request->url());
    // The middle test is needed because an item without locks isn't locked for any token, and
    // would otherwise be answered with 204.
    if (token.isEmpty() || m_locks.locksFor(path).isEmpty() || m_locks.isLocked(path, token))
        return void(connection->replyWithStatusCode(409));
    m_locks.removeLocks({}, token);
    connection->replyWithStatusCode(204);
}
