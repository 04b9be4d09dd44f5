// Labels: threads
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include "InHouseLibrary/Foundation/Collections/KTNSThreadSafeCollections.h"
#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QDir>
#include <QTemporaryDir>

#include <thread>

namespace {

using Pointer = KTNSProgress::Pointer;

// Plays both the listener and the worker that is told to stop. The counters are atomic because
// progresses report on whichever thread changed them.
class Listener : public KTNSProgressListeningDelegate, public KTNSProgressProcessorDelegate {
public:
    std::atomic<int> ends = 0, stops = 0;
    std::atomic<float> sum = 0, maximum = 0;
    void progressDidFinish(const Pointer &) override { ++ends; }
    void progressDidIncreaseBy(const Pointer &, float difference) override { sum = sum + difference; }
    void progressDidUpdateMaxProgress(const Pointer &, float value) override { maximum = value; }
    void stopProcessingProgress(const Pointer &) override { ++stops; }
};

// Errors with the same domain and code compare equal, so a test may compare a stored error with a
// fresh one.
Error anError(qint64 code = 1) {
    return Error(u"Test"_s, code);
}

Pointer withMaximum(float maximum) {
    auto progress = KTNSProgress::progress();
    progress->setMaxProgress(maximum);
    return progress;
}

} // namespace

TEST(KTNSProgress, ParentSumsItsChildrenAndEndsWithTheLast) {
    auto parent = KTNSProgress::progress(), first = withMaximum(1), second = withMaximum(3);
    auto listener = std::make_shared<Listener>();
    parent->addSubprogress(first);
    parent->addSubprogress(second);
    parent->addProgressListeningDelegate(listener);
    // Adding the same delegate again has no effect. Otherwise the sum below would be 5 instead of
    // 2.5 and the end would be counted twice.
    parent->addProgressListeningDelegate(listener);
    EXPECT_EQ(parent->maxProgress(), 4);
    first->setCurrentProgress(1);
    second->setCurrentProgress(1.5);
    EXPECT_EQ(parent->currentProgress(), 2.5);
    EXPECT_EQ(listener->sum, 2.5);
    // The parent's maximum is the sum of its children's, so it goes from 1 + 3 to 1 + 5, and the
    // listener hears the new total.
    second->setMaxProgress(5);
    EXPECT_EQ(listener->maximum, 6);
    // `first` is full at 1 of 1 but has not been ended. Being full is not enough, so the parent
    // keeps running until progressFinished below.
    second->setProgressFinishedWithError();
    EXPECT_FALSE(parent->isStopped());
    first->progressFinished();
    // Ending a progress again does nothing, and the listener still counts one end.
    first->progressFinished();
    EXPECT_TRUE(parent->isComplete());
    EXPECT_EQ(listener->ends, 1);

    // A listener that comes late is called at once.
    int late = 0;
    parent->addProgressListeningBlock([&](const Pointer &progress) { late += progress == parent; });
    // Removed and added again, the delegate counts as a late one too, so it hears of the end a
    // second time.
    parent->removeProgressListeningDelegate(listener);
    parent->addProgressListeningDelegate(listener);
    EXPECT_EQ(late, 1);
    EXPECT_EQ(listener->ends, 2);
}

TEST(KTNSProgress, OnlyFullChildrenMakeAFullParent) {
    auto parent = KTNSProgress::progress(), large = withMaximum(1e8f), small = withMaximum(1);
    // Floats near 1e8 lie 8 apart, so adding 0.5 or 1 changes nothing and both sums stay at 1e8.
    // Their quotient alone would be 1 while `small` is half done. The percentage must therefore
    // stay below 1 until each child is full.
    large->setCurrentProgress(1e8f);
    small->setCurrentProgress(0.5f);
    parent->addSubprogress(large);
    parent->addSubprogress(small);
    parent->updateCurrentProgressFromSubProgresses();
    EXPECT_EQ(parent->currentProgress(), 1e8f);
    EXPECT_LT(parent->currentProgressPercentage(), 1);
    small->setProgressFinishedWithError();
    EXPECT_EQ(parent->currentProgressPercentage(), 1);

    // A maximum of 0 gives 0 and no division by zero.
    EXPECT_EQ(withMaximum(0)->currentProgressPercentage(), 0);
}

