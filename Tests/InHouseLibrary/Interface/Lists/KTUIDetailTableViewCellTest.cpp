/*
 * Puts detail cells into a form and uses them by mouse, keyboard and swipe, as a person would. The
 * form is the table's source and the cells' delegate at once, and it notes selections, changes and
 * ends of editing in one list, so tests can compare their order. Cells are added and filled first,
 * then the form is shown; after that, settle lets layout, timers and presentations run. The
 * remaining tests look at the rounding of slider values and at how names, values and buttons share
 * the room of a row.
 */
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"

#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"
#include "InHouseLibrary/Interface/Lists/KTUIEmptyBGTableViewCell.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TableViewController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/TextScale.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

using Cell = KTUIDetailTableViewCell;

/// One row for each cell.
class Form : public TableViewController, public KTUIEditableTableViewCellDelegate {
public:
    Form()
        : TableViewController(TableView::Style::Grouped) {}
    int numberOfRows(TableView *, int) override { return int(cells.size()); }
    // The row number stands for the cell, so an element is valid only while the list keeps its
    // order.
    QVariant elementForRow(TableView *, const IndexPath &path) override { return path.row; }
    TableViewCell *cellForRow(TableView *, const IndexPath &path) override { return cells[path.row]; }
    void didSelectRow(TableView *, const IndexPath &path) override { heard << u"select %1"_s.arg(path.row); }
    // One answer for all cells; a test turns it off to see what happens when editing is refused.
    bool cellShouldBeginEditing(KTUIEditableTableViewCell *) override { return allows; }
    void cellDidChange(KTUIEditableTableViewCell *cell) override { heard << u"change "_s + value(cell); }
    void cellDidEndEditing(KTUIEditableTableViewCell *cell) override { heard << u"end "_s + value(cell); }
    static QString value(KTUIEditableTableViewCell *cell) {
        // The cast holds because the form is given no other kind of cell.
        auto *detail = static_cast<Cell *>(cell);
        // A slider is noted by its number, other cells by the text they show, such as "Yes" or
        // "00:01:00".
        return detail->type() == Cell::Type::Slider ? QString::number(detail->sliderValue())
                                                    : detail->string();
    }
    QList<Cell *> cells;
    QStringList heard;
    bool allows = true;
};

class DetailCellTest : public InterfaceTest {
protected:
    Cell *add(const QString &name) {
        auto *cell = new Cell;
        cell->setName(name);
        // Without the delegate the cell's changes would not reach the form's list.
        cell->setDelegate(form);
        form->cells << cell;
        return cell;
    }
    // Hides the base class's show, which takes a widget. Cells have to be added before this call,
    // as the table asks for its rows from here on.
    void show() {
        window->setRootViewController(form);
        settle();
    }
    void click(QWidget *widget, const QPoint &place = {}) {
        QTest::mouseClick(
            window->childAt(widget->mapTo(window.get(), place.isNull() ? widget->rect().center() : place)),
            Qt::LeftButton);
        settle();
    }
    /// Clicks whatever lies at the value of a row.
    void clickValue(Cell *cell) {
        const QPoint place = cell->rightTF()->mapTo(window.get(), cell->rightTF()->rect().center());
        // The click goes to the widget that lies on top at this place, not straight to the field.
        // Only so can a test see that a tap falls through to the row.
        QWidget *under = window->childAt(place);
        QTest::mouseClick(under, Qt::LeftButton, {}, under->mapFrom(window.get(), place));
        settle();
    }
    // Empties the list as it returns it, so a test sees just what came since the last call.
    QStringList heard() { return std::exchange(form->heard, {}); }
    std::shared_ptr<Form> form = make<Form>();
};

TEST_F(DetailCellTest, TypingIsToldTwiceASecondAndAtTheEnd) {
    auto *cell = add("Title");
    cell->setString("a");
    show();
    clickValue(cell);
    ASSERT_TRUE(cell->isInlineEditing());
    QTest::keyClicks(cell->rightTF(), "bcd");
    // After 0.4 seconds nothing may be told, after 0.6 the whole text at once: three keys make one
    // change.
    settle(0.4);
    EXPECT_EQ(heard(), QStringList());
    settle(0.2);
    EXPECT_EQ(heard(), QStringList("change abcd"));
    QTest::keyClicks(cell->rightTF(), "e");
    // Return does not wait for the timer: the pending change is told first, then the end. The
    // empty list further down shows that the timer does not tell it again.
    QTest::keyClick(cell->rightTF(), Qt::Key_Return);
    EXPECT_EQ(heard(), (QStringList{"change abcde", "end abcde"}));
    EXPECT_FALSE(cell->isInlineEditing());
    EXPECT_TRUE(form->tableView()->hasFocus());
    settle();
    EXPECT_EQ(heard(), QStringList());
}

