/*
 * Carries an upload through broken connections. run() moves through the file from place to place
 * as the service's answers tell it, while tryAgain() repeats a single step that has no offset.
 * Both stop at once at an error that mayPass() rules out, and otherwise pause between failures for
 * 1, 2, 4 and up to 32 seconds.
 */
#include "Sonvera/ServiceClients/PieceUpload.h"

#include "Sonvera/ServiceClients/ServiceConnection.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr int mostTries = 6;

/// Without a network, each of many files would take its time to fail.
bool isUnreachable(const Error &error) {
    return error.is(UrlErrorDomain, UrlError::NotConnectedToInternet) ||
           error.is(UrlErrorDomain, UrlError::CannotFindHost) ||
           error.is(UrlErrorDomain, UrlError::CannotConnectToHost);
}
} // namespace

bool PieceUpload::tryAgain(
    const std::function<bool(Error *error)> &step, Error *error, const CloudClient::Progress &progress) {
    for (int tries = 1;; ++tries) {
        Error reason;
        if (step(&reason))
            return true;
        if (!mayPass(reason) || isUnreachable(reason) || tries > mostTries)
            return fail(error, reason);
        if (!ServicePauses::wait(std::ldexp(0.5, tries), error, progress))
            return false;
    }
}

bool PieceUpload::run(Error *error, const CloudClient::Progress &progress) const {
    qint64 place = 0;
    for (int tries = 0; tries <= mostTries;) {
        Error reason;
        std::optional<qint64> next = place;
        if (tries > 0 && findPlace)
            next = findPlace(&reason);
        if (next && *next < size)
            next = send(*next, std::min(pieceSize, size - *next), &reason);
        if (next && *next >= size)
            return true;
        if (next) {
            // Only a place further on counts as progress and clears the tries. An answer that
            // stays at the same place or falls behind it is followed without a pause, but seven of
            // them in a row end the loop.
            tries = *next > place ? 0 : tries + 1;
            place = *next;
            continue;
        }
        if (!mayPass(reason) || ++tries > mostTries)
            return fail(error, reason);
        if (!ServicePauses::wait(std::ldexp(0.5, tries), error, progress))
            return false;
    }
    return fail(error, Error::url(UrlError::NetworkConnectionLost));
}
