#pragma once

#include "Sonvera/ServiceClients/Box/BoxAPIOperation.h"

class BoxOAuth2Session;

struct BoxAPICall {
    Url URL;
    QString HTTPMethod = u"GET"_s;
    /// Sent as JSON.
    QVariantMap body = {};
    QVariantMap queryStringParameters = {};
};

/// The response is null where the service hasn't answered.
using BoxFailureBlock = std::function<void(const HttpResponse &response, const Error &error)>;
/// Bytes; the total is -1 while nobody knows it.
using BoxProgressBlock = std::function<void(qint64 total, qint64 done)>;

/// A call with the right of an account. When the service refuses the session's access token, it has the
/// session get another.
class BoxAPIAuthenticatedOperation : public BoxAPIOperation {
public:
    void init(const BoxAPICall &call, const std::shared_ptr<BoxOAuth2Session> &session);

    const BoxAPICall &call() const { return m_call; }
    /// What the request was signed with.
    const QString &OAuth2AccessToken() const { return m_accessToken; }
    /// For a call that is made again: the token that the service has refused, which it isn't shown again.
    void setRejectedToken(const QString &token) { m_rejectedToken = token; }

    void cancel() override;

    // To be set before it is enqueued.

    BoxFailureBlock failure;
    BoxProgressBlock progress;

protected:
    /// Adds the body, or what else isn't the same for all calls.
    virtual void prepare(HttpTransferOptions *options) const = 0;
    /// Reads what the service has answered, unless it has refused.
    virtual void processResponseData(const QByteArray &, Error *) {}
    virtual void performSuccess() = 0;
    virtual qint64 doneOf(const HttpTransfer::Counts &counts) const = 0;
    /// The same call anew; null for one that only the caller can make again.
    virtual std::shared_ptr<BoxAPIAuthenticatedOperation> copy() const { return nullptr; }

    const HttpResponse &response() const { return m_response; }
    std::shared_ptr<BoxOAuth2Session> session() const { return m_session.lock(); }

private:
    std::shared_ptr<HttpTransfer> makeTransfer(Error *error) final;
    void performCompletionCallback(const Error &error) final;
    void answered(const Error &error, const QByteArray &data);
    bool isTokenRejected() const;
    /// Answers the error's code.
    int renewToken();
    bool enqueueCopy(BoxOAuth2Session &session);

    BoxAPICall m_call;
    std::weak_ptr<BoxOAuth2Session> m_session;
    QString m_accessToken, m_rejectedToken;
    HttpResponse m_response;
    /// Guarded by the monitor.
    std::weak_ptr<BoxAPIOperation> m_copy;
};
