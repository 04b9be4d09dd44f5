// Labels: threads
#include "Platform/Kernel/MainLoop.h"

#include "Platform/Kernel/Exception.h"

#include <QCoreApplication>

#include <thread>

namespace {

/// The loop by itself, and inside Qt's.
class MainLoopTest : public testing::TestWithParam<bool> {
protected:
    void SetUp() override {
        if (GetParam())
            application = std::make_unique<QCoreApplication>(argumentCount, arguments);
    }
    void TearDown() override { loop.useSystemClock(); }
    MainLoop &loop = MainLoop::shared();
    QStringList heard;
    std::function<void()> say(const QString &word) {
        return [this, word] { heard << word; };
    }

private:
    char name[5] = "test";
    char *arguments[2] = {name, nullptr};
    int argumentCount = 1;
    std::unique_ptr<QCoreApplication> application;
};

TEST_P(MainLoopTest, RunsCallsOfAllThreadsInOrderUntilItQuits) {
    std::atomic<bool> ranOnMain = false;
    std::thread other([&] {
        EXPECT_FALSE(loop.isMainThread());
        loop.post(say(u"posted"_s));
        loop.runNow([&] { ranOnMain = loop.isMainThread(); });
        EXPECT_THROW(loop.runNow([] { assertionFailure(u"no"_s); }), Exception);
        loop.post([] { assertionFailure(u"logged, and the loop goes on"_s); });
        loop.after(0.001,
                [this] {
                    heard << u"later"_s;
                    loop.quit(3);
                })
            .release();
    });
    EXPECT_EQ(loop.run(), 3);
    other.join();
    EXPECT_TRUE(ranOnMain);
    EXPECT_EQ(heard, (QStringList{"posted", "later"}));
}

TEST_P(MainLoopTest, ManualClockRunsEachDelayAtItsMoment) {
    loop.useManualClock(Date(1000));
    QList<double> moments;
    auto note = [&] { moments << loop.now().secondsSince2001(); };
    auto beat = loop.repeat(0.1, note);
    auto once = loop.after(0.25, [&] {
        note();
        loop.after(0.01, note).release();
    });
    auto dropped = loop.after(0.2, say(u"dropped"_s));
    dropped.invalidate();
    loop.runPending();
    EXPECT_TRUE(moments.isEmpty());
    loop.advance(0.1);
    loop.advance(0.1);
    loop.advance(0.1);
    EXPECT_THAT(moments,
        testing::Pointwise(testing::DoubleNear(1e-6), std::vector{1000.1, 1000.2, 1000.25, 1000.26, 1000.3}));
    EXPECT_FALSE(once.isValid());
    EXPECT_TRUE(beat.isValid());
    beat = Timer();
    loop.advance(1);
    EXPECT_EQ(moments.size(), 5);
    EXPECT_TRUE(heard.isEmpty());
}

TEST_P(MainLoopTest, ACallMayWaitForCallsBehindIt) {
    bool sawNext = false;
    loop.post([&] { sawNext = loop.runUntil([&] { return heard.size() == 1; }, 60); });
    loop.post(say(u"next"_s));
    EXPECT_TRUE(loop.runUntil([&] { return sawNext; }, 60));
    EXPECT_FALSE(loop.runUntil([] { return false; }, 0));
}

INSTANTIATE_TEST_SUITE_P(
    , MainLoopTest, testing::Bool(), [](const auto &info) { return info.param ? "Qt" : "Plain"; });

} // namespace
