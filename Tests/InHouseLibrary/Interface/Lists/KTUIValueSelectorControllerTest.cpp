/*
 * Drives the value selector in a window with mouse clicks and key presses, then checks both the
 * rows it shows and what its delegate was told. The fixture fills the selector with the values a
 * to d, and tests that need an empty or stored list replace these before the selector is shown. It
 * sits above a plain controller in a navigation stack, so going back and opening an editor on top
 * can be tried as well. Input takes effect through the event loop, which is why the helpers settle
 * before a result is read.
 */
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorController.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

// Writes choices and cancellations into one list, so a test sees their order and number together.
// A cancellation goes in as the text "cancelled", which none of the tested values uses.
class Listener : public KTUIValueSelectorControllerDelegate {
public:
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        events << value.toString();
    }
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override { events << "cancelled"; }
    QStringList events;
};

// Keeps the value and the completion it is given and does nothing on its own. The editor stays
// open until the test calls the completion, which is how a test decides when and with what an edit
// ends.
class Editor : public ViewController, public KTUIValueEditorController {
public:
    void setContext(const QVariant &) override {}
    void setValue(const QVariant &newValue, const QString &) override { value = newValue; }
    void setValueEditorCompletion(Completion newCompletion) override {
        completion = std::move(newCompletion);
    }
    QVariant value;
    Completion completion;
};

class ValueSelectorTest : public InterfaceTest {
protected:
    // The members declared below are built before this body runs, so the selector and its listener
    // can be used here. Both keys are removed first, so that no list left under them can be loaded
    // by a test that sets these keys.
    ValueSelectorTest() {
        Defaults::standard().remove("Values");
        Defaults::standard().remove("Titles");
        selector->setDelegate(listener);
        selector->setValues({"a", "b", "c", "d"});
    }
    // Pushes before the window gets the navigation controller, so the selector is already on top
    // when it is first displayed.
    void show() {
        navigation->push(selector, false);
        window->setRootViewController(navigation);
        settle();
    }
    void click(int row, int section = 0) {
        const QRect place = selector->tableView()->rectForRow({section, row});
        QTest::mouseClick(
            selector->tableView()->viewport(), Qt::LeftButton, {}, place.topLeft() + QPoint(60, 15));
        settle();
    }
    /// The rows as they read, the chosen one with a star.
    QString rows() {
        // Reads section 0 only. With b chosen among a to d the result is "a b* c d".
        QStringList texts;
        for (int row = 0; row < selector->tableView()->numberOfRows(0); ++row) {
            const auto *cell = selector->tableView()->cellForRow({0, row});
            texts << cell->text() + (cell->accessory() == TableViewCell::Accessory::Checkmark ? "*" : "");
        }
        return texts.join(' ');
    }
    // Null when the top controller is not an Editor, so it also tells whether an editor is open.
    std::shared_ptr<Editor> editor() {
        return std::dynamic_pointer_cast<Editor>(navigation->topViewController());
    }

    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    std::shared_ptr<KTUIValueSelectorController> selector = make<KTUIValueSelectorController>();
    std::shared_ptr<NavigationController> navigation = make<NavigationController>(make<ViewController>());
};

TEST_F(ValueSelectorTest, ATapChoosesAtOnceUnlessThereIsADoneButton) {
    show();
    click(1);
    EXPECT_EQ(rows(), "a b* c d");
    EXPECT_EQ(listener->events, (QStringList{"b"}));
    selector->setShowsDoneButton(true);
    click(2);
    EXPECT_EQ(rows(), "a b c* d");
    EXPECT_EQ(listener->events.size(), 1);
    // Only Done has been turned on so far, so it is the first item on the right. Until it is
    // performed, the tap on c has moved the mark but the delegate has still heard of b alone.
    selector->navigationItem()->rightItems().at(0)->perform();
    EXPECT_EQ(listener->events, (QStringList{"b", "c"}));
    selector->setShowsCancelButton(true);
    selector->tableView()->setFocus();
    QTest::keyClick(selector->tableView(), Qt::Key_Escape);
    EXPECT_EQ(listener->events.last(), "cancelled");
}

