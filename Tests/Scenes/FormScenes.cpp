/*
 * Registers two scenes of form controls that need no sample memos: a table of detail cells and the
 * font selector. Form builds its cells once, in its constructor, and keeps them by section in
 * m_rows, from which the table's questions about counts and cells are answered. The scenes put
 * their controller in a navigation stack, which has a title to show.
 */
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "InHouseLibrary/Interface/Lists/KTUIFontSelectorViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TableViewController.h"

namespace {

using Cell = KTUIDetailTableViewCell;

/// Rows as the memo's details and the settings have them.
class Form : public TableViewController {
public:
    Form()
        : TableViewController(TableView::Style::Grouped) {
        // The first section has a row for each kind of value: date, time, text, switch, slider,
        // activity and picture. The long title tries a text that may not fit on one line.
        add(0, "Date")->setDate(Date(816530700));
        // As seconds, 3725 is 1 hour, 2 minutes and 5 seconds, so hours, minutes and seconds all
        // have something to show.
        add(0, "Length")->setTime(3725);
        add(0, "Title")->setString("Interview with Marta Olsen about the reservoir and all its birds");
        add(0, "Star")->setToggle(true);
        auto *boost = add(0, "Volume boost");
        boost->setSliderValue(0.5);
        boost->setSliderContinuous(true);
        add(0, "Transcript")->setType(Cell::Type::Activity);
        QImage picture(480, 320, QImage::Format_RGB32);
        picture.fill(QColor(0x6c8fae));
        auto *bookmark = add(0, "14:56");
        bookmark->setString("Sediment");
        bookmark->setMiddleImage(picture);
        add(0, "Compressed")->setToggle(true);
        // back() is the cell just added, so only the "Compressed" row loses the editing that add()
        // allows.
        m_rows[0].back()->setAllowsEditionInNonEditingState(false);

        // Only the first pair is spelled out: it fixes the element type, and the braced ones after
        // it are converted to it.
        for (const auto &[name, value] : {std::pair("Quality", "44.1 kHz"), {"Microphone", "System’s choice"},
                 {"Pause after silence of", "3 seconds"}}) {
            auto *cell = add(1, name);
            cell->setString(value);
            cell->setValueEnabled(false);
            cell->setValueAlignment(Qt::AlignRight);
            cell->setAccessory(TableViewCell::Accessory::Disclosure);
        }
        add(1, "Recording")->setAccessory(TableViewCell::Accessory::Disclosure);
        add(1, "Improve sound")->setToggle(false);
    }
    int numberOfSections(TableView *) override { return 2; }
    int numberOfRows(TableView *, int section) override { return int(m_rows[section].size()); }
    QVariant elementForRow(TableView *, const IndexPath &path) override { return QVariant::fromValue(path); }
    // Hands out the same cell for a path each time, so what the constructor set stays in it and
    // nothing is filled in here.
    TableViewCell *cellForRow(TableView *, const IndexPath &path) override {
        return m_rows[path.section][path.row];
    }

private:
    // The section must be 0 or 1, and rows appear in the order of the calls. Cells start out
    // editable outside the editing state; callers change that on the returned cell.
    Cell *add(int section, const QString &name) {
        auto *cell = new Cell;
        cell->setName(name);
        cell->setAllowsEditionInNonEditingState(true);
        m_rows[section] << cell;
        return cell;
    }
    // The size must match numberOfSections(), as the section is used as an index without a check.
    QList<Cell *> m_rows[2];
};

const Scene form("form", [](Stage &stage) {
    auto screen = make<Form>();
    screen->setTitle("Memo");
    stage.show(make<NavigationController>(screen));
});

const Scene fonts("fonts", [](Stage &stage) {
    auto screen = make<KTUIFontSelectorViewController>();
    screen->setTitle("Font");
    screen->setIndexForSelectedValue(1);
    stage.show(make<NavigationController>(screen));
});

} // namespace
