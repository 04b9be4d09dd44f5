#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

// Names on servers, which may have other encodings than ours.

/// Sets KTNSFileName, by which an item can be addressed, from the bytes that a server knows it by; and a
/// readable name where they aren't text in the account's encoding.
void setNameFromBytes(QVariantMap *attributes, const QByteArray &name, quint32 encoding = 4);

/// How an account's server wants the names that it is given.
struct PathOptions {
    /// A number of TextEncoding.
    quint32 fileNameEncoding = 4;
    /// 1 to 4, as for KT_stringByChangingUnicodeNormalization(); 0 keeps names as they are.
    qint64 unicodeNormalization = 2;

    static PathOptions fromOptions(const QVariantMap &options);
    QString key() const;
    /// Null, with an error, when the encoding lacks a character.
    Url convert(const Url &url, Error *error) const;
};
