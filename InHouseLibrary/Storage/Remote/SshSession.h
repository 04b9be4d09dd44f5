#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QList>

#include <functional>
#include <memory>
#include <optional>

class DiskFile;
class SshConnection;

inline const QString SshErrorDomain = u"libssh2"_s;
inline const QString SftpErrorDomain = u"libssh2-sftp"_s;
inline constexpr qint64 SftpPermissionDenied = 3;

struct SshLogin {
    QString host;
    int port = 22;
    QString user, password;

    bool operator==(const SshLogin &) const = default;
};

/// An item of an SSH server.
struct SshItem {
    /// As bytes; empty where it was asked for by its path.
    QByteArray name;
    bool isFolder = false;
    quint64 size = 0;
    /// Seconds since 1970.
    quint64 modified = 0;
};

/// A login on an SSH server, for files. Belongs to one thread at a time.
///
/// Paths are the server's own bytes. Every call waits for the server, as long as that moves at all; after one
/// that it has left unanswered, the session is broken and good for nothing more. What it refuses has the
/// error domain "libssh2-sftp", or is a missing file.
class SshSession {
public:
    /// Asked again and again; a call that waits ends soon after a yes.
    using CancelCheck = std::function<bool()>;
    /// Asked about the fingerprint of the server's key, before it gets the password.
    using KeyCheck = std::function<Error(const QString &fingerprint)>;
    /// Hears the bytes that are done.
    using Progress = std::function<void(qint64 done)>;

    /// Null on failure.
    static std::unique_ptr<SshSession> open(
        const SshLogin &login, const KeyCheck &keyCheck, const CancelCheck &isCancelled, Error *error);
    ~SshSession();

    const SshLogin &login() const;
    /// Whether it can go on. The server may have hung up meanwhile.
    bool isAlive() const;
    void setCancelCheck(const CancelCheck &isCancelled);

    /// The folder that the login begins in. Empty on failure.
    QByteArray home(Error *error);
    /// Of what a link leads to.
    std::optional<SshItem> item(const QByteArray &path, Error *error);
    /// Links as such, without "." and "..".
    std::optional<QList<SshItem>> itemsIn(const QByteArray &path, Error *error);
    bool makeFolder(const QByteArray &path, Error *error);
    bool removeFolder(const QByteArray &path, Error *error);
    /// A file or a link.
    bool removeFile(const QByteArray &path, Error *error);
    /// Some servers replace what stands there.
    bool rename(const QByteArray &from, const QByteArray &to, Error *error);
    /// Without a date, it only looks whether it might set one.
    bool setModified(const QByteArray &path, std::optional<quint64> modified, Error *error);

    // These write over a file that is there.
    enum class Way { Fastest, Sftp };
    bool send(const DiskFile &file, const QByteArray &to, Way way, const Progress &progress, Error *error);
    bool copy(const QByteArray &from, const QByteArray &to, const Progress &progress, Error *error);
    /// Reads to the file's end, whatever size was expected.
    bool fetch(const QByteArray &from, qint64 expectedSize, const DiskFile &file, const Progress &progress,
        Error *error);

private:
    class Handle;
    /// Fills bytes with what comes from the place on; answers how many, 0 at the end, less after it has told
    /// an error.
    using Source = std::function<qint64(char *bytes, qint64 room, qint64 place)>;

    explicit SshSession(std::unique_ptr<SshConnection> connection);
    qint64 read(const Handle &source, char *bytes, qint64 size);
    bool write(const QByteArray &to, const Progress &progress, Error *error, const Source &source);
    /// For what SCP has left undone: false, with an error, when that is all.
    bool mayGoOn(Error *error);

    const std::unique_ptr<SshConnection> m_connection;
    /// Not after a first failure: libssh2 1.10 then goes on with a channel that has gone, and crashes.
    bool m_usesScp = true;
};
