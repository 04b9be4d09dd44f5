#include "Quillar/QLCDHeader.h"

#include "Platform/Kernel/Format.h"
#include "Quillar/QLBytes.h"
#include "Quillar/QLEncryption.h"

namespace {
constexpr quint64 fixedLength = 46;
// The three highest bits of the POSIX file type.
constexpr quint64 typeMask = 0xE0000000;
constexpr quint64 typeSymLink = 0xA0000000;
constexpr quint64 typeDirectory = 0x40000000;
} // namespace

std::shared_ptr<QLCDHeader> QLCDHeader::recordWithData(const QLSource &data, quint64 offset) {
    const QByteArray fixed = data.bytesAt(offset, fixedLength);
    qsizetype cursor = 0;
    if (ql_hostInt32(fixed, cursor) != magicNumber)
        return nullptr;
    auto header = make<QLCDHeader>();
    header->m_versionMadeBy = ql_hostInt16(fixed, cursor);
    const quint64 extraFieldLength = header->parseFields(fixed, cursor);
    header->m_commentLength = ql_hostInt16(fixed, cursor);
    header->m_diskNumberStart = ql_hostInt16(fixed, cursor);
    header->m_internalFileAttributes = ql_hostInt16(fixed, cursor);
    header->m_externalFileAttributes = ql_hostInt32(fixed, cursor);
    header->m_localHeaderOffset = ql_hostInt32(fixed, cursor);

    const auto filenameLength = static_cast<qsizetype>(header->m_filenameLength);
    const auto commentLength = static_cast<qsizetype>(header->m_commentLength);
    const QByteArray rest = data.bytesAt(
        offset + fixedLength, header->m_filenameLength + extraFieldLength + header->m_commentLength);
    if (rest.isNull())
        return nullptr;
    header->m_extraField = rest.mid(filenameLength, static_cast<qsizetype>(extraFieldLength));
    if (data.isFile()) {
        header->m_filename = stringFromData(rest.left(filenameLength));
        header->m_comment = ql_stringFromUTF8(rest.right(commentLength));
    } else {
        header->m_filename = ql_string(rest, cursor = 0, filenameLength);
        header->m_comment = ql_string(rest, cursor = rest.size() - commentLength, commentLength);
    }
    header->parseZip64ExtraField();
    header->m_cachedData = fixed + rest;
    return header;
}

std::shared_ptr<QLCDHeader> QLCDHeader::recordWithArchivePath(const QString &path, quint64 offset) {
    DiskFile file;
    return file.open(path, DiskFile::Mode::Reading) ? recordWithData(file, offset) : nullptr;
}

std::shared_ptr<QLCDHeader> QLCDHeader::headerForLocalHeader(const QLLFHeader &local, quint64 offset) {
    auto header = make<QLCDHeader>();
    static_cast<QLEntryHeader &>(*header) = local;
    header->m_extraField.clear();
    header->m_localHeaderOffset = offset;
    return header;
}

QString QLCDHeader::stringFromData(const QByteArray &data) {
    const QString text = ql_stringFromUTF8(data);
    return text.isNull() ? QString::fromLatin1(data) : text;
}

void QLCDHeader::setLocalHeaderOffset(quint64 offset) {
    m_localHeaderOffset = offset;
    updateVersionNeeded();
}

void QLCDHeader::setComment(const QString &comment) {
    m_comment = comment;
    m_commentLength = static_cast<quint64>(ql_precomposedUTF8Length(comment));
}

bool QLCDHeader::isDirectory() const {
    return (m_externalFileAttributes & typeMask) == typeDirectory;
}

bool QLCDHeader::isSymLink() const {
    return (m_externalFileAttributes & typeMask) == typeSymLink;
}

bool QLCDHeader::standsForFolder() const {
    return isDirectory() ||
           (m_filename.endsWith(QLatin1Char('/')) && m_uncompressedSize == 0 && !isSymLink());
}

bool QLCDHeader::isPasswordProtected() const {
    return QLEncryption::fileHasThisEncryption(*this);
}

quint64 QLCDHeader::encryptionType() const {
    return QLEncryption::encryptionTypeFromHeader(*this);
}

std::optional<quint64> QLCDHeader::encryptionMethod() const {
    return m_encryptionHeader ? std::optional(m_encryptionHeader->encryptionMethod) : std::nullopt;
}

void QLCDHeader::parseZip64ExtraField() {
    walkExtraField({&m_uncompressedSize, &m_compressedSize, &m_localHeaderOffset}, false);
}

const QByteArray &QLCDHeader::data() {
    if (!m_cachedData.isEmpty())
        return m_cachedData;
    if (!ql_isASCII(m_comment))
        m_generalPurposeBitFlag |= TextIsUTF8;
    QByteArray data = ql_dataWithLittleInt32(magicNumber);
    ql_appendLittleInt16(data, m_versionMadeBy);
    appendFields(data);
    ql_appendLittleInt16(data, static_cast<quint64>(ql_precomposedUTF8Length(m_comment)));
    ql_appendLittleInt16(data, m_diskNumberStart);
    ql_appendLittleInt16(data, m_internalFileAttributes);
    ql_appendLittleInt32(data, m_externalFileAttributes);
    ql_appendLittleInt32(data, std::min(m_localHeaderOffset, zip64Limit));
    ql_appendPrecomposedUTF8String(data, m_filename);
    data.append(m_extraField);
    ql_appendPrecomposedUTF8String(data, m_comment);
    return m_cachedData = data;
}

quint64 QLCDHeader::length() {
    return fixedLength + filenameLength() + commentLength() + lengthOfExtraField();
}

QString QLCDHeader::description() const {
    return format("%@ modified %@, %qu bytes (%qu compressed), @ %qu", m_filename,
        QLEntryHeader::lastModDate(), m_uncompressedSize, m_compressedSize, m_localHeaderOffset);
}
