#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIObservingTableView.h"
#include "Platform/Interface/ElementSet.h"

/// A list of which the user can choose several elements, and in which they can search.
///
/// What is chosen are elements, not rows: they stay so while others come, go and move, while a search hides
/// them, and until they leave the array. While a search is shown, its results take the place of the array's
/// elements; All and None then act on them.
class KTUISelectableTableView : public KTUIObservingTableView {
public:
    using KTUIObservingTableView::KTUIObservingTableView;

    bool isSelecting() const { return state() & State::Selecting; }
    void setSelecting(bool isSelecting, bool animated = false) { setEditing(isSelecting, animated); }
    void setEditing(bool isEditing, bool animated = false) override;

    const ElementSet &selectedElementsSet() const { return m_selected; }
    qsizetype selectionCount() const { return qsizetype(m_selected.size()); }
    /// In the list's order, then those that only the search shows. Empty while not selecting.
    QVariantList selectedElementsArray() const;
    bool selectionContainsIndexPath(const IndexPath &path) const;
    void setSelectionContains(bool contains, const IndexPath &path);
    void addElementsToSelection(const QVariantList &elements);
    void removeElementFromSelection(const QVariant &element);
    void removeAllSelection();
    void selectAllAction();
    /// Of the elements that are shown; a second time, of all.
    void selectNoneAction();
    /// Shows what depends on the selection. Subclasses call this one first.
    virtual void updateSelectionUINow();

    /// Whether the rows are a search's results.
    bool isSearching() const { return m_results.has_value(); }
    const QVariantList searchElementsArray() const { return m_results.value_or(QVariantList()); }
    /// From the first one on, unless they are those of the same search anew.
    void showSearchElements(const QVariantList &elements, bool isSameSearch = false);
    /// The list is back where it was.
    void dismissSearch();

    /// Whether an empty list says so.
    bool canShowNoElementsMessageCell() const { return m_canShowMessage; }
    void setCanShowNoElementsMessageCell(bool canShow);
    /// Whether the row is that message.
    bool showsMessageAt(const IndexPath &path) const;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;

    /// The message's cell; subclasses answer for all other rows.
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *, const IndexPath &path) override { return !showsMessageAt(path); }
    bool shouldHighlightRow(TableView *, const IndexPath &path) override { return !showsMessageAt(path); }
    void didSelectRow(TableView *table, const IndexPath &path) override;
    void didDeselectRow(TableView *table, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override;
    void willBeginEditingRow(TableView *, const IndexPath &) override { setState(state() | State::Editing); }
    void didEndEditingRow(TableView *, const IndexPath &) override;

protected:
    /// The array has changed while results are shown.
    virtual void updateSearchResults() {}
    virtual QString noElementsMessage() const;

    void elementsDidChange() override;
    QVariantList wantedRows() const override;
    void rowsDidChange() override;

private:
    void showSelection();
    /// Many rows may be chosen in one go.
    void selectionDidChange();

    ElementSet m_selected;
    std::optional<QVariantList> m_results;
    int m_listOffset = 0;
    bool m_canShowMessage = false, m_isUpdatePosted = false;
};
