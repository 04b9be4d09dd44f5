/*
 * Shows the bookmarks of the coordinator's memo as rows and keeps the row that playing has reached
 * selected. showBookmarks takes the list object over from the coordinator, and
 * highlightCurrentBookmark derives the selection from the position, also after a press on a row,
 * which only moves the position. Both run when the screen appears and then from observers that
 * exist until it disappears. Pictures are loaded as rows ask for them and kept in m_thumbnails
 * until another list is shown or the screen is left.
 */
#include "Sonvera/Editing/BookmarksViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Editing/BookmarkEditingViewController.h"
#include "Sonvera/Editing/BookmarkPictures.h"
#include "Sonvera/Editing/BookmarksImportViewController.h"

#include <QMouseEvent>

namespace {
constexpr int RowHeight = 52, RowTextHeight = 46, NameWidth = 52;
constexpr QSize ThumbnailSize(192, 128);
// A bookmark that lies just ahead counts as reached: playing may stop a little before it.
constexpr double Ahead = 0.1;
// Units per second for MediaTime, so that bookmarks are looked up in thousandths of a second.
constexpr int Milliseconds = 1000;

class BookmarkCell : public KTUIDetailTableViewCell {
public:
    BookmarkCell() {
        setNameSize(NameWidth);
        setMiddleImageAtEnd(true);
        setAccessory(Accessory::Detail);
        setValueEnabled(false);
    }
    // Selection here means that playing has reached the bookmark, and the colour of the text tells
    // it.
    void setSelected(bool isSelected, bool animated) override {
        KTUIDetailTableViewCell::setSelected(isSelected, animated);
        setTextColor(isSelected ? Theme::Color::Accent : Theme::Color::SecondaryLabel);
    }
};

/// Tells when the user scrolls a list.
class ScrollWatch : public QObject {
public:
    // The table is the parent and deletes the watch along with itself, so viewDidLoad can create
    // one without keeping a pointer to it.
    ScrollWatch(TableView *table, std::function<void()> scrolls)
        : QObject(table)
        , m_scrolls(std::move(scrolls)) {
        // Wheel and mouse events of a scrolling widget arrive at its viewport, so the filter has
        // to sit there.
        table->viewport()->installEventFilter(this);
    }
    // A mouse that moves with no button pressed is only passing over and doesn't count. The answer
    // is false throughout, so the table still gets the event and scrolls.
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::Wheel ||
            (event->type() == QEvent::MouseMove && static_cast<QMouseEvent *>(event)->buttons()))
            m_scrolls();
        return false;
    }

private:
    const std::function<void()> m_scrolls;
};
} // namespace

void BookmarksViewController::init(const RecordingAudioManager::Pointer &coordinator) {
    m_coordinator = coordinator;
    setTitle(localizedText("Bookmarks"));
    setPreferredContentSize({414, 460});
    // showBookmarks enables and disables Import as the first of the left items, so it has to stay
    // first.
    setLeftBarButtonItems(
        BarButtonItems{make<BarButtonItem>(localizedText("Import"), [this] { importAction(); })}, 0);
    setRightBarButtonItems(
        BarButtonItems{make<BarButtonItem>(
            localizedText("DoneButtonTitle"), [this] { disappear(); }, BarButtonItem::Style::Done)},
        0);
}

void BookmarksViewController::viewDidLoad() {
    KTUIObservingTableView::viewDidLoad();
    tableView()->setRowHeight(RowHeight, RowTextHeight);
    m_emptyLabel = KTUILabel::forEmptyList({});
    tableView()->setFooterView(m_emptyLabel);
    new ScrollWatch(tableView(), [this] { m_scrollsAlong = false; });
}

void BookmarksViewController::viewWillAppear(bool animated) {
    KTUIObservingTableView::viewWillAppear(animated);
    m_scrollsAlong = true;
    // The narrow play bar shows that button only when it's open.
    m_emptyLabel->setText(localizedText(isCompact() ? "NoBookmarks-Closed" : "NoBookmarks"));
    showBookmarks();
    // showBookmarks returns early when the list is still the same, as after a covering screen has
    // gone. The position may have moved while nothing observed it, so the selection is brought up
    // to date here too.
    highlightCurrentBookmark(false);
}

