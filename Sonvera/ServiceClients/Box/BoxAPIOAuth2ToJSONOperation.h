#pragma once

#include "Platform/Network/TokenRequest.h"
#include "Sonvera/ServiceClients/Box/BoxAPIOperation.h"

/// Fetches another login.
class BoxAPIOAuth2ToJSONOperation : public BoxAPIOperation {
public:
    /// The completion comes before anything that depends on this goes on.
    void init(const TokenRequest &request,
        const std::function<void(const Error &error, const CloudLogin &login)> &completion);

protected:
    std::shared_ptr<HttpTransfer> makeTransfer(Error *error) override;
    void performCompletionCallback(const Error &error) override { m_completion(error, m_login); }

private:
    TokenRequest m_request;
    std::function<void(const Error &, const CloudLogin &)> m_completion;
    CloudLogin m_login;
};