TEST_F(ValueSelectorTest, TheKeyboardBeginsAtTheChosenValue) {
    selector->setIndexForSelectedValue(2);
    auto *button = new Button(u"Choose"_s, Button::Look::Plain, navigation->topViewController()->view());
    window->setRootViewController(navigation);
    settle();
    // The button holds the keyboard focus before the push, so the selector has to take it over for
    // the test to pass.
    button->setFocus(Qt::TabFocusReason);
    navigation->push(selector);
    settle();
    // Return goes to whatever has the focus now. It answers c, at index 2, without any arrow key
    // being pressed.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(listener->events, QStringList("c"));
}

TEST_F(ValueSelectorTest, TitlesAndSelectionStayWithTheirValues) {
    // Puts the list back to "A b c* d" before applying one change, so no case depends on the one
    // before it. There is one title for four values: the rows without a title read as their
    // values.
    const auto edit = [&](auto change) {
        selector->setValues({"a", "b", "c", "d"});
        selector->setTitles({"A"});
        selector->setIndexForSelectedValue(2);
        change(*selector);
        settle();
        return rows();
    };
    using Selector = KTUIValueSelectorController;
    show();
    EXPECT_EQ(edit([](Selector &) {}), "A b c* d");
    // The target is the index after the value has been taken out: without A the list is b c d, and
    // 3 puts A behind d. The mark goes from index 2 to 1 with c.
    EXPECT_EQ(edit([](Selector &s) { s.moveValueAndTitle(0, 3); }), "b c* d A");
    EXPECT_EQ(edit([](Selector &s) { s.moveValueAndTitle(2, 0); }), "c* A b d");
    EXPECT_EQ(edit([](Selector &s) { s.moveValueAndTitle(3, 1); }), "A d b c*");
    EXPECT_EQ(edit([](Selector &s) { s.insertValue("x", {}, 0); }), "x A b c* d");
    // X has to stand beside its value at 3 and not directly behind A in the shorter list of
    // titles, or b would read as X.
    EXPECT_EQ(edit([](Selector &s) { s.insertValue("x", "X", 3); }), "A b c* X d");
    // An index past the end, here 7 of 4, appends.
    EXPECT_EQ(edit([](Selector &s) { s.insertValue("x", "X", 7); }), "A b c* d X");
    EXPECT_EQ(edit([](Selector &s) { s.updateValue("x", "X", 1); }), "A X c* d");
    EXPECT_EQ(edit([](Selector &s) { s.removeValueAndTitle(0); }), "b c* d");
    // Removing the chosen value passes the choice to the one before it, here from c to b.
    EXPECT_EQ(edit([](Selector &s) { s.removeValueAndTitle(2); }), "A b* d");
    // The first value has none before it, so nothing is chosen afterwards and selectedValue() is
    // invalid.
    EXPECT_EQ(edit([](Selector &s) {
        s.setIndexForSelectedValue(0);
        s.removeValueAndTitle(0);
    }),
        "b c d");
    EXPECT_FALSE(selector->selectedValue().isValid());
}

