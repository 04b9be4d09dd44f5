#include "Platform/Formats/TextEncoding.h"

#include <unicode/ucnv.h>

#include <memory>

namespace {
const char *nameOf(quint32 encoding) {
    switch (encoding) {
    case TextEncoding::Ascii:
        return "US-ASCII";
    case TextEncoding::JapaneseEuc:
        return "EUC-JP";
    case TextEncoding::Utf8:
        return "UTF-8";
    case TextEncoding::IsoLatin1:
        return "ISO-8859-1";
    case TextEncoding::ShiftJis:
        return "Shift_JIS";
    case TextEncoding::IsoLatin2:
        return "ISO-8859-2";
    case TextEncoding::Utf16:
        return "UTF-16";
    case TextEncoding::Windows1251:
        return "windows-1251";
    case TextEncoding::Windows1252:
        return "windows-1252";
    case TextEncoding::Windows1253:
        return "windows-1253";
    case TextEncoding::Windows1254:
        return "windows-1254";
    case TextEncoding::Windows1250:
        return "windows-1250";
    case TextEncoding::Iso2022Jp:
        return "ISO-2022-JP";
    case TextEncoding::MacRoman:
        return "macintosh";
    default:
        return nullptr;
    }
}

using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

// A converter that stops at what it can't convert; null for an unknown encoding.
Converter converterFor(quint32 encoding) {
    UErrorCode status = U_ZERO_ERROR;
    const char *name = nameOf(encoding);
    Converter converter(name ? ucnv_open(name, &status) : nullptr, &ucnv_close);
    if (converter) {
        ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
        ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    }
    return converter;
}
} // namespace

QByteArray TextEncoding::encode(const QString &text, quint32 encoding) {
    const Converter converter = converterFor(encoding);
    if (!converter)
        return {};
    QByteArray bytes(
        UCNV_GET_MAX_BYTES_FOR_STRING(text.size(), ucnv_getMaxCharSize(converter.get())), Qt::Uninitialized);
    UErrorCode status = U_ZERO_ERROR;
    const int32_t size = ucnv_fromUChars(converter.get(), bytes.data(), int32_t(bytes.size()),
        reinterpret_cast<const UChar *>(text.utf16()), int32_t(text.size()), &status);
    if (U_FAILURE(status))
        return {};
    bytes.resize(size);
    return bytes;
}

QString TextEncoding::decode(const QByteArray &bytes, quint32 encoding) {
    const Converter converter = converterFor(encoding);
    if (!converter)
        return {};
    QString text(bytes.size() * 2 + 1, Qt::Uninitialized);
    UErrorCode status = U_ZERO_ERROR;
    const int32_t size = ucnv_toUChars(converter.get(), reinterpret_cast<UChar *>(text.data()),
        int32_t(text.size()), bytes.constData(), int32_t(bytes.size()), &status);
    if (U_FAILURE(status))
        return {};
    text.resize(size);
    return text;
}
