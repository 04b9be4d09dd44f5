#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Network/HttpBody.h"

/// Carries calls to a Thrift service, each as a POST request of its own: no cookie, login or connection is
/// kept from one to the next. Belongs to one thread at a time.
class THTTPClient {
public:
    /// The timeout in seconds; 0 for the usual one.
    explicit THTTPClient(const Url &url, const QString &userAgent = {}, int timeout = 0)
        : m_url(url)
        , m_userAgent(userAgent)
        , m_timeout(timeout) {}

    /// For the next call; what was written for it stays.
    void setURL(const Url &url) { m_url = url; }
    /// Takes part in the next call, and shares the bytes until then.
    void write(const QByteArray &bytes) { m_requestData.append({.bytes = bytes}); }
    /// Sends what was written and waits for the reply. Whatever becomes of it, the next call starts clean.
    /// The progress may be null: it counts the bytes both ways, and cancelling it ends the call.
    bool flush(Error *error, const std::shared_ptr<PlatformProgress> &progress = {});
    /// To the last call that succeeded.
    const QByteArray &responseData() const { return m_responseData; }

private:
    Url m_url;
    const QString m_userAgent;
    const int m_timeout;
    QList<HttpBodyPiece> m_requestData;
    QByteArray m_responseData;
};
