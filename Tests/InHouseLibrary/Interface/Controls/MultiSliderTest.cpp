/*
 * Checks sliders alone and in groups: dragging, fast pans, painting across narrow bands, value
 * marks, labels and split tracks. The fixture is the delegate of the groups that makeBands()
 * builds, and it notes each reported change as index and value. Widths are chosen so that points
 * turn into simple values: a thumb takes 18 points, and the rest of the slider is its travel.
 * Several steps build on the value left by the one before, so their order matters.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISplitTrackSlider.h"

#include "Tests/Support/InterfaceTest.h"

namespace {

using Part = KTUISlider::Part;

class MultiSliderTest : public InterfaceTest, public KTUIMultiSliderDelegate {
protected:
    void multiSliderDidChangeValue(KTUIMultiSlider *, double value, int index) override {
        told << QString("%1: %2").arg(index).arg(value);
    }
    template <typename T = KTUIMultiSlider>
    T *makeBands(int count, int width) {
        auto *bands = new T;
        bands->setRange(-12, 12);
        bands->setSliderCount(count);
        bands->setDelegate(this);
        bands->resize(width, 320);
        show(bands);
        return bands;
    }
    QStringList told;
};

TEST_F(MultiSliderTest, OnlyTheThumbIsDragged) {
    auto *slider = new KTUISlider;
    slider->resize(118, 44); // The thumb travels 100 points.
    slider->setRange(0, 100);
    show(slider);
    // The thumb is at the left end, so a drag that starts at 60 misses it.
    drag(slider, {60, 22}, {80, 22});
    EXPECT_EQ(slider->value(), 0);
    drag(slider, {22, 22}, {42, 22}); // Taken beside it, it doesn't jump.
    // The drag covers 20 points, and the value grows by 20 instead of going to the pointer's 42.
    EXPECT_EQ(slider->value(), 20);
    QTest::keyClick(slider, Qt::Key_Right);
    EXPECT_EQ(slider->value(), 25);
    slider->setMaximumStepValue(2);
    QTest::keyClick(slider, Qt::Key_Left);
    // The key's step was 5, and the limit cuts it to 2.
    EXPECT_EQ(slider->value(), 23);

    // A picture's size is the thumb's.
    QImage picture(18, 18, QImage::Format_RGB32);
    slider->setImage(Part::Thumb, {picture});
    EXPECT_EQ(slider->currentThumbRect().size(), QSizeF(18, 18));
}

TEST_F(MultiSliderTest, AFastPanGoesOnAfterItsEnd) {
    auto *slider = new KTUISlider;
    slider->resize(4018, 44);
    slider->setRange(0, 4000);
    show(slider);
    for (const auto &[velocity, goesOn] : {std::pair(900.0, false), {5000.0, true}}) {
        slider->setValue(0);
        slider->panGesture(KTUISlider::Pan::Began, 0, 0);
        slider->panGesture(KTUISlider::Pan::Changed, 400, velocity);
        const double value = slider->value();
        // The speed factor is velocity / 600, at most 4: 900 gives 1.5 and a value of 15, 5000
        // gives 4 and a value of 40.
        EXPECT_DOUBLE_EQ(value, 10 * std::min(velocity / 600, 4.0));
        slider->panGesture(KTUISlider::Pan::Ended, 400, velocity);
        settle(5);
        // After the end only the faster pan carries the value on.
        EXPECT_EQ(slider->value() > value, goesOn);
    }
    const double value = slider->value();
    slider->panGesture(KTUISlider::Pan::Changed, 400, 0);
    slider->panGesture(KTUISlider::Pan::Cancelled, 400, 0);
    EXPECT_EQ(slider->value(), value);
}

TEST_F(MultiSliderTest, NarrowBandsArePainted) {
    auto *bands = makeBands(10, 350);
    // Ten bands have 35 points each here and keep their thumbs. At 30 points each they lose them.
    EXPECT_FALSE(bands->areThumbsHidden());
    bands->resize(300, 320);
    EXPECT_TRUE(bands->areThumbsHidden());
    const QPoint start = bands->sliderAtIndex(3)->geometry().center();
    QTest::mousePress(bands, Qt::LeftButton, {}, start);
    QTest::mouseMove(bands, start - QPoint(0, 50));
    QTest::mouseMove(bands, start - QPoint(-30, 50));
    QTest::mouseMove(bands, start - QPoint(-30, 80));
    // A band follows the pointer's travel over it, not its height: the fourth band gets 50 points,
    // the fifth only the 30 after the pointer came in.
    EXPECT_GT(bands->values()[3], bands->values()[4]);
    EXPECT_GT(bands->values()[4], -12);
    EXPECT_TRUE(told.isEmpty());
    QTest::mouseRelease(bands, Qt::LeftButton, {}, start);
    // Reports wait for the release, one for each of the two changed bands.
    EXPECT_EQ(told.size(), 2);

    const QList<double> values = bands->values();
    QTest::mousePress(bands, Qt::LeftButton, {}, start);
    QTest::mouseMove(bands, start + QPoint(0, 60));
    bands->cancelTracking();
    // Cancelling brings back the values from before the press.
    EXPECT_EQ(bands->values(), values);
    bands->setSliderCount(2);
    EXPECT_EQ(bands->values().size(), 2);
    // The comma resizes first and then asks. Two bands have room for thumbs even at this width.
    EXPECT_FALSE((bands->resize(299, 320), bands->areThumbsHidden()));
}

TEST_F(MultiSliderTest, ValuesAreMarkedCentredInTheRange) {
    auto *bands = makeBands(3, 300);
    bands->setValueDescriptions({1, 6, "%.0f", Qt::gray, Qt::red, 0});
    QStringList texts;
    for (const auto &description : bands->valueDescriptions()) {
        EXPECT_EQ(description.color == QColor(Qt::red), description.value == 0);
        if (!description.text.isEmpty())
            texts << description.text;
    }
    // From -12 to 12 in steps of 1 there are 25 marks, and every sixth has a text.
    EXPECT_EQ(bands->valueDescriptions().size(), 25);
    EXPECT_EQ(texts, (QStringList{"-12", "-6", "0", "6", "12"}));
    bands->setRange(0, 10);
    bands->setValueDescriptions(KTUIMultiSlider::ValueScale{3});
    ASSERT_EQ(bands->valueDescriptions().size(), 4);
    // Three steps of 3 cover 9 of the 10, and the remaining 1 is halved between both ends.
    EXPECT_EQ(bands->valueDescriptions()[0].value, 0.5);
    EXPECT_EQ(bands->valueDescriptions()[3].value, 9.5);
    bands->setRange(0, 0.3);
    bands->setValueDescriptions(KTUIMultiSlider::ValueScale{0.1});
    // 0.3 / 0.1 comes out just under 3 in floating point, so plain rounding down would lose the
    // last mark.
    EXPECT_EQ(bands->valueDescriptions().size(), 4);
}

TEST_F(MultiSliderTest, LabelsThatDontFitAreLeftOut) {
    auto *bands = makeBands(11, 330);
    const auto labelled = [&] {
        QList<int> indexes;
        for (int index = 0; index < 11; ++index) {
            if (!bands->sliderLabelRect(index).isEmpty())
                indexes << index;
        }
        return indexes;
    };
    bands->setSliderLabelTexts(QStringList(11, "16000 Hz …"));
    EXPECT_EQ(labelled().size(), 11);
    bands->setCanSkipSliderLabels(true);
    // The lists below hold for a step of 3 only, so the test stops if the font gives another.
    ASSERT_EQ(bands->sliderLabelStep(), 3);
    EXPECT_EQ(labelled(), (QList<int>{0, 3, 6, 9}));
    bands->setEnsureLastSliderLabel(true);
    // 10 is no multiple of 3, so the labels are spread with gaps of 3, 4 and 3, none below the
    // step.
    EXPECT_EQ(labelled(), (QList<int>{0, 3, 7, 10}));
}

TEST_F(MultiSliderTest, ASplitTrackIsFilledFromItsNeutralValue) {
    auto *slider = new KTUISplitTrackSlider;
    slider->resize(218, 44);
    slider->setRange(-12, 12);
    slider->setTintColor(Part::MinimumTrack, Qt::yellow); // Does nothing.
    KTUISplitTrack track;
    track.neutralTintColor = Qt::gray;
    track.lowTintColor = Qt::blue;
    track.highTintColor = Qt::red;
    slider->setSplitTrack(track);
    show(slider);
    const auto colors = [&](double value) {
        slider->setValue(value);
        const QImage image = slider->grab().toImage();
        QList<QColor> colors;
        // The neutral value is at 109, 6 at 159 and -6 at 59. The four columns lie between these
        // places and clear of the thumb, which reaches 9 points to each side.
        for (int x : {30, 90, 128, 190})
            colors << image.pixelColor(x, 22);
        return colors;
    };
    const QColor none = Qt::gray, low = Qt::blue, high = Qt::red;
    EXPECT_EQ(colors(6), (QList<QColor>{none, none, high, none}));
    EXPECT_EQ(colors(-6), (QList<QColor>{none, low, none, none}));
    EXPECT_EQ(colors(0), (QList<QColor>{none, none, none, none}));

    auto *bands = makeBands<KTUISplitTrackMultiSlider>(2, 200);
    bands->setSplitTrack(track);
    EXPECT_EQ(static_cast<KTUISplitTrackSlider *>(bands->sliderAtIndex(1))->splitTrack().lowTintColor, low);
}

} // namespace
