/*
 * Draws charts from a few coloured items and checks single pixels or counts them along a row. Both
 * generators are set to a scale of 1, so the numbers are pixels of the image.
 */
#include "InHouseLibrary/Interface/Images/KTUIChartGenerator.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

/// How much of a row is of that colour.
int lengthOf(const QImage &image, const QColor &color, int y = 75) {
    // Counts exact matches only, so blended pixels at the edges are left out; hence the tolerance
    // of 2 in the tests.
    int length = 0;
    for (int x = 0; x < image.width(); ++x)
        length += image.pixelColor(x, y) == color;
    return length;
}

TEST(KTUIChartGenerator, BandsShowTheirShares) {
    KTUIChartGenerator generator;
    generator.imageScale = 1;
    const KTUIChartItem half{Qt::red, {}, {}, 0.5}, quarter{Qt::blue, {}, {}, 0.25};
    generator.oneBandPerItem = true;
    EXPECT_NEAR(lengthOf(generator.chartWithItems({half}), Qt::red), 82, 2);
    // A share that is not a number paints nothing in the item's colour, while a share of 0 leaves
    // the whole band, 150 long, in its second colour.
    EXPECT_EQ(lengthOf(generator.chartWithItems({{Qt::red, {}, Qt::gray, std::nan("")}}), Qt::red), 0);
    EXPECT_NEAR(lengthOf(generator.chartWithItems({{Qt::red, {}, Qt::gray, 0}}), Qt::gray), 150, 2);

    generator.oneBandPerItem = false;
    const QImage image = generator.imageWithItems({quarter, half}, 0.5);
    // Cut at one half, the image shows 48 + 27 = 75 of those 150: the first item in full and the
    // second as far as there is room.
    EXPECT_NEAR(lengthOf(image, Qt::blue), 48, 2);
    EXPECT_NEAR(lengthOf(image, Qt::red), 27, 2);
}

TEST(KTUIChartGenerator, RingsBeginAtTheTop) {
    KTUIPieChartGenerator generator;
    generator.imageScale = 1;
    const QList<KTUIChartItem> items{{Qt::red, {}, {}, 0.5}, {Qt::blue, {}, {}, 0.25}};
    const auto colors = [](const QImage &image) {
        // To the right, below, to the left.
        return QList<QColor>{image.pixelColor(143, 60), image.pixelColor(60, 143), image.pixelColor(7, 60)};
    };
    const QColor none(0, 0, 0, 0);
    EXPECT_EQ(colors(generator.pieChartWithItems(items)), (QList<QColor>{Qt::red, Qt::blue, none}));
    EXPECT_EQ(colors(generator.pieImageWithItems(items, 0.5)), (QList<QColor>{Qt::red, none, none}));
    EXPECT_EQ(colors(generator.pieImageWithItems(items, 0)), (QList<QColor>{none, none, none}));
    generator.oneBandPerItem = true;
    const QImage nested = generator.pieChartWithItems(items);
    EXPECT_EQ(nested.pixelColor(143, 75), QColor(Qt::red));
    // In nested rings the inner one begins at the top again, so its quarter ends at the right,
    // just below row 74.
    EXPECT_EQ(nested.pixelColor(128, 74), QColor(Qt::blue));

    const AnimatedImage animated = generator.animatedPieChartWithItems(items);
    // 60 frames in 2 seconds, thus 30 a second.
    EXPECT_EQ(animated.frames.size(), 60);
    EXPECT_NEAR(animated.duration(), 2, 1e-9);
}

} // namespace
