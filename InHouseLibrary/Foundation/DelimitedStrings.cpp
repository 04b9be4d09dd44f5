#include "InHouseLibrary/Foundation/DelimitedStrings.h"

#include "Platform/Kernel/SystemLog.h"

namespace {

/// The letter that stands for a control character, or null.
char16_t letterFor(QChar character) {
    switch (character.unicode()) {
    case '\b':
        return 'b';
    case '\f':
        return 'f';
    case '\n':
        return 'n';
    case '\r':
        return 'r';
    case '\t':
        return 't';
    default:
        return 0;
    }
}

/// What a backslash and this character stand for, or null.
char16_t meaningOf(QChar character) {
    switch (character.unicode()) {
    case '\\':
    case '"':
    case '\'':
    case '/':
        return character.unicode();
    case 'b':
        return '\b';
    case 'f':
        return '\f';
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    default:
        return 0;
    }
}

} // namespace

QString KT_stringByAddingBackslashEscapesAndLeftDelimiter(const QString &text, QChar left, QChar right) {
    QString result;
    result.reserve(text.size() + text.size() / 16 + 2);
    result += left;
    for (const QChar character : text) {
        if (const char16_t letter = letterFor(character)) {
            result += u'\\';
            result += letter;
            continue;
        }
        if (character == u'\\' || character == u'"' || character == u'/' || character == left ||
            character == right)
            result += u'\\';
        result += character;
    }
    result += right;
    return result;
}

QString KT_stringByAddingBackslashEscapesAndDelimiter(const QString &text, QChar delimiter) {
    return KT_stringByAddingBackslashEscapesAndLeftDelimiter(text, delimiter, delimiter);
}

QString KT_stringByReplacingBackslashEscapesAndDelimiters(const QString &text, bool hasUnicodeEscapes) {
    if (text.size() < 2)
        return text;
    const QChar left = text.front();
    const QChar right = text.back();
    const QStringView content = QStringView(text).mid(1, text.size() - 2);
    QString result(content.size(), Qt::Uninitialized);
    result.truncate(0);
    for (qsizetype i = 0; i < content.size(); ++i) {
        if (content[i] == u'\\' && i + 1 < content.size()) {
            const QChar next = content[i + 1];
            const char16_t meaning = meaningOf(next);
            if (meaning || next == left || next == right) {
                result += meaning ? QChar(meaning) : next;
                ++i;
                continue;
            }
            bool isCode = false;
            const QStringView digits = content.mid(i + 2, 4);
            const char16_t code =
                hasUnicodeEscapes && next == u'u' && digits.size() == 4 ? digits.toUShort(&isCode, 16) : 0;
            if (isCode) {
                result += QChar(code);
                i += 5;
                continue;
            }
        }
        result += content[i];
    }
    return result;
}

bool KT_scanString(Scanner &scanner, QString *text, QChar left, QChar right) {
    const qsizetype start = scanner.location();
    if (left.isNull()) {
        left = right = scanner.next();
        if (left != u'"' && left != u'\'') {
            systemLog("KTLibrary: Delimited string should start with \" or '");
            return false;
        }
    }
    if (!scanner.scanCharacter(left)) {
        systemLog("KTLibrary: Delimited string should start with %@", QString(left));
        return false;
    }

    const QString &source = scanner.text();
    const qsizetype first = scanner.location();
    if (first == source.size()) {
        systemLog("KTLibrary: Delimited string should end with %@", QString(right));
        scanner.setLocation(start);
        return false;
    }
    qsizetype end = source.indexOf(right, first);
    for (; end >= 0; end = source.indexOf(right, end + 1)) {
        qsizetype backslashes = end;
        while (backslashes > first && source[backslashes - 1] == u'\\')
            --backslashes;
        const bool isEscaped = (end - backslashes) % 2 == 1;
        if (!isEscaped || end + 1 == source.size())
            break;
    }
    scanner.setLocation(end < 0 ? source.size() : end + 1);
    *text = left + source.mid(first, end < 0 ? -1 : end - first) + right;
    return true;
}

bool KT_scanString(Scanner &scanner, QString *text, QChar delimiter) {
    return KT_scanString(scanner, text, delimiter, delimiter);
}
