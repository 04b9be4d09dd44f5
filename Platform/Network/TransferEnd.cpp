#include "Platform/Network/TransferEnd.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Network/NetworkRoute.h"

#include <utility>

Error errorOfTransfer(CURL *handle, CURLcode code, const QString &details) {
    const auto error = [&](UrlError::Code number) {
        return Error::url(number).withUnderlying(Error(
            u"libcurl"_s, code, details.isEmpty() ? QString::fromUtf8(curl_easy_strerror(code)) : details));
    };
    // No code tells of this refusal, which comes with the first answer.
    if (details.contains(u"alert certificate required"))
        return error(UrlError::ClientCertificateRequired);
    switch (code) {
    case CURLE_URL_MALFORMAT:
        return error(UrlError::BadURL);
    case CURLE_UNSUPPORTED_PROTOCOL:
        return error(
            details.contains(u"HTTP/0.9") ? UrlError::CannotParseResponse : UrlError::UnsupportedURL);
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
        return error(
            defaultRouteInterface().isEmpty() ? UrlError::NotConnectedToInternet : UrlError::CannotFindHost);
    case CURLE_COULDNT_CONNECT: {
        long reason = 0;
        curl_easy_getinfo(handle, CURLINFO_OS_ERRNO, &reason);
        return error(
            reason == ENETUNREACH ? UrlError::NotConnectedToInternet : UrlError::CannotConnectToHost);
    }
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_ABORTED_BY_CALLBACK: {
        // The underlying error tells who never answered from who fell silent.
        long port = 0;
        curl_easy_getinfo(handle, CURLINFO_LOCAL_PORT, &port);
        if (port <= 0)
            code = CURLE_COULDNT_CONNECT;
        return error(UrlError::TimedOut);
    }
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_HTTP2:
    case CURLE_HTTP2_STREAM:
    case CURLE_PARTIAL_FILE:
        return error(UrlError::NetworkConnectionLost);
    case CURLE_BAD_CONTENT_ENCODING:
        return error(UrlError::CannotDecodeContentData);
    case CURLE_WEIRD_SERVER_REPLY:
        return error(UrlError::CannotParseResponse);
    case CURLE_SSL_CERTPROBLEM:
        return error(UrlError::ClientCertificateRejected);
    case CURLE_PEER_FAILED_VERIFICATION: {
        long result = 0;
        curl_easy_getinfo(handle, CURLINFO_SSL_VERIFYRESULT, &result);
        // The numbers are those of X.509 checks: not yet valid, and expired.
        return error(result == 9    ? UrlError::ServerCertificateNotYetValid
                     : result == 10 ? UrlError::ServerCertificateHasBadDate
                                    : UrlError::ServerCertificateUntrusted);
    }
    case CURLE_SSL_CONNECT_ERROR:
        return error(UrlError::SecureConnectionFailed);
    default:
        return error(UrlError::Unknown);
    }
}

void Standstill::begin() {
    m_moved = 0;
    m_movedAt = MainLoop::shared().uptime();
}

bool Standstill::isLongerThan(double seconds, curl_off_t moved) {
    const double now = MainLoop::shared().uptime();
    if (std::exchange(m_moved, moved) != moved)
        m_movedAt = now;
    return now - m_movedAt > seconds;
}

bool ProgressPace::isDue(curl_off_t moved, bool isLast) {
    const auto now = std::chrono::steady_clock::now();
    if (moved == m_told || (now < m_next && !isLast))
        return false;
    m_told = moved;
    m_next = now + std::chrono::milliseconds(20);
    return true;
}
