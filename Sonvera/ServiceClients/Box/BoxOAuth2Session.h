#pragma once

#include "Platform/Network/TokenRequest.h"

#include <QSet>

class BoxAPIQueueManager;

/// The login of one account, which signs its calls. May be used from any thread; its monitor also guards what
/// its queue manager keeps.
class BoxOAuth2Session : public Object {
public:
    /// `store` gets each new login before any call uses it: the service takes a refresh token only once.
    void init(const CloudAccess &access, const QString &APIBaseURL,
        const std::shared_ptr<BoxAPIQueueManager> &queueManager);

    QString accessToken() const;
    /// Whether the access token still lasts, as far as is known.
    bool isAuthorized() const;
    /// Why there is no other access token; none once there was one.
    Error refreshError() const;
    std::shared_ptr<BoxAPIQueueManager> queueManager() const { return m_queueManager.lock(); }

    /// Has another access token fetched in place of the one given. What is enqueued from then on waits for
    /// it.
    virtual void performRefreshTokenGrant(const QString &expiredAccessToken) = 0;

protected:
    /// The block comes with the monitor held, once the outcome is known here.
    void refresh(const std::function<void(const Error &)> &ended = {});

private:
    CloudAccess m_access;
    QString m_grantTokensURL;
    std::weak_ptr<BoxAPIQueueManager> m_queueManager;
    // Guarded by the monitor.
    CloudLogin m_login;
    Error m_refreshError;
};

/// Fetches another access token each time it is asked.
class BoxSerialOAuth2Session : public BoxOAuth2Session {
public:
    void performRefreshTokenGrant(const QString &) override { refresh(); }
};

/// Fetches one only for each access token that has expired, whatever number of calls has met it.
class BoxParallelOAuth2Session : public BoxOAuth2Session {
public:
    void performRefreshTokenGrant(const QString &expiredAccessToken) override;

private:
    /// Guarded by the monitor.
    QSet<QString> m_expiredOAuth2Tokens;
};
