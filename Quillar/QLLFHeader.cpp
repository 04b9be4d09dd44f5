#include "Quillar/QLLFHeader.h"

#include "Platform/Kernel/Format.h"
#include "Quillar/QLBytes.h"

namespace {
constexpr quint64 fixedLength = 30;
}

std::optional<QLLFHeader> QLLFHeader::recordWithData(const QLSource &data, quint64 offset) {
    const QByteArray fixed = data.bytesAt(offset, fixedLength);
    qsizetype cursor = 0;
    if (ql_hostInt32(fixed, cursor) != magicNumber)
        return {};
    QLLFHeader header;
    const quint64 extraFieldLength = header.parseFields(fixed, cursor);
    const QByteArray rest = data.bytesAt(offset + fixedLength, header.m_filenameLength + extraFieldLength);
    if (rest.isNull())
        return {};
    cursor = static_cast<qsizetype>(header.m_filenameLength);
    header.m_extraField = rest.mid(cursor);
    if (data.isFile())
        header.m_filename = ql_stringFromUTF8(rest.left(cursor));
    else
        header.m_filename = ql_string(rest, cursor = 0, header.m_filenameLength);
    header.parseZip64ExtraField();
    return header;
}

std::optional<QLLFHeader> QLLFHeader::recordWithArchivePath(const QString &path, quint64 offset) {
    DiskFile file;
    return file.open(path, DiskFile::Mode::Reading) ? recordWithData(file, offset) : std::nullopt;
}

void QLLFHeader::reserveZip64Extensions() {
    m_reservesZip64 = true;
    updateVersionNeeded();
}

QByteArray QLLFHeader::data() {
    QByteArray data = ql_dataWithLittleInt32(magicNumber);
    appendFields(data);
    ql_appendPrecomposedUTF8String(data, m_filename);
    return data + m_extraField;
}

quint64 QLLFHeader::length() {
    return fixedLength + m_filenameLength + lengthOfExtraField();
}

QString QLLFHeader::description() const {
    return format("%@ modified %@, %qu bytes (%qu compressed)", m_filename, m_lastModDate, m_uncompressedSize,
        m_compressedSize);
}
