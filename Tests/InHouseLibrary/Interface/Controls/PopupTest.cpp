/*
 * Checks a balloon by itself, then a button that opens one when held. For the balloon, its
 * geometry is compared for each direction and near the window's edges, and focus must return after
 * it is dismissed. For the button, makeHeldButton() puts two choices into the balloon, and every
 * button writes its name into pressed. That list shows which action a gesture ended in, while
 * isPopupHidden() shows whether the balloon is open.
 */
#include "InHouseLibrary/Interface/Controls/KTUIViewWithPopup.h"
#include "Platform/Interface/Button.h"

#include "Tests/Support/InterfaceTest.h"

#include <QBoxLayout>
#include <QLineEdit>

namespace {

using Direction = KTUIPopupView::Direction;
using Place = KTUIPopupView::Place;

class PopupTest : public InterfaceTest {
protected:
    /// Holding "Mark" offers two times to go back by.
    void makeHeldButton() {
        held = new KTUIViewWithPopup(new Button("Mark"));
        listen(static_cast<Button *>(held->contentView()), "mark");
        auto *choices = new QWidget;
        auto *row = new QHBoxLayout(choices);
        row->setContentsMargins(0, 0, 0, 0);
        for (const char *name : {"5", "15"}) {
            auto *button = new Button(name);
            row->addWidget(button);
            // "5" has its terminating zero at index 1, which counts as false, so it goes to five.
            listen(button, name);
            (name[1] ? fifteen : five) = button;
        }
        held->popupView()->setContentView(choices);
        held->setGeometry(500, 500, 100, 44);
        show(held);
    }
    void listen(Button *button, const char *name) {
        // The names are string literals, so the captured pointer stays valid.
        button->addHandler(Control::PrimaryAction, [this, name] { pressed << name; });
    }
    // The held button keeps receiving the mouse while the pointer is over the balloon, so
    // positions there must be given in its coordinates.
    QPoint inContent(QWidget *widget) const {
        return held->contentView()->mapFromGlobal(widget->mapToGlobal(widget->rect().center()));
    }
    KTUIViewWithPopup *held = nullptr;
    Button *five = nullptr, *fifteen = nullptr;
    QStringList pressed;
};

TEST_F(PopupTest, ABalloonPointsAtTheMiddleOfTheEdge) {
    auto *target = new QWidget;
    target->setGeometry(500, 400, 60, 40);
    show(target);
    auto *popup = new KTUIPopupView(window.get());
    auto *content = new QWidget;
    content->setMinimumSize(100, 50);
    popup->setContentView(content);
    popup->setPointingToView(target);
    // The balloon adds 10 points across and 17 in the pointing direction to the content's 100 by
    // 50. Pointing down, 333 + 67 meets the target's top at 400, and 475 + 55 its middle at 530.
    const std::tuple<Direction, QRect> places[] = {{Direction::Down, {475, 333, 110, 67}},
        {Direction::Up, {475, 440, 110, 67}}, {Direction::Right, {383, 390, 117, 60}},
        {Direction::Left, {560, 390, 117, 60}}, {Direction::Automatic, {475, 333, 110, 67}}};
    for (const auto &[direction, place] : places) {
        popup->setPointingDirection(direction);
        EXPECT_EQ(popup->geometry(), place) << int(direction);
        EXPECT_EQ(content->size(), QSize(100, 50));
    }
    // The loop left the direction on Automatic. Above there are 20 points for a height of 67, so
    // the balloon goes below.
    target->move(500, 20); // No room above.
    popup->updatePosition();
    EXPECT_EQ(popup->pointingDirection(), Direction::Up);
    popup->setPointingDirection(Direction::Down);
    target->move(1180, 400); // It would be cut off.
    popup->updatePosition();
    // Centred on 1210 it would reach 1265, so it is moved left instead.
    EXPECT_EQ(popup->geometry().right(), 1195);
    popup->setPointingTo(Place::Start, Place::Start);
    popup->setPointingFrom(Place::End, Place::Derived);
    target->move(500, 400);
    popup->updatePosition();
    // The balloon's end goes 7 points past the target's start at 500. right() names the last
    // column, hence the 1.
    EXPECT_EQ(popup->geometry().right(), 500 + 7 - 1);
}

TEST_F(PopupTest, GivesTheKeyboardBackToATextThatIsBeingWritten) {
    auto *around = new QWidget;
    auto *text = new QLineEdit(around), *content = new QLineEdit;
    auto *target = new QWidget(around);
    target->move(500, 400);
    show(around);
    auto *popup = new KTUIPopupView(window.get());
    popup->setContentView(content);
    popup->setPointingToView(target);
    popup->setDismissOnTouchOutside(true);
    text->setFocus();
    popup->animatePopupVisible(true);
    content->setFocus();
    // A plain widget takes no focus from a click, so the text can only have it back through the
    // balloon.
    QTest::mouseClick(around, Qt::LeftButton);
    EXPECT_TRUE(text->hasFocus());
}

TEST_F(PopupTest, AHeldTouchOpensTheBalloonAndGoesOnInIt) {
    makeHeldButton();
    QWidget *button = held->contentView();
    QTest::mouseClick(button, Qt::LeftButton);
    EXPECT_EQ(pressed, (QStringList{"mark"}));
    pressed.clear();

    QTest::mousePress(button, Qt::LeftButton);
    settle(0.4);
    // Opening takes between 0.4 and 0.6 seconds of holding.
    EXPECT_TRUE(held->isPopupHidden());
    settle(0.2);
    EXPECT_FALSE(held->isPopupHidden());
    QTest::mouseMove(button, inContent(five));
    EXPECT_TRUE(five->isHighlighted());
    // A little above the balloon still counts.
    QTest::mouseMove(button, inContent(fifteen) - QPoint(0, 30));
    EXPECT_FALSE(five->isHighlighted());
    QTest::mouseRelease(button, Qt::LeftButton, {}, inContent(fifteen) - QPoint(0, 30));
    settle();
    // Releasing over a choice performs that choice, and the held button's own action stays out.
    EXPECT_EQ(pressed, (QStringList{"15"}));
    EXPECT_TRUE(held->isPopupHidden());

    QTest::mousePress(button, Qt::LeftButton);
    settle();
    // After a long hold, releasing on the button itself only closes the balloon: neither "mark"
    // nor a choice is added.
    QTest::mouseRelease(button, Qt::LeftButton); // Where it was pressed.
    settle();
    EXPECT_EQ(pressed, (QStringList{"15"}));
    EXPECT_TRUE(held->isPopupHidden());
}

TEST_F(PopupTest, AFingerThatMovesAwayOpensNothing) {
    makeHeldButton();
    held->setTouchCanMoveBeforePopupDisplay(false);
    // A move of 4 points still counts as holding still, 6 points call the opening off.
    for (const auto &[way, isHidden] : {std::pair(4, false), {6, true}}) {
        QTest::mousePress(held->contentView(), Qt::LeftButton, {}, {20, 20});
        QTest::mouseMove(held->contentView(), {20 + way, 20});
        settle();
        EXPECT_EQ(held->isPopupHidden(), isHidden);
        QTest::mouseRelease(held->contentView(), Qt::LeftButton, {}, {20 + way, 20});
        settle();
    }
}

TEST_F(PopupTest, TheMenuKeyOpensItToStay) {
    makeHeldButton();
    const auto open = [&] {
        // No button is held here, so the balloon has to stay open until something closes it:
        // Escape, a choice, a click elsewhere or the focus leaving.
        QContextMenuEvent menu(QContextMenuEvent::Keyboard, {5, 5}, {5, 5});
        QApplication::sendEvent(held->contentView(), &menu);
        settle();
        EXPECT_FALSE(held->isPopupHidden());
    };
    open();
    // The first choice takes the focus, so the keyboard can go on from there.
    EXPECT_TRUE(five->hasFocus());
    QTest::keyClick(five, Qt::Key_Escape);
    settle();
    EXPECT_TRUE(held->isPopupHidden());
    open();
    QTest::mouseClick(fifteen, Qt::LeftButton);
    settle();
    EXPECT_TRUE(held->isPopupHidden());
    open();
    QTest::mouseClick(window.get(), Qt::LeftButton, {}, {5, 5});
    settle();
    EXPECT_TRUE(held->isPopupHidden());
    open();
    auto *other = new Button("Other");
    show(other);
    other->setFocus(Qt::TabFocusReason);
    settle();
    EXPECT_TRUE(held->isPopupHidden());
    // Closing must not pull the focus back from where the user has just put it.
    EXPECT_TRUE(other->hasFocus());
    // Of the four ways to close, only the click on a choice performed anything.
    EXPECT_EQ(pressed, (QStringList{"15"}));
}

} // namespace
