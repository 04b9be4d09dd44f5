/*
 * Wraps texts in delimiters with backslash escapes, undoes that, and takes such texts from a
 * scanner. KT_scanString leaves delimiters and escapes in its result, which is the form that
 * KT_stringByReplacingBackslashEscapesAndDelimiters expects. The control letters stand in both
 * letterFor and meaningOf, so a change to one needs its counterpart in the other.
 */
#include "InHouseLibrary/Foundation/Values/DelimitedStrings.h"

#include "Platform/Kernel/SystemLog.h"

#include <array>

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

// Texts may hold whole pictures: both directions copy what lies between two escapes in one piece.

QString KT_stringByAddingBackslashEscapesAndLeftDelimiter(const QString &text, QChar left, QChar right) {
    std::array<bool, 128> isSpecial{};
    // The loop also meets the literal's closing null, which must not be marked as special.
    for (const char16_t character : u"\\\"/\b\f\n\r\t")
        isSpecial[character] = character != 0;
    for (const QChar delimiter : {left, right}) {
        if (delimiter.unicode() < isSpecial.size())
            isSpecial[delimiter.unicode()] = true;
    }
    const QStringView source(text);
    QString result;
    result.reserve(text.size() + text.size() / 16 + 2);
    result += left;
    qsizetype copied = 0;
    for (qsizetype i = 0; i < source.size(); ++i) {
        const QChar character = source[i];
        // The table covers codes below 128 only; a delimiter beyond that, such as a typographic
        // quotation mark, is compared directly.
        if (character.unicode() < isSpecial.size() ? !isSpecial[character.unicode()]
                                                   : character != left && character != right)
            continue;
        const char16_t letter = letterFor(character);
        // For a"b between quotation marks, this copies a, then come the backslash and the
        // quotation mark, and `copied` moves to b, which is added after the loop.
        result += source.mid(copied, i - copied);
        result += u'\\';
        result += letter ? QChar(letter) : character;
        copied = i + 1;
    }
    result += source.mid(copied);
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
    // Replacing escapes never lengthens the text, so the content's size is room enough for the
    // result.
    QString result(content.size(), Qt::Uninitialized);
    result.truncate(0);
    qsizetype copied = 0;
    for (qsizetype i = content.indexOf(u'\\'); i >= 0 && i + 1 < content.size();
         i = content.indexOf(u'\\', std::max(copied, i + 1))) {
        const QChar next = content[i + 1];
        char16_t meaning = meaningOf(next);
        qsizetype size = 2;
        if (!meaning && (next == left || next == right))
            meaning = next.unicode();
        bool isCode = meaning != 0;
        // Six characters are needed: the backslash, the "u" and four digits, as in u0041 for "A".
        // If the digits can't be read, the sequence stays as it is.
        if (!isCode && hasUnicodeEscapes && next == u'u' && content.size() - i >= 6) {
            meaning = content.mid(i + 2, 4).toUShort(&isCode, 16);
            size = 6;
        }
        if (!isCode)
            continue;
        result += content.mid(copied, i - copied);
        result += QChar(meaning);
        copied = i + size;
    }
    result += content.mid(copied);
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
    // An opening delimiter at the very end has no text to complete, so it fails and the scanner
    // goes back to where it was.
    if (first == source.size()) {
        systemLog("KTLibrary: Delimited string should end with %@", QString(right));
        scanner.setLocation(start);
        return false;
    }
    qsizetype end = source.indexOf(right, first);
    for (; end >= 0; end = source.indexOf(right, end + 1)) {
        // An odd number of backslashes before the delimiter means that it is escaped; an even
        // number is made of escaped backslashes, and the text ends here. An escaped delimiter
        // still ends the text if it is the last character of the source.
        qsizetype backslashes = end;
        while (backslashes > first && source[backslashes - 1] == u'\\')
            --backslashes;
        const bool isEscaped = (end - backslashes) % 2 == 1;
        if (!isEscaped || end + 1 == source.size())
            break;
    }
    // `first` lies behind the left delimiter, so the copy begins one before it: 'ab' at 0 has
    // first 1 and end 3, which gives 4 characters. Without an end, the rest is taken and the right
    // delimiter added.
    scanner.setLocation(end < 0 ? source.size() : end + 1);
    *text = end < 0 ? source.mid(first - 1) + right : source.mid(first - 1, end - first + 2);
    return true;
}

bool KT_scanString(Scanner &scanner, QString *text, QChar delimiter) {
    return KT_scanString(scanner, text, delimiter, delimiter);
}
