#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"

#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Kernel/Format.h"

using Selector = KTUIAccountSelectorViewController;
using Access = LocalWebServer::Access;

namespace {
/// Without a folder that was entered with it.
QString hostAndPortOf(const KTACAccount &account) {
    return account.serverAddress().section(u'/', 0, 0);
}

/// Whether the account's server is known by a name of the local network alone. Only web servers announce
/// themselves there: one of another type would never be seen again.
bool isLocalNetworkAccount(const KTACAccount &account) {
    const QString address = hostAndPortOf(account);
    const auto type = account.accountType();
    return type && type->identifier() == KTACAccountTypeIdentifierWebDAV &&
           (address.endsWith(u"local."_s) || address.contains(u"local.:"_s));
}

void logAccountEvent(const QString &event, const KTACAccount &account) {
    const auto type = account.accountType();
    if (type)
        KTAKAnalyticsHelper::logEvent(event, u"Type"_s, type->identifier());
    else
        KTAKAnalyticsHelper::logEvent(event);
}

/// Offers to try again: for want of an unlocked keyring, all that was entered would be lost.
void tellFailure(
    const Error &error, const AlertAction::Handler &tryAgain, const AlertAction::Handler &signInAgain = {}) {
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(
        localizedText(u"Account-Failed"_s), error.localizedDescription(), Alert::Style::Alert);
    alert->addActionWithTitle(localizedText(u"Account-TryAgain"_s), AlertAction::Style::Default, tryAgain);
    if (signInAgain)
        alert->addActionWithTitle(
            localizedText(u"Account-SignInAgain"_s), AlertAction::Style::Default, signInAgain);
    alert->addCancelActionWithTitle();
    alert->tryPresentInKeyWindow();
}

using Change = std::function<void(const KTACAccount::Completion &)>;

/// The screen then shows what is stored.
void store(const Change &change, const std::weak_ptr<Selector> &screen) {
    change([change, screen](bool success, const Error &error) {
        if (!success && error)
            tellFailure(error, [change, screen](const auto &) { store(change, screen); });
        if (const auto shown = screen.lock())
            shown->loadValuesAndTitlesFromUserDefaults();
    });
}
} // namespace

Selector::KTUIAccountSelectorViewController(TableView::Style style)
    : KTUIValueSelectorController(style) {}

void Selector::init() {
    m_search = make<LocalWebServers>();
    setTitle(localizedText(u"Send"_s));
    setClassForValueEditor([] { return make<KTUIAccountEditorViewController>(); });
    setCanEditValues(true);
    setShowsCancelButton(true);
    setAccountStore(KTACAccountStore::sharedStore());
}

// The accounts

void Selector::setAccountStore(const KTACAccountStore::Pointer &store) {
    m_accountStore = store;
    loadValuesAndTitlesFromUserDefaults();
}

void Selector::loadValuesAndTitlesFromUserDefaults() {
    setAccountList(m_accountStore->accounts());
}

void Selector::setAccountList(const QList<KTACAccount::Pointer> &accounts) {
    m_accounts = accounts;
    showAccounts();
}

void Selector::showAccounts() {
    const auto &servers = m_search->servers();
    const auto isThere = [&servers](const KTACAccount::Pointer &account) {
        return !isLocalNetworkAccount(*account) ||
               std::any_of(servers.begin(), servers.end(), [&account](const LocalWebServer &server) {
                   return server.address == hostAndPortOf(*account);
               });
    };
    QVariantList shown;
    for (const auto &account : std::as_const(m_accounts)) {
        if (isThere(account))
            shown << variantOf(account);
    }
    m_listedServers.clear();
    for (const LocalWebServer &server : servers) {
        const bool hasAccount = std::any_of(m_accounts.begin(), m_accounts.end(),
            [&server](const auto &account) { return hostAndPortOf(*account) == server.address; });
        if (!hasAccount && (server.access == Access::Open || server.access == Access::Password))
            m_listedServers << server;
    }
    if (shown != values())
        setValues(shown);
    else
        reload();
    if (isViewLoaded())
        updateNavigationItemsForCurrentState();
}

std::shared_ptr<BarButtonItem> Selector::rightBarButtonItemForCurrentState() {
    // The row that adds the first account is always there.
    return canAddValues() && values().isEmpty() && !isEditing()
               ? nullptr
               : KTUIValueSelectorController::rightBarButtonItemForCurrentState();
}

QList<KTACAccount::Pointer> Selector::displayedAccountList() const {
    QList<KTACAccount::Pointer> accounts;
    for (const QVariant &value : values())
        accounts << objectOf<KTACAccount>(value);
    return accounts;
}

KTACAccount::Pointer Selector::accountAtIndexPath(const IndexPath &path) const {
    return path.section == sectionForValues()
               ? objectOf<KTACAccount>(values().value(path.row - currentRowOfFirstValue()))
               : nullptr;
}

