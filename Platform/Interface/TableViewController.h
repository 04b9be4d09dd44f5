#pragma once

#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/ViewController.h"

/// A screen with one table, whose source and delegate it is. Subclasses may put more around it: their
/// loadView() then answers a widget that holds the one made here.
class TableViewController : public ViewController, public TableViewDataSource, public TableViewDelegate {
public:
    explicit TableViewController(TableView::Style style = TableView::Style::Plain)
        : m_style(style) {}

    TableView *tableView() {
        if (!m_table)
            view();
        return m_table;
    }
    void viewDidAppear(bool animated) override {
        ViewController::viewDidAppear(animated);
        if (tableView()->accessibleName().isEmpty())
            tableView()->setAccessibleName(title());
        focusInSheet(tableView());
    }
    void setEditing(bool isEditing, bool animated = false) override {
        ViewController::setEditing(isEditing, animated);
        tableView()->setEditing(isEditing, animated);
    }
    int numberOfRows(TableView *, int) override { return 0; }
    TableViewCell *cellForRow(TableView *table, const IndexPath &) override {
        return table->dequeue(u"Cell"_s);
    }

protected:
    QWidget *loadView() override {
        m_table = new TableView(m_style);
        m_table->setDataSource(sharedFrom(this));
        m_table->setDelegate(sharedFrom(this));
        return m_table;
    }

private:
    const TableView::Style m_style;
    QPointer<TableView> m_table;
};
