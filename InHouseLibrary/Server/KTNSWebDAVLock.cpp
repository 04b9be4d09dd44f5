/*
 * Keeps the table of WebDAV locks and describes a lock in the XML that clients read. The methods
 * that touch the table take the mutex and first drop the locks that have ended, so no timer is
 * needed and an ended lock is never found. isLocked() does neither itself but works on the copy
 * that locksFor() returns.
 */
#include "InHouseLibrary/Server/KTNSWebDAVLock.h"

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/Format.h"

#include <QUuid>

#include <algorithm>

// WebDAV wants tokens that are URIs and never come twice, hence the UUID with its scheme and
// without the braces that Qt would add.
QString KTNSWebDAVLock::randomToken() {
    return u"urn:uuid:"_s + QUuid::createUuid().toString(QUuid::WithoutBraces);
}

QString KTNSWebDAVLock::xmlDescription() const {
    // The owner goes in unescaped because it is XML already, and a null one leaves its element
    // out. The rest of the time is cut to whole seconds: 59.9 becomes Second-59.
    return format("<D:activelock><D:locktype><D:write/></D:locktype><D:lockscope><D:%@/></D:lockscope>"
                  "<D:depth>%@</D:depth>%@<D:timeout>Second-%d</D:timeout>"
                  "<D:locktoken><D:href>%@</D:href></D:locktoken><D:lockroot><D:href>%@</D:href></D:lockroot>"
                  "</D:activelock>",
        scope == Exclusive ? "exclusive" : "shared", depth < 1 ? "0" : "infinity",
        owner.isNull() ? QString() : format("<D:owner>%@</D:owner>", owner), qint64(ttl()), token,
        KT_stringBySanitizingXMLURLPath(root));
}

KTNSWebDAVLockDB::Conflict KTNSWebDAVLockDB::addLock(const KTNSWebDAVLock &lock) {
    const std::lock_guard guard(m_mutex);
    removeExpired();
    // Lists of files tell of all of them.
    constexpr qsizetype mostLocks = 1000, mostOfOnePlace = 10;
    const auto coversPlace = [&](const KTNSWebDAVLock &one) { return one.locks(lock.root); };
    // Both limits are checked before the new lock is added: with ten shared locks over a path, the
    // eleventh is refused.
    if (m_locks.size() >= mostLocks || std::ranges::count_if(m_locks, coversPlace) >= mostOfOnePlace)
        return Conflict::Excluded;
    const auto other = std::ranges::find_if(m_locks, coversPlace);
    if (other != m_locks.end() && other->scope == KTNSWebDAVLock::Exclusive)
        return Conflict::Excluded;
    if (other != m_locks.end() && lock.scope == KTNSWebDAVLock::Exclusive)
        return Conflict::Shared;
    m_locks.append(lock);
    return Conflict::None;
}

QList<KTNSWebDAVLock> KTNSWebDAVLockDB::locksFor(const QString &path) {
    const std::lock_guard guard(m_mutex);
    removeExpired();
    QList<KTNSWebDAVLock> result;
    std::copy_if(m_locks.begin(), m_locks.end(), std::back_inserter(result),
        [&](const KTNSWebDAVLock &one) { return one.locks(path); });
    return result;
}

// A path without locks is free whatever the token. Where several share it, knowing the token of
// one is enough.
bool KTNSWebDAVLockDB::isLocked(const QString &path, const QString &token) {
    const QList<KTNSWebDAVLock> locks = locksFor(path);
    return !locks.isEmpty() && std::none_of(locks.begin(), locks.end(),
                                   [&](const KTNSWebDAVLock &one) { return one.token == token; });
}

std::optional<KTNSWebDAVLock> KTNSWebDAVLockDB::refreshLock(
    const QString &path, const QString &token, Date timeout) {
    const std::lock_guard guard(m_mutex);
    removeExpired();
    for (KTNSWebDAVLock &one : m_locks)
        if (one.token == token && one.locks(path)) {
            one.timeout = timeout;
            // A copy, made while the mutex is held, so the caller can read it without locking.
            return one;
        }
    return {};
}

void KTNSWebDAVLockDB::removeLocks(const QString &root, const QString &token) {
    const std::lock_guard guard(m_mutex);
    removeExpired();
    m_locks.removeIf([&](const KTNSWebDAVLock &one) {
        // With both null the whole table is emptied. An empty text isn't null and has to match.
        return (root.isNull() || one.root == root) && (token.isNull() || one.token == token);
    });
}

// The caller must hold m_mutex, which can't be taken twice by one thread.
void KTNSWebDAVLockDB::removeExpired() {
    m_locks.removeIf([](const KTNSWebDAVLock &one) { return one.ttl() <= 0; });
}
