#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "Platform/Kernel/WeakObject.h"

/// A table whose rows follow an array that another object publishes under a key.
///
/// The array may change on any thread. Once in each turn of the main loop, the newest one is compared with
/// what is shown, and the table changes by the difference. In between, all rows stay as they are, even if
/// their elements have left the array. Cells are the subclass's business.
class KTUIObservingTableView : public KTUITableViewOrientable {
public:
    using KTUITableViewOrientable::KTUITableViewOrientable;

    /// Null for both ends it. An array that changes on several threads must be whole whenever it's asked for.
    void displayArrayForKeyPath(const QString &key, const ObjectPointer &object);
    /// As far as the rows follow it.
    const QVariantList &elementsArray() const { return m_elements; }
    /// Shows the newest array now, for code that has changed it and needs the rows.
    void showNewestElements();

    /// What the rows stand for.
    const QVariantList &rows() const { return m_rows; }
    /// Null where there is none, or where the array doesn't keep it and it has gone.
    template <typename T = Object>
    std::shared_ptr<T> objectForRow(const IndexPath &path) const {
        return strongObjectOf<T>(m_rows.value(path.row));
    }
    /// None for an element without a row.
    IndexPath indexPathOfElement(const QVariant &element) const;

    int numberOfRows(TableView *, int) override { return int(m_rows.size()); }
    QVariant elementForRow(TableView *, const IndexPath &path) override { return m_rows.value(path.row); }

protected:
    /// The array has changed. The rows follow next.
    virtual void elementsDidChange() {}
    /// Which rows there should be now: one for each element here.
    virtual QVariantList wantedRows() const { return m_elements; }
    /// For subclasses that want other rows.
    void updateRows();
    /// Called after each change of the rows.
    virtual void rowsDidChange() {}

private:
    struct Newest;

    ObjectPointer m_object;
    std::shared_ptr<Newest> m_newest;
    Observation m_observation;
    QVariantList m_elements, m_rows;
};
