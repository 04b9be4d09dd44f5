/*
 * Checks a TableView from outside: a fake source of names feeds it, and the tests act on it
 * through its calls and through mouse, keys, touch, wheel and accessibility. Each test fills the
 * source, opens a table 400 pixels high with rows of 40, acts, and then compares the cells on
 * screen, the selection, the scroll position or the source's log. The source has to be changed
 * before the table is told of inserted, deleted or moved rows, since the table reads the new state
 * from it. After a gesture or an animated change, settle() has to run before the final state is
 * read.
 */
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/ScrollIndicator.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/TextField.h"

#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

#include <QMenu>
#include <QScrollBar>

namespace {

/// Lists of names. Names with "~" have a slider, with "_" a text field; those with "#" can't be chosen.
class Names : public TableViewDataSource, public TableViewDelegate {
public:
    // Starts with one empty section, because fill(int) appends to section 0 and cellForRow()
    // indexes without a check.
    QList<QStringList> sections{{}};
    // hasMenus governs both canEditRow() and fillContextMenu(), so switching it off leaves a row
    // with nothing to offer when it is held.
    bool hasElements = true, canMove = false, hasMenus = true;
    // Counts the calls of cellForRow(). Tests set it to 0 after opening and read from it whether
    // the table asked for a few rows or for all.
    int asked = 0;
    QStringList log;
    // One object per name, kept for the life of the source. A name therefore has the same identity
    // wherever its row goes, even if it was away in between.
    QHash<QString, ObjectPointer> elements;

    int numberOfSections(TableView *) override { return int(sections.size()); }
    // value() gives an empty list for a section that doesn't exist, so such a section has no rows
    // instead of failing an assertion.
    int numberOfRows(TableView *, int section) override { return int(sections.value(section).size()); }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        ++asked;
        const QString name = sections[path.section][path.row];
        // Each kind of row has its own name for reuse, so that a cell with a slider isn't asked
        // for when a row needs a text field or none. "~" is looked at first and wins over "_".
        auto *cell = table->dequeue(name.contains('~') ? "Slider" : name.contains('_') ? "Field" : "Plain");
        // A reused cell may bring its control along. A new one is made only where there is none,
        // which keeps the state of the old.
        if (!cell->accessoryView() && name.contains('~'))
            cell->setAccessoryView(new Slider);
        if (!cell->accessoryView() && name.contains('_'))
            cell->setAccessoryView(new TextField);
        cell->setText(name);
        return cell;
    }
    // Without elements the table gets an invalid QVariant and has to follow rows by the index
    // paths of the updates alone.
    QVariant elementForRow(TableView *, const IndexPath &path) override {
        // The reference matters: operator[] adds an empty entry for a new name, and the assignment
        // below stores the object in it.
        auto &element = elements[sections[path.section][path.row]];
        if (!element)
            element = make<Object>();
        return hasElements ? variantOf(element) : QVariant();
    }
    bool canMoveRow(TableView *, const IndexPath &) override { return canMove; }
    void moveRow(TableView *, const IndexPath &from, const IndexPath &to) override {
        // The row is taken out before it is put in, so the target counts in the list without it:
        // in a, b, c, d, moving 0 to 2 leaves b, c, d and then gives b, c, a, d.
        sections[to.section].insert(to.row, sections[from.section].takeAt(from.row));
    }
    bool canEditRow(TableView *, const IndexPath &) override { return hasMenus; }
    void commitEditing(TableView *table, EditingStyle, const IndexPath &path) override {
        // The name leaves the source before the table hears of it in the next line. The other way
        // round, the number of rows wouldn't fit the deletion.
        log << "delete " + sections[path.section].takeAt(path.row);
        table->deleteRows({path});
    }
    bool shouldHighlightRow(TableView *, const IndexPath &path) override {
        return !sections[path.section][path.row].contains('#');
    }
    void didSelectRow(TableView *, const IndexPath &path) override {
        log << "select " + sections[path.section][path.row];
    }
    void didDeselectRow(TableView *, const IndexPath &path) override {
        log << "deselect " + sections[path.section][path.row];
    }
    void fillContextMenu(TableView *, const IndexPath &path, QMenu &menu) override {
        if (hasMenus)
            menu.addAction("Star " + sections[path.section][path.row]);
    }
};

