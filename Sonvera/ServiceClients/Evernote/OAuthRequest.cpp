/*
 * Builds a GET request signed with HMAC-SHA1. The names and values are encoded and signed together
 * with the address; then the caller's parameters go into the query and the oauth ones into the
 * Authorization header. The nonce and time are set when the struct is made, so each request needs
 * a new struct.
 */
#include "Sonvera/ServiceClients/Evernote/OAuthRequest.h"

#include "Platform/Kernel/Date.h"

#include <QMessageAuthenticationCode>
#include <QUuid>

namespace {
QString encoded(const QString &text) {
    return percentEncoded(text, UrlCharacters::unreserved);
}

/// Encoded already; a map keeps them in the order that signatures want.
QString joined(const QMap<QString, QString> &parameters, const QString &format, const QString &separator) {
    QStringList parts;
    // Both places are filled in one go, so a "%20" within a name or value isn't taken for another
    // place to fill.
    for (const auto &[name, value] : parameters.asKeyValueRange())
        parts.append(format.arg(name, value));
    return parts.join(separator);
}

/// The address as signatures have it.
QString normalized(const QString &address) {
    const Url url = Url::fromString(address);
    const QString scheme = url.scheme().toLower();
    // Port 443 is dropped for https but kept for http, and 80 the other way round.
    const int usualPort = scheme == u"https" ? 443 : 80;
    QString result = scheme + u"://"_s + url.encodedHost().toLower();
    if (url.port() >= 0 && url.port() != usualPort)
        result += u':' + QString::number(url.port());
    return result + url.encodedPath();
}
} // namespace

QString OAuthRequest::newNonce() {
    return QUuid::createUuid().toString(QUuid::Id128);
}

QString OAuthRequest::now() {
    return QString::number(static_cast<qint64>(Date::now().secondsSince1970()));
}

HttpRequest OAuthRequest::signedRequest() const {
    QMap<QString, QString> query, header;
    for (const auto &[name, value] : parameters.asKeyValueRange())
        query.insert(encoded(name), encoded(value));
    header = {{u"oauth_consumer_key"_s, encoded(consumerKey)}, {u"oauth_nonce"_s, encoded(nonce)},
        {u"oauth_signature_method"_s, u"HMAC-SHA1"_s}, {u"oauth_timestamp"_s, timestamp},
        {u"oauth_version"_s, u"1.0"_s}};
    if (!token.isNull())
        header.insert(u"oauth_token"_s, encoded(token));

    QMap<QString, QString> all = query;
    all.insert(header);
    // The parameters are encoded a second time here: a space in a value is "%20" in the query but
    // "%2520" in the signed text.
    const QString text =
        u"GET&"_s + encoded(normalized(address)) + u'&' + encoded(joined(all, u"%1=%2"_s, u"&"_s));
    // The '&' stays even while there is no token secret.
    const QString key = encoded(consumerSecret) + u'&' + encoded(tokenSecret);
    const QByteArray signature =
        QMessageAuthenticationCode::hash(text.toUtf8(), key.toUtf8(), QCryptographicHash::Sha1);
    // Added only after signing, as the signature can't cover itself.
    header.insert(u"oauth_signature"_s, encoded(QString::fromLatin1(signature.toBase64())));

    HttpRequest request = {
        .url = Url::fromString(address + u'?' + joined(query, u"%1=%2"_s, u"&"_s)), .isSafeOnly = true};
    request.headers.set(u"Authorization"_s, u"OAuth "_s + joined(header, u"%1=\"%2\""_s, u", "_s));
    return request;
}
