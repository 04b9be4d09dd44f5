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
    for (const auto &[name, value] : parameters.asKeyValueRange())
        parts.append(format.arg(name, value));
    return parts.join(separator);
}

/// The address as signatures have it.
QString normalized(const QString &address) {
    const Url url = Url::fromString(address);
    const QString scheme = url.scheme().toLower();
    const int usualPort = scheme == u"https" ? 443 : 80;
    QString result = scheme + QStringLiteral("://") + url.encodedHost().toLower();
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
    header = {{QStringLiteral("oauth_consumer_key"), encoded(consumerKey)},
        {QStringLiteral("oauth_nonce"), encoded(nonce)},
        {QStringLiteral("oauth_signature_method"), QStringLiteral("HMAC-SHA1")},
        {QStringLiteral("oauth_timestamp"), timestamp},
        {QStringLiteral("oauth_version"), QStringLiteral("1.0")}};
    if (!token.isNull())
        header.insert(QStringLiteral("oauth_token"), encoded(token));

    QMap<QString, QString> all = query;
    all.insert(header);
    const QString text = QStringLiteral("GET&") + encoded(normalized(address)) + u'&' +
                         encoded(joined(all, QStringLiteral("%1=%2"), QStringLiteral("&")));
    const QString key = encoded(consumerSecret) + u'&' + encoded(tokenSecret);
    const QByteArray signature =
        QMessageAuthenticationCode::hash(text.toUtf8(), key.toUtf8(), QCryptographicHash::Sha1);
    header.insert(QStringLiteral("oauth_signature"), encoded(QString::fromLatin1(signature.toBase64())));

    HttpRequest request = {
        .url = Url::fromString(address + u'?' + joined(query, QStringLiteral("%1=%2"), QStringLiteral("&"))),
        .isSafeOnly = true};
    request.headers.set(QStringLiteral("Authorization"),
        QStringLiteral("OAuth ") + joined(header, QStringLiteral("%1=\"%2\""), QStringLiteral(", ")));
    return request;
}
