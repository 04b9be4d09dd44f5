#include "Platform/Files/FileManager.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"

#include <QHash>
#include <QSet>
#include <QStorageInfo>
#include <QTextBoundaryFinder>
#include <QUuid>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <ctime>
#include <mutex>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {
constexpr qsizetype longestFileName = 255;

bool failed(Error *error, const QByteArray &path, bool writing) {
    return fail(error, Error::fromErrno(errno, textOf(path), writing));
}

bool failed(Error *error, int number, const QByteArray &path) {
    return fail(error, Error::fromErrno(number, textOf(path), true));
}

QString typeOf(mode_t mode) {
    switch (mode & S_IFMT) {
    case S_IFREG:
        return FileAttribute::typeRegular;
    case S_IFDIR:
        return FileAttribute::typeDirectory;
    case S_IFLNK:
        return FileAttribute::typeSymbolicLink;
    case S_IFSOCK:
        return FileAttribute::typeSocket;
    case S_IFCHR:
        return FileAttribute::typeCharacterSpecial;
    case S_IFBLK:
        return FileAttribute::typeBlockSpecial;
    default:
        return FileAttribute::typeUnknown;
    }
}

QByteArray newName() {
    return '.' + QUuid::createUuid().toByteArray(QUuid::WithoutBraces).toUpper();
}

constexpr qsizetype markLength = sizeof ".00000000-0000-0000" - 1;

/// How all hidden names of this program begin, and of no other.
const QByteArray &ownMark() {
    // Never destroyed: the settings are written at the program's very end.
    static const auto &mark = *new QByteArray(newName().first(markLength));
    return mark;
}

QByteArray hiddenName() {
    return '/' + ownMark() + newName().sliced(markLength) + ".archive";
}

const QByteArray lockExtension = QByteArrayLiteral(".lock");

