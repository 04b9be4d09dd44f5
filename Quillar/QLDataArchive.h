#pragma once

#include "Quillar/QLArchive.h"

#include <QVariantList>

/// An archive held whole in memory. It knows no encryption, reports nothing and can't be cancelled.
class QLDataArchive : public QLArchive {
public:
    // Keys of a record of inflatedFiles().
    static const QString fileData;
    static const QString fileAttributes;
    static const QString path;

    static std::shared_ptr<QLDataArchive> archiveWithArchivePath(const QString &path);
    /// Null when the data is no readable archive.
    static std::shared_ptr<QLDataArchive> archiveWithArchiveData(const QByteArray &data);

    /// A complete archive once something was added.
    const QByteArray &data() const { return m_data; }
    /// What the last inflateAll() gave: for each entry its path, its attributes and, folders apart, its
    /// bytes.
    const QList<QVariantMap> &inflatedFiles() const { return m_inflatedFiles; }

    ZipArchive::Result inflateAll();
    /// For a folder its name, for a link its target. None when the entry is damaged, encrypted or compressed
    /// in an unknown way.
    std::optional<QByteArray> inflateFile(const QLCDHeader &header, QVariantMap *attributes = nullptr) const;
    /// All entries. Where names are taken in the folder, others are found.
    ZipArchive::Result inflateInFolder(
        const QString &folder, const QString &folderName, bool usingResourceFork);

    ZipArchive::Result deflateFileRelativeToPath(
        const QString &path, const QString &base, bool usingResourceFork) override;
    /// Needs a name.
    ZipArchive::Result deflateData(
        const QByteArray &data, const QString &filename, const QVariantMap &attributes = {});

private:
    ZipArchive::Result add(QLLFHeader &local, const QByteArray &data, quint64 externalFileAttributes);

    QByteArray m_data;
    QList<QVariantMap> m_inflatedFiles;
};