class TableViewTest : public InterfaceTest {
protected:
    // Replaces whatever was there by a single section. The table learns nothing of it until a test
    // calls an update or a reload.
    void fill(const QStringList &rows) { names->sections = {rows}; }
    // Appends, so that in a new fixture the name of each row is its index. Tests with thousands of
    // rows read positions off the names.
    void fill(int count) {
        for (int i = 0; i < count; ++i)
            names->sections[0] << QString::number(i);
    }
    // Only overwrites the pointer. A test that opens one table after another in a loop deletes the
    // former itself.
    TableView *open() {
        table = new TableView;
        table->setRowHeight(40);
        table->setDataSource(names);
        table->setDelegate(names);
        table->setGeometry(0, 0, 400, 400);
        show(table);
        return table;
    }
    /// What is on screen, from top to bottom.
    QStringList shown() const {
        // Keyed by the upper edge, which sorts the cells from top to bottom whatever the order of
        // the children. Two visible cells at the same height fail the test.
        std::map<int, QString> rows;
        const auto cells = table->viewport()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
        for (QWidget *widget : cells) {
            auto *cell = dynamic_cast<TableViewCell *>(widget);
            // Cells that are hidden or lie outside the viewport may still exist for reuse or
            // because they have the focus, and don't count. A row cut off at an edge does count.
            if (cell && cell->isVisible() && cell->geometry().intersects(table->viewport()->rect()))
                EXPECT_TRUE(rows.emplace(cell->y(), cell->text()).second) << "Two cells in one place";
        }
        QStringList texts;
        for (const auto &[y, text] : rows)
            texts << text;
        return texts;
    }
    // The table lies at 0, 0 in its window, so the tests use this point both for the viewport with
    // the mouse and for the window with swipes.
    QPoint centreOf(int row) const { return table->rectForRow({0, row}).center(); }
    void click(int row) { QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, centreOf(row)); }

    std::shared_ptr<Names> names = std::make_shared<Names>();
    TableView *table = nullptr;
};

