#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Lists/KTUIEditableTableViewCell.h"
#include "Sonvera/Editing/Conversion.h"
#include "Sonvera/Editing/MemoPreview.h"

class Button;
class ControlsCell;
class KTUIDetailTableViewCell;
class KTUIScrubbingSlider;
class PortionCell;
class QualitySlider;
class SegmentedControl;

/// Makes new sound of memos: a part of one, or all of each, in another quality, format or speed. It takes the
/// place of the old one, or becomes a memo of its own.
///
/// With one memo, the coordinator loads it and plays what is chosen.
class RefactorRecordingViewController : public KTUITableViewOrientable,
                                        public KTUIEditableTableViewCellDelegate {
public:
    using Pointer = std::shared_ptr<RefactorRecordingViewController>;

    RefactorRecordingViewController()
        : KTUITableViewOrientable(TableView::Style::Grouped) {}
    /// The speed can be chosen, too, if `isPlaybackRateAdjustable`.
    void init(const QList<Recording::Pointer> &recordings, const RecordingAudioManager::Pointer &coordinator,
        bool isPlaybackRateAdjustable);
    /// On a sheet of its own, which the user can't just swipe away.
    static Pointer presentFromViewController(const std::shared_ptr<ViewController> &presenter,
        const QList<Recording::Pointer> &recordings, const RecordingAudioManager::Pointer &coordinator,
        bool isPlaybackRateAdjustable);

    /// As it is chosen now.
    Conversion conversion() const;
    bool isCompressSelected() const;
    void setCompressSelected(bool isSelected);
    void cancelAction() { disappear(); }
    /// As the Escape key does: a part that was chosen isn't thrown away unasked.
    void leave();
    /// Called when the work begins, not when the user cancels.
    void setDoneHandler(std::function<void()> handler) { m_doneHandler = std::move(handler); }
    /// Asks what the new sound is for.
    void doneAction();
    void convert(bool replaces);

    int numberOfSections(TableView *) override { return int(m_sections.size()); }
    int numberOfRows(TableView *, int section) override { return int(m_sections[section].size()); }
    QVariant elementForRow(TableView *, const IndexPath &path) override { return int(rowAt(path)); }
    TableViewCell *cellForRow(TableView *, const IndexPath &path) override { return m_cells[rowAt(path)]; }
    int heightForRow(TableView *, const IndexPath &path) override;
    QString titleForHeader(TableView *, int section) override;
    bool canEditRow(TableView *, const IndexPath &) override { return false; }
    bool shouldHighlightRow(TableView *, const IndexPath &) override { return false; }
    /// Plays the part, or pauses it, wherever in its row the keyboard is.
    bool pressSpace(TableView *, const IndexPath &path) override;
    void fillContextMenu(TableView *, const IndexPath &path, QMenu &menu) override;
    void cellDidChange(KTUIEditableTableViewCell *) override { showEstimates(); }

    QString pageViewName() const override { return u"Refactor"_s; }
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;

private:
    enum class Row {
        Portion,
        Bookmarks,
        Extract,
        Quality,
        ChangeQuality,
        Format,
        PlaybackRate,
        KeepPitch,
        Length,
        Size
    };
    Row rowAt(const IndexPath &path) const { return m_sections[path.section][path.row]; }
    /// The memo, where there is one alone.
    Recording::Pointer single() const { return m_recordings.size() == 1 ? m_recordings[0] : nullptr; }
    bool isExtracting() const;
    void makePortionCells();
    void makeConversionCells();
    void loadRecordings();
    double playbackRate() const;
    void setPlaybackRate(double rate);
    void showQuality();
    void showEstimates();

    // The preview
    void portionDidChange();
    void moveEdge(bool isForward);
    bool isPlaying() const { return m_preview && m_preview->isRunning(); }
    void togglePreview();
    void runningDidChange();
    void followPosition();
    void playSliderDidMove();

    QList<Recording::Pointer> m_recordings;
    RecordingAudioManager::Pointer m_coordinator;
    bool m_isPlaybackRateAdjustable = false;
    QList<QList<Row>> m_sections;
    std::shared_ptr<BarButtonItem> m_doneItem;
    std::function<void()> m_doneHandler;
    /// As chosen from the menu; the slider goes by tenths.
    std::optional<double> m_exactRate;

    // The table's.
    QHash<Row, TableViewCell *> m_cells;
    PortionCell *m_portion = nullptr;
    SegmentedControl *m_edge = nullptr, *m_extract = nullptr, *m_format = nullptr;
    QualitySlider *m_quality = nullptr;
    KTUIDetailTableViewCell *m_changeQuality = nullptr, *m_keepPitch = nullptr;
    KTUIScrubbingSlider *m_rate = nullptr;

    std::unique_ptr<MemoPreview> m_preview;
    Observation m_running;
    Timer m_ticks, m_move, m_estimate, m_announcement;
};
