/*
 * Keeps a set of chosen elements beside the table's rows and lets the rows follow it. Taps, the
 * All and None buttons and callers change the set; showSelection() brings the rows in line with
 * it, and selectionDidChange() posts one refresh of the title. The rows come from wantedRows():
 * the results while a search is on, else the array, or a single message row if these are empty and
 * the message is allowed. When the array changes, elementsDidChange() drops what has left it from
 * the set and the results.
 */
#include "InHouseLibrary/Interface/Lists/KTUISelectableTableView.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <QScrollBar>

/// What the row of an empty list stands for.
struct NoElementsMessage {
    QString text;
    // QVariant compares custom types through this operator; without it, two message rows with the
    // same text would count as different.
    bool operator==(const NoElementsMessage &) const = default;
};
Q_DECLARE_METATYPE(NoElementsMessage)

void KTUISelectableTableView::viewDidLoad() {
    KTUIObservingTableView::viewDidLoad();
    const auto button = [](const QString &title, std::function<void()> action) {
        return make<BarButtonItem>(localizedText(title), std::move(action));
    };
    setLeftBarButtonItems(BarButtonItems{button(u"AllButtonTitle"_s, [this] { selectAllAction(); }),
                              button(u"NoneButtonTitle"_s, [this] { selectNoneAction(); })},
        State::Selecting);
    setRightBarButtonItems(BarButtonItems{editButtonItem()}, State::Selecting);
    tableView()->setAllowsSelectionDuringEditing(true);
    tableView()->setAllowsMultipleSelectionDuringEditing(true);
}

void KTUISelectableTableView::viewWillAppear(bool animated) {
    KTUIObservingTableView::viewWillAppear(animated);
    updateSelectionUINow();
}

void KTUISelectableTableView::setEditing(bool isEditing, bool animated) {
    // showSelection() below reads this state. Leaving the mode only deselects the table's rows:
    // m_selected keeps its elements, so they show as chosen again when selecting resumes.
    setState(isEditing ? state() | State::Selecting : state() & ~State::Selecting);
    KTUIObservingTableView::setEditing(isEditing, animated);
    showSelection();
    updateSelectionUINow();
}

// Counts the whole set, not the visible rows: with 3 elements chosen and a search hiding 2 of
// them, the title still says 3.
void KTUISelectableTableView::updateSelectionUINow() {
    QString title;
    if (selectionCount() == 1)
        title = localizedText(u"SelectedCountSingular"_s);
    else if (selectionCount() > 1)
        title = format(localizedText(u"SelectedCountPlural"_s), selectionCount());
    setTitle(title, State::Selecting);
}

void KTUISelectableTableView::selectionDidChange() {
    if (std::exchange(m_isUpdatePosted, true))
        return;
    onMainWhileAlive(this, [](KTUISelectableTableView &self) {
        // The flag falls before the update runs, so a change made during updateSelectionUINow()
        // posts another one instead of being lost.
        if (std::exchange(self.m_isUpdatePosted, false))
            self.updateSelectionUINow();
    });
}

void KTUISelectableTableView::showSelection() {
    if (!isViewLoaded())
        return;
    auto *table = tableView();
    if (!isSelecting() || m_selected.empty()) {
        table->deselectAll();
        return;
    }
    for (int row = 0; row < int(rows().size()); ++row) {
        const IndexPath path{0, row};
        if (const bool isSelected = m_selected.contains(rows()[row]);
            isSelected != table->isRowSelected(path))
            isSelected ? table->selectRow(path) : table->deselectRow(path);
    }
}

QVariantList KTUISelectableTableView::selectedElementsArray() const {
    QVariantList result;
    if (!isSelecting())
        return result;
    // Each element found is taken out of this copy, so one that is in both the array and the
    // results is listed once. With array A B C, results C D and D, A chosen, this gives A, D. What
    // neither list holds comes last, in the set's own order.
    ElementSet rest = m_selected;
    for (const QVariantList &elements : {elementsArray(), searchElementsArray()}) {
        for (const QVariant &element : elements) {
            if (rest.empty())
                return result;
            if (rest.erase(element))
                result << element;
        }
    }
    for (const QVariant &element : rest)
        result << element;
    return result;
}

bool KTUISelectableTableView::selectionContainsIndexPath(const IndexPath &path) const {
    return path.isValid() && m_selected.contains(rows().value(path.row));
}

void KTUISelectableTableView::setSelectionContains(bool contains, const IndexPath &path) {
    const QVariant element = path.isValid() ? rows().value(path.row) : QVariant();
    if (!element.isValid() || showsMessageAt(path))
        return;
    if (contains)
        m_selected.insert(element);
    else
        m_selected.erase(element);
    if (isSelecting())
        contains ? tableView()->selectRow(path, true) : tableView()->deselectRow(path, true);
    selectionDidChange();
}

