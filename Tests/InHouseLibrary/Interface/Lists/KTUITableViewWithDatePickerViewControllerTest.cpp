/*
 * Checks a table that opens a date picker as an extra row below a date. There are two ways to
 * count rows: shown paths include the picker's row, model paths don't. Screen's overrides work on
 * model paths, while the table and the helpers click() and cell() use shown ones; the base class
 * translates between them. A click or key opens the picker, a date chosen there goes to the cell
 * through setDate, and moves, deletions and reloads must leave both counts in step.
 */
#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"

#include "InHouseLibrary/Interface/Lists/KTUIDateCell.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

#include <QCalendarWidget>
#include <QMenu>
#include <QScrollBar>
#include <QSpinBox>
#include <QTableView>
#include <QTimeEdit>
#include <QToolButton>

namespace {

// Stands in for a real date row: it keeps the date it was given and whether the picker is open
// below it. Without a date in `shown` a click opens no picker.
class DateCell : public TableViewCell, public KTUIDateCell {
public:
    std::optional<Date> date() const override { return shown; }
    void setDate(Date date) override { shown = date; }
    void setIsInlineEditing(bool isEditing) override { isOpen = isEditing; }
    std::optional<Date> shown;
    bool isOpen = false;
};

/// Rows whose names begin with "d" are dates.
class Screen : public KTUITableViewWithDatePickerViewController {
public:
    int numberOfSections(TableView *) override { return 2; }
    int numberOfRows(TableView *, int section) override { return int(rows[section].size()); }
    QVariant elementForRow(TableView *, const IndexPath &path) override {
        return rows[path.section][path.row];
    }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        auto *cell = table->dequeue<DateCell>("Cell");
        const QString name = rows[path.section][path.row];
        cell->setText(name);
        // "d2" gives Date(2000), a name without the "d" gives none. It is set each time because
        // cells are reused; a date picked by the user lives in the cell alone and is lost when the
        // row is made anew.
        cell->shown = name.startsWith('d') ? std::optional(Date(1000.0 * name.mid(1).toInt())) : std::nullopt;
        return cell;
    }
    bool canMoveRow(TableView *, const IndexPath &) override { return true; }
    // The row is taken out first, so `to` counts in the list without it.
    void moveRow(TableView *, const IndexPath &from, const IndexPath &to) override {
        const QString row = rows[from.section].takeAt(from.row);
        rows[to.section].insert(to.row, row);
    }
    bool canEditRow(TableView *, const IndexPath &) override { return true; }
    // The path comes as a model path, but the table wants a shown one. The data must be changed
    // before the table hears of it.
    void commitEditing(TableView *table, EditingStyle, const IndexPath &path) override {
        rows[path.section].removeAt(path.row);
        table->deleteRows({indexPathFromDataModelIndexPath(path)});
    }
    QStringList rows[2] = {{"a", "b", "d1", "c", "d2"}, {"d3", "e"}};
};

class DatePickerTableTest : public InterfaceTest {
protected:
    DatePickerTableTest() {
        window->setRootViewController(screen);
        settle();
    }
    // Presses near the top left corner, so the lower part of the row may be out of sight.
    void click(const IndexPath &shown) {
        const QRect row = screen->tableView()->rectForRow(shown);
        QTest::mouseClick(
            screen->tableView()->viewport(), Qt::LeftButton, {}, row.topLeft() + QPoint(40, 10));
        settle();
    }
    // Takes a shown path; the result is null where the cell is no DateCell.
    DateCell *cell(const IndexPath &shown) {
        return dynamic_cast<DateCell *>(screen->tableView()->cellForRow(shown));
    }
    std::shared_ptr<Screen> screen = make<Screen>();
};

