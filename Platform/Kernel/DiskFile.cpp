/*
 * Wraps one POSIX descriptor and reads and writes with pread and pwrite, which take the offset in
 * the call and leave the file position alone. m_descriptor is -1 while nothing is open, and a
 * successful open() must come before any transfer. The loops carry on after short transfers and
 * signals, so a call either moves all its bytes or reports an Error with the path.
 */
#include "Platform/Kernel/DiskFile.h"

#include <QFile>

#include <cerrno>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

DiskFile &DiskFile::operator=(DiskFile &&other) noexcept {
    if (this != &other) {
        // The descriptor held so far is closed first, or it would leak. Without the test above,
        // self-assignment would close the file.
        close();
        m_descriptor = std::exchange(other.m_descriptor, -1);
        m_path = std::move(other.m_path);
    }
    return *this;
}

bool DiskFile::open(const QString &path, Mode mode, Error *error) {
    close();
    bool writing = mode == Mode::Writing;
    // Non-blocking, so that a pipe in the place of a file doesn't hold the caller.
    int descriptor =
        ::open(QFile::encodeName(path).constData(), (writing ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0)
        return fail(error, Error::fromErrno(errno, path, writing));
    struct stat status;
    // Asked of the descriptor, so the answer holds for what was really opened. O_RDONLY opens a
    // directory too, which ends here as EISDIR; a pipe ends as EINVAL.
    if (::fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
        ::close(descriptor);
        return fail(error, Error::fromErrno(S_ISDIR(status.st_mode) ? EISDIR : EINVAL, path, writing));
    }
    m_descriptor = descriptor;
    m_path = path;
    return true;
}

void DiskFile::close() {
    if (m_descriptor >= 0)
        ::close(std::exchange(m_descriptor, -1));
}

quint64 DiskFile::size() const {
    struct stat status;
    return ::fstat(m_descriptor, &status) == 0 ? static_cast<quint64>(status.st_size) : 0;
}

bool DiskFile::readAt(quint64 offset, void *bytes, size_t size, Error *error) const {
    auto at = static_cast<char *>(bytes);
    while (size > 0) {
        ssize_t read = ::pread(m_descriptor, at, size, static_cast<off_t>(offset));
        if (read < 0 && errno == EINTR)
            continue;
        if (read < 0)
            return fail(error, Error::fromErrno(errno, m_path));
        // The end of the file before `size` bytes counts as damage, not as a short result.
        if (read == 0)
            return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, m_path));
        at += read;
        offset += static_cast<quint64>(read);
        size -= static_cast<size_t>(read);
    }
    return true;
}

QByteArray DiskFile::readAt(quint64 offset, quint64 size, Error *error) const {
    // Asked before memory is taken: the size may come from a damaged file.
    quint64 length = this->size();
    // Subtracted, since offset + size could wrap round. With length 100 and offset 90, a size of
    // 20 fails because only 10 bytes remain.
    if (offset > length || size > length - offset) {
        fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, m_path));
        return {};
    }
    QByteArray bytes(static_cast<qsizetype>(size), Qt::Uninitialized);
    if (!readAt(offset, bytes.data(), static_cast<size_t>(size), error))
        return {};
    return bytes;
}

bool DiskFile::writeAt(quint64 offset, QByteArrayView bytes, Error *error) {
    while (!bytes.isEmpty()) {
        ssize_t written = ::pwrite(
            m_descriptor, bytes.data(), static_cast<size_t>(bytes.size()), static_cast<off_t>(offset));
        if (written < 0 && errno == EINTR)
            continue;
        // Zero becomes EIO, so that the loop can't spin without progress. What was written before
        // a failure stays in the file.
        if (written <= 0)
            return fail(error, Error::fromErrno(written < 0 ? errno : EIO, m_path, true));
        bytes = bytes.sliced(written);
        offset += static_cast<quint64>(written);
    }
    return true;
}

bool DiskFile::truncate(quint64 size, Error *error) {
    if (::ftruncate(m_descriptor, static_cast<off_t>(size)) != 0)
        return fail(error, Error::fromErrno(errno, m_path, true));
    return true;
}

bool DiskFile::sync(Error *error) {
    // Leaves out metadata that reading the data back doesn't need, such as the modification time.
    if (::fdatasync(m_descriptor) != 0)
        return fail(error, Error::fromErrno(errno, m_path, true));
    return true;
}
