#pragma once

#include "Platform/Network/TokenRequest.h"

/// The present login of an account, which is renewed for all requests at once. May be used from any thread.
class ServiceLogin {
public:
    /// `fields` are those that the service wants beyond the usual ones.
    ServiceLogin(const CloudAccess &access, const QString &tokenAddress, const TokenRequest::Fields &fields);

    /// An access token that lasts, and isn't the one that the service has refused; null without any. Waits
    /// for a new one where needed.
    QString accessToken(const QString &refused, Error *error, const CloudClient::Progress &progress) const;

private:
    struct State;
    static void renew(const std::shared_ptr<State> &state);

    // A renewal goes on when nobody waits any more.
    const std::shared_ptr<State> m_state;
};
