#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Accounts/KTACAccountLinker.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/FileSelectorViewController.h"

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

/// A server whose folders are read from a list, or don't answer.
class SampleServer : public KTNSFileManager {
protected:
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *attributes, const Progress &) override {
        if (url.path().contains("Lost")) {
            fail(error, Error::url(UrlError::CannotConnectToHost));
            return std::nullopt;
        }
        struct File {
            const char *name;
            int daysAgo;
            int megabytes;
        };
        const QList<File> files = {{"2025", 0, 0}, {"Raw takes", 0, 0}, {"Dam keeper, part 1.m4a", 11, 18},
            {"Dam keeper, part 2.m4a", 11, 21}, {"Field test.wav", 17, 96},
            {"Marta Olsen, first call.mp3", 24, 9}, {"Room tone.wav", 25, 12},
            {"Village archive.m4a", 31, 33}, {"Water mill.m4a", 36, 7}};
        QStringList names;
        for (const File &file : files) {
            names << QString::fromUtf8(file.name);
            QVariantMap entry = {{KTNSFileName, names.last()},
                {FileAttribute::type,
                    file.megabytes ? FileAttribute::typeRegular : FileAttribute::typeDirectory}};
            if (file.megabytes) {
                entry.insert(FileAttribute::size, file.megabytes * 1000000);
                entry.insert(FileAttribute::modificationDate,
                    QVariant::fromValue(Date::now().addingSeconds(-86400.0 * file.daysAgo)));
            }
            attributes->append(entry);
        }
        return names;
    }
};

class SampleType : public KTACAccountType {
public:
    QString identifier() const override { return "Sample"; }
    QString schemeForAccount(const Account &) const override { return "sample"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override {
        return make<SampleServer>();
    }
};

std::shared_ptr<FileSelectorViewController> showFiles(Stage &stage, const QString &folder) {
    KTACAccountType::registerAccountType(make<SampleType>());
    const auto ground = make<ViewController>();
    stage.show(ground);
    const auto account = makeAccount("Sample", "Home server", "a");
    const auto navigation =
        make<NavigationController>(make<FileSelectorViewController>(account, Url(), [](const auto &) {}));
    const auto files = make<FileSelectorViewController>(
        account, Url::fromString("sample://a/" + folder + '/'), [](const auto &) {});
    files->setTitle(folder);
    navigation->push(files, false);
    ground->present(navigation);
    stage.wait();
    MainLoop::shared().runUntil([&files] { return !files->isLoading(); }, 20);
    return files;
}

const Scene files("import", [](Stage &stage) {
    const auto files = showFiles(stage, "Interviews");
    for (const int row : {2, 3, 5}) {
        files->tableView()->selectRow({0, row});
        files->didSelectRow(files->tableView(), {0, row});
    }
});
const Scene noServer("import-failed", [](Stage &stage) { showFiles(stage, "Lost"); });

/// Waits for a sign-in that never comes.
class SampleLinker : public KTACAccountLinker {
public:
    void presentLinkingControllerFromViewController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion) override {
        beginLinking(controller, completion);
    }
};

class SampleService : public KTACAccountType {
public:
    QString identifier() const override { return "Sample service"; }
    QString name() const override { return "Dropbox"; }
    std::shared_ptr<KTACAccountLinker> accountLinkerForAccount(const Account &account) const override {
        return make<SampleLinker>(account);
    }
};

const Scene linking("account-link", [](Stage &stage) {
    KTACAccountType::registerAccountType(make<SampleService>());
    const auto editor = showEditor(stage, makeAccount("Sample service", "Dropbox", {}));
    editor->setContext(QStringList{"Sample service", "FTP", "SFTP", "WebDAV", "Files"});
    const IndexPath row{2, 2};
    editor->didSelectRow(editor->tableView(), row);
});

const Scene linked("account-linked", [](Stage &stage) {
    const auto account = makeAccount(KTACAccountTypeIdentifierSharePoint, "Choir", {}, "marta@example.org");
    account->setCredential(KTACAccountCredential{.token = "t", .version = "3"});
    showEditor(stage, account);
});

/// Refuses the account, or never answers.
class SampleProtocol : public KTACAccountType {
public:
    void init(const std::shared_ptr<Semaphore> &answer, const Error &refusal) {
        m_answer = answer;
        m_refusal = refusal;
    }
    QString identifier() const override { return "WebDAV"; }
    bool isServerAddressSettable() const override { return true; }
    bool isValidateCertificateSettable() const override { return true; }
    bool requiresLinking() const override { return false; }
    bool validateAccount(const Account &, const Progress &progress) const override {
        m_answer->wait();
        progress->setProgressFailedWithError(m_refusal);
        return false;
    }

private:
    std::shared_ptr<Semaphore> m_answer;
    Error m_refusal;
};

void showCheck(Stage &stage, const Error &refusal) {
    const bool answers = bool(refusal);
    const auto standard = KTACAccountType::accountTypeForIdentifier("WebDAV");
    const auto answer = std::make_shared<Semaphore>();
    KTACAccountType::registerAccountType(make<SampleProtocol>(answer, refusal));
    const auto editor = showEditor(stage, makeAccount("WebDAV", "Home server", "cloud.example.org", "marta"));
    if (answers)
        answer->signal();
    editor->doneEditing();
    if (answers)
        MainLoop::shared().runUntil([&editor] { return !editor->isChecking(); }, 20);
    KTACAccountType::registerAccountType(standard);
}

const Scene checking("account-editor-checking", [](Stage &stage) { showCheck(stage, {}); });
const Scene refused("account-editor-refused",
    [](Stage &stage) { showCheck(stage, Error::url(UrlError::UserAuthenticationRequired)); });
const Scene ownCertificate("account-editor-certificate",
    [](Stage &stage) { showCheck(stage, Error::url(UrlError::ServerCertificateUntrusted)); });
const Scene plain("account-editor-plain",
    [](Stage &stage) { showCheck(stage, AccountQuestion::aboutPlainConnection("cloud.example.org")); });
const Scene otherKey("account-editor-key", [](Stage &stage) {
    showCheck(stage,
        Error("KTNSFileManagerSFTPErrorDomain", 101, {},
            {{KTNSFileManagerSFTPFormerKey, "1F:11:C7:47:E9:23:3F:A0:95:53:C5:15:C4:2A:51:09:CD:52:CF:9B"},
                {KTNSFileManagerSFTPPresentKey,
                    "80:0B:32:A1:5E:77:10:9D:4C:EE:21:BB:36:F0:68:52:C1:9A:D4:07"}}));
});
} // namespace
