/*
 * Drives the settings screen with synthesized input and checks what reaches the defaults store and
 * the change notification. The fixture writes a description to a property list, registers a helper
 * class under the name used there, puts the stored values back to their defaults and presents the
 * shared controller. The tests then address rows by index in whichever pane is on top, leave the
 * screen and read the store. Edits stay pending while the screen is shown, so checks of new values
 * come after leaving it. The two tests at the end need no window and call the table view manager
 * directly.
 */
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

using Manager = KTUIDescriptionBasedTableViewManager;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

/// "Type" without its common ending.
QVariantMap entry(const QString &type, const QString &title, const QVariantMap &more = {}) {
    // "Button", for example, becomes "PSButtonSpecifier".
    QVariantMap entry{{u"Type"_s, QString(u"PS"_s + type + u"Specifier"_s)}, {u"Title"_s, title}};
    entry.insert(more);
    return entry;
}

// The description names these methods as text, in "Selector", "Condition" and "OnValueChanged", so
// renaming one here means renaming it in the entries too.
class Helper : public KTUISettingsHelper {
public:
    void init() {
        addMethod(u"isMet"_s, [](const Call &) { return true; });
        // Returns an integer 0 instead of false, so a condition has to go by truth and not by the
        // type of its result.
        addMethod(u"isNotMet"_s, [](const Call &) { return 0; });
        // The "%s" must come out unchanged in the label's text, which shows that the result isn't
        // used as a format itself.
        addMethod(u"percentage"_s, [](const Call &) { return u"100 %s"_s; });
        // Reached from "press:" as well as from "press", as one row writes the selector with a
        // colon and the other without.
        addAction(u"press"_s, [](const Call &call) { calls << call.cell->name(); });
        // Changes the pending value in place, before it is stored: 1000 becomes 100, and 12 stays
        // 12. The result remains a qint64.
        addAction(u"keepBelow100"_s, [](const Call &call) {
            QVariant &number = (*call.values)[u"number"_s];
            number = std::min<qint64>(number.toLongLong(), 100);
        });
    }
    // Static because the instance is made through the class registry, where the tests have no hold
    // of it. It therefore outlasts a test and has to be cleared by the fixture.
    inline static QStringList calls;
};

// There is no group, so the position in this list is the row in section 0: 0 is the switch, 1 the
// name, 2 the number, 3 the slider, 4 and 5 the buttons, 6 the label and 7 the child pane. A row
// put in between shifts the numbers in the tests.
const QVariantList entries{
    entry(u"ToggleSwitch"_s, u"On"_s, {{u"Key"_s, u"on"_s}, {u"DefaultValue"_s, false}}),
    entry(u"TextField"_s, u"Name"_s, {{u"Key"_s, u"name"_s}, {u"DefaultValue"_s, u"Memo"_s}}),
    entry(u"TextField"_s, u"Number"_s,
        {{u"Key"_s, u"number"_s}, {u"DefaultValue"_s, qint64(80)}, {u"OnValueChanged"_s, u"keepBelow100"_s}}),
    entry(u"Slider"_s, u"Level"_s, {{u"Key"_s, u"level"_s}, {u"DefaultValue"_s, 0.5}}),
    entry(u"Button"_s, u"Press"_s, {{u"Selector"_s, u"press:"_s}}),
    entry(u"Button"_s, u"Ask"_s,
        {{u"Selector"_s, u"press"_s}, {u"Confirm"_s, true}, {u"ConfirmDestructive"_s, u"Go"_s}}),
    entry(u"Label"_s, u"50 %d of %@"_s, {{u"Selector"_s, u"percentage"_s}}),
    entry(u"ChildPane"_s, u"More"_s,
        {{u"PreferenceSpecifiers"_s, QVariantList{entry(u"MultiValue"_s, u"Order"_s,
                                         {{u"Key"_s, u"order"_s}, {u"DefaultValue"_s, qint64(1)},
                                             {u"Values"_s, QVariantList{qint64(1), qint64(2)}},
                                             {u"Titles"_s, QVariantList{u"First"_s, u"Second"_s}}})}}}),
};

