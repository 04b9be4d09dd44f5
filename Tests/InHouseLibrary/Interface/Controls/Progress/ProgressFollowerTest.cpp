// Labels: threads
#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"

#include "Platform/Kernel/MainLoop.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

class ProgressFollowerTest : public testing::Test {
protected:
    ProgressFollowerTest() { MainLoop::shared().useManualClock(); }
    void follow() {
        follower.follow(progress, [this] {
            ++looks;
            seen = progress->currentProgress();
        });
    }
    KTNSProgress::Pointer progress = KTNSProgress::progress();
    ProgressFollower follower;
    int looks = 0;
    float seen = 0;
};

TEST_F(ProgressFollowerTest, LooksThirtyTimesASecondAtMostAndAtTheEnd) {
    follow();
    for (int step = 1; step <= 1000; ++step) {
        progress->setCurrentProgress(float(step) / 1001);
        MainLoop::shared().advance(0.001);
    }
    EXPECT_LE(looks, 31);
    EXPECT_GE(looks, 25);
    progress->setProgressFinishedWithError();
    MainLoop::shared().advance(0.1);
    EXPECT_EQ(seen, 1);
    const int last = looks;
    MainLoop::shared().advance(1);
    EXPECT_EQ(looks, last);
}

TEST_F(ProgressFollowerTest, SeesTheLastStepOfAnotherThread) {
    for (int round = 0; round < 50; ++round) {
        progress = KTNSProgress::progress();
        follow();
        std::thread worker([progress = progress] {
            for (int step = 1; step <= 20; ++step)
                progress->setCurrentProgress(float(step) / 40);
        });
        MainLoop::shared().advance(0.02);
        worker.join();
        MainLoop::shared().advance(0.1);
        EXPECT_EQ(seen, 0.5f);
        progress->progressFinished();
    }
}

TEST_F(ProgressFollowerTest, HearsNothingOnceItFollowsAnother) {
    follow();
    std::thread worker([progress = progress] { progress->setCurrentProgress(0.5f); });
    worker.join();
    follower.follow(nullptr, {});
    MainLoop::shared().advance(1);
    EXPECT_EQ(looks, 0);
}

} // namespace
