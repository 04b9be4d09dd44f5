#pragma once

#include "Platform/Kernel/Url.h"
#include "Platform/Optional/CloudClient.h"

/// Among an Evernote account's addresses: where the user's notes are.
inline const QString CloudAccountNoteStoreAddress = QStringLiteral("noteStoreUrl");

/// An account, as far as its store needs it.
struct CloudAccount {
    /// Null for one that isn't stored.
    QString identifier;
    /// Nothing for an account that has to be linked again.
    std::optional<CloudLogin> login;
    /// As CloudAccess has them.
    QVariantMap addresses;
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
    /// Stores it at once. With none, the account has to be linked again.
    virtual void setLogin(const std::optional<CloudLogin> &login, const QString &ofAccount) = 0;
    /// By the account type's identifier: "Dropbox", "Google Drive", "OneDrive", "Box". From the library's
    /// settings, without scopes.
    virtual CloudKeys keysForAccountType(const QString &identifier) const;
};
