#include "Platform/Files/DiskFile.h"

#include "Platform/Files/FileTree.h"
#include "Platform/Files/FileWrites.h"

#include <QFile>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <csignal>
#include <string>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

struct DiskFile::LockedFile {
    dev_t device;
    ino_t inode;
    bool isWriting;
    // Of interest only to the object that has locked it.
    mutable off_t size;
    mutable timespec modified;
};

namespace {
using Clock = std::chrono::steady_clock;
std::atomic<Clock::time_point> endOfWaits = Clock::time_point::max();

/// False when it can't be had in time.
bool setLock(int descriptor, bool locked) {
    struct flock range = {};
    const bool isReading = (::fcntl(descriptor, F_GETFL) & O_ACCMODE) == O_RDONLY;
    range.l_type = !locked ? F_UNLCK : isReading ? F_RDLCK : F_WRLCK;
    range.l_whence = SEEK_SET;
    constexpr std::chrono::milliseconds betweenLooks{10};
    for (;;) {
        const Clock::time_point end = endOfWaits;
        const bool isLimited = end != Clock::time_point::max();
        // A file system without locks has none who would wait for them either.
        if (::fcntl(descriptor, isLimited ? F_OFD_SETLK : F_OFD_SETLKW, &range) == 0 ||
            (errno != EINTR && errno != EAGAIN && errno != EACCES))
            return true;
        if (isLimited && Clock::now() >= end)
            return false;
        if (isLimited)
            std::this_thread::sleep_for(betweenLooks);
    }
}
} // namespace

void DiskFile::Lock::set(int descriptor, bool locked) {
    setLock(descriptor, locked);
}

void DiskFile::limitWaits(double seconds) {
    endOfWaits =
        Clock::now() + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
}

DiskFile &DiskFile::operator=(DiskFile &&other) noexcept {
    if (this != &other) {
        close();
        m_descriptor = std::exchange(other.m_descriptor, -1);
        m_path = std::move(other.m_path);
        m_locked = std::move(other.m_locked);
    }
    return *this;
}

bool DiskFile::open(const QString &path, Mode mode, Error *error) {
    struct stat status;
    return open(path, mode, status, error);
}

bool DiskFile::open(const QString &path, Mode mode, struct stat &status, Error *error) {
    close();
    bool writing = mode != Mode::Reading;
    int creating = mode == Mode::Creating ? O_CREAT : 0;
    // Non-blocking, so that a pipe in the place of a file doesn't hold the caller.
    int descriptor = FileWrites::current()->open(systemPath(path).constData(),
        (writing ? O_RDWR : O_RDONLY) | creating | O_CLOEXEC | O_NONBLOCK, 0666);
    if (descriptor < 0)
        return fail(error, Error::fromErrno(errno, path, writing));
    if (::fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
        ::close(descriptor);
        return fail(error, Error::fromErrno(S_ISDIR(status.st_mode) ? EISDIR : EINVAL, path, writing));
    }
    m_descriptor = descriptor;
    m_path = path;
    // A file that was cut, even one that was empty, is written out by some file systems when it is closed.
    if (mode != Mode::Creating || status.st_size == 0 || truncate(0, error))
        return true;
    close();
    return false;
}

bool DiskFile::openLocked(const QString &path, Mode mode, Error *error) {
    // What this thread has locked. Any thread may close it.
    thread_local std::vector<std::weak_ptr<const LockedFile>> held;
    const bool isWriting = mode != Mode::Reading;
    struct stat opened = {}, present = {};
    do {
        if (!open(path, mode, opened, error))
            return false;
        std::erase_if(held, [](const auto &file) { return file.expired(); });
        for (const auto &file : held) {
            const auto own = file.lock();
            if (own && own->inode == opened.st_ino && own->device == opened.st_dev &&
                (isWriting || own->isWriting)) {
                close();
                return fail(error, Error::fromErrno(EDEADLK, path, isWriting));
            }
        }
        if (!setLock(m_descriptor, true)) {
            close();
            return fail(error, Error::cocoa(CocoaError::FileLocking, path));
        }
    } while (::stat(systemPath(path).constData(), &present) == 0 &&
             (opened.st_ino != present.st_ino || opened.st_dev != present.st_dev));
    // Whoever had the lock before may have written it.
    ::fstat(m_descriptor, &opened);
    m_locked = std::make_shared<const LockedFile>(
        LockedFile{opened.st_dev, opened.st_ino, isWriting, opened.st_size, opened.st_mtim});
    held.push_back(m_locked);
    return true;
}

bool DiskFile::hasChangedSinceLocked() const {
    struct stat now;
    return !m_locked || ::stat(systemPath(m_path).constData(), &now) != 0 || now.st_ino != m_locked->inode ||
           now.st_dev != m_locked->device || now.st_size != m_locked->size ||
           now.st_mtim.tv_sec != m_locked->modified.tv_sec ||
           now.st_mtim.tv_nsec != m_locked->modified.tv_nsec;
}

void DiskFile::noteOwnChanges() {
    struct stat now;
    if (!m_locked || ::fstat(m_descriptor, &now) != 0)
        return;
    m_locked->size = now.st_size;
    m_locked->modified = now.st_mtim;
}

void DiskFile::close() {
    m_locked.reset();
    if (m_descriptor >= 0)
        ::close(std::exchange(m_descriptor, -1));
}

QString DiskFile::currentPath() const {
    char name[PATH_MAX];
    const std::string link = "/proc/self/fd/" + std::to_string(m_descriptor);
    const ssize_t size = ::readlink(link.c_str(), name, sizeof name);
    struct stat status;
    if (size <= 0 || ::fstat(m_descriptor, &status) != 0)
        return m_path;
    QByteArray path(name, size);
    constexpr QByteArrayView mark(" (deleted)");
    if (status.st_nlink == 0 && path.endsWith(mark))
        path.chop(mark.size());
    return QFile::decodeName(path);
}

