#pragma once

#include "Platform/Interface/TableView.h"
#include "Platform/Interface/ViewController.h"

/// A screen that is one table, with itself as source and delegate.
class TableViewController : public ViewController, public TableViewDataSource, public TableViewDelegate {
public:
    explicit TableViewController(TableView::Style style = TableView::Style::Plain)
        : m_style(style) {}

    TableView *tableView() { return static_cast<TableView *>(view()); }
    void setEditing(bool isEditing, bool animated = false) override {
        ViewController::setEditing(isEditing, animated);
        tableView()->setEditing(isEditing, animated);
    }
    int numberOfRows(TableView *, int) override { return 0; }
    TableViewCell *cellForRow(TableView *table, const IndexPath &) override {
        return table->dequeue(QStringLiteral("Cell"));
    }

protected:
    QWidget *loadView() override {
        auto *table = new TableView(m_style);
        table->setDataSource(sharedFrom(this));
        table->setDelegate(sharedFrom(this));
        return table;
    }

private:
    const TableView::Style m_style;
};
