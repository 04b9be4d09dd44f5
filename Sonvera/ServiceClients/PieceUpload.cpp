#include "Sonvera/ServiceClients/PieceUpload.h"

#include "Sonvera/ServiceClients/ServiceConnection.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr int mostTries = 6;

bool mayPass(const Error &error) {
    return error.domain() == CloudClientErrorDomain
               ? error.code() >= 500
               : error.domain() == UrlErrorDomain && !error.isCancelled();
}
} // namespace

bool PieceUpload::run(Error *error, const CloudClient::Progress &progress) const {
    qint64 place = 0;
    int tries = 0;
    do {
        Error reason;
        std::optional<qint64> next;
        if (tries == 0 || !findPlace || (next = findPlace(&reason)))
            next = send(next.value_or(place), std::min(pieceSize, size - next.value_or(place)), &reason);
        if (next) {
            tries = *next > place ? 0 : tries + 1;
            place = *next;
            continue;
        }
        if (++tries > mostTries || !mayPass(reason))
            return fail(error, reason);
        if (!ServiceConnection::wait(std::ldexp(0.5, tries), error, progress))
            return false;
    } while (place < size && tries <= mostTries);
    return place >= size || fail(error, Error::url(UrlError::NetworkConnectionLost));
}
