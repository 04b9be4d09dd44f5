#pragma once

#include "Platform/Kernel/Date.h"
#include "Quillar/QLEncryptionHeader.h"

#include <QList>
#include <QString>

/// What the local header of an entry and its header in the central directory have in common.
class QLEntryHeader {
public:
    /// Values from here on need a Zip64 block.
    static constexpr quint64 zip64Limit = 0xFFFFFFFF;
    enum Flag : quint64 {
        Encrypted = 1,
        SizesFollowData = 1 << 3,
        StronglyEncrypted = 1 << 6,
        TextIsUTF8 = 1 << 11
    };
    enum Method : quint64 { Stored = 0, Deflated = 8, AESMethod = 99 };

    QLEntryHeader() { setLastModDate(Date::now()); }
    QLEntryHeader(const QLEntryHeader &) = default;
    QLEntryHeader &operator=(const QLEntryHeader &) = default;
    virtual ~QLEntryHeader() = default;

    quint64 versionNeededToExtract() const { return m_versionNeededToExtract; }
    void setVersionNeededToExtract(quint64 version) { m_versionNeededToExtract = version; }
    quint64 generalPurposeBitFlag() const { return m_generalPurposeBitFlag; }
    void setGeneralPurposeBitFlag(quint64 flags) { m_generalPurposeBitFlag = flags; }
    quint64 compressionMethod() const { return m_compressionMethod; }
    void setCompressionMethod(quint64 method) { m_compressionMethod = method; }
    Date lastModDate() const { return m_lastModDate; }
    void setLastModDate(Date date);
    /// The date as the archive holds it.
    quint32 dosDate() const { return m_dosDate; }
    quint64 crc() const { return m_crc; }
    void setCrc(quint64 crc) { m_crc = crc; }
    /// Setting a size also sets the version needed.
    quint64 compressedSize() const { return m_compressedSize; }
    void setCompressedSize(quint64 size);
    quint64 uncompressedSize() const { return m_uncompressedSize; }
    void setUncompressedSize(quint64 size);
    QString filename() const { return m_filename; }
    void setFilename(const QString &filename);
    /// In the archive's bytes.
    quint64 filenameLength() const { return m_filenameLength; }
    const QByteArray &extraField() const { return m_extraField; }
    void setExtraField(const QByteArray &extraField) { m_extraField = extraField; }
    quint64 extraFieldLength() const { return static_cast<quint64>(m_extraField.size()); }
    const std::optional<QLEncryptionHeader> &encryptionHeader() const { return m_encryptionHeader; }
    void setEncryptionHeader(const std::optional<QLEncryptionHeader> &header) { m_encryptionHeader = header; }

    bool isResourceFork() const;
    bool useZip64Extensions() const;
    /// A new extra field for the present values; empty when none is needed.
    QByteArray zip64ExtraField() const;

protected:
    /// The values that a Zip64 block may hold, in its order.
    virtual QList<quint64> zip64Values() const = 0;
    virtual bool needsZip64Block(quint64 value) const { return value >= zip64Limit; }
    void updateVersionNeeded() { m_versionNeededToExtract = useZip64Extensions() ? 45 : 20; }

    // The fields from the version needed to the length of the extra field, which parsing answers.
    quint64 parseFields(const QByteArray &data, qsizetype &offset);
    /// Rebuilds the extra field first.
    void appendFields(QByteArray &data);
    /// Builds the extra field of a new header if need be; that of one that was read is as it was.
    quint64 lengthOfExtraField();
    /// Reads the blocks of the extra field. A Zip64 block fills the values whose own field is full, in order.
    void walkExtraField(const QList<quint64 *> &values, bool endsAtZip64Block);

    quint64 m_versionNeededToExtract = 20;
    quint64 m_generalPurposeBitFlag = 0;
    quint64 m_compressionMethod = Deflated;
    Date m_lastModDate;
    quint32 m_dosDate = 0;
    quint64 m_crc = 0;
    quint64 m_compressedSize = 0;
    quint64 m_uncompressedSize = 0;
    quint64 m_filenameLength = 0;
    QString m_filename;
    QByteArray m_extraField;
    bool m_wasRead = false;
    std::optional<QLEncryptionHeader> m_encryptionHeader;
};