class SettingsTest : public InterfaceTest {
protected:
    // The order matters: the helper class and the file must exist, and the path must be set,
    // before the defaults are filled in and the screen is opened.
    SettingsTest() {
        ClassRegistry::shared().add(u"Helper"_s, [] { return make<Helper>(); });
        const QString file = folder.filePath(u"Settings.plist"_s);
        PropertyList::writeFile(
            QVariantMap{{u"HelperClass"_s, u"Helper"_s}, {u"PreferenceSpecifiers"_s, entries}}, file,
            PropertyList::Format::Xml);
        KTLibrarySettings::sharedSettings().setObject(file, kKTSettingsFileName);
        // Only unset keys get their default in the next step, so a value left by an earlier test
        // would survive without this.
        for (const QString &key : keys)
            store.remove(key);
        KTUISettingsViewController::setDefaultSettingsForUnsetSettings();
        Helper::calls.clear();
        window->setRootViewController(root);
        open();
    }

    // The shared controller outlives a single test, so it gets its path and is reset each time.
    // Call this only once the screen was left, since no navigation controller is handed out while
    // it is shown.
    void open() {
        const auto shared = KTUISettingsViewController::sharedController();
        shared->setPathForFileWithSettingsDescription(KTUISettingsViewController::defaultSettingsFileName());
        shared->reset();
        navigation = KTUISettingsViewController::sharedControllerInNavigationController();
        root->present(navigation);
        settle();
    }
    TableView *table() {
        // The cast to a reference throws if the top pane has no table, so a test that landed in
        // the wrong place fails here and not at a later null pointer.
        return dynamic_cast<TableViewController &>(*navigation->topViewController()).tableView();
    }
    // Looks in the pane on top: after a click on row 7, row 0 is the first row of the child pane.
    KTUIDetailTableViewCell *cell(int row) {
        return dynamic_cast<KTUIDetailTableViewCell *>(table()->cellForRow({0, row}));
    }
    void click(int row) {
        QTest::mouseClick(table()->viewport(), Qt::LeftButton, {}, table()->rectForRow({0, row}).center());
        settle();
    }
    // Leaves the field in editing, which the tests of unfinished input rely on. Selecting
    // everything first makes the new text replace the old one.
    void type(int row, const QString &text) {
        auto *field = cell(row)->rightTF();
        QTest::mouseClick(field, Qt::LeftButton);
        field->selectAll();
        QTest::keyClicks(field, text);
    }
    void pressDone() {
        // Takes the item of the first pane in the stack, whichever pane is on top.
        navigation->viewControllers().front()->navigationItem()->rightItems().front()->perform();
        settle();
    }

    // Has to list the keys of the entries above; one that is missing here would carry its value
    // from test to test.
    const QStringList keys{u"on"_s, u"name"_s, u"number"_s, u"level"_s, u"order"_s};
    Defaults &store = Defaults::standard();
    QTemporaryDir folder;
    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<NavigationController> navigation;
    // One element for each notification, holding the keys it reported.
    QList<QStringList> notices;
    // Declared after the list it fills, so it is destroyed before that list.
    Observation observation = NotificationCenter::defaultCenter().addObserver(
        kKTSettingsChangedNotification, [this](const Notification &notice) {
            notices << notice.userInfo.value(KTSettingsChangedNotificationKeyKeySet).toStringList();
        });
};

TEST_F(SettingsTest, EveryKindOfRowObeysMouseKeyboardAndTouch) {
    enum Device { Mouse, Keyboard, Touch };
    for (const Device device : {Mouse, Keyboard, Touch}) {
        // The keyboard finds its row by counting from the top and ignores the control; mouse and
        // touch aim at the middle of the control.
        const auto press = [&](int row, QWidget *control) {
            if (device == Keyboard) {
                table()->setFocus(Qt::TabFocusReason);
                QTest::keyClick(table(), Qt::Key_Home);
                for (int i = 0; i < row; ++i)
                    QTest::keyClick(table(), Qt::Key_Down);
                QTest::keyClick(table(), Qt::Key_Return);
            } else if (device == Mouse) {
                QTest::mouseClick(control, Qt::LeftButton);
            } else {
                const QPoint place = control->mapTo(window.get(), control->rect().center());
                // A swipe that ends where it began is a tap.
                swipe(place, place);
            }
            settle();
        };
        press(0, cell(0)->rightSwitch());
        press(1, cell(1)->rightTF());
        cell(1)->rightTF()->selectAll();
        QTest::keyClicks(cell(1)->rightTF(), "Note");
        auto *slider = cell(3)->slider();
        // The default of 0.5 puts the thumb in the middle, so the drag starts on it, and moving 60
        // to the right must give more than 0.5.
        const QPoint middle = slider->rect().center(), further = middle + QPoint(60, 0);
        if (device == Mouse) {
            drag(slider, middle, further);
        } else if (device == Touch) {
            swipe(slider->mapTo(window.get(), middle), slider->mapTo(window.get(), further));
        } else {
            slider->setFocus(Qt::TabFocusReason);
            QTest::keyClick(slider, Qt::Key_Right);
        }
        // From here on cell(0) belongs to the child pane. Pressing it opens the list of values,
        // and choosing the second one returns to the pane without a pop() of its own.
        press(7, cell(7));
        EXPECT_EQ(cell(0)->string(), u"First"_s);
        press(0, cell(0));
        press(1, table()->cellForRow({0, 1}));
        EXPECT_EQ(cell(0)->string(), u"Second"_s);
        navigation->pop();
        settle();
        pressDone();

        EXPECT_TRUE(store.boolean(u"on"_s)) << device;
        EXPECT_EQ(store.string(u"name"_s), u"Note"_s) << device;
        EXPECT_GT(store.real(u"level"_s), 0.5) << device;
        EXPECT_EQ(store.integer(u"order"_s), 2) << device;
        // Overwrites the values that were just stored, so that the next device starts again with
        // the switch off, "Memo", 0.5 and the first order.
        KTUISettingsViewController::setDefaultSettingsForAllSettings();
        open();
    }
}

