#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Sonvera/Import/RemoteFile.h"

class KTNSProgress;

/// Lists one folder of a storage account: folders, which open in a screen of their own, and the sound files,
/// of which several can be chosen. The choice goes with the screen.
class FileSelectorViewController : public KTUITableViewOrientable {
public:
    using Chosen = std::function<void(const QList<RemoteFile> &)>;

    /// The account's own folder for a null one.
    void init(const KTACAccount::Pointer &account, const Url &folder, Chosen chosen);
    /// Where the folder can't be read, the user is offered to correct the account; without it, only to try
    /// again.
    void setAccountEditor(std::function<void()> editAccount) { m_editAccount = std::move(editAccount); }

    bool isLoading() const { return bool(m_progress); }

    void viewDidLoad() override;
    void viewDidDisappear(Departure departure, bool animated) override;

    int numberOfRows(TableView *, int) override {
        return m_listing.error ? (m_editAccount ? 2 : 1) : int(m_listing.items.size());
    }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *, const IndexPath &path) override;
    QString titleForHeader(TableView *, int section) override;
    int heightForRow(TableView *, const IndexPath &path) override;
    bool shouldIndentWhileEditing(TableView *, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *, const IndexPath &) override { return EditingStyle::None; }
    void didSelectRow(TableView *table, const IndexPath &path) override;
    void didDeselectRow(TableView *, const IndexPath &) override { updateButtons(); }

private:
    struct Item {
        RemoteFile file;
        bool isFolder = false;
    };
    struct Listing {
        QList<Item> items;
        /// With it, the first row tries again.
        Error error;
    };
    static Listing list(const KTACAccount::Pointer &account, const Url &folder,
        const std::shared_ptr<KTNSProgress> &progress);
    void load();
    void show(const std::shared_ptr<KTNSProgress> &progress, const Listing &listing);
    void openFolder(const RemoteFile &folder);
    void updateButtons();
    void selectAll();
    void importChosen();
    bool isFolderAt(const IndexPath &path) const { return m_listing.items.value(path.row).isFolder; }

    KTACAccount::Pointer m_account;
    Url m_folder;
    Chosen m_chosen;
    std::function<void()> m_editAccount;
    Listing m_listing;
    /// While the folder is being read.
    std::shared_ptr<KTNSProgress> m_progress;
    std::shared_ptr<BarButtonItem> m_import, m_selectAll;
};