TEST_F(TableViewTest, OnlyRowsInViewHaveCells) {
    fill(10'000);
    open();
    // 400 pixels hold 10 rows of 40, so opening may ask for no more than these.
    EXPECT_EQ(names->asked, 10);
    // 4000 begins exactly at row 100 and shows 10 rows, while 7 cuts off the first and the last
    // and shows 11. 399'600 is the very end: 10'000 rows of 40, less the 400 in view.
    for (int place : {7, 4000, 399'600, 0}) {
        table->verticalScrollBar()->setValue(place);
        const int first = place / 40;
        EXPECT_EQ(shown().first(), QString::number(first));
        EXPECT_EQ(shown().size(), place % 40 ? 11 : 10);
    }
    // Four places far apart were shown, about 40 rows together. Staying at 25 children or fewer
    // takes reuse of the cells that have left the view.
    EXPECT_LE(table->viewport()->findChildren<QWidget *>(QString(), Qt::FindDirectChildrenOnly).size(), 25);
}

// Deletions and the start of a move name rows as they were before the update; insertions and the
// end of a move name them as they are after it. Updates that don't fit the source have to end in a
// full reload, not in wrong rows.
TEST_F(TableViewTest, UpdatesArriveWhereTheyWereNamed) {
    struct Case {
        const char *name;
        QStringList after;
        std::function<void(TableView *)> update;
        // Set where the named rows contradict the source, so that the table is expected to ask for
        // every row again.
        bool isReload = false;
    };
    const Case cases[] = {
        {"insert at both ends", {"x", "a", "b", "c", "d", "y"},
            [](auto *t) {
                t->insertRows({{0, 0}, {0, 5}});
            }},
        {"delete two", {"b", "d"},
            [](auto *t) {
                t->deleteRows({{0, 0}, {0, 2}});
            }},
        {"move down", {"b", "c", "a", "d"},
            [](auto *t) {
                t->moveRow({0, 0}, {0, 2});
            }},
        {"move up", {"d", "a", "b", "c"},
            [](auto *t) {
                t->moveRow({0, 3}, {0, 0});
            }},
        {"all at once", {"d", "x", "b", "c"},
            [](auto *t) {
                // The order of the calls doesn't matter within one update. Of a, b, c, d the old
                // row 0 (a) goes, the old row 3 (d) comes to 0 and x is new at 1; b and c fill the
                // rest: d, x, b, c.
                t->performUpdates([t] {
                    t->insertRows({{0, 1}});
                    t->deleteRows({{0, 0}});
                    t->moveRow({0, 3}, {0, 0});
                });
            }},
        {"everything", {},
            [](auto *t) {
                t->deleteRows({{0, 0}, {0, 1}, {0, 2}, {0, 3}});
            }},
        {"too many", {"a", "b", "c", "d", "x"},
            [](auto *t) {
                // The source has grown from 4 rows to 5, but two insertions are named.
                t->insertRows({{0, 4}, {0, 5}});
            },
            true},
        {"out of range", {"a", "b", "c", "d", "x"},
            [](auto *t) {
                // The count would fit, 4 and 1 make 5, but there is no row 17 among them.
                t->insertRows({{0, 17}});
            },
            true},
        {"wrong section", {"a", "b"},
            [](auto *t) {
                // The source did lose two rows, but in section 0; section 3 doesn't exist.
                t->deleteRows({{3, 0}, {3, 1}});
            },
            true},
    };
    for (const auto &[name, after, update, isReload] : cases) {
        SCOPED_TRACE(name);
        fill({"a", "b", "c", "d"});
        open();
        // Forgets the four rows asked for on opening, so that only the update is counted.
        names->asked = 0;
        fill(after);
        update(table);
        settle();
        EXPECT_EQ(shown(), after);
        // Only x and y are new names. Rows that stay or move must keep their cells, so a fitting
        // update asks for just these, and a deletion for none.
        const qsizetype added = after.count("x") + after.count("y");
        EXPECT_EQ(names->asked, isReload ? after.size() : added);
        delete table;
    }
}

// The updates turn a, b, c, d into x, d, a, b. The chosen b goes from 1 to 3 and d from 3 to 1,
// which has to work with and without elements.
TEST_F(TableViewTest, TheSelectionFollowsItsElements) {
    for (bool hasElements : {true, false}) {
        SCOPED_TRACE(hasElements);
        names->hasElements = hasElements;
        fill({"a", "b", "c", "d"});
        open();
        table->setAllowsMultipleSelection(true);
        table->selectRow({0, 1});
        table->selectRow({0, 3});
        fill({"x", "d", "a", "b"});
        table->performUpdates([this] {
            table->insertRows({{0, 0}});
            table->deleteRows({{0, 2}});
            table->moveRow({0, 3}, {0, 1});
        });
        EXPECT_EQ(table->indexPathsForSelectedRows(), (IndexPaths{{0, 1}, {0, 3}}));
        EXPECT_TRUE(table->cellForRow({0, 1})->isSelected());
        // A reload names no rows, so only elements can tell where a chosen one went. Here b is
        // found at 0, and d drops out of the selection.
        if (hasElements) {
            fill({"b", "a"});
            table->reloadData();
            EXPECT_EQ(table->indexPathsForSelectedRows(), (IndexPaths{{0, 0}}));
            fill({"b", "a", "d"}); // One that had gone is another now.
            table->reloadData();
            EXPECT_EQ(table->indexPathsForSelectedRows(), (IndexPaths{{0, 0}}));
        }
        delete table;
    }
}

// A cell whose text field has the focus must outlast scrolling and reloads, or the user would lose
// what is half typed.
TEST_F(TableViewTest, ACellInUseIsNeitherReusedNorTakenAway) {
    fill(1000);
    names->sections[0][2] = "_name";
    open();
    auto *cell = table->cellForRow({0, 2});
    cell->accessoryView()->setFocus();
    QTest::keyClicks(cell->accessoryView(), "half a w");

    // This begins at row 500, far from row 2, whose cell would otherwise be free for reuse.
    table->verticalScrollBar()->setValue(20'000);
    EXPECT_EQ(table->cellForRow({0, 2}), cell);
    table->verticalScrollBar()->setValue(0);
    names->sections[0].prepend("new");
    table->reloadData();
    // The new first row has moved "_name" from 2 to 3, and its cell with it.
    EXPECT_EQ(table->cellForRow({0, 3}), cell);
    EXPECT_EQ(shown().mid(0, 4), (QStringList{"new", "0", "1", "_name"}));
    EXPECT_EQ(static_cast<TextField *>(cell->accessoryView())->text(), "half a w");
    EXPECT_TRUE(cell->accessoryView()->hasFocus());

    // Once it is let go, it shows what the source says.
    names->asked = 0;
    // Taking the focus from the field ends the exception for this cell, and the table asks for
    // this one row again.
    table->setFocus();
    settle(0);
    EXPECT_EQ(names->asked, 1);

    // Its element goes: so does the cell.
    table->cellForRow({0, 3})->accessoryView()->setFocus();
    names->sections[0].removeAt(3);
    table->reloadData();
    EXPECT_EQ(shown().mid(0, 4), (QStringList{"new", "0", "1", "3"}));
}

// The deleted row and the new one have the same place and the same kind of cell. Reuse would be
// tempting, but would show the half typed text under another name.
TEST_F(TableViewTest, WhatIsTypedIntoADeletedRowTurnsUpInNoOther) {
    fill({"a", "_name", "b"});
    open();
    auto *field = static_cast<TextField *>(table->cellForRow({0, 1})->accessoryView());
    field->setFocus();
    QTest::keyClicks(field, "half a w");
    names->sections[0] = {"a", "_other", "b"};
    table->performUpdates([this] {
        table->deleteRows({{0, 1}});
        table->insertRows({{0, 1}});
    });
    settle();
    EXPECT_EQ(shown(), (QStringList{"a", "_other", "b"}));
    EXPECT_FALSE(field->isVisible() || field->hasFocus());
    // The keyboard goes on where it was.
    EXPECT_TRUE(table->hasFocus());
    // The keyboard has gone on to b, which followed the deleted row, and not to the new "_other"
    // that took its index.
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, (QStringList{"select b"}));
}

TEST_F(TableViewTest, AfterADeletionTheKeyboardGoesOnFromTheSamePlace) {
    fill(100);
    open();
    table->setFocus();
    for (int i = 0; i < 5; ++i)
        QTest::keyClick(table, Qt::Key_Down);
    QTest::keyClick(table, Qt::Key_Delete);
    QTest::keyClick(table, Qt::Key_Delete); // Nothing that wasn't chosen.
    // "6" has moved up to index 5, where "5" was. Down has to stop at it and not skip to "7".
    QTest::keyClick(table, Qt::Key_Down);
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, (QStringList{"delete 5", "select 6"}));
}

TEST_F(TableViewTest, ADragGoesOnThroughAReload) {
    fill({"a", "~level", "b"});
    open();
    auto *slider = static_cast<Slider *>(table->cellForRow({0, 1})->accessoryView());
    // Places are given in the slider's own coordinates, so they still hit it after the reload has
    // moved its row down by 40.
    QTest::mousePress(slider, Qt::LeftButton, {}, {50, 20});
    fill({"x", "a", "~level", "b"});
    table->reloadData();
    EXPECT_TRUE(slider->isTracking());
    QTest::mouseMove(slider, {150, 20});
    // Read before the release, to show that the slider followed the finger during the drag.
    const double value = slider->value();
    QTest::mouseRelease(slider, Qt::LeftButton, {}, {150, 20});
    EXPECT_GT(value, 0.5);
    EXPECT_EQ(shown(), (QStringList{"x", "a", "~level", "b"}));
}

TEST_F(TableViewTest, WhatTheUserLooksAtStaysWhenRowsComeAbove) {
    fill(1000);
    open();
    // Row 100 begins at 4000, so it is the first in view, cut off by 10 pixels. One row more above
    // it has to shift the position by 40, to 4050.
    table->verticalScrollBar()->setValue(4010);
    names->sections[0].insert(3, "new");
    table->insertRows({{0, 3}});
    settle();
    EXPECT_EQ(shown().first(), "100");
    EXPECT_EQ(table->verticalScrollBar()->value(), 4050);
}

TEST_F(TableViewTest, ClicksAndKeysChoose) {
    fill({"a", "b", "c"});
    open();
    click(0);
    click(2);
    // With single selection the old row is deselected before the new one is selected.
    EXPECT_EQ(names->log, (QStringList{"select a", "deselect a", "select c"}));
    names->log.clear();
    table->setFocus();
    // The keyboard goes on from the row last clicked, so Up leads from c to b.
    QTest::keyClick(table, Qt::Key_Up);
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, (QStringList{"deselect c", "select b"}));
    names->log.clear();
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(names->log, (QStringList{"delete b"}));
    // A press that is moved away, chooses nothing.
    drag(table->viewport(), centreOf(0), centreOf(1));
    EXPECT_EQ(names->log.size(), 1);

    table->setAllowsMultipleSelectionDuringEditing(true);
    table->setEditing(true);
    // Two rows are left, a and c. Ctrl+A chooses both, and a click while editing with multiple
    // selection takes a out again.
    QTest::keyClick(table, Qt::Key_A, Qt::ControlModifier);
    click(0);
    EXPECT_EQ(table->indexPathsForSelectedRows(), (IndexPaths{{0, 1}}));
}