void BookmarksViewController::viewDidAppear(bool animated) {
    KTUIObservingTableView::viewDidAppear(animated);
    m_editedUid.clear();
    // Both observations hang on this object; resetting it in viewDidDisappear ends them together.
    m_observer = std::make_unique<QObject>();
    observeFor(m_observer.get(), m_coordinator, RecordingAudioManager::recordingKey,
        [this](const Change &) { showBookmarks(); });
    observeFor(
        m_observer.get(), m_coordinator, RecordingAudioManager::positionKey,
        [this](const Change &) { highlightCurrentBookmark(true); }, 0);
}

void BookmarksViewController::viewDidDisappear(Departure departure, bool animated) {
    KTUIObservingTableView::viewDidDisappear(departure, animated);
    m_observer.reset();
    // Under a covering screen the rows and pictures stay, so that rowsDidChange can answer edits
    // made there. Otherwise all is let go, and with m_bookmarks null the next showBookmarks finds
    // a different list and fills the rows anew.
    if (departure == Departure::Covered)
        return;
    displayArrayForKeyPath({}, nullptr);
    m_bookmarks = nullptr;
    m_thumbnails.clear();
}

void BookmarksViewController::showBookmarks() {
    const auto &memo = m_coordinator->recording();
    const auto bookmarks = memo ? memo->bookmarks() : nullptr;
    // Importing needs a list to put the bookmarks into, and without a memo there is none.
    navigationItem()->leftItems().first()->setEnabled(bookmarks != nullptr);
    // The pointers are compared, not the contents: changes within the same list arrive through
    // rowsDidChange.
    if (bookmarks == m_bookmarks)
        return;
    // The keys belong to the former list. Without them, pictures that are still being loaded for
    // it are dropped when they arrive.
    m_thumbnails.clear();
    m_bookmarks = bookmarks;
    displayArrayForKeyPath(KTNSSortedArrayArrayKey, m_bookmarks);
    m_emptyLabel->setVisible(rows().isEmpty());
    highlightCurrentBookmark(false);
    // Who has just set one names it next.
    tableView()->goOnFrom(tableView()->indexPathForSelectedRow());
}

void BookmarksViewController::highlightCurrentBookmark(bool animated) {
    if (!m_bookmarks)
        return;
    // At 11.95 s, the time looked up is 12.05 s, so a bookmark at 12 s is already the current one.
    const qint64 index = m_bookmarks->indexOfBookmarkBeforeTime(
        MediaTime::fromSeconds(m_coordinator->position() + Ahead, Milliseconds));
    const IndexPath path =
        index == NotFound ? IndexPath() : indexPathOfElement(m_bookmarks->objectAtIndex(index));
    // NotFound means that playing is before the first bookmark, so no row is selected. An invalid
    // path means that the bookmark has no row at present; the selection then stays until
    // rowsDidChange calls again. A row that is already selected is left alone, or each change of
    // the position would scroll back to it.
    if (index == NotFound)
        tableView()->deselectAll(animated);
    else if (path.isValid() && !tableView()->isRowSelected(path))
        tableView()->selectRow(
            path, animated, m_scrollsAlong ? TableView::Scroll::Middle : TableView::Scroll::None);
}

void BookmarksViewController::rowsDidChange() {
    m_emptyLabel->setVisible(rows().isEmpty());
    highlightCurrentBookmark(false);
    // Edited, it is another object.
    for (int row = 0; row < rows().size(); ++row)
        if (objectForRow<Bookmark>({0, row})->uid() == m_editedUid)
            tableView()->goOnFrom({0, row});
}

TableViewCell *BookmarksViewController::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = table->dequeue<BookmarkCell>("Bookmark");
    const auto bookmark = objectForRow<Bookmark>(path);
    // showThumbnail recognizes the bookmark's cell by this when the picture arrives.
    cell->setInfo(variantOf(bookmark));
    cell->setName(KTNSNumberFormatter::stringFromTimeInterval(bookmark->position()));
    // Only the first line fits the row: "Chorus\nlouder" is shown as "Chorus".
    cell->setString(bookmark->text().section(u'\n', 0, 0));
    const auto thumbnail = m_thumbnails.find(bookmark);
    // Cells are reused, so a missing picture has to be set as an empty one, or that of another
    // bookmark would stay.
    cell->setMiddleImage(thumbnail == m_thumbnails.end() ? QImage() : thumbnail->second);
    cell->setMiddleImageAction(
        localizedText("Picture"), [this, bookmark] { showBookmarkPicture(*this, bookmark, false); });
    // An entry is there from the moment loading begins, so a picture isn't requested again each
    // time its row comes into view.
    if (bookmark->isImageAvailable() && thumbnail == m_thumbnails.end())
        showThumbnail(bookmark);
    return cell;
}

