#pragma once

#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

/// Chooses a font family; each name stands in its own font.
class KTUIFontSelectorViewController : public KTUIValueSelectorController {
public:
    explicit KTUIFontSelectorViewController(TableView::Style style = TableView::Style::Grouped)
        : KTUIValueSelectorController(style) {
        showAllFonts();
    }
    void showAllFonts();
    void showCommonFonts();

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;

protected:
    TableViewCell *dequeueCell(TableView *table) override;
};