TEST_F(TableViewTest, KeysActOnNoRowThatNobodyHasSeen) {
    fill({"a", "b"});
    open();
    // With this reason no focus frame is shown yet. The first Return only makes it visible, and
    // the second one chooses.
    table->setFocus(Qt::OtherFocusReason);
    QTest::keyClick(table, Qt::Key_Delete);
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, QStringList());
    EXPECT_TRUE(table->showsFocus());
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, (QStringList{"select a"}));
    // Held too long.
    QKeyEvent again(QEvent::KeyPress, Qt::Key_Return, {}, QString(), true);
    QApplication::sendEvent(table, &again);
    EXPECT_EQ(names->log.size(), 1);
}

TEST_F(TableViewTest, KeysActOnTheHighlightedRow) {
    fill({"a", "b", "c", "d", "#e"});
    open();
    table->setFocus();
    // Clears the log first, so the result tells what this one key did; an empty string means
    // nothing was deleted.
    const auto remove = [&](Qt::Key key) {
        names->log.clear();
        QTest::keyClick(table, key);
        return names->log.join(',');
    };
    click(4);
    // Five rows of 40 end at 200, so 390 is empty space.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, {200, 390}); // Below all rows.
    EXPECT_EQ(remove(Qt::Key_Delete), "") << "none was chosen";
    click(1);
    // "#e" can't be chosen, so b stays selected and is what Delete removes. Backspace isn't a key
    // for deleting.
    click(4);
    EXPECT_EQ(remove(Qt::Key_Backspace), "");
    EXPECT_EQ(remove(Qt::Key_Delete), "delete b");
    // As the list of bookmarks does while it plays.
    click(0);
    // Rows are now a, c, d and #e. The selection is moved by code while no focus frame is shown,
    // so Delete goes by the selection and takes c.
    table->selectRow({0, 1});
    EXPECT_EQ(remove(Qt::Key_Delete), "delete c");
    // The user sees where the keyboard is.
    click(0);
    // Home makes the keyboard's place visible at a. From then on this counts, and a selection set
    // by code no longer draws Delete to d.
    QTest::keyClick(table, Qt::Key_Home);
    table->selectRow({0, 1});
    EXPECT_EQ(remove(Qt::Key_Delete), "delete a");
}

