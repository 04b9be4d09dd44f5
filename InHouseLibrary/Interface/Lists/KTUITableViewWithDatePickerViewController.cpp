/*
 * Adds one extra row, holding a date picker, to a table whose screen doesn't know of that row.
 * loadView() puts a Proxy between the two: it answers for the picker's row itself, translates the
 * paths of other rows into the screen's numbering and translates paths in the answers back. The
 * one piece of shared state is m_datePickerIndexPath, in the table's numbering and empty while the
 * picker is closed; both translations depend on it, so it has to change in step with the rows.
 * Selecting a date row opens or closes the picker, and turning the picker writes the date into the
 * cell above.
 */
#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Lists/KTUIDateCell.h"
#include "Platform/Interface/Accessibility.h"

#include <QApplication>

using Screen = KTUITableViewWithDatePickerViewController;

class Screen::PickerCell : public TableViewCell {
public:
    KTUIDatePicker *const picker = new KTUIDatePicker(this);

    // A key leads inside. The one that ends what is typed there leads back to the date.
    bool activate(const std::optional<QPoint> &place) override {
        if (place)
            return false;
        // With the focus outside the picker, the key moves it in. With the focus already inside,
        // the key ends the input, and the table goes on from the date's row, one above: from row 3
        // to row 2.
        if (!picker->isAncestorOf(QApplication::focusWidget())) {
            picker->takeKeyboard();
            return true;
        }
        tableView()->goOnFrom({indexPath().section, indexPath().row - 1});
        tableView()->setFocus(Qt::OtherFocusReason);
        return true;
    }

protected:
    void layoutContent(const QRect &content) override { picker->setGeometry(content); }
};

/// Stands between the table and the screen: answers for the picker's row and translates all others.
class Screen::Proxy : public TableViewDataSource, public TableViewDelegate {
public:
    explicit Proxy(Screen &screen)
        : m_screen(screen) {}

