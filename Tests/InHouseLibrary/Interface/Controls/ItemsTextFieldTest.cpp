/*
 * Types into a field that turns texts into items, and checks its items, its selection and its
 * layout, then how a search bar swaps its button for scopes. The fixture is the field's delegate:
 * it decides which texts are accepted, records what it is told, and carries out the height changes
 * that the field asks for. While the field is edited, items have views of their own and text() is
 * only what is being typed. Otherwise text() is the whole list joined by commas.
 */
#include "InHouseLibrary/Interface/Controls/KTUIItemsTextField.h"

#include "InHouseLibrary/Interface/Controls/KTUIAdvancedSearchBar.h"
#include "Platform/Interface/Button.h"

#include "Tests/Support/InterfaceTest.h"

namespace {

class ItemsTextFieldTest : public InterfaceTest, public KTUIItemsTextFieldDelegate {
protected:
    ItemsTextFieldTest() {
        // Takes the focus when the field ends.
        other = new QLineEdit;
        show(other);
        field = new KTUIItemsTextField;
        field->setGeometry(0, 100, 400, 44);
        field->setDelegate(self);
        show(field);
    }
    // Accepting and clearing are separate answers: "refuse" is rejected and cleared, "keep" is
    // rejected but left in the field.
    bool itemsTextFieldShouldAddItem(KTUIItemsTextField *, const QString &text, bool *clearText) override {
        *clearText = text != "keep";
        return text != "refuse" && text != "keep";
    }
    void itemsTextFieldDidAddItem(KTUIItemsTextField *, const QString &text) override { told << text; }
    // The field only asks for a height. Without this resize it would not grow.
    void itemsTextFieldShouldChangeHeight(KTUIItemsTextField *changed, int height) override {
        changed->resize(changed->width(), height);
    }
    void type(const QString &text) {
        QTest::keyClicks(field, text);
        QTest::keyClick(field, Qt::Key_Return);
        settle(0);
    }
    KTUIItemsTextField *field;
    QLineEdit *other;
    QStringList told;
    // The deleter does nothing, because the test framework owns the fixture and deletes it.
    std::shared_ptr<KTUIItemsTextFieldDelegate> self{this, [](auto *) {}};
};

TEST_F(ItemsTextFieldTest, TypedTextsBecomeItems) {
    field->setItems({"interview"});
    EXPECT_EQ(field->text(), "interview");
    field->beginEditing();
    EXPECT_EQ(field->text(), "");
    // Screen readers say it.
    EXPECT_EQ(field->accessibleDescription(), "interview");
    type("thesis");
    EXPECT_EQ(field->items(), (QVariantList{"interview", "thesis"}));
    type("refuse");
    EXPECT_EQ(field->text(), "");
    type("keep");
    EXPECT_EQ(field->text(), "keep");
    // "keep" is still there and would run into the next text.
    field->clear();
    type("  ");
    field->clear();
    // Each comma ends a text, blanks around it are dropped, and an empty one adds nothing. "sand"
    // has no comma after it and stays typed.
    QTest::keyClicks(field, "river, ,gravel, sand");
    EXPECT_EQ(field->items(), (QVariantList{"interview", "thesis", "river", "gravel"}));
    other->setFocus(Qt::OtherFocusReason); // Ending adds what is typed.
    EXPECT_EQ(field->text(), "interview, thesis, river, gravel, sand");
    // The delegate is told of rejected texts too, but not of blank ones.
    EXPECT_EQ(told, (QStringList{"thesis", "refuse", "keep", "river", "gravel", "sand"}));
    // Once editing has ended, items are shown as plain text and have no views.
    EXPECT_FALSE(field->viewForItemAtIndex(0));
}

TEST_F(ItemsTextFieldTest, DeletionSelectsTheLastItemBeforeItRemovesIt) {
    field->setItems({"a", "b", "c"});
    field->beginEditing();
    QTest::keyClick(field, Qt::Key_Backspace);
    EXPECT_EQ(field->selectedItemView(), field->viewForItem("c"));
    EXPECT_EQ(field->items().size(), 3);
    QTest::keyClick(field, Qt::Key_Backspace);
    EXPECT_EQ(field->items(), (QVariantList{"a", "b"}));
    EXPECT_FALSE(field->selectedItemView());

    // What is typed takes the place of the selected one, from its first letter on.
    QTest::mouseClick(field->viewForItem("a"), Qt::LeftButton);
    // The first letter removes "a", and the others follow it into the text.
    QTest::keyClicks(field, "new");
    EXPECT_EQ(field->items(), (QVariantList{"b"}));
    EXPECT_EQ(field->text(), "new");
    // Choosing an item adds what is typed first.
    QTest::mouseClick(field->viewForItem("b"), Qt::LeftButton);
    EXPECT_EQ(field->items(), (QVariantList{"b", "new"}));
    EXPECT_EQ(field->selectedItemView(), field->viewForItem("b"));
    // The click lands right of the items: it clears the selection but doesn't end the editing.
    QTest::mouseClick(field, Qt::LeftButton, {}, {390, 20});
    EXPECT_FALSE(field->selectedItemView());
    EXPECT_TRUE(field->isEditing());
}

TEST_F(ItemsTextFieldTest, ItemsWrapAndTheFieldGrows) {
    field->beginEditing();
    const int low = field->height();
    // The long item is wider than the field, so it must be cut to fit and take a row of its own.
    field->setItems({"interview", "thesis", QString(200, 'w'), "river"});
    settle(0);
    EXPECT_GT(field->height(), 2 * low);
    for (int index = 0; index < 4; ++index) {
        const QRect place = field->viewForItemAtIndex(index)->geometry();
        EXPECT_TRUE(field->rect().contains(place));
        EXPECT_FALSE(index > 0 && place.intersects(field->viewForItemAtIndex(index - 1)->geometry()));
    }
    // Equal left edges show that the long item begins a new row.
    EXPECT_EQ(field->viewForItemAtIndex(2)->x(), field->viewForItemAtIndex(0)->x());
    field->setItems({});
    EXPECT_EQ(field->height(), low);
}

TEST_F(ItemsTextFieldTest, ScopesTakeThePlaceOfTheSearchBarsButton) {
    auto *bar = new KTUIAdvancedSearchBar;
    auto *filter = Button::withIcon("funnel", "Filter");
    bar->setRightButton(filter);
    bar->setShowsRightButton(true);
    bar->setScopeTitles({"All", "Titles"});
    bar->setGeometry(0, 200, 300, 80);
    show(bar);
    EXPECT_TRUE(filter->isVisible());
    // What is kept here is the right margin, which shrinks when the button gives up its room.
    const int textWidth = bar->searchTextField()->textMargins().right();
    bar->setShowsScopes(true);
    EXPECT_FALSE(filter->isVisible());
    EXPECT_LT(bar->searchTextField()->textMargins().right(), textWidth);
    bar->setShowsScopes(false);
    EXPECT_TRUE(filter->isVisible());
}

} // namespace
