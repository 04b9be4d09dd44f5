/*
 * Runs the per-day counters on a manual clock, so that a day passes by advancing the main loop
 * instead of waiting.
 */
#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "Platform/Kernel/MainLoop.h"

#include <gtest/gtest.h>

TEST(NSUserDefaults, DailyCountersStartAnewEachDay) {
    MainLoop::shared().useManualClock();
    Defaults defaults(qEnvironmentVariable("SONVERA_HOME") + u"/counters.plist"_s);
    const QString key = u"Count"_s;
    EXPECT_EQ(KT_incrementDailyIntegerForKey(defaults, key), 1);
    EXPECT_EQ(KT_incrementDailyIntegerForKey(defaults, key), 2);
    EXPECT_EQ(KT_dailyIntegerForKey(defaults, key), 2);
    // 86400 seconds are one day, so the date kept beside the count is outdated: the read gives 1
    // instead of 2, and the next increment gives 2.
    MainLoop::shared().advance(86400);
    EXPECT_EQ(KT_dailyIntegerForKey(defaults, key), 1);
    EXPECT_EQ(KT_incrementDailyIntegerForKey(defaults, key), 2);
    EXPECT_FALSE(KT_updateDailyIntegerForKey(defaults, key));
    // What isn't a date is no day.
    defaults.set(key + u"Date"_s, 5);
    EXPECT_TRUE(KT_updateDailyIntegerForKey(defaults, key));
    EXPECT_EQ(KT_incrementIntegerForKey(defaults, u"Other"_s), 1);
}