TEST_F(ValueSelectorTest, TheListIsKeptUnlessTheUserCancels) {
    auto &defaults = Defaults::standard();
    selector->setUserDefaultsKeyForValues("Values", "Titles");
    // Setting the keys replaces a to d with what is stored under them, which is nothing yet.
    EXPECT_TRUE(selector->values().isEmpty());
    selector->setMaxNumberOfValuesInUserDefaults(3);
    for (const char *value : {"e", "d", "c", "b", "a"})
        selector->insertValue(value, QString(value).toUpper(), 0);
    // After a cancel the save writes nothing, although five values have just been inserted.
    selector->cancel();
    selector->saveValuesAndTitlesToUserDefaultsIfNeeded();
    EXPECT_FALSE(defaults.contains("Values"));
    // An edit after the cancel counts again. Without a the list is b c d e, and the limit of 3
    // drops e on saving.
    selector->removeValueAndTitle(0);
    selector->confirmSelectedValue();
    EXPECT_EQ(defaults.array("Values"), (QVariantList{"b", "c", "d"}));
    EXPECT_EQ(defaults.array("Titles"), (QVariantList{"B", "C", "D"}));

    // Going back keeps what was edited.
    show();
    selector->removeValueAndTitle(1);
    navigation->pop();
    settle();
    // The list had been cut to b c d by now: had e still been in it, removing c would have stored
    // b, d and e.
    EXPECT_EQ(defaults.array("Values"), (QVariantList{"b", "d"}));
}

TEST_F(ValueSelectorTest, ValuesAreAddedAndChangedInAnEditor) {
    selector->setValues({});
    selector->setCanEditValues(true);
    selector->setCanMoveValues(true);
    selector->setClassForValueEditor([] { return make<Editor>(); });
    show();
    // An empty list begins with adding.
    EXPECT_TRUE(selector->isEditing());
    EXPECT_EQ(rows(), "Add...");
    const auto finish = [&](const QVariant &value, const Error &error = {}) {
        ASSERT_TRUE(editor());
        // The completion is taken out of the editor before it is called, so one edit can't be
        // finished twice.
        std::exchange(editor()->completion, {})(value, {}, error);
        settle();
        EXPECT_EQ(navigation->topViewController(), selector);
    };
    click(0);
    finish("one");
    click(1);
    finish("two");
    click(0);
    EXPECT_EQ(editor()->value, "one");
    finish("three");
    click(0);
    // An invalid value leaves "three" as it is, and so does the cancelled edit after it, even
    // though that one brings a value.
    finish({});
    click(0);
    finish("four", Error::cocoa(CocoaError::UserCancelled));
    EXPECT_EQ(rows(), "three two Add...");
    // "Add…" stays last, whatever is dragged.
    auto *table = selector->tableView();
    // The row for adding comes after the values, so with two of them it is row 2. A drag aimed at
    // it is sent back to where it began.
    EXPECT_FALSE(table->dataSource()->canMoveRow(table, {0, 2}));
    EXPECT_EQ(table->delegate()->targetForMove(table, {0, 0}, {0, 2}), (IndexPath{0, 0}));
    selector->setEditing(false, true);
    settle();
    EXPECT_EQ(rows(), "three two");
    EXPECT_TRUE(listener->events.isEmpty());
}

TEST_F(ValueSelectorTest, ASettingsEntryIsEditedAmongTheSettings) {
    auto &defaults = Defaults::standard();
    defaults.set("Quality", 2);
    const QVariantMap entry{
        {"Key", "Quality"}, {"Values", QVariantList{0, 2}}, {"Titles", QVariantList{"Low", "High"}}};
    // Receives the choice in place of the standard defaults: after the tap on Low it holds 0,
    // while the defaults still say 2. The mark on High at the start comes from that 2, which is
    // second among the entry's values.
    const auto settings = std::make_shared<QVariantMap>();
    selector->setDefaults(settings);
    selector->editSetting(entry, nullptr);
    show();
    EXPECT_EQ(rows(), "Low High*");
    // Shown is not changed.
    EXPECT_TRUE(settings->isEmpty());
    click(0);
    EXPECT_EQ(settings->value("Quality"), 0);
    EXPECT_EQ(defaults.value("Quality"), 2);
    EXPECT_NE(navigation->topViewController(), selector);
    // A text is its own description. The number 0 gives none, although the entry has a title for
    // it.
    EXPECT_EQ(selector->descriptionForSetting(entry, {{"Quality", "High"}}), "High");
    EXPECT_TRUE(selector->descriptionForSetting(entry, *settings).isNull());
}

} // namespace
