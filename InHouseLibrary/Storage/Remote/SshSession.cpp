#include "InHouseLibrary/Storage/Remote/SshSession.h"

#include "InHouseLibrary/Storage/Remote/ListedSize.h"
#include "InHouseLibrary/Storage/Remote/ScpTransfer.h"
#include "InHouseLibrary/Storage/Remote/SshConnection.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileWrites.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <unistd.h>

namespace {
/// libssh2 keeps this much on its way: with less, it waits for the server after each piece.
constexpr qsizetype windowSize = 4 << 20;
constexpr qsizetype smallestRead = 8 << 10;
constexpr qsizetype mostItemsInFolder = 1'000'000;

unsigned sizeOf(const QByteArray &path) {
    return static_cast<unsigned>(path.size());
}

SshItem itemOf(const QByteArray &name, const LIBSSH2_SFTP_ATTRIBUTES &attributes) {
    const auto has = [&](unsigned long flag) { return (attributes.flags & flag) != 0; };
    return {name, has(LIBSSH2_SFTP_ATTR_PERMISSIONS) && LIBSSH2_SFTP_S_ISDIR(attributes.permissions),
        has(LIBSSH2_SFTP_ATTR_SIZE) ? attributes.filesize : 0,
        has(LIBSSH2_SFTP_ATTR_ACMODTIME) ? attributes.mtime : 0};
}
} // namespace

/// An open file or folder of the server.
class SshSession::Handle {
public:
    Handle(SshConnection &connection, const QByteArray &path, unsigned long flags, long mode,
        int type = LIBSSH2_SFTP_OPENFILE)
        : m_connection(connection)
        , m_handle(connection.await([&] {
            return libssh2_sftp_open_ex(connection.sftp, path.constData(), sizeOf(path), flags, mode, type);
        })) {}
    ~Handle() { close(); }
    Handle(const Handle &) = delete;
    Handle &operator=(const Handle &) = delete;

    explicit operator bool() const { return m_handle; }
    LIBSSH2_SFTP_HANDLE *get() const { return m_handle; }
    /// False when the server hasn't taken all.
    bool close() {
        LIBSSH2_SFTP_HANDLE *const open = std::exchange(m_handle, nullptr);
        return !open || (!m_connection.isBroken() &&
                            m_connection.await([&] { return libssh2_sftp_close_handle(open); }) == 0);
    }

private:
    SshConnection &m_connection;
    LIBSSH2_SFTP_HANDLE *m_handle;
};

SshSession::SshSession(std::unique_ptr<SshConnection> connection)
    : m_connection(std::move(connection)) {}

SshSession::~SshSession() = default;

std::unique_ptr<SshSession> SshSession::open(
    const SshLogin &login, const KeyCheck &keyCheck, const CancelCheck &isCancelled, Error *error) {
    auto connection = std::make_unique<SshConnection>(login);
    connection->setCancelCheck(isCancelled);
    return connection->begin(keyCheck, error)
               ? std::unique_ptr<SshSession>(new SshSession(std::move(connection)))
               : nullptr;
}

const SshLogin &SshSession::login() const {
    return m_connection->login;
}
bool SshSession::isAlive() const {
    return m_connection->isAlive();
}
void SshSession::setCancelCheck(const CancelCheck &isCancelled) {
    m_connection->setCancelCheck(isCancelled);
}

// Items

QByteArray SshSession::home(Error *error) {
    std::array<char, 4096> path;
    const int size = m_connection->await([&] {
        return libssh2_sftp_symlink_ex(
            m_connection->sftp, ".", 1, path.data(), path.size(), LIBSSH2_SFTP_REALPATH);
    });
    if (size <= 0)
        m_connection->refused(error);
    return QByteArray(path.data(), std::max(size, 0));
}

std::optional<SshItem> SshSession::item(const QByteArray &path, Error *error) {
    LIBSSH2_SFTP_ATTRIBUTES attributes = {};
    if (m_connection->await([&] {
            return libssh2_sftp_stat_ex(
                m_connection->sftp, path.constData(), sizeOf(path), LIBSSH2_SFTP_STAT, &attributes);
        }) == 0)
        return itemOf({}, attributes);
    m_connection->refused(error);
    return std::nullopt;
}

