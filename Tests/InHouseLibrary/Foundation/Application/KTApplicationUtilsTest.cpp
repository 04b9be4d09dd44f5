// Labels: threads
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"

#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"

#include <thread>

using State = AppLifecycle::State;

// Each round goes to the background and back. The first gives three entries, the second two,
// because the handler named once has removed itself while it was being called. That removal must
// not make the list skip the handler after it.
TEST(KTApplicationUtils, HandlersRunInOrderAndMayRemoveThemselves) {
    QStringList heard;
    // Declared before the handler is added, since the handler reads it by reference when it runs,
    // by which time it holds the token.
    KTApplicationUtils::Token once = 0;
    once = KTApplicationUtils::addApplicationDidEnterBackgroundHandler([&] {
        heard << (KTApplicationUtils::isApplicationForeground() ? "once" : "once, background");
        KTApplicationUtils::removeApplicationDidEnterBackgroundHandler(once);
    });
    const auto always =
        KTApplicationUtils::addApplicationDidEnterBackgroundHandler([&] { heard << "always"; });
    const auto back = KTApplicationUtils::addApplicationWillEnterForegroundHandler(
        [&] { heard << (KTApplicationUtils::isApplicationForeground() ? "foreground" : "background"); });
    for (int round = 0; round < 2; ++round) {
        AppLifecycle::shared()->setState(State::Background);
        AppLifecycle::shared()->setState(State::Active);
    }
    EXPECT_EQ(heard, (QStringList{"once, background", "always", "foreground", "always", "foreground"}));
    // Both handlers refer to the local list heard, so they must go before the test returns, or a
    // later change of state would write to a destroyed list.
    KTApplicationUtils::removeApplicationDidEnterBackgroundHandler(always);
    KTApplicationUtils::removeApplicationWillEnterForegroundHandler(back);
}

TEST(KTApplicationUtils, LongJobsRestInTheBackgroundOnly) {
    auto &loop = MainLoop::shared();
    loop.useManualClock();
    // On the main thread, where a rest would never end, as nobody would advance the clock.
    KTThrottledSpan span;
    loop.advance(500);
    KTApplicationUtils::throttleCPUIfNeeded();
    AppLifecycle::shared()->setState(State::Background);
    // The clock moves only when this thread advances it, so a rest in the call below would hang
    // the test rather than fail an expectation.
    loop.advance(9.9);
    {
        KTThrottledSpan inner;
        KTApplicationUtils::throttleCPUIfNeeded();
    }
    // Work of 100 seconds asks for about 122 of rest, so that work fills 45% of the whole. The
    // same formula would give 611 for 500 seconds, but 220 is enough there.
    const struct { double worked, rest; } cases[] = {{100, 100 * 0.55 / 0.45}, {500, 220}};
    for (const auto &[worked, rest] : cases) {
        std::atomic<bool> hasBegun = false, isDone = false;
        std::atomic<bool> mayRest = false;
        double rested = 0;
        std::thread worker([&] {
            KTThrottledSpan span;
            // Set after the span exists, so that the clock advances only once the worker's time is
            // being counted.
            hasBegun = true;
            while (!mayRest)
                std::this_thread::yield();
            const double before = loop.uptime();
            KTApplicationUtils::throttleCPUIfNeeded();
            rested = loop.uptime() - before;
            isDone = true;
        });
        while (!hasBegun)
            std::this_thread::yield();
        loop.advance(worked);
        mayRest = true;
        // The worker's rest is measured on the manual clock, so this thread must keep moving it
        // until the worker is done.
        while (!isDone)
            loop.advance(0.5);
        worker.join();
        EXPECT_GE(rested, rest - 1e-6);
    }
    AppLifecycle::shared()->setState(State::Active);
    loop.useSystemClock();
}

TEST(KTApplicationUtils, ReadsTheFreeMemory) {
    EXPECT_GT(KTApplicationUtils::freeMemoryBytesCount(), 1'000'000u);
}
