/*
 * Runs the selector coordinators from their start to their answer and checks what the callback
 * receives: the chosen values, or nothing. A test makes a coordinator, sets its options and starts
 * it, which puts the selector on screen, and then acts on that screen as a user would. Answers are
 * collected as texts, so a missing or doubled one shows up in the count. Other tests change the
 * list from the screen and from the program and check that the two stay in agreement. The text
 * tests reuse the helpers, with the suggestions in section 1.
 */
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorCoordinator.h"

#include "InHouseLibrary/Interface/Lists/KTUITextSelectorViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

class CoordinatorTest : public InterfaceTest {
protected:
    CoordinatorTest() {
        registerValueSelectors();
        window->setRootViewController(root);
    }
    // Has to come before click, rows and press, which work on the screen found here. A second
    // start points them to the new screen.
    void start(KTUIValueSelectorCoordinator &coordinator) {
        coordinator.startCoordinator();
        settle();
        screen = std::dynamic_pointer_cast<KTUIValueSelectorViewController>(coordinator.controller());
        ASSERT_TRUE(screen);
    }
    // An absent list is written as "nothing", while an empty one would give an empty text, so the
    // two can be told apart. The callback writes to the fixture, which therefore has to outlive
    // the coordinator.
    std::shared_ptr<KTUIValueSelectorCoordinator> makeList(const QVariantList &values) {
        return make<KTUIValueSelectorCoordinator>(
            root, values, QVariantList(), [this](const std::optional<QVariantList> &chosen) {
                answers << (chosen ? QVariant(*chosen).toStringList().join(' ') : u"nothing"_s);
            });
    }
    void click(const IndexPath &path) {
        const QRect place = screen->tableView()->rectForRow(path);
        QTest::mouseClick(
            screen->tableView()->viewport(), Qt::LeftButton, {}, place.topLeft() + QPoint(60, 15));
        settle();
    }
    QString rows(int section = 0) {
        QStringList texts;
        for (int row = 0; row < screen->tableView()->numberOfRows(section); ++row) {
            const auto *cell = screen->tableView()->cellForRow({section, row});
            texts << cell->text() + (cell->accessory() == TableViewCell::Accessory::Checkmark ? "*" : "");
        }
        return texts.join(' ');
    }
    // Insists on a single button, so that index 0 can't be the wrong one of several.
    void press(const BarButtonItems &items) {
        ASSERT_EQ(items.size(), 1);
        items[0]->perform();
        settle();
    }

    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<KTUIValueSelectorViewController> screen;
    QStringList answers;
};

TEST_F(CoordinatorTest, OneValueIsChosenAtOnceOrWithDone) {
    auto list = makeList({"a", "b", "c"});
    start(*list);
    click({0, 1});
    EXPECT_EQ(rows(), "a b* c");
    EXPECT_EQ(answers, (QStringList{"b"}));
    // The choice has already been answered, so stopping must not add a "nothing" to it.
    list->stopCoordinator();
    settle();
    EXPECT_EQ(answers.size(), 1);

    list = makeList({"a", "b", "c"});
    list->setConfirmsSingleSelection(true);
    start(*list);
    click({0, 1});
    click({0, 2});
    // The one answer is still the b from the first list: neither tap has been reported, and the
    // second has only moved the choice from b to c.
    EXPECT_EQ(answers.size(), 1);
    press(screen->navigationItem()->rightItems());
    EXPECT_EQ(answers.last(), "c");
}

TEST_F(CoordinatorTest, EveryWayOutAnswersOnce) {
    // The ways to leave without choosing: the button, the user ending the presentation, and the
    // program stopping the coordinator.
    const std::function<void(KTUIValueSelectorCoordinator &)> ways[] = {
        [&](auto &) { press(screen->navigationItem()->rightItems()); }, // Cancel, of a list alone
        [&](auto &) { root->presentedViewController()->presentation()->endByUser(); },
        [&](auto &list) { list.stopCoordinator(); },
    };
    for (const auto &leave : ways) {
        answers.clear();
        const auto list = makeList({"a"});
        start(*list);
        leave(*list);
        settle();
        // Stops the coordinator once more after it has already ended, to show that the answer
        // isn't given a second time.
        list->stopCoordinator();
        settle();
        EXPECT_EQ(answers, (QStringList{"nothing"}));
    }
    answers.clear();
    // This one is never started, and it is released at the end of the statement. Its callback is
    // still answered, so a caller waiting for it isn't left without an answer.
    makeList({"a"});
    EXPECT_EQ(answers, (QStringList{"nothing"}));
}

