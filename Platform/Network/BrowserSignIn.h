#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Network/BrowserReturn.h"
#include "Platform/Network/TokenRequest.h"

/// Has the user sign in to a service in the user's own browser, and fetches the login, as OAuth 2.0 has it
/// for programs. For the main thread.
class BrowserSignIn : public Object {
public:
    struct Service {
        /// The page on which the user agrees.
        QString address;
        QString tokenAddress;
        CloudKeys keys;
        /// What the page is told beyond the usual, so that there is a refresh token, for instance.
        TokenRequest::Fields fields = {};
        /// Whether the service takes a proof (PKCE) that who fetches the login is who has sent the user.
        bool takesProof = true;
        BrowserReturn::Options comingBack = {};
        /// An address that the desktop opens with this program, which then asks resume(). The user comes back
        /// there if it isn't null.
        QString returnAddress = {};
    };
    using OpenPage = std::function<void(const Url &page)>;
    /// Once, also after cancel(), with an error that isCancelled() when the user didn't agree.
    using Completion = TokenHandler;

    /// Runs until its end, whoever keeps it.
    static std::shared_ptr<BrowserSignIn> start(
        const Service &service, const OpenPage &openPage, const Completion &completion);
    void cancel() { end(Error::url(UrlError::Cancelled)); }
    /// Whether the address is the answer that this waits for.
    bool resume(const Url &url);

private:
    void begin(const OpenPage &openPage);
    bool waitForReturn(Error *error);
    void browserReturned(const BrowserReturn::Fields &fields);
    void end(const Error &error, const CloudLogin &login = {}, const QVariantMap &answer = {});

    Service m_service;
    Completion m_completion;
    /// What the answer to this question carries.
    QString m_state;
    QString m_proof;
    std::unique_ptr<BrowserReturn> m_return;
    Timer m_limit;
    QString m_returnAddress;
    std::shared_ptr<HttpTransfer> m_transfer;
    /// Keeps it.
    std::shared_ptr<BrowserSignIn> m_self;
};
