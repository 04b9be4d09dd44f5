/*
 * Checks how a picture is fitted, zoomed, moved, replaced and copied in a view of 400 by 400
 * points. Pictures are plain colours, so single pixels of a grab tell which picture, or which half
 * of it, is drawn where. The scale is points per picture pixel, and the displayed rect is given in
 * picture pixels. Loading finishes through the main loop, so tests that need the loaded picture
 * call load() first.
 */
#include "InHouseLibrary/Interface/Controls/KTUIImageView.h"

#include "Tests/Support/InterfaceTest.h"

#include <QClipboard>
#include <QPainter>
#include <QWheelEvent>

namespace {

/// Red above, blue below.
QImage picture(const QSize &size) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::red);
    // The rect reaches past the lower edge and is clipped. The painter is a temporary, so it has
    // finished before the image is returned.
    QPainter(&image).fillRect(0, size.height() / 2, size.width(), size.height(), Qt::blue);
    return image;
}

class ImageViewTest : public InterfaceTest {
protected:
    KTUIImageView *makeView(const QSize &size) {
        auto *view = new KTUIImageView;
        view->resize(400, 400);
        show(view);
        view->setImage(picture(size));
        return view;
    }
    static void load(KTUIImageView *view) {
        // Runs the loop meanwhile, since blocking here would keep the picture from arriving. After
        // 60 seconds it fails.
        ASSERT_TRUE(MainLoop::shared().runUntil([view] { return view->isLoaded(); }, 60));
    }
    static QColor colorAt(QWidget *view, int x, int y) { return view->grab().toImage().pixelColor(x, y); }
};

TEST_F(ImageViewTest, PicturesFitAndAreCentred) {
    auto *view = makeView({4000, 3000});
    // The tighter side decides: 400 / 4000 is 0.1, while 400 / 3000 would be 0.133.
    EXPECT_DOUBLE_EQ(view->contentFullScreenZoomScale(), 0.1);
    EXPECT_DOUBLE_EQ(view->realZoomScale(), 0.1);
    // At 0.1 the picture is 300 points high, and (400 - 300) / 2 puts its top at 50. The rect's
    // height is still the view's 400.
    EXPECT_EQ(view->contentRectForZoomScale(0.1), QRectF(0, 50, 400, 400));
    view->setImage(picture({200, 100}));
    EXPECT_DOUBLE_EQ(view->minimumZoomScale(), 1);
    EXPECT_DOUBLE_EQ(view->maximumZoomScale(), 2);
    for (bool isLoaded : {false, true}) {
        if (isLoaded)
            load(view);
        // The picture covers rows 150 to 249 at scale 1 and 100 to 299 at scale 2. Either way row
        // 90 is background and the halves meet at 200.
        EXPECT_EQ(colorAt(view, 200, 90), Qt::black);
        EXPECT_EQ(colorAt(view, 200, 190), Qt::red);
        EXPECT_EQ(colorAt(view, 200, 210), Qt::blue);
    }
}

TEST_F(ImageViewTest, ADoubleClickGoesToThePlaceAndBack) {
    auto *view = makeView({4000, 4000});
    load(view);
    const auto doubleClick = [&] {
        QTest::mouseDClick(
            window->windowHandle(), Qt::LeftButton, {}, view->mapTo(window.get(), QPoint(100, 100)));
    };
    doubleClick();
    settle();
    // Twice the fitting scale of 0.1.
    EXPECT_DOUBLE_EQ(view->realZoomScale(), 0.2);
    // What was clicked is still under the pointer.
    const QRectF shown = view->displayedImageRect();
    // At 0.1 the click at 100 hit pixel 1000. At 0.2 that point lies 500 pixels from the left
    // edge, so the edge must be at 500.
    EXPECT_NEAR(shown.left() + 100 / 0.2, 1000, 1);
    EXPECT_NEAR(shown.width(), 2000, 1);
    // 200 points upwards at scale 0.2 are 1000 pixels.
    drag(view, {200, 200}, {190, 0});
    EXPECT_NEAR(view->displayedImageRect().top(), shown.top() + 1000, 1);
    doubleClick();
    settle();
    EXPECT_DOUBLE_EQ(view->realZoomScale(), 0.1);
}

