#include "InHouseLibrary/Interface/Controls/KTUIThreeStateButton.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"

#include "Platform/Interface/Accessibility.h"
#include "Tests/Support/InterfaceTest.h"

#include <thread>

namespace {

class ScrubbingSliderTest : public InterfaceTest {
protected:
    template <typename T = KTUISliderWithMarks>
    T *makeSlider(double maximum = 1000) {
        auto *slider = new T;
        slider->setRange(0, maximum);
        slider->setScrubbingEnabled(true);
        slider->setGeometry(100, 400, 1018, 44); // The thumb travels 1000 points.
        show(slider);
        return slider;
    }
    /// Presses on the thumb, then goes through the places, relative to the middle of the track.
    static void dragOver(Slider *slider, std::initializer_list<QPoint> places) {
        const QPoint start = slider->currentThumbRect().center().toPoint();
        QTest::mousePress(slider, Qt::LeftButton, {}, start);
        for (const QPoint &place : places)
            QTest::mouseMove(slider, start + place);
    }
};

TEST_F(ScrubbingSliderTest, FarFromTheTrackValuesChangeSlower) {
    const std::pair<int, double> speeds[] = {{79, 1}, {80, 0.5}, {160, 0.25}, {200, 0.1}};
    auto *slider = makeSlider();
    for (const auto &[distance, speed] : speeds) {
        slider->setValue(500);
        dragOver(slider, {{0, distance}, {100, distance}});
        EXPECT_DOUBLE_EQ(slider->scrubbingSpeed(), speed);
        EXPECT_DOUBLE_EQ(slider->value(), 500 + 100 * speed);
        QTest::mouseRelease(slider, Qt::LeftButton, {}, {0, 0});
        EXPECT_EQ(slider->scrubbingSpeed(), 1);
    }
}

TEST_F(ScrubbingSliderTest, ComingBackToTheTrackPullsTheValueToTheFinger) {
    auto *slider = makeSlider();
    slider->setValue(500);
    dragOver(slider, {{0, 200}, {100, 200}, {100, 100}});
    EXPECT_DOUBLE_EQ(slider->value(), (510 + 600) / 2.0);
    QTest::mouseRelease(slider, Qt::LeftButton);
}

TEST_F(ScrubbingSliderTest, BeyondTheEndTheValueStaysAndTrackingGoesOn) {
    auto *slider = makeSlider();
    slider->setValue(950);
    dragOver(slider, {{100, 0}, {300, 0}, {200, 0}});
    EXPECT_EQ(slider->value(), 1000);
    EXPECT_TRUE(slider->isTracking());
    QTest::mouseRelease(slider, Qt::LeftButton);
}

TEST_F(ScrubbingSliderTest, LabelsTellTheTimesAndLeaveTheRestToTheTrack) {
    auto *slider = makeSlider(2892);
    slider->setValueFormatterType(KTUIScrubbingSlider::Duration);
    const QRectF whole = slider->currentTrackRect();
    slider->setLabelConfigurations({73, 91});
    EXPECT_GT(slider->currentTrackRect().left(), slider->labelRect(73).right());
    EXPECT_LT(slider->currentTrackRect().right(), slider->labelRect(91).left());
    EXPECT_EQ(slider->currentTrackRect().center().y(), whole.center().y());

    const std::tuple<double, const char *, const char *> times[] = {
        {0, "00:00", "-48:12"}, {1106.7, "18:26", "-29:46"}, {2892, "48:12", "-00:00"}};
    for (const auto &[value, gone, left] : times) {
        slider->setValue(value);
        EXPECT_EQ(slider->labelText(73), gone);
        EXPECT_EQ(slider->labelText(91), left);
    }
    slider->setValue(1106);
    EXPECT_EQ(slider->accessibleValue(), "18 minutes, 26 seconds of 48 minutes, 12 seconds");
    // A press on a label isn't one on the track.
    QTest::mouseClick(slider, Qt::LeftButton, {}, slider->labelRect(73).center().toPoint());
    EXPECT_EQ(slider->value(), 1106);

    slider->setLabelConfigurations({});
    EXPECT_EQ(slider->currentTrackRect(), whole);
}

TEST_F(ScrubbingSliderTest, LabelsAboveAndBelowStayInsideTheSlider) {
    for (double offset : {-1.0, -2.0, 4.0}) {
        for (const unsigned label : {SliderLabelAbove, SliderLabelBelow}) {
            auto *slider = makeSlider();
            slider->resize(1018, 80);
            slider->setValueFormatterType(KTUIScrubbingSlider::Decimal);
            slider->setLabelOffsetFromTrack(offset);
            const unsigned configuration = SliderLabelValue | SliderLabelOnThumb | label;
            slider->setLabelConfigurations({configuration});
            const QRectF place = slider->labelRect(configuration), thumb = slider->currentThumbRect();
            EXPECT_TRUE(QRectF(slider->rect()).contains(place));
            EXPECT_TRUE(QRectF(slider->rect()).contains(thumb));
            EXPECT_FALSE(place.intersects(thumb));
            delete slider;
        }
    }
}

TEST_F(ScrubbingSliderTest, MarksAreSteppedThroughExactly) {
    auto *slider = makeSlider(7200);
    // None of them is a number of 32 bits.
    const QVariantList marks{0.1, 1234.567, 1234.568, 7199.9};
    slider->setMarks(make<KTNSSortedArray>(marks));
    for (const QVariant &mark : marks) {
        slider->moveToMarkAfterCurrentPosition();
        EXPECT_EQ(slider->value(), mark.toDouble());
    }
    slider->moveToMarkAfterCurrentPosition();
    EXPECT_EQ(slider->value(), 7200);
    for (qsizetype index = marks.size() - 1; index >= 0; --index) {
        slider->moveToMarkBeforeCurrentPosition();
        EXPECT_EQ(slider->value(), marks[index].toDouble());
    }
    slider->moveToMarkBeforeCurrentPosition();
    EXPECT_EQ(slider->value(), 0);

    slider->deleteMarkNear(5000);
    EXPECT_EQ(slider->marks()->array(), (QVariantList{0.1, 1234.567, 1234.568}));
    slider->marks()->removeAllObjects();
    slider->deleteMarkNearCurrentPosition();
}

// Marks are green, and nothing else is.
QList<int> greenColumns(QWidget *slider) {
    const QImage image = slider->grab().toImage();
    QList<int> columns;
    for (int x = 0; x < image.width(); ++x) {
        const QColor color = image.pixelColor(x, image.height() / 2 - 5);
        if (color.green() > color.red() + 40 && color.green() > color.blue() + 20)
            columns.append(x);
    }
    return columns;
}

TEST_F(ScrubbingSliderTest, MarksFollowTheArrayAndTheRange) {
    auto *slider = makeSlider();
    slider->marks()->addObject(500.0);
    EXPECT_EQ(greenColumns(slider), (QList<int>{508, 509}));
    slider->setMaximalValue(2000);
    EXPECT_EQ(greenColumns(slider), (QList<int>{258, 259}));
    std::thread([slider] { slider->marks()->replaceObjectAtIndex(0, 1000.0); }).join();
    settle(0);
    EXPECT_EQ(greenColumns(slider), (QList<int>{508, 509}));

    slider->setMovable(false);
    QTest::mouseClick(slider, Qt::LeftButton, {}, {200, 22});
    QTest::keyClick(slider, Qt::Key_End);
    EXPECT_EQ(slider->value(), 0);
    EXPECT_EQ(greenColumns(slider).size(), 2);
    slider->setEnabled(false);
    slider->marks()->addObject(200.0);
    EXPECT_TRUE(greenColumns(slider).isEmpty());
}

TEST_F(ScrubbingSliderTest, ANewMarkAppearsLargeAndShrinks) {
    auto *slider = makeSlider();
    slider->setAnimateMarks(true);
    slider->marks()->addObject(500.0);
    settle(0.45);
    const qsizetype large = greenColumns(slider).size();
    settle();
    EXPECT_GT(large, greenColumns(slider).size());
    EXPECT_EQ(greenColumns(slider).size(), 2);
}

/// Entries at every hundred, answered when asked for.
class Hundreds : public KTUISliderDataSource {
public:
    struct Request {
        double from, to;
        Handler handler;
    };
    std::shared_ptr<void> getValueLineEntries(Slider *, double from, double to,
        const KTUISliderValueLineEntry::Pointer &, Handler handler) override {
        requests.append({from, to, std::move(handler)});
        return std::make_shared<int>();
    }
    void cancelGettingValueLineEntries(Slider *, const std::shared_ptr<void> &) override { ++cancelled; }
    void answer() {
        const Request request = requests.takeFirst();
        Entries entries;
        const int first = int(std::floor(std::min(request.from, request.to) / 100));
        for (int index = first; index * 100 <= std::max(request.from, request.to); ++index) {
            auto view = std::make_shared<QWidget>();
            view->setObjectName(QString::number(index * 100));
            entries.append(KTUISliderValueLineEntry::entryWithValue(index * 100, view));
        }
        if (request.to < request.from)
            std::reverse(entries.begin(), entries.end());
        std::thread([&] { request.handler(entries, false); }).join();
    }
    QList<Request> requests;
    int cancelled = 0;
};

TEST_F(ScrubbingSliderTest, TheValueLineLoadsWhatItLacks) {
    auto *slider = makeSlider();
    auto source = std::make_shared<Hundreds>();
    auto line = make<KTUISliderValueLine>(slider, [] {});
    line->setDataSource(source);
    const double speed = 250, still = 0;
    const auto nameAt = [&](double value, const double *speed = nullptr) {
        const auto view = line->viewForValue(value, speed);
        return view ? view->objectName() : QString();
    };
    EXPECT_EQ(nameAt(450, &speed), "");
    EXPECT_EQ(nameAt(460, &speed), "");
    ASSERT_EQ(source->requests.size(), 1); // Still under way.
    EXPECT_EQ(source->requests[0].to, 700);
    source->answer();
    settle(0);
    for (const auto &[value, name] : {std::pair(450.0, "400"), {500.0, "500"}, {699.0, "600"}})
        EXPECT_EQ(nameAt(value), name);

    // Both ends join what is known.
    nameAt(350, &still);
    ASSERT_EQ(source->requests.size(), 1);
    source->answer();
    settle(0);
    nameAt(990, &speed);
    ASSERT_EQ(source->requests.size(), 1);
    EXPECT_EQ(source->requests[0].to, 1000);
    source->answer();
    settle(0);
    EXPECT_EQ(nameAt(1000, &still), "1000");
    EXPECT_TRUE(source->requests.isEmpty());

    nameAt(10, &still);
    line->clear();
    EXPECT_EQ(source->cancelled, 1);
    source->answer(); // Belongs to the old line.
    settle(0);
    EXPECT_EQ(nameAt(10), "");
}

TEST_F(ScrubbingSliderTest, TheBoxAboveTheThumbShowsTheValuesView) {
    auto *slider = makeSlider();
    auto source = std::make_shared<Hundreds>();
    slider->setDataSource(source);
    slider->setValueViewHidden(false, true);
    slider->setValue(420);
    while (!source->requests.isEmpty())
        source->answer();
    settle();
    auto *shown = window->findChild<QWidget *>("400");
    ASSERT_TRUE(shown && shown->isVisible());
    EXPECT_LT(shown->mapTo(window.get(), QPoint()).y(), slider->y() + 10);
    delete slider;
    EXPECT_FALSE(window->findChild<QWidget *>("400"));
}

TEST_F(ScrubbingSliderTest, AButtonCanBeSelectedTwice) {
    auto *button = new KTUIThreeStateButton("Off");
    button->setTitle("All", KTUIThreeStateButton::SelectedTwice);
    button->setTitle("One", Control::Selected);
    button->setSelected(true);
    EXPECT_EQ(button->currentTitle(), "One");
    button->setSelectedTwice(true);
    EXPECT_FALSE(button->isSelected());
    EXPECT_EQ(button->currentTitle(), "All");
    button->setSelected(true);
    EXPECT_EQ(button->currentTitle(), "One");
    button->setSelected(false);
    EXPECT_EQ(button->currentTitle(), "Off");
    delete button;
}

} // namespace