TEST_F(CoordinatorTest, SeveralValuesAreToggled) {
    const auto list = makeList({"a", "b", "c"});
    list->setAllowsMultipleSelection(true);
    list->setSelectedValues({"a"});
    start(*list);
    // Starting from a, these taps turn c on, b on and c off again, which leaves a and b.
    click({0, 2});
    click({0, 1});
    click({0, 2});
    EXPECT_EQ(rows(), "a* b* c");
    press(screen->navigationItem()->rightItems());
    EXPECT_EQ(answers, (QStringList{"a b"}));
}

TEST_F(CoordinatorTest, DeletedValuesAreNotChosenAnyMore) {
    const auto list = makeList({"a", "b", "c"});
    list->setAllowsMultipleSelection(true);
    list->setCanEditValues(true);
    list->setSelectedValues({"a"});
    start(*list);
    click({0, 1});
    click({0, 2});
    // Row 0 twice deletes a and then b, which has moved up into its place. All three were chosen,
    // so the choice has to shrink along with the list.
    for (int row : {0, 0})
        screen->commitEditing(screen->tableView(), EditingStyle::Delete, {0, row});
    settle();
    EXPECT_EQ(rows(), "c*");
    press(screen->navigationItem()->rightItems());
    EXPECT_EQ(answers, (QStringList{"c"}));
}

TEST_F(CoordinatorTest, ARowSaysWhyThereAreNoValues) {
    const auto list = makeList({});
    start(*list);
    EXPECT_EQ(rows(), "Nothing here");
    screen->setFetchingValues(true);
    settle();
    EXPECT_EQ(rows(), "Loading…");
    // The error takes the place of "Loading…" although fetching has not been set back to false.
    screen->setValuesFetchError(Error("Test", 1, "No microphone answers."));
    settle();
    EXPECT_EQ(rows(), "No microphone answers.");
    // The message is a row like the others to the mouse, but tapping it must not count as a
    // choice.
    click({0, 0});
    EXPECT_TRUE(answers.isEmpty());
    list->setValues({"a", "b", "c", "d", "e"});
    // Hands the coordinator's new values to the screen that is already showing.
    list->updateControllerWithValues();
    // The first three values stay in section 0 and the rest move to section 1, so row 1 there is
    // the value at 3 + 1 = 4, which is e.
    screen->setSplitValuesIndex(3);
    settle();
    EXPECT_EQ(rows(0) + " | " + rows(1), "a b c | d e");
    click({1, 1});
    EXPECT_EQ(answers, (QStringList{"e"}));
    // An index past the five values leaves them all in section 0, and e keeps its mark.
    screen->setSplitValuesIndex(9);
    settle();
    EXPECT_EQ(rows(), "a b c d e*");
}

