/*
 * Turns the text before a body into a request, and picks single parameters out of header values.
 * fromHead splits the head into lines, has urlWithTarget make the address and readField store each
 * header, and only then does readBodyLength look among the headers for how the body ends. An
 * unusable request line yields null; later faults still give a request, whose refusal() keeps the
 * first status found.
 */
#include "InHouseLibrary/Server/KTNSHTTPRequest.h"

#include "InHouseLibrary/Server/KTNSHTTPConnection.h"

#include <algorithm>

namespace {
const QString contentLengthField = u"Content-Length"_s;

/// The characters of names in HTTP, which are also those of methods.
bool isToken(const QByteArray &text) {
    static const QByteArray others("!#$%&'*+-.^_`|~");
    return !text.isEmpty() && std::all_of(text.begin(), text.end(), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               others.contains(c);
    });
}

/// Browsers leave some characters as they are that addresses mustn't have.
QByteArray encoded(const QByteArray &target) {
    static const QByteArray unfit("\"<>[\\]^`{|}");
    QByteArray result;
    result.reserve(target.size());
    for (qsizetype i = 0; i < target.size(); ++i) {
        const char c = target[i];
        // Only a "%" without two hex digits after it fails here. "100%" becomes "100%25", while
        // "%20" stays as it is and isn't escaped twice.
        const bool isEscape = c != '%' || (i + 2 < target.size() && isxdigit(uchar(target[i + 1])) &&
                                              isxdigit(uchar(target[i + 2])));
        // Spaces and bytes beyond ASCII fail this range whether char is signed or not, so "é" in
        // UTF-8 becomes "%C3%A9".
        if (c > ' ' && c < 0x7F && isEscape && !unfit.contains(c))
            result += c;
        else
            result += '%' + QByteArray(1, c).toHex().toUpper();
    }
    return result;
}
} // namespace

KTNSHTTPRequest::Pointer KTNSHTTPRequest::fromHead(
    const QByteArray &head, const std::shared_ptr<KTNSHTTPConnection> &connection) {
    QList<QByteArray> lines = head.split('\n');
    for (QByteArray &line : lines)
        if (line.endsWith('\r'))
            line.chop(1);
    const QByteArray first = lines.takeFirst();
    // The target reaches from the first space to the last, so "GET /a b HTTP/1.1" gives "/a b".
    // With a single space, as in "GET /", the start is 4 and the end 3, which is rejected below.
    const qsizetype targetStart = first.indexOf(' ') + 1, targetEnd = first.lastIndexOf(' ');
    const QByteArray method = first.left(targetStart - 1), version = first.mid(targetEnd + 1);
    if (targetStart <= 0 || targetEnd <= targetStart || !isToken(method) || !version.startsWith("HTTP/1."))
        return nullptr;

    const auto request = make<KTNSHTTPRequest>();
    request->m_connection = connection;
    request->m_method = QString::fromLatin1(method);
    const QByteArray target = first.mid(targetStart, targetEnd - targetStart);
    request->m_target = QString::fromUtf8(target);
    request->m_url = urlWithTarget(target);
    if (!request->m_url)
        request->refuse(400);
    for (const QByteArray &line : lines)
        if (!line.isEmpty())
            request->readField(line);
    request->readBodyLength();

    const QString wish = request->valueForHeaderName(u"Connection"_s);
    request->m_closesConnection = version == "HTTP/1.0" ? !wish.contains(u"keep-alive", Qt::CaseInsensitive)
                                                        : wish.contains(u"close", Qt::CaseInsensitive);
    // Needs the result of readBodyLength: without a body there is nothing to wait for.
    request->m_expectsContinue =
        !request->m_isBodyComplete &&
        request->valueForHeaderName(u"Expect"_s).compare(u"100-continue", Qt::CaseInsensitive) == 0;
    return request;
}