TEST_F(DetailCellTest, AFingerThatScrollsOverATextDoesNotEditIt) {
    auto *cell = add("Title");
    cell->setString("a");
    show();
    const QPoint place = cell->rightTF()->mapTo(window.get(), QPoint(20, 10));
    // Moving 60 points down is a scroll. The swipe below, which ends where it began, counts as a
    // tap and starts editing.
    swipe(place, place + QPoint(0, 60));
    EXPECT_FALSE(cell->rightTF()->isEditing());
    settle();
    swipe(place, place);
    EXPECT_TRUE(cell->rightTF()->isEditing());
}

TEST_F(DetailCellTest, WhatCannotBeEditedLeavesItsTapsToTheRow) {
    auto *refused = add("Title"), *disabled = add("Other"), *date = add("Date");
    refused->setString("text");
    disabled->setString("text");
    // The three rows differ in their reason: the delegate refuses the first and the date, and this
    // one is disabled by itself.
    disabled->setValueEnabled(false);
    date->setDate(Date(1000));
    form->allows = false;
    show();
    for (Cell *cell : form->cells)
        clickValue(cell);
    EXPECT_EQ(heard(), (QStringList{"select 0", "select 1", "select 2"}));
    EXPECT_EQ(form->presentedViewController(), nullptr);
}

TEST_F(DetailCellTest, PickersChangeDatesAndDurations) {
    auto *date = add("Date"), *time = add("Length");
    date->setDate(Date(1000));
    // 3725 = 3600 + 2 * 60 + 5, shown as 01:02:05.
    time->setTime(3725);
    EXPECT_EQ(time->string(), "01:02:05");
    show();
    // Taken from the cell, since the text of a date depends on language and time zone.
    const QString before = date->string();

    clickValue(date);
    ASSERT_EQ(form->presentedViewController(), date->datePickerController());
    auto *picker = date->datePickerController()->datePicker();
    EXPECT_EQ(picker->datePicker()->date(), Date(1000));
    picker->datePicker()->setDate(Date(90000));
    // Cancelling drops the new date. The end is told with the old text and no change before it.
    picker->cancelAction();
    settle();
    EXPECT_EQ(date->date(), Date(1000));
    EXPECT_EQ(form->presentedViewController(), nullptr);
    EXPECT_EQ(heard(), QStringList("end " + before));

    clickValue(date);
    // The same picker serves again, and dismissing it keeps the date.
    picker->datePicker()->setDate(Date(90000));
    picker->dismissAction();
    settle();
    EXPECT_EQ(date->date(), Date(90000));
    EXPECT_EQ(heard().size(), 1);
    EXPECT_FALSE(date->isInlineEditing());

    clickValue(time);
    time->datePickerController()->datePicker()->setCountDownDuration(60);
    // Ending from the cell's side also takes over what the picker shows and closes it.
    time->stopEditing();
    settle();
    EXPECT_EQ(time->time(), 60);
    EXPECT_EQ(heard(), QStringList("end 00:01:00"));
    EXPECT_EQ(form->presentedViewController(), nullptr);

    // No length is shown as a dash, and hours run on past a day: 90061 = 25 * 3600 + 61.
    time->setTime(0);
    EXPECT_EQ(time->string(), "-");
    time->setTime(90061);
    EXPECT_EQ(time->string(), "25:01:01");
    // A missing date invites a choice while the value is enabled, and is a dash once it is not.
    date->setDate(std::nullopt);
    EXPECT_EQ(date->string(), "Choose…");
    date->setValueEnabled(false);
    EXPECT_EQ(date->string(), "-");
}

TEST_F(DetailCellTest, APickerGoesWithItsRow) {
    auto *date = add("Date");
    date->setDate(Date(1000));
    show();
    clickValue(date);
    ASSERT_TRUE(form->presentedViewController());
    // The form must forget the cell before it is deleted, or the table could be handed a dangling
    // pointer.
    form->cells.clear();
    delete date;
    settle();
    EXPECT_FALSE(form->presentedViewController());
}

TEST_F(DetailCellTest, SwitchesWorkWhileTheyCanBeEdited) {
    auto *cell = add("Compress");
    cell->setToggle(true);
    show();
    auto *control = cell->rightSwitch();
    // Outside editing the row shows the state as text, and the switch takes that place only while
    // the table is edited.
    EXPECT_TRUE(control->isHidden());
    EXPECT_TRUE(cell->rightTF()->isVisible());
    EXPECT_EQ(cell->string(), "Yes");

    form->tableView()->setEditing(true);
    EXPECT_TRUE(control->isVisible());
    EXPECT_TRUE(control->isOn());
    EXPECT_TRUE(cell->rightTF()->isHidden());
    QTest::mouseClick(control, Qt::LeftButton);
    EXPECT_FALSE(cell->toggle());
    EXPECT_EQ(cell->accessibleName(), "Compress, No");
    // The keyboard reaches it from the row.
    form->tableView()->setFocus();
    // The key is sent to the table and not to the switch, so the table has to pass it on.
    QTest::keyClick(form->tableView(), Qt::Key_Space);
    EXPECT_TRUE(cell->toggle());
    EXPECT_EQ(heard(), (QStringList{"change No", "change Yes"}));
    form->tableView()->setEditing(false);
    EXPECT_TRUE(control->isHidden());
}