/// By this lock, others know that what has the mark is in use. The system ends it with the program.
void lockOwnItems(const QByteArray &folder) {
    static auto &mutex = *new std::mutex;
    static auto &folders = *new QSet<QByteArray>;
    const std::lock_guard lock(mutex);
    if (folders.contains(folder))
        return;
    const QByteArray path = folder + '/' + ownMark() + lockExtension;
    const int file = ::open(path.constData(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600);
    if (file >= 0 && ::flock(file, LOCK_SH) == 0)
        folders.insert(folder);
    else if (file >= 0)
        ::close(file);
}

bool isHiddenName(const QByteArray &name) {
    const QUuid uuid = QUuid::fromString(QLatin1String(name.mid(1, 36)));
    return !uuid.isNull() && name == '.' + uuid.toByteArray(QUuid::WithoutBraces).toUpper() + ".archive";
}

/// Whether an item with all below it is this user's and nobody has touched it since.
bool isUntouchedSince(time_t time, const QByteArray &path) {
    struct stat status;
    // Copies get the dates of their sources, but not this one.
    if (!isThere(path, &status) || status.st_uid != ::geteuid() || status.st_ctim.tv_sec >= time)
        return false;
    QList<QByteArray> names;
    return !S_ISDIR(status.st_mode) ||
           (readNames(path, names) && std::all_of(names.begin(), names.end(), [&](const QByteArray &name) {
               return isUntouchedSince(time, path + '/' + name);
           }));
}

/// Removes what programs that were killed in mid-write have left in a folder; looks once a day.
void removeLeftovers(const QByteArray &folder) {
    constexpr time_t day = 24 * 60 * 60;
    const auto now = time_t(Date::now().secondsSince1970());
    // What is younger may be in use, however long this program has been asleep.
    static const time_t firstUse = now;
    {
        // Never destroyed: the settings are written at the program's very end.
        static auto &mutex = *new std::mutex;
        static auto &lastLooks = *new QHash<QByteArray, time_t>;
        const std::lock_guard lock(mutex);
        const auto last = lastLooks.constFind(folder);
        if (last != lastLooks.cend() && *last > now - day)
            return;
        lastLooks.insert(folder, now);
    }
    QList<QByteArray> names;
    readNames(folder, names);
    for (const QByteArray &name : std::as_const(names)) {
        if (isHiddenName(name) && isUntouchedSince(std::min(firstUse, now - day), folder + '/' + name))
            discardTree(folder + '/' + name);
    }
}

/// Where the contents of a file stand: links are followed, also to a file that is yet to be made. Empty, with
/// errno set, for links that lead nowhere.
QByteArray behindLinks(QByteArray path) {
    struct stat status;
    for (int links = 0; isThere(path, &status) && S_ISLNK(status.st_mode); ++links) {
        char destination[PATH_MAX];
        const ssize_t length = ::readlink(path.constData(), destination, sizeof destination);
        if (length < 0 || links == 40) {
            errno = length < 0 ? errno : ELOOP;
            return {};
        }
        const QByteArray next(destination, length);
        path = next.startsWith('/') ? next : parentOf(path) + '/' + next;
    }
    return path;
}

/// An unused name on the file system of `target`, out of the user's sight. Empty for no target.
QByteArray temporaryPathFor(const QByteArray &target) {
    if (target.isEmpty())
        return {};
    QByteArray folder = parentOf(target);
    const QByteArray home = Containers::home().toUtf8() + '/';
    if (target.startsWith(home)) {
        const QByteArray temporary = Containers::temporary().toUtf8();
        struct stat here, there;
        if (::stat(folder.constData(), &here) == 0 && ::stat(temporary.constData(), &there) == 0 &&
            here.st_dev == there.st_dev) {
            folder = temporary;
            lockOwnItems(folder);
        }
    }
    removeLeftovers(folder);
    return folder + hiddenName();
}

/// Renames, but never onto something. The answer is errno's.
int renameToFreePlace(const QByteArray &from, const QByteArray &to) {
    if (FileWrites::current()->rename(from.constData(), to.constData(), RENAME_NOREPLACE) == 0)
        return 0;
    if (errno != EINVAL && errno != ENOSYS)
        return errno;
    // Not every file system can promise it; at least none of our threads comes between.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    if (isThere(to))
        return EEXIST;
    return FileWrites::current()->rename(from.constData(), to.constData()) == 0 ? 0 : errno;
}

bool syncItem(const QByteArray &path) {
    const int file = ::open(path.constData(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
    if (file < 0)
        return false;
    const int result = FileWrites::current()->sync(file);
    const int number = errno;
    ::close(file);
    errno = number;
    return result == 0;
}

/// Brings an item with all below it to the disk.
bool syncTree(const QByteArray &path) {
    struct stat status;
    if (!isThere(path, &status))
        return false;
    if (S_ISDIR(status.st_mode)) {
        QList<QByteArray> names;
        if (!readNames(path, names) || !std::all_of(names.begin(), names.end(), [&](const QByteArray &name) {
                return syncTree(path + '/' + name);
            }))
            return false;
    } else if (!S_ISREG(status.st_mode)) {
        return true;
    }
    return syncItem(path);
}

/// Brings an item's name to the disk. Some file systems don't do that for a folder by itself: only a disk
/// that fails, or has gone, counts.
bool syncNameOf(const QByteArray &path) {
    return syncItem(parentOf(path)) || errno != EIO;
}

/// Copies an item near `target`; with `sync`, it's on the disk then. Empty on failure, with nothing left
/// behind.
QByteArray copyNear(
    const QByteArray &from, const QByteArray &target, bool sync, const CopyProgress &progress, Error *error) {
    const QByteArray temporary = temporaryPathFor(target);
    if (copyTree(from, temporary, sync, progress, error))
        return temporary;
    discardTree(temporary);
    return {};
}

bool applyPermissions(const QVariantMap &attributes, const QByteArray &path) {
    const QVariant permissions = attributes.value(FileAttribute::permissions);
    return !permissions.isValid() || ::chmod(path.constData(), permissions.toUInt() & 07777) == 0;
}

bool applyDates(const QVariantMap &attributes, const QByteArray &path) {
    const QVariant modification = attributes.value(FileAttribute::modificationDate);
    if (modification.canConvert<Date>()) {
        const double seconds = modification.value<Date>().secondsSince1970();
        const double whole = std::floor(seconds);
        // Some file systems take only both times at once.
        const timespec times[] = {{0, UTIME_NOW},
            {static_cast<time_t>(whole), std::min(std::lround((seconds - whole) * 1e9), 999999999L)}};
        if (::utimensat(AT_FDCWD, path.constData(), times, AT_SYMLINK_NOFOLLOW) != 0)
            return false;
    }
    const QVariant creation = attributes.value(FileAttribute::creationDate);
    return !creation.canConvert<Date>() || setCreationDate(path, creation.value<Date>().secondsSince1970());
}

QVariantMap extendedAttributesOf(const QByteArray &path, const QList<QByteArray> &names) {
    QVariantMap result;
    for (const QByteArray &name : names) {
        if (name.startsWith("user.sonvera."))
            continue;
        QByteArray value(XATTR_SIZE_MAX, Qt::Uninitialized);
        const ssize_t length = ::lgetxattr(path.constData(), name.constData(), value.data(), value.size());
        if (length >= 0)
            result.insert(QString::fromUtf8(name.mid(5)), value.left(length));
    }
    return result;
}

/// Whether a name can be given as a text and found again by it.
bool isText(const QByteArray &folder, const QByteArray &name) {
    if (textOf(name).toUtf8() == name)
        return true;
    systemLog("Left out an item whose name isn't UTF-8: %@",
        textOf(folder) + u'/' + QString::fromLatin1(name.toPercentEncoding()));
    return false;
}

bool listBelow(const QByteArray &folder, const QByteArray &prefix, QStringList &result) {
    QList<QByteArray> names;
    if (!readNames(folder, names))
        return false;
    for (const QByteArray &name : names) {
        if (!isText(folder, name))
            continue;
        const QByteArray path = folder + '/' + name;
        struct stat status;
        result.append(textOf(prefix + name));
        // What vanishes or is closed to us while we list is no reason to hide the rest.
        if (isThere(path, &status) && S_ISDIR(status.st_mode))
            listBelow(path, prefix + name + '/', result);
    }
    return true;
}
} // namespace

FileManager &FileManager::defaultManager() {
    static FileManager manager;
    return manager;
}

bool FileManager::fileExists(const QString &path, bool *isFolder) const {
    struct stat status;
    const bool exists = ::stat(systemPath(path).constData(), &status) == 0;
    if (isFolder)
        *isFolder = exists && S_ISDIR(status.st_mode);
    return exists;
}

bool FileManager::isWritable(const QString &path) const {
    return FileWrites::current()->access(systemPath(path).constData(), W_OK) == 0;
}

QStringList FileManager::contentsOfFolder(const QString &path, Error *error) const {
    const QByteArray folder = systemPath(path);
    QList<QByteArray> names;
    if (!readNames(folder, names)) {
        failed(error, folder, false);
        return {};
    }
    QStringList result;
    result.reserve(names.size());
    for (const QByteArray &name : names) {
        if (isText(folder, name))
            result.append(textOf(name));
    }
    return result;
}

static FolderFile fileOf(const QByteArray &name, const struct stat &status) {
    const auto &[seconds, nanoseconds] = status.st_mtim;
    return {textOf(name), Date::since1970(double(seconds) + double(nanoseconds) / 1e9), status.st_ino};
}

std::optional<QList<FolderFile>> FileManager::filesInFolder(const QString &path, Error *error) const {
    const QByteArray folder = systemPath(path);
    QList<QByteArray> names;
    const int descriptor = ::open(folder.constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0 || !readNames(folder, names)) {
        failed(error, folder, false);
        if (descriptor >= 0)
            ::close(descriptor);
        return {};
    }
    QList<FolderFile> files;
    files.reserve(names.size());
    for (const QByteArray &name : std::as_const(names)) {
        struct stat status;
        // A file that has just gone is left out.
        if (::fstatat(descriptor, name.constData(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
            S_ISREG(status.st_mode) && isText(folder, name))
            files.append(fileOf(name, status));
    }
    ::close(descriptor);
    return files;
}

std::optional<FolderFile> FileManager::file(const QString &path) const {
    const QByteArray item = systemPath(path);
    struct stat status;
    if (!isThere(item, &status) || !S_ISREG(status.st_mode))
        return {};
    return fileOf(item.mid(item.lastIndexOf('/') + 1), status);
}

QStringList FileManager::subpaths(const QString &path, Error *error) const {
    const QByteArray folder = systemPath(path);
    QStringList result;
    if (!listBelow(folder, {}, result))
        failed(error, folder, false);
    return result;
}

QVariantMap FileManager::attributesOfItem(const QString &path, Error *error) const {
    const QByteArray item = systemPath(path);
    // Long folders are listed with this, so it asks no more often than it must.
    struct statx status;
    if (::statx(AT_FDCWD, item.constData(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &status) !=
        0) {
        failed(error, item, false);
        return {};
    }
    QVariantMap result = {
        {FileAttribute::type, typeOf(status.stx_mode)},
        {FileAttribute::size, static_cast<qint64>(status.stx_size)},
        {FileAttribute::modificationDate, QVariant::fromValue(Date::since1970(secondsOf(status.stx_mtime)))},
        {FileAttribute::permissions, static_cast<qint64>(status.stx_mode & 07777)},
        {FileAttribute::ownerID, static_cast<qint64>(status.stx_uid)},
        {FileAttribute::groupID, static_cast<qint64>(status.stx_gid)},
        {FileAttribute::referenceCount, static_cast<qint64>(status.stx_nlink)},
        {FileAttribute::fileNumber, static_cast<qint64>(status.stx_ino)},
    };
    const QList<QByteArray> names = userAttributesOf(item);
    const double created = !names.isEmpty()                ? creationDateOf(item)
                           : status.stx_mask & STATX_BTIME ? secondsOf(status.stx_btime)
                                                           : 0;
    if (created != 0)
        result.insert(FileAttribute::creationDate, QVariant::fromValue(Date::since1970(created)));
    if (const QVariantMap extended = extendedAttributesOf(item, names); !extended.isEmpty())
        result.insert(FileAttribute::extendedAttributes, extended);
    return result;
}

QVariantMap FileManager::attributesOfFileSystem(const QString &path, Error *error) const {
    const QByteArray item = systemPath(path);
    struct statvfs status;
    if (FileWrites::current()->diskStatus(item.constData(), &status) != 0) {
        failed(error, item, false);
        return {};
    }
    // Some network file systems don't tell.
    if (status.f_blocks == 0)
        return {};
    return {
        {FileAttribute::systemSize, static_cast<qint64>(status.f_blocks * status.f_frsize)},
        {FileAttribute::systemFreeSize, static_cast<qint64>(status.f_bavail * status.f_frsize)},
    };
}

bool FileManager::isOnLocalVolume(const QString &path) const {
    static const QSet<QByteArray> remote = {"nfs", "nfs4", "cifs", "smb3", "smbfs", "afs", "ceph", "9p",
        "coda", "davfs", "fuse.sshfs", "fuse.rclone", "fuse.gvfsd-fuse", "fuse.kio-fuse", "fuse.davfs2",
        "fuse.s3fs", "fuse.curlftpfs", "fuse.glusterfs"};
    return !remote.contains(QStorageInfo(path).fileSystemType());
}

bool FileManager::areOnOneVolume(const QString &path, const QString &other) const {
    struct stat one, two;
    return ::stat(systemPath(path).constData(), &one) == 0 &&
           ::stat(systemPath(other).constData(), &two) == 0 && one.st_dev == two.st_dev;
}

bool FileManager::setAttributes(const QVariantMap &attributes, const QString &path, Error *error) {
    const QByteArray item = systemPath(path);
    struct stat status;
    if (!isThere(item, &status) || (!S_ISLNK(status.st_mode) && !applyPermissions(attributes, item)) ||
        !applyDates(attributes, item))
        return failed(error, item, true);
    return true;
}

bool FileManager::createFolder(
    const QString &path, bool withParents, const QVariantMap &attributes, Error *error) {
    const QByteArray folder = systemPath(path);
    const auto isFolder = [&] {
        struct stat status;
        return ::stat(folder.constData(), &status) == 0 && S_ISDIR(status.st_mode);
    };
    // To try would hold up all who change something in the folder around it.
    if (withParents && isFolder())
        return true;
    if (FileWrites::current()->makeFolder(folder.constData(), 0777) != 0) {
        if (errno == EEXIST && withParents && isFolder())
            return true;
        const QByteArray parent = parentOf(folder);
        if (errno != ENOENT || !withParents || folder.isEmpty() || parent == folder)
            return failed(error, folder, true);
        if (!createFolder(textOf(parent), true, {}, error))
            return false;
        if (FileWrites::current()->makeFolder(folder.constData(), 0777) != 0 && errno != EEXIST)
            return failed(error, folder, true);
    }
    if (!applyPermissions(attributes, folder))
        return failed(error, folder, true);
    applyDates(attributes, folder);
    return true;
}

bool FileManager::writeFile(
    const QByteArray &contents, const QString &path, Error *error, const QVariantMap &attributes) {
    const QByteArray target = behindLinks(systemPath(path));
    if (target.isEmpty())
        return fail(error, Error::fromErrno(errno, path, true));
    struct stat replaced;
    const bool replaces = isThere(target, &replaced) && S_ISREG(replaced.st_mode);
    const QByteArray temporary = temporaryPathFor(target);
    // What is secret must not be readable by others for a moment either.
    const bool isPrivate = replaces || attributes.contains(FileAttribute::permissions);
    const int file = FileWrites::current()->open(
        temporary.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, isPrivate ? 0600 : 0666);
    if (file < 0)
        return failed(error, target, true);
    bool written = (!replaces || ::fchmod(file, replaced.st_mode & 07777) == 0) &&
                   applyPermissions(attributes, temporary) &&
                   writeAll(file, contents.constData(), static_cast<size_t>(contents.size())) &&
                   FileWrites::current()->sync(file) == 0;
    int number = errno;
    if (::close(file) != 0 && written) {
        written = false;
        number = errno;
    }
    if (written) {
        if (replaces) {
            addUserAttributes(target, temporary);
            setCreationDate(temporary, creationDateOf(target));
        }
        applyDates(attributes, temporary);
        if (FileWrites::current()->rename(temporary.constData(), target.constData()) == 0)
            return true;
        number = errno;
    }
    ::unlink(temporary.constData());
    return failed(error, number, target);
}

QByteArray FileManager::contentsOfFile(const QString &path, Error *error) const {
    const QByteArray item = systemPath(path);
    // A pipe without a writer would block for ever.
    const int file = ::open(item.constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    struct stat status;
    if (file < 0 || ::fstat(file, &status) != 0) {
        failed(error, item, false);
        if (file >= 0)
            ::close(file);
        return {};
    }
    // The size is a hint only: the file may grow or shrink meanwhile.
    QByteArray contents(static_cast<qsizetype>(status.st_size) + 1, Qt::Uninitialized);
    qsizetype filled = 0;
    ssize_t count;
    while ((count = ::read(file, contents.data() + filled, contents.size() - filled)) != 0) {
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            break;
        filled += count;
        if (filled == contents.size())
            contents.resize(filled * 2);
    }
    const int number = errno;
    ::close(file);
    if (count < 0) {
        fail(error, Error::fromErrno(number, path));
        return {};
    }
    contents.truncate(filled);
    return contents;
}

bool FileManager::copyItem(
    const QString &from, const QString &to, Error *error, const CopyProgress &progress, bool syncs) {
    const QByteArray source = systemPath(from);
    const QByteArray target = systemPath(to);
    if (!isThere(source))
        return failed(error, source, false);
    if (isThere(target))
        return failed(error, EEXIST, target);
    if (liesIn(parentOf(target), source))
        return failed(error, EINVAL, target);
    const QByteArray temporary = copyNear(source, target, syncs, progress, error);
    if (temporary.isEmpty())
        return false;
    if (const int number = renameToFreePlace(temporary, target)) {
        discardTree(temporary);
        return failed(error, number, target);
    }
    if (!syncs || syncNameOf(target))
        return true;
    const int number = errno;
    discardTree(target);
    return failed(error, number, target);
}

bool FileManager::copyItemReplacing(
    const QString &from, const QString &to, Error *error, const CopyProgress &progress, bool syncs) {
    const QByteArray source = systemPath(from);
    const QByteArray target = systemPath(to);
    if (!isThere(target))
        return copyItem(from, to, error, progress, syncs);
    if (liesIn(target, source) || liesIn(source, target))
        return failed(error, EINVAL, target);
    const QByteArray temporary = copyNear(source, target, syncs, progress, error);
    if (temporary.isEmpty())
        return false;
    if (replaceItem(to, textOf(temporary), error))
        return !syncs || syncNameOf(target) || failed(error, target, true);
    discardTree(temporary);
    return false;
}

bool FileManager::moveItem(
    const QString &from, const QString &to, Error *error, const CopyProgress &progress) {
    const QByteArray source = systemPath(from);
    const QByteArray target = systemPathOfNew(to);
    struct stat status;
    if (!isThere(source, &status))
        return failed(error, source, true);
    // The other Unicode form of its own name is a place that an item may move to.
    const QByteArray existing = systemPath(to);
    if (existing != source && isThere(existing))
        return failed(error, EEXIST, existing);
    const int number = renameToFreePlace(source, target);
    if (number == 0)
        return true;
    if (number != EXDEV)
        return failed(error, number, target);

    const QByteArray temporary = copyNear(source, target, true, progress, error);
    if (temporary.isEmpty())
        return false;
    if (const int refusal = renameToFreePlace(temporary, target)) {
        discardTree(temporary);
        return failed(error, refusal, target);
    }
    syncItem(parentOf(target));
    if (removeTree(source, error))
        return true;
    // A folder may have lost some of its items already; then the copy is the only whole one.
    if (!S_ISDIR(status.st_mode))
        discardTree(target);
    return false;
}

bool FileManager::removeItem(const QString &path, Error *error) {
    return removeTree(systemPath(path), error);
}

bool FileManager::replaceItem(const QString &path, const QString &with, Error *error) {
    QByteArray target = systemPath(path);
    const QByteArray given = systemPath(with);
    struct stat old, status;
    if (!isThere(given, &status))
        return failed(error, given, true);
    if (!isThere(target, &old))
        return moveItem(with, path, error);
    if (S_ISLNK(old.st_mode) && S_ISREG(status.st_mode)) {
        target = behindLinks(target);
        if (target.isEmpty())
            return fail(error, Error::fromErrno(errno, path, true));
        if (!isThere(target, &old))
            return moveItem(with, textOf(target), error);
    }
    if (old.st_dev == status.st_dev && old.st_ino == status.st_ino)
        return true;
    QByteArray source = given;
    if (old.st_dev != status.st_dev) {
        source = copyNear(given, target, true, {}, error);
        if (source.isEmpty())
            return false;
    } else if (!syncTree(given)) {
        return failed(error, given, true);
    }
    if ((old.st_mode & S_IFMT) == (status.st_mode & S_IFMT) && !S_ISLNK(status.st_mode))
        ::chmod(source.constData(), old.st_mode & 07777);
    addUserAttributes(target, source);
    setCreationDate(source, creationDateOf(target));

    const FileWrites::Use writes = FileWrites::current();
    int result;
    QList<QByteArray> unneeded;
    if (!S_ISDIR(old.st_mode) && !S_ISDIR(status.st_mode)) {
        result = writes->rename(source.constData(), target.constData());
    } else {
        result = writes->rename(source.constData(), target.constData(), RENAME_EXCHANGE);
        if (result != 0 && (errno == EINVAL || errno == ENOSYS)) {
            // This file system can't exchange: the old item steps aside, and back again if need be.
            // Nobody may take it for a leftover, since it's the only one for a moment.
            const QByteArray aside = parentOf(target) + hiddenName() + ".replaced";
            result = writes->rename(target.constData(), aside.constData());
            if (result == 0) {
                result = writes->rename(source.constData(), target.constData());
                const int number = errno;
                if (result == 0)
                    unneeded.append(aside);
                else
                    ::rename(aside.constData(), target.constData());
                errno = number;
            }
        } else if (result == 0) {
            unneeded.append(source);
        }
    }
    const int number = errno;
    if (source != given && result == 0)
        unneeded.append(given);
    else if (source != given)
        discardTree(source);
    // Until the new item's name is on the disk, the others may be all that a power loss leaves.
    if (!unneeded.isEmpty())
        syncItem(parentOf(target));
    for (const QByteArray &item : unneeded)
        discardTree(item);
    return result == 0 || failed(error, number, target);
}

bool FileManager::keepFile(const QString &path, const QString &at, Error *error) {
    return ::link(systemPath(path).constData(), systemPathOfNew(at).constData()) == 0 ||
           copyItem(path, at, error);
}

bool FileManager::createSymbolicLink(const QString &path, const QString &destination, Error *error) {
    const QByteArray link = systemPath(path);
    return ::symlink(destination.toUtf8().constData(), link.constData()) == 0 || failed(error, link, true);
}

QString FileManager::destinationOfSymbolicLink(const QString &path, Error *error) const {
    const QByteArray link = systemPath(path);
    char destination[PATH_MAX];
    const ssize_t length = ::readlink(link.constData(), destination, sizeof destination);
    if (length < 0) {
        failed(error, link, false);
        return {};
    }
    return QString::fromUtf8(destination, length);
}

QString FileManager::createTemporaryFile(const QString &target, Error *error) {
    const QByteArray path = temporaryPathFor(behindLinks(systemPath(target)));
    const int file =
        FileWrites::current()->open(path.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file < 0) {
        failed(error, path, true);
        return {};
    }
    ::close(file);
    return textOf(path);
}

QString FileManager::createTemporaryFolder(const QString &target, Error *error) {
    const QByteArray path = temporaryPathFor(systemPath(target));
    if (FileWrites::current()->makeFolder(path.constData(), 0777) != 0) {
        failed(error, path, true);
        return {};
    }
    return textOf(path);
}

void FileManager::removeUnfinishedItems() {
    const QByteArray folder = Containers::temporary().toUtf8();
    QList<QByteArray> names;
    readNames(folder, names);
    for (const QByteArray &name : std::as_const(names)) {
        const QByteArray mark = name.first(std::min(markLength, name.size())), path = folder + '/' + name;
        if (name != mark + lockExtension || mark == ownMark())
            continue;
        const int file = ::open(path.constData(), O_RDONLY | O_CLOEXEC);
        if (file >= 0 && ::flock(file, LOCK_EX | LOCK_NB) == 0) {
            // Since the first look, it may have made more.
            QList<QByteArray> items;
            readNames(folder, items);
            for (const QByteArray &item : std::as_const(items))
                if (item.startsWith(mark) && isHiddenName(item))
                    discardTree(folder + '/' + item);
            ::unlink(path.constData());
        }
        if (file >= 0)
            ::close(file);
    }
}

bool setAside(const QString &path, Error *error, const QStringList &endings) {
    const QString file = textOf(behindLinks(systemPath(path)));
    const QString first = file + u".damaged"_s;
    QString name = first;
    Error problem;
    bool isMoved = FileManager::defaultManager().moveItem(file, name, &problem);
    for (int number = 2; !isMoved && problem.is(CocoaErrorDomain, CocoaError::FileWriteFileExists);
         ++number) {
        problem = {};
        name = first + QString::number(number);
        isMoved = FileManager::defaultManager().moveItem(file, name, &problem);
    }
    for (const QString &ending : isMoved ? endings : QStringList()) {
        Error left;
        if (!FileManager::defaultManager().moveItem(file + ending, name + ending, &left) &&
            !left.isNoSuchFile())
            problem = left;
    }
    return !problem || fail(error, problem);
}

QString fittingFileName(const QString &name) {
    // What follows the dot of "Dr. " is none.
    constexpr qsizetype longestExtension = 32;
    const QString extension = Paths::pathExtension(name);
    return extension.size() > longestExtension
               ? fittingFileName(name, {}, {})
               : fittingFileName(Paths::deletingPathExtension(name), {}, extension);
}

QString fittingFileName(const QString &givenBase, const QString &suffix, const QString &extension) {
    const QString end = suffix + (extension.isEmpty() ? QString() : u'.' + extension);
    const QString base = QString(givenBase).replace(u'/', u'_');
    const qsizetype room = longestFileName - end.toUtf8().size();
    if (base.toUtf8().size() <= room)
        return base + end;
    QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, base);
    qsizetype cut = 0;
    for (qsizetype next = finder.toNextBoundary(); next > 0; next = finder.toNextBoundary()) {
        if (base.left(next).toUtf8().size() > room)
            break;
        cut = next;
    }
    return base.left(cut) + end;
}
