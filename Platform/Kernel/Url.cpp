#include "Platform/Kernel/Url.h"

#include "Platform/Kernel/Paths.h"

#include <QDir>
#include <QFileInfo>
#include <QStringDecoder>

#include <array>
#include <charconv>

#define LETTERS_AND_DIGITS "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"

const QString UrlCharacters::unreserved = QStringLiteral(LETTERS_AND_DIGITS "-._~");
const QString UrlCharacters::user = QStringLiteral(LETTERS_AND_DIGITS "-._~!$&'()*+,;=");
const QString UrlCharacters::password = user;
const QString UrlCharacters::host = QStringLiteral(LETTERS_AND_DIGITS "-._~!$&'()*+,;=:[]");
const QString UrlCharacters::path = QStringLiteral(LETTERS_AND_DIGITS "-._~!$&'()*+,=:@/");
const QString UrlCharacters::query = QStringLiteral(LETTERS_AND_DIGITS "-._~!$&'()*+,;=:@/?");
const QString UrlCharacters::fragment = query;

namespace {
// The parts of an address as they stand in its text. An absent part is a null view.
struct Parts {
    QStringView scheme, user, password, host, port, path, query, fragment;
    // "//" and what follows it, up to the path.
    QStringView authority;
};

bool isLetter(QChar character) {
    return (character >= u'a' && character <= u'z') || (character >= u'A' && character <= u'Z');
}
bool isDigit(QChar character) {
    return character >= u'0' && character <= u'9';
}

qsizetype firstOf(QStringView text, QStringView characters) {
    for (qsizetype place = 0; place < text.size(); ++place)
        if (characters.contains(text[place]))
            return place;
    return text.size();
}

bool isScheme(QStringView text) {
    return !text.isEmpty() && isLetter(text[0]) && std::all_of(text.begin(), text.end(), [](QChar character) {
        return isLetter(character) || isDigit(character) || character == u'+' || character == u'-' ||
               character == u'.' || character == u'_';
    });
}

Parts partsOf(QStringView text) {
    Parts parts;
    if (const qsizetype hash = text.indexOf(u'#'); hash >= 0) {
        parts.fragment = text.mid(hash + 1);
        text.truncate(hash);
    }
    const qsizetype colon = firstOf(text, u":/?");
    if (colon < text.size() && text[colon] == u':' && isScheme(text.left(colon))) {
        parts.scheme = text.left(colon);
        text = text.mid(colon + 1);
    }
    if (const qsizetype mark = text.indexOf(u'?'); mark >= 0) {
        parts.query = text.mid(mark + 1);
        text.truncate(mark);
    }
    if (!text.startsWith(u"//")) {
        parts.path = text;
        return parts;
    }
    const qsizetype slash = text.indexOf(u'/', 2);
    parts.authority = slash < 0 ? text : text.left(slash);
    parts.path = slash < 0 ? text.mid(text.size()) : text.mid(slash);
    QStringView place = parts.authority.mid(2);
    if (const qsizetype at = place.lastIndexOf(u'@'); at >= 0) {
        const QStringView credentials = place.left(at);
        place = place.mid(at + 1);
        const qsizetype separator = credentials.indexOf(u':');
        parts.user = separator < 0 ? credentials : credentials.left(separator);
        if (separator >= 0)
            parts.password = credentials.mid(separator + 1);
    }
    const qsizetype separator = place.lastIndexOf(u':');
    if (separator >= 0 && separator > place.lastIndexOf(u']')) {
        parts.port = place.mid(separator + 1);
        place = place.left(separator);
    }
    parts.host = place;
    return parts;
}

bool isHexDigit(QChar character) {
    return isDigit(character) || (character >= u'a' && character <= u'f') ||
           (character >= u'A' && character <= u'F');
}

// Whether every character may stand in an address, and every "%" begins an escape.
bool isEncoded(QStringView text) {
    for (qsizetype place = 0; place < text.size(); ++place) {
        const QChar character = text[place];
        if (isLetter(character) || isDigit(character))
            continue;
        if (character <= u' ' || character >= u'\x7f' || QStringView(u"\"<>\\^`{|}").contains(character))
            return false;
        if (character != u'%')
            continue;
        if (place + 2 >= text.size() || !isHexDigit(text[place + 1]) || !isHexDigit(text[place + 2]))
            return false;
        place += 2;
    }
    return true;
}

bool isAddress(const Parts &parts) {
    if (parts.fragment.contains(u'#') || parts.user.contains(u'@') || parts.password.contains(u'@'))
        return false;
    if (!std::all_of(parts.port.begin(), parts.port.end(), isDigit) || parts.port.size() > 9)
        return false;
    // Brackets only around the whole host.
    const QStringView inside =
        parts.host.startsWith(u'[') && parts.host.endsWith(u']') && parts.host.size() > 2
            ? parts.host.mid(1, parts.host.size() - 2)
            : parts.host;
    return firstOf(inside, u"[]") == inside.size() && firstOf(parts.user, u"[]") == parts.user.size() &&
           firstOf(parts.password, u"[]") == parts.password.size();
}

QString decoded(QStringView part) {
    return part.isNull() ? QString() : percentDecoded(part.toString());
}

// toString() of an empty view is empty and not null, which tells "there, but empty" from "absent".
QString asGiven(QStringView part) {
    return part.isNull() ? QString() : part.toString();
}

// Where the path stands in the text.
struct Split {
    QString before, path, after;
};
Split splitAtPath(const QString &text) {
    const QStringView path = partsOf(text).path;
    const qsizetype start = path.isNull() ? text.size() : path.data() - QStringView(text).data();
    return {text.left(start), path.toString(), text.mid(start + path.size())};
}

// Resolves "." and ".." in an encoded path.
QString withoutDots(const QString &path) {
    QStringList kept;
    const QStringList components = path.split(u'/');
    const bool absolute = path.startsWith(u'/');
    for (qsizetype index = 0; index < components.size(); ++index) {
        const QString &component = components[index];
        const bool last = index == components.size() - 1;
        if (component == u".." || component == u".") {
            const bool canGoUp = kept.size() > (absolute ? 1 : 0) && kept.last() != u"..";
            if (component == u"..") {
                if (canGoUp)
                    kept.removeLast();
                else if (!absolute)
                    kept += component;
            }
            if (last)
                kept += QString();
        } else {
            kept += component;
        }
    }
    const QString result = kept.join(u'/');
    return absolute && !result.startsWith(u'/') ? u'/' + result : result;
}

QString withoutEndSlash(QString path) {
    while (path.size() > 1 && path.endsWith(u'/'))
        path.chop(1);
    return path;
}

constexpr char16_t firstOfBytes = 0xdc00;

// The bytes of a decoded text: UTF-8, or the single bytes that it stands for.
QByteArray bytesOf(const QString &text) {
    QByteArray bytes;
    qsizetype start = 0;
    for (qsizetype place = 0; place < text.size(); ++place) {
        const char16_t character = text[place].unicode();
        if (character < firstOfBytes + 0x80 || character > firstOfBytes + 0xff ||
            (place > 0 && text[place - 1].isHighSurrogate()))
            continue;
        bytes += QStringView(text).mid(start, place - start).toUtf8() + char(character - firstOfBytes);
        start = place + 1;
    }
    return start == 0 ? text.toUtf8() : bytes + QStringView(text).mid(start).toUtf8();
}

bool decodeUtf8(const QByteArray &bytes, QString &text) {
    QStringDecoder decoder(
        QStringDecoder::Utf8, QStringDecoder::Flag::Stateless | QStringDecoder::Flag::ConvertInitialBom);
    text = decoder.decode(bytes);
    return !decoder.hasError();
}

// Null when an escape is broken.
QByteArray unescaped(const QString &text) {
    QByteArray bytes = text.toUtf8();
    char *target = bytes.data();
    for (const char *place = target, *const end = target + bytes.size(); place < end; ++place) {
        unsigned byte = uchar(*place);
        if (byte == '%') {
            if (end - place < 3 || std::from_chars(place + 1, place + 3, byte, 16).ptr != place + 3)
                return {};
            place += 2;
        }
        *target++ = char(byte);
    }
    bytes.truncate(target - bytes.constData());
    return bytes;
}

Url made(const QString &before, const QString &path, const QString &after) {
    return Url::fromString(before + path + after);
}
} // namespace

