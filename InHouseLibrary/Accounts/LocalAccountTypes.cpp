#include "InHouseLibrary/Accounts/LocalAccountTypes.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/ClassRegistry.h"

namespace {
class KTACAccountTypeLocal : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierLocal; }
    QString schemeForAccount(const Account &) const override { return QStringLiteral("file"); }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override { return true; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return make<KTNSFileManagerLocal>();
    }
};

class KTACAccountTypeUbiquitous : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierUbiquitous; }
    QString schemeForAccount(const Account &) const override { return QStringLiteral("ubiquitous"); }
    bool isServerAddressSettable() const override { return true; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override { return CloudContainer::shared() != nullptr; }
    quint64 searchTypeForAccount(const Account &) const override { return 1; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return make<KTNSFileManagerUbiquitous>();
    }
};

/// A store that other parts of the system bring, or don't: its class is asked for by name.
class OptionalAccountType : public KTACAccountType {
public:
    void init(const QString &identifier, const QString &scheme, const QString &className) {
        m_identifier = identifier;
        m_scheme = scheme;
        m_className = className;
    }
    QString identifier() const override { return m_identifier; }
    QString schemeForAccount(const Account &) const override { return m_scheme; }
    bool accessGranted() const override { return ClassRegistry::shared().contains(m_className); }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &account) const override {
        // Such a store has no root while it can't be used.
        const auto store = fileManagerForAccount(account);
        return store && store->fileExistsAtURL(baseServiceURLForAccount(account));
    }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return ClassRegistry::shared().make<KTNSFileManager>(m_className);
    }

private:
    QString m_identifier, m_scheme, m_className;
};
} // namespace

QList<KTACAccountType::Pointer> localAccountTypes() {
    return {make<KTACAccountTypeLocal>(), make<KTACAccountTypeSecurityScopedURL>(),
        make<KTACAccountTypeUbiquitous>(),
        make<OptionalAccountType>(KTACAccountTypeIdentifierPhotos, QStringLiteral("assetslibrary"),
            QStringLiteral("KTPHFileManager")),
        make<OptionalAccountType>(KTACAccountTypeIdentifierWatchConnectivity,
            QStringLiteral("watchconnectivity"), QStringLiteral("KTWCFileManager"))};
}