TEST_F(CoordinatorTest, TheListFollowsWhatTheUserDoesToIt) {
    const auto list = makeList({"a", "b", "c"});
    list->setSelectedValues({"b"});
    list->setConfirmsSingleSelection(true);
    list->setCanEditValues(true);
    list->setCanMoveValues(true);
    start(*list);
    auto *table = screen->tableView();
    // Deletes b, the chosen value, so the coordinator's selection becomes empty too.
    table->dataSource()->commitEditing(table, EditingStyle::Delete, {0, 1});
    settle();
    EXPECT_EQ(rows(), "a c");
    EXPECT_TRUE(list->selectedValues().isEmpty());
    screen->setEditing(true);
    table->setFocus();
    QTest::keyClick(table, Qt::Key_Home);
    // Alt with an arrow key moves the current row itself. Home has made that a, which changes
    // places with c.
    QTest::keyClick(table, Qt::Key_Down, Qt::AltModifier);
    settle();
    EXPECT_EQ(rows(), "c a");
    EXPECT_EQ(list->values(), (QVariantList{"c", "a"}));
    EXPECT_TRUE(list->isValuesModified());

    // What is shown has gone meanwhile: no other value suffers for it.
    list->setValues({"d", "e"});
    table->dataSource()->commitEditing(table, EditingStyle::Delete, {0, 1});
    EXPECT_EQ(rows(), "d e");
    // The same for moving: the keys are meant for d in the old rows, so f, g and h keep their
    // order.
    list->setValues({"f", "g", "h"});
    QTest::keyClick(table, Qt::Key_Home);
    QTest::keyClick(table, Qt::Key_Down, Qt::AltModifier);
    settle();
    EXPECT_EQ(rows(), "f g h");
    list->setValues({});
    // Index 2 is from the old rows and lies outside the list, which is empty now.
    table->dataSource()->commitEditing(table, EditingStyle::Delete, {0, 2});
    EXPECT_EQ(list->values(), QVariantList());
    // The flag was true before the values were replaced, and the edits that were turned down since
    // have not set it again.
    EXPECT_FALSE(list->isValuesModified());
}

// Starts a text selector with the text "Old" and three suggestions before the test body runs, so a
// test can type at once.
class TextCoordinatorTest : public CoordinatorTest {
protected:
    TextCoordinatorTest() {
        coordinator = make<KTUITextSelectorCoordinator>(root, QVariantList{"a", "b", "c"}, "Old",
            [this](const QVariant &value, const std::optional<QVariantList> &suggestions) {
                // The text comes first and the suggestions follow as entries of their own in the
                // same list. Without suggestions nothing is added, so a cancel leaves just
                // "nothing".
                answers << (value.isValid() ? value.toString() : u"nothing"_s);
                answers << (suggestions ? QVariant(*suggestions).toStringList() : QStringList());
            });
        start(*coordinator);
        // Takes whatever has the focus after the start, so it is null unless the selector has put
        // the cursor into its field.
        field = dynamic_cast<TextField *>(QApplication::focusWidget());
    }
    std::shared_ptr<KTUITextSelectorCoordinator> coordinator;
    TextField *field = nullptr;
};

TEST_F(TextCoordinatorTest, ReturnAndDoneBothTakeWhatIsTyped) {
    ASSERT_TRUE(field);
    EXPECT_EQ(field->text(), "Old");
    field->selectAll();
    QTest::keyClicks(field, "c");
    QTest::keyClick(field, Qt::Key_Return);
    // The first c is the answer; the other three entries are the suggestions, with c moved from
    // the end to the front. "Old" was replaced before it was confirmed and isn't among them.
    EXPECT_EQ(answers, (QStringList{"c", "c", "a", "b"}));
}

TEST_F(TextCoordinatorTest, DoneTakesTheTextAsTheUserSeesIt) {
    ASSERT_TRUE(field);
    click({1, 1});
    EXPECT_EQ(field->text(), "b");
    // Tapping b puts it into the field, marks it and moves it to the front. Once 2 is typed behind
    // it, no suggestion equals the text and the mark goes.
    EXPECT_EQ(rows(1), "b* a c");
    QTest::keyClick(field, Qt::Key_End);
    QTest::keyClicks(field, "2");
    EXPECT_EQ(rows(1), "b a c");
    press(screen->navigationItem()->rightItems());
    // The answer b2 is followed by the suggestions, which now begin with b2 as well.
    EXPECT_EQ(answers, (QStringList{"b2", "b2", "b", "a", "c"}));
}

TEST_F(TextCoordinatorTest, CancelTakesNothing) {
    press(screen->navigationItem()->leftItems());
    EXPECT_EQ(answers, (QStringList{"nothing"}));
}

} // namespace
