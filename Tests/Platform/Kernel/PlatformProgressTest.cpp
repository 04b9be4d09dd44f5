// Labels: threads
#include "Platform/Kernel/PlatformProgress.h"

#include "Platform/Kernel/Exception.h"

#include <thread>

TEST(PlatformProgress, AChildCountsAsItsParentsPendingUnits) {
    auto parent = make<PlatformProgress>(10);
    QList<double> fractions;
    auto observation = parent->observe(
        u"fractionCompleted"_s, [&](const Change &change) { fractions << change.newValue.toDouble(); },
        ObserveNew);
    parent->becomeCurrent(4);
    auto child = make<PlatformProgress>(2);
    auto stranger = make<PlatformProgress>(2); // The pending units are taken already.
    parent->resignCurrent();
    EXPECT_EQ(child->parent(), parent);
    EXPECT_EQ(stranger->parent(), nullptr);
    fractions.clear();

    child->setCompletedUnitCount(1);
    EXPECT_EQ(parent->completedUnitCount(), 0);
    child->setCompletedUnitCount(2);
    EXPECT_EQ(parent->completedUnitCount(), 4);
    parent->becomeCurrent(6);
    parent->resignCurrent(); // Nobody took these, so they count as done.
    EXPECT_TRUE(parent->isFinished());
    EXPECT_EQ(fractions, (QList<double>{0.2, 0.4, 1}));
    EXPECT_THROW(parent->resignCurrent(), Exception);
}

TEST(PlatformProgress, CancellingAndPausingReachChildrenOnce) {
    auto parent = make<PlatformProgress>(2), child = make<PlatformProgress>(1),
         late = make<PlatformProgress>(1);
    QStringList heard;
    child->setCancellationHandler([&] { heard << "cancel"; });
    parent->addChild(child, 1);
    parent->pause();
    EXPECT_TRUE(child->isPaused());
    parent->resume();
    EXPECT_FALSE(child->isPaused());
    parent->cancel();
    parent->cancel();
    parent->addChild(late, 1);
    late->setCancellationHandler([&] { heard << "late"; });
    EXPECT_EQ(heard, (QStringList{"cancel", "late"}));
}

TEST(PlatformProgress, ChildrenOfManyThreadsFinishOneParent) {
    auto parent = make<PlatformProgress>(400);
    std::atomic<int> ends = 0;
    auto observation = parent->observe(
        u"finished"_s, [&](const Change &change) { ends += change.newValue.toBool(); }, ObserveNew);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&] {
            for (int round = 0; round < 100; ++round) {
                parent->becomeCurrent(1);
                auto child = make<PlatformProgress>(3);
                parent->resignCurrent();
                for (int unit = 1; unit <= 3; ++unit)
                    child->setCompletedUnitCount(unit);
            }
        });
    }
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(parent->completedUnitCount(), 400);
    EXPECT_GE(ends, 1);
}
