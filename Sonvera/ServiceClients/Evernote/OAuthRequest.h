#pragma once

#include "Platform/Network/HttpMessage.h"

#include <QMap>

/// A GET request that proves who asks, as OAuth 1.0a has it (RFC 5849), with HMAC-SHA1.
struct OAuthRequest {
    /// Without a query.
    QString address;
    /// The query.
    QMap<QString, QString> parameters;
    QString consumerKey, consumerSecret;
    /// Null before there is one.
    QString token = {}, tokenSecret = {};
    /// Both may serve only once.
    QString nonce = newNonce(), timestamp = now();

    HttpRequest signedRequest() const;

private:
    static QString newNonce();
    static QString now();
};
