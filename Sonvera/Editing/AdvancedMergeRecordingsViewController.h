#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"
#include "Sonvera/Editing/MemoPreview.h"
#include "Sonvera/Editing/RecordingSelectionTableViewCell.h"

class SegmentedControl;

/// Makes a new memo of parts of others, which stay as they are. The parts stand in a list, in the order in
/// which they will follow each other.
///
/// One row may have the play controls: that part is played, split and duplicated. Playing goes on through the
/// rest of the list.
class AdvancedMergeRecordingsViewController : public KTUITableViewOrientable,
                                              public KTUIValueSelectorControllerDelegate {
public:
    using Pointer = std::shared_ptr<AdvancedMergeRecordingsViewController>;

    void init(const RecordingAudioManager::Pointer &coordinator);
    /// On a sheet of its own. The Escape key, a swipe or a press beside it cancel, but ask first where
    /// something has changed.
    static Pointer presentFromViewController(const std::shared_ptr<ViewController> &presenter,
        const QList<Recording::Pointer> &recordings, const RecordingAudioManager::Pointer &coordinator);

    /// Whole memos, in this order. Those without sound are left out.
    void setRecordings(const QList<Recording::Pointer> &recordings);
    const QList<RecordingPortion::Pointer> &portions() const { return m_portions; }
    /// Without it, memos are used whole.
    void setPortionSelectionEnabled(bool isEnabled);

    /// Begins the work, once, and returns.
    void merge();
    /// Called when that happens, not when the user cancels.
    void setDoneHandler(std::function<void()> handler) { m_doneHandler = std::move(handler); }
    void mergeAction();
    void cancelAction();
    void playAction();
    void splitAction();
    void doubleAction();
    /// Moves one end of the part to the next bookmark of its memo, or to the one before.
    void moveToBookmark(bool isForward);

    int numberOfRows(TableView *, int) override { return int(m_portions.size()) + 1; }
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &) override { return true; }
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;
    bool canMoveRow(TableView *, const IndexPath &path) override { return portionAt(path) != nullptr; }
    IndexPath targetForMove(TableView *table, const IndexPath &from, const IndexPath &proposed) override;
    void moveRow(TableView *table, const IndexPath &from, const IndexPath &to) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *selector, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) override;

    QString pageViewName() const override { return u"Refactor+"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;

private:
    RecordingPortion::Pointer portionAt(const IndexPath &path) const { return m_portions.value(path.row); }
    /// Null while its row is out of view.
    RecordingSelectionTableViewCell *cellOf(const RecordingPortion::Pointer &portion);
    void insertPortion(const RecordingPortion::Pointer &portion, qsizetype index);
    void chooseMemo();
    void makeToolbar();
    void updateButtons();
    /// If not, the user is asked.
    bool mayLeave();
    void leave();

    // The preview
    /// Gives the play controls to a part, or to none. What plays stops, unless it `goesOn` in the same memo.
    void choose(const RecordingPortion::Pointer &portion, bool goesOn = false);
    void play();
    void pause();
    void playNext();
    void portionDidChange(RecordingSelectionTableViewCell::Change change);
    void setPosition();
    void positionDidChange();
    void runningDidChange();

    RecordingAudioManager::Pointer m_coordinator;
    std::function<void()> m_doneHandler;
    QList<RecordingPortion::Pointer> m_portions;
    /// What has the play controls.
    RecordingPortion::Pointer m_chosen;
    bool m_isPortionSelectionEnabled = true;
    /// Merged or cancelled.
    bool m_isFinished = false;
    /// What is shown isn't just the memos that it was opened with.
    bool m_isChanged = false;

    std::shared_ptr<BarButtonItem> m_mergeItem, m_playItem, m_splitItem, m_doubleItem, m_previousItem,
        m_nextItem;
    /// The toolbar's.
    QPointer<SegmentedControl> m_capSegment;
    std::unique_ptr<MemoPreview> m_preview;
    std::vector<Observation> m_observations;
    /// Whether a part is being played, also while its memo is loaded.
    bool m_isPlaying = false;
    Timer m_move, m_end;
};