qsizetype Selector::accountIndexForIndex(qsizetype index) const {
    const auto shown = objectOf<KTACAccount>(values().value(index));
    const auto found = std::find_if(m_accounts.begin(), m_accounts.end(),
        [&shown](const auto &account) { return shown && account->identifier() == shown->identifier(); });
    return found == m_accounts.end() ? NotFound : found - m_accounts.begin();
}

bool Selector::isEditableAt(qsizetype index) const {
    const auto account = m_accounts.value(accountIndexForIndex(index));
    return account && account->isEditable();
}

void Selector::updateValue(const QVariant &value, const QString &title, qsizetype index) {
    const auto account = objectOf<KTACAccount>(value);
    if (!account || !isEditableAt(index))
        return;
    m_accounts[accountIndexForIndex(index)] = account;
    store([accounts = m_accountStore, account](const auto &end) { accounts->updateAccount(account, end); },
        sharedFrom(this));
    KTUIValueSelectorController::updateValue(value, title, index);
    logAccountEvent(u"Share/Account updated"_s, *account);
}

void Selector::insertValue(const QVariant &value, const QString &title, qsizetype index) {
    const auto account = objectOf<KTACAccount>(value);
    if (!account)
        return;
    const qsizetype place = accountIndexForIndex(index);
    m_accounts.insert(place == NotFound ? m_accounts.size() : place, account);
    store([accounts = m_accountStore, account](const auto &end) { accounts->saveAccount(account, end); },
        sharedFrom(this));
    KTUIValueSelectorController::insertValue(value, title, index);
    logAccountEvent(u"Share/Account created"_s, *account);
}

void Selector::removeValueAndTitle(qsizetype index) {
    if (!isEditableAt(index))
        return;
    const auto account = m_accounts.takeAt(accountIndexForIndex(index));
    store([accounts = m_accountStore, account](const auto &end) { accounts->removeAccount(account, end); },
        sharedFrom(this));
    KTUIValueSelectorController::removeValueAndTitle(index);
}

void Selector::storeMove(qsizetype from, qsizetype to) {
    const qsizetype source = accountIndexForIndex(from), target = accountIndexForIndex(to);
    if (source == NotFound || target == NotFound || source == target)
        return;
    m_accounts.move(source, target);
    store([accounts = m_accountStore, account = m_accounts[target], target](
              const auto &end) { accounts->saveAccount(account, target, end); },
        sharedFrom(this));
}

void Selector::moveValueAndTitle(qsizetype from, qsizetype to) {
    storeMove(from, to);
    KTUIValueSelectorController::moveValueAndTitle(from, to);
}

void Selector::moveRow(TableView *table, const IndexPath &from, const IndexPath &to) {
    storeMove(from.row - currentRowOfFirstValue(), to.row - currentRowOfFirstValue());
    KTUIValueSelectorController::moveRow(table, from, to);
}

// Editing

bool Selector::showsAddRow() const {
    return KTUIValueSelectorController::showsAddRow() || (canAddValues() && values().isEmpty());
}

std::shared_ptr<ViewController> Selector::presentEditorForValue(qsizetype index) {
    const auto account = objectOf<KTACAccount>(values().value(index));
    if (account ? !account->isEditable() : !canEditValues())
        return nullptr;
    if (!account || !account->isCredentialPending())
        return KTUIValueSelectorController::presentEditorForValue(index);
    // The user may have to unlock the passwords first.
    if (std::exchange(m_isLoadingCredentials, true))
        return nullptr;
    const auto editAgain = whileAlive(this, [account](Selector &self) {
        if (const qsizetype place = self.values().indexOf(variantOf(account)); place >= 0)
            self.presentEditorForValue(place);
    });
    // A keyring that was deleted never gives the password back.
    const auto editWithout = whileAlive(this, [account](Selector &self, const auto &) {
        if (const qsizetype place = self.values().indexOf(variantOf(account)); place >= 0)
            self.KTUIValueSelectorController::presentEditorForValue(place);
    });
    m_accountStore->loadCredentials(
        whileAlive(this, [editAgain, editWithout](Selector &self, bool success, const Error &error) {
            self.m_isLoadingCredentials = false;
            if (success)
                editAgain();
            else
                tellFailure(error, editAgain, editWithout);
        }));
    return nullptr;
}

bool Selector::canEditRow(TableView *table, const IndexPath &path) {
    const auto account = accountAtIndexPath(path);
    return KTUIValueSelectorController::canEditRow(table, path) && (!account || account->isEditable());
}

EditingStyle Selector::editingStyleForRow(TableView *table, const IndexPath &path) {
    return canEditRow(table, path) ? KTUIValueSelectorController::editingStyleForRow(table, path)
                                   : EditingStyle::None;
}

