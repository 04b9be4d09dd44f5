#pragma once

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "Platform/Network/BrowserSignIn.h"

/// A service that keeps files, where the user signs in with the browser. The application has its client.
class CloudAccountType : public KTACAccountType {
public:
    /// Whether the client is there and the application is known to the service.
    bool accessGranted() const override;
    /// Has no server address: the user and the credential are all that the address tells.
    Account accountForServiceURL(const Url &url) const override;
    bool isAccountLinked(const Account &account) const override;
    /// Removes credentials of old forms. One from a newer version of the program stays, but links nothing.
    bool updateAccount(const Account &account) const override;
    bool validateAccount(const Account &account, const Progress &progress) const override;
    bool looksUpFolders() const override { return true; }
    std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const override;

    /// Nothing when the account has to be linked again.
    virtual std::optional<CloudLogin> loginOfCredential(const KTACAccountCredential &credential) const;
    /// The same credential with another login.
    virtual KTACAccountCredential credentialWithLogin(
        KTACAccountCredential credential, const CloudLogin &login) const;
    /// Which of the service's users it belongs to; null where it doesn't say.
    virtual QString userOfCredential(const KTACAccountCredential &) const { return {}; }
    /// As CloudAccess has them. Fails for those that nobody's login may go to.
    virtual bool findAddresses(const Account &, QVariantMap * /*addresses*/, Error *) const { return true; }

    // For linking.

    /// Nothing, with an error, when the user can't sign in.
    virtual std::optional<BrowserSignIn::Service> signInForAccount(
        const Account &account, Error *error) const;
    /// As the caller is told of it. None where giving up is no error.
    virtual Error errorOfSignIn(const Error &reason) const { return reason; }
    /// `answer` is what the service has said with the login. Nothing, with an error, when that won't do.
    virtual std::optional<KTACAccountCredential> credentialForSignIn(
        const Account &account, const CloudLogin &login, const QVariantMap &answer, Error *error) const;

protected:
    struct Service {
        QString identifier;
        QString scheme;
        /// Of the credentials that are made now; 0 for those that have none.
        int version = 0;
        int oldestVersion = version;
        bool needsSecret = false;
        quint64 searchType = 3;
    };
    explicit CloudAccountType(const Service &service)
        : m_service(service) {}

public:
    QString identifier() const override { return m_service.identifier; }
    QString schemeForAccount(const Account &) const override { return m_service.scheme; }
    quint64 searchTypeForAccount(const Account &) const override { return m_service.searchType; }

private:
    enum class Form { Old, Present, Newer };
    Form formOf(const KTACAccountCredential &credential) const;

    const Service m_service;
};
