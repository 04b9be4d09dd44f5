#include "InHouseLibrary/Interface/Controls/Sliders/KTUISelectionSlider.h"
#include "Platform/Interface/Accessibility.h"

#include "Tests/Support/InterfaceTest.h"

namespace {

class SelectionSliderTest : public InterfaceTest {
protected:
    SelectionSliderTest() {
        slider = new KTUITimeSelectionSlider;
        slider->setMaximumValue(1000);
        slider->setRightValue(600);
        slider->setLeftValue(200);
        slider->setScrubbingEnabled(true);
        slider->setGeometry(46, 300, 1048, 44); // One point for each second.
        show(slider);
        slider->addHandler(Control::ValueChanged, [this] { ++changes; });
    }
    QPoint left() const { return {int(slider->currentThumbRect().left()) + 10, 22}; }
    QPoint right() const { return {int(slider->currentThumbRect().right()) - 10, 22}; }
    QPoint middle() const { return slider->currentThumbRect().center().toPoint(); }
    void expect(double from, double to) const {
        EXPECT_DOUBLE_EQ(slider->leftValue(), from);
        EXPECT_DOUBLE_EQ(slider->rightValue(), to);
    }
    /// Reaches out of the slider once it was shown.
    KTUIPopupLabelView *popup() const {
        for (auto *child : window->findChildren<QWidget *>())
            if (auto *found = dynamic_cast<KTUIPopupLabelView *>(child))
                return found;
        return nullptr;
    }
    KTUITimeSelectionSlider *slider;
    int changes = 0;
};

TEST_F(SelectionSliderTest, HandlesMoveTheirEndsAndTheMiddleMovesBoth) {
    drag(slider, left(), left() + QPoint(50, 0));
    expect(250, 600);
    drag(slider, right(), right() + QPoint(100, 0));
    expect(250, 700);
    drag(slider, middle(), middle() - QPoint(50, 0));
    expect(200, 650);
    // The range keeps its length at both limits, and the ends their order.
    drag(slider, middle(), middle() + QPoint(600, 0));
    expect(550, 1000);
    drag(slider, middle(), middle() - QPoint(900, 0));
    expect(0, 450);
    drag(slider, left(), left() + QPoint(800, 0));
    expect(450, 450);
}

TEST_F(SelectionSliderTest, FarFromTheTrackItMovesFiner) {
    for (const auto &[distance, speed] : {std::pair(79, 1.0), {80, 0.5}, {160, 0.25}, {200, 0.1}}) {
        slider->setRightValue(600);
        const QPoint start = right();
        QTest::mousePress(slider, Qt::LeftButton, {}, start);
        QTest::mouseMove(slider, start + QPoint(0, distance));
        QTest::mouseMove(slider, start + QPoint(100, distance));
        expect(200, 600 + 100 * speed);
        EXPECT_EQ(slider->scrubbingSpeed(), speed);
        // Back on the track it is where the finger is.
        QTest::mouseMove(slider, start + QPoint(100, 0));
        expect(200, 700);
        QTest::mouseRelease(slider, Qt::LeftButton, {}, start + QPoint(100, 0));
    }
}

TEST_F(SelectionSliderTest, ThePopupTellsWhatIsDraggedAndCancellingRestores) {
    KTUIPopupLabelView *const popup = this->popup();
    ASSERT_TRUE(popup);
    const std::tuple<QPoint, const char *, int> parts[] = {
        {left(), "3:20", 210}, {right(), "10:00", 630}, {middle(), "3:20 - 10:00", 420}};
    for (const auto &[place, text, x] : parts) {
        QTest::mousePress(slider, Qt::LeftButton, {}, place);
        settle();
        EXPECT_TRUE(popup->isVisible());
        EXPECT_EQ(popup->text(), text);
        EXPECT_NEAR(popup->geometry().center().x(), slider->x() + KTUISelectionSlider::RingRoom + x, 1);
        EXPECT_LT(popup->geometry().bottom(), slider->y() + 11);
        QTest::mouseMove(slider, place + QPoint(30, 0));
        slider->cancelTracking();
        settle();
        expect(200, 600);
        EXPECT_FALSE(popup->isVisible());
        QTest::mouseRelease(slider, Qt::LeftButton);
    }
}

TEST_F(SelectionSliderTest, EachEndIsReachedByKeyboardAndScreenReader) {
    QStringList heard;
    Accessibility::setListener([&](const QString &text) { heard << text; });
    slider->leftElement()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(slider->leftElement(), Qt::Key_Right);
    expect(200.1, 600);
    settle();
    const QString time = "3:20" + QLocale().decimalPoint() + "1";
    EXPECT_EQ(heard, QStringList{time});
    ASSERT_TRUE(popup());
    EXPECT_TRUE(popup()->isVisible());
    EXPECT_EQ(popup()->text(), time);
    MainLoop::shared().advance(3);
    EXPECT_FALSE(popup()->isVisible());
    Accessibility::setListener({});
    QTest::keyClick(slider->leftElement(), Qt::Key_Tab);
    EXPECT_TRUE(slider->rightElement()->hasFocus());
    QTest::keyClick(slider->rightElement(), Qt::Key_End);
    expect(200.1, 1000);
    QTest::keyClick(slider->rightElement(), Qt::Key_Home);
    expect(200.1, 200.1);

    auto *group = QAccessible::queryAccessibleInterface(slider);
    QStringList said;
    for (int index = 0; index < group->childCount(); ++index) {
        auto *end = group->child(index);
        if (end->role() != QAccessible::Slider)
            continue;
        said << end->text(QAccessible::Name);
        end->valueInterface()->setCurrentValue(500.0);
    }
    EXPECT_EQ(said, (QStringList{"Start", "End"}));
    expect(200.1, 500);
    slider->rightElement()->accessibilityIncrement();
    slider->leftElement()->accessibilityDecrement();
    expect(150.1, 550);
    EXPECT_EQ(slider->accessibleValue(), "Start 2:30 End 9:10");
}

TEST_F(SelectionSliderTest, ValuesStayInOrderAndNothingToChooseFillsTheTrack) {
    slider->setLeftValue(700);
    expect(600, 600);
    slider->setRightValue(100);
    expect(600, 600);
    slider->setRightValue(5000);
    expect(600, 1000);
    EXPECT_EQ(changes, 3);
    slider->setMaximumValue(0);
    EXPECT_EQ(slider->currentThumbRect().width(), 1040);
    drag(slider, middle(), middle() + QPoint(50, 0));
    KTUISelectionSlider percent;
    EXPECT_EQ(percent.descriptionForValue(0.333), "33%");
    percent.setMaximumValue(0);
    EXPECT_EQ(percent.descriptionForValue(1), "0%");
}

} // namespace
