/*
 * Remembers which kind of login a server asked for, and puts it on later requests. askedFor()
 * chooses the method from the server's answer, remember() keeps it under the address and its
 * login, and apply() uses it. Digest is answered here, while libcurl carries out NTLM and Basic
 * itself.
 */
#include "Platform/Network/HttpLogin.h"

#include "Platform/Network/HttpMessage.h"

#include <QHash>

namespace {
QHash<QString, HttpLogin> &logins() {
    static auto &logins = *new QHash<QString, HttpLogin>;
    return logins;
}

// User and password are part of the key, so a changed password doesn't find what was remembered
// for the old one.
QString keyOf(const Url &url) {
    const QStringList parts{url.scheme().toLower(), url.host().toLower(), QString::number(url.port()),
        url.encodedUser(), url.encodedPassword()};
    return parts.join(u'\n');
}

/// What stands in the first line of a request.
QByteArray targetOf(const Url &url) {
    const QString address = addressInRequests(url);
    const qsizetype authority = address.indexOf(u"://") + 3;
    qsizetype path = authority;
    while (path < address.size() && address[path] != u'/' && address[path] != u'?')
        ++path;
    const QByteArray target = address.mid(path).toUtf8();
    return target.startsWith('/') ? target : '/' + target;
}
} // namespace

std::optional<HttpLogin> HttpLogin::askedFor(const QList<QByteArray> &fields, unsigned long methods) {
    HttpLogin login;
    login.m_digest = DigestChallenge::among(fields);
    // Digest goes before NTLM, and NTLM before Basic, which sends the password readable.
    if (login.m_digest)
        login.m_method = CURLAUTH_DIGEST;
    else if (methods & CURLAUTH_NTLM)
        login.m_method = CURLAUTH_NTLM;
    else if (!(methods & CURLAUTH_BASIC))
        return std::nullopt;
    return login;
}

HttpLogin *HttpLogin::forAddress(const Url &url) {
    const auto found = logins().find(keyOf(url));
    // Points into the table, so that the count of Digest answers goes on there. The pointer holds
    // only until the table changes.
    return found == logins().end() ? nullptr : &*found;
}

void HttpLogin::remember(const HttpLogin &login, const Url &url) {
    logins().insert(keyOf(url), login);
}

void HttpLogin::forget(const Url &url) {
    logins().remove(keyOf(url));
}

QString HttpLogin::methodName() const {
    return m_digest ? u"Digest"_s : m_method == CURLAUTH_NTLM ? u"NTLM"_s : u"Basic"_s;
}

void HttpLogin::apply(
    CURL *handle, curl_slist **fields, const Url &address, const QString &method, const Url &target) {
    // The login comes from address, while target is what the request line names and Digest signs.
    const QByteArray user = (m_isAsWritten ? address.encodedUser() : address.user()).toUtf8();
    const QByteArray password = (m_isAsWritten ? address.encodedPassword() : address.password()).toUtf8();
    if (m_digest) {
        const QByteArray answer = m_digest->answer(user, password, method.toUtf8(), targetOf(target));
        *fields = curl_slist_append(*fields, ("Authorization: " + answer).constData());
        return;
    }
    curl_easy_setopt(handle, CURLOPT_USERNAME, user.constData());
    curl_easy_setopt(handle, CURLOPT_PASSWORD, password.constData());
    curl_easy_setopt(handle, CURLOPT_HTTPAUTH, m_method);
}
