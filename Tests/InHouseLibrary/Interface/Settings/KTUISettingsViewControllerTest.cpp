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
    QVariantMap entry{{u"Type"_qs, QString(u"PS"_qs + type + u"Specifier"_qs)}, {u"Title"_qs, title}};
    entry.insert(more);
    return entry;
}

class Helper : public KTUISettingsHelper {
public:
    void init() {
        addMethod(u"isMet"_qs, [](const Call &) { return true; });
        addMethod(u"isNotMet"_qs, [](const Call &) { return 0; });
        addMethod(u"percentage"_qs, [](const Call &) { return u"100 %s"_qs; });
        addAction(u"press"_qs, [](const Call &call) { calls << call.cell->name(); });
        addAction(u"keepBelow100"_qs, [](const Call &call) {
            QVariant &number = (*call.values)[u"number"_qs];
            number = std::min<qint64>(number.toLongLong(), 100);
        });
    }
    inline static QStringList calls;
};

const QVariantList entries{
    entry(u"ToggleSwitch"_qs, u"On"_qs, {{u"Key"_qs, u"on"_qs}, {u"DefaultValue"_qs, false}}),
    entry(u"TextField"_qs, u"Name"_qs, {{u"Key"_qs, u"name"_qs}, {u"DefaultValue"_qs, u"Memo"_qs}}),
    entry(u"TextField"_qs, u"Number"_qs,
        {{u"Key"_qs, u"number"_qs}, {u"DefaultValue"_qs, qint64(80)},
            {u"OnValueChanged"_qs, u"keepBelow100"_qs}}),
    entry(u"Slider"_qs, u"Level"_qs, {{u"Key"_qs, u"level"_qs}, {u"DefaultValue"_qs, 0.5}}),
    entry(u"Button"_qs, u"Press"_qs, {{u"Selector"_qs, u"press:"_qs}}),
    entry(u"Button"_qs, u"Ask"_qs,
        {{u"Selector"_qs, u"press"_qs}, {u"Confirm"_qs, true}, {u"ConfirmDestructive"_qs, u"Go"_qs}}),
    entry(u"Label"_qs, u"50 %d of %@"_qs, {{u"Selector"_qs, u"percentage"_qs}}),
    entry(u"ChildPane"_qs, u"More"_qs,
        {{u"PreferenceSpecifiers"_qs, QVariantList{entry(u"MultiValue"_qs, u"Order"_qs,
                                          {{u"Key"_qs, u"order"_qs}, {u"DefaultValue"_qs, qint64(1)},
                                              {u"Values"_qs, QVariantList{qint64(1), qint64(2)}},
                                              {u"Titles"_qs, QVariantList{u"First"_qs, u"Second"_qs}}})}}}),
};

class SettingsTest : public InterfaceTest {
protected:
    SettingsTest() {
        ClassRegistry::shared().add(u"Helper"_qs, [] { return make<Helper>(); });
        const QString file = folder.filePath(u"Settings.plist"_qs);
        PropertyList::writeFile(
            QVariantMap{{u"HelperClass"_qs, u"Helper"_qs}, {u"PreferenceSpecifiers"_qs, entries}}, file,
            PropertyList::Format::Xml);
        KTLibrarySettings::sharedSettings().setObject(file, kKTSettingsFileName);
        for (const QString &key : keys)
            store.remove(key);
        KTUISettingsViewController::setDefaultSettingsForUnsetSettings();
        Helper::calls.clear();
        window->setRootViewController(root);
        open();
    }

