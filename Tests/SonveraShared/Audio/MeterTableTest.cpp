#include "SonveraShared/Audio/MeterTable.h"

#include <cmath>

TEST(MeterTableTest, TurnsDecibelsIntoLengths) {
    const struct {
        float decibels, length;
    } cases[] = {{-80.5f, 0}, {-80, 0}, {-40, 0.1001f}, {-20, 0.3188f}, {-6, 0.7155f}, {-1, 0.9549f},
        {-0.1f, 1}, {0, 1}, {3, 1}, {-INFINITY, 0}, {NAN, 0}};
    for (const auto &[decibels, length] : cases)
        EXPECT_NEAR(DBConverter::convert(decibels), length, 0.0001) << decibels;
    DBConverter::setMinDBValue(-60);
    EXPECT_EQ(DBConverter::minDBValue(), -60);
    EXPECT_EQ(DBConverter::convert(-61), 0);
    EXPECT_NEAR(DBConverter::convert(-20), 0.3148, 0.002);
    DBConverter::setMinDBValue(0);
    EXPECT_EQ(DBConverter::convert(-1), 0);
    EXPECT_EQ(DBConverter::convert(0), 1);
}