// The elements needn't be in the array; those that aren't stay chosen until elementsDidChange()
// next runs.
void KTUISelectableTableView::addElementsToSelection(const QVariantList &elements) {
    m_selected.insert(elements.begin(), elements.end());
    showSelection();
    selectionDidChange();
}

void KTUISelectableTableView::removeElementFromSelection(const QVariant &element) {
    if (m_selected.erase(element) == 0)
        return;
    showSelection();
    selectionDidChange();
}

void KTUISelectableTableView::removeAllSelection() {
    m_selected.clear();
    showSelection();
    selectionDidChange();
}

void KTUISelectableTableView::selectAllAction() {
    addElementsToSelection(isSearching() ? *m_results : elementsArray());
    // selectionDidChange() has only posted its update, but the announcement below needs the new
    // title now.
    updateSelectionUINow();
    // How many there are.
    Accessibility::announce(navigationItem()->title());
}

void KTUISelectableTableView::selectNoneAction() {
    const size_t count = m_selected.size();
    for (const QVariant &element : rows())
        m_selected.erase(element);
    // Nothing shown was chosen, so the press is meant for the rest. With 5 chosen, 2 of them among
    // the results, the first press leaves 3 and the second clears them.
    if (m_selected.size() == count)
        m_selected.clear();
    showSelection();
    selectionDidChange();
}

// Search

void KTUISelectableTableView::showSearchElements(const QVariantList &elements, bool isSameSearch) {
    auto *bar = tableView()->verticalScrollBar();
    // Stored only on entering the search: at the next set of results the scroll bar holds their
    // offset, not the list's.
    if (!isSearching())
        m_listOffset = bar->value();
    m_results = elements;
    updateRows();
    if (!isSameSearch)
        bar->setValue(0);
}

void KTUISelectableTableView::dismissSearch() {
    if (!isSearching())
        return;
    m_results.reset();
    // The full list must be back before the offset is restored, since QScrollBar clamps a value to
    // its range and a few results may leave that range too short.
    updateRows();
    tableView()->verticalScrollBar()->setValue(m_listOffset);
}

// Rows

void KTUISelectableTableView::elementsDidChange() {
    if (m_selected.empty() && !isSearching())
        return;
    const ElementSet present(elementsArray().begin(), elementsArray().end());
    const auto isGone = [&](const QVariant &element) { return !present.contains(element); };
    if (std::erase_if(m_selected, isGone) > 0)
        selectionDidChange();
    if (isSearching()) {
        // This only removes results. Elements that are new in the array can join them through
        // updateSearchResults(), which does nothing unless overridden.
        m_results->removeIf(isGone);
        updateSearchResults();
    }
}

QVariantList KTUISelectableTableView::wantedRows() const {
    const QVariantList elements = isSearching() ? *m_results : elementsArray();
    if (!elements.isEmpty() || !m_canShowMessage)
        return elements;
    // The element's own type marks the row; showsMessageAt() recognises it by that, whatever the
    // text. A search without results gets this row too.
    return {QVariant::fromValue(NoElementsMessage{noElementsMessage()})};
}

void KTUISelectableTableView::rowsDidChange() {
    KTUIObservingTableView::rowsDidChange();
    // Rows that have just appeared, such as those a search was hiding, may stand for elements that
    // are already chosen.
    if (isSelecting())
        showSelection();
}

void KTUISelectableTableView::setCanShowNoElementsMessageCell(bool canShow) {
    m_canShowMessage = canShow;
    updateRows();
}

bool KTUISelectableTableView::showsMessageAt(const IndexPath &path) const {
    return path.isValid() && rows().value(path.row).metaType() == QMetaType::fromType<NoElementsMessage>();
}

QString KTUISelectableTableView::noElementsMessage() const {
    return localizedText(u"IsEmpty"_s);
}

TableViewCell *KTUISelectableTableView::cellForRow(TableView *table, const IndexPath &path) {
    auto *cell = table->dequeue(u"NoElements"_s);
    // For an element of another type, value() gives a default message with no text, so subclasses
    // pass on only rows for which showsMessageAt() is true.
    cell->setText(rows().value(path.row).value<NoElementsMessage>().text);
    cell->setTextColor(Theme::Color::TertiaryLabel);
    cell->setTextAlignment(Qt::AlignHCenter);
    return cell;
}

void KTUISelectableTableView::didSelectRow(TableView *, const IndexPath &path) {
    if (isSelecting())
        setSelectionContains(true, path);
}

void KTUISelectableTableView::didDeselectRow(TableView *, const IndexPath &path) {
    if (isSelecting())
        setSelectionContains(false, path);
}

EditingStyle KTUISelectableTableView::editingStyleForRow(TableView *, const IndexPath &) {
    return isSelecting() ? EditingStyle::None : EditingStyle::Delete;
}

void KTUISelectableTableView::didEndEditingRow(TableView *, const IndexPath &) {
    // The end of one row's editing doesn't clear the flag while the whole list is being edited.
    if (!isEditing())
        setState(state() & ~State::Editing);
}