TEST_F(DatePickerTableTest, ADateRowOpensAndClosesThePickerBelowIt) {
    auto *table = screen->tableView();
    click({0, 1});
    EXPECT_FALSE(screen->isDatePickerVisible());
    click({0, 2});
    EXPECT_EQ(screen->datePickerIndexPath(), (IndexPath{0, 3}));
    EXPECT_TRUE(cell({0, 2})->isOpen);
    EXPECT_EQ(screen->datePicker()->date(), Date(1000));
    // Five rows and the picker; the other section keeps its two.
    EXPECT_EQ(table->numberOfRows(0), 6);
    EXPECT_EQ(table->numberOfRows(1), 2);
    // Below the picker at 3 a shown row is one more than its model row: 4 is 3, and 5 is 4. Rows
    // above it and in the other section keep their numbers. {1, 3} lies past the end of its
    // section, so the mapping goes by numbers alone.
    const struct {
        IndexPath shown, model;
    } rows[] = {{{0, 2}, {0, 2}}, {{0, 4}, {0, 3}}, {{0, 5}, {0, 4}}, {{1, 3}, {1, 3}}};
    for (const auto &[shown, model] : rows) {
        EXPECT_EQ(screen->dataModelIndexPathFromIndexPath(shown), model);
        EXPECT_EQ(screen->indexPathFromDataModelIndexPath(model), shown);
    }
    // The picker's row belongs to the date above it. This holds in one direction only, as model
    // row 2 leads back to shown row 2.
    EXPECT_EQ(screen->dataModelIndexPathFromIndexPath({0, 3}), (IndexPath{0, 2}));
    click({0, 1});
    EXPECT_TRUE(screen->isDatePickerVisible());
    // To another date row of the same section, which then moves up.
    click({0, 5});
    // Row 5 was "d2". With the old picker gone it moves up to 4, so the new one is at 5 again.
    EXPECT_EQ(screen->datePickerIndexPath(), (IndexPath{0, 5}));
    EXPECT_FALSE(cell({0, 2})->isOpen);
    EXPECT_EQ(screen->datePicker()->date(), Date(2000));
    click({1, 0});
    EXPECT_EQ(screen->datePickerIndexPath(), (IndexPath{1, 1}));
    click({1, 0});
    EXPECT_FALSE(screen->isDatePickerVisible());
    EXPECT_EQ(table->numberOfRows(1), 2);
}

TEST_F(DatePickerTableTest, KeysLeadToTheDaysAndAReaderIsTold) {
    Announcements reader;
    auto *table = screen->tableView();
    table->setFocus(Qt::TabFocusReason);
    // The keys lead to "d1" and open its picker, which is announced once.
    for (const auto key : {Qt::Key_Down, Qt::Key_Down, Qt::Key_Return})
        QTest::keyClick(table, key);
    settle();
    EXPECT_EQ(reader.take(), QStringList{"Choose…"});
    // Down goes on to the picker's row, and Return hands the focus to the days inside it.
    QTest::keyClick(table, Qt::Key_Down);
    QTest::keyClick(table, Qt::Key_Return);
    auto *days = screen->datePicker()->findChild<QTableView *>();
    EXPECT_TRUE(days->hasFocus());
    QTest::keyClick(days, Qt::Key_Down);
    EXPECT_TRUE(days->accessibleName().contains("8"));
    // Exactly one announcement for one step, with the same words as the accessible name.
    EXPECT_EQ(reader.take(), QStringList{days->accessibleName()});

    // Half in sight, until a keyboard comes up on the screen.
    auto *time = screen->datePicker()->findChild<QTimeEdit *>();
    // The window now ends at the middle of the time field. When it shrinks further, the focused
    // field must be scrolled fully into view.
    window->resize(360, time->mapTo(window.get(), time->rect().center()).y());
    settle();
    time->setFocus(Qt::TabFocusReason);
    window->resize(360, 200);
    settle();
    EXPECT_EQ(time->visibleRegion().boundingRect(), time->rect());
    // The first Return gives the focus back to the table, the second closes the picker.
    QTest::keyClick(time, Qt::Key_Return);
    ASSERT_TRUE(table->hasFocus());
    settle(2);
    QTest::keyClick(table, Qt::Key_Return);
    EXPECT_FALSE(screen->isDatePickerVisible());
}

