#include "Platform/Files/FileTree.h"

#include "Platform/Files/FileWrites.h"

#include <QDir>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>
#include <optional>

#include <dirent.h>
#include <fcntl.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {
// The file system keeps no creation date that can be set, so a given one is an attribute.
constexpr const char *creationDateAttribute = "user.sonvera.creationdate";
constexpr size_t copyStep = 16 << 20;

class Descriptor {
public:
    explicit Descriptor(int file)
        : m_file(file) {}
    ~Descriptor() {
        if (m_file >= 0)
            ::close(m_file);
    }
    Descriptor(const Descriptor &) = delete;
    Descriptor &operator=(const Descriptor &) = delete;
    operator int() const { return m_file; }

private:
    int m_file;
};

struct TreeCopy {
    const bool sync;
    const CopyProgress &progress;
    Error *error;
    qint64 copiedBytes = 0;

    bool failed(const QByteArray &path, bool writing) {
        return fail(error, Error::fromErrno(errno, textOf(path), writing));
    }

    bool item(const QByteArray &from, const QByteArray &to) {
        struct stat status;
        if (!isThere(from, &status))
            return failed(from, false);
        if (S_ISREG(status.st_mode))
            return file(from, to);
        if (S_ISDIR(status.st_mode))
            return folder(from, to, status);
        if (S_ISLNK(status.st_mode))
            return link(from, to, status);
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, textOf(from)));
    }

    bool file(const QByteArray &from, const QByteArray &to) {
        const Descriptor source(::open(from.constData(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
        struct stat status;
        if (source < 0 || ::fstat(source, &status) != 0)
            return failed(from, false);
        const Descriptor target(
            FileWrites::current()->open(to.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (target < 0)
            return failed(to, true);
        if (!bytes(source, from, target, to, status.st_size))
            return false;
        copyAttributes(from, to);
        return finish(target, to, status);
    }

    /// Rights and dates are the source's.
    bool finish(int target, const QByteArray &to, const struct stat &status) {
        ::fchmod(target, status.st_mode & 07777);
        const timespec times[] = {status.st_atim, status.st_mtim};
        ::futimens(target, times);
        return !sync || FileWrites::current()->sync(target) == 0 || failed(to, true);
    }

    /// Nothing where nobody can tell.
    static std::optional<quint64> roomAt(const QByteArray &path) {
        struct statvfs disk;
        if (FileWrites::current()->diskStatus(path.constData(), &disk) != 0 || disk.f_blocks == 0)
            return {};
        return disk.f_bavail * disk.f_frsize;
    }

    bool bytes(int source, const QByteArray &from, int target, const QByteArray &to, qint64 left) {
        bool inKernel = true;
        // So little that the system needn't map it anew for each file, which holds up all other threads.
        constexpr size_t bufferSize = 1 << 16;
        std::unique_ptr<char[]> buffer;
        const auto roomBefore = left > qint64(copyStep) ? roomAt(to) : std::nullopt;
        // What is left of it would take the last room, which a recording may need, and still not fit.
        const auto isInVain = [&] {
            constexpr quint64 lastRoom = 500'000'000;
            const auto room = roomBefore && left > 0 ? roomAt(to) : std::nullopt;
            // A copy that shares its content with the source takes none.
            return room && *room + copyStep / 2 < *roomBefore && *room < lastRoom && *room < quint64(left);
        };
        for (;;) {
            ssize_t copied = 0;
            if (inKernel) {
                copied = FileWrites::current()->copy(source, target, copyStep);
                const bool unsupported = copied == 0 || errno == EXDEV || errno == EINVAL ||
                                         errno == ENOSYS || errno == EOPNOTSUPP || errno == EPERM;
                // Some file systems refuse, others answer that all is done although nothing was.
                if (copied <= 0 && unsupported) {
                    inKernel = false;
                    buffer.reset(new char[bufferSize]);
                    continue;
                }
                if (copied < 0 && errno != EINTR)
                    return failed(to, true);
            } else {
                copied = ::read(source, buffer.get(), bufferSize);
                if (copied == 0)
                    return true;
                if (copied < 0 && errno != EINTR)
                    return failed(from, false);
                if (copied > 0 && !writeAll(target, buffer.get(), static_cast<size_t>(copied)))
                    return failed(to, true);
            }
            const qint64 before = copiedBytes;
            copiedBytes += std::max<ssize_t>(copied, 0);
            left -= copiedBytes - before;
            const bool isNewStep = before / qint64(copyStep) != copiedBytes / qint64(copyStep);
            if (isNewStep && isInVain()) {
                errno = ENOSPC;
                return failed(to, true);
            }
            // A slow disk would get most of it after the progress has told of the end.
            if (isNewStep && sync && FileWrites::current()->sync(target) != 0)
                return failed(to, true);
            if (progress && !progress(copiedBytes))
                return fail(error, Error::cocoa(CocoaError::UserCancelled, textOf(from)));
        }
    }

    bool folder(const QByteArray &from, const QByteArray &to, const struct stat &status) {
        QList<QByteArray> names;
        if (!readNames(from, names))
            return failed(from, false);
        if (FileWrites::current()->makeFolder(to.constData(), 0700) != 0)
            return failed(to, true);
        for (const QByteArray &name : names) {
            if (!item(from + '/' + name, to + '/' + name))
                return false;
        }
        copyAttributes(from, to);
        const Descriptor target(::open(to.constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        return target < 0 ? failed(to, true) : finish(target, to, status);
    }

    bool link(const QByteArray &from, const QByteArray &to, const struct stat &status) {
        QByteArray destination(PATH_MAX, Qt::Uninitialized);
        const ssize_t length = ::readlink(from.constData(), destination.data(), PATH_MAX);
        if (length < 0)
            return failed(from, false);
        destination.truncate(length);
        if (::symlink(destination.constData(), to.constData()) != 0)
            return failed(to, true);
        const timespec times[] = {status.st_atim, status.st_mtim};
        ::utimensat(AT_FDCWD, to.constData(), times, AT_SYMLINK_NOFOLLOW);
        return true;
    }

    /// As far as the other file system takes them.
    static void copyAttributes(const QByteArray &from, const QByteArray &to) {
        addUserAttributes(from, to);
        setCreationDate(to, creationDateOf(from));
    }
};
} // namespace

bool copyTree(
    const QByteArray &from, const QByteArray &to, bool sync, const CopyProgress &progress, Error *error) {
    return TreeCopy{sync, progress, error}.item(from, to);
}

bool removeTree(const QByteArray &path, Error *error) {
    if (isThere(path) && FileWrites::current()->remove(path.constData()) == 0)
        return true;
    return fail(error, Error::fromErrno(errno, textOf(path), true));
}

void discardTree(const QByteArray &path) {
    if (removeTree(path, nullptr))
        return;
    // Copied folders may be closed to their owner.
    std::error_code ignored;
    const auto open = [&](const std::filesystem::path &folder) {
        std::filesystem::permissions(
            folder, std::filesystem::perms::owner_all, std::filesystem::perm_options::add, ignored);
    };
    open(path.toStdString());
    for (std::filesystem::recursive_directory_iterator entry(path.toStdString(), ignored), end; entry != end;
         entry.increment(ignored)) {
        if (entry->is_directory(ignored) && !entry->is_symlink(ignored))
            open(entry->path());
    }
    removeTree(path, nullptr);
}

QList<QByteArray> userAttributesOf(const QByteArray &path) {
    char names[XATTR_LIST_MAX];
    const ssize_t size = ::llistxattr(path.constData(), names, sizeof names);
    QList<QByteArray> result;
    for (ssize_t start = 0; start < size; start += result.last().size() + 1)
        result.append(names + start);
    result.removeIf([](const QByteArray &name) { return !name.startsWith("user."); });
    return result;
}

void addUserAttributes(const QByteArray &from, const QByteArray &to) {
    for (const QByteArray &name : userAttributesOf(from)) {
        QByteArray value(XATTR_SIZE_MAX, Qt::Uninitialized);
        const ssize_t size = ::lgetxattr(from.constData(), name.constData(), value.data(), value.size());
        if (size >= 0)
            ::lsetxattr(
                to.constData(), name.constData(), value.constData(), static_cast<size_t>(size), XATTR_CREATE);
    }
}

double secondsOf(const struct statx_timestamp &time) {
    return static_cast<double>(time.tv_sec) + time.tv_nsec / 1e9;
}

double creationDateOf(const QByteArray &path) {
    char text[40];
    const ssize_t length = ::lgetxattr(path.constData(), creationDateAttribute, text, sizeof text);
    if (length > 0) {
        bool isNumber = false;
        const double given = QByteArray(text, length).toDouble(&isNumber);
        if (isNumber)
            return given;
    }
    struct statx status;
    if (::statx(AT_FDCWD, path.constData(), AT_SYMLINK_NOFOLLOW, STATX_BTIME, &status) != 0 ||
        !(status.stx_mask & STATX_BTIME))
        return 0;
    return secondsOf(status.stx_btime);
}

bool setCreationDate(const QByteArray &path, double secondsSince1970) {
    const QByteArray text = QByteArray::number(secondsSince1970, 'f', 6);
    return ::lsetxattr(path.constData(), creationDateAttribute, text.constData(), text.size(), 0) == 0;
}
