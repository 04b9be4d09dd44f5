#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"

/// About the program: its version, the help, and what it is doing at the moment. For a sheet.
class InfoViewController : public KTUITableViewOrientable {
public:
    InfoViewController();

    int numberOfSections(TableView *table) override;
    int numberOfRows(TableView *table, int section) override;
    int heightForRow(TableView *table, const IndexPath &path) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

private:
    struct Row {
        QString title;
        std::function<void()> open;
        /// Tells where other devices find the memos.
        bool hasAddress = false;
    };
    void openSharing();
    void push(const std::shared_ptr<ViewController> &screen);

    QList<Row> m_rows;
};
