#pragma once

#include "Platform/Optional/ZipArchive.h"
#include "Quillar/QLEntryHeader.h"
#include "Quillar/QLLFHeader.h"

/// The header of an entry in the central directory.
///
/// Its bytes are made once, or are those that were read, and stay: every addition writes the whole directory
/// again, and what other programs put into their headers must come through it.
class QLCDHeader : public ZipEntry, public QLEntryHeader {
public:
    static constexpr quint64 magicNumber = 0x02014B50;

    static std::shared_ptr<QLCDHeader> recordWithData(const QLSource &data, quint64 offset);
    static std::shared_ptr<QLCDHeader> recordWithArchivePath(const QString &path, quint64 offset);
    /// For the entry whose local header stands at the offset.
    static std::shared_ptr<QLCDHeader> headerForLocalHeader(const QLLFHeader &header, quint64 offset);
    /// UTF-8, else ISO Latin 1.
    static QString stringFromData(const QByteArray &data);

    QString filename() const override { return QLEntryHeader::filename(); }
    void setFilename(const QString &filename) override { QLEntryHeader::setFilename(filename); }
    Date lastModDate() const override { return QLEntryHeader::lastModDate(); }
    quint64 uncompressedSize() const override { return QLEntryHeader::uncompressedSize(); }
    quint64 externalFileAttributes() const override { return m_externalFileAttributes; }
    void setExternalFileAttributes(quint64 attributes) override { m_externalFileAttributes = attributes; }
    bool isDirectory() const override;
    bool isPasswordProtected() const override;
    quint64 encryptionType() const override;
    std::optional<quint64> encryptionMethod() const override;

    quint64 versionMadeBy() const { return m_versionMadeBy; }
    quint64 diskNumberStart() const { return m_diskNumberStart; }
    quint64 internalFileAttributes() const { return m_internalFileAttributes; }
    quint64 localHeaderOffset() const { return m_localHeaderOffset; }
    void setLocalHeaderOffset(quint64 offset);
    QString comment() const { return m_comment; }
    void setComment(const QString &comment);
    quint64 commentLength() const { return m_commentLength; }
    const QByteArray &cachedData() const { return m_cachedData; }

    bool isSymLink() const;
    /// Also for folders from systems without POSIX modes, which show by their names only.
    bool standsForFolder() const;
    quint64 posixPermissions() const { return m_externalFileAttributes >> 16 & 0777; }

    void parseZip64ExtraField();
    const QByteArray &data();
    quint64 length();
    QString description() const override;

private:
    QList<quint64> zip64Values() const override {
        return {m_uncompressedSize, m_compressedSize, m_localHeaderOffset};
    }

    quint64 m_versionMadeBy = 789;
    quint64 m_diskNumberStart = 0;
    quint64 m_internalFileAttributes = 0;
    quint64 m_externalFileAttributes = 0;
    quint64 m_localHeaderOffset = 0;
    quint64 m_commentLength = 0;
    QString m_comment;
    QByteArray m_cachedData;
};