void Selector::commitEditing(TableView *table, EditingStyle style, const IndexPath &path) {
    const auto account = accountAtIndexPath(path);
    if (style != EditingStyle::Delete || !account)
        return KTUIValueSelectorController::commitEditing(table, style, path);
    // The password goes with it.
    using Alert = KTUIAlertControllerManager;
    const auto alert = Alert::alertControllerWithTitle(
        format(localizedText(u"Account-DeleteQuestion"_s), account->title()), {}, Alert::Style::ActionSheet);
    alert->addActionWithTitle(localizedText(u"DeleteButtonTitle"_s), AlertAction::Style::Destructive,
        whileAlive(this, [account](Selector &self) {
            self.removeValueAndTitle(self.values().indexOf(variantOf(account)));
        }));
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(sharedFrom(this), table->cellForRow(path));
}

void Selector::setEditing(bool isEditing, bool animated) {
    if (isEditing == this->isEditing())
        return;
    KTUIValueSelectorController::setEditing(isEditing, animated);
    reload();
}

// Servers in the local network

void Selector::viewWillAppear(bool animated) {
    KTUIValueSelectorController::viewWillAppear(animated);
    showAccounts();
}

void Selector::viewDidAppear(bool animated) {
    KTUIValueSelectorController::viewDidAppear(animated);
    if (m_canBrowseBonjour)
        m_search->start(whileAlive(this, &Selector::showAccounts));
}

void Selector::viewDidDisappear(Departure departure, bool animated) {
    KTUIValueSelectorController::viewDidDisappear(departure, animated);
    m_search->stop();
}

void Selector::chooseServer(const LocalWebServer &server) {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(KTACAccountTypeIdentifierWebDAV);
    account->setServerAddress(server.address);
    account->setTitle(server.name);
    account->setValidateCertificate(true);
    if (server.access == Access::Open) {
        if (const auto listener = delegate())
            listener->valueSelectorControllerDidSelectValue(this, variantOf(account));
        return;
    }
    const auto editor = presentEditorForValue(NotFound);
    if (auto *fields = dynamic_cast<KTUIValueEditorController *>(editor.get()))
        fields->setValue(variantOf(account), {});
}

// The table

void Selector::setSectionForBonjourList(int section) {
    m_bonjourSection = section;
    reload();
}

int Selector::numberOfSections(TableView *table) {
    return std::max(sectionForValues(), numberOfRows(table, m_bonjourSection) > 0 ? m_bonjourSection : 0) + 1;
}

int Selector::numberOfRows(TableView *table, int section) {
    if (section == m_bonjourSection)
        return showsDiscoveredServices() ? int(m_listedServers.size()) : 0;
    return KTUIValueSelectorController::numberOfRows(table, section);
}

QVariant Selector::elementForRow(TableView *table, const IndexPath &path) {
    return path.section == m_bonjourSection ? QVariant(m_listedServers.value(path.row).address)
                                            : KTUIValueSelectorController::elementForRow(table, path);
}

QString Selector::titleForHeader(TableView *table, int section) {
    return section == m_bonjourSection && numberOfRows(table, section) > 0
               ? localizedText(u"Account-OnThisNetwork"_s)
               : QString();
}

QWidget *Selector::viewForFooter(TableView *table, int section) {
    const bool isEmpty =
        section == sectionForValues() && values().isEmpty() && m_listedServers.isEmpty() && canAddValues();
    if (isEmpty && !m_emptyLabel) {
        m_emptyLabel = KTUILabel::forEmptyList(localizedText(u"Accounts-Empty"_s));
        m_emptyLabel->setParent(table->viewport());
    }
    if (section == sectionForValues() && m_emptyLabel)
        m_emptyLabel->setVisible(isEmpty);
    return isEmpty ? m_emptyLabel.data() : nullptr;
}

TableViewCell *Selector::cellForRow(TableView *table, const IndexPath &path) {
    using Accessory = TableViewCell::Accessory;
    if (path.section == m_bonjourSection) {
        auto *cell = table->dequeue(u"ServiceCell"_s);
        cell->setText(m_listedServers.value(path.row).name);
        cell->setAccessory(Accessory::Disclosure);
        cell->setEditingAccessory(Accessory::Disclosure);
        return cell;
    }
    auto *cell = KTUIValueSelectorController::cellForRow(table, path);
    const bool isAddRow = !accountAtIndexPath(path);
    cell->setAccessory(isAddRow ? Accessory::Disclosure : Accessory::None);
    // While the list is edited, the row has such a control.
    cell->setIcon(isAddRow && !isEditing() ? u"plus-circle-fill"_s : QString(), Theme::Color::Accent);
    if (isAddRow) {
        cell->setIndentationLevel(0);
        cell->setText(localizedText(u"AddServer"_s) + u'…');
    }
    return cell;
}

void Selector::didSelectRow(TableView *table, const IndexPath &path) {
    const auto account = accountAtIndexPath(path);
    if (path.section != m_bonjourSection && (isEditing() || !account))
        return KTUIValueSelectorController::didSelectRow(table, path);
    table->deselectRow(path, true);
    if (const auto listener = account ? delegate() : nullptr)
        listener->valueSelectorControllerDidSelectValue(this, variantOf(account));
    if (!account && path.row < m_listedServers.size())
        chooseServer(LocalWebServer(m_listedServers[path.row]));
}
