#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <functional>

inline const QString BSDErrorDomain = u"BSDErrorDomain"_s;

/// An advisory lock of a whole file, which holds between processes and between two of these.
/// To be used by one thread at a time.
class KTNSFileBSDLock {
public:
    enum Type { Shared = 0, Exclusive = 1 };

    explicit KTNSFileBSDLock(const Url &url, Type type = Exclusive)
        : m_url(url)
        , m_type(type) {}
    ~KTNSFileBSDLock() { unlock(); }
    KTNSFileBSDLock(const KTNSFileBSDLock &) = delete;
    KTNSFileBSDLock &operator=(const KTNSFileBSDLock &) = delete;

    const Url &url() const { return m_url; }
    Type type() const { return m_type; }
    bool isLocked() const { return m_file >= 0; }

    /// Waits until the lock is free. It isn't taken if the file can't be opened: ask isLocked().
    void lock();
    void unlock();
    /// Answers at once whether the lock is held. While others have it, the error is EWOULDBLOCK; some disks
    /// know no locks.
    bool tryLock(Error *error = nullptr);
    /// Waits for the lock and runs the block under it. False when the lock couldn't be taken.
    bool coordinateFileAccess(const std::function<void()> &block, Error *error = nullptr);

private:
    bool take(bool isBlocking, Error *error);

    const Url m_url;
    const Type m_type;
    int m_file = -1;
};