TEST_F(DetailCellTest, SlidersGoByWholeNumbers) {
    const struct {
        double value, previous, before, result;
    } cases[] = {
        {3.2, 3, 3, 4},
        {3.8, 4, 4, 3},
        {3.05, 3.05, 4, 3},
        {3.95, 3.95, 3, 4},
        {3.5, 3.5, 4, 4},
        {-2.5, -2.4, -2, -3},
    };
    for (const auto &[value, previous, before, result] : cases)
        EXPECT_EQ(Cell::steppedValue(value, previous, before), result) << value;

    auto *cell = add("Quality");
    cell->setSliderMaxValue(4);
    cell->setSliderValue(2);
    // Lets the slider be moved although the table is not being edited.
    cell->setAllowsEditionInNonEditingState(true);
    show();
    auto *slider = cell->slider();
    const QPoint thumb = slider->currentThumbRect().center().toPoint();
    // The number of points that make up one whole value. A quarter of it brings 2 to about 2.25,
    // which must already step on to 3.
    const int step = int(1 / slider->valuePerPoint());
    drag(slider, thumb, thumb + QPoint(step / 4, 0));
    EXPECT_EQ(cell->sliderValue(), 3);
    slider->setFocus();
    QTest::keyClick(slider, Qt::Key_Left);
    EXPECT_EQ(heard(), (QStringList{"change 3", "change 2"}));
}

TEST_F(DetailCellTest, LongNamesAndValuesShareTheRow) {
    auto *cell = add("Pause after silence of");
    cell->setValueAlignment(Qt::AlignRight);
    cell->setString("3 seconds");
    // A name of 40 repeats wants more than the row has. The value still has to get the full width
    // of its text and stay inside the row.
    auto *longOne = add(QString("A name that never ends ").repeated(40));
    longOne->setString("3 seconds");
    auto *empty = add("");
    // With no width for the name, the value begins at the left edge of the content.
    empty->setNameSize(0);
    empty->setString("From the start on");
    show();
    EXPECT_GT(cell->rightTF()->x(), cell->contentRect().left() + 100);
    EXPECT_GE(
        longOne->rightTF()->width(), QFontMetrics(longOne->rightTF()->font()).horizontalAdvance("3 seconds"));
    EXPECT_LE(longOne->rightTF()->geometry().right(), longOne->contentRect().right() + 2);
    EXPECT_NEAR(empty->rightTF()->x(), empty->contentRect().left(), 2);
}

TEST_F(DetailCellTest, ButtonsInARowShareItEqually) {
    KTUIEmptyBGTableViewCell cell;
    auto *first = new QWidget(&cell), *second = new QWidget(&cell);
    first->setGeometry(0, 4, 10, 30);
    second->setGeometry(0, 6, 10, 20);
    cell.resize(352, 44);
    cell.setLayoutType(KTUIEmptyBGTableViewCell::LayoutType::Columns);
    const QRect content = cell.contentRect();
    // The gap between the two is 20, and the rest is halved. Only x and width are set; top and
    // height stay as they were given.
    EXPECT_EQ(first->geometry(), QRect(content.left(), 4, (content.width() - 20) / 2, 30));
    // QRect::right is the last column inside, so a gap of 20 begins one further on, at 21.
    EXPECT_EQ(second->geometry(), QRect(first->geometry().right() + 21, 6, first->width(), 20));
}

TEST_F(DetailCellTest, NothingOfLargeTextsIsCutOff) {
    // The scale holds for the whole process and is set back at the end, or later tests would
    // measure larger texts.
    Theme::setTextScale(2);
    window->resize(390, 600);
    auto *cell = add(u"Title of new memos"_s);
    cell->setString(u"$y-$M-$d $H:$m"_s);
    auto *subject = add(u"Subject"_s);
    subject->setString(u"A title that has no room at any size, "_s.repeated(3));
    show();
    // A text that fits at no size keeps the full font, as shrinking it would gain nothing.
    EXPECT_EQ(subject->rightTF()->font().pixelSize(), Theme::font(Theme::TextStyle::Value).pixelSize());
    const auto *field = cell->rightTF();
    // This one does fit when made smaller, so it has to fit on its line while staying above 24
    // pixels.
    EXPECT_LE(QFontMetricsF(field->font()).horizontalAdvance(field->text()), field->width());
    EXPECT_GT(field->font().pixelSize(), 24);
    EXPECT_GT(field->y(), 20) << "Below the name";
    EXPECT_LE(field->geometry().bottom(), cell->height());

    QImage picture(30, 20, QImage::Format_RGB32);
    // A picture added afterwards needs room of its own: no other visible part of the cell may
    // overlap the value.
    cell->setMiddleImage(picture);
    const auto parts = cell->findChildren<QWidget *>(Qt::FindDirectChildrenOnly);
    EXPECT_TRUE(std::ranges::none_of(parts, [&](const QWidget *part) {
        return part != field && part->isVisible() && part->geometry().intersects(field->geometry());
    }));
    Theme::setTextScale(1);
}

} // namespace
