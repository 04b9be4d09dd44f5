/*
 * Drives the network indicator with a manual clock and checks how long it stays after the last
 * activity stops. Activities are counted by their owner object, and the idle timer is compared
 * with the indicator at each look.
 */
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"

#include "InHouseLibrary/Foundation/Application/KTUIIdleTimerManager.h"
#include "Platform/Kernel/AppLifecycle.h"

TEST(KTUINetworkActivityManager, TheIndicatorNeverFlickers) {
    auto &loop = MainLoop::shared();
    loop.useManualClock();
    const auto &manager = KTUINetworkActivityManager::sharedNetworkActivityManager();
    const auto &idleTimer = KTUIIdleTimerManager::sharedManager();
    const auto isVisible = [&] {
        loop.runPending();
        EXPECT_EQ(
            AppLifecycle::shared()->isIdleTimerDisabled(), manager->isNetworkActivityIndicatorVisible());
        return manager->isNetworkActivityIndicatorVisible();
    };
    auto first = make<Object>(), second = make<Object>();
    manager->activityDidStart(first);
    // Starting twice for one object counts once, so the single stop below is enough.
    manager->activityDidStart(first);
    EXPECT_TRUE(isVisible());
    // The activity lasts 0.2 seconds, yet the indicator still shows 1.1 seconds after the start
    // and is gone at 1.3. After five seconds of activity, further down, it goes at once.
    loop.advance(0.2);
    manager->activityDidStop(first);
    loop.advance(0.9);
    EXPECT_TRUE(isVisible());
    loop.advance(0.2);
    EXPECT_FALSE(isVisible());

    manager->activityDidStart(first);
    manager->activityDidStart(second);
    loop.advance(5);
    manager->activityDidStop(first);
    EXPECT_TRUE(isVisible());
    manager->activityDidStop(second);
    EXPECT_FALSE(isVisible());

    // The default timer setting also disables the idle timer, here with no activity running.
    idleTimer->setDefaultTimerEnabled(true);
    loop.runPending();
    EXPECT_TRUE(AppLifecycle::shared()->isIdleTimerDisabled());
    idleTimer->setDefaultTimerEnabled(false);
    loop.useSystemClock();
}
