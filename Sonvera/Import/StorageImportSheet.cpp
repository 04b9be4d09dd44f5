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
        // It was made to import from it. Its editor is still leaving.
        if (!isEditing())
            onMainWhileAlive(
                this, [account = objectOf<KTACAccount>(value)](AccountsScreen &self) { self.open(account); });
    }

private:
    void open(const KTACAccount::Pointer &account) {
        const auto navigation = navigationController();
        if (!account || !navigation)
            return;
        const auto choose = [list = m_list, account, weak = std::weak_ptr(navigation)](
                                const QList<RemoteFile> &files) {
            StorageImport::importFiles(list, account, files, MemoImport::showFirst);
            if (const auto sheet = weak.lock())
                sheet->dismiss();
        };
        navigation->push(make<FileSelectorViewController>(account, Url(), choose));
    }

    RecordingList::Pointer m_list;
};
} // namespace

void StorageImport::present(
    const std::shared_ptr<ViewController> &presenter, const RecordingList::Pointer &list) {
    presenter->present(make<NavigationController>(make<AccountsScreen>(list)));
}
