#pragma once

#include "InHouseLibrary/Interface/Lists/KTUISelectableTableView.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class Button;
class MemoCell;
class RoundButton;
class SearchWithFilterController;

/// The list of all memos, with its search above and the button that records a new one below.
class FileListViewController : public KTUISelectableTableView {
public:
    using Pointer = std::shared_ptr<FileListViewController>;

    void init(const RecordingList::Pointer &list, const RecordingAudioManager::Pointer &coordinator);
    /// From now on an empty list says so.
    void memosDidLoad() { setCanShowNoElementsMessageCell(true); }
    const std::shared_ptr<SearchWithFilterController> &searchController() const { return m_search; }
    /// Gives the keyboard to the list, at the row where it was, or beside it when that has gone.
    void focusList();
    /// To the marked memo, unless a search hides it.
    void focusLoaded();
    /// After a press with the mouse, no ring shows any more which row has the keyboard: the marked one.
    void hideFocus();
    /// To the list, or, where that is empty, to what begins the first memo.
    void focusStart();
    /// Scrolls to the memo, once it has a row.
    void showMemo(const Recording::Pointer &memo);
    static void showSettings();
    /// The same, with the screen that edits the key's value.
    static void showSetting(const QString &key);
    /// The memo, or, where it isn't listed or is being deleted, the one in that row or nearest to it; null
    /// where there is none.
    Recording::Pointer recordingNear(const Recording::Pointer &memo, int row) const;
    void setRowsHandler(std::function<void()> handler) { m_rowsHandler = std::move(handler); }

    void viewDidLoad() override;
    void setEditing(bool isEditing, bool animated = false) override;
    void updateSelectionUINow() override;

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;
    void fillContextMenu(TableView *table, const IndexPath &path, QMenu &menu) override;
    void renameRow(TableView *table, const IndexPath &path) override;
    void copyRow(TableView *table, const IndexPath &path) override;
    bool pressSpace(TableView *table, const IndexPath &path) override;
    void didScrollByUser(TableView *table) override;
    void didPullRow(TableView *table, const IndexPath &path) override;
    bool canDrop(TableView *table, const QMimeData *data) override;
    void drop(TableView *table, const QMimeData *data, const IndexPath &path) override;

protected:
    QWidget *loadView() override;
    void updateSearchResults() override;
    QString noElementsMessage() const override;
    /// Memos that are being deleted have none.
    QVariantList wantedRows() const override;
    void rowsDidChange() override;

private:
    class Frame;
    void layOut();
    /// Answers whether the key means something here.
    bool pressKey(const QKeyEvent &event);
    void coordinatorDidChange();
    void scrollToWanted();
    /// Has keys act on the marked memo, wherever the list stands.
    void goOnFromLoaded();
    void showRole(MemoCell *cell) const;
    void fillAddMenu(QMenu &menu);
    void chooseFiles(const QString &folder);
    /// A search may hide some that were chosen before.
    qsizetype numberOfUnseen(const QVariantList &elements) const;
    /// For what is given away without a question.
    QList<Recording::Pointer> seenSelection() const;
    /// Asks first if the user doesn't see all that are chosen.
    void runUnlessUnseen(const QString &action, void (FileListViewController::*run)());
    void sendSelected();
    void followSending(const Recording::Pointer &recording);
    void convertSelected();
    void mergeSelected();
    void deleteRecordings(const QVariantList &elements);

    RecordingList::Pointer m_list;
    RecordingAudioManager::Pointer m_coordinator;
    /// The memo that is marked.
    Recording::Pointer m_loaded;
    /// It became the marked one during the search.
    bool m_isLoadedNew = false;
    /// The memo that the list still scrolls to.
    Recording::Pointer m_wanted;
    /// Text and scope whose results are shown.
    std::optional<std::pair<QString, int>> m_shownSearch;
    /// The user deletes the memo where the keyboard is, which goes on from the next one.
    bool m_goesOn = false;
    Timer m_settling, m_tellingResults;
    std::function<void()> m_rowsHandler;
    std::shared_ptr<SearchWithFilterController> m_search;
    std::shared_ptr<BarButtonItem> m_sendItem, m_convertItem, m_mergeItem, m_deleteItem;
    QPointer<RoundButton> m_roundButton;
    QPointer<Button> m_wideButton;
    std::vector<Observation> m_observations;
    /// Of the memos that were sent last.
    std::vector<Observation> m_sending;
    /// Lives as long as they are the chosen ones.
    std::shared_ptr<char> m_sentSelection;
};