std::optional<QList<SshItem>> SshSession::itemsIn(const QByteArray &path, Error *error) {
    const Handle folder(*m_connection, path, 0, 0, LIBSSH2_SFTP_OPENDIR);
    QList<SshItem> items;
    while (folder) {
        if (items.size() > mostItemsInFolder) {
            fail(error, Error::cocoa(CocoaError::FileReadTooLarge));
            return std::nullopt;
        }
        std::array<char, 4096> name;
        LIBSSH2_SFTP_ATTRIBUTES attributes = {};
        const int size = m_connection->await([&] {
            return libssh2_sftp_readdir_ex(folder.get(), name.data(), name.size(), nullptr, 0, &attributes);
        });
        if (size == 0)
            return items;
        if (size < 0)
            break;
        const QByteArray text(name.data(), size);
        if (text != "." && text != "..")
            items.append(itemOf(text, attributes));
    }
    m_connection->refused(error);
    return std::nullopt;
}

bool SshSession::makeFolder(const QByteArray &path, Error *error) {
    return m_connection->await([&] {
        return libssh2_sftp_mkdir_ex(m_connection->sftp, path.constData(), sizeOf(path), 0755);
    }) == 0 ||
           m_connection->refused(error);
}

bool SshSession::removeFolder(const QByteArray &path, Error *error) {
    return m_connection->await([&] {
        return libssh2_sftp_rmdir_ex(m_connection->sftp, path.constData(), sizeOf(path));
    }) == 0 ||
           m_connection->refused(error);
}

bool SshSession::removeFile(const QByteArray &path, Error *error) {
    return m_connection->await([&] {
        return libssh2_sftp_unlink_ex(m_connection->sftp, path.constData(), sizeOf(path));
    }) == 0 ||
           m_connection->refused(error);
}

bool SshSession::rename(const QByteArray &from, const QByteArray &to, Error *error) {
    constexpr long flags =
        LIBSSH2_SFTP_RENAME_OVERWRITE | LIBSSH2_SFTP_RENAME_ATOMIC | LIBSSH2_SFTP_RENAME_NATIVE;
    return m_connection->await([&] {
        return libssh2_sftp_rename_ex(
            m_connection->sftp, from.constData(), sizeOf(from), to.constData(), sizeOf(to), flags);
    }) == 0 ||
           m_connection->refused(error);
}

bool SshSession::setModified(const QByteArray &path, std::optional<quint64> modified, Error *error) {
    LIBSSH2_SFTP_ATTRIBUTES attributes = {};
    if (modified)
        attributes.flags = LIBSSH2_SFTP_ATTR_ACMODTIME;
    attributes.atime = attributes.mtime = modified.value_or(0);
    return m_connection->await([&] {
        return libssh2_sftp_stat_ex(
            m_connection->sftp, path.constData(), sizeOf(path), LIBSSH2_SFTP_SETSTAT, &attributes);
    }) == 0 ||
           m_connection->refused(error);
}

// Contents

bool SshSession::mayGoOn(Error *error) {
    if (m_connection->isBroken())
        return m_connection->failed(error);
    return !m_connection->isCancelled() || fail(error, Error::url(UrlError::Cancelled));
}

bool SshSession::send(
    const DiskFile &file, const QByteArray &to, Way way, const Progress &progress, Error *error) {
    const auto length = file.size(error);
    if (!length)
        return false;
    const qint64 size = static_cast<qint64>(*length);
    // By SCP, no server says whether it could take all.
    if (way == Way::Fastest && m_usesScp && ScpTransfer::canName(to)) {
        const bool isSent = ScpTransfer::send(*m_connection, file, to, progress);
        const auto sent = isSent ? item(to, nullptr) : std::nullopt;
        m_usesScp = sent && static_cast<qint64>(sent->size) == size;
        if (m_usesScp)
            return true;
    }
    return mayGoOn(error) && write(to, progress, error, [&](char *bytes, qint64 room, qint64 place) {
        const qint64 count = std::min(room, size - place);
        return file.readAt(static_cast<quint64>(place), bytes, static_cast<size_t>(count), error) ? count
                                                                                                  : -1;
    });
}

