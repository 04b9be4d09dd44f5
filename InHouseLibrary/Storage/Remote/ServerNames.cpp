/*
 * Translates between the bytes by which a server knows its items and the program's names, after
 * the encoding and normalization of the account.
 */
#include "InHouseLibrary/Storage/Remote/ServerNames.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Formats/TextEncoding.h"
#include "Platform/Kernel/Format.h"

PathOptions PathOptions::fromOptions(const QVariantMap &options) {
    PathOptions result;
    result.fileNameEncoding = options.value(u"FileNameEncoding"_s, result.fileNameEncoding).toUInt();
    result.unicodeNormalization =
        options.value(u"UnicodeNormalization"_s, result.unicodeNormalization).toLongLong();
    return result;
}

// The defaults give "4-2"; equal options give equal keys.
QString PathOptions::key() const {
    return format("%ld-%ld", fileNameEncoding, unicodeNormalization);
}

Url PathOptions::convert(const Url &url, Error *error) const {
    if (fileNameEncoding == TextEncoding::Utf8 && unicodeNormalization == 0)
        return url;
    const Url converted = KT_URLChangingPathEncoding(url, fileNameEncoding, unicodeNormalization);
    if (!converted)
        fail(error, Error::cocoa(CocoaError::FileWriteInvalidFileName, url.path()));
    return converted;
}

void setNameFromBytes(QVariantMap *attributes, const QByteArray &name, quint32 encoding) {
    if (const QString text = TextEncoding::decode(name, encoding); !text.isNull()) {
        attributes->insert(KTNSFileName, text);
        return;
    }
    // Percent-encoding keeps every byte, whatever its encoding: 0xE9 becomes "%E9" before the name
    // is made from it.
    attributes->insert(KTNSFileName, percentDecodedPath(QString::fromLatin1(name.toPercentEncoding())));
    for (const quint32 other :
        {TextEncoding::Utf8, TextEncoding::IsoLatin1, TextEncoding::JapaneseEuc, TextEncoding::IsoLatin2}) {
        const QString text = TextEncoding::decode(name, other);
        if (text.isNull())
            continue;
        // Only for reading: the first encoding that fits wins, though it may be the wrong one.
        // KTNSFileName stays what the item is addressed by. If none fits, no display name is set.
        attributes->insert(KTNSFileDisplayName, text);
        return;
    }
}