QString percentEncoded(const QString &text, const QString &allowed) {
    if (text.isNull())
        return {};
    std::array<bool, 256> isAllowed{};
    for (const QChar character : allowed)
        if (character < u'\x80')
            isAllowed[character.unicode()] = true;
    const QByteArray bytes = bytesOf(text);
    QByteArray result;
    result.reserve(bytes.size() + bytes.size() / 4);
    for (const char byte : bytes) {
        if (isAllowed[uchar(byte)]) {
            result += byte;
        } else {
            result += '%';
            result += "0123456789ABCDEF"[uchar(byte) >> 4];
            result += "0123456789ABCDEF"[uchar(byte) & 15];
        }
    }
    return QString::fromLatin1(result);
}

QString percentDecoded(const QString &text) {
    if (!text.contains(u'%'))
        return text;
    const QByteArray bytes = unescaped(text);
    QString decodedText;
    if (bytes.isNull() || !decodeUtf8(bytes, decodedText))
        return {};
    return decodedText.isNull() ? u""_s : decodedText;
}

QString percentDecodedPath(const QString &text) {
    if (const QString decodedText = percentDecoded(text); !decodedText.isNull() || text.isNull())
        return decodedText;
    const QByteArray bytes = unescaped(text);
    if (bytes.isNull())
        return text;
    QString result;
    for (qsizetype place = 0; place < bytes.size();) {
        const uchar first = uchar(bytes[place]);
        const qsizetype size = first < 0x80 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
        QString character;
        if (place + size <= bytes.size() && decodeUtf8(bytes.mid(place, size), character)) {
            result += character;
            place += size;
        } else {
            result += QChar(char16_t(firstOfBytes + first));
            ++place;
        }
    }
    return result;
}

