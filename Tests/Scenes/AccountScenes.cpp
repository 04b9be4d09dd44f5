#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/TextField.h"

namespace {
KTACAccount::Pointer makeAccount(
    const QString &type, const QString &title, const QString &server, const QString &user = {}) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(type);
    account->setTitle(title);
    account->setServerAddress(server);
    account->setUsername(user);
    account->setValidateCertificate(true);
    account->setCredential(KTACAccountCredential{.password = user.isEmpty() ? QString() : "seven-one"});
    return account;
}

std::shared_ptr<KTUIAccountEditorViewController> showEditor(
    Stage &stage, const KTACAccount::Pointer &account) {
    const auto ground = make<ViewController>();
    stage.show(ground);
    const auto editor = make<KTUIAccountEditorViewController>();
    editor->setAccount(account);
    ground->present(make<NavigationController>(editor));
    stage.wait();
    return editor;
}

const Scene editor("account-editor", [](Stage &stage) {
    const auto account =
        makeAccount(KTACAccountTypeIdentifierWebDAV, "Home server", "cloud.example.org", "marta");
    account->setDisplayedPath("/memos");
    showEditor(stage, account);
});

const Scene newAccount("account-new", [](Stage &stage) { showEditor(stage, nullptr); });

const Scene folder("account-folder", [](Stage &stage) {
    showEditor(stage, makeAccount(KTACAccountTypeIdentifierSecurityScopedURL, "Files", {}));
});

const Scene missingUser("account-editor-no-user", [](Stage &stage) {
    const auto account = makeAccount(KTACAccountTypeIdentifierFTP, "University", "ftp.example.edu");
    account->setCredential(KTACAccountCredential{.password = "seven-o"});
    showEditor(stage, account);
});

class SampleSelector : public KTUIAccountSelectorViewController {
public:
    void init() {
        KTUIAccountSelectorViewController::init();
        setTitle("Storage accounts");
        setCanBrowseBonjour(false);
    }
};

const auto showAccounts = [](Stage &stage, bool isEditing, bool isEmpty = false) {
    const auto ground = make<ViewController>();
    stage.show(ground);
    const auto selector = make<SampleSelector>();
    if (!isEmpty)
        selector->setAccountList({makeAccount(KTACAccountTypeIdentifierWebDAV, "Home server", "a"),
            makeAccount(KTACAccountTypeIdentifierFTP, "University", "b"),
            makeAccount(KTACAccountTypeIdentifierSFTP, "Studio", "c")});
    ground->present(make<NavigationController>(selector));
    stage.wait();
    if (isEditing)
        selector->setEditing(true, true);
};

const Scene accounts("accounts", [](Stage &stage) { showAccounts(stage, false); });
const Scene editedAccounts("accounts-editing", [](Stage &stage) { showAccounts(stage, true); });
const Scene noAccounts("accounts-none", [](Stage &stage) { showAccounts(stage, false, true); });
} // namespace
