#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "Platform/Interface/TableViewController.h"
#include "Platform/Kernel/Error.h"

class KTUIValueSelectorViewController;

/// Hears what the user does in the list, and changes the list accordingly. Indexes are those of the values.
class KTUIValueSelectorCoordinatedControllerDelegate {
public:
    using Screen = KTUIValueSelectorViewController;

    virtual ~KTUIValueSelectorCoordinatedControllerDelegate() = default;
    virtual void valueSelectorControllerDidSelectValues(Screen *, const QVariantList &values) = 0;
    virtual void valueSelectorControllerDidCancel(Screen *) = 0;
    virtual void valueSelectorControllerDidChangeSelectedValues(Screen *, const QVariantList &values) = 0;
    virtual void valueSelectorControllerUpdateValue(Screen *, const QVariant &value, qsizetype index) = 0;
    virtual void valueSelectorControllerInsertValue(Screen *, const QVariant &value, qsizetype index) = 0;
    virtual void valueSelectorControllerRemoveValue(Screen *, qsizetype index) = 0;
    virtual void valueSelectorControllerMoveValue(Screen *, qsizetype from, qsizetype to) = 0;
};

/// A list of which one or several values are chosen. While there are none, a row says why. It shows what its
/// delegate gives it and changes nothing by itself but the selection.
///
/// (The selector that keeps its values by itself is KTUIValueSelectorController.)
class KTUIValueSelectorViewController : public TableViewController, public KTUICoordinatedController {
public:
    explicit KTUIValueSelectorViewController(TableView::Style style = TableView::Style::Grouped)
        : TableViewController(style) {}
    void setDelegate(std::weak_ptr<KTUIValueSelectorCoordinatedControllerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }

    const QVariantList &values() const { return m_values; }
    void setValues(const QVariantList &values);
    /// Each once, in no order.
    const QVariantList &selectedValues() const { return m_selectedValues; }
    void setSelectedValues(const QVariantList &values);
    void setAllowsMultipleSelection(bool allows);
    /// The choice counts when the user presses Done. With several values it always does.
    void setConfirmsSingleSelection(bool confirms);
    void setCanEditValues(bool can);
    void setCanMoveValues(bool can);
    // Shown while there are no values. The error goes before the fetching.
    void setFetchingValues(bool isFetching);
    void setValuesFetchError(const Error &error);
    /// The values from this one on stand in a section of their own; 0 for one section.
    void setSplitValuesIndex(qsizetype index);

    /// A list becomes the values.
    void KT_awakeWithContext(const QVariant &context) override;
    bool KT_expectsNavigationController() const override { return true; }
    void viewWillAppear(bool animated) override;

    int numberOfSections(TableView *table) override;
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    bool canMoveRow(TableView *table, const IndexPath &path) override;
    void commitEditing(TableView *table, EditingStyle style, const IndexPath &path) override;
    void moveRow(TableView *table, const IndexPath &from, const IndexPath &to) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;
    EditingStyle editingStyleForRow(TableView *table, const IndexPath &path) override;
    IndexPath targetForMove(TableView *table, const IndexPath &from, const IndexPath &proposed) override;

protected:
    /// How a value reads in its row.
    virtual QString descriptionForValue(const QVariant &value) const { return value.toString(); }
    /// What stands there when there are no values.
    virtual QString emptyDescription() const;
    virtual void doneAction();
    void cancelAction();

    int valuesSection() const { return m_valuesSection; }
    void setValuesSection(int section) { m_valuesSection = section; }
    /// Negative when the row shows none.
    qsizetype valueIndexForIndexPath(const IndexPath &path) const;
    bool confirmsSelection() const { return m_allowsMultiple || m_confirmsSingle; }
    std::shared_ptr<KTUIValueSelectorCoordinatedControllerDelegate> delegate() const {
        return m_delegate.lock();
    }

private:
    void updateNavigationItems();
    void reload();
    qsizetype firstSectionCount() const;

    std::weak_ptr<KTUIValueSelectorCoordinatedControllerDelegate> m_delegate;
    QVariantList m_values, m_selectedValues;
    Error m_fetchError;
    qsizetype m_splitIndex = 0;
    int m_valuesSection = 0;
    bool m_allowsMultiple = false, m_confirmsSingle = false, m_canEdit = false, m_canMove = false;
    bool m_isFetching = false, m_isMovingRow = false;
};
