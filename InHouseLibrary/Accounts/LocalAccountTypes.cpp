/*
 * Describes kinds of storage that need no sign-in of their own, each as a KTACAccountType with an
 * identifier, a URL scheme, a test of whether it can be used now, and a file manager. The classes
 * here hold no state and ignore the account they are given, so each answer comes from the device
 * at the time of the call. They are hidden in this file, and localAccountTypes() is the way to get
 * them.
 */
#include "InHouseLibrary/Accounts/LocalAccountTypes.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"
#include "InHouseLibrary/Storage/KTPHFileManager.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerUbiquitous.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/ClassRegistry.h"

namespace {
class KTACAccountTypeLocal : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierLocal; }
    QString schemeForAccount(const Account &) const override { return u"file"_s; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override { return true; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return make<KTNSFileManagerLocal>();
    }
};

class KTACAccountTypeUbiquitous : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierUbiquitous; }
    QString schemeForAccount(const Account &) const override { return u"ubiquitous"_s; }
    bool isServerAddressSettable() const override { return true; }
    bool requiresLinking() const override { return false; }
    // The account counts as linked while there is a cloud container with an identity token, so the
    // answer can change between calls. The pointer is tested first, as shared() may give none.
    bool isAccountLinked(const Account &) const override {
        const auto container = CloudContainer::shared();
        return container && !container->identityToken().isNull();
    }
    quint64 searchTypeForAccount(const Account &) const override { return 1; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return make<KTNSFileManagerUbiquitous>();
    }
};

class KTACAccountTypePhotos : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierPhotos; }
    QString schemeForAccount(const Account &) const override { return u"assetslibrary"_s; }
    // This only asks whether there is a photo library at all. Whether it may be used is for
    // isAccountLinked(): a library without authorization gives true here and false there.
    bool accessGranted() const override { return PhotoLibrary::create() != nullptr; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override {
        const auto library = PhotoLibrary::create();
        return library && library->authorization() == PhotoLibrary::Authorization::Authorized;
    }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return KTPHFileManager::defaultManager();
    }
};

/// Its store lies above, and is asked for by name. It's there while the watch can be reached.
class KTACAccountTypeWatchConnectivity : public KTACAccountType {
public:
    QString identifier() const override { return KTACAccountTypeIdentifierWatchConnectivity; }
    QString schemeForAccount(const Account &) const override { return u"watchconnectivity"_s; }
    // The test makes a file manager and drops it again. It can pass a null account because
    // fileManagerForAccount() below doesn't look at it.
    bool accessGranted() const override { return fileManagerForAccount(nullptr) != nullptr; }
    bool requiresLinking() const override { return false; }
    bool isAccountLinked(const Account &) const override { return accessGranted(); }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        // The result is null when the registry can't make the class, and this null is what turns
        // accessGranted() and isAccountLinked() false.
        return ClassRegistry::shared().make<KTNSFileManager>(u"KTWCFileManager"_s);
    }
};
} // namespace

// Each call makes new objects, in this fixed order.
QList<KTACAccountType::Pointer> localAccountTypes() {
    return {make<KTACAccountTypeLocal>(), make<KTACAccountTypeSecurityScopedURL>(),
        make<KTACAccountTypePhotos>(), make<KTACAccountTypeUbiquitous>(),
        make<KTACAccountTypeWatchConnectivity>()};
}
