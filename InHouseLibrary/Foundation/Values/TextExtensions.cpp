/*
 * Encodes texts for URLs, cleans them for file names, parses queries and placeholders, converts
 * identifiers, and compares and digests texts. The parsers work alike: they find the end of a
 * piece with endOfRun or indexOf, copy it and go on behind it. What lasts between calls is limited
 * to sets of allowed characters, built once, and one collator for each thread.
 */
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"

#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Url.h"

#include <QCollator>

namespace {
QString without(QString characters, QStringView left) {
    return characters.removeIf([&](QChar character) { return left.contains(character); });
}

template <typename Condition>
qsizetype endOfRun(const QString &text, qsizetype start, Condition condition) {
    while (start < text.size() && condition(text[start]))
        ++start;
    return start;
}

bool endsUrl(QChar character) {
    return character.isSpace() || character == u'"' || character == u'<' || character == u'>';
}

// Where the next http or https URL's host, or its credentials, begin; -1 if there is none.
qsizetype startOfAuthority(const QString &text, qsizetype from) {
    for (;;) {
        const qsizetype scheme = text.indexOf(u"http"_s, from, Qt::CaseInsensitive);
        if (scheme < 0)
            return -1;
        from = scheme + 4;
        if (from < text.size() && text[from].toLower() == u's')
            ++from;
        if (QStringView(text).mid(from).startsWith(u"://"))
            return from + 3;
    }
}
} // namespace

QString KT_stringBySanitizingURLPath(const QString &text) {
    return percentEncoded(text, UrlCharacters::path);
}

QString KT_stringBySanitizingXMLURLPath(const QString &text) {
    // A bare "&" would begin an entity in XML, so it is encoded here although a path may hold it.
    static const QString allowed = without(UrlCharacters::path, u"&");
    return percentEncoded(text, allowed);
}

QString KT_stringBySanitizingURLFileName(const QString &text) {
    // A "/" within the name would split it into two components.
    static const QString allowed = without(UrlCharacters::path, u"/");
    return percentEncoded(text, allowed);
}

QString KT_stringBySanitizingURLUser(const QString &text) {
    return percentEncoded(text, UrlCharacters::user);
}

QString KT_stringBySanitizingURLPassword(const QString &text) {
    return percentEncoded(text, UrlCharacters::password);
}

QString KT_stringBySanitizingURLHost(const QString &text) {
    return percentEncoded(text, UrlCharacters::host);
}

QString KT_stringBySanitizingURLQueryValue(const QString &text) {
    // "=" and "&" separate the pairs of a query, so within a value they must be encoded: "a&b"
    // becomes "a%26b".
    static const QString allowed = without(UrlCharacters::query, u"=&");
    return percentEncoded(text, allowed);
}

QString KT_stringBySanitizingFilePathConvertingBackslashPath(const QString &text, bool convertBackslashes) {
    QString result = text;
    for (QChar &character : result)
        if (QStringView(u":?*&<>").contains(character))
            character = u'_';
    // A backslash is either a separator to convert or one more character to replace: "a\b:c"
    // becomes "a/b_c" or "a_b_c".
    return result.replace(u'\\', convertBackslashes ? u'/' : u'_');
}

QString KT_stringBySanitizingFilePath(const QString &text) {
    return KT_stringBySanitizingFilePathConvertingBackslashPath(text, false);
}

QString KT_stringBySanitizingFileName(const QString &text) {
    // No file can have a zero character in its name, but a title from somebody's tags may.
    return KT_stringBySanitizingFilePath(text)
        .replace(u'/', u'_')
        .replace(QChar::Null, u'_')
        .normalized(QString::NormalizationForm_D);
}

QString KT_stringFromOSStatus(qint32 status) {
    // Unsigned, so that shifting a negative status brings in zeros rather than copies of the sign.
    // 0x61626364 gives "abcd".
    const quint32 code = quint32(status);
    return format("%c%c%c%c", code >> 24, code >> 16 & 255, code >> 8 & 255, code & 255);
}

QString KT_stringByChangingUnicodeNormalization(const QString &text, qint64 form) {
    switch (form) {
    case 1:
        return text.normalized(QString::NormalizationForm_D);
    case 2:
        return text.normalized(QString::NormalizationForm_C);
    case 3:
        return text.normalized(QString::NormalizationForm_KD);
    case 4:
        return text.normalized(QString::NormalizationForm_KC);
    default:
        return text;
    }
}

