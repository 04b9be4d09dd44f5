// Labels: threads
#include "Platform/Kernel/DispatchQueue.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"

#include <thread>

TEST(DispatchQueue, SerialJobsKeepTheirOrderAndNeverMeet) {
    auto queue = DispatchQueue::serial(u"test"_s);
    std::vector<int> order; // Unguarded on purpose: the queue is the guard.
    for (int job = 0; job < 500; ++job)
        queue->async([&, job] { order.push_back(job); });
    queue->async([] { assertionFailure(u"logged, and the queue goes on"_s); });
    queue->sync([&] { order.push_back(500); });
    ASSERT_EQ(order.size(), 501u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
    EXPECT_THROW(queue->sync([] { assertionFailure(u"reaches the caller"_s); }), Exception);

    std::vector<std::thread> threads;
    int sum = 0;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&] {
            for (int round = 0; round < 250; ++round) {
                queue->async([&] { ++sum; });
                queue->sync([&] { ++sum; });
            }
        });
    }
    for (auto &thread : threads)
        thread.join();
    queue->drain();
    EXPECT_EQ(sum, 2000);
}

TEST(DispatchQueue, KnowsWhetherItIsCurrentAndNeverWaitsForItself) {
    auto first = DispatchQueue::serial(u"first"_s), second = DispatchQueue::serial(u"second"_s);
    bool innermost = false;
    EXPECT_FALSE(first->isCurrent());
    first->async([&] {
        EXPECT_TRUE(first->isCurrent());
        EXPECT_FALSE(second->isCurrent());
        second->async([] {}); // So that the wait below goes through the queue's worker.
        second->sync([&] {
            EXPECT_TRUE(first->isCurrent() && second->isCurrent());
            DispatchQueue::main()->sync([&] {
                EXPECT_TRUE(DispatchQueue::main()->isCurrent());
                first->sync([&] { innermost = true; });
            });
        });
    });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return innermost; }, 60));
    first->drain();
}

TEST(DispatchQueue, JobsThatBlockNeverKeepOthersFromRunning) {
    Semaphore end, ended;
    constexpr int count = 200;
    auto wide = DispatchQueue::concurrent(u"wide"_s);
    for (int job = 0; job < count; ++job) {
        const auto queue = job % 2 ? wide : DispatchQueue::serial(u"own"_s);
        queue->async([&] {
            end.wait();
            ended.signal();
        });
    }
    Semaphore done;
    for (int job = 0; job < count; ++job)
        DispatchQueue::global()->async([&] { done.signal(); });
    for (int job = 0; job < count; ++job)
        ASSERT_TRUE(done.wait(60));
    for (int job = 0; job < count; ++job)
        end.signal();
    for (int job = 0; job < count; ++job)
        ASSERT_TRUE(ended.wait(60));
    wide->drain();
}

TEST(DispatchQueue, LimitsItsWidthAndWaitsWhileSuspended) {
    auto queue = DispatchQueue::concurrent(u"three"_s, 3);
    std::atomic<int> running = 0, most = 0, done = 0;
    queue->suspend();
    for (int job = 0; job < 300; ++job) {
        queue->async([&] {
            const int now = ++running;
            for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {
            }
            std::this_thread::yield();
            --running;
            ++done;
        });
    }
    EXPECT_EQ(done, 0);
    queue->resume();
    queue->drain();
    EXPECT_EQ(done, 300);
    EXPECT_LE(most, 3);
}

TEST(DispatchQueue, DelaysCountOnTheMainLoopsClock) {
    auto &loop = MainLoop::shared();
    loop.useManualClock();
    auto queue = DispatchQueue::serial(u"delayed"_s);
    int onQueue = 0, onMain = 0;
    queue->after(5, [&] { ++onQueue; });
    DispatchQueue::main()->after(5, [&] { ++onMain; });
    loop.advance(4.9);
    queue->drain();
    EXPECT_EQ(onQueue + onMain, 0);
    loop.advance(0.1);
    queue->drain();
    EXPECT_EQ(onQueue, 1);
    EXPECT_EQ(onMain, 1);
    loop.useSystemClock();
}

TEST(DispatchQueueDeathTest, AJobThatRunsWhenTheProgramEndsIsFinished) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            Semaphore begun;
            DispatchQueue::global()->async([&] {
                // Taken down when the program ends, which must wait for this job.
                static QStringList words;
                begun.signal();
                for (int word = 0; word < 20'000; ++word)
                    words << QString::number(word);
                qWarning("finished %d", int(words.size()));
            });
            begun.wait();
            MainLoop::shared().quit();
            std::exit(MainLoop::shared().run());
        },
        testing::ExitedWithCode(0), "finished 20000");
}