TEST(KTNSProgress, EveryWayToEnd) {
    // `recorded` is set before the end and `given` is handed to the ending call. A finish without
    // any error fills the progress up, from 0.5 to 1. A finish with an error at full, or a failure
    // without one, falls back to 0 so that it doesn't look done. A failure with an error keeps its
    // 1 but is still not complete.
    const struct {
        const char *name;
        float current;
        Error recorded, given;
        bool isFailed;
        float expected;
        bool isComplete;
    } cases[] = {
        {"done", 0.5, {}, {}, false, 1, true},
        {"done with an error", 1, {}, anError(), false, 0, false},
        {"half done with an error", 0.5, {}, anError(), false, 0.5, false},
        {"done after an error", 0.5, anError(), {}, false, 0.5, false},
        {"failed when full", 1, {}, {}, true, 0, false},
        {"failed with an error", 1, {}, anError(), true, 1, false},
    };
    for (const auto &testCase : cases) {
        SCOPED_TRACE(testCase.name);
        auto progress = KTNSProgress::progress();
        progress->setCurrentProgress(testCase.current);
        progress->setError(testCase.recorded);
        if (testCase.isFailed)
            progress->setProgressFailedWithError(testCase.given);
        else
            progress->setProgressFinishedWithError(testCase.given);
        EXPECT_TRUE(progress->isStopped());
        EXPECT_EQ(progress->currentProgress(), testCase.expected);
        EXPECT_EQ(progress->isComplete(), testCase.isComplete);
    }
}

TEST(KTNSProgress, AnOptionalStepMayFail) {
    auto parent = KTNSProgress::progress(), optional = KTNSProgress::progress(),
         other = KTNSProgress::progress();
    parent->addSubprogress(optional);
    parent->addSubprogress(other);
    optional->setProgressFailedWithError(anError());
    EXPECT_EQ(parent->error(), anError());
    // `other` is listed although it has not ended, so the list is not limited to children that
    // stopped with an error.
    EXPECT_EQ(parent->recursiveFailedSubprogresses(), (QList<Pointer>{optional, other}));
    // From here on the error of `optional` no longer holds the parent back, and the parent is
    // complete as soon as `other` finishes.
    parent->ignoreFailedSubprogress(optional);
    other->setProgressFinishedWithError();
    EXPECT_TRUE(parent->isComplete());
}

TEST(KTNSProgress, CancellingReachesEveryWorkerAndNewChildren) {
    auto parent = KTNSProgress::progress(), child = KTNSProgress::progress(), late = KTNSProgress::progress();
    auto worker = std::make_shared<Listener>();
    int blocks = 0;
    parent->setCancelable(true);
    child->setProgressProcessorDelegate(worker);
    child->setProgressProcessorBlock([&](const Pointer &) { ++blocks; });
    parent->addSubprogress(child);
    // The child was never made cancelable, and this outweighs the parent's own setting. The calls
    // to cancel below take effect all the same.
    EXPECT_FALSE(parent->isCancelable());
    // Cancelling the only child makes the parent count as canceled too.
    child->cancel();
    EXPECT_TRUE(parent->isCanceled());
    parent->cancel();
    // One stop came from the child's cancel and one from the parent's. A progress that is canceled
    // but still running passes each further request on to its delegate and its block.
    EXPECT_EQ(worker->stops, 2);
    EXPECT_EQ(blocks, 2);
    // A child that joins a canceled parent is canceled on the spot, so work that starts late
    // learns of it as well.
    parent->addSubprogress(late);
    EXPECT_TRUE(late->isCanceled());
    // Cancelling is just a request. The parent stops when both children have been ended, which is
    // their workers' task.
    EXPECT_FALSE(parent->isStopped());
    child->setProgressFailedWithError();
    late->setProgressFailedWithError();
    EXPECT_TRUE(parent->isStopped());
    // Once everything has stopped, a further cancel reaches no worker and the count stays at 2.
    parent->cancel();
    EXPECT_EQ(worker->stops, 2);
}

