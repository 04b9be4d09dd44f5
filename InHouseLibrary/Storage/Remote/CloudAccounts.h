#pragma once

#include "Platform/Kernel/Url.h"
#include "Platform/Optional/CloudClient.h"

/// Among an Evernote account's addresses: where the user's notes are.
inline const QString CloudAccountNoteStoreAddress = u"noteStoreUrl"_s;

/// In the user info of errors that say so.
inline const QString CloudAccountIsNotLinkedKey = u"accountIsNotLinked"_s;
/// The user has to link the account, maybe again.
Error accountNotLinkedError();

/// An account, as far as its store needs it.
struct CloudAccount {
    /// One for all accounts that share a login; null where none is stored.
    QString identifier;
    /// Nothing for an account that has to be linked again.
    std::optional<CloudLogin> login;
    /// As CloudAccess has them.
    QVariantMap addresses;
    /// By its identifier; null where the store's own type will do.
    QString accountType = {};
    /// Another reason why there is no login.
    Error error = {};
};

/// What the stores of cloud services ask for accounts, which stand above them. May be used from any thread.
class CloudAccounts {
public:
    virtual ~CloudAccounts() = default;
    /// Null until the program has set it.
    static std::shared_ptr<CloudAccounts> shared();
    static void setShared(const std::shared_ptr<CloudAccounts> &accounts);

    /// The stored account that a service URL belongs to, with its present login; else one with the login that
    /// the URL itself carries as its password.
    virtual CloudAccount accountWithServiceURL(const Url &url) const = 0;
    /// Puts it in the former one's place, wherever that is still in use, and returns when it is stored. With
    /// none, the account has to be linked again.
    virtual void replaceLogin(const CloudLogin &former, const std::optional<CloudLogin> &login) = 0;
    /// By the account type's identifier: "Dropbox", "Google Drive", "OneDrive", "Box". From the library's
    /// settings, without scopes.
    virtual CloudKeys keysForAccountType(const QString &identifier) const;
};
