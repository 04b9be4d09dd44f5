// Labels: threads
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/Recording.h"
#include "Tests/Support/QtPrinters.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

namespace {

class RecordingFileAccessTest : public testing::Test {
protected:
    void SetUp() override {
        QFile file(url.path());
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        memo->setCurrentURL(url);
    }
    const QTemporaryDir folder;
    const Url url = Url::fromFilePath(folder.filePath(u"a.m4a"_s), false);
    const Recording::Pointer memo = make<Recording>();
};

} // namespace

TEST_F(RecordingFileAccessTest, JobsTellWhetherTheySucceeded) {
    for (const bool succeeds : {true, false}) {
        const auto job = [&](const Url &place, FileCoordinator &) { return succeeds && place == url; };
        const auto written = memo->queueWriteBlock(job, true), read = memo->queueReadBlock(job, true);
        EXPECT_TRUE(written->isStopped() && read->isStopped());
        EXPECT_EQ(written->isComplete(), succeeds);
        EXPECT_EQ(read->isComplete(), succeeds);
    }
    const auto hold = memo->fileLock()->take();
    const auto later = memo->queueWriteBlock([](const Url &, FileCoordinator &) { return true; });
    EXPECT_FALSE(later->isStopped());
}

TEST_F(RecordingFileAccessTest, WhoeverWritesIsAlone) {
    Error error;
    MemoFileAccess writing = memo->coordinateWritingURLError(&error);
    ASSERT_EQ(writing.url(), url);
    // An address is only that.
    const QVariant address = QVariant::fromValue(writing.url());
    EXPECT_FALSE(memo->fileLock()->takeIfFree());
    std::atomic<bool> isReading = false;
    std::thread reader([&] { isReading = bool(memo->coordinateReadingURLError()); });
    EXPECT_FALSE(isReading);
    writing = {};
    reader.join();
    EXPECT_TRUE(isReading);
    EXPECT_TRUE(memo->fileLock()->takeIfFree());
}

TEST_F(RecordingFileAccessTest, GivesNothingAwayWhileAnotherProgramHasTheFile) {
    FilePresenter::Reacquirer reacquire;
    memo->relinquishToReader([&](const auto &call) { reacquire = call; });
    Error error;
    EXPECT_FALSE(memo->coordinateWritingURLError(&error));
    EXPECT_FALSE(error);
    reacquire();
    EXPECT_EQ(memo->coordinateWritingURLError(&error).url(), url);
}
