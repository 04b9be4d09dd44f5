#include "Sonvera/Import/FileSelectorViewController.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"

namespace {
constexpr int FolderHeight = 48, FileHeight = 64, FileTextsHeight = 35;
/// From so many files on, they needn't be chosen one by one.
constexpr int ManyFiles = 10;

class RingView : public QWidget {
public:
    RingView()
        : m_ring(new ActivityIndicator(this)) {
        m_ring->setAccessibleName(localizedText("Import-Loading"));
        m_ring->startAnimating();
    }
    QSize sizeHint() const override { return {0, 160}; }

protected:
    void resizeEvent(QResizeEvent *) override {
        constexpr int RingSize = 32;
        m_ring->setGeometry((width() - RingSize) / 2, (height() - RingSize) / 2, RingSize, RingSize);
    }

private:
    ActivityIndicator *m_ring;
};

QString detailsOf(const RemoteFile &file) {
    static const DatePattern pattern =
        DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::None);
    QStringList parts;
    if (file.modificationDate)
        parts << pattern.text(*file.modificationDate);
    if (file.sizeInBytes)
        parts << KTNSNumberFormatter::stringFromFileSize(*file.sizeInBytes);
    return parts.join(u" · "_s);
}
} // namespace

void FileSelectorViewController::init(const KTACAccount::Pointer &account, const Url &folder, Chosen chosen) {
    m_account = account;
    m_folder = folder;
    m_chosen = std::move(chosen);
    setTitle(account->title());
}

void FileSelectorViewController::viewDidLoad() {
    KTUITableViewOrientable::viewDidLoad();
    m_import = make<BarButtonItem>(
        localizedText("Import-Button"), [this] { importChosen(); }, BarButtonItem::Style::Done);
    setRightBarButtonItems(BarButtonItems{m_import}, 0);
    m_selectAll = make<BarButtonItem>(localizedText("Import-All"), [this] { selectAll(); });
    tableView()->setAllowsMultipleSelectionDuringEditing(true);
    tableView()->setEditing(true);
    load();
}

void FileSelectorViewController::viewDidDisappear(Departure departure, bool animated) {
    KTUITableViewOrientable::viewDidDisappear(departure, animated);
    if (departure != Departure::Covered && m_progress)
        m_progress->cancel();
}

// The folder

FileSelectorViewController::Listing FileSelectorViewController::list(
    const KTACAccount::Pointer &account, const Url &folder, const std::shared_ptr<KTNSProgress> &progress) {
    Listing listing;
    KTNSFileManager::AttributesList entries;
    const auto type = account->accountType();
    const auto store = type ? type->fileManagerForAccount(account) : nullptr;
    if (!folder && !KTACAccountStore::sharedStore()->findFolder(account, &listing.error))
        return listing;
    const Url url = folder ? folder : account->serviceURL();
    if (!store) {
        listing.error = Error::url(UrlError::UnsupportedURL);
        return listing;
    }
    if (!store->contentsOfDirectoryAtURL(url, &listing.error, &entries, progress)) {
        listing.error = accountFolderError(account, listing.error);
        return listing;
    }
    listing.error = {};
    for (const QVariantMap &entry : std::as_const(entries)) {
        const QString address = entry.value(KTNSFileName).toString();
        QString name = entry.value(KTNSFileDisplayName, address).toString();
        if (name.endsWith(u'/'))
            name.chop(1);
        const bool isFolder = entry.value(FileAttribute::type) == FileAttribute::typeDirectory;
        if (name.startsWith(u'.') ||
            (!isFolder && !MemoFormats::fileExtensionIsRecognized(name.section(u'.', -1))))
            continue;
        Item item{{url.appendingPathComponent(address, isFolder), name}, isFolder};
        if (const QVariant size = entry.value(FileAttribute::size); size.isValid())
            item.file.sizeInBytes = size.toULongLong();
        if (const QVariant date = entry.value(FileAttribute::modificationDate); isDate(date))
            item.file.modificationDate = date.value<Date>();
        listing.items << item;
    }
    std::sort(listing.items.begin(), listing.items.end(), [](const Item &one, const Item &other) {
        return one.isFolder != other.isFolder
                   ? one.isFolder
                   : localizedCaseInsensitiveCompare(one.file.name, other.file.name) < 0;
    });
    return listing;
}

