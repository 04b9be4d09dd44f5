#include "Platform/Network/PlainAnswer.h"

#include <curl/curl.h>

bool isPlainAnswerToTls(const Error &error) {
    // No code tells of it. A server with another version of TLS says so in other words.
    return error.is(UrlErrorDomain, UrlError::SecureConnectionFailed) &&
           error.underlying().localizedDescription().contains(u"wrong version number");
}

bool hasFoundNobody(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::TimedOut) &&
           error.underlying().is(u"libcurl"_s, CURLE_COULDNT_CONNECT);
}
