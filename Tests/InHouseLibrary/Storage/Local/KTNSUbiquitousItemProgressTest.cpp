// Labels: threads
#include "InHouseLibrary/Storage/Local/KTNSUbiquitousItemProgress.h"

#include "Platform/Files/FileManager.h"
#include "Tests/Support/SimulatedCloud.h"

namespace {
// Gives each test a clock that stands still until the test moves it, a folder of its own and a
// simulated cloud. The members exist before the constructor's body runs, and the destructor's body
// runs before they go, so the cloud is made and taken down under the system's clock.
class KTNSUbiquitousItemProgressTest : public testing::Test {
protected:
    using Item = KTNSUbiquitousItemProgress;
    KTNSUbiquitousItemProgressTest() {
        loop.useManualClock();
        // The learned speed is global and outlives a test, so it goes back to 0, which stands for
        // nothing learned yet. Otherwise the estimates in one test would depend on which tests ran
        // before.
        KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond = 0;
    }
    ~KTNSUbiquitousItemProgressTest() override { loop.useSystemClock(); }

    /// Lets the query's next look at the cloud arrive.
    template <typename Condition>
    bool becomes(const Condition &condition) {
        loop.advance(1);
        return loop.runUntil(condition, 60);
    }
    // Each call uses the same path, so a second call empties and resizes the file that an earlier
    // progress may have followed.
    Url fileOfSize(qint64 size) {
        const QString path = folder.filePath("file");
        QFile file(path);
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.resize(size));
        return Url::fromFilePath(path);
    }

    MainLoop &loop = MainLoop::shared();
    QTemporaryDir folder;
    CloudForTest cloud;
};

TEST_F(KTNSUbiquitousItemProgressTest, ShowsTheCloudsFigures) {
    const Url url = cloud->save("memo.m4a", "text");
    const Error reason = Error::url(UrlError::NetworkConnectionLost);
    const auto set = [&](Item::Type type, const CloudTransfer &transfer) {
        type == Item::Download ? cloud->setDownload(url, transfer) : cloud->setUpload(url, transfer);
    };
    for (const auto type : {Item::Download, Item::Upload}) {
        // A new progress for each round, so that an end in the failing round can't pass for the
        // end of the next.
        for (const bool fails : {true, false}) {
            set(type, {.isDone = false});
            const auto progress = Item::progressWithURL(url, type);
            // With 1000 as the maximum, the cloud's 40 percent must read as 400.
            progress->setMaxProgress(1000);
            EXPECT_EQ(
                progress->name(), type == Item::Download ? "Downloading memo.m4a" : "Uploading memo.m4a");
            set(type, {.isDone = false, .isRunning = true, .percent = 40, .error = reason});
            EXPECT_TRUE(becomes([&] { return progress->currentProgress() == 400; }));
            EXPECT_FALSE(progress->isStopped()) << "it tries again";
            set(type, {.isDone = !fails, .error = fails ? reason : Error()});
            EXPECT_TRUE(becomes([&] { return progress->isStopped(); }));
            EXPECT_EQ(progress->isComplete(), !fails);
            EXPECT_EQ(progress->error(), fails ? reason : Error());
        }
    }
}

TEST_F(KTNSUbiquitousItemProgressTest, EndsWhenNothingCanComeAnyMore) {
    const Url url = cloud->save("memo.m4a", "text");
    const auto progress = Item::progressWithURL(url, Item::Download);
    DispatchQueue::global()->drain(); // The first look has found it.
    FileManager::defaultManager().removeItem(url.path());
    // Another file is saved after the removal, so the cloud has changed and the followed file
    // isn't in it.
    cloud->save("other", "text");
    EXPECT_TRUE(becomes([&] { return progress->isStopped(); }));
    EXPECT_TRUE(progress->error().isNoSuchFile());

    const Url hidden = cloud->save(".memo", "text");
    const auto ofHidden = Item::progressWithURL(hidden, Item::Download);
    // Nobody has told how this transfer goes except by the default values, and these must count as
    // a finished download, even for a name that begins with a dot.
    cloud->setDownload(hidden, {});
    EXPECT_TRUE(becomes([&] { return ofHidden->isComplete(); }));

    // With an empty account there is no cloud to ask. The progress must come back already stopped,
    // which is why nothing is waited for here.
    cloud->signIn({});
    const auto without = Item::progressWithURL(url, Item::Download);
    EXPECT_TRUE(without->error().is(CocoaErrorDomain, CocoaError::UbiquityServerNotAvailable));
    EXPECT_TRUE(without->isStopped());
}