void FileSelectorViewController::load() {
    m_listing = {};
    m_progress = std::make_shared<KTNSProgress>();
    tableView()->setFooterView(new RingView);
    tableView()->reloadData();
    updateButtons();
    const auto read = [this] {
        DispatchQueue::global()->async(
            [account = m_account, folder = m_folder, progress = m_progress,
                answer = postedWhileAlive(this, &FileSelectorViewController::show)] {
                const Listing listing = list(account, folder, progress);
                answer(progress, listing);
            });
    };
    if (!m_account->isCredentialPending())
        return read();
    // The user may have to unlock the passwords first.
    KTACAccountStore::sharedStore()->loadCredentials(
        whileAlive(this, [read](FileSelectorViewController &self, bool success, const Error &error) {
            if (success)
                read();
            else
                self.show(self.m_progress, {{}, error ? error : Error::cocoa(CocoaError::FileReadUnknown)});
        }));
}

void FileSelectorViewController::show(const std::shared_ptr<KTNSProgress> &progress, const Listing &listing) {
    if (progress != m_progress)
        return;
    m_progress.reset();
    m_listing = listing;
    const bool isEmpty = !listing.error && listing.items.isEmpty();
    tableView()->setFooterView(isEmpty ? KTUILabel::forEmptyList(localizedText("Import-NoFiles")) : nullptr);
    tableView()->reloadData();
    const auto count = std::count_if(
        listing.items.begin(), listing.items.end(), [](const Item &item) { return !item.isFolder; });
    navigationItem()->setToolbarItems(count > ManyFiles ? BarButtonItems{m_selectAll} : BarButtonItems());
    updateButtons();
}

void FileSelectorViewController::openFolder(const RemoteFile &folder) {
    const auto screen = make<FileSelectorViewController>(m_account, folder.url, m_chosen);
    screen->setTitle(folder.name);
    screen->setAccountEditor(m_editAccount);
    const auto navigation = navigationController();
    if (!navigation)
        return;
    tableView()->deselectAll();
    updateButtons();
    navigation->push(screen);
}

// The table

TableViewCell *FileSelectorViewController::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = table->dequeue(u"File"_s);
    const Item item = m_listing.items.value(path.row);
    const bool isButton = bool(m_listing.error);
    cell->setText(!isButton       ? item.file.name
                  : path.row == 0 ? localizedText("Import-TryAgain")
                                  : localizedText("Share-Button-ReviewConnectionParameters"));
    cell->setTextColor(isButton ? Theme::Color::Accent : Theme::Color::Label);
    cell->setDetailText(item.isFolder ? QString() : detailsOf(item.file));
    if (item.isFolder)
        cell->setAccessibleName(format(localizedText("Import-Folder"), item.file.name));
    cell->setIcon(item.isFolder ? u"folder"_s : QString(), Theme::Color::SecondaryLabel);
    cell->setEditingAccessory(
        item.isFolder ? TableViewCell::Accessory::Disclosure : TableViewCell::Accessory::None);
    return cell;
}

QVariant FileSelectorViewController::elementForRow(TableView *, const IndexPath &path) {
    return m_listing.error ? QVariant(path.row) : m_listing.items.value(path.row).file.url.toString();
}

QString FileSelectorViewController::titleForHeader(TableView *, int) {
    return m_listing.error ? accountErrorText(m_listing.error) : QString();
}

int FileSelectorViewController::heightForRow(TableView *, const IndexPath &path) {
    return m_listing.error || isFolderAt(path) ? FolderHeight : Theme::heightFor(FileHeight, FileTextsHeight);
}

bool FileSelectorViewController::shouldIndentWhileEditing(TableView *, const IndexPath &path) {
    return !m_listing.error && !isFolderAt(path);
}

void FileSelectorViewController::didSelectRow(TableView *table, const IndexPath &path) {
    if (m_listing.error || isFolderAt(path))
        table->deselectRow(path);
    if (m_listing.error && path.row > 0)
        m_editAccount();
    else if (m_listing.error)
        load();
    else if (isFolderAt(path))
        openFolder(m_listing.items[path.row].file);
    else
        updateButtons();
}

// The choice

void FileSelectorViewController::selectAll() {
    const bool selects = tableView()->indexPathsForSelectedRows().isEmpty();
    for (int row = 0; row < m_listing.items.size(); ++row) {
        if (!selects)
            tableView()->deselectRow({0, row});
        else if (!m_listing.items[row].isFolder)
            tableView()->selectRow({0, row});
    }
    updateButtons();
}

void FileSelectorViewController::updateButtons() {
    const auto count = tableView()->indexPathsForSelectedRows().size();
    m_import->setTitle(count < 2 ? localizedText("Import-Button")
                                 : format(localizedText("Import-ButtonSeveral"), qint64(count)));
    m_import->setEnabled(count > 0);
    m_selectAll->setTitle(localizedText(count > 0 ? "Import-None" : "Import-All"));
}

void FileSelectorViewController::importChosen() {
    QList<RemoteFile> files;
    for (const IndexPath &path : tableView()->indexPathsForSelectedRows())
        files << m_listing.items.value(path.row).file;
    m_chosen(files);
}