bool DiskFile::hasName() const {
    struct stat status, found, folder;
    if (::fstat(m_descriptor, &status) != 0)
        return true;
    const QByteArray path = QFile::encodeName(currentPath());
    const auto isFile = [&] {
        return ::stat(path.constData(), &found) == 0 && found.st_dev == status.st_dev &&
               found.st_ino == status.st_ino;
    };
    // On the disk that was mounted over its folder, the name is another file's, if anybody's.
    return status.st_nlink > 0 &&
           (isFile() || ::stat(parentOf(path).constData(), &folder) != 0 || folder.st_dev == status.st_dev);
}

std::optional<quint64> DiskFile::size(Error *error) const {
    struct stat status;
    if (FileWrites::current()->status(m_descriptor, &status) == 0)
        return static_cast<quint64>(status.st_size);
    fail(error, Error::fromErrno(errno, m_path));
    return std::nullopt;
}

bool DiskFile::readAt(quint64 offset, void *bytes, size_t size, Error *error) const {
    auto at = static_cast<char *>(bytes);
    while (size > 0) {
        ssize_t read = FileWrites::current()->readAt(m_descriptor, at, size, static_cast<off_t>(offset));
        if (read < 0 && errno == EINTR)
            continue;
        if (read < 0)
            return fail(error, Error::fromErrno(errno, m_path));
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
    const auto length = this->size(error);
    if (!length)
        return {};
    if (offset > *length || size > *length - offset) {
        fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, m_path));
        return {};
    }
    QByteArray bytes(static_cast<qsizetype>(size), Qt::Uninitialized);
    if (!readAt(offset, bytes.data(), static_cast<size_t>(size), error))
        return {};
    return bytes;
}

bool DiskFile::writeAt(quint64 offset, QByteArrayView bytes, Error *error) {
    if (!writeAllAt(
            m_descriptor, bytes.data(), static_cast<size_t>(bytes.size()), static_cast<off_t>(offset)))
        return fail(error, Error::fromErrno(errno, m_path, true));
    return true;
}

bool DiskFile::clear(quint64 offset, quint64 size, Error *error) {
    constexpr quint64 step = 1 << 20;
    const QByteArray zeros(static_cast<qsizetype>(std::min(size, step)), '\0');
    while (size > 0) {
        const QByteArrayView some = QByteArrayView(zeros).first(static_cast<qsizetype>(std::min(size, step)));
        const auto length = static_cast<quint64>(some.size());
        const QByteArray bytes = readAt(offset, length, error);
        if (bytes.isNull() || (bytes != some && !writeAt(offset, some, error)))
            return false;
        offset += length;
        size -= length;
    }
    return true;
}

bool DiskFile::copyFrom(const DiskFile &source, quint64 from, quint64 size, quint64 to, Error *error) {
    // In the kernel as long as it can; some file systems refuse, others answer that nothing was there.
    ::lseek(source.m_descriptor, static_cast<off_t>(from), SEEK_SET);
    ::lseek(m_descriptor, static_cast<off_t>(to), SEEK_SET);
    while (size > 0) {
        ssize_t copied = FileWrites::current()->copy(source.m_descriptor, m_descriptor, size);
        if (copied <= 0)
            break;
        from += static_cast<quint64>(copied);
        to += static_cast<quint64>(copied);
        size -= static_cast<quint64>(copied);
    }
    constexpr quint64 step = 1 << 20;
    while (size > 0) {
        QByteArray bytes = source.readAt(from, std::min(size, step), error);
        if (bytes.isNull() || !writeAt(to, bytes, error))
            return false;
        from += static_cast<quint64>(bytes.size());
        to += static_cast<quint64>(bytes.size());
        size -= static_cast<quint64>(bytes.size());
    }
    return true;
}

bool DiskFile::reserve(quint64 end, Error *error) {
    if (::fallocate(m_descriptor, FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(end)) == 0 || errno != ENOSPC)
        return true;
    return fail(error, Error::fromErrno(errno, m_path, true));
}

bool DiskFile::truncate(quint64 size, Error *error) {
    if (FileWrites::current()->truncate(m_descriptor, static_cast<off_t>(size)) != 0)
        return fail(error, Error::fromErrno(errno, m_path, true));
    return true;
}

bool DiskFile::sync(Error *error) {
    if (FileWrites::current()->sync(m_descriptor) != 0)
        return fail(error, Error::fromErrno(errno, m_path, true));
    return true;
}

void DiskFile::beginSync(quint64 offset, quint64 size) const {
    ::sync_file_range(
        m_descriptor, static_cast<off_t>(offset), static_cast<off_t>(size), SYNC_FILE_RANGE_WRITE);
}

bool DiskFile::isOpenForWriting(const QString &path) {
    DiskFile file;
    if (!file.open(path, Mode::Reading))
        return false;
    // Whoever opens it for writing right now makes the system send a signal, which would end the program by
    // default; this one is ignored.
    ::fcntl(file.m_descriptor, F_SETSIG, SIGURG);
    if (::fcntl(file.m_descriptor, F_SETLEASE, F_RDLCK) != 0) {
        // Of a file on a server, that may only mean that the server doesn't back it.
        struct statfs disk = {};
        return errno == EAGAIN && ::fstatfs(file.m_descriptor, &disk) == 0 &&
               disk.f_type != NFS_SUPER_MAGIC && disk.f_type != CIFS_SUPER_MAGIC &&
               disk.f_type != SMB2_SUPER_MAGIC;
    }
    ::fcntl(file.m_descriptor, F_SETLEASE, F_UNLCK);
    return false;
}
