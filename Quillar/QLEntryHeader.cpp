#include "Quillar/QLEntryHeader.h"

#include "Quillar/QLBytes.h"

namespace {
constexpr quint64 zip64Tag = 0x0001;
}

void QLEntryHeader::setLastModDate(Date date) {
    m_lastModDate = date;
    m_dosDate = ql_dosDate(date);
}

void QLEntryHeader::setCompressedSize(quint64 size) {
    m_compressedSize = size;
    updateVersionNeeded();
}

void QLEntryHeader::setUncompressedSize(quint64 size) {
    m_uncompressedSize = size;
    updateVersionNeeded();
}

void QLEntryHeader::setFilename(const QString &filename) {
    m_filename = filename;
    m_filenameLength = static_cast<quint64>(ql_precomposedUTF8Length(filename));
}

bool QLEntryHeader::isResourceFork() const {
    return ql_isResourceForkPath(m_filename);
}

bool QLEntryHeader::useZip64Extensions() const {
    const QList<quint64> values = zip64Values();
    return std::any_of(
        values.begin(), values.end(), [this](quint64 value) { return needsZip64Block(value); });
}

QByteArray QLEntryHeader::zip64ExtraField() const {
    QByteArray values;
    for (const quint64 value : zip64Values()) {
        if (needsZip64Block(value))
            ql_appendLittleInt64(values, value);
    }
    QByteArray field;
    if (!values.isEmpty()) {
        ql_appendLittleInt16(field, zip64Tag);
        ql_appendLittleInt16(field, static_cast<quint64>(values.size()));
        field.append(values);
    }
    if (m_encryptionHeader)
        m_encryptionHeader->appendToExtraFieldData(field);
    return field;
}

quint64 QLEntryHeader::parseFields(const QByteArray &data, qsizetype &offset) {
    m_versionNeededToExtract = ql_hostInt16(data, offset);
    m_generalPurposeBitFlag = ql_hostInt16(data, offset);
    m_compressionMethod = ql_hostInt16(data, offset);
    m_dosDate = static_cast<quint32>(ql_hostInt32(data, offset));
    m_lastModDate = ql_dateWithDosDate(m_dosDate);
    m_crc = ql_hostInt32(data, offset);
    m_compressedSize = ql_hostInt32(data, offset);
    m_uncompressedSize = ql_hostInt32(data, offset);
    m_filenameLength = ql_hostInt16(data, offset);
    m_wasRead = true;
    return ql_hostInt16(data, offset);
}

void QLEntryHeader::appendFields(QByteArray &data) {
    m_extraField = zip64ExtraField();
    if (!ql_isASCII(m_filename))
        m_generalPurposeBitFlag |= TextIsUTF8;
    ql_appendLittleInt16(data, m_versionNeededToExtract);
    ql_appendLittleInt16(data, m_generalPurposeBitFlag);
    ql_appendLittleInt16(data, m_compressionMethod);
    ql_appendLittleInt32(data, m_dosDate);
    ql_appendLittleInt32(data, m_crc);
    ql_appendLittleInt32(data, needsZip64Block(m_compressedSize) ? zip64Limit : m_compressedSize);
    ql_appendLittleInt32(data, needsZip64Block(m_uncompressedSize) ? zip64Limit : m_uncompressedSize);
    ql_appendLittleInt16(data, static_cast<quint64>(ql_precomposedUTF8Length(m_filename)));
    ql_appendLittleInt16(data, extraFieldLength());
}

quint64 QLEntryHeader::lengthOfExtraField() {
    if (m_extraField.isEmpty() && !m_wasRead)
        m_extraField = zip64ExtraField();
    return extraFieldLength();
}

void QLEntryHeader::walkExtraField(const QList<quint64 *> &values, bool endsAtZip64Block) {
    qsizetype offset = 0;
    while (offset + 4 <= m_extraField.size()) {
        const qsizetype start = offset;
        const quint64 tag = ql_hostInt16(m_extraField, offset);
        const quint64 size = ql_hostInt16(m_extraField, offset);
        const qsizetype end = offset + static_cast<qsizetype>(size);
        if (end > m_extraField.size())
            return;
        if (tag == zip64Tag) {
            for (quint64 *value : values) {
                if (*value == zip64Limit && offset + 8 <= end)
                    *value = ql_hostInt64(m_extraField, offset);
            }
            if (endsAtZip64Block)
                return;
        } else if (QLEncryptionHeader::recognizesTag(tag)) {
            m_encryptionHeader = QLEncryptionHeader::recordWithData(m_extraField, start);
        }
        offset = end;
    }
}