TEST_F(TableViewTest, TheKeyboardComesBackToARowInView) {
    fill(100);
    open();
    // Something to take the focus away from the table. It is on the stack and so is destroyed
    // before the window that is its parent.
    QWidget other(window.get());
    other.show();
    table->setFocus(Qt::TabFocusReason);
    QTest::keyClick(table, Qt::Key_End);
    other.setFocus();
    table->scrollToRow({0, 0}, TableView::Scroll::Nearest, false);
    table->setFocus(Qt::TabFocusReason);
    EXPECT_TRUE(shown().contains("99"));
    // Another window had it, and the mouse has scrolled the list before.
    table->scrollToRow({0, 0}, TableView::Scroll::Nearest, false);
    QFocusEvent comesBack(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
    // Coming back to the window must not scroll the list: row 0 stays in view although the
    // keyboard is at 99.
    QApplication::sendEvent(table, &comesBack);
    EXPECT_TRUE(shown().contains("0"));
    // Meanwhile the user was shown another.
    other.setFocus();
    table->goOnFrom({0, 50});
    table->setFocus(Qt::TabFocusReason);
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_EQ(names->log, (QStringList{"select 50"}));
    // A press hits what the user sees.
    other.setFocus();
    table->scrollToRow({0, 0}, TableView::Scroll::Nearest, false);
    // The press also brings the focus. If that scrolled to the keyboard's row 50 first, the click
    // would hit another row than the one seen.
    click(1);
    EXPECT_EQ(names->log.last(), "select 1");
    // A low window shows where a row begins.
    table->resize(table->width(), 20);
    table->scrollToRow({0, 50}, TableView::Scroll::Nearest, false);
    // At 20 pixels the window is lower than a row of 40, which can't fit. Then its upper edge has
    // to be in view, not its lower one.
    EXPECT_EQ(table->cellForRow({0, 50})->y(), 0);
}

TEST_F(TableViewTest, KeysActOnTheRowWhoseControlWasPressed) {
    fill({"a", "b", "~c", "d"});
    open();
    click(0);
    // Row 0 is selected, but the press on the slider has moved the keyboard to its row, so Delete
    // takes "~c".
    QTest::mouseClick(table->cellForRow({0, 2})->accessoryView(), Qt::LeftButton);
    names->log.clear();
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(names->log, (QStringList{"delete ~c"}));
}

TEST_F(TableViewTest, AReloadTurnsNoPressOrKeyOnAnotherElement) {
    fill({"a", "b", "c"});
    open();
    const QPoint place = centreOf(1);
    QTest::mousePress(table->viewport(), Qt::LeftButton, {}, place);
    fill({"new", "a", "b", "c"});
    table->reloadData();
    // The point is the same, but a has come to lie under it. Neither a nor the pressed b may be
    // chosen.
    QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, place);
    EXPECT_TRUE(names->log.isEmpty());
    table->setFocus();
    QTest::keyClick(table, Qt::Key_Delete);
    // The press had put the keyboard on b, which the reload moved from 1 to 2.
    EXPECT_EQ(names->log, (QStringList{"delete b"}));
    fill({"c"}); // What the keyboard was on has gone.
    table->reloadData();
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(names->log.size(), 1);
}

TEST_F(TableViewTest, AReloadWithinAnUpdateWins) {
    fill({"a", "b", "c"});
    open();
    // The deletion alone would fit the count, 3 less 1 is 2, and would leave b, c. Only the reload
    // can bring the order c, b.
    table->performUpdates([this] {
        fill({"c", "b"});
        table->deleteRows({{0, 0}});
        table->reloadData();
    });
    EXPECT_EQ(shown(), (QStringList{"c", "b"}));
}

