#include "Quillar/QLTraditionalEncryption.h"

#include "Quillar/QLBytes.h"

#include <openssl/rand.h>
#include <zlib.h>

namespace {
quint32 crcStep(quint32 crc, uchar byte) {
    static const auto table = get_crc_table();
    return static_cast<quint32>(table[(crc ^ byte) & 0xFF]) ^ crc >> 8;
}

/// By this a reader tells a wrong password: the CRC's top byte, or the time's where the CRC follows the data.
uchar highByteOfTime(const QLEntryHeader &header) {
    return static_cast<uchar>(header.dosDate() >> 8);
}
} // namespace

bool QLTraditionalEncryption::recognizes(const QLEntryHeader &header) const {
    const quint64 flags = header.generalPurposeBitFlag();
    return flags & QLEntryHeader::Encrypted && !(flags & QLEntryHeader::StronglyEncrypted) &&
           !header.encryptionHeader();
}

void QLTraditionalEncryption::setEncryption(bool encrypted, QLEntryHeader &header) const {
    const quint64 flags = header.generalPurposeBitFlag() & ~quint64(QLEntryHeader::Encrypted);
    if (!encrypted)
        return header.setGeneralPurposeBitFlag(flags);
    header.setGeneralPurposeBitFlag(
        (flags & ~quint64(QLEntryHeader::StronglyEncrypted)) | QLEntryHeader::Encrypted);
    header.setEncryptionHeader({});
}

void QLTraditionalEncryption::reset() {
    m_keys = {0x12345678, 0x23456789, 0x34567890};
    m_headerCount = 0;
    if (m_usesLowBytes) {
        for (const QChar character : m_password)
            updateKeys(static_cast<uchar>(character.unicode()));
    } else {
        for (const char byte : m_password.toUtf8())
            updateKeys(static_cast<uchar>(byte));
    }
}

bool QLTraditionalEncryption::useOtherPasswordForm() {
    if (m_usesLowBytes || ql_isASCII(m_password))
        return false;
    m_usesLowBytes = true;
    reset();
    return true;
}

void QLTraditionalEncryption::updateKeys(uchar plain) {
    m_keys[0] = crcStep(m_keys[0], plain);
    m_keys[1] = (m_keys[1] + (m_keys[0] & 0xFF)) * 134775813 + 1;
    m_keys[2] = crcStep(m_keys[2], static_cast<uchar>(m_keys[1] >> 24));
}

uchar QLTraditionalEncryption::nextKeyByte() const {
    const quint32 seed = m_keys[2] | 2;
    return static_cast<uchar>(seed * (seed ^ 1) >> 8);
}

std::optional<QByteArray> QLTraditionalEncryption::encryptNextData(const QByteArray &data, bool) {
    QByteArray output;
    if (m_headerCount == 0) {
        if (RAND_bytes(m_encryptionHeader.data(), 10) != 1)
            return {};
        const bool sizesFollow = m_header->generalPurposeBitFlag() & QLEntryHeader::SizesFollowData;
        m_encryptionHeader[10] = sizesFollow ? 0 : static_cast<uchar>(m_header->crc() >> 16);
        m_encryptionHeader[11] =
            sizesFollow ? highByteOfTime(*m_header) : static_cast<uchar>(m_header->crc() >> 24);
        m_headerCount = m_encryptionHeader.size();
        output.append(reinterpret_cast<const char *>(m_encryptionHeader.data()), 12);
    }
    output.append(data);
    for (char &byte : output) {
        const auto plain = static_cast<uchar>(byte);
        byte = static_cast<char>(plain ^ nextKeyByte());
        updateKeys(plain);
    }
    return output;
}

std::optional<QByteArray> QLTraditionalEncryption::decryptNextData(const QByteArray &data, Error *error) {
    QByteArray output = data;
    for (char &byte : output) {
        const uchar plain = static_cast<uchar>(byte) ^ nextKeyByte();
        byte = static_cast<char>(plain);
        updateKeys(plain);
    }
    const size_t missing = m_encryptionHeader.size() - m_headerCount;
    if (missing == 0)
        return output;
    const size_t taken = std::min(missing, static_cast<size_t>(output.size()));
    std::copy_n(output.cbegin(), taken, m_encryptionHeader.begin() + m_headerCount);
    m_headerCount += taken;
    if (!canPasswordBeCorrect()) {
        errorWithCode(WrongPassword, error);
        return {};
    }
    return output.mid(static_cast<qsizetype>(taken));
}

bool QLTraditionalEncryption::canPasswordBeCorrect() {
    if (!isComplete())
        return true;
    const uchar check = m_encryptionHeader[11];
    return (m_header->generalPurposeBitFlag() & QLEntryHeader::SizesFollowData &&
               check == highByteOfTime(*m_header)) ||
           check == static_cast<uchar>(m_header->crc() >> 24);
}
