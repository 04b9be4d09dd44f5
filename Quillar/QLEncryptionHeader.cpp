#include "Quillar/QLEncryptionHeader.h"

#include "Quillar/QLBytes.h"

namespace {
constexpr quint64 tagAES = 0x9901;
constexpr quint64 tagStrong = 0x0017;
constexpr quint64 vendorAE = 0x4541;
constexpr quint64 strongFormat = 2;
} // namespace

std::optional<QLEncryptionHeader> QLEncryptionHeader::recordWithData(
    const QByteArray &data, qsizetype offset) {
    QLEncryptionHeader header;
    const quint64 tag = ql_hostInt16(data, offset);
    ql_hostInt16(data, offset);
    if (tag == tagAES) {
        header.type = AES;
        header.version = ql_hostInt16(data, offset);
        if (ql_hostInt16(data, offset) != vendorAE || offset + 3 > data.size())
            return {};
        header.encryptionMethod = static_cast<uchar>(data[offset++]);
        if (header.encryptionMethod >= 1 && header.encryptionMethod <= 3)
            header.keyBitLength = 64 + 64 * header.encryptionMethod;
        header.compressionMethod = ql_hostInt16(data, offset);
        return header;
    }
    if (tag == tagStrong && ql_hostInt16(data, offset) == strongFormat) {
        header.type = Strong;
        header.encryptionMethod = ql_hostInt16(data, offset);
        header.keyBitLength = ql_hostInt16(data, offset);
        return header;
    }
    return {};
}

void QLEncryptionHeader::appendToExtraFieldData(QByteArray &data) const {
    if (type == AES) {
        ql_appendLittleInt16(data, tagAES);
        ql_appendLittleInt16(data, 7);
        ql_appendLittleInt16(data, version);
        ql_appendLittleInt16(data, vendorAE);
        data.append(static_cast<char>(encryptionMethod));
        ql_appendLittleInt16(data, compressionMethod);
    } else if (type == Strong) {
        ql_appendLittleInt16(data, tagStrong);
        ql_appendLittleInt16(data, 8);
        ql_appendLittleInt16(data, strongFormat);
        ql_appendLittleInt16(data, encryptionMethod);
        ql_appendLittleInt16(data, keyBitLength);
        ql_appendLittleInt16(data, 1);
    }
}