TEST(KTNSProgress, RegistryTellsOfEveryLivingProgress) {
    auto &loop = MainLoop::shared();
    QStringList heard;
    auto observation =
        KTNSProgress::allProgressesObject()->observe(u"allProgresses"_s, [&](const Change &change) {
            // Writes each change as a sign and its first index, so that `heard` can be compared as
            // a log.
            heard << (change.kind == Change::Kind::Insertion ? "+" : "-") +
                         QString::number(change.indexes.first());
        });
    auto first = KTNSProgress::progress(), second = KTNSProgress::progress();
    Pointer third;
    std::thread([&] {
        third = KTNSProgress::progressWithParent(first);
        KTNSProgress::progress(); // Gone before anybody heard of it.
        third->setTag(7);
        second->setTag(7);
        // This was the last pointer to `second`, so it dies on this thread. It leaves from index 1
        // after `third` came in at 2, which gives "+2" and then "-1".
        second = nullptr;
    }).join();
    // Changes from the other thread are heard when the main loop runs, so the log is complete only
    // after this call.
    loop.runPending();
    EXPECT_EQ(heard, (QStringList{"+0", "+1", "+2", "-1"}));
    EXPECT_EQ(KTNSProgress::allProgresses(), (QList<Pointer>{first, third}));
    // `third` is the one living progress with tag 7. It has a parent, and with `true` it is left
    // out.
    EXPECT_EQ(KTNSProgress::progressesWithTag(7, false), QList<Pointer>{third});
    EXPECT_TRUE(KTNSProgress::progressesWithTag(7, true).isEmpty());
}

TEST(KTNSProgress, FollowsAndLeadsThePlatformsProgress) {
    auto platform = make<PlatformProgress>(200);
    auto follower = KTNSProgress::progressWithNSProgress(platform);
    // The follower takes over the platform's units unscaled: 50 of 200, which the outgoing
    // progress shows as 0.25.
    platform->setCompletedUnitCount(50);
    EXPECT_EQ(follower->currentProgress(), 50);
    EXPECT_EQ(follower->maxProgress(), 200);
    auto outgoing = follower->nsprogress();
    EXPECT_EQ(outgoing->fractionCompleted(), 0.25);
    // Cancelling also runs backwards, from the outgoing progress to the follower and to the
    // platform's progress that it follows.
    outgoing->cancel();
    EXPECT_TRUE(platform->isCancelled());
    EXPECT_TRUE(follower->isCanceled());

    // The end and its error climb the platform's tree, also where the size was never known.
    auto parent = make<PlatformProgress>(1), child = make<PlatformProgress>(-1);
    parent->addChild(child, 1);
    auto unsized = KTNSProgress::progressWithNSProgress(child);
    // A negative total means an unknown size, and the follower then uses 1 as its maximum.
    EXPECT_EQ(unsized->maxProgress(), 1);
    KT_setFinishedWithError(child, anError());
    EXPECT_TRUE(unsized->isStopped());
    EXPECT_EQ(unsized->error(), anError());
    EXPECT_EQ(KT_status(parent), KTNSProgressStatus::Failed);
    EXPECT_EQ(KT_error(parent), anError());
}

