#pragma once

#include "Platform/Optional/ZipArchive.h"
#include "Quillar/QLArchive.h"
#include "Quillar/QLStream.h"

/// An archive on disk, to which entries are added one at a time and from which they are extracted.
///
/// The file is a complete archive after every addition, and while one runs, too: without the new entry.
class QLFileArchive : public QLArchive, public ZipArchive {
public:
    /// Null when the file is no readable archive; a missing or empty one makes an empty archive.
    static std::shared_ptr<QLFileArchive> archiveWithArchivePath(
        const QString &path, const QString &password = {});

    std::recursive_mutex &monitor() const override { return Object::monitor(); }
    QList<std::shared_ptr<ZipEntry>> entries(qsizetype first) const override;
    QString generalPassword() const override { return m_generalPassword; }

    /// What stands at the path is written over.
    Result inflateFile(const std::shared_ptr<ZipEntry> &file, const QString &path, const QString &password,
        const Handler &handler) override;
    /// With the general password.
    Result inflateFile(const std::shared_ptr<ZipEntry> &file, const QString &path);
    /// To the place that the entry's name gives it below the folder, never outside.
    Result inflateFileToDirectory(const std::shared_ptr<ZipEntry> &file, const QString &folder);
    /// All entries. Where names are taken in the folder, others are found. Links and names that its file
    /// system can't hold are left out; the last call of the handler tells of one, though the result is Done.
    Result inflateToDirectory(const QString &folder, bool usingResourceFork, const Handler &handler = {});
    /// All entries, into a new folder beside the archive.
    Result inflateToDiskUsingResourceFork(bool usingResourceFork);

    Result deflateFile(const QString &path, const QString &pathInArchive, bool usingResourceFork,
        const QString &password = {}, EncryptionType encryptionType = NoEncryption,
        const Handler &handler = {}) override;
    Result deflateFileRelativeToPath(
        const QString &path, const QString &base, bool usingResourceFork) override;
    /// The folder under the name given, and everything below it.
    Result deflateDirectory(const QString &path, const QString &pathInArchive, bool usingResourceFork);

    /// Unzips the one path that is an archive, beside it; zips one or several others into a new archive
    /// beside them. Takes a text or a list of them. Null when there is nothing to do or no archive to open.
    static std::shared_ptr<QLFileArchive> process(const QVariant &pathOrPaths, bool usingResourceFork,
        const std::weak_ptr<QLInvoker> &invoker = {}, const std::weak_ptr<QLArchiveDelegate> &delegate = {});

private:
    /// Where an entry goes: to a path that the caller vouches for, or below a folder which it must not leave.
    enum class Place { Anywhere, Folder, ExpansionFolder };
    class Addition;

    bool openArchive(const QString &path, const QString &password) override;
    quint64 endOfEntries(const DiskFile &file) const;
    Result extract(const std::shared_ptr<QLCDHeader> &header, const QString &path, const QString &password,
        const Handler &handler, Place place);
    void setAttributes(const QLCDHeader &header, const QString &path) const;

    QString m_generalPassword;
    quint64 m_fileSize = 0;
    /// Where the next entry goes.
    quint64 m_end = 0;
    /// Made for the first file.
    std::unique_ptr<QLDeflater> m_deflater;
};
