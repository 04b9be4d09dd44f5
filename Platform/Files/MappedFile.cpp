#include "Platform/Files/MappedFile.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileTree.h"
#include "Platform/Files/FileWrites.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {
/// What is read into memory; anything longer goes through a copy on the disk.
constexpr qint64 longestRead = 16 << 20;

/// Reads exactly `size` bytes.
bool readAt(int file, char *data, qint64 size, qint64 offset) {
    while (size > 0) {
        const ssize_t count = ::pread(file, data, static_cast<size_t>(size), offset);
        if (count < 0 && errno == EINTR)
            continue;
        if (count == 0)
            errno = EIO;
        if (count <= 0)
            return false;
        data += count;
        size -= count;
        offset += count;
    }
    return true;
}

/// A copy that no other program knows. -1, with errno set, on failure.
int copyPrivately(int file, qint64 offset, qint64 length) {
    const QByteArray folder = Containers::temporary().toUtf8();
    int copy = ::open(folder.constData(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (copy < 0) {
        // Not every file system knows files without a name.
        QByteArray name = folder + "/.copy-XXXXXX";
        copy = ::mkostemp(name.data(), O_CLOEXEC);
        if (copy >= 0)
            ::unlink(name.constData());
    }
    // Some file systems let both share the bytes until one changes.
    if (copy < 0 || (offset == 0 && ::ioctl(copy, FICLONE, file) == 0))
        return copy;
    QByteArray buffer(std::min<qint64>(length, 1 << 20), Qt::Uninitialized);
    while (length > 0) {
        const qint64 size = std::min<qint64>(length, buffer.size());
        if (!readAt(file, buffer.data(), size, offset) || !writeAll(copy, buffer.constData(), size)) {
            const int number = errno;
            ::close(copy);
            errno = number;
            return -1;
        }
        offset += size;
        length -= size;
    }
    return copy;
}

/// Null, with errno set, on failure.
std::shared_ptr<const char> map(int file, qint64 length) {
    const size_t size = static_cast<size_t>(length);
    void *memory = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
    if (memory == MAP_FAILED)
        return nullptr;
    return {static_cast<const char *>(memory), [memory, size](const char *) { ::munmap(memory, size); }};
}
} // namespace

MappedFile::MappedFile(const QByteArray &bytes)
    : m_size(bytes.size())
    , m_bytes(bytes) {
    if (bytes.isNull())
        return;
    const auto owner = std::make_shared<const QByteArray>(bytes);
    m_owner = owner;
    m_data = owner->constData();
}

MappedFile MappedFile::open(const QString &path, Error *error, qint64 offset, qint64 length) {
    return open(path, error, offset, length, Known::ToOthers);
}

MappedFile MappedFile::openOwn(const QString &path, Error *error) {
    return open(path, error, 0, -1, Known::ToNobodyElse);
}

MappedFile MappedFile::takeOver(const QString &path, Error *error) {
    const MappedFile result = openOwn(path, error);
    ::unlink(systemPath(path).constData());
    return result;
}

MappedFile MappedFile::open(const QString &path, Error *error, qint64 offset, qint64 length, Known known) {
    const QByteArray name = systemPath(path);
    const int file = ::open(name.constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    struct stat status;
    if (file < 0 || ::fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
        fail(error, Error::fromErrno(file < 0 ? errno : EISDIR, path));
        if (file >= 0)
            ::close(file);
        return {};
    }
    if (length < 0)
        length = status.st_size - offset;
    if (offset < 0 || length < 0 || length > status.st_size || offset > status.st_size - length) {
        ::close(file);
        fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path));
        return {};
    }
    MappedFile result;
    if (length > longestRead) {
        const int copy = known == Known::ToOthers ? copyPrivately(file, offset, length) : ::dup(file);
        if (const auto bytes = copy < 0 ? nullptr : map(copy, length))
            result = MappedFile(bytes, bytes.get(), length);
        if (copy >= 0)
            ::close(copy);
    } else {
        QByteArray bytes(length, Qt::Uninitialized);
        if (readAt(file, bytes.data(), length, offset))
            result = MappedFile(bytes);
    }
    if (result.isNull())
        fail(error, Error::fromErrno(errno, path));
    ::close(file);
    return result;
}

MappedFile MappedFile::slice(qint64 offset, qint64 length) const {
    if (isNull() || offset < 0 || length < 0 || length > m_size || offset > m_size - length)
        return {};
    return {m_owner, m_data + offset, length};
}

QByteArray MappedFile::view() const {
    return isNull() ? QByteArray() : QByteArray::fromRawData(m_data, m_size);
}

QByteArray MappedFile::toByteArray() const {
    return isNull() || !m_bytes.isNull() ? m_bytes : QByteArray(m_data, m_size);
}

bool MappedFile::operator==(const MappedFile &other) const {
    return isNull() == other.isNull() && std::equal(begin(), end(), other.begin(), other.end());
}
