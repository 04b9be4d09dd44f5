#pragma once

#include <QtGlobal>

/// A four-letter code as a number, first letter most significant: chunk names and the status codes of audio
/// errors.
constexpr quint32 fourCharCode(const char (&text)[5]) {
    return quint32(quint8(text[0])) << 24 | quint32(quint8(text[1])) << 16 | quint32(quint8(text[2])) << 8 |
           quint8(text[3]);
}
