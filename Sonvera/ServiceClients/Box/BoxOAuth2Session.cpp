#include "Sonvera/ServiceClients/Box/BoxOAuth2Session.h"

#include "Sonvera/ServiceClients/Box/BoxAPIOAuth2ToJSONOperation.h"
#include "Sonvera/ServiceClients/Box/BoxAPIQueueManager.h"

void BoxOAuth2Session::init(const CloudAccess &access, const QString &APIBaseURL,
    const std::shared_ptr<BoxAPIQueueManager> &queueManager) {
    m_access = access;
    m_login = access.login;
    m_grantTokensURL = APIBaseURL + u"/oauth2/token"_s;
    m_queueManager = queueManager;
}

QString BoxOAuth2Session::accessToken() const {
    const std::lock_guard lock(monitor());
    return m_login.accessToken;
}

bool BoxOAuth2Session::isAuthorized() const {
    const std::lock_guard lock(monitor());
    return !m_login.expirationDate || m_login.expirationDate->secondsSinceNow() > 0;
}

Error BoxOAuth2Session::refreshError() const {
    const std::lock_guard lock(monitor());
    return m_refreshError;
}

void BoxOAuth2Session::refresh(const std::function<void(const Error &)> &ended) {
    const std::lock_guard lock(monitor());
    const auto queues = queueManager();
    if (!queues)
        return;
    if (m_login.refreshToken.isEmpty()) {
        m_refreshError = Error(CloudClientErrorDomain, 401);
        return;
    }
    const auto answered = [self = sharedFrom(this), ended](const Error &error, const CloudLogin &login) {
        if (!error && self->m_access.store)
            self->m_access.store(login);
        const std::lock_guard endLock(self->monitor());
        if (!error)
            self->m_login = login;
        self->m_refreshError = error;
        if (ended)
            ended(error);
    };
    queues->enqueueOperation(make<BoxAPIOAuth2ToJSONOperation>(
        renewalRequest(m_grantTokensURL, m_access.keys, m_login.refreshToken), answered));
}

void BoxParallelOAuth2Session::performRefreshTokenGrant(const QString &expiredAccessToken) {
    const std::lock_guard lock(monitor());
    if (m_expiredOAuth2Tokens.contains(expiredAccessToken))
        return;
    m_expiredOAuth2Tokens.insert(expiredAccessToken);
    refresh([self = sharedFrom(this), expiredAccessToken](const Error &error) {
        // Any other failure may pass.
        if (error && !error.is(CloudClientErrorDomain, CloudClientLoginRefused))
            self->m_expiredOAuth2Tokens.remove(expiredAccessToken);
    });
}
