#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <optional>

/// Signs a user in to a note service, in the user's own browser. The class registry answers the one session
/// of each service: "EvernoteSession". Main thread only, where the completions come, too.
class NoteSession : public Object {
public:
    struct Login {
        QString authenticationToken;
        /// Where the user's notes are.
        QString noteStoreUrl;
    };
    using OpenPage = std::function<void(const Url &page)>;
    /// Without an error and a login when the user didn't agree.
    using Completion = std::function<void(const Error &error, const std::optional<Login> &login)>;

    /// The service's host name, and what this program is known by there. Nothing else changes.
    virtual void setHost(const QString &host, const QString &consumerKey, const QString &consumerSecret) = 0;
    /// Answers at once for who is signed in already; log out before another user's turn. The completion comes
    /// once, later. A sign-in that still runs ends with an error that isCancelled().
    virtual void authenticate(const OpenPage &openPage, const Completion &completion) = 0;
    /// Ends the sign-in that runs, as if the user had refused.
    virtual void cancel() = 0;
    /// Forgets every login, also one that is on its way. What is called next waits for it. A login that
    /// couldn't be removed (the keyring is locked) is an error, and goes with the next call.
    virtual void logout(const std::function<void(const Error &error)> &completion = {}) = 0;
};
