#include "Platform/Network/PlainAnswer.h"

bool isPlainAnswerToTls(const Error &error) {
    // No code tells of it. A server with another version of TLS says so in other words.
    return error.is(UrlErrorDomain, UrlError::SecureConnectionFailed) &&
           error.underlying().localizedDescription().contains(u"wrong version number");
}
