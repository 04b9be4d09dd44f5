#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"

/// The contents of the help: what the property list "Help" names, in its order.
class HelpTOCController : public KTUITableViewOrientable {
public:
    HelpTOCController();

    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

private:
    struct Entry {
        QString title, page;
    };
    /// The last row, behind the pages, where the maker offers it.
    bool isSupport(int row) const { return row == m_entries.size(); }

    const bool m_hasSupport;
    QList<Entry> m_entries;
};
