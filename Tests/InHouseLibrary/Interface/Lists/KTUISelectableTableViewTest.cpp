/*
 * Checks that a selection belongs to elements and not to row numbers. The fixture shows a sorted
 * array of 0 to 99, so at first each row number equals its element; the tests then change the
 * array, search or leave selecting, and compare the chosen elements, the title and the marks on
 * the cells. Changes to the array reach the screen only after settle(), so each is followed by one
 * before the rows are read.
 */
#include "InHouseLibrary/Interface/Lists/KTUISelectableTableView.h"

#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "Platform/Interface/NavigationController.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QScrollBar>

namespace {

class Screen : public KTUISelectableTableView {
public:
    int searches = 0;

    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        // The message row has no element in rows(), so the base class has to make its cell.
        if (showsMessageAt(path))
            return KTUISelectableTableView::cellForRow(table, path);
        auto *cell = table->dequeue(u"Cell"_s);
        cell->setText(rows().at(path.row).toString());
        return cell;
    }

protected:
    // Takes the place of the real search and only counts the requests, so the results stay those
    // given to showSearchElements.
    void updateSearchResults() override { ++searches; }
};

class KTUISelectableTableViewTest : public InterfaceTest {
protected:
    // `array` and `screen` have initializers of their own and exist before this body runs.
    KTUISelectableTableViewTest() {
        for (int number = 0; number < 100; ++number)
            array->addObject(number);
        screen->displayArrayForKeyPath(KTNSSortedArrayArrayKey, array);
        window->setRootViewController(make<NavigationController>(screen));
        settle();
    }
    // The place is looked up anew for each click, since rows shift as the array changes. The row's
    // centre has to be in sight.
    void click(int row) {
        auto *table = screen->tableView();
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow({0, row}).center());
        settle();
    }
    bool isMarked(int row) { return screen->tableView()->cellForRow({0, row})->isSelected(); }

    const std::shared_ptr<KTNSSortedArray> array = make<KTNSSortedArray>();
    const std::shared_ptr<Screen> screen = make<Screen>();
};

} // namespace

TEST_F(KTUISelectableTableViewTest, WhatIsChosenStaysChosenWhereverItGoes) {
    screen->setTitle(u"Numbers"_s);
    screen->setSelecting(true);
    // Clicked as 3, 1, 5 but reported as 1, 3, 5: the selection comes in the order of the list,
    // not of the clicks.
    for (int row : {3, 1, 5})
        click(row);
    EXPECT_EQ(screen->selectedElementsArray(), (QVariantList{1, 3, 5}));
    EXPECT_EQ(screen->navigationItem()->title(), u"3 selected"_s);

    // The rows become -1, 0, 1, 2, 4, 5, so 1 is now at row 2 and 5 still at row 5. The removed 3
    // leaves the selection too.
    array->addObject(-1);
    array->removeObject(3);
    settle();
    EXPECT_EQ(screen->selectedElementsArray(), (QVariantList{1, 5}));
    EXPECT_EQ(screen->navigationItem()->title(), u"2 selected"_s);
    EXPECT_TRUE(isMarked(2) && isMarked(5));
    EXPECT_FALSE(isMarked(1) || isMarked(3) || isMarked(4));

    // 3 isn't chosen when it comes back.
    array->addObject(3);
    settle();
    EXPECT_FALSE(isMarked(4));
    // Row 2 holds 1, which is let go. Only 5 remains chosen, now at row 6 because 3 is back.
    click(2);
    EXPECT_EQ(screen->navigationItem()->title(), u"1 selected"_s);

    // Leaving hides the selection without forgetting it: nothing is marked or reported, yet the 5
    // is marked again on return.
    screen->setSelecting(false);
    EXPECT_EQ(screen->navigationItem()->title(), u"Numbers"_s);
    EXPECT_FALSE(isMarked(6));
    EXPECT_TRUE(screen->selectedElementsArray().isEmpty());
    screen->setSelecting(true);
    EXPECT_TRUE(isMarked(6));
}

TEST_F(KTUISelectableTableViewTest, ASearchSharesTheSelection) {
    auto *bar = screen->tableView()->verticalScrollBar();
    bar->setValue(500);
    screen->setSelecting(true);
    screen->addElementsToSelection({7});
    screen->showSearchElements({20, 21, 22});
    settle();
    EXPECT_EQ(screen->tableView()->numberOfRows(0), 3);
    // Adds the three found to the 7, which the search doesn't show, and so makes 4.
    screen->selectAllAction();
    EXPECT_EQ(screen->selectionCount(), 4);
    EXPECT_TRUE(isMarked(0) && isMarked(2));

    // The screen asks for one new search. Until results come, it drops 21 by itself from the rows
    // and from the selection.
    array->removeObject(21);
    settle();
    EXPECT_EQ(screen->searches, 1);
    EXPECT_EQ(screen->rows(), (QVariantList{20, 22}));
    EXPECT_EQ(screen->selectedElementsArray(), (QVariantList{7, 20, 22}));
    // First lets go of the chosen rows in sight, 20 and 22; the hidden 7 takes a second call.
    screen->selectNoneAction();
    EXPECT_EQ(screen->selectedElementsArray(), QVariantList{7});
    screen->selectNoneAction();
    EXPECT_EQ(screen->selectionCount(), 0) << "with none shown, all the others go";

    // The whole list returns without 21, at the scroll position it had before the search.
    screen->dismissSearch();
    settle();
    EXPECT_EQ(screen->rows().size(), 99);
    EXPECT_EQ(bar->value(), 500);
}

TEST_F(KTUISelectableTableViewTest, AnEmptyListSaysSoAndNothingMore) {
    screen->setCanShowNoElementsMessageCell(true);
    screen->setSelecting(true);
    array->removeAllObjects();
    settle();
    ASSERT_EQ(screen->tableView()->numberOfRows(0), 1);
    EXPECT_EQ(screen->tableView()->cellForRow({0, 0})->text(), u"Nothing here"_s);
    // The message row is no element, so neither a click nor selecting all may choose it.
    click(0);
    screen->selectAllAction();
    EXPECT_EQ(screen->selectionCount(), 0);
    array->addObject(1);
    settle();
    EXPECT_EQ(screen->rows(), QVariantList{1});
    EXPECT_EQ(screen->tableView()->cellForRow({0, 0})->text(), u"1"_s);
}

TEST_F(KTUISelectableTableViewTest, ASwipeDoesntBeginSelecting) {
    // The row's centre is mapped to the window, since the swipe is given in its coordinates.
    const QPoint row = screen->tableView()->viewport()->mapTo(
        window.get(), screen->tableView()->rectForRow({0, 2}).center());
    swipe(row, row - QPoint(150, 0));
    settle();
    // The state is a set of flags: a swipe sets the one for editing without starting selection,
    // and after the end none is left.
    EXPECT_TRUE(screen->state() & KTUISelectableTableView::State::Editing);
    EXPECT_FALSE(screen->isSelecting());
    screen->tableView()->endRowEditing();
    settle();
    EXPECT_EQ(screen->state(), 0u);
}