TEST_F(DatePickerTableTest, AFingerScrollsPastTheDays) {
    window->resize(360, 300);
    click({0, 2});
    auto *bar = screen->tableView()->verticalScrollBar();
    bar->setValue(150);
    const auto *calendar = screen->datePicker()->findChild<QCalendarWidget *>();
    const auto *days = calendar->findChild<QTableView *>()->viewport();
    const QPoint place = days->mapTo(window.get(), days->rect().center());
    // The swipe goes up by 80, so at least 100 of room above its start keeps it inside the window.
    ASSERT_TRUE(window->rect().adjusted(0, 100, 0, 0).contains(place));
    const QDate date = calendar->selectedDate();
    swipe(place, place - QPoint(0, 80));
    // From 150 a full 80 would give 230; the limit of 200 leaves room for what a swipe loses
    // before scrolling begins.
    EXPECT_GE(bar->value(), 200);
    EXPECT_EQ(calendar->selectedDate(), date);
}

TEST_F(DatePickerTableTest, TheDateStaysInSightAboveItsCalendar) {
    auto *table = screen->tableView();
    for (const int height : {420, 340, 200}) {
        window->resize(360, height);
        settle();
        // While the picker is closed, row 4 is "d2", the last of its section, so its calendar
        // opens furthest down.
        const QPoint place = table->rectForRow({0, 4}).center();
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, place);
        settle();
        ASSERT_TRUE(screen->isDatePickerVisible());
        EXPECT_TRUE(table->viewport()->rect().contains(table->rectForRow({0, 4}))) << height;
        // What has come to the finger can be pressed at once.
        const Date date = screen->datePicker()->date();
        auto *next = screen->datePicker()->findChild<QToolButton *>(u"qt_calendar_nextmonth"_s);
        // Sent to the window and not to the button, so the press lands on whatever really lies at
        // that place.
        QTest::mouseClick(
            window->windowHandle(), Qt::LeftButton, {}, next->mapTo(window.get(), next->rect().center()));
        EXPECT_TRUE(screen->isDatePickerVisible());
        // The arrow turns the page of the calendar without choosing another day.
        EXPECT_EQ(screen->datePicker()->date(), date);
        // Closes the picker so that row 4 is the date again at the next height.
        screen->dismissDatePicker();
        settle();
    }
}

TEST_F(DatePickerTableTest, TurningThePickerChangesTheDateAbove) {
    click({0, 2});
    auto *calendar = screen->datePicker()->findChild<QCalendarWidget *>();
    calendar->setSelectedDate(calendar->selectedDate().addDays(2));
    // Compared by day, which leaves the time of day out.
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), Date(1000).toDateTime().date().addDays(2));
    EXPECT_EQ(screen->datePickerIndexPath(), (IndexPath{0, 3}));

    // The keys that go through the weeks don't go through the list as well.
    auto *days = calendar->findChild<QTableView *>();
    days->setFocus(Qt::TabFocusReason);
    QTest::keyClick(days, Qt::Key_Down);
    QTest::keyClick(days, Qt::Key_Down);
    // 2 days from before and two steps of a week make 16. Had the list taken the keys too, the
    // days would have lost the focus.
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), Date(1000).toDateTime().date().addDays(16));
    EXPECT_TRUE(days->hasFocus());
}

TEST_F(DatePickerTableTest, ThePressAfterAYearWasTypedDoesItsWork) {
    click({0, 2});
    auto *calendar = screen->datePicker()->findChild<QCalendarWidget *>();
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_yearbutton"_s), Qt::LeftButton);
    auto *year = calendar->findChild<QSpinBox *>(u"qt_calendar_yearedit"_s);
    ASSERT_TRUE(year->hasFocus());
    // The year is set but not yet confirmed. The press on the arrow must do both: accept 2003 and
    // go on from January to February.
    year->setValue(2003);
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_nextmonth"_s), Qt::LeftButton);
    EXPECT_EQ(QDate(calendar->yearShown(), calendar->monthShown(), 1), QDate(2003, 2, 1));
}