TEST_F(TableViewTest, RowsMoveByKeyboardAndByTheirGrip) {
    fill({"a", "b", "c", "d"});
    names->canMove = true;
    open();
    table->setEditing(true);
    table->setFocus();
    Announcements heard;
    QTest::keyClick(table, Qt::Key_Down, Qt::AltModifier);
    // The place is read out counting from 1, so index 1 is "2 of 4".
    EXPECT_EQ(heard.take(), QStringList{"a, 2 of 4"});
    EXPECT_EQ(names->sections[0], (QStringList{"b", "a", "c", "d"}));
    settle();
    EXPECT_EQ(shown(), names->sections[0]);

    // The grip is at the right edge of the 400 pixels, and shows since the table is editing and
    // the source allows moves.
    const QPoint grip(380, centreOf(0).y());
    QTest::mousePress(table->viewport(), Qt::LeftButton, {}, grip);
    // 85 pixels down from the middle of row 0 is within row 2, which spans 80 to 120.
    QTest::mouseMove(table->viewport(), grip + QPoint(0, 85));
    EXPECT_EQ(shown(), (QStringList{"a", "c", "b", "d"})); // Others make room.
    // During the drag only the cells move. The source is changed once, on release.
    EXPECT_EQ(names->sections[0], (QStringList{"b", "a", "c", "d"}));
    QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, grip + QPoint(0, 85));
    EXPECT_EQ(names->sections[0], (QStringList{"a", "c", "b", "d"}));
    EXPECT_EQ(shown(), names->sections[0]);

    // Escape puts it back.
    QTest::mousePress(table->viewport(), Qt::LeftButton, {}, grip);
    QTest::mouseMove(table->viewport(), grip + QPoint(0, 85));
    // The release that follows must find no drag to finish, or the row would move after all.
    QTest::keyClick(table, Qt::Key_Escape);
    QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, grip + QPoint(0, 85));
    EXPECT_EQ(shown(), (QStringList{"a", "c", "b", "d"}));
}

TEST_F(TableViewTest, AFingerScrollsWithoutPressing) {
    fill(1000);
    open();
    swipe({100, 300}, {100, 100});
    const int lifted = table->verticalScrollBar()->value();
    // The list follows the finger by the 200 pixels it went up; the tolerance leaves room for the
    // start of the gesture.
    EXPECT_NEAR(lifted, 200, 12);
    settle();
    EXPECT_GT(table->verticalScrollBar()->value(), lifted + 50); // It was thrown.
    EXPECT_TRUE(names->log.isEmpty());

    table->verticalScrollBar()->setValue(0);
    settle();
    // A finger that slips by one pixel still taps. 100 is within row 2, from 80 to 120.
    swipe({100, 100}, {101, 100});
    EXPECT_EQ(names->log, (QStringList{"select 2"}));
    // Also at the edge, where the mouse can drag what shows the list's place.
    swipe({395, 60}, {395, 60});
    EXPECT_EQ(names->log.last(), "select 1");
    EXPECT_EQ(table->verticalScrollBar()->value(), 0);
}

TEST_F(TableViewTest, APressOnlyStopsAListThatWasThrown) {
    fill(1000);
    for (QString &name : names->sections[0])
        name = "_" + name;
    open();
    // Both a tap on the row and one on its text field may do no more than stop the list: no
    // selection, no focus, and no further movement after settle().
    for (const int x : {100, 380}) { // The row, and the field in it.
        swipe({100, 300}, {100, 100});
        settle(0.1);
        const int thrown = table->verticalScrollBar()->value();
        swipe({x, 200}, {x, 200});
        EXPECT_EQ(table->verticalScrollBar()->value(), thrown);
        settle();
        EXPECT_EQ(table->verticalScrollBar()->value(), thrown);
        EXPECT_TRUE(names->log.isEmpty());
        EXPECT_FALSE(dynamic_cast<TextField *>(QApplication::focusWidget()));
    }
    // The list is at rest now, so the same tap chooses a row.
    swipe({100, 200}, {100, 200});
    EXPECT_EQ(names->log.size(), 1);
}

TEST_F(TableViewTest, ATouchPadScrollsAsFarAsTheFingersGo) {
    fill(100);
    open();
    // Each event is sent ten times. Real pixel distances count as they are, 10 times 7 is 70.
    // Without them, ten turns of 4 give 5 pixels, half a pixel each, so fractions have to add up.
    // A full notch of 120 counts as 60 pixels, even if the event also names pixels.
    const struct {
        const char *name;
        QPoint pixels, turn;
        Qt::ScrollPhase phase;
        int expected;
    } cases[] = {
        {"Wayland", {0, -7}, {0, -84}, Qt::ScrollUpdate, 70},
        {"X11", {0, -7}, {0, -60}, Qt::NoScrollPhase, 70},
        {"X11, slowly", {}, {0, -4}, Qt::NoScrollPhase, 5},
        {"a wheel", {0, -15}, {0, -120}, Qt::NoScrollPhase, 10 * 3 * 20},
    };
    for (const auto &[name, pixels, turn, phase, expected] : cases) {
        table->verticalScrollBar()->setValue(0);
        for (int i = 0; i < 10; ++i) {
            const QPointF place(200, 200);
            QWheelEvent event(
                place, table->viewport()->mapToGlobal(place), pixels, turn, {}, {}, phase, false);
            QApplication::sendEvent(table->viewport(), &event);
        }
        EXPECT_EQ(table->verticalScrollBar()->value(), expected) << name;
    }
}