    void open() {
        const auto shared = KTUISettingsViewController::sharedController();
        shared->setPathForFileWithSettingsDescription(KTUISettingsViewController::defaultSettingsFileName());
        shared->reset();
        navigation = KTUISettingsViewController::sharedControllerInNavigationController();
        root->present(navigation);
        settle();
    }
    TableView *table() {
        return dynamic_cast<TableViewController &>(*navigation->topViewController()).tableView();
    }
    KTUIDetailTableViewCell *cell(int row) {
        return dynamic_cast<KTUIDetailTableViewCell *>(table()->cellForRow({0, row}));
    }
    void click(int row) {
        QTest::mouseClick(table()->viewport(), Qt::LeftButton, {}, table()->rectForRow({0, row}).center());
        settle();
    }
    void type(int row, const QString &text) {
        auto *field = cell(row)->rightTF();
        QTest::mouseClick(field, Qt::LeftButton);
        field->selectAll();
        QTest::keyClicks(field, text);
    }
    void pressDone() {
        navigation->viewControllers().front()->navigationItem()->rightItems().front()->perform();
        settle();
    }

    const QStringList keys{u"on"_qs, u"name"_qs, u"number"_qs, u"level"_qs, u"order"_qs};
    Defaults &store = Defaults::standard();
    QTemporaryDir folder;
    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<NavigationController> navigation;
    QList<QStringList> notices;
    Observation observation = NotificationCenter::defaultCenter().addObserver(
        kKTSettingsChangedNotification, [this](const Notification &notice) {
            notices << notice.userInfo.value(KTSettingsChangedNotificationKeyKeySet).toStringList();
        });
};

TEST_F(SettingsTest, EveryKindOfRowObeysMouseKeyboardAndTouch) {
    enum Device { Mouse, Keyboard, Touch };
    for (const Device device : {Mouse, Keyboard, Touch}) {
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
                swipe(place, place);
            }
            settle();
        };
        press(0, cell(0)->rightSwitch());
        press(1, cell(1)->rightTF());
        cell(1)->rightTF()->selectAll();
        QTest::keyClicks(cell(1)->rightTF(), "Note");
        auto *slider = cell(3)->slider();
        const QPoint middle = slider->rect().center(), further = middle + QPoint(60, 0);
        if (device == Mouse) {
            drag(slider, middle, further);
        } else if (device == Touch) {
            swipe(slider->mapTo(window.get(), middle), slider->mapTo(window.get(), further));
        } else {
            slider->setFocus(Qt::TabFocusReason);
            QTest::keyClick(slider, Qt::Key_Right);
        }
        press(7, cell(7));
        EXPECT_EQ(cell(0)->string(), u"First"_qs);
        press(0, cell(0));
        press(1, table()->cellForRow({0, 1}));
        EXPECT_EQ(cell(0)->string(), u"Second"_qs);
        navigation->pop();
        settle();
        pressDone();

        EXPECT_TRUE(store.boolean(u"on"_qs)) << device;
        EXPECT_EQ(store.string(u"name"_qs), u"Note"_qs) << device;
        EXPECT_GT(store.real(u"level"_qs), 0.5) << device;
        EXPECT_EQ(store.integer(u"order"_qs), 2) << device;
        KTUISettingsViewController::setDefaultSettingsForAllSettings();
        open();
    }
}

TEST_F(SettingsTest, OneNotificationTellsOfAllPanesAndTheValuesStay) {
    EXPECT_EQ(KTUISettingsViewController::sharedControllerInNavigationController(), nullptr);
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    type(1, u"Note"_qs);
    click(7);
    click(0);
    click(1);
    navigation->pop();
    settle();
    EXPECT_EQ(store.integer(u"order"_qs), 1);
    EXPECT_TRUE(notices.isEmpty());

    pressDone();
    ASSERT_EQ(notices.size(), 1);
    EXPECT_THAT(notices[0], UnorderedElementsAre(u"on"_qs, u"name"_qs, u"order"_qs));
    ASSERT_TRUE(store.synchronize());
    // As the next start reads them.
    const Defaults stored(
        Containers::library() + u"/Preferences/"_qs + Identity::bundleIdentifier + u".plist"_qs);
    EXPECT_EQ(stored.value(u"on"_qs), true);
    EXPECT_EQ(stored.value(u"name"_qs), u"Note"_qs);
    EXPECT_EQ(stored.value(u"order"_qs), 2);
}

