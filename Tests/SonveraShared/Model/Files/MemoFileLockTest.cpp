// Labels: threads
#include "SonveraShared/Model/Files/MemoFileLock.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <gtest/gtest.h>

TEST(MemoFileLock, LetsOneWriterInAfterTheOther) {
    const auto lock = std::make_shared<MemoFileLock>();
    int writers = 0;
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([&] {
            for (int i = 0; i < 200; ++i) {
                const MemoFileLock::Hold hold = lock->take();
                // The counter is a plain int, so it's the lock alone that keeps four threads from
                // touching it together. If two holds overlapped, one thread could see 2 here.
                EXPECT_EQ(++writers, 1);
                --writers;
            }
        });
    for (std::thread &thread : threads)
        thread.join();
}

TEST(MemoFileLock, IsFreeWhenTheLastHoldGoes) {
    auto lock = std::make_shared<MemoFileLock>();
    // Both variables share one hold. Dropping the first must leave the lock taken, and whenFree()
    // must wait until the copy goes as well.
    MemoFileLock::Hold hold = lock->take(), copy = hold;
    Semaphore called;
    lock->whenFree([&] { called.signal(); });
    hold.reset();
    EXPECT_FALSE(lock->takeIfFree());
    // The memo may be gone by then.
    lock.reset();
    copy.reset();
    called.wait();

    lock = std::make_shared<MemoFileLock>();
    lock->whenFree([&] { called.signal(); });
    called.wait();
    EXPECT_TRUE(lock->takeIfFree());
}

TEST(MemoFileLock, WaitsEndWithTheProgram) {
    const auto lock = std::make_shared<MemoFileLock>();
    const MemoFileLock::Hold hold = lock->take();
    Error error;
    std::thread waiting([&] { EXPECT_FALSE(lock->take(&error)); });
    // A static call, so it reaches a wait on any lock, also the one that the other thread may have
    // begun already.
    MemoFileLock::limitWaits(0.05);
    waiting.join();
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileLocking));
    // The limit shortens waits, not locks: a free one can still be taken.
    EXPECT_TRUE(std::make_shared<MemoFileLock>()->take());
}
