#include "Platform/Interface/Button.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TextScale.h"

#include "Tests/Support/InterfaceTest.h"

#include <QMenu>

namespace {

const std::pair<unsigned, const char *> names[] = {{Control::TouchDown, "down"},
    {Control::TouchUpInside, "inside"}, {Control::TouchUpOutside, "outside"},
    {Control::TouchCancel, "cancel"}, {Control::ValueChanged, "value"}, {Control::PrimaryAction, "action"}};

void listen(Control *control, QStringList &heard) {
    for (const auto &[event, name] : names)
        control->addHandler(event, [&heard, name = QString::fromLatin1(name)] { heard << name; });
}

class ControlTest : public InterfaceTest {
protected:
    Slider *makeSlider() {
        auto *slider = new Slider;
        slider->setRange(0, 100);
        slider->setGeometry(0, 0, 218, 44); // The thumb travels 200 pixels.
        show(slider);
        listen(slider, heard);
        return slider;
    }
    QStringList heard;
};

TEST_F(ControlTest, APressHasOneBeginningAndOneEnd) {
    auto *button = new Button("Record");
    listen(button, heard);
    show(button);
    const QPoint inside = button->rect().center(), outside(-50, -50);

    QTest::mouseClick(button, Qt::LeftButton, {}, inside);
    EXPECT_EQ(heard, (QStringList{"down", "action", "inside"}));
    heard.clear();
    drag(button, inside, outside);
    EXPECT_EQ(heard, (QStringList{"down", "outside"}));
    heard.clear();

    const std::pair<const char *, std::function<void()>> interruptions[] = {
        {"disabled", [&] { button->setEnabled(false); }},
        {"hidden", [&] { button->hide(); }},
        {"Escape", [&] { QTest::keyClick(button, Qt::Key_Escape); }},
    };
    for (const auto &[name, interrupt] : interruptions) {
        SCOPED_TRACE(name);
        QTest::mousePress(button, Qt::LeftButton, {}, inside);
        interrupt();
        QTest::mouseRelease(button, Qt::LeftButton, {}, inside);
        EXPECT_EQ(heard, (QStringList{"down", "cancel"}));
        EXPECT_FALSE(button->isHighlighted());
        button->setEnabled(true);
        button->show();
        heard.clear();
    }
}

TEST_F(ControlTest, ALiftedFingerLeavesNothingGrey) {
    auto *button = new Button("Record");
    show(button);
    const QPoint place = button->mapTo(window.get(), button->rect().center());
    swipe(place, place);
    EXPECT_FALSE(button->isHovered());
    QTest::mouseMove(window->windowHandle(), place + QPoint(1, 0));
    EXPECT_TRUE(button->isHovered());
}

TEST_F(ControlTest, AMenuLeavesNothingGrey) {
    auto *button = new Button("Add");
    button->setMenu([](QMenu &menu) { menu.addAction(u"Files"_s); });
    show(button);
    QTest::mouseClick(button, Qt::LeftButton);
    // With X11, the mouse leaves the menu alone.
    button->setAttribute(Qt::WA_UnderMouse);
    QCursor::setPos(button->mapToGlobal(button->rect().center() + QPoint(0, 200)));
    button->findChild<QMenu *>()->close();
    EXPECT_FALSE(button->isHovered());
}

TEST_F(ControlTest, AMenuOpensWhereTheWindowHasRoom) {
    auto *button = new Button("Speed");
    button->setMenu([](QMenu &menu) {
        for (const char *speed : {"1×", "1.5×", "2×"})
            menu.addAction(QString::fromUtf8(speed));
    });
    show(button);
    for (const bool isLow : {false, true}) {
        button->move(0, isLow ? window->height() - button->height() : 0);
        QTest::mouseClick(button, Qt::LeftButton);
        QPointer menu = button->findChild<QMenu *>();
        const int middle = button->mapToGlobal(button->rect().center()).y();
        EXPECT_TRUE(isLow ? menu->geometry().bottom() < middle : menu->y() > middle);
        menu->close();
        delete menu;
    }
}

TEST_F(ControlTest, TheMouseHidesWhereTheKeyboardIs) {
    auto *first = new Button("First"), *second = new Button("Second");
    second->move(0, 100);
    show(first);
    show(second);
    first->setFocus(Qt::TabFocusReason);
    EXPECT_TRUE(first->state() & Control::Focused);
    QTest::mouseClick(second, Qt::LeftButton);
    EXPECT_FALSE(first->state() & Control::Focused);
    QTest::keyClick(first, Qt::Key_Space);
    EXPECT_TRUE(first->state() & Control::Focused);
}

TEST_F(ControlTest, GivenFontsFollowTheDesktop) {
    for (const auto style : {Theme::TextStyle::BarTitle, Theme::TextStyle::MessageTitle}) {
        auto *button = new Button("Record");
        button->setFont(Theme::font(style));
        show(button);
        Theme::setTextScale(1.5);
        Theme::setAppearance({.fontFamily = "Serif"});
        EXPECT_EQ(button->font(), Theme::font(style));
        Theme::setTextScale(1);
        Theme::setAppearance({});
        EXPECT_EQ(button->font(), Theme::font(style));
    }
}

TEST_F(ControlTest, AHandlerMayDeleteItsControl) {
    for (unsigned event : {Control::TouchDown, Control::PrimaryAction, Control::TouchUpInside}) {
        QPointer button = new Button("Close");
        show(button);
        button->addHandler(event, [&] { delete button; });
        QTest::mousePress(button, Qt::LeftButton);
        if (button)
            QTest::mouseRelease(button, Qt::LeftButton);
        EXPECT_FALSE(button);
    }
}

TEST_F(ControlTest, SliderFollowsADragAndKeepsItsThumbFromCode) {
    auto *slider = makeSlider();
    QTest::mousePress(slider, Qt::LeftButton, {}, {109, 22}); // The middle of the track.
    EXPECT_EQ(slider->value(), 50);
    slider->setValue(10); // The playing position, say.
    EXPECT_EQ(slider->value(), 50);
    QTest::mouseMove(slider, {159, 22});
    EXPECT_EQ(slider->value(), 75);
    QTest::mouseMove(slider, {5000, 22});
    QTest::mouseRelease(slider, Qt::LeftButton, {}, {5000, 22});
    EXPECT_EQ(slider->value(), 100);
    EXPECT_EQ(heard, (QStringList{"down", "value", "value", "value", "outside"}));
    slider->setValue(20);
    EXPECT_EQ(slider->value(), 20);
}

TEST_F(ControlTest, ACancelledDragGivesWayToWhatCodeSetMeanwhile) {
    auto *slider = makeSlider();
    slider->setValue(30);
    for (const auto &[meanwhile, expected] : {std::pair(-1.0, 30.0), {40.0, 40.0}}) {
        QTest::mousePress(slider, Qt::LeftButton, {}, {159, 22});
        if (meanwhile >= 0)
            slider->setValue(meanwhile);
        slider->cancelTracking();
        EXPECT_EQ(slider->value(), expected);
    }
}

TEST_F(ControlTest, ASliderThatIsNotContinuousTellsItsValueOnce) {
    auto *slider = makeSlider();
    slider->setContinuous(false);
    QTest::mousePress(slider, Qt::LeftButton, {}, {109, 22});
    QTest::mouseMove(slider, {159, 22});
    EXPECT_EQ(heard, (QStringList{"down"}));
    QTest::mouseRelease(slider, Qt::LeftButton, {}, {159, 22});
    EXPECT_EQ(heard, (QStringList{"down", "value", "inside"}));
}

TEST_F(ControlTest, AThumbTakenAtItsEdgeStaysWhereItIs) {
    auto *slider = makeSlider();
    slider->setValue(50);
    QTest::mouseClick(slider, Qt::LeftButton, {}, {113, 22});
    EXPECT_EQ(slider->value(), 50);
}

TEST_F(ControlTest, SlidersObeyTheKeyboardAndTheScreenReader) {
    auto *slider = makeSlider();
    slider->setValue(50);
    const std::pair<Qt::Key, double> keys[] = {{Qt::Key_Right, 51}, {Qt::Key_Left, 50}, {Qt::Key_PageUp, 60},
        {Qt::Key_End, 100}, {Qt::Key_Right, 100}, {Qt::Key_Home, 0}};
    for (const auto &[key, value] : keys) {
        QTest::keyClick(slider, key);
        EXPECT_DOUBLE_EQ(slider->value(), value);
    }
    EXPECT_EQ(heard.count("value"), 5); // Not for the key that changed nothing.

    auto *accessible = QAccessible::queryAccessibleInterface(slider);
    ASSERT_TRUE(accessible && accessible->valueInterface());
    accessible->valueInterface()->setCurrentValue(500);
    EXPECT_EQ(accessible->valueInterface()->currentValue().toDouble(), 100);
    EXPECT_EQ(accessible->role(), QAccessible::Slider);
}

TEST_F(ControlTest, UprightSlidersHaveTheirMinimumAtTheBottom) {
    auto *slider = new Slider;
    slider->setOrientation(Qt::Vertical);
    slider->setGeometry(0, 0, 44, 218);
    show(slider);
    QTest::mouseClick(slider, Qt::LeftButton, {}, {22, 59});
    EXPECT_DOUBLE_EQ(slider->value(), 0.75);
}

TEST_F(ControlTest, SwitchesAndSegmentsTellOnlyTheUsersChanges) {
    auto *toggle = new Switch;
    show(toggle);
    listen(toggle, heard);
    toggle->setOn(true);
    EXPECT_TRUE(heard.isEmpty());
    QTest::mouseClick(toggle, Qt::LeftButton);
    EXPECT_FALSE(toggle->isOn());
    QTest::keyClick(toggle, Qt::Key_Space);
    EXPECT_TRUE(toggle->isOn());
    EXPECT_EQ(heard.count("value"), 2);
    heard.clear();

    auto *segments = new SegmentedControl({"At once", "By sound", "By timer"});
    segments->setGeometry(0, 100, 308, 44);
    show(segments);
    listen(segments, heard);
    QTest::mouseClick(segments, Qt::LeftButton, {}, {290, 22});
    EXPECT_EQ(segments->selectedIndex(), 2);
    QTest::mouseClick(segments, Qt::LeftButton, {}, {290, 22});
    QTest::keyClick(segments, Qt::Key_Left);
    EXPECT_EQ(segments->accessibleValue(), "By sound, 2 of 3");
    EXPECT_EQ(heard.count("value"), 2);
}

} // namespace