QVariantMap KT_parameterDictionary(const QString &query) {
    QVariantMap result;
    const auto isSpace = [](QChar character) { return character.isSpace(); };
    for (qsizetype place = endOfRun(query, 0, isSpace); place < query.size();
         place = endOfRun(query, place, isSpace)) {
        const qsizetype equals = query.indexOf(u'=', place);
        if (equals < 0)
            break;
        const QString name = query.mid(place, equals - place);
        // White space is skipped before a name and before a value, but kept behind a value.
        const qsizetype start = endOfRun(query, equals + 1, isSpace);
        const qsizetype ampersand = query.indexOf(u'&', start);
        const qsizetype end = ampersand < 0 ? query.size() : ampersand;
        const QString value = percentDecoded(query.mid(start, end - start));
        // A pair without a name is dropped, and of equal names the last one counts. An empty value
        // is stored as an empty text, not a null one.
        if (!name.isEmpty())
            result.insert(name, value.isNull() ? u""_s : value);
        // Without a further "&", this lies beyond the end of the query, which ends the loop.
        place = end + 1;
    }
    return result;
}

QString KT_stringByReplacingKeysWithValues(const QString &text, const QVariantMap &values) {
    QString result;
    for (qsizetype place = 0; place < text.size();) {
        const qsizetype dollar = text.indexOf(u'$', place);
        if (dollar < 0)
            return result += QStringView(text).mid(place);
        result += QStringView(text).mid(place, dollar - place);
        const QChar next = text.size() > dollar + 1 ? text[dollar + 1] : QChar();
        const bool isBracketed = next == u'(';
        const qsizetype start = dollar + (isBracketed ? 2 : 1);
        const qsizetype end = isBracketed
                                  ? text.indexOf(u')', start)
                                  : endOfRun(text, start, [](QChar c) { return c.isLetterOrNumber(); });
        // "$$" is tested first, because its second "$" is no name and would otherwise be read as
        // the start of one.
        if (next == u'$') {
            result += u'$';
            place = dollar + 2;
        } else if (end <= start) {
            // An empty name or a bracket that is never closed (`end` is -1) leaves the "$" as
            // plain text, and scanning goes on right behind it.
            result += u'$';
            place = dollar + 1;
        } else {
            place = isBracketed ? end + 1 : end;
            // The search continues in the original text, so a "$" inside an inserted value isn't
            // replaced again. An unknown name is copied with its "$" and brackets.
            const QVariant value = values.value(text.mid(start, end - start));
            result += value.isValid() ? descriptionOf(value) : text.mid(dollar, place - dollar);
        }
    }
    return result;
}

QString KT_stringRemovingHTTPPasswords(const QString &text) {
    QString result;
    qsizetype copied = 0;
    for (qsizetype start = startOfAuthority(text, 0); start >= 0; start = startOfAuthority(text, start)) {
        qsizetype end = endOfRun(text, start, [](QChar character) { return !endsUrl(character); });
        // Another URL may follow without a space; stopping there keeps its "@" from being taken
        // for this one's.
        if (const qsizetype next = startOfAuthority(text, start); next >= 0)
            end = std::min(end, next);
        const QStringView url = QStringView(text).mid(start, end - start);
        const qsizetype authorityEnd = endOfRun(text, start, [](QChar character) {
            return !QStringView(u"/?#").contains(character);
        }) - start;
        // A password may hold what it shouldn't: an "@", or the "/" that would end the host.
        qsizetype at = url.left(authorityEnd).lastIndexOf(u'@');
        if (at < 0)
            at = url.indexOf(u'@');
        // Nothing is copied for a URL without an "@"; `copied` stays behind, and a later copy
        // takes the text along.
        if (at < 0)
            continue;
        result += QStringView(text).mid(copied, start - copied);
        copied = start + at;
    }
    return result += QStringView(text).mid(copied);
}

