#include "InHouseLibrary/Foundation/Files/KTNSFileBSDLock.h"

#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

bool KTNSFileBSDLock::take(bool isBlocking, Error *error) {
    const int file = ::open(m_url.path().toUtf8().constData(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return fail(error, Error::fromErrno(errno, m_url.path()));
    const int operation = (m_type == Exclusive ? LOCK_EX : LOCK_SH) | (isBlocking ? 0 : LOCK_NB);
    int result;
    do
        result = ::flock(file, operation);
    while (result != 0 && errno == EINTR);
    if (result != 0) {
        const int number = errno;
        ::close(file);
        return fail(error, Error(BSDErrorDomain, number, QString::fromLocal8Bit(std::strerror(number))));
    }
    m_file = file;
    return true;
}

void KTNSFileBSDLock::lock() {
    if (!isLocked())
        take(true, nullptr);
}

void KTNSFileBSDLock::unlock() {
    if (isLocked())
        ::close(std::exchange(m_file, -1)); // Which gives the lock back.
}

bool KTNSFileBSDLock::tryLock(Error *error) {
    return isLocked() || take(false, error);
}

bool KTNSFileBSDLock::coordinateFileAccess(const std::function<void()> &block, Error *error) {
    if (!isLocked() && !take(true, error))
        return false;
    struct Release {
        KTNSFileBSDLock &lock;
        ~Release() { lock.unlock(); }
    } release{*this};
    block();
    return true;
}
