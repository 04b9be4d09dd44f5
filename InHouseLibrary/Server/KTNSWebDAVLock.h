#pragma once

#include "Platform/Kernel/Date.h"

#include <QList>
#include <QString>

#include <limits>
#include <mutex>
#include <optional>

/// One WebDAV lock. Doesn't change once it is in the table, but for its timeout.
struct KTNSWebDAVLock {
    enum Scope { Unnamed = 0, Exclusive = 1, Shared = 2 };
    static constexpr qint64 infinity = std::numeric_limits<qint64>::max();

    Scope scope = Unnamed;
    /// 0 or infinity. It is told to clients and decides nothing.
    qint64 depth = infinity;
    /// XML, as the client sent it.
    QString owner;
    /// When it ends.
    Date timeout;
    QString token;
    /// The path that was locked. Every path that begins so is, too.
    QString root;

    static QString randomToken();
    /// Seconds.
    double ttl() const { return std::max(0.0, timeout.secondsSinceNow()); }
    bool locks(const QString &path) const { return path.startsWith(root); }
    QString xmlDescription() const;
};

/// The locks of one server, in the order in which they were taken. Those that have ended drop out by
/// themselves. May be used from any thread.
class KTNSWebDAVLockDB {
public:
    enum class Conflict {
        None,
        /// Somebody has the path for himself.
        Excluded,
        /// Others share the path, and the new lock doesn't.
        Shared,
    };
    /// The lock is added only without a conflict.
    Conflict addLock(const KTNSWebDAVLock &lock);
    /// All that cover the path.
    QList<KTNSWebDAVLock> locksFor(const QString &path);
    /// For whoever doesn't know the token of one of them.
    bool isLocked(const QString &path, const QString &token);
    /// Puts its end off. Nothing when no lock with the token covers the path.
    std::optional<KTNSWebDAVLock> refreshLock(const QString &path, const QString &token, Date timeout);
    /// Removes the locks that fit everything that isn't null.
    void removeLocks(const QString &root, const QString &token);

private:
    void removeExpired();

    std::mutex m_mutex;
    QList<KTNSWebDAVLock> m_locks;
};
