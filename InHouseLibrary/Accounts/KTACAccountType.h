#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"

class KTACAccountLinker;
class KTNSFileManager;

/// A kind of storage that accounts are for: how its accounts become addresses, which store serves them, what
/// of them the user may set, and how they are checked and linked. There is one object for each kind, which
/// lives as long as the program. May be used from any thread; linking belongs to the main thread.
class KTACAccountType : public Object {
public:
    using Pointer = std::shared_ptr<KTACAccountType>;
    using Account = KTACAccount::Pointer;
    using Completion = KTACAccount::Completion;
    using Progress = std::shared_ptr<KTNSProgress>;

    // All types. Those of the library are there from the start.

    /// Takes the place of one with the same identifier.
    static void registerAccountType(const Pointer &type);
    static QHash<QString, Pointer> allAccountTypes();
    static QStringList allAccountTypeIdentifiers();
    /// Knows former names, too. Null for an unknown one.
    static Pointer accountTypeForIdentifier(const QString &identifier);
    /// In the order in which they are offered.
    static QStringList userCreatableAccountTypeIdentifiers();
    /// The creatable types that can be used here.
    static QStringList allAccessGrantedAccountTypeIdentifiers();
    /// For each address that the application is asked to open: whether it was the answer to a sign-in.
    static bool resumeLinkingHandlingOpenURL(const Url &url);

    virtual QString identifier() const { return u""_s; }
    /// For the user.
    virtual QString name() const { return identifier(); }
    /// Whether it can be used in this build and on this device.
    virtual bool accessGranted() const { return true; }

    // What the application is known as at the service.
    virtual QString clientKey() const;
    void setClientKey(const QString &key);
    QString clientSecret() const;
    void setClientSecret(const QString &secret);
    virtual QStringList scopes() const;
    void setScopes(const QStringList &scopes);
    virtual Url linkingRedirectURL() const;
    void setLinkingRedirectURL(const Url &url);

    // Addresses of accounts. They carry the whole credential.
    Url serviceURLForAccount(const Account &account) const;
    /// Without the folder.
    Url baseServiceURLForAccount(const Account &account) const;
    virtual QString serviceStringURLForAccount(const Account &account, bool withPath) const;
    virtual QString serverAddressForStringURLForAccount(const Account &account) const;
    /// Without an account, the scheme of a new one.
    virtual QString schemeForAccount(const Account &account) const;
    /// Null for an address of another type.
    virtual Account accountForServiceURL(const Url &url) const;

    /// The store that serves the account, or null.
    virtual std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &account) const;
    virtual quint64 searchTypeForAccount(const Account &) const { return 0; }

    virtual bool isUserNameSettable() const { return true; }
    virtual bool isServerAddressSettable() const { return false; }
    virtual bool isValidateCertificateSettable() const { return false; }
    /// The account's options, described as rows of settings.
    virtual QVariantList settableOptions() const { return {}; }
    /// Between slashes.
    virtual QString normalizePath(const QString &path) const;

    /// As KTACAccount::validateAccount(), which is what callers use.
    virtual bool validateAccount(const Account &account, const Progress &progress) const;
    /// Brings an account that was stored by another version up to date; answers whether it has changed.
    virtual bool updateAccount(const Account &account) const;

    /// Whether the user signs in at the service, in place of entering a password.
    virtual bool requiresLinking() const { return true; }
    /// Whether only the server knows the address of a folder that the user has named.
    virtual bool looksUpFolders() const { return false; }
    /// As KTACAccount::isFolderUnknown(), which is what callers use.
    virtual bool isFolderUnknown(const Account &account) const;
    virtual bool isAccountLinked(const Account &account) const;
    void linkAccount(const Account &account, const std::shared_ptr<ViewController> &presentingController,
        const Completion &completion) const;
    void unlinkAccount(const Account &account, const Completion &completion) const;
    /// A new one, or null for types that have none.
    virtual std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const;

protected:
    /// The store for a check, which mustn't rest on connections that are there already.
    virtual std::shared_ptr<KTNSFileManager> fileManagerForChecking(const Account &account) const {
        return fileManagerForAccount(account);
    }
    /// Takes "https://" and the like from the front of what was entered as the server.
    static void removeSchemeOfServerAddress(const Account &account);
    /// Called after each change of key, secret or scopes.
    virtual void keySecretScopesDidChange() {}
    /// For types with several schemes: reads the rest of the address.
    Account accountWithPartsOfServiceURL(const Url &url) const;

private:
    // Guarded by the monitor.
    QString m_clientKey, m_clientSecret;
    QStringList m_scopes;
    Url m_linkingRedirectURL;
};
