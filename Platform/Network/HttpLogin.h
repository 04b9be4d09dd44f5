#pragma once

#include "Platform/Kernel/Url.h"
#include "Platform/Network/DigestChallenge.h"

#include <curl/curl.h>

/// How a server lets the user of an address in. It is remembered from the first time that the server asks, so
/// that it needn't refuse each request first. For the thread of the transfers.
class HttpLogin {
public:
    /// What a refusal asks for: its "WWW-Authenticate" fields, and those methods that libcurl has found
    /// there. Nothing when none is known here.
    static std::optional<HttpLogin> askedFor(const QList<QByteArray> &fields, unsigned long methods);

    /// For the address's server, user and password. Null when none is remembered.
    static HttpLogin *forAddress(const Url &url);
    static void remember(const HttpLogin &login, const Url &url);
    static void forget(const Url &url);

    QString methodName() const;
    /// Takes the address's user and password as they stand there: the "%" may be the password's own.
    void setAsWritten(bool isAsWritten) { m_isAsWritten = isAsWritten; }
    /// Logs in with the address's user for one request, which goes to `target`.
    void apply(
        CURL *handle, curl_slist **fields, const Url &address, const QString &method, const Url &target);

private:
    unsigned long m_method = CURLAUTH_BASIC;
    std::optional<DigestChallenge> m_digest;
    bool m_isAsWritten = false;
};