TEST_F(SettingsTest, OneNotificationTellsOfAllPanesAndTheValuesStay) {
    // The screen is already open, and the shared controller can't be put into a second navigation
    // controller.
    EXPECT_EQ(KTUISettingsViewController::sharedControllerInNavigationController(), nullptr);
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    type(1, u"Note"_s);
    click(7);
    click(0);
    click(1);
    navigation->pop();
    settle();
    // Leaving a child pane stores nothing yet: the order is still the default 1 although 2 was
    // chosen.
    EXPECT_EQ(store.integer(u"order"_s), 1);
    EXPECT_TRUE(notices.isEmpty());

    pressDone();
    ASSERT_EQ(notices.size(), 1);
    // Keys from the first pane and the child pane come together in one notification; the untouched
    // number and level are absent.
    EXPECT_THAT(notices[0], UnorderedElementsAre(u"on"_s, u"name"_s, u"order"_s));
    ASSERT_TRUE(store.synchronize());
    // As the next start reads them.
    const Defaults stored(
        Containers::library() + u"/Preferences/"_s + Identity::bundleIdentifier + u".plist"_s);
    EXPECT_EQ(stored.value(u"on"_s), true);
    EXPECT_EQ(stored.value(u"name"_s), u"Note"_s);
    EXPECT_EQ(stored.value(u"order"_s), 2);
}

TEST_F(SettingsTest, KeepWhatChangedWhileTheyWereShown) {
    // The name and the order aren't touched on the screen, so writing back the "Memo" and 1 it was
    // opened with would undo these changes.
    store.set(u"on"_s, true);
    store.set(u"name"_s, u"Elsewhere"_s);
    store.set(u"order"_s, qint64(2));
    // There and back again is no change either.
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    pressDone();
    EXPECT_EQ(store.string(u"name"_s), u"Elsewhere"_s);
    EXPECT_EQ(store.integer(u"order"_s), 2);
    EXPECT_TRUE(notices.isEmpty());
}

// Goes through four ways out: the Done item, a dismissal by the user, the same from a deeper pane,
// and closing the window. Where text is typed, the field is still being edited at that moment.
TEST_F(SettingsTest, KeepTheLastWordsHoweverTheyAreLeft) {
    type(1, u"Done"_s);
    pressDone();
    EXPECT_EQ(store.string(u"name"_s), u"Done"_s);

    open();
    type(1, u"Swiped"_s);
    navigation->presentation()->endByUser();
    settle();
    EXPECT_EQ(store.string(u"name"_s), u"Swiped"_s);

    // A list of values stands above the pane that was changed.
    open();
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    click(7);
    click(0);
    navigation->presentation()->endByUser();
    settle();
    EXPECT_TRUE(store.boolean(u"on"_s));

    open();
    type(1, u"Closed"_s);
    // No settle() follows, so the value has to be stored by the time close() returns.
    window->close();
    EXPECT_EQ(store.string(u"name"_s), u"Closed"_s);
    // One notification for each of the four times the screen was left.
    EXPECT_EQ(notices.size(), 4);
}