QString KT_stringConvertingCamelCaseToUnderscore(const QString &text) {
    QString result;
    for (qsizetype place = 0; place < text.size(); ++place) {
        const QChar character = text[place];
        if (character.isUpper()) {
            // Only the first capital of a run begins a word: "fileURL" becomes "file_url", which
            // the way back turns into "fileUrl". A capital at the very start gets an underscore,
            // too.
            if (place == 0 || !text[place - 1].isUpper())
                result += u'_';
            result += character.toLower();
        } else if (character == u'_') {
            // Doubled, so that the way back can tell a real underscore from the start of a word.
            result += u"__"_s;
        } else if (character.isLetter() && !character.isLower()) {
            return {};
        } else {
            result += character;
        }
    }
    return result;
}

QString KT_stringConvertingUnderscoreToCamelCase(const QString &text) {
    QString result;
    bool startsWord = false;
    for (qsizetype place = 0; place < text.size();) {
        const qsizetype end = endOfRun(text, place, [](QChar character) { return character == u'_'; });
        if (end > place) {
            // Each pair is one real underscore, and an odd one left over raises the next
            // character: "a___b" becomes "a_B".
            result += QString((end - place) / 2, u'_');
            startsWord = (end - place) % 2 == 1;
            place = end;
        } else {
            result += startsWord ? text[place].toUpper() : text[place];
            startsWord = false;
            ++place;
        }
    }
    return result;
}

int localizedCaseInsensitiveCompare(const QString &text, const QString &other) {
    // A collator may be used by one thread only, and takes long to make.
    thread_local QCollator collator;
    // The simplest locale doesn't know numbers.
    const QLocale locale = QLocale().language() == QLocale::C ? QLocale(QLocale::English) : QLocale();
    // The collator outlives the call, so its locale is set again only when the user's has changed.
    if (collator.locale() != locale)
        collator.setLocale(locale);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    collator.setNumericMode(true);
    return collator.compare(text, other);
}

int numericCompare(const QString &text, const QString &other) {
    const auto isDigit = [](QChar character) { return character >= u'0' && character <= u'9'; };
    const auto takeNumber = [&](const QString &from, qsizetype &place) {
        // Without leading zeros, the longer number is the greater one, so numbers of any length
        // compare without overflow: in "1.9" and "1.10", one digit against two puts "1.9" first.
        // "07" equals "7".
        while (place < from.size() && from[place] == u'0')
            ++place;
        const qsizetype begin = place;
        while (place < from.size() && isDigit(from[place]))
            ++place;
        return QStringView(from).mid(begin, place - begin);
    };
    qsizetype i = 0, j = 0;
    while (i < text.size() && j < other.size()) {
        if (isDigit(text[i]) && isDigit(other[j])) {
            const QStringView number = takeNumber(text, i), otherNumber = takeNumber(other, j);
            if (number.size() != otherNumber.size())
                return number.size() < otherNumber.size() ? -1 : 1;
            if (const int order = number.compare(otherNumber); order != 0)
                return order;
        } else if (text[i] != other[j]) {
            return text[i] < other[j] ? -1 : 1;
        } else {
            ++i;
            ++j;
        }
    }
    // When one text is the beginning of the other, the longer one comes later: "1.0" follows "1".
    return int(i < text.size()) - int(j < other.size());
}

QString KT_md5HexString(const QString &text) {
    return KT_hexString(KT_md5Data(text.toUtf8()));
}
QString KT_sha512HexString(const QString &text) {
    return KT_hexString(KT_sha512Data(text.toUtf8()));
}
QByteArray KT_dataFromBase64Value(const QString &text) {
    return KTNSBase64::decode(text);
}

QByteArray KT_dataFromHexValue(const QString &text) {
    const auto valueOf = [](QChar digit) {
        const char16_t code = digit.toLower().unicode();
        return code >= u'0' && code <= u'9'   ? code - u'0'
               : code >= u'a' && code <= u'f' ? code - u'a' + 10
                                              : -1;
    };
    const QString digits = QString(text).remove(u' ');
    // Made from "" so that the result is empty rather than null when there are no digits.
    QByteArray result("");
    // A last digit without a partner is ignored.
    for (qsizetype place = 0; place + 1 < digits.size(); place += 2) {
        const int first = valueOf(digits[place]), second = valueOf(digits[place + 1]);
        // "4A" gives 4 << 4 | 10, which is 74. If the second character isn't a digit, the first
        // alone is the value, so "4x" gives 4; if the first isn't one, the byte is 0.
        result += char(first < 0 ? 0 : second < 0 ? first : first << 4 | second);
    }
    return result;
}