Url Url::fromString(const QString &encodedText) {
    Url url;
    if (!encodedText.isEmpty() && isEncoded(encodedText) && isAddress(partsOf(encodedText)))
        url.m_text = encodedText;
    return url;
}

Url Url::fromString(const QString &encodedText, const Url &base) {
    if (!base || partsOf(encodedText).scheme.data())
        return fromString(encodedText);
    const Parts link = partsOf(encodedText), own = partsOf(base.m_text);
    const QString scheme = own.scheme.isNull() ? QString() : own.scheme.toString() + u':';
    if (!link.authority.isNull())
        return fromString(scheme + encodedText);
    const QString before = scheme + own.authority.toString();
    if (link.path.isEmpty()) {
        QString text = before + own.path.toString();
        if (const QStringView query = link.query.isNull() ? own.query : link.query; !query.isNull())
            text += u'?' + query.toString();
        return fromString(link.fragment.isNull() ? text : text + u'#' + link.fragment.toString());
    }
    const QString after = encodedText.mid(link.path.size());
    if (link.path.startsWith(u'/'))
        return made(before, withoutDots(link.path.toString()), after);
    const QString folder = own.path.isEmpty() && !own.authority.isNull()
                               ? u"/"_s
                               : own.path.left(own.path.lastIndexOf(u'/') + 1).toString();
    return made(before, withoutDots(folder + link.path.toString()), after);
}

Url Url::fromFilePath(const QString &path, bool isFolder) {
    if (path.isEmpty())
        return {};
    QString absolute = path.startsWith(u'/') ? path : QDir::currentPath() + u'/' + path;
    absolute = withoutEndSlash(absolute);
    if (isFolder && absolute != u"/")
        absolute += u'/';
    return fromString(u"file://"_s + percentEncoded(absolute, UrlCharacters::path));
}

Url Url::fromFilePath(const QString &path) {
    return fromFilePath(path, path.endsWith(u'/') || QFileInfo(path).isDir());
}

QString Url::scheme() const {
    return asGiven(partsOf(m_text).scheme);
}
bool Url::isFileUrl() const {
    return partsOf(m_text).scheme.compare(u"file", Qt::CaseInsensitive) == 0;
}
QString Url::user() const {
    return decoded(partsOf(m_text).user);
}
QString Url::password() const {
    return decoded(partsOf(m_text).password);
}

QString Url::host() const {
    const QStringView host = partsOf(m_text).host;
    return decoded(host.startsWith(u'[') ? host.mid(1, host.size() - 2) : host);
}