TEST_F(SettingsTest, KeepWhatChangedWhileTheyWereShown) {
    store.set(u"on"_qs, true);
    store.set(u"name"_qs, u"Elsewhere"_qs);
    store.set(u"order"_qs, qint64(2));
    // There and back again is no change either.
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    pressDone();
    EXPECT_EQ(store.string(u"name"_qs), u"Elsewhere"_qs);
    EXPECT_EQ(store.integer(u"order"_qs), 2);
    EXPECT_TRUE(notices.isEmpty());
}

TEST_F(SettingsTest, KeepTheLastWordsHoweverTheyAreLeft) {
    type(1, u"Done"_qs);
    pressDone();
    EXPECT_EQ(store.string(u"name"_qs), u"Done"_qs);

    open();
    type(1, u"Swiped"_qs);
    navigation->presentation()->endByUser();
    settle();
    EXPECT_EQ(store.string(u"name"_qs), u"Swiped"_qs);

    // A list of values stands above the pane that was changed.
    open();
    QTest::mouseClick(cell(0)->rightSwitch(), Qt::LeftButton);
    click(7);
    click(0);
    navigation->presentation()->endByUser();
    settle();
    EXPECT_TRUE(store.boolean(u"on"_qs));

    open();
    type(1, u"Closed"_qs);
    window->close();
    EXPECT_EQ(store.string(u"name"_qs), u"Closed"_qs);
    EXPECT_EQ(notices.size(), 4);
}

TEST_F(SettingsTest, ANumberThatWasTypedStaysOne) {
    type(2, u"12"_qs);
    type(1, u"x"_qs);
    EXPECT_EQ(store.value(u"number"_qs), 80);
    type(2, u"1000"_qs);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"100"_qs);
    pressDone();
    EXPECT_EQ(store.value(u"number"_qs).typeId(), QMetaType::LongLong);
    EXPECT_EQ(store.value(u"number"_qs), 100);

    open();
    type(2, u"many"_qs);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"100"_qs);
    pressDone();
    EXPECT_EQ(notices.last(), (QStringList{u"name"_qs, u"number"_qs}));

    // "nan" is a number to some.
    store.set(u"number"_qs, u"90"_qs);
    open();
    type(2, u"nan"_qs);
    cell(2)->stopEditing();
    EXPECT_EQ(cell(2)->string(), u"90"_qs);
    type(2, u"70"_qs);
    pressDone();
    EXPECT_EQ(store.value(u"number"_qs), qint64(70));
    EXPECT_EQ(store.value(u"number"_qs).typeId(), QMetaType::LongLong);
}

TEST_F(SettingsTest, ValuesOfAnotherKindDoNotBendTheNewOnes) {
    pressDone();
    store.set(u"level"_qs, qint64(0));
    store.set(u"order"_qs, u"1"_qs);
    store.set(u"name"_qs, qint64(2026));
    open();
    type(1, u"Note"_qs);
    auto *slider = cell(3)->slider();
    drag(slider, slider->currentThumbRect().center().toPoint(), slider->rect().center());
    click(7);
    EXPECT_EQ(cell(0)->string(), u"First"_qs);
    click(0);
    click(1);
    navigation->pop();
    settle();
    pressDone();
    EXPECT_EQ(store.value(u"name"_qs), u"Note"_qs);
    EXPECT_NEAR(store.real(u"level"_qs), 0.5, 0.1);
    EXPECT_EQ(store.value(u"order"_qs).typeId(), QMetaType::LongLong);
    EXPECT_EQ(store.value(u"order"_qs), 2);
}

