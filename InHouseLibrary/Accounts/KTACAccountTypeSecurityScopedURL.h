#pragma once

#include "InHouseLibrary/Accounts/KTACAccountType.h"

/// Folders that the user picks. The server address of their accounts is the folder's bookmark.
class KTACAccountTypeSecurityScopedURL : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierSecurityScopedURL; }
    QString name() const override;
    QString schemeForAccount(const Account &) const override { return u"ssurl"_s; }
    QString serverAddressForStringURLForAccount(const Account &account) const override;
    bool isUserNameSettable() const override { return false; }
    bool isAccountLinked(const Account &account) const override;
    /// Renews the bookmark when another folder lies at its place.
    bool updateAccount(const Account &account) const override;
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override;
    std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const override;

    /// The bookmark as a server address; null, with the error, when there is no folder.
    static QString serverAddressForFolder(const Url &folder, Error *error = nullptr);
};
