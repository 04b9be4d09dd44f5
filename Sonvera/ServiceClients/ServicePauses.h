#pragma once

#include "Platform/Network/HttpMessage.h"
#include "Platform/Optional/CloudClient.h"

/// Keeps all requests of an account back while its service wants to be left alone. May be used from any
/// thread.
class ServicePauses {
public:
    struct Refusal {
        int status = 0;
        HttpHeaders headers = {};
        /// Nothing is done twice when the request is made again.
        bool isHarmless = false;
        /// Whether it only means "later", whatever its status is.
        bool asksToWait = false;
    };
    /// Whether the request is to be made again, once the pause that begins here is over. `tries` counts how
    /// often it was made.
    bool begin(const Refusal &refusal, int tries);
    /// Lets the pause go by; false, with an error, when the progress is cancelled meanwhile.
    bool pass(Error *error, const CloudClient::Progress &progress) const;

    /// Lets time go by, in the same way.
    static bool wait(double seconds, Error *error, const CloudClient::Progress &progress);
    /// As long as such an answer wants, which only says that something isn't ready yet. False also when that
    /// has taken too long.
    static bool waitAsWanted(
        const HttpHeaders &headers, int tries, Error *error, const CloudClient::Progress &progress);

private:
    mutable std::mutex m_mutex;
    /// On the main loop's clock.
    double m_until = 0;
};