TEST_F(SettingsTest, ANumberThatWasTypedStaysOne) {
    type(2, u"12"_s);
    // Starting to edit another field ends the editing of the number, yet the store must keep 80
    // until the screen is left.
    type(1, u"x"_s);
    EXPECT_EQ(store.value(u"number"_s), 80);
    // The helper's action cuts 1000 to 100 when editing ends, and the cell has to show the
    // corrected number.
    type(2, u"1000"_s);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"100"_s);
    pressDone();
    // Checked apart from the value, because variants holding 100 as an int or a double would
    // compare equal as well.
    EXPECT_EQ(store.value(u"number"_s).typeId(), QMetaType::LongLong);
    EXPECT_EQ(store.value(u"number"_s), 100);

    open();
    // A text that is no number is dropped for the last good value, 100.
    type(2, u"many"_s);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"100"_s);
    pressDone();
    // Still the notification of the first round, where the name became "x" and the number 100; the
    // second round changed nothing and so sent none.
    EXPECT_EQ(notices.last(), (QStringList{u"name"_s, u"number"_s}));

    // "nan" is a number to some.
    store.set(u"number"_s, u"90"_s);
    open();
    type(2, u"nan"_s);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"90"_s);
    // The store held the text "90", but the typed number must be saved as a 64-bit integer, which
    // is the kind of the entry's default.
    type(2, u"70"_s);
    pressDone();
    EXPECT_EQ(store.value(u"number"_s), qint64(70));
    EXPECT_EQ(store.value(u"number"_s).typeId(), QMetaType::LongLong);
}

TEST_F(SettingsTest, ValuesOfAnotherKindDoNotBendTheNewOnes) {
    // The screen has to be closed first, so that open() reads the values set below.
    pressDone();
    // An integer where the slider expects a fraction: if the new value took the old one's kind,
    // 0.5 could not be kept.
    store.set(u"level"_s, qint64(0));
    store.set(u"order"_s, u"1"_s);
    store.set(u"name"_s, qint64(2026));
    open();
    type(1, u"Note"_s);
    auto *slider = cell(3)->slider();
    // The stored 0 puts the thumb at the start, so it is dragged from where it really is to the
    // middle. The tolerance of 0.1 below allows for the pixels.
    drag(slider, slider->currentThumbRect().center().toPoint(), slider->rect().center());
    click(7);
    // The stored text "1" must still match the integer 1 among the values.
    EXPECT_EQ(cell(0)->string(), u"First"_s);
    click(0);
    click(1);
    navigation->pop();
    settle();
    pressDone();
    EXPECT_EQ(store.value(u"name"_s), u"Note"_s);
    EXPECT_NEAR(store.real(u"level"_s), 0.5, 0.1);
    EXPECT_EQ(store.value(u"order"_s).typeId(), QMetaType::LongLong);
    EXPECT_EQ(store.value(u"order"_s), 2);
}

TEST_F(SettingsTest, ADoublePressOpensOnePaneAndChoosesOneValue) {
    const auto pressTwice = [&](int row) {
        QWidget *view = table()->viewport();
        const QPoint place = view->mapTo(window.get(), table()->rectForRow({0, row}).center());
        for (int press = 0; press < 2; ++press) {
            // Looked up anew for each press, as the first one may have brought another pane under
            // the same place.
            QWidget *under = window->childAt(place);
            QTest::mouseClick(under, Qt::LeftButton, {}, under->mapFrom(window.get(), place));
            settle(0.1);
        }
        settle();
    };
    pressTwice(7);
    // The first pane and one child pane; a second press that got through would make it three.
    EXPECT_EQ(navigation->viewControllers().size(), 2);
    click(0);
    ASSERT_EQ(navigation->viewControllers().size(), 3);
    // Choosing a value goes back one level, from three panes to two. If the second press counted
    // too, it would act on the pane below.
    pressTwice(1);
    EXPECT_EQ(navigation->viewControllers().size(), 2);

    navigation->pop();
    settle();
    // Kept in a variable because table() would give the new pane's table after the first Return,
    // while both keys are meant for this one.
    auto *pane = table();
    pane->setFocus(Qt::TabFocusReason);
    QTest::keyClick(pane, Qt::Key_End);
    QTest::keyClick(pane, Qt::Key_Return);
    QTest::keyClick(pane, Qt::Key_Return);
    settle();
    EXPECT_EQ(navigation->viewControllers().size(), 2);
}