bool SshSession::copy(const QByteArray &from, const QByteArray &to, const Progress &progress, Error *error) {
    const Handle source(*m_connection, from, LIBSSH2_FXF_READ, 0);
    if (!source)
        return m_connection->refused(error);
    return write(to, progress, error, [&](char *bytes, qint64 room, qint64) {
        const qint64 count = read(source, bytes, room);
        if (count < 0)
            m_connection->refused(error);
        return count;
    });
}

bool SshSession::fetch(const QByteArray &from, qint64 expectedSize, const DiskFile &file,
    const Progress &progress, Error *error) {
    // What an attempt before has left would stand in the file, too.
    const auto empty = [&] {
        return ((file.size() == 0 || ::ftruncate(file.descriptor(), 0) == 0) &&
                   ::lseek(file.descriptor(), 0, SEEK_SET) == 0) ||
               fail(error, Error::fromErrno(errno, file.path(), true));
    };
    if (!empty())
        return false;
    if (m_usesScp && ScpTransfer::canName(from)) {
        m_usesScp = ScpTransfer::fetch(*m_connection, from, expectedSize, file, progress);
        if (m_usesScp)
            return true;
    }
    if (!mayGoOn(error) || !empty())
        return false;
    const Handle source(*m_connection, from, LIBSSH2_FXF_READ, 0);
    if (!source)
        return m_connection->refused(error);
    QByteArray piece;
    qint64 done = 0, size = 0;
    GrowthLimit limit(file.path(), mostBytesOfFile(expectedSize));
    const auto readNext = [&] {
        // libssh2 asks the server for four times the room that it is given, also beyond the file's end.
        const qint64 ahead = done <= expectedSize ? expectedSize - done : done;
        const qint64 room = std::clamp<qint64>(ahead / 4 + 1, smallestRead, windowSize);
        piece.resize(std::max<qint64>(piece.size(), room));
        return read(source, piece.data(), room);
    };
    while ((size = readNext()) > 0) {
        if (!writeAll(file.descriptor(), piece.constData(), static_cast<size_t>(size)))
            return fail(error, Error::fromErrno(errno, file.path(), true));
        progress(done += size);
        if (!limit.allows(done, error) || !mayGoOn(error))
            return false;
    }
    return size == 0 || m_connection->refused(error);
}

qint64 SshSession::read(const Handle &source, char *bytes, qint64 size) {
    return m_connection->await(
        [&] { return libssh2_sftp_read(source.get(), bytes, static_cast<size_t>(size)); });
}

bool SshSession::write(const QByteArray &to, const Progress &progress, Error *error, const Source &source) {
    Handle target(*m_connection, to, LIBSSH2_FXF_WRITE | LIBSSH2_FXF_CREAT | LIBSSH2_FXF_TRUNC, 0644);
    if (!target)
        return m_connection->refused(error);
    // From `start` on lies what the server hasn't confirmed. libssh2 knows how much of it is on its way.
    QByteArray window(2 * windowSize, Qt::Uninitialized);
    qsizetype start = 0, end = 0;
    qint64 done = 0;
    bool isAtEnd = false;
    while (true) {
        if (!isAtEnd && end - start < windowSize) {
            if (end + windowSize > window.size()) {
                std::memmove(window.data(), window.constData() + start, static_cast<size_t>(end - start));
                end -= std::exchange(start, 0);
            }
            const qint64 size = source(window.data() + end, window.size() - end, done + end - start);
            if (size < 0)
                return false;
            isAtEnd = size == 0;
            end += size;
        }
        if (start == end)
            return target.close() || m_connection->refused(error);
        const ssize_t written = m_connection->await([&] {
            return libssh2_sftp_write(
                target.get(), window.constData() + start, static_cast<size_t>(end - start));
        });
        if (written < 0)
            return m_connection->refused(error);
        start += written;
        progress(done += written);
        if (!mayGoOn(error))
            return false;
    }
}
