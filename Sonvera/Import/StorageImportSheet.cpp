/*
 * Runs the sheet in which the user picks a storage account and then files in it. A choice in the
 * account list, or an account entered or changed outside the list's editing mode, leads to open(),
 * which pushes a file selector onto the same navigation controller. The files picked there go to
 * StorageImport::importFiles() with the account and the recording list given to init(), and the
 * sheet closes.
 */
#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/NavigationController.h"
#include "Sonvera/Import/FileSelectorViewController.h"
#include "Sonvera/Import/StorageImport.h"
#include "SonveraShared/Settings/UserDefaults.h"

namespace {
/// Opens the account that is chosen.
class AccountsScreen : public KTUIAccountSelectorViewController {
public:
    void init(const RecordingList::Pointer &list) {
        KTUIAccountSelectorViewController::init();
        m_list = list;
        setTitle(localizedText("StorageAccounts"));
        setCanEditValues(UserDefaults::isAccountListEditable());
        setDelegate(sharedFrom(this));
    }

    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        open(objectOf<KTACAccount>(value));
    }
    void insertValue(const QVariant &value, const QString &title, qsizetype index) override {
        KTUIAccountSelectorViewController::insertValue(value, title, index);
        openEdited(value);
    }

    void updateValue(const QVariant &value, const QString &title, qsizetype index) override {
        KTUIAccountSelectorViewController::updateValue(value, title, index);
        openEdited(value);
    }

private:
    /// What is edited outside the list's editing was to be imported from. Its editor is still leaving.
    void openEdited(const QVariant &value) {
        if (!isEditing())
            onMainWhileAlive(
                this, [account = objectOf<KTACAccount>(value)](AccountsScreen &self) { self.open(account); });
    }
    void edit(const KTACAccount::Pointer &account) {
        // An account that has left the list gives -1, and the file selector then stays as it is.
        const qsizetype index = values().indexOf(variantOf(account));
        const auto navigation = navigationController();
        if (index < 0 || !navigation)
            return;
        // Back to the account list first, without animation, so that the editor opens from the
        // list and not above the file selector.
        navigation->popTo(sharedFrom(this), false);
        presentEditorForValue(index);
    }
    void open(const KTACAccount::Pointer &account) {
        const auto navigation = navigationController();
        if (!account || !navigation)
            return;
        // The navigation controller is held weakly because this callback goes to a screen which
        // that controller is about to hold. The list and account are held by value, so the import
        // doesn't depend on this screen.
        const auto choose = [list = m_list, account, weak = std::weak_ptr(navigation)](
                                const QList<RemoteFile> &files) {
            StorageImport::importFiles(list, account, files, MemoImport::showFirst);
            if (const auto sheet = weak.lock())
                sheet->dismiss();
        };
        const auto files = make<FileSelectorViewController>(account, Url(), choose);
        // Editing is offered only where edit() can work: the account and the list both allow it,
        // and the account is among the list's values.
        if (account->isEditable() && canEditValues() && values().contains(variantOf(account)))
            // The screen that asks goes with it.
            files->setAccountEditor(
                postedWhileAlive(this, [account](AccountsScreen &self) { self.edit(account); }));
        navigation->push(files);
    }

    RecordingList::Pointer m_list;
};
} // namespace

void StorageImport::present(
    const std::shared_ptr<ViewController> &presenter, const RecordingList::Pointer &list) {
    presenter->present(make<NavigationController>(make<AccountsScreen>(list)));
}
