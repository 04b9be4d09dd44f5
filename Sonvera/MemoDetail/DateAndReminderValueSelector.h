/*
 * Extends a list of values by a second section, whose single row holds a date and opens a picker.
 * Cancelling closes the screen and leaves the memo as it was.
 */
#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIEditableTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"
#include "SonveraShared/Model/Recording.h"

/// Sets a memo's reminder: none, one after a while, or one at a date.
class DateAndReminderValueSelector : public KTUIValueSelectorController,
                                     public KTUIEditableTableViewCellDelegate {
public:
    // Needed before the screen is used: it fills the list and sets the memo that the other methods
    // read and write.
    void init(const Recording::Pointer &recording);

    int numberOfSections(TableView *) override { return 2; }
    int numberOfRows(TableView *table, int section) override;
    QString titleForFooter(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    /// The row opens the picker.
    bool cellShouldBeginEditing(KTUIEditableTableViewCell *) override { return false; }
    void valueSelectorControllerDidSelectValue(KTUIValueSelectorController *, const QVariant &) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override { disappear(); }

protected:
    std::optional<Date> dateForRow(const IndexPath &path) override;
    void datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path) override;

private:
    void showDate();

    Recording::Pointer m_recording;
    // The present choice, and the reminder that the memo had at init(). Empty means none in both.
    std::optional<Date> m_date, m_before;
};