TEST_F(TableViewTest, AWheelScrollsAlsoOverTheIndicator) {
    fill(100);
    open();
    // The indicator is a child of the table and not of the viewport, so the event has to reach the
    // list from there. If no indicator is found, the position stays 0 and the test fails.
    for (QObject *child : table->children()) {
        if (dynamic_cast<ScrollIndicator *>(child)) {
            QWheelEvent turn({5, 200}, {}, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
            QApplication::sendEvent(child, &turn);
        }
    }
    EXPECT_EQ(table->verticalScrollBar()->value(), 3 * 20);
}

TEST_F(TableViewTest, AFingerOnASliderDragsItOrScrolls) {
    fill(1000);
    names->sections[0][2] = "~level";
    open();
    auto *slider = static_cast<Slider *>(table->cellForRow({0, 2})->accessoryView());
    // Maps anew on each call, because the slider moves with the list.
    const auto at = [&](int x) { return slider->mapTo(window.get(), QPoint(x, 20)); };
    // Straight up: the list scrolls, and the slider under the finger keeps its value.
    swipe(at(100), at(100) - QPoint(0, 60));
    EXPECT_EQ(slider->value(), 0);
    settle();
    EXPECT_GT(table->verticalScrollBar()->value(), 40);

    table->verticalScrollBar()->setValue(0);
    settle();
    // The way goes 91 pixels right and 200 down. Having begun on the thumb it drags the slider all
    // the same, and the list stays.
    swipe(at(9), at(100) + QPoint(0, 200)); // From the thumb on.
    EXPECT_GT(slider->value(), 0.3);
    EXPECT_EQ(table->verticalScrollBar()->value(), 0);
}

TEST_F(TableViewTest, ASwipedRowShowsItsDeleteButton) {
    fill({"a", "b", "c"});
    open();
    swipe(centreOf(1), centreOf(1) - QPoint(150, 0));
    EXPECT_TRUE(names->log.isEmpty());
    // The swipe to the left uncovers the button at the right edge, so it is looked for at 370 of
    // 400.
    auto *button = window->childAt(370, centreOf(1).y());
    ASSERT_TRUE(dynamic_cast<Button *>(button));
    QTest::mouseClick(button, Qt::LeftButton);
    settle();
    EXPECT_EQ(names->log, (QStringList{"delete b"}));
    EXPECT_EQ(shown(), (QStringList{"a", "c"}));

    // The next swipe may come while one that was too short closes.
    swipe(centreOf(0), centreOf(0) - QPoint(20, 0));
    // Stops in the middle of the closing of row 0, so that the second swipe begins while the first
    // is still animated.
    settle(0.05);
    swipe(centreOf(1), centreOf(1) - QPoint(150, 0));
    settle();
    EXPECT_FALSE(dynamic_cast<Button *>(window->childAt(370, centreOf(0).y())));
    EXPECT_TRUE(dynamic_cast<Button *>(window->childAt(370, centreOf(1).y())));
}

TEST_F(TableViewTest, HoldingARowOpensItsMenu) {
    fill({"a", "b", "c"});
    open();
    // The last argument keeps the finger down until lift(), so the menu opens during the touch.
    swipe(centreOf(1), centreOf(1), true);
    settle();
    // A QPointer, as the menu may be deleted once closed; it then reads as null instead of
    // dangling.
    QPointer menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    // The source adds only "Star b". The second entry, the last, comes from the table, as
    // canEditRow() allows editing.
    ASSERT_EQ(menu->actions().size(), 2);
    EXPECT_EQ(menu->actions().front()->text(), "Star b");
    // The list changes beneath the menu: what it names has gone.
    fill({"a", "c"});
    table->reloadData();
    menu->actions().back()->trigger();
    EXPECT_TRUE(names->log.isEmpty());
    menu->close();
    lift(centreOf(1));

    // The finger may tremble, and chooses nothing before it is lifted.
    swipe(centreOf(1), centreOf(1), true);
    settle();
    menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    // The touch goes to the window, so the centre of the first entry is mapped from the menu by
    // way of the screen.
    const QPoint first =
        window->mapFromGlobal(menu->mapToGlobal(menu->actionGeometry(menu->actions().front()).center()));
    for (int i = 0; i < 10; ++i)
        QTest::touchEvent(window.get(), finger()).move(0, first + QPoint(i, 0), window.get());
    lift(first);
    EXPECT_TRUE(menu && menu->isVisible());
    menu->close();

    // A row without one is still chosen.
    names->hasMenus = false;
    swipe(centreOf(1), centreOf(1), true);
    settle();
    lift(centreOf(1));
    EXPECT_EQ(names->log, (QStringList{"select c"}));
}

TEST_F(TableViewTest, TabGoesThroughTheControlsOfTheRow) {
    fill({"a", "~1", "~2", "b"});
    open();
    auto *after = new Button("After");
    after->move(500, 0);
    show(after);
    table->setFocus(Qt::TabFocusReason);
    QTest::keyClick(table, Qt::Key_Down);
    QTest::keyClick(table, Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), table->cellForRow({0, 1})->accessoryView());
    // The list takes the focus back and moves on by a row at once, so the next Tab reaches the
    // slider of row 2.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down); // A slider leaves this to the list.
    EXPECT_TRUE(table->hasFocus());
    QTest::keyClick(table, Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), table->cellForRow({0, 2})->accessoryView());
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), after);
    // Going backwards leads to the list itself and not into a control of its row.
    QTest::keyClick(after, Qt::Key_Backtab);
    EXPECT_TRUE(table->hasFocus());
}

