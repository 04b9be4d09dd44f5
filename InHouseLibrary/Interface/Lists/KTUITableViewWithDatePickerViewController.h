#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Controls/Pickers/KTUIDatePicker.h"

/// A table whose date rows open a picker in a row of its own below them. Selecting a date row opens and
/// closes it.
///
/// Subclasses answer the table in their own numbering, the data model's, in which the picker's row doesn't
/// exist. Where they address the table themselves, they translate first. The picker closes by itself when the
/// user moves or deletes rows of its section; before code does so, it calls dismissDatePicker().
class KTUITableViewWithDatePickerViewController : public KTUITableViewOrientable {
public:
    using KTUITableViewOrientable::KTUITableViewOrientable;

    /// The picker's row maps to the date row above it.
    IndexPath dataModelIndexPathFromIndexPath(const IndexPath &path) const;
    IndexPath indexPathFromDataModelIndexPath(const IndexPath &path) const;
    /// The picker's row, as the table shows it; none while it is closed.
    const IndexPath &datePickerIndexPath() const { return m_datePickerIndexPath; }
    bool isDatePickerVisible() const { return m_datePickerIndexPath.isValid(); }
    // These take rows of the data model.
    bool isDatePickerVisibleForDateIndexPath(const IndexPath &path) const;
    void presentDatePickerForEditingDateAtIndexPath(const IndexPath &path);
    void dismissDatePicker();
    KTUIDatePicker *datePicker();

    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    QWidget *loadView() override;
    /// The date of a row; none if it isn't a date row. That of its cell here.
    virtual std::optional<Date> dateForRow(const IndexPath &path);
    /// The user has turned the picker. Shows the date in its row here.
    virtual void datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path);

private:
    class Proxy;
    class PickerCell;
    PickerCell *pickerCell();
    class KTUIDateCell *dateCellForRow(const IndexPath &path);

    std::shared_ptr<Proxy> m_proxy;
    QPointer<PickerCell> m_pickerCell;
    IndexPath m_datePickerIndexPath;
};