    int numberOfSections(TableView *table) override {
        const int count = m_screen.numberOfSections(table);
        // The picker's section no longer exists, so the picker is forgotten here; otherwise the
        // path would go on naming a row the table doesn't have.
        if (m_screen.m_datePickerIndexPath.section >= count)
            m_screen.m_datePickerIndexPath = {};
        return count;
    }
    int numberOfRows(TableView *table, int section) override {
        const int count = m_screen.numberOfRows(table, section);
        // The picker's row is its date row plus one, so with 3 rows in the data it can be at most
        // 3. A 4 would belong to date row 3, which no longer exists.
        IndexPath &picker = m_screen.m_datePickerIndexPath;
        // The row above it has gone, and the picker with it.
        if (section == picker.section && picker.row > count)
            picker = {};
        // Adds 1 for the picker's section and 0 for others. If the path was reset just above, the
        // picker is no longer counted.
        return count + (section == picker.section);
    }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        return isPicker(path) ? m_screen.pickerCell() : m_screen.cellForRow(table, model(path));
    }
    QVariant elementForRow(TableView *table, const IndexPath &path) override {
        // Translated, the picker's row would yield the element of the date row above it, and two
        // rows would share one element. Hence a fixed element of its own.
        return isPicker(path) ? QVariant(u"KTUIDatePicker"_s) : m_screen.elementForRow(table, model(path));
    }
    QString titleForHeader(TableView *table, int section) override {
        return m_screen.titleForHeader(table, section);
    }
    QString titleForFooter(TableView *table, int section) override {
        return m_screen.titleForFooter(table, section);
    }
    bool canEditRow(TableView *table, const IndexPath &path) override {
        return !isPicker(path) && m_screen.canEditRow(table, model(path));
    }
    bool canMoveRow(TableView *table, const IndexPath &path) override {
        return !isPicker(path) && m_screen.canMoveRow(table, model(path));
    }
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override {
        // Translated before the picker closes, because closing ends the shift. With the picker at
        // row 3, table row 5 is data row 4; translated afterwards it would stay 5. The screen then
        // deletes from a section in which both numberings agree.
        const IndexPath row = model(path);
        if (path.section == m_screen.m_datePickerIndexPath.section)
            m_screen.dismissDatePicker();
        m_screen.commitEditing(table, style, row);
    }
    void moveRow(TableView *table, const IndexPath &from, const IndexPath &to) override {
        const IndexPath before = model(from);
        // The picker's row has moved with the others.
        IndexPath &picker = m_screen.m_datePickerIndexPath;
        const int section = picker.section;
        // The comparisons count as 0 or 1. With the picker at 3, a move from 1 to 5 first brings
        // it to 2, and since 5 lies behind it, it stays there. The target is then translated with
        // this new position and becomes data row 4, while the source was translated with the old
        // one.
        picker.row -= from.section == section && from.row < picker.row;
        picker.row += to.section == section && to.row <= picker.row;
        m_screen.moveRow(table, before, model(to));
        if (from.section == section || to.section == section)
            m_screen.dismissDatePicker();
    }

    int heightForRow(TableView *table, const IndexPath &path) override {
        return isPicker(path) ? m_screen.datePicker()->sizeHint().height()
                              : m_screen.heightForRow(table, model(path));
    }
    QWidget *viewForHeader(TableView *table, int section) override {
        return m_screen.viewForHeader(table, section);
    }
    QWidget *viewForFooter(TableView *table, int section) override {
        return m_screen.viewForFooter(table, section);
    }
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override {
        return !isPicker(path) && m_screen.shouldHighlightRow(table, model(path));
    }
    IndexPath willSelectRow(TableView *table, const IndexPath &path) override {
        // An empty path refuses the selection. If the picker's row could be selected,
        // didSelectRow() would take it for the date row above and close the picker. The screen's
        // own answer is in the data's numbering and has to be translated back.
        return isPicker(path) ? IndexPath() : shown(m_screen.willSelectRow(table, model(path)));
    }
    void didSelectRow(TableView *table, const IndexPath &path) override {
        m_screen.didSelectRow(table, model(path));
    }
    IndexPath willDeselectRow(TableView *table, const IndexPath &path) override {
        return shown(m_screen.willDeselectRow(table, model(path)));
    }
    void didDeselectRow(TableView *table, const IndexPath &path) override {
        m_screen.didDeselectRow(table, model(path));
    }
    void accessoryTapped(TableView *table, const IndexPath &path) override {
        m_screen.accessoryTapped(table, model(path));
    }
    void willDisplayCell(TableView *table, TableViewCell *cell, const IndexPath &path) override {
        if (!isPicker(path))
            m_screen.willDisplayCell(table, cell, model(path));
    }
    void didEndDisplayingCell(TableView *table, TableViewCell *cell, const IndexPath &path) override {
        // Compares the cell, not the path: dismissDatePicker() empties the picker's path before it
        // deletes the row, so by then the path may no longer identify it.
        if (cell != m_screen.m_pickerCell)
            m_screen.didEndDisplayingCell(table, cell, model(path));
    }
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override {
        return isPicker(path) ? EditingStyle::None : m_screen.editingStyleForRow(table, model(path));
    }
    bool shouldIndentWhileEditing(TableView *table, const IndexPath &path) override {
        return !isPicker(path) && m_screen.shouldIndentWhileEditing(table, model(path));
    }
    QString titleForDeleteButton(TableView *table, const IndexPath &path) override {
        return m_screen.titleForDeleteButton(table, model(path));
    }
    IndexPath targetForMove(TableView *table, const IndexPath &from, const IndexPath &proposed) override {
        return shown(m_screen.targetForMove(table, model(from), model(proposed)));
    }
    void willBeginEditingRow(TableView *table, const IndexPath &path) override {
        m_screen.willBeginEditingRow(table, model(path));
    }
    void didEndEditingRow(TableView *table, const IndexPath &path) override {
        m_screen.didEndEditingRow(table, model(path));
    }
    void fillContextMenu(TableView *table, const IndexPath &path, QMenu &menu) override {
        if (!isPicker(path))
            m_screen.fillContextMenu(table, model(path), menu);
    }
    bool pressSpace(TableView *table, const IndexPath &path) override {
        return m_screen.pressSpace(table, model(path));
    }
    void didScroll(TableView *table) override { m_screen.didScroll(table); }
    bool canDrop(TableView *table, const QMimeData *data) override { return m_screen.canDrop(table, data); }
    void drop(TableView *table, const QMimeData *data, const IndexPath &path) override {
        m_screen.drop(table, data, model(path));
    }

private:
    bool isPicker(const IndexPath &path) const {
        // Without the check for validity, an empty path would equal the closed picker's empty path
        // and pass for its row.
        return path.isValid() && path == m_screen.m_datePickerIndexPath;
    }
    IndexPath model(const IndexPath &path) const { return m_screen.dataModelIndexPathFromIndexPath(path); }
    IndexPath shown(const IndexPath &path) const { return m_screen.indexPathFromDataModelIndexPath(path); }

    Screen &m_screen;
};

QWidget *Screen::loadView() {
    // The inherited method creates the table; replacing its data source and delegate afterwards
    // routes its questions through the proxy.
    auto *table = static_cast<TableView *>(KTUITableViewOrientable::loadView());
    m_proxy = std::make_shared<Proxy>(*this);
    table->setDataSource(m_proxy);
    table->setDelegate(m_proxy);
    return table;
}