void BookmarksViewController::showThumbnail(const Bookmark::Pointer &bookmark) {
    // The empty image marks the picture as being on its way.
    m_thumbnails[bookmark] = {};
    loadBookmarkPicture(bookmark, ThumbnailSize,
        whileAlive(this, [bookmark](BookmarksViewController &self, const QImage &image) {
            // Without its entry, the list was changed or left while the picture was loading.
            // Storing it now would fill the map with a bookmark that is no longer shown.
            if (!self.m_thumbnails.contains(bookmark))
                return;
            self.m_thumbnails[bookmark] = image;
            // The cell that asked may show another bookmark by now or be out of sight, so the
            // visible ones are searched for the bookmark itself.
            for (const IndexPath &path : self.tableView()->visibleRows()) {
                auto *cell = static_cast<BookmarkCell *>(self.tableView()->cellForRow(path));
                if (cell && objectOf(cell->info()) == bookmark)
                    cell->setMiddleImage(image);
            }
        }));
}

void BookmarksViewController::didSelectRow(TableView *table, const IndexPath &path) {
    const auto bookmark = objectForRow<Bookmark>(path);
    table->deselectRow(path, true);
    // What the user has just pressed stays where it is.
    m_scrollsAlong = false;
    m_coordinator->setPosition(bookmark->position());
    highlightCurrentBookmark(false);
    // True, and not the former value: choosing a bookmark lets the list follow again, even if the
    // user had scrolled before.
    m_scrollsAlong = true;
}

void BookmarksViewController::accessoryTapped(TableView *, const IndexPath &path) {
    // There is nothing to be seen yet.
    const auto bookmark = objectForRow<Bookmark>(path);
    open(bookmark, bookmark->text().isEmpty() && !bookmark->isImageAvailable());
}

void BookmarksViewController::renameRow(TableView *, const IndexPath &path) {
    // Who types on at once means the text, though it's still on its way.
    open(objectForRow<Bookmark>(path), true)->focusText();
}

std::shared_ptr<BookmarkEditingViewController> BookmarksViewController::open(
    const Bookmark::Pointer &bookmark, bool beginsWithEditing) {
    // Set before the push, as edits reach rowsDidChange while the editor covers the list. The uid
    // is kept because an edit replaces the object; viewDidAppear clears it.
    m_editedUid = bookmark->uid();
    const auto editor = make<BookmarkEditingViewController>(m_bookmarks, bookmark, m_coordinator->duration());
    editor->setMemo(m_coordinator->recording());
    if (beginsWithEditing)
        editor->beginWithEditing();
    navigationController()->push(editor);
    return editor;
}

// Deletes at once, without the question that pressDelete asks.
void BookmarksViewController::commitEditing(TableView *, EditingStyle, const IndexPath &path) {
    m_bookmarks->removeObject(variantOf(objectForRow(path)));
}

// Swiping needs two movements; a key is soon pressed where it wasn't meant.
bool BookmarksViewController::pressDelete(TableView *, const IndexPath &path) {
    const auto bookmark = objectForRow<Bookmark>(path);
    // With neither text nor picture there is little to lose, so no question is asked, and false
    // tells the caller that the key wasn't dealt with here.
    if (bookmark->text().isEmpty() && !bookmark->isImageAvailable())
        return false;
    const QString time = KTNSNumberFormatter::stringFromTimeInterval(bookmark->position());
    // A bookmark without text is named by its time in the question.
    const QString name = bookmark->text().isEmpty() ? format(localizedText("PlayBar-BookmarkAt"), time)
                                                    : bookmark->text().section(u'\n', 0, 0);
    const auto alert = KTUIAlertControllerManager::alertControllerWithTitle(
        localizedText("Bookmark-DeleteTitle"), format(localizedText("DeleteMemoForGoodMessage"), name),
        KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle();
    // The action holds the list and the bookmark, not the row: rows may move and m_bookmarks may
    // change while the question is open.
    alert->addActionWithTitle(localizedText("DeleteButtonTitle"), AlertAction::Style::Destructive,
        [bookmarks = m_bookmarks, bookmark](const auto &) { bookmarks->removeObject(variantOf(bookmark)); });
    alert->presentFromViewController(sharedFrom(this));
    return true;
}

void BookmarksViewController::importAction() {
    if (m_bookmarks)
        navigationController()->push(make<BookmarksImportViewController>(m_bookmarks));
}
