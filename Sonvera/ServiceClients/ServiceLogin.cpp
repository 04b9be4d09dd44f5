/*
 * Hands out one account's access token and renews it when it has run out, is about to, or was
 * refused. accessToken() answers at once while the token lasts; otherwise the first thread begins
 * renew(), and those that come meanwhile wait for the same renewal. They share the outcome through
 * State, which its mutex guards and a running transfer keeps alive.
 */
#include "Sonvera/ServiceClients/ServiceLogin.h"

#include <condition_variable>

namespace {
/// A token must last until the request has reached the service.
constexpr double shortestRestSeconds = 60;
} // namespace

struct ServiceLogin::State {
    const CloudAccess access;
    const QString tokenAddress;
    const TokenRequest::Fields fields;

    std::mutex mutex;
    std::condition_variable changed;
    CloudLogin login;
    bool isRenewing = false;
    quint64 renewals = 0;
    /// Of the last renewal.
    Error error;
};

ServiceLogin::ServiceLogin(
    const CloudAccess &access, const QString &tokenAddress, const TokenRequest::Fields &fields)
    : m_state(new State{.access = access,
          .tokenAddress = tokenAddress,
          .fields = fields,
          .mutex = {},
          .changed = {},
          .login = access.login,
          .error = {}}) {}

// Called with the mutex held, which the caller lets go of when it waits; the completion locks it
// itself.
void ServiceLogin::renew(const std::shared_ptr<State> &state) {
    state->isRenewing = true;
    TokenRequest request = renewalRequest(state->tokenAddress, state->access.keys, state->login.refreshToken);
    request.fields += state->fields;
    makeTokenTransfer(request, [state](const Error &error, const CloudLogin &login, const QVariantMap &) {
        // Before anybody uses it: the old one may have ended.
        if (!error && state->access.store)
            state->access.store(login);
        const std::lock_guard lock(state->mutex);
        if (!error)
            state->login = login;
        state->error = error;
        state->isRenewing = false;
        ++state->renewals;
        state->changed.notify_all();
    })->resume();
}

QString ServiceLogin::accessToken(
    const QString &refused, Error *error, const CloudClient::Progress &progress) const {
    State &state = *m_state;
    progress->setCancellationHandler([shared = m_state] {
        // With the mutex held, the wake-up can't fall between a waiter's look at isCancelled() and
        // its sleep, where it would be lost.
        const std::lock_guard lock(shared->mutex);
        shared->changed.notify_all();
    });
    std::unique_lock lock(state.mutex);
    // Another request may have renewed the token since; then the refused one is no longer the
    // present one, and the new one is answered without a second renewal.
    const bool isRefused = !refused.isNull() && state.login.accessToken == refused;
    const auto lasts = [&](double seconds) {
        return !isRefused &&
               (!state.login.expirationDate || state.login.expirationDate->secondsSinceNow() > seconds);
    };
    if (lasts(shortestRestSeconds) || (!isRefused && state.login.refreshToken.isEmpty()))
        return state.login.accessToken;
    if (state.login.refreshToken.isEmpty()) {
        fail(error, Error(CloudClientErrorDomain, 401));
        return {};
    }
    if (!state.isRenewing)
        renew(m_state);
    state.changed.wait(
        lock, [&, before = state.renewals] { return state.renewals != before || progress->isCancelled(); });
    // After a failed renewal, a token that wasn't refused is still used while it lasts at all,
    // such as one with 30 seconds left.
    if (progress->isCancelled())
        fail(error, Error::url(UrlError::Cancelled));
    else if (state.error && !lasts(0))
        fail(error, state.error);
    else
        return state.login.accessToken;
    return {};
}