Url KTNSHTTPRequest::urlWithTarget(QByteArray target) {
    // A "#" would cut the path, and so name another item.
    if (target.isEmpty() || target.contains('#'))
        return {};
    if (const qsizetype scheme = target.indexOf("://"); scheme > 0 && !target.startsWith('/')) {
        const qsizetype path = target.indexOf('/', scheme + 3);
        target = path < 0 ? QByteArray("/") : target.mid(path);
    }
    // Two would begin the name of a server.
    while (target.startsWith("//"))
        target.remove(0, 1);
    const Url url = Url::fromString(QString::fromLatin1(encoded(target)));
    // Checked after decoding, so "/%2e%2e/x" is turned down like "/../x". Only whole segments
    // count: "/a..b" passes.
    const QString path = percentDecodedPath(url.encodedPath());
    return path.contains(QChar(0)) || path.split(u'/').contains(u"..") ? Url() : url;
}

void KTNSHTTPRequest::readField(const QByteArray &line) {
    const qsizetype colon = line.indexOf(':');
    // Without a colon the name is empty, which isToken rejects, as it does a name with a space in
    // it, such as that of an indented line.
    const QByteArray name = line.left(std::max<qsizetype>(colon, 0)), value = line.mid(colon + 1).trimmed();
    if (!isToken(name) || value.contains('\0') || value.contains('\r'))
        return refuse(400);
    const QString field = QString::fromLatin1(name);
    if (field.compare(contentLengthField, Qt::CaseInsensitive) == 0 && m_headers.contains(field))
        return refuse(400);
    m_headers.append(field, QString::fromUtf8(value));
}

void KTNSHTTPRequest::readBodyLength() {
    const QString coding = valueForHeaderName(u"Transfer-Encoding"_s);
    const bool tellsLength = m_headers.contains(contentLengthField);
    if (!coding.isNull()) {
        if (tellsLength)
            refuse(400);
        else if (coding.compare(u"chunked", Qt::CaseInsensitive) != 0)
            refuse(501);
        m_isChunked = true;
        m_isBodyComplete = false;
    } else if (tellsLength) {
        const QString text = valueForHeaderName(contentLengthField);
        bool isNumber = false;
        // toULongLong also accepts a sign, as in "+5", hence the separate look at the digits. It
        // gives 0 for what it can't read.
        m_bodyLength = text.toULongLong(&isNumber);
        // More can't be stored, nor counted in files.
        const bool hasDigitsOnly =
            std::all_of(text.begin(), text.end(), [](QChar c) { return c >= u'0' && c <= u'9'; });
        if (!isNumber || !hasDigitsOnly || m_bodyLength > quint64(std::numeric_limits<qint64>::max()))
            refuse(400);
        m_isBodyComplete = m_bodyLength == 0;
    }
}

QString KTNSHTTPRequest::valueOfParameterName(const QString &name, const QString &fromHeader) {
    const QStringView header = fromHeader;
    // A match inside a longer word is skipped: in "cnonce=1, nonce=2" the search for "nonce" first
    // hits at 1, after a "c", and goes on to find the 2.
    for (qsizetype at = header.indexOf(name); at >= 0; at = header.indexOf(name, at + 1)) {
        const qsizetype start = at + name.size() + 1;
        const bool isWhole =
            at == 0 || header[at - 1] == u' ' || header[at - 1] == u',' || header[at - 1] == u';';
        if (!isWhole || start > header.size() || header[start - 1] != u'=')
            continue;
        const QStringView rest = header.mid(start);
        if (rest.startsWith(u'"'))
            return rest.mid(1, rest.indexOf(u'"', 1) - 1).toString();
        const qsizetype end = rest.indexOf(u',');
        // The value ends at the next comma. When none follows, a space in the rest makes the
        // result null.
        return end < 0 && rest.contains(u' ') ? QString() : rest.left(end < 0 ? rest.size() : end).toString();
    }
    return {};
}

QString KTNSHTTPRequest::description() const {
    return format("<KTNSHTTPRequest: %p; %@ %@ (%@%@)>", static_cast<const void *>(this), m_method, m_url,
        m_isBodyComplete ? "Complete" : "", m_closesConnection ? " Close" : "");
}
