/*
 * Keeps one time, m_until, before which an account's requests hold still. begin() moves it on
 * after a refusal and tells whether to try again, and pass() blocks until it's over, so a caller
 * goes through pass() before each try. wait() sleeps on a semaphore that a timer or a cancellation
 * signals, whichever comes first.
 */
#include "Sonvera/ServiceClients/ServicePauses.h"

#include "Platform/Formats/HttpDate.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <cmath>

namespace {
constexpr int mostTries = 6, mostTriesUntilReady = 100;
/// Longer ones are the user's to wait for.
constexpr double longestPauseSeconds = 300;

/// Nothing for a pause that is too long.
std::optional<double> pauseWantedIn(const HttpHeaders &headers, int tries) {
    const QString wanted = headers.value(u"Retry-After"_s);
    bool isNumber = false;
    double seconds = wanted.toDouble(&isNumber);
    // Retry-After is a number of seconds or a date. Without a readable one the pause doubles with
    // the tries: 1 second after the first, 16 after the fifth, and 512 after the tenth, which is
    // too long.
    if (!isNumber) {
        const auto date = readHttpDate(wanted);
        seconds = date ? date->secondsSinceNow() : std::ldexp(0.5, tries);
    }
    return seconds <= longestPauseSeconds ? std::optional(std::max(seconds, 0.0)) : std::nullopt;
}
} // namespace

bool ServicePauses::wait(double seconds, Error *error, const CloudClient::Progress &progress) {
    const auto over = std::make_shared<Semaphore>();
    const Timer timer = MainLoop::shared().after(seconds, [over] { over->signal(); });
    progress->setCancellationHandler([over] { over->signal(); });
    over->wait();
    progress->setCancellationHandler({});
    return !progress->isCancelled() || fail(error, Error::url(UrlError::Cancelled));
}

bool ServicePauses::waitAsWanted(
    const HttpHeaders &headers, int tries, Error *error, const CloudClient::Progress &progress) {
    const auto seconds = tries < mostTriesUntilReady ? pauseWantedIn(headers, tries) : std::nullopt;
    return seconds ? wait(*seconds, error, progress) : fail(error, Error::url(UrlError::TimedOut));
}

bool ServicePauses::pass(Error *error, const CloudClient::Progress &progress) const {
    const double rest = [&] {
        // The lock is let go before the wait, so that begin() can go on meanwhile.
        const std::lock_guard lock(m_mutex);
        return m_until - MainLoop::shared().uptime();
    }();
    return rest <= 0 || wait(rest, error, progress);
}

bool ServicePauses::begin(const Refusal &refusal, int tries) {
    const bool asksToWait = refusal.status == 429 || refusal.status == 503 || refusal.asksToWait;
    if (tries >= mostTries || (!asksToWait && !(refusal.isHarmless && refusal.status >= 500)))
        return false;
    const auto seconds = pauseWantedIn(refusal.headers, tries);
    if (!seconds)
        return false;
    const std::lock_guard lock(m_mutex);
    // A short pause never cuts a longer one that another request has begun.
    m_until = std::max(m_until, MainLoop::shared().uptime() + *seconds);
    return true;
}