Screen::PickerCell *Screen::pickerCell() {
    // Made on first use and kept for later openings. The QPointer becomes null if the cell is
    // destroyed, and the next call then builds a new one with its handler.
    if (!m_pickerCell) {
        m_pickerCell = new PickerCell;
        m_pickerCell->setAccessibleName(localizedText(u"PickerChoose"_s));
        m_pickerCell->picker->setValueChangedHandler([this] {
            // While the picker is closed there is no date row to report. The row above the picker
            // has the same number in the table and in the data, so it needs no translation.
            if (isDatePickerVisible())
                datePickerDidChangeValue(
                    datePicker(), {m_datePickerIndexPath.section, m_datePickerIndexPath.row - 1});
        });
    }
    return m_pickerCell;
}

KTUIDatePicker *Screen::datePicker() {
    return pickerCell()->picker;
}

IndexPath Screen::dataModelIndexPathFromIndexPath(const IndexPath &path) const {
    const IndexPath &picker = m_datePickerIndexPath;
    // With the picker at row 3, table rows 2, 3 and 4 become data rows 2, 2 and 3.
    const bool isBehind = picker.isValid() && path.section == picker.section && path.row >= picker.row;
    return {path.section, path.row - isBehind};
}

IndexPath Screen::indexPathFromDataModelIndexPath(const IndexPath &path) const {
    const IndexPath &picker = m_datePickerIndexPath;
    // The reverse, with the picker at row 3: data row 2 stays 2, while 3 becomes 4, because the
    // picker occupies row 3.
    const bool isBehind = picker.isValid() && path.section == picker.section && path.row >= picker.row;
    return {path.section, path.row + isBehind};
}

bool Screen::isDatePickerVisibleForDateIndexPath(const IndexPath &path) const {
    return m_datePickerIndexPath == IndexPath{path.section, path.row + 1};
}

KTUIDateCell *Screen::dateCellForRow(const IndexPath &path) {
    // Null if the table returns no cell for the row or one of another class; callers check for
    // that.
    return dynamic_cast<KTUIDateCell *>(tableView()->cellForRow(indexPathFromDataModelIndexPath(path)));
}

std::optional<Date> Screen::dateForRow(const IndexPath &path) {
    const auto *cell = dateCellForRow(path);
    return cell ? cell->date() : std::nullopt;
}

void Screen::presentDatePickerForEditingDateAtIndexPath(const IndexPath &path) {
    if (isDatePickerVisibleForDateIndexPath(path))
        return;
    // Read while the rows are still in their old places. A row without a date starts from the
    // present moment.
    const Date date = dateForRow(path).value_or(Date::now());
    tableView()->performUpdates([&] {
        dismissDatePicker();
        // The path is in the data's numbering, which is also the table's once the old picker has
        // gone. With a picker at row 3 and a date at data row 4, the new one goes to row 5.
        m_datePickerIndexPath = {path.section, path.row + 1};
        tableView()->insertRows({m_datePickerIndexPath});
    });
    // The value handler writes to the row above m_datePickerIndexPath, so the date is set only
    // once that path has moved; a change reported earlier would land in the previous date row.
    datePicker()->setDate(date);
    if (auto *cell = dateCellForRow(path))
        cell->setIsInlineEditing(true);
    // The row above it tells whose date that is.
    const QRect both = tableView()->rectForRow(path).united(tableView()->rectForRow(m_datePickerIndexPath));
    // If both rows fit, the smallest scroll that shows the picker is enough. If not, say 44 and
    // 200 high in a view of 180, the date row goes to the top and the picker is cut off below.
    if (both.height() <= tableView()->viewport()->height())
        tableView()->scrollToRow(m_datePickerIndexPath, TableView::Scroll::Nearest);
    else
        tableView()->scrollToRow(path, TableView::Scroll::Top);
    Accessibility::announce(m_pickerCell->accessibleName());
}

void Screen::dismissDatePicker() {
    if (!isDatePickerVisible())
        return;
    if (auto *cell = dateCellForRow({m_datePickerIndexPath.section, m_datePickerIndexPath.row - 1}))
        cell->setIsInlineEditing(false);
    // Emptied before the deletion, so that a row count the table asks for meanwhile already leaves
    // the picker out.
    const IndexPath old = std::exchange(m_datePickerIndexPath, IndexPath());
    tableView()->deleteRows({old});
}

void Screen::datePickerDidChangeValue(KTUIDatePicker *picker, const IndexPath &path) {
    // Only the cell changes here; a subclass that keeps its dates elsewhere overrides this to
    // store the new one.
    if (auto *cell = dateCellForRow(path))
        cell->setDate(picker->date());
}

void Screen::didSelectRow(TableView *table, const IndexPath &path) {
    if (!dateForRow(path))
        return;
    // Has to come before the picker opens or closes, as either changes which table row the path
    // translates to.
    table->deselectRow(indexPathFromDataModelIndexPath(path), true);
    if (isDatePickerVisibleForDateIndexPath(path))
        dismissDatePicker();
    else
        presentDatePickerForEditingDateAtIndexPath(path);
}
