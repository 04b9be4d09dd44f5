/*
 * Checks the helpers that stack views from the edges of a parent, find the focused view inside
 * another and lay a translucent ground. A view of 400 by 300 is filled with boxes of fixed size,
 * so that the expected places follow from margins and sizes alone. Posted events are delivered
 * before geometry or focus is read, since Qt lays out widgets through them.
 */
#include "InHouseLibrary/Interface/Controls/ViewExtensions.h"

#include "Tests/Support/InterfaceTest.h"

#include <QLabel>

namespace {

class ViewExtensionsTest : public InterfaceTest {
protected:
    ViewExtensionsTest() {
        view->resize(400, 300);
        show(view);
    }
    static QWidget *box(int width, int height) {
        auto *box = new QWidget;
        box->setFixedSize(width, height);
        return box;
    }
    QWidget *view = new QWidget;
};

TEST_F(ViewExtensionsTest, StacksFromEveryEdge) {
    // Margins go left, top, right, bottom. Given no neighbour, a view is placed from the parent's
    // edge, otherwise from the neighbour: the second box lies at 10 + 20 + 4 = 34.
    auto *first = KT_addSubviewTopAnchor(view, box(50, 20), nullptr, {5, 10, 5, 0});
    auto *second = KT_addSubviewTopAnchor(view, box(50, 20), first, {0, 4, 0, 0});
    auto *label = KT_addSubviewTopAnchor(view, new QLabel("Text"), second);
    auto *last = KT_addSubviewBottomAnchor(view, box(50, 30), nullptr, {0, 0, 0, 6});
    auto *right = KT_addSubviewTrailingAnchor(view, box(40, 20), nullptr, {0, 0, 8, 0});
    auto *left = KT_addSubviewTrailingAnchor(view, box(40, 20), right, {0, 0, 8, 0});
    auto *ground = new QWidget;
    KT_addContentView(view, ground);
    settle(0);
    QApplication::sendPostedEvents();
    EXPECT_EQ(first->pos(), QPoint(5, 10));
    EXPECT_EQ(second->pos(), QPoint(0, 34));
    // Without margins given, 16 is left at the sides and 8 above: 34 + 20 + 8 = 62, and 400 - 32 =
    // 368 wide.
    EXPECT_EQ(label->geometry().topLeft(), QPoint(16, 62));
    EXPECT_EQ(label->width(), 368);
    // QRect::bottom is the last row inside, so 300 - 6 - 1 = 293.
    EXPECT_EQ(last->geometry().bottom(), 293);
    // Counted from the right: 400 - 8 - 40 = 352, then 352 - 8 - 40 = 304.
    EXPECT_EQ(right->x(), 352);
    EXPECT_EQ(left->x(), 304);
    EXPECT_EQ(ground->geometry(), view->rect());
    EXPECT_EQ(view->childAt(200, 200), ground);
    // The height needed is the stack from the top plus the one from the bottom, which takes 30 + 6
    // = 36.
    EXPECT_EQ(view->heightForWidth(400), label->geometry().bottom() + 1 + 36);
}

TEST_F(ViewExtensionsTest, FindsTheFocusInside) {
    // The outer button belongs to the window and not to the view, so its focus must not be found.
    auto *inner = new Button("Inner"), *outer = new Button("Outer", Button::Look::Quiet, window.get());
    KT_addSubviewTopAnchor(view, inner);
    outer->show();
    QApplication::sendPostedEvents();
    inner->setFocus();
    EXPECT_EQ(KT_findContainedFirstResponder(view), inner);
    outer->setFocus();
    EXPECT_EQ(KT_findContainedFirstResponder(view), nullptr);
}

TEST_F(ViewExtensionsTest, LaysOneFadingGroundBehindItsContent) {
    const auto opacityAt = [this](int y) {
        QImage image(view->size(), QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        // Draws the children without the view's own background, so the alpha measured comes from
        // the ground alone.
        view->render(&image, {}, {}, QWidget::DrawChildren);
        return image.pixelColor(10, y).alphaF();
    };
    KT_addTranslucentBackgroundWithFadeInFromTop(view, false);
    EXPECT_NEAR(opacityAt(0), 0.7, 0.01);
    KT_addTranslucentBackgroundWithFadeInFromTop(view, true);
    // The second call must not leave two grounds on top of each other, which would add up to more
    // than 0.7.
    EXPECT_EQ(view->children().size(), 1);
    // In a view 100 high the fade ends at row 20, in one 20 high already at row 16. Resizing has
    // to move that end without another call.
    for (const auto &[height, end] : {std::pair(100, 20), std::pair(20, 16)}) {
        view->resize(300, height);
        EXPECT_LT(opacityAt(0), 0.05);
        EXPECT_LT(opacityAt(end - 3), 0.68);
        EXPECT_NEAR(opacityAt(end), 0.7, 0.01);
    }
}

} // namespace
