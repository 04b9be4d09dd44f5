// Labels: threads
#include "InHouseLibrary/Foundation/Application/KTNSSharedThread.h"

#include <thread>

// Four threads ask for one tag at the same time and must all get the same object. Each adds 100
// blocks and one nested block, so sum ends at 4 × 101 = 404.
TEST(KTNSSharedThread, OneThreadForEachTag) {
    std::vector<std::shared_ptr<KTNSSharedThread>> found(4);
    std::vector<std::thread> threads;
    int sum = 0; // Guarded by being used on one thread only.
    for (auto &place : found) {
        threads.emplace_back([&] {
            place = KTNSSharedThread::sharedThreadFor(u"test"_s);
            for (int round = 0; round < 100; ++round)
                place->performBlock([&] { ++sum; });
            // Waits for its block. As blocks run in order, the 100 added before it are then done
            // too.
            place->performBlock(
                [&] {
                    EXPECT_TRUE(place->isCurrentThread());
                    // A waiting call from the shared thread itself must run its block at once. If
                    // it were queued, the thread would wait for itself forever.
                    place->performBlock([&] { ++sum; }, true);
                },
                true);
        });
    }
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(found, std::vector(4, found[0]));
    found[0]->performBlock([&] { EXPECT_EQ(sum, 404); }, true);

    KTNSSharedThread::cancelAllSharedThreads();
    // A cancelled thread refuses the block and says so, instead of letting the caller wait for
    // something that never runs.
    EXPECT_FALSE(found[0]->performBlock([] {}, true));
    auto next = KTNSSharedThread::sharedThreadFor(u"test"_s);
    EXPECT_NE(next, found[0]);
    found[0]->cancel(); // Leaves the newer one alone.
    EXPECT_EQ(KTNSSharedThread::sharedThreadFor(u"test"_s), next);
}

TEST(KTNSSharedThread, RunsOnceWhoeverComesFirst) {
    std::atomic<bool> flag = false;
    std::atomic<int> calls = 0;
    std::vector<std::thread> threads;
    // The four threads race for one flag, and just one of them may run the block.
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] { kt_dispatch_once(&flag, [&] { ++calls; }); });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(calls, 1);
}