// A screen reader is silent at what has the keyboard already.
TEST_F(TableViewTest, TheKeyboardGoesToAnotherCell) {
    fill(100);
    open();
    table->setFocus(Qt::TabFocusReason);
    int row = 0;
    // Each key with the row it has to lead to. A page is 400 / 40 = 10 rows, so PageDown goes from
    // 0 to 10.
    for (const auto &[key, next] :
        {std::pair(Qt::Key_PageDown, 10), {Qt::Key_End, 99}, {Qt::Key_Home, 0}, {Qt::Key_End, 99}}) {
        const QWidget *before = table->cellForRow({0, row});
        QTest::keyClick(table, key);
        row = next;
        ASSERT_TRUE(table->cellForRow({0, row})) << row;
        EXPECT_NE(table->cellForRow({0, row}), before) << row;
    }
}

// It would take a reused cell for the row that has come to it.
TEST_F(TableViewTest, AReloadLeavesEachRowItsCell) {
    fill({"a", "b", "c"});
    open();
    const auto *before = table->cellForRow({0, 0});
    table->reloadData();
    EXPECT_EQ(table->cellForRow({0, 0}), before);

    table->setFocus(Qt::TabFocusReason);
    fill({"x", "a", "b", "c"});
    // Now a is at 1, and the cell has to go there with it.
    table->reloadData();
    EXPECT_EQ(table->cellForRow({0, 1}), before) << "the keyboard's row has moved";
    // At the next row, a reader would be silent if that had the gone one's cell.
    const auto *gone = table->cellForRow({0, 1});
    fill({"x", "b", "c"});
    table->reloadData();
    // Index 1 now belongs to b, which must not get the cell of the deleted a.
    EXPECT_NE(table->cellForRow({0, 1}), gone);
}

TEST_F(TableViewTest, SaysWhatAKeyHasTicked) {
    fill({"a", "b"});
    open();
    table->setFocus(Qt::TabFocusReason);
    // Listens only while the one key is pressed, so what was said on the way to the row doesn't
    // mix in.
    const auto heardAfter = [&](Qt::Key key) {
        Announcements heard;
        QTest::keyClick(table, key);
        return heard.take();
    };
    table->setAllowsMultipleSelectionDuringEditing(true);
    table->setEditing(true);
    QTest::keyClick(table, Qt::Key_Down);
    EXPECT_EQ(heardAfter(Qt::Key_Space), QStringList{"Checked"});
    EXPECT_EQ(heardAfter(Qt::Key_Space), QStringList{"Not checked"});
}

TEST_F(TableViewTest, AScreenReaderFindsEveryRowAndTheControlsInside) {
    fill(1000);
    names->sections[0][2] = "~level";
    open();
    auto *list = QAccessible::queryAccessibleInterface(table);
    // All rows are counted, though only those near the view have cells.
    ASSERT_EQ(list->childCount(), 1000);
    auto *row = list->child(2);
    EXPECT_EQ(row->text(QAccessible::Name), "~level");
    EXPECT_EQ(row->parent(), list);
    ASSERT_EQ(row->childCount(), 1);
    EXPECT_EQ(row->child(0)->role(), QAccessible::Slider);

    // Row 700 begins at 28'000, far below the view. It has to give its name without a cell on
    // screen.
    auto *hidden = list->child(700);
    EXPECT_EQ(hidden->text(QAccessible::Name), "700");
    EXPECT_TRUE(hidden->state().offscreen);
    EXPECT_EQ(list->indexOfChild(hidden), 700);
    // It stays the same thing wherever its row goes.
    names->sections[0].prepend("new");
    table->insertRows({{0, 0}});
    settle();
    EXPECT_EQ(hidden->text(QAccessible::Name), "700");
    EXPECT_EQ(list->indexOfChild(hidden), 701);
    // Pressing by way of accessibility chooses the row like a click and also brings it into view.
    hidden->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(names->log, (QStringList{"select 700"}));
    EXPECT_TRUE(list->child(701)->state().selected);
    EXPECT_FALSE(list->child(701)->state().offscreen);
}

} // namespace