TEST(KTNSProgress, WaitsForItsEndOnAnotherThread) {
    auto progress = KTNSProgress::progress();
    // Nobody ends the progress within this millisecond. The call returns when the time is up and
    // leaves the progress running.
    progress->waitForFinishWithTimeout(0.001);
    EXPECT_FALSE(progress->isStopped());
    // The thread has its own copy of the pointer. It must be joined before its object goes, or the
    // program would be terminated.
    std::thread worker([progress] { progress->setProgressFinishedWithError(); });
    progress->waitForFinishWithTimeout();
    EXPECT_TRUE(progress->isStopped());
    worker.join();
}

TEST(KTNSProgress, HoldsABackgroundTaskAndANetworkActivityUntilItStops) {
    auto &loop = MainLoop::shared();
    loop.useManualClock();
    const auto &network = KTUINetworkActivityManager::sharedNetworkActivityManager();
    bool isIdle = false;
    auto progress = KTNSProgress::progress();
    progress->setBackgroundTask(true);
    progress->setDisplaysNetworkActivity(true);
    // The block runs when no background task is left, so `isIdle` stays false as long as the
    // progress holds one.
    AppLifecycle::shared()->whenBackgroundTasksEnd([&] { isIdle = true; });
    // Five seconds are more than the indicator's shortest showing time, so after the finish it may
    // vanish without another wait.
    loop.advance(5);
    EXPECT_TRUE(network->isNetworkActivityIndicatorVisible());
    EXPECT_TRUE(AppLifecycle::shared()->isIdleTimerDisabled());
    EXPECT_FALSE(isIdle);
    progress->setProgressFinishedWithError();
    loop.runPending();
    EXPECT_TRUE(isIdle);
    EXPECT_FALSE(network->isNetworkActivityIndicatorVisible());
    EXPECT_FALSE(AppLifecycle::shared()->isIdleTimerDisabled());
    loop.useSystemClock();
}

TEST(KTNSProgress, WorkersOfOneTreeNeverLoseAStepOrAnEnd) {
    auto root = KTNSProgress::progress();
    auto listener = std::make_shared<Listener>();
    constexpr int threadCount = 4, filesEach = 50, steps = 20;
    std::vector<QList<Pointer>> files(threadCount);
    for (auto &list : files) {
        for (int file = 0; file < filesEach; ++file) {
            list.append(withMaximum(steps));
            // All children must be in place before the first thread starts. The root ends with the
            // last child it knows, so it could otherwise end too early.
            root->addSubprogress(list.last());
        }
    }
    root->addProgressListeningDelegate(listener);
    std::vector<std::thread> threads;
    for (const auto &list : files) {
        threads.emplace_back([list] {
            for (const auto &file : list) {
                for (int step = 1; step <= steps; ++step)
                    file->setCurrentProgress(step);
                file->setProgressFinishedWithError();
            }
        });
    }
    for (auto &thread : threads)
        thread.join();
    EXPECT_TRUE(root->isComplete());
    // 4 × 50 × 20 makes 4000. Whole numbers of this size are exact in a float, so one lost step
    // would show.
    EXPECT_EQ(root->currentProgress(), threadCount * filesEach * steps);
    EXPECT_EQ(listener->ends, 1);
}

TEST(KTNSProgress, FollowersEndWithTheLastValueWhateverThreadItCameFrom) {
    constexpr int threadCount = 4;
    // The threads must meet at an unlucky moment to show an error, hence the many rounds.
    for (int round = 0; round < 100; ++round) {
        auto platform = make<PlatformProgress>(threadCount);
        auto follower = KTNSProgress::progressWithNSProgress(platform);
        auto outgoing = follower->nsprogress();
        std::atomic<float> atEnd = 0;
        // Called at the end, the block notes the value that a listener sees then. It must be the
        // full 4 and not an older value from a thread that was overtaken.
        follower->addProgressListeningBlock(
            [&](const Pointer &progress) { atEnd = progress->currentProgress(); });
        std::vector<std::thread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            auto child = make<PlatformProgress>(1);
            // Earlier threads may already be done when this child is added. The platform's total
            // is fixed at 4 from the start, so it can't be full before the last child.
            platform->addChild(child, 1);
            threads.emplace_back([child] { child->setCompletedUnitCount(1); });
        }
        for (auto &thread : threads)
            thread.join();
        ASSERT_TRUE(follower->isComplete()) << follower->description().toStdString();
        ASSERT_EQ(atEnd, threadCount);
        ASSERT_TRUE(outgoing->isFinished()) << outgoing->completedUnitCount();
    }
}

