/*
 * Keeps a table's chosen rows as a set of elements, so that a choice belongs to what a row shows
 * and not just to its place. Input for a row enters at activate(), which offers it to the cell and
 * otherwise hands it to choose(). That asks the delegate, changes the set through selectRow() or
 * deselectRow(), and reports the outcome; those two don't report it themselves.
 */
#include "Platform/Interface/TableAccessible.h"
#include "Platform/Interface/TableView.h"

#include <QPointer>

void TableView::setAllowsMultipleSelectionDuringEditing(bool allows) {
    m_allowsMultipleEditing = allows;
    updateCells();
}

bool TableView::isSelectable(const IndexPath &path) const {
    if (m_isEditing && !m_allowsSelectionEditing && !m_allowsMultipleEditing)
        return false;
    const auto delegate = m_delegate.lock();
    return !delegate || delegate->shouldHighlightRow(const_cast<TableView *>(this), path);
}

void TableView::selectRow(const IndexPath &path, bool animated, Scroll scroll) {
    load();
    if (!contains(path))
        return;
    if (!isSelectingSeveral()) {
        deselectAll(animated);
        // What is highlighted is what keys are seen to act on.
        if (contains(m_current))
            goOnFrom(path);
    }
    m_selected.insert(elementOf(path));
    if (auto *cell = cellForRow(path))
        cell->setSelected(true, animated);
    scrollToRow(path, scroll, animated);
}

void TableView::deselectRow(const IndexPath &path, bool animated) {
    if (!contains(path))
        return;
    m_selected.erase(elementOf(path));
    if (auto *cell = cellForRow(path))
        cell->setSelected(false, animated);
}

void TableView::deselectAll(bool animated) {
    m_selected.clear();
    for (const auto &[path, cell] : m_cells) {
        if (cell->isSelected())
            cell->setSelected(false, animated);
    }
}

bool TableView::isRowSelected(const IndexPath &path) const {
    return contains(path) && !m_selected.empty() && m_selected.contains(elementOf(path));
}

// Goes through the rows and not through the set, so the result is in table order. With nothing
// chosen, no row is looked at.
IndexPaths TableView::indexPathsForSelectedRows() const {
    IndexPaths rows;
    for (int section = 0; !m_selected.empty() && section < numberOfSections(); ++section) {
        for (int row = 0; row < numberOfRows(section); ++row) {
            if (m_selected.contains(elementOf({section, row})))
                rows << IndexPath{section, row};
        }
    }
    return rows;
}

// Stops at the first chosen row, starting just before row 0 of section 0. Without one, the result
// is the path past the last row, which contains() refuses.
IndexPath TableView::indexPathForSelectedRow() const {
    // Where thousands are being chosen, somebody asks after each of them.
    IndexPath path = neighbour({0, -1}, 1);
    while (contains(path) && !isRowSelected(path))
        path = neighbour(path, 1);
    return path;
}

void TableView::setHighlighted(const IndexPath &path) {
    if (path == m_highlighted)
        return;
    if (auto *cell = cellForRow(std::exchange(m_highlighted, path)))
        cell->setHighlighted(false);
    if (auto *cell = cellForRow(path))
        cell->setHighlighted(true);
}

void TableView::activate(const IndexPath &path, const std::optional<QPoint> &viewportPoint) {
    // While several rows are being chosen, the cell isn't asked, so the input always reaches
    // choose() and toggles the row.
    auto *cell = isSelectingSeveral() ? nullptr : cellForRow(path);
    const auto place =
        cell && viewportPoint ? std::optional(cell->mapFrom(viewport(), *viewportPoint)) : std::nullopt;
    if (!cell || !cell->activate(place))
        choose(path);
}

void TableView::choose(const IndexPath &path) {
    if (!contains(path) || !isSelectable(path))
        return;
    const auto delegate = m_delegate.lock();
    // The delegate may delete the table in any of its calls, so this is checked before members are
    // used again.
    const QPointer self(this);
    const bool isSelected = isRowSelected(path);
    if (isSelected && isSelectingSeveral()) {
        // The delegate may name another row than the one asked about, or refuse with a path that
        // the table doesn't contain.
        const IndexPath target = delegate ? delegate->willDeselectRow(this, path) : path;
        if (!self || !contains(target))
            return;
        deselectRow(target);
        if (delegate)
            delegate->didDeselectRow(this, target);
        return;
    }
    const IndexPath target = delegate ? delegate->willSelectRow(this, path) : path;
    if (!self || !contains(target))
        return;
    // Has to be taken before selectRow(), which clears the old choice. Where several may be
    // chosen, none is displaced and nothing is collected.
    const IndexPaths before = isSelectingSeveral() ? IndexPaths() : indexPathsForSelectedRows();
    selectRow(target);
    if (!delegate)
        return;
    for (const IndexPath &old : before) {
        // Choosing the only chosen row again reports just didSelectRow().
        if (old != target)
            delegate->didDeselectRow(this, old);
        if (!self)
            return;
    }
    delegate->didSelectRow(this, target);
}

// Elements that have gone are chosen no more, even if they come back.
void TableView::pruneSelection() {
    forgetGoneRows(this);
    if (m_selected.empty())
        return;
    const IndexPaths rows = indexPathsForSelectedRows();
    // As many rows as elements means that none has gone, and the set can stay.
    if (size_t(rows.size()) == m_selected.size())
        return;
    m_selected.clear();
    for (const IndexPath &path : rows)
        m_selected.insert(elementOf(path));
}
