#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIObservingTableView.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class BookmarkEditingViewController;
class KTUILabel;

/// The bookmarks of the memo that the coordinator has loaded. The one that playing has reached is selected;
/// choosing another one moves there.
class BookmarksViewController : public KTUIObservingTableView {
public:
    void init(const RecordingAudioManager::Pointer &coordinator);

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    void accessoryTapped(TableView *table, const IndexPath &path) override;
    void renameRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &) override { return true; }
    bool pressDelete(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;

    QString pageViewName() const override { return u"Bookmark list"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(Departure departure, bool animated) override;

protected:
    void rowsDidChange() override;

private:
    /// The loaded memo's list.
    void showBookmarks();
    void highlightCurrentBookmark(bool animated);
    std::shared_ptr<BookmarkEditingViewController> open(
        const Bookmark::Pointer &bookmark, bool beginsWithEditing);
    void showThumbnail(const Bookmark::Pointer &bookmark);
    void importAction();

    RecordingAudioManager::Pointer m_coordinator;
    BookmarkList::Pointer m_bookmarks;
    KTUILabel *m_emptyLabel = nullptr;
    std::map<Bookmark::Pointer, QImage> m_thumbnails;
    /// Until the list is back, and with it the keyboard.
    QString m_editedUid;
    /// While the screen is seen.
    std::unique_ptr<QObject> m_observer;
    /// Until the user scrolls, the list follows what plays.
    bool m_scrollsAlong = true;
};
