#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIEditableTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

class KTUIDetailTableViewCell;
class KTUITipOverlay;
class TranscriptionEditCoordinator;

/// The details of a memo, most of which can be changed here. Changes are saved at once.
class MemoDetailsViewController : public KTUITableViewWithDatePickerViewController,
                                  public KTUIEditableTableViewCellDelegate {
public:
    MemoDetailsViewController()
        : KTUITableViewWithDatePickerViewController(TableView::Style::Grouped) {
        chooseRows();
    }

    void init(const RecordingAudioManager::Pointer &coordinator) { m_coordinator = coordinator; }
    /// To be called when the view has another size.
    void fit();
    void setRecording(const Recording::Pointer &recording);

    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;

    int numberOfSections(TableView *table) override;
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    int heightForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &) override { return false; }
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    bool pressSpace(TableView *table, const IndexPath &path) override;

    /// The rows open what changes dates.
    bool cellShouldBeginEditing(KTUIEditableTableViewCell *) override { return false; }
    void cellDidChange(KTUIEditableTableViewCell *cell) override;

protected:
    std::optional<Date> dateForRow(const IndexPath &path) override;
    void datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path) override;

private:
    struct Row;
    /// All that there can be, each named by its place here.
    static const QList<Row> &rows();
    void chooseRows();
    int numberOfRowAt(const IndexPath &path) const { return m_sections[path.section][path.row]; }
    const Row &rowAt(const IndexPath &path) const;

    void settingsDidChange();
    void memoDidChange();
    void show(const Row &row, TableViewCell &cell);
    void fitTitle();
    /// Whether a tip would cover all rows.
    bool isLow();
    QString reminderText(bool hasTime) const;
    void save();

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    std::weak_ptr<TranscriptionEditCoordinator> m_transcript;
    QList<QList<int>> m_sections;
    std::vector<Observation> m_observations;
    Observation m_settings, m_end;
    QPointer<KTUITipOverlay> m_tip;
    bool m_isUpdatePending = false, m_hasAppeared = false;
    Timer m_saving;
};
