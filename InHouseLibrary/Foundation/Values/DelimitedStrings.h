#pragma once

#include "Platform/Formats/Scanner.h"

// Texts between delimiters, in which delimiters and control characters stand behind a backslash.

QString KT_stringByAddingBackslashEscapesAndLeftDelimiter(const QString &text, QChar left, QChar right);
QString KT_stringByAddingBackslashEscapesAndDelimiter(const QString &text, QChar delimiter);
/// The inverse. The first and the last character are the delimiters, whatever they are. JSON of others also
/// has characters as a backslash, "u" and four hexadecimal digits.
QString KT_stringByReplacingBackslashEscapesAndDelimiters(
    const QString &text, bool hasUnicodeEscapes = false);

/// Takes one delimited text, its delimiters and escapes included. Without a left delimiter, either kind of
/// quotation mark serves as both. A text that is cut off counts as complete. False, with a line in the
/// system's log, when there is none.
bool KT_scanString(Scanner &scanner, QString *text, QChar left, QChar right);
bool KT_scanString(Scanner &scanner, QString *text, QChar delimiter = {});
