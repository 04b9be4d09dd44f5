// Labels: threads
#include "Platform/Kernel/AppLifecycle.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <thread>

using State = AppLifecycle::State;

TEST(AppLifecycle, PassesThroughEveryStateWithItsNotification) {
    auto lifecycle = make<AppLifecycle>();
    QStringList heard;
    std::vector<Observation> observations;
    for (const QString &name : {AppLifecycle::willResignActive, AppLifecycle::didEnterBackground,
             AppLifecycle::willEnterForeground, AppLifecycle::didBecomeActive, AppLifecycle::willTerminate}) {
        observations.push_back(NotificationCenter::defaultCenter().addObserver(
            name,
            [&, name](
                const Notification &) { heard << name.mid(11) + QString::number(int(lifecycle->state())); },
            lifecycle));
    }
    lifecycle->setState(State::Active);
    lifecycle->setState(State::Background);
    lifecycle->setState(State::Active);
    lifecycle->setState(State::Terminating);
    lifecycle->setState(State::Active);
    EXPECT_EQ(heard,
        (QStringList{"DidBecomeActive0", "WillResignActive0", "DidEnterBackground2", "WillEnterForeground2",
            "DidBecomeActive0", "WillResignActive0", "DidEnterBackground2", "WillTerminate2"}));
    EXPECT_EQ(lifecycle->state(), State::Terminating);
}

TEST(AppLifecycle, BackgroundTasksExpireWhenTheTimeIsUp) {
    auto &loop = MainLoop::shared();
    loop.useManualClock();
    auto lifecycle = make<AppLifecycle>();
    QStringList heard;
    const qint64 ended = lifecycle->beginBackgroundTask(u"ended"_s, [&] { heard << "ended"; });
    lifecycle->beginBackgroundTask(u"slow"_s, [&] { heard << "slow"; });
    lifecycle->whenBackgroundTasksEnd([&] { heard << "none left"; });
    lifecycle->setBackgroundTime(5);
    lifecycle->setState(State::Background);
    loop.advance(2);
    lifecycle->endBackgroundTask(ended);
    EXPECT_EQ(lifecycle->backgroundTimeRemaining(), 3);
    EXPECT_TRUE(heard.isEmpty());
    loop.advance(3);
    EXPECT_EQ(heard, (QStringList{"slow", "none left"}));
    loop.useSystemClock();
}

TEST(AppLifecycle, QuittingWaitsForTasksOfOtherThreads) {
    auto lifecycle = make<AppLifecycle>();
    bool expired = false;
    const qint64 task = lifecycle->beginBackgroundTask(u"save"_s, [&] { expired = true; });
    std::thread worker([&] { MainLoop::shared().runNow([&] { lifecycle->endBackgroundTask(task); }); });
    lifecycle->finishBackgroundTasks(60);
    worker.join();
    EXPECT_FALSE(expired);
    lifecycle->beginBackgroundTask(u"endless"_s, [&] { expired = true; });
    lifecycle->finishBackgroundTasks(0);
    EXPECT_TRUE(expired);
}
