#include "Platform/Kernel/MediaTime.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

TEST(MediaTime, SumsAndComparisonsAreExact) {
    MediaTime sum = MediaTime::zero();
    for (int step = 0; step < 30; ++step)
        sum = sum + MediaTime(1, 30);
    EXPECT_EQ(sum, MediaTime(44100, 44100));
    EXPECT_EQ(MediaTime(1, 3) + MediaTime(1, 44100), MediaTime(14701, 44100));
    // One frame in a day of sound, far below what a double of seconds tells apart when multiplied out.
    EXPECT_LT(MediaTime(86400ll * 48000, 48000), MediaTime(86400ll * 44100 + 1, 44100));
    // Timescales whose common multiple doesn't fit.
    const MediaTime near = MediaTime(1, 2147483647) + MediaTime(1, 2147483629);
    EXPECT_NEAR(near.seconds(), 2.0 / 2147483647, 1e-17);
    EXPECT_EQ(MediaTime(3, 2).converted(1), MediaTime(2, 1));
    EXPECT_EQ(MediaTime(-3, 2).converted(1), MediaTime(-2, 1));
    EXPECT_DOUBLE_EQ(MediaTime(5, 1).multiplied(0.5).seconds(), 2.5);
}

TEST(MediaTime, WhatDoesNotFitIsInfinite) {
    const MediaTime large(std::numeric_limits<qint64>::max(), 1);
    EXPECT_EQ((large + large).kind(), MediaTime::Kind::PositiveInfinity);
    EXPECT_EQ(MediaTime::fromSeconds(-1e300, 600).kind(), MediaTime::Kind::NegativeInfinity);
    EXPECT_FALSE(MediaTime::fromSeconds(std::nan(""), 600).isValid());
    EXPECT_FALSE((MediaTime::positiveInfinity() - MediaTime::positiveInfinity()).isValid());
    EXPECT_FALSE((MediaTime(1, 1) + MediaTime()).isValid());
    EXPECT_LT(large, MediaTime::positiveInfinity());
    EXPECT_EQ(MediaTime::negativeInfinity() + large, MediaTime::negativeInfinity());
}

TEST(MediaTime, ARangeIsWithoutItsEnd) {
    const MediaTimeRange range{MediaTime(1, 1), MediaTime(4, 1)};
    EXPECT_TRUE(range.contains(range.start));
    EXPECT_FALSE(range.contains(range.end()));
}