TEST_F(SettingsTest, ADoublePressOpensOnePaneAndChoosesOneValue) {
    const auto pressTwice = [&](int row) {
        QWidget *view = table()->viewport();
        const QPoint place = view->mapTo(window.get(), table()->rectForRow({0, row}).center());
        for (int press = 0; press < 2; ++press) {
            QWidget *under = window->childAt(place);
            QTest::mouseClick(under, Qt::LeftButton, {}, under->mapFrom(window.get(), place));
            settle(0.1);
        }
        settle();
    };
    pressTwice(7);
    EXPECT_EQ(navigation->viewControllers().size(), 2);
    click(0);
    ASSERT_EQ(navigation->viewControllers().size(), 3);
    pressTwice(1);
    EXPECT_EQ(navigation->viewControllers().size(), 2);

    navigation->pop();
    settle();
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
    Accessibility::install();
    EXPECT_EQ(of(1)->role(), QAccessible::ListItem);
    EXPECT_EQ(of(4)->role(), QAccessible::Button);
    EXPECT_EQ(of(7)->role(), QAccessible::Button);
    EXPECT_FALSE(of(7)->state().disabled);
    cell(1)->setValueEnabled(false);
    EXPECT_TRUE(of(1)->state().disabled);
}

TEST_F(SettingsTest, ButtonsAskBeforeTheyActAndLabelsTakeAnyText) {
    EXPECT_EQ(cell(6)->name(), u"50 %d of 100 %s"_qs);
    click(4);
    EXPECT_THAT(Helper::calls, ElementsAre(u"Press"_qs));
    click(5);
    const auto question = std::dynamic_pointer_cast<AlertController>(window->topViewController());
    ASSERT_TRUE(question);
    EXPECT_EQ(question->title(), u"Ask?"_qs);
    ASSERT_EQ(question->actions().size(), 2);
    EXPECT_EQ(question->actions()[0]->style(), AlertAction::Style::Destructive);
    EXPECT_EQ(Helper::calls.size(), 1);
    question->choose(question->actions()[0]);
    settle();
    EXPECT_THAT(Helper::calls, ElementsAre(u"Press"_qs, u"Ask"_qs));
}

TEST(SettingsDescriptions, ShowWhatTheirConditionsAllow) {
    const auto group = [](const QString &title, const QVariantMap &more = {}) {
        return entry(u"Group"_qs, title, more);
    };
    const auto row = [](const QString &title, const QVariantMap &more = {}) {
        return entry(u"ToggleSwitch"_qs, title, more);
    };
    const QVariantList description{row(u"a"_qs), group(u"A"_qs),
        row(u"b"_qs, {{u"Condition"_qs, u"isMet"_qs}}), row(u"c"_qs, {{u"Condition"_qs, u"isNotMet"_qs}}),
        group(u"B"_qs, {{u"Condition"_qs, u"isNotMet"_qs}}),
        // Compared as numbers: as texts, 9 would be the highest.
        row(u"d"_qs, {{u"MinimumOSVersion"_qs, u"9.10"_qs}}),
        row(u"e"_qs, {{u"MinimumOSVersion"_qs, u"1000"_qs}}),
        entry(u"ViewController"_qs, u"f"_qs, {{u"Class"_qs, u"Nobody"_qs}}), group(u"C"_qs)};
    const auto shown = [&](const ObjectPointer &helper) {
        QStringList texts;
        for (const auto &section : Manager::filterDescription(description, helper)) {
            QString text = section.group.value(u"Title"_qs).toString() + u':';
            for (const QVariantMap &row : section.rows)
                text += row.value(u"Title"_qs).toString();
            texts << text;
        }
        return texts;
    };
    EXPECT_THAT(shown(make<Helper>()), ElementsAre(u":a"_qs, u"A:bd"_qs, u"C:"_qs));
    EXPECT_THAT(shown(nullptr), ElementsAre(u":a"_qs, u"A:d"_qs, u"C:"_qs));
}

TEST(SettingsDescriptions, MakeTitlesOfDurations) {
    EXPECT_THAT(
        Manager::titlesForMultiValueDescription({{u"Values"_qs, QVariantList{0, 60, 300.0, u"3600"_qs}},
            {u"Titles"_qs, QVariantList{u"Never"_qs, u""_qs, u""_qs, u""_qs}},
            {u"TitlesFormatter"_qs, u"DateComponentFormatter"_qs}}),
        ElementsAre(u"Never"_qs, u"1 minute"_qs, u"5 minutes"_qs, u"1 hour"_qs));
}

} // namespace
