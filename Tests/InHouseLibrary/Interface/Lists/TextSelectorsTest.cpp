/*
 * Checks the selectors that have a text field, one for a single text and one for several, together
 * with the recently used texts they keep in the defaults. A test stores such texts first and then
 * presents a selector, which has its field in section 0 and the stored texts in section 1. Typing,
 * tapping and deleting change the field, the items or the list, and confirming tells the delegate
 * and stores the list with the texts just used in front. What is announced to the user is checked
 * along the way.
 */
#include "InHouseLibrary/Interface/Lists/KTUIMultipleTextSelectorViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

namespace {

// Keeps the values unconverted, since the selector for several texts answers with a list and not
// with a single text.
class Listener : public KTUIValueSelectorControllerDelegate {
public:
    void valueSelectorControllerDidSelectValue(
        KTUIValueSelectorController *, const QVariant &value) override {
        answers << value;
    }
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override { answers << "cancelled"; }
    QVariantList answers;
};

class TextSelectorsTest : public InterfaceTest {
protected:
    // The texts have to be in the defaults before the key is set, because the selector takes its
    // values from there. The field must be editing at the end, as the tests go on to type without
    // tapping it.
    template <typename Selector>
    std::shared_ptr<Selector> present(const QStringList &recent) {
        Defaults::standard().set("Recent", QVariant(recent).toList());
        auto selector = make<Selector>();
        selector->setUserDefaultsKeyForValues("Recent");
        selector->setDelegate(listener);
        window->setRootViewController(root);
        root->present(make<NavigationController>(selector));
        settle();
        EXPECT_TRUE(selector->textField()->isEditing());
        return selector;
    }
    void click(KTUIValueSelectorController &selector, int row) {
        // The texts are in section 1, below the field.
        const QRect place = selector.tableView()->rectForRow({1, row});
        QTest::mouseClick(
            selector.tableView()->viewport(), Qt::LeftButton, {}, place.topLeft() + QPoint(60, 15));
        settle();
    }
    // Reads what has been stored, which differs from the selector's own values until they are
    // saved.
    static QStringList recent() { return QVariant(Defaults::standard().array("Recent")).toStringList(); }

    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    std::shared_ptr<ViewController> root = make<ViewController>();
};

TEST_F(TextSelectorsTest, ATextIsTypedOrTakenFromTheOnesUsedLately) {
    // What the user calls something isn't looked up among the program's texts.
    const auto selector = present<KTUIValueSelectorWithTextFieldController>({"Left", "b", "c"});
    EXPECT_EQ(selector->tableView()->cellForRow({1, 0})->text(), "Left");
    Announcements heard;
    click(*selector, 2);
    EXPECT_EQ(heard.take(), QStringList{"c"});
    EXPECT_EQ(selector->text(), "c");
    EXPECT_EQ(selector->tableView()->cellForRow({0, 0})->accessibleName(), "c");
    // A second press chooses no other.
    click(*selector, 2);
    // Had the first tap moved c to the front, the rows would be c, Left and b, and the second tap
    // at row 2 would have taken b.
    EXPECT_EQ(selector->text(), "c");
    EXPECT_TRUE(selector->textField()->isEditing());
    selector->textField()->selectAll();
    QTest::keyClicks(selector->textField(), "new");
    QTest::keyClick(selector->textField(), Qt::Key_Return);
    EXPECT_EQ(listener->answers, (QVariantList{"new"}));
    // The new text goes in front. The tapped c was typed over before confirming, so it keeps its
    // place.
    EXPECT_EQ(recent(), (QStringList{"new", "Left", "b", "c"}));
}

TEST_F(TextSelectorsTest, NeitherDoublesNorEmptyTextsAreKept) {
    const struct {
        // A text that is there already moves to the front instead of being added again. An empty
        // text or a lone space is answered as typed but not stored.
        QString typed;
        QStringList after;
    } cases[] = {{"b", {"b", "a"}}, {"", {"a", "b"}}, {" ", {"a", "b"}}};
    for (const auto &[typed, after] : cases) {
        // Stores a and b anew, so the order left by one case doesn't reach the next.
        const auto selector = present<KTUIValueSelectorWithTextFieldController>({"a", "b"});
        selector->setText(typed);
        selector->confirmSelectedValue();
        EXPECT_EQ(listener->answers.last(), typed);
        EXPECT_EQ(recent(), after);
        root->dismiss();
        settle();
    }
    QStringList many;
    for (int i = 0; i < 10; ++i)
        many << QString::number(i);
    const auto selector = present<KTUIValueSelectorWithTextFieldController>(many);
    selector->setText("x");
    selector->confirmSelectedValue();
    // Ten texts are kept: x comes in front of 0 to 8, and 9, the last one, drops out.
    EXPECT_EQ(recent(), QStringList("x") + many.mid(0, 9));
}

TEST_F(TextSelectorsTest, TheKeyboardChoosesAndDeletesTexts) {
    const auto selector = present<KTUIValueSelectorWithTextFieldController>({"a", "b", "c"});
    auto *table = selector->tableView();
    // The arrow key leaves the field for the table, which then receives the keys that follow.
    QTest::keyClick(selector->textField(), Qt::Key_Down);
    ASSERT_TRUE(table->hasFocus());
    QTest::keyClick(table, Qt::Key_End);
    QTest::keyClick(table, Qt::Key_Up);
    // End has gone to c and Up to b, so b is the one deleted.
    QTest::keyClick(table, Qt::Key_Delete);
    settle();
    EXPECT_EQ(selector->values(), (QVariantList{"a", "c"}));
    QTest::keyClick(table, Qt::Key_End);
    QTest::keyClick(table, Qt::Key_Return);
    settle();
    EXPECT_EQ(selector->text(), "c");
    selector->confirmSelectedValue();
    // Choosing c moves it ahead of a, and the deleted b is gone from the stored list as well.
    EXPECT_EQ(recent(), (QStringList{"c", "a"}));
}

TEST_F(TextSelectorsTest, SeveralTextsBecomeItems) {
    const auto selector = present<KTUIMultipleTextSelectorViewController>({"a", "b", "c"});
    selector->setItems({"b"});
    auto *field = selector->textField();
    QTest::keyClicks(field, "riv");
    Announcements heard;
    // What is typed stays while another is tapped. The one that is there already can't be.
    click(*selector, 1);
    click(*selector, 2);
    EXPECT_EQ(selector->items(), (QStringList{"b", "c"}));
    EXPECT_EQ(field->text(), "riv");
    QTest::keyClicks(field, "er");
    QTest::keyClick(field, Qt::Key_Return);
    settle();
    // Typing an item that exists adds no second one and announces nothing, but the field is still
    // emptied.
    QTest::keyClicks(field, "b");
    QTest::keyClick(field, Qt::Key_Return);
    settle();
    EXPECT_EQ(selector->items(), (QStringList{"b", "c", "river"}));
    EXPECT_EQ(heard.take(), (QStringList{"c added", "river added"}));
    EXPECT_EQ(field->text(), "");
    // Texts entered with Return move to the front: river gives river a b c, then b gives b river a
    // c. The tapped c has stayed in its place.
    EXPECT_EQ(QVariant(selector->values()).toStringList(), (QStringList{"b", "river", "a", "c"}));
    // Removed, it can be chosen again.
    QTest::keyClick(field, Qt::Key_Backspace);
    QTest::keyClick(field, Qt::Key_Backspace);
    EXPECT_EQ(selector->items(), (QStringList{"b", "c"}));
    EXPECT_EQ(heard.take(), (QStringList{"river", "river removed"}));
    click(*selector, 1);
    EXPECT_EQ(selector->items(), (QStringList{"b", "c", "river"}));

    QTest::keyClicks(field, "last");
    // Confirming also takes the text still in the field, without Return having been pressed.
    selector->confirmSelectedValue();
    ASSERT_EQ(listener->answers.size(), 1);
    EXPECT_EQ(listener->answers[0].toStringList(), (QStringList{"b", "c", "river", "last"}));
    // The items b, c, river and last go to the front one after another, so the latest ends up
    // first. The stored a wasn't used and comes after them.
    EXPECT_EQ(recent(), (QStringList{"last", "river", "c", "b", "a"}));
}

TEST_F(TextSelectorsTest, ASheetThatWasSwipedAwayCanStillBeConfirmed) {
    const auto selector = present<KTUIMultipleTextSelectorViewController>({});
    selector->setItems({"a"});
    QTest::keyClicks(selector->textField(), "typed");
    // Held here because the sheet is gone from root once the presentation has ended.
    const auto presentation = root->presentedViewController()->presentation();
    // Confirms only when the sheet has already ended. The text in the field must still be readable
    // then, since "typed" is expected beside the item a.
    presentation->addEndHandler([&](Presentation::End) { selector->confirmSelectedValue(); });
    presentation->endByUser();
    settle();
    ASSERT_EQ(listener->answers.size(), 1);
    EXPECT_EQ(listener->answers[0].toStringList(), (QStringList{"a", "typed"}));
}

TEST_F(TextSelectorsTest, TheFieldGrowsWithItsItems) {
    const auto selector = present<KTUIMultipleTextSelectorViewController>({});
    const int before = selector->tableView()->rectForRow({0, 0}).height();
    EXPECT_GE(before, 44);
    for (int i = 0; i < 30; ++i)
        selector->itemsTextField()->addItem(u"A longer tag, number %1"_s.arg(i));
    settle();
    // Thirty tags take several lines, and the row has to grow with them while the field is being
    // edited.
    EXPECT_GT(selector->tableView()->rectForRow({0, 0}).height(), 3 * before);
    // The field gets the full height it asks for, so none of its lines is cut off.
    EXPECT_EQ(selector->textField()->height(), selector->textField()->sizeHint().height());
    EXPECT_TRUE(selector->textField()->isEditing());
}

} // namespace
