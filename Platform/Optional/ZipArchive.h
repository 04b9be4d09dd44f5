#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <functional>
#include <optional>

/// One entry of a zip archive. The registry makes bare ones, which stand for folders that have no entry of
/// their own, by the name "QLCDHeader".
class ZipEntry : public Object {
public:
    static std::shared_ptr<ZipEntry> newEntry();

    virtual QString filename() const = 0;
    virtual void setFilename(const QString &filename) = 0;
    /// The POSIX mode stands in the high 16 bits.
    virtual quint64 externalFileAttributes() const = 0;
    virtual void setExternalFileAttributes(quint64 attributes) = 0;
    virtual bool isDirectory() const = 0;
    virtual bool isPasswordProtected() const = 0;
    /// One of ZipArchive::EncryptionType.
    virtual quint64 encryptionType() const = 0;
    /// What the entry's encryption record says: for AES the key strength 1, 2 or 3 (128, 192 or 256 bits).
    virtual std::optional<quint64> encryptionMethod() const = 0;
    virtual Date lastModDate() const = 0;
    virtual quint64 uncompressedSize() const = 0;
};

/// A zip archive on disk, opened by the class that is registered as "QLFileArchive".
///
/// Operations run on the calling thread and block it. Callers hold monitor() while they extract or add.
class ZipArchive {
public:
    enum Result : int { Cancelled = 0, Done = 1, Failed = -1, WrongPassword = -2 };
    enum EncryptionType : quint64 { NoEncryption = 0, TraditionalEncryption = 1, AESEncryption = 2 };
    /// Hears of the bytes done and in total after each chunk, and once with `finished` at the end, then with
    /// the error of a failure that has one. May set `stop`.
    using Handler =
        std::function<void(quint64 done, quint64 total, bool finished, bool &stop, const Error &error)>;

    virtual ~ZipArchive() = default;

    /// Null when the file is no readable archive, or when this program has no zip library. A missing or empty
    /// file makes an empty archive, which is written with its first entry.
    static std::shared_ptr<ZipArchive> archiveWithArchivePath(
        const QString &path, const QString &password = {});

    virtual std::recursive_mutex &monitor() const = 0;
    /// A copy of the central directory, in its order, from one entry on.
    virtual QList<std::shared_ptr<ZipEntry>> entries(qsizetype first = 0) const = 0;
    /// The password given at opening, else null.
    virtual QString generalPassword() const = 0;
    /// Extracts one entry of this archive to the path.
    virtual Result inflateFile(const std::shared_ptr<ZipEntry> &file, const QString &path,
        const QString &password = {}, const Handler &handler = {}) = 0;
    /// Adds a file, folder or link under the name given, with the general password if none is given. One that
    /// fails or is cancelled leaves the archive as it was. The resource-fork flag has no effect.
    virtual Result deflateFile(const QString &path, const QString &pathInArchive, bool usingResourceFork,
        const QString &password = {}, EncryptionType encryptionType = NoEncryption,
        const Handler &handler = {}) = 0;

protected:
    virtual bool openArchive(const QString &path, const QString &password) = 0;
};