TEST_F(ImageViewTest, TheWheelZoomsUpToTheOwnResolution) {
    auto *view = makeView({2000, 2000});
    for (int step : {1, -1}) {
        // Thirty turns are more than enough to reach either limit, so this checks that the scale
        // stops there.
        for (int turn = 0; turn < 30; ++turn) {
            QWheelEvent wheel({300, 100}, view->mapToGlobal(QPointF(300, 100)), {}, {0, 120 * step}, {}, {},
                Qt::NoScrollPhase, false);
            QApplication::sendEvent(view, &wheel);
        }
        EXPECT_DOUBLE_EQ(view->realZoomScale(), step > 0 ? 1 : 0.2);
        // At the first scale of 0.2 the pointer is over pixel (1500, 500). At scale 1 that leaves
        // 1500 - 300 = 1200 and 500 - 100 = 400 for the corner.
        if (step > 0)
            EXPECT_EQ(view->displayedImageRect().toRect(), QRect(1200, 400, 400, 400));
    }
}

TEST_F(ImageViewTest, ResizingKeepsTheZoomBesideTheWhole) {
    auto *view = makeView({4000, 4000});
    view->setRealZoomScale(0.3);
    view->resize(200, 200);
    settle(0);
    // 0.3 was three times the fitting scale of 0.1. The smaller view fits at 0.05, and three times
    // that is 0.15.
    EXPECT_NEAR(view->realZoomScale(), 0.15, 1e-9);
    EXPECT_NEAR(view->displayedImageRect().center().x(), 2000, 1);
}

TEST_F(ImageViewTest, FingersZoomMoveAndTap) {
    static QPointingDevice *screen = QTest::createTouchDevice();
    auto *view = makeView({4000, 4000});
    // Each statement sends one touch event when its temporary ends, so press and move arrive
    // separately.
    QTest::touchEvent(view, screen).press(0, {150, 200}, view).press(1, {250, 200}, view);
    QTest::touchEvent(view, screen).move(0, {100, 200}, view).move(1, {300, 200}, view);
    // The fingers go from 100 to 200 points apart, which doubles 0.1. Their middle stays put, and
    // so does the picture's.
    EXPECT_NEAR(view->realZoomScale(), 0.2, 1e-9);
    EXPECT_NEAR(view->displayedImageRect().center().x(), 2000, 10);
    QTest::touchEvent(view, screen).release(0, {100, 200}, view).release(1, {300, 200}, view);
    for (int tap = 0; tap < 2; ++tap) {
        QTest::touchEvent(view, screen).press(0, {200, 200}, view);
        QTest::touchEvent(view, screen).release(0, {200, 200}, view);
        settle(0.1);
    }
    settle();
    EXPECT_DOUBLE_EQ(view->realZoomScale(), 0.1);
}

TEST_F(ImageViewTest, APictureThatWasReplacedIsNeverShownLater) {
    auto *view = makeView({3000, 3000});
    QImage green(400, 400, QImage::Format_RGB32);
    green.fill(Qt::green);
    view->setThumbnailImage(green);
    // The thumbnail stands in until the picture is loaded, which would be blue here.
    EXPECT_EQ(colorAt(view, 200, 300), Qt::green);
    QImage white(2000, 2000, QImage::Format_RGB32);
    white.fill(Qt::white);
    view->setImage(white);
    load(view);
    EXPECT_EQ(colorAt(view, 200, 300), Qt::white);
    view->setImage(picture({3000, 3000}));
    delete view; // While it loads.
    // Gives a late result the chance to arrive after its view is gone.
    settle();
}

TEST_F(ImageViewTest, AnimatedPicturesRunAndPicturesCanBeCopied) {
    auto *view = makeView({100, 100});
    AnimatedImage animated;
    for (const QColor color : {Qt::red, Qt::green}) {
        QImage frame(100, 100, QImage::Format_RGB32);
        frame.fill(color);
        animated.frames.append({frame, 0.5});
    }
    view->setAnimatedImage(animated);
    EXPECT_TRUE(view->isLoaded());
    EXPECT_EQ(colorAt(view, 200, 200), Qt::red);
    // Each frame lasts 0.5 seconds, so 0.6 falls within the second.
    settle(0.6);
    EXPECT_EQ(colorAt(view, 200, 200), Qt::green);
    view->stopAnimating();
    settle();
    EXPECT_EQ(colorAt(view, 200, 200), Qt::green);

    // The clipboard outlives the test, so an older picture must not be mistaken for a copy.
    QApplication::clipboard()->clear();
    view->setCopyMenuEnabled(false);
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_TRUE(QApplication::clipboard()->image().isNull());
    view->setCopyMenuEnabled(true);
    QTest::keyClick(view, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->image().size(), QSize(100, 100));
}

} // namespace