int Url::port() const {
    const QStringView port = partsOf(m_text).port;
    return port.isEmpty() ? -1 : port.toInt();
}

QString Url::path() const {
    return withoutEndSlash(percentDecodedPath(encodedPath()));
}
QString Url::query() const {
    return decoded(partsOf(m_text).query);
}
QString Url::fragment() const {
    return decoded(partsOf(m_text).fragment);
}
QString Url::encodedUser() const {
    return asGiven(partsOf(m_text).user);
}
QString Url::encodedPassword() const {
    return asGiven(partsOf(m_text).password);
}
QString Url::encodedHost() const {
    return asGiven(partsOf(m_text).host);
}
QString Url::encodedPath() const {
    return asGiven(partsOf(m_text).path);
}
QString Url::encodedQuery() const {
    return asGiven(partsOf(m_text).query);
}
QString Url::encodedFragment() const {
    return asGiven(partsOf(m_text).fragment);
}

QString Url::resourceSpecifier() const {
    const QStringView scheme = partsOf(m_text).scheme;
    return scheme.isNull() ? m_text : m_text.mid(scheme.size() + 1);
}

bool Url::hasFolderPath() const {
    return partsOf(m_text).path.endsWith(u'/');
}

QString Url::lastPathComponent() const {
    const QString encoded = withoutEndSlash(encodedPath());
    return encoded == u"/" ? encoded : percentDecodedPath(encoded.mid(encoded.lastIndexOf(u'/') + 1));
}

QStringList Url::pathComponents() const {
    const QString encoded = encodedPath();
    QStringList components;
    if (encoded.startsWith(u'/'))
        components += u"/"_s;
    for (const QString &component : encoded.split(u'/', Qt::SkipEmptyParts))
        components += percentDecodedPath(component);
    return components;
}

QString Url::pathExtension() const {
    return Paths::pathExtension(lastPathComponent());
}

Url Url::appendingPathComponent(const QString &decodedName, bool isFolder) const {
    if (isNull())
        return {};
    Split split = splitAtPath(m_text);
    QString name = percentEncoded(decodedName, UrlCharacters::path);
    if (!split.path.endsWith(u'/') && (!split.path.isEmpty() || !split.before.isEmpty()))
        split.path += u'/';
    while (name.startsWith(u'/'))
        name.remove(0, 1);
    if (isFolder && !name.isEmpty() && !name.endsWith(u'/'))
        name += u'/';
    return made(split.before, split.path + name, split.after);
}

Url Url::appendingPathExtension(const QString &extension) const {
    Split split = splitAtPath(m_text);
    const bool isFolder = split.path.size() > 1 && split.path.endsWith(u'/');
    split.path = withoutEndSlash(split.path);
    if (isNull() || extension.isEmpty() || split.path.isEmpty() || split.path == u"/")
        return *this;
    const QString suffix = u'.' + percentEncoded(extension, UrlCharacters::path);
    return made(split.before, split.path + suffix + (isFolder ? u"/"_s : QString()), split.after);
}

Url Url::deletingLastPathComponent() const {
    if (isNull())
        return {};
    const Split split = splitAtPath(m_text);
    const QString path = withoutEndSlash(split.path);
    const QString parent = path.left(path.lastIndexOf(u'/') + 1);
    return made(split.before, parent.isEmpty() && split.before.isEmpty() ? u"./"_s : parent, split.after);
}

Url Url::deletingPathExtension() const {
    const Split split = splitAtPath(m_text);
    const bool isFolder = split.path.endsWith(u'/');
    const QString path = withoutEndSlash(split.path);
    const QString extension = Paths::pathExtension(path);
    if (extension.isEmpty())
        return *this;
    return made(
        split.before, path.chopped(extension.size() + 1) + (isFolder ? u"/"_s : QString()), split.after);
}

Url Url::standardized() const {
    const Split split = splitAtPath(m_text);
    const QString path = withoutDots(split.path);
    return path == split.path ? *this : made(split.before, path, split.after);
}

Url Url::resolvingSymlinks() const {
    if (!isFileUrl())
        return *this;
    const QString given = path();
    const QString resolved = Paths::resolvingSymlinks(given);
    return resolved == given ? *this : fromFilePath(resolved, hasFolderPath());
}