TEST(KTNSProgress, ACopyOfManyFilesIsCancelledHalfWayAndEndsOnce) {
    constexpr int fileCount = 60, blockSize = 4096, blocks = 8;
    QTemporaryDir folder;
    auto root = KTNSProgress::progress();
    auto listener = std::make_shared<Listener>();
    // The three workers share this list as their stack of jobs. Each entry is taken by one worker,
    // which then has to end its progress.
    KTNSThreadSafeMutableArray<std::pair<QString, Pointer>> waiting;
    for (int file = 0; file < fileCount; ++file) {
        const QString path = folder.filePath(QString::number(file));
        QFile source(path);
        ASSERT_TRUE(source.open(QIODevice::WriteOnly));
        source.write(QByteArray(blockSize * blocks, char('a' + file % 26)));
        waiting.addObject({path, withMaximum(blockSize * blocks)});
        root->addSubprogress(waiting.objectAtIndex(file).second);
    }
    root->addProgressListeningDelegate(listener);
    // Runs on each change of the root's progress. Half of 60 files with 8 blocks each is 240
    // blocks, so a good part of the files is still untouched when the cancel comes.
    auto cancelling = root->observe(KTNSProgressKey, [&](const Change &) {
        if (root->currentProgressPercentage() >= 0.5f && !root->isCanceled())
            root->cancel();
    });
    std::atomic<int> copied = 0;
    const auto workers = DispatchQueue::concurrent(u"copy"_s, 3);
    for (int worker = 0; worker < 3; ++worker) {
        workers->async([&] {
            // An empty list gives a null progress, which ends the loop. After the cancel the
            // remaining jobs are still taken and failed, because the root can't stop before each
            // child has ended.
            for (auto [path, progress] = waiting.removeLastObject(); progress;
                 std::tie(path, progress) = waiting.removeLastObject()) {
                QFile from(path), to(path + ".copy");
                if (!from.open(QIODevice::ReadOnly) || !to.open(QIODevice::WriteOnly)) {
                    progress->setProgressFailedWithError(anError());
                    // This still runs the loop's own step, so the next job is fetched.
                    continue;
                }
                // Looks for a cancel before each block, so a canceled copy stops after the block
                // in hand.
                while (!progress->isCanceled() && !from.atEnd()) {
                    to.write(from.read(blockSize));
                    progress->setCurrentProgress(float(to.pos()));
                }
                // The cancel may come after the last block, and then even a full copy is thrown
                // away. Failing without an error sets a full progress back to 0, so it can't pass
                // as complete.
                if (progress->isCanceled()) {
                    to.remove();
                    progress->setProgressFailedWithError();
                } else {
                    // Counted before the finish, so the number is final once the root has stopped.
                    ++copied;
                    progress->setProgressFinishedWithError();
                }
            }
        });
    }
    root->waitForFinishWithTimeout(60);
    // The root may stop while a worker is still leaving its block. The blocks use this test's
    // local variables by reference, so they must be over before the test returns.
    workers->drain();
    EXPECT_TRUE(root->isStopped());
    EXPECT_TRUE(root->isCanceled());
    EXPECT_FALSE(root->isComplete());
    EXPECT_EQ(listener->ends, 1);
    EXPECT_LT(copied, fileCount);
    // Canceled copies were removed, so the files left must be just those that were counted.
    EXPECT_EQ(QDir(folder.path()).entryList({u"*.copy"_s}).size(), copied);
}
