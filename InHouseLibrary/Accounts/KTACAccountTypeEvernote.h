#pragma once

#include "InHouseLibrary/Accounts/CloudAccountType.h"

/// Notes at Evernote. The credential's address is that of the user's notes. The first scope is the service's
/// host.
class KTACAccountTypeEvernote : public CloudAccountType {
public:
    KTACAccountTypeEvernote();
    QStringList scopes() const override;
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override;
    std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const override;
    /// Also takes credentials apart that former versions have kept as a password.
    bool updateAccount(const Account &account) const override;
    bool findAddresses(const Account &account, QVariantMap *addresses, Error *error) const override;

protected:
    void keySecretScopesDidChange() override;
};
