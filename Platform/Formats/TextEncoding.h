#pragma once

#include <QByteArray>
#include <QString>

/// Texts in the encodings that settings and servers name by number.
namespace TextEncoding {
enum Number : quint32 {
    Ascii = 1,
    JapaneseEuc = 3,
    Utf8 = 4,
    IsoLatin1 = 5,
    ShiftJis = 8,
    IsoLatin2 = 9,
    Utf16 = 10,
    Windows1251 = 11,
    Windows1252 = 12,
    Windows1253 = 13,
    Windows1254 = 14,
    Windows1250 = 15,
    Iso2022Jp = 21,
    MacRoman = 30,
};

/// Null when the encoding is unknown or lacks a character of the text.
QByteArray encode(const QString &text, quint32 encoding);
/// Null when the encoding is unknown or the bytes aren't text in it.
QString decode(const QByteArray &bytes, quint32 encoding);
} // namespace TextEncoding
