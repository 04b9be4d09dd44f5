#include "Platform/Network/HttpMessage.h"

#include <QHostAddress>

namespace {
int portOf(const Url &url) {
    if (url.port() >= 0)
        return url.port();
    return url.scheme().compare(u"https", Qt::CaseInsensitive) == 0 ? 443 : 80;
}
} // namespace

QString HttpHeaders::value(const QString &name) const {
    const auto found = m_fields.find(name);
    return found == m_fields.end() ? QString() : found->second;
}

void HttpHeaders::set(const QString &name, const QString &value) {
    remove(name);
    m_fields.emplace(name, value);
}

void HttpHeaders::append(const QString &name, const QString &value) {
    const auto [field, isNew] = m_fields.emplace(name, value);
    if (!isNew)
        field->second += u", "_s + value;
}

QVariantMap HttpHeaders::toMap() const {
    QVariantMap map;
    for (const auto &[name, value] : m_fields)
        map.insert(name, value);
    return map;
}

QString addressInRequests(const Url &url) {
    QString text = url.toString();
    text.truncate(text.indexOf(u'#') < 0 ? text.size() : text.indexOf(u'#'));
    if (!text.contains(u"://"))
        return text;
    const qsizetype authority = text.indexOf(u"://") + 3;
    qsizetype end = authority;
    while (end < text.size() && text[end] != u'/' && text[end] != u'?')
        ++end;
    const qsizetype at = text.lastIndexOf(u'@', end - 1);
    if (at >= authority)
        text.remove(authority, at + 1 - authority);
    return text;
}

bool isSafeServer(const Url &url) {
    const QString scheme = url.scheme().toLower(), host = url.host();
    const bool isHere = host == u"localhost" || QHostAddress(host).isLoopback();
    return !host.isEmpty() && (scheme == u"https" || (scheme == u"http" && isHere));
}

bool isSameServer(const Url &a, const Url &b) {
    return a.scheme().compare(b.scheme(), Qt::CaseInsensitive) == 0 &&
           a.host().compare(b.host(), Qt::CaseInsensitive) == 0 && portOf(a) == portOf(b);
}

QString localizedTextForHttpStatus(int status) {
    static const std::map<int, const char *> texts = {
        {100, "continue"},
        {101, "switching protocols"},
        {200, "no error"},
        {201, "created"},
        {202, "accepted"},
        {203, "non-authoritative information"},
        {204, "no content"},
        {205, "reset content"},
        {206, "partial content"},
        {207, "multi-status"},
        {300, "multiple choices"},
        {301, "moved permanently"},
        {302, "found"},
        {303, "see other"},
        {304, "not modified"},
        {305, "needs proxy"},
        {307, "temporarily redirected"},
        {308, "permanently redirected"},
        {400, "bad request"},
        {401, "unauthorized"},
        {402, "payment required"},
        {403, "forbidden"},
        {404, "not found"},
        {405, "method not allowed"},
        {406, "unacceptable"},
        {407, "proxy authentication required"},
        {408, "request timed out"},
        {409, "conflict"},
        {410, "no longer exists"},
        {411, "length required"},
        {412, "precondition failed"},
        {413, "request too large"},
        {414, "requested URL too long"},
        {415, "unsupported media type"},
        {416, "requested range not satisfiable"},
        {417, "expectation failed"},
        {423, "locked"},
        {429, "too many requests"},
        {500, "internal server error"},
        {501, "unimplemented"},
        {502, "bad gateway"},
        {503, "service unavailable"},
        {504, "gateway timed out"},
        {505, "unsupported version"},
        {507, "insufficient storage"},
    };
    if (const auto found = texts.find(status); found != texts.end())
        return QString::fromLatin1(found->second);
    switch (status / 100) {
    case 1:
        return u"informational"_s;
    case 2:
        return u"success"_s;
    case 3:
        return u"redirected"_s;
    case 4:
        return u"client error"_s;
    default:
        return u"server error"_s;
    }
}