TEST_F(KTNSUbiquitousItemProgressTest, LateFiguresDontUndoTheEnd) {
    const Url url = cloud->save("memo.m4a", "text");
    // The first file lies in the cloud and gets the 40 percent set below. The second is a plain
    // file in the folder, whose figures come from the estimate, so both ways of storing a figure
    // are tried.
    for (const Url &followed : {url, fileOfSize(10000)}) {
        const auto progress = Item::progressWithURL(followed, Item::Download);
        bool ends = false;
        // The reader has the file at the very moment when another figure is about to be stored.
        const Observation reader = progress->observe(
            KTNSProgressKey,
            [&](const Change &change) {
                // Only the first notice ahead of a change ends the progress. The flag is set
                // before the call, so a notice that the ending itself brings about doesn't end it
                // once more.
                if (change.isPrior && !std::exchange(ends, true))
                    progress->setProgressFinishedWithError();
            },
            ObservePrior);
        cloud->setDownload(url, {.isDone = false, .isRunning = true, .percent = 40});
        EXPECT_TRUE(becomes([&] { return progress->isStopped(); }));
        EXPECT_TRUE(progress->isComplete());
    }
}

TEST_F(KTNSUbiquitousItemProgressTest, StartsDownloadsOnRequestOnly) {
    const Url url = cloud->save("memo.m4a", "text");
    const auto progress = Item::progressWithURL(url, Item::Download);
    // Waiting for 0 only looks whether the cloud has been asked. Making a progress must not start
    // a download; startCoordinatingURL does.
    EXPECT_FALSE(cloud->asked.wait(0));
    progress->startCoordinatingURL();
    EXPECT_TRUE(cloud->asked.wait(0));

    const auto missing = Item::progressWithURL(Url::fromFilePath(folder.filePath("none")), Item::Download);
    EXPECT_TRUE(missing->isStopped());
    EXPECT_TRUE(missing->error().isNoSuchFile());
    // An empty URL gives no progress at all, whereas a missing file gives one that has stopped
    // with an error.
    EXPECT_FALSE(Item::progressWithURL({}, Item::Download));
}

TEST_F(KTNSUbiquitousItemProgressTest, EstimatesUntilAFileGrows) {
    const Url url = fileOfSize(10000);
    const auto progress = Item::progressWithURL(url, Item::Download);
    EXPECT_EQ(progress->maxProgress(), 10000);
    for (int second = 0; second < 3; ++second) {
        loop.advance(1);
        // No speed is known, and the file keeps its size. Half of it is shown, 5000 of 10000, and
        // that must not creep on with time.
        EXPECT_EQ(progress->currentProgress(), 5000);
    }
    QFile file(url.path());
    // The size drops from 10000 to 2000 bytes, as if the contents were now arriving. From here on
    // the real size is the figure, and five more seconds must not bring the estimate back.
    ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate) && file.write(QByteArray(2000, 'x')) == 2000);
    file.close();
    EXPECT_TRUE(loop.runUntil([&] { return progress->currentProgress() == 2000; }, 60));
    loop.advance(5);
    EXPECT_EQ(progress->currentProgress(), 2000);
}

TEST_F(KTNSUbiquitousItemProgressTest, LearnsTheSpeedOfOtherVolumes) {
    // Plays a download of 10,000,000 bytes that takes the given time on the manual clock, and
    // returns the average known afterwards.
    const auto finish = [&](double seconds, bool isLocal = false) {
        const auto progress = Item::progressWithURL(fileOfSize(10'000'000), Item::Download);
        progress->setLocalURL(isLocal);
        loop.advance(seconds);
        progress->setProgressFinishedWithError();
        return KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond.load();
    };
    // A local volume teaches nothing, so the average stays 0.
    EXPECT_EQ(finish(10, true), 0);
    EXPECT_EQ(finish(0.1), 1'000'000) << "it was there already";
    // Forgets the 1,000,000 from the line before, so that the next download is the first to be
    // measured.
    KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond = 0;
    EXPECT_FLOAT_EQ(finish(10), 1'000'000);
    // This one ran at 10,000,000 / 20 = 500,000 bytes per second. The old average counts for 0.7
    // and the new speed for 0.3: 700,000 + 150,000 = 850,000.
    EXPECT_FLOAT_EQ(finish(20), 850'000);
    // Too quick to be a real download, so it leaves the known average alone.
    EXPECT_FLOAT_EQ(finish(0.1), 850'000);
    // 850,000 bytes for each second so far, and half of them shown.
    const auto next = Item::progressWithURL(fileOfSize(10'000'000), Item::Download);
    // Figures come every two seconds: none after the first, then 2 * 850,000 = 1,700,000 estimated
    // bytes, of which half is 850,000.
    next->setRefreshInterval(2);
    loop.advance(1);
    EXPECT_EQ(next->currentProgress(), 0);
    loop.advance(1);
    EXPECT_EQ(next->currentProgress(), 850'000);
}
} // namespace