TEST_F(DatePickerTableTest, AChosenYearAndMonthChangeTheDate) {
    click({0, 2});
    auto *calendar = screen->datePicker()->findChild<QCalendarWidget *>();
    calendar->setSelectedDate(QDate(2004, 3, 31));
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_yearbutton"_s), Qt::LeftButton);
    auto *year = calendar->findChild<QSpinBox *>(u"qt_calendar_yearedit"_s);
    QTest::keyClicks(year, u"1974"_s);
    QTest::keyClick(year, Qt::Key_Return);
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), QDate(1974, 3, 31));
    // The menu counts from 0, so 1 is February. It has no 31st, and 1974 is no leap year, so the
    // day becomes the 28th.
    calendar->findChild<QToolButton *>(u"qt_calendar_monthbutton"_s)->menu()->actions()[1]->trigger();
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), QDate(1974, 2, 28));
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_nextmonth"_s), Qt::LeftButton);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_PageDown);
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), QDate(1974, 2, 28)) << "The arrows leaf through";
    // Opens the year field and leaves it untouched. The press that closes it must not choose the
    // year on display as if it had been typed.
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_yearbutton"_s), Qt::LeftButton);
    QTest::mouseClick(calendar->findChild<QToolButton *>(u"qt_calendar_nextmonth"_s), Qt::LeftButton);
    EXPECT_EQ(cell({0, 2})->shown->toDateTime().date(), QDate(1974, 2, 28)) << "No year was typed";
}

TEST_F(DatePickerTableTest, MovingAndDeletingRowsKeepsTheNumbersRight) {
    // Called as the table would call it, with shown paths.
    auto source = screen->tableView()->dataSource();
    auto *table = screen->tableView();
    click({0, 2});
    EXPECT_FALSE(source->canMoveRow(table, {0, 3}));
    // Shown row 4 is "c", model row 3, because the picker is at 3. Without the translation "d2"
    // would go instead.
    source->commitEditing(table, EditingStyle::Delete, {0, 4});
    settle();
    EXPECT_EQ(screen->rows[0], (QStringList{"a", "b", "d1", "d2"}));
    EXPECT_FALSE(screen->isDatePickerVisible());
    EXPECT_EQ(table->numberOfRows(0), 4);

    click({0, 2});
    screen->setEditing(true);
    // The first row goes below the picker, as the user would drag it.
    table->setFocus();
    QTest::keyClick(table, Qt::Key_Home);
    // Alt and Down move the current row one place down, here past the picker in its way.
    for (int i = 0; i < 4; ++i)
        QTest::keyClick(table, Qt::Key_Down, Qt::AltModifier);
    settle();
    // The picker may be open or closed after the moves; the bool adds its row, 1 or 0.
    EXPECT_EQ(table->numberOfRows(0), screen->rows[0].size() + screen->isDatePickerVisible());
    for (int row = 0; row < screen->rows[0].size(); ++row)
        EXPECT_EQ(cell(screen->indexPathFromDataModelIndexPath({0, row}))->text(), screen->rows[0][row]);
    // Makes sure that the keys moved something, as the checks above would also pass on an
    // unchanged list.
    EXPECT_NE(screen->rows[0].front(), "a");
}

TEST_F(DatePickerTableTest, ThePickerGoesWithItsRowOnAReload) {
    click({0, 4});
    ASSERT_TRUE(screen->isDatePickerVisible());
    // The data changes without the table being told. "d2", model row 4, is gone when the table
    // reloads, so the picker must close within reloadData itself, or a row would be counted for
    // it.
    screen->rows[0] = QStringList{"a", "b"};
    screen->tableView()->reloadData();
    EXPECT_FALSE(screen->isDatePickerVisible());
    EXPECT_EQ(screen->tableView()->numberOfRows(0), 2);
}

} // namespace
