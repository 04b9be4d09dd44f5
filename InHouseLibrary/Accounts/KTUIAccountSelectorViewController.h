#pragma once

#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/LocalWebServers.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

/// Chooses one of the storage accounts, which can also be added, changed and removed here, or a server that
/// announces itself in the local network. The chosen account goes to the delegate; one of an open server is
/// in no store.
///
/// An account whose server belongs to the local network is shown while that server is there.
class KTUIAccountSelectorViewController : public KTUIValueSelectorController {
public:
    explicit KTUIAccountSelectorViewController(TableView::Style style = TableView::Style::Grouped);
    void init();

    const KTACAccountStore::Pointer &accountStore() const { return m_accountStore; }
    void setAccountStore(const KTACAccountStore::Pointer &store);
    /// All, in the store's order, also those that aren't shown.
    const QList<KTACAccount::Pointer> &accountList() const { return m_accounts; }
    void setAccountList(const QList<KTACAccount::Pointer> &accounts);
    QList<KTACAccount::Pointer> displayedAccountList() const;
    /// Null for a row that shows no account.
    KTACAccount::Pointer accountAtIndexPath(const IndexPath &path) const;
    /// Types that are offered for new accounts; empty for all that can be used here.
    void setAvailableAccountTypeIdentifiers(const QStringList &identifiers) {
        m_typeIdentifiers = identifiers;
    }
    void setCanBrowseBonjour(bool can) { m_canBrowseBonjour = can; }

    QVariant context() const override { return m_typeIdentifiers; }
    void loadValuesAndTitlesFromUserDefaults() override;
    /// Accounts are stored at once.
    void saveValuesAndTitlesToUserDefaultsIfNeeded() override {}
    void updateValue(const QVariant &value, const QString &title, qsizetype index) override;
    void insertValue(const QVariant &value, const QString &title, qsizetype index) override;
    void removeValueAndTitle(qsizetype index) override;
    void moveValueAndTitle(qsizetype from, qsizetype to) override;

    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;
    void setEditing(bool isEditing, bool animated = false) override;

    int numberOfSections(TableView *table) override;
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    QString titleForHeader(TableView *table, int section) override;
    QWidget *viewForFooter(TableView *table, int section) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;
    void moveRow(TableView *table, const IndexPath &from, const IndexPath &to) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    int sectionForBonjourList() const { return m_bonjourSection; }
    void setSectionForBonjourList(int section);
    virtual bool showsDiscoveredServices() const { return !isEditing(); }
    bool showsAddRow() const override;
    std::shared_ptr<BarButtonItem> rightBarButtonItemForCurrentState() override;
    std::shared_ptr<ViewController> presentEditorForValue(qsizetype index) override;

private:
    void chooseServer(const LocalWebServer &server);
    /// Of the shown account in the list of all; NotFound for one that isn't there.
    qsizetype accountIndexForIndex(qsizetype index) const;
    bool isEditableAt(qsizetype index) const;
    void showAccounts();
    void storeMove(qsizetype from, qsizetype to);

    KTACAccountStore::Pointer m_accountStore;
    QList<KTACAccount::Pointer> m_accounts;
    QStringList m_typeIdentifiers;
    std::shared_ptr<LocalWebServers> m_search;
    /// Servers that aren't an account's.
    QList<LocalWebServer> m_listedServers;
    QPointer<QWidget> m_emptyLabel;
    int m_bonjourSection = 1;
    bool m_canBrowseBonjour = true, m_isLoadingCredentials = false;
};
