#pragma once

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Storage/Remote/CloudAccounts.h"

/// The account store, as the stores of cloud services see it.
class StoredCloudAccounts : public CloudAccounts {
public:
    explicit StoredCloudAccounts(const KTACAccountStore::Pointer &store)
        : m_store(store) {}

    CloudAccount accountWithServiceURL(const Url &url) const override;
    void replaceLogin(const CloudLogin &former, const std::optional<CloudLogin> &login) override;
    /// As the account type knows them.
    CloudKeys keysForAccountType(const QString &identifier) const override;

    /// Null for an address whose account isn't stored.
    static KTACAccount::Pointer storedAccount(KTACAccountStore &store, const Url &url);

    /// While this lives, the account's own login is used for its addresses, whatever the stored one has: the
    /// user may have linked it anew, and wants to know whether that works.
    class Check {
    public:
        explicit Check(const KTACAccount::Pointer &account);
        ~Check();
        Check(const Check &) = delete;
        Check &operator=(const Check &) = delete;

    private:
        const KTACAccount::Pointer m_account;
    };

private:
    const KTACAccountStore::Pointer m_store;
};
