#include "Tests/Support/SimulatedDisks.h"

#include <QDirIterator>
#include <QHash>

#include <algorithm>
#include <cerrno>
#include <climits>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {
const QByteArray openFiles = "/proc/self/fd/";

QByteArray destinationOf(const QByteArray &link) {
    char path[PATH_MAX];
    return {path, std::max<ssize_t>(::readlink(link.constData(), path, sizeof path), 0)};
}

qint64 sizeOf(int file) {
    struct stat status;
    return ::fstat(file, &status) == 0 ? status.st_size : 0;
}

qint64 placeIn(int file) {
    return ::lseek(file, 0, SEEK_CUR);
}
} // namespace

SimulatedDisk::SimulatedDisk(const QString &folder)
    : m_folder(QDir::cleanPath(folder).toUtf8() + '/') {}

bool SimulatedDisk::holds(const QByteArray &path) const {
    return QByteArray(path + '/').startsWith(m_folder);
}

bool SimulatedDisk::refuses(const QByteArray &path, qint64 growth) const {
    const int number = holds(path) ? refusalOf(growth) : 0;
    if (number != 0)
        errno = number;
    return number != 0;
}

bool SimulatedDisk::refuses(int file, qint64 end) const {
    return refuses(destinationOf(openFiles + QByteArray::number(file)), end - sizeOf(file));
}

int SimulatedDisk::open(const char *path, int flags, mode_t mode) {
    return (flags & O_ACCMODE) != O_RDONLY && refuses(path) ? -1 : FileWrites::open(path, flags, mode);
}

int SimulatedDisk::makeFolder(const char *path, mode_t mode) {
    // One that exists is told as such on every disk.
    return ::access(path, F_OK) != 0 && refuses(path) ? -1 : FileWrites::makeFolder(path, mode);
}

int SimulatedDisk::remove(const char *path) {
    return refuses(path) ? -1 : FileWrites::remove(path);
}

int SimulatedDisk::rename(const char *from, const char *to, unsigned flags) {
    if (refuses(from) || refuses(to))
        return -1;
    if (holds(from) == holds(to))
        return FileWrites::rename(from, to, flags);
    errno = EXDEV;
    return -1;
}

ssize_t SimulatedDisk::write(int file, const void *data, size_t size) {
    const std::lock_guard lock(m_writing);
    return refuses(file, placeIn(file) + qint64(size)) ? -1 : FileWrites::write(file, data, size);
}

ssize_t SimulatedDisk::writeAt(int file, const void *data, size_t size, off_t offset) {
    const std::lock_guard lock(m_writing);
    return refuses(file, offset + qint64(size)) ? -1 : FileWrites::writeAt(file, data, size, offset);
}

ssize_t SimulatedDisk::copy(int from, int to, size_t size) {
    const std::lock_guard lock(m_writing);
    const qint64 count = std::min(qint64(size), sizeOf(from) - placeIn(from));
    return refuses(to, placeIn(to) + count) ? -1 : FileWrites::copy(from, to, size);
}

int SimulatedDisk::truncate(int file, off_t size) {
    return refuses(file, size) ? -1 : FileWrites::truncate(file, size);
}

int SimulatedDisk::sync(int file) {
    return refuses(file, 0) ? -1 : FileWrites::sync(file);
}

RefusingDisk::RefusingDisk(const QString &folder, int error)
    : SimulatedDisk(folder)
    , m_error(error) {
    replace(this);
}

int RefusingDisk::access(const char *path, int mode) {
    // Only rights can be asked for beforehand.
    if (!(mode & W_OK) || !holds(path) || (m_error != EACCES && m_error != EROFS))
        return FileWrites::access(path, mode);
    errno = m_error;
    return -1;
}

SmallDisk::SmallDisk(const QString &folder, qint64 bytes)
    : SimulatedDisk(folder)
    , m_bytes(bytes) {
    replace(this);
}

int SmallDisk::refusalOf(qint64 growth) const {
    return growth > 0 && growth > freeBytes() ? ENOSPC : 0;
}

qint64 SmallDisk::freeBytes() const {
    QHash<ino_t, qint64> sizes;
    const auto count = [&](const QByteArray &path) {
        struct stat status;
        if (::stat(path.constData(), &status) == 0 && S_ISREG(status.st_mode))
            sizes.insert(status.st_ino, status.st_size);
    };
    QDirIterator files(QString::fromUtf8(m_folder), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext())
        count(files.next().toUtf8());
    QDirIterator links(QString::fromUtf8(openFiles), QDir::Files | QDir::System);
    while (links.hasNext())
        if (const QByteArray link = links.next().toUtf8(); holds(destinationOf(link)))
            count(link);
    qint64 bytes = m_bytes;
    for (const qint64 size : std::as_const(sizes))
        bytes -= size;
    return std::max<qint64>(bytes, 0);
}

int SmallDisk::diskStatus(const char *path, struct statvfs *status) {
    const int result = FileWrites::diskStatus(path, status);
    if (result == 0 && holds(path)) {
        status->f_blocks = fsblkcnt_t(m_bytes) / status->f_frsize;
        status->f_bavail = status->f_bfree = fsblkcnt_t(freeBytes()) / status->f_frsize;
    }
    return result;
}
