#pragma once

#include <QByteArray>

#include <optional>

/// The block of an extra field that says how an entry is encrypted.
struct QLEncryptionHeader {
    enum Type : quint64 { None = 0, Strong = 1, AES = 2 };

    quint64 type = None;
    /// For AES the key strength 1, 2 or 3; for strong encryption the identifier of its algorithm.
    quint64 encryptionMethod = 0;
    quint64 keyBitLength = 0;
    quint64 version = 0;
    /// How an AES entry is compressed, since its header's own method says AES.
    quint64 compressionMethod = 0;

    static bool recognizesTag(quint64 tag) { return tag == 0x9901 || tag == 0x0017; }
    /// Parses the block that begins at the offset with its tag.
    static std::optional<QLEncryptionHeader> recordWithData(const QByteArray &data, qsizetype offset);
    void appendToExtraFieldData(QByteArray &data) const;
};
