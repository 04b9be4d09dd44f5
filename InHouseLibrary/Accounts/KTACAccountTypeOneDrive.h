#pragma once

#include "InHouseLibrary/Accounts/CloudAccountType.h"

/// Where users sign in, in place of the service's common address.
inline const QString KTACAccountTypeOneDriveAccountOptionAuthorityURLStringKey = u"authURL"_s;
/// What serves the files: a site's own address, for instance.
inline const QString KTACAccountTypeOneDriveAccountOptionAPIEndPointURLStringKey = u"apiURL"_s;
/// Whether all drives are shown, not only the user's own.
inline const QString KTACAccountTypeOneDriveAccountOptionMultipleDrivesKey = u"multiDrives"_s;

/// The user's own drive at OneDrive. The credential's address is where the user has signed in, with the
/// service's number for the user in it.
class KTACAccountTypeOneDrive : public CloudAccountType {
public:
    KTACAccountTypeOneDrive()
        : KTACAccountTypeOneDrive(KTACAccountTypeIdentifierOneDrive) {}
    QStringList scopes() const override;
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const override;

    QString serverAddressForStringURLForAccount(const Account &account) const override;
    Account accountForServiceURL(const Url &url) const override;
    bool validateAccount(const Account &account, const Progress &progress) const override;

    QString userOfCredential(const KTACAccountCredential &credential) const override;
    bool findAddresses(const Account &account, QVariantMap *addresses, Error *error) const override;
    Error errorOfSignIn(const Error &reason) const override {
        return reason.isCancelled() ? Error() : reason;
    }
    std::optional<BrowserSignIn::Service> signInForAccount(
        const Account &account, Error *error) const override;
    std::optional<KTACAccountCredential> credentialForSignIn(const Account &account, const CloudLogin &login,
        const QVariantMap &answer, Error *error) const override;

    /// The type that a service URL belongs to, as both have the same: that of its stored account; else this
    /// one. Null for other URLs.
    static Pointer typeForServiceURL(const Url &url);
    /// The address of a service with the version that its client speaks.
    static QString endPointWithVersion(const QString &endPoint);

protected:
    explicit KTACAccountTypeOneDrive(const QString &identifier);
};

/// Drives of OneDrive and of SharePoint's sites, as the account's options say.
class KTACAccountTypeSharePoint : public KTACAccountTypeOneDrive {
public:
    explicit KTACAccountTypeSharePoint(const Pointer &oneDrive)
        : KTACAccountTypeOneDrive(KTACAccountTypeIdentifierSharePoint)
        , m_oneDrive(oneDrive) {}
    /// The registration of the other type counts for this one, too.
    QString clientKey() const override;
    Url linkingRedirectURL() const override;
    QStringList scopes() const override;
    QVariantList settableOptions() const override;

private:
    const Pointer m_oneDrive;
};