TEST_F(SettingsTest, AScreenReaderHearsWhatCanBePressed) {
    const auto of = [&](int row) { return QAccessible::queryAccessibleInterface(cell(row)); };
    // Has to precede the first query, since Qt keeps the accessible interface it once made for a
    // widget.
    Accessibility::install();
    EXPECT_EQ(of(1)->role(), QAccessible::ListItem);
    EXPECT_EQ(of(4)->role(), QAccessible::Button);
    EXPECT_EQ(of(7)->role(), QAccessible::Button);
    EXPECT_FALSE(of(7)->state().disabled);
    // Buttons aren't counted as the items of a list.
    EXPECT_EQ(QAccessible::queryAccessibleInterface(table())->role(), QAccessible::Grouping);
    cell(1)->setValueEnabled(false);
    EXPECT_TRUE(of(1)->state().disabled);

    Announcements heard;
    table()->setFocus(Qt::TabFocusReason);
    // The switch starts off, so the two spaces must announce "On" and then "Off". Focusing the
    // table and going to the row must add nothing to that.
    for (auto key : {Qt::Key_Home, Qt::Key_Space, Qt::Key_Space})
        QTest::keyClick(table(), key);
    EXPECT_THAT(heard.take(), ElementsAre(u"On"_s, u"Off"_s));
}

TEST_F(SettingsTest, ButtonsAskBeforeTheyActAndLabelsTakeAnyText) {
    // Only "%@" is replaced. The "%d" of the title and the "%s" of the result are plain text.
    EXPECT_EQ(cell(6)->name(), u"50 %d of 100 %s"_s);
    click(4);
    EXPECT_THAT(Helper::calls, ElementsAre(u"Press"_s));
    click(5);
    // Null if something other than an alert is on top, which the next line turns into a failure
    // before it is used.
    const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
    ASSERT_TRUE(question);
    EXPECT_EQ(question->title(), u"Ask?"_s);
    ASSERT_EQ(question->actions().size(), 2);
    EXPECT_EQ(question->actions()[0]->style(), AlertAction::Style::Destructive);
    // Showing the question must not run the action yet; the second call comes after choosing the
    // destructive answer.
    EXPECT_EQ(Helper::calls.size(), 1);
    question->choose(question->actions()[0]);
    settle();
    EXPECT_THAT(Helper::calls, ElementsAre(u"Press"_s, u"Ask"_s));
}

TEST(SettingsDescriptions, ShowWhatTheirConditionsAllow) {
    const auto group = [](const QString &title, const QVariantMap &more = {}) {
        return entry(u"Group"_s, title, more);
    };
    const auto row = [](const QString &title, const QVariantMap &more = {}) {
        return entry(u"ToggleSwitch"_s, title, more);
    };
    // Rows before the first group form a section without a title. Group "B" isn't shown, so "d"
    // after it joins "A"; "f" falls out because no class "Nobody" is registered, and "C" stays
    // although it is empty.
    const QVariantList description{row(u"a"_s), group(u"A"_s), row(u"b"_s, {{u"Condition"_s, u"isMet"_s}}),
        row(u"c"_s, {{u"Condition"_s, u"isNotMet"_s}}), group(u"B"_s, {{u"Condition"_s, u"isNotMet"_s}}),
        // Compared as numbers: as texts, 9 would be the highest.
        row(u"d"_s, {{u"MinimumOSVersion"_s, u"9.10"_s}}), row(u"e"_s, {{u"MinimumOSVersion"_s, u"1000"_s}}),
        entry(u"ViewController"_s, u"f"_s, {{u"Class"_s, u"Nobody"_s}}), group(u"C"_s)};
    // Writes each section as its title, a colon and its row titles, such as "A:bd".
    const auto shown = [&](const ObjectPointer &helper) {
        QStringList texts;
        for (const auto &section : Manager::filterDescription(description, helper)) {
            QString text = section.group.value(u"Title"_s).toString() + u':';
            for (const QVariantMap &row : section.rows)
                text += row.value(u"Title"_s).toString();
            texts << text;
        }
        return texts;
    };
    EXPECT_THAT(shown(make<Helper>()), ElementsAre(u":a"_s, u"A:bd"_s, u"C:"_s));
    // Without a helper a condition can't be met, so "b" disappears too.
    EXPECT_THAT(shown(nullptr), ElementsAre(u":a"_s, u"A:d"_s, u"C:"_s));
}

TEST(SettingsDescriptions, MakeTitlesOfDurations) {
    // Seconds may be integers, fractions or text. The formatter fills the empty titles, 300.0
    // giving "5 minutes", and leaves "Never" as it is.
    EXPECT_THAT(Manager::titlesForMultiValueDescription({{u"Values"_s, QVariantList{0, 60, 300.0, u"3600"_s}},
                    {u"Titles"_s, QVariantList{u"Never"_s, u""_s, u""_s, u""_s}},
                    {u"TitlesFormatter"_s, u"DateComponentFormatter"_s}}),
        ElementsAre(u"Never"_s, u"1 minute"_s, u"5 minutes"_s, u"1 hour"_s));
}

} // namespace
