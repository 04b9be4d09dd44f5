// Labels: threads
#include "SonveraShared/Model/RecordingListWithDBStorage.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QFile>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

namespace {

class RecordingListWithDBStorageTest : public testing::Test {
protected:
    void drain() {
        MemoWork::fileOperationQueue()->drain();
        MainLoop::shared().runPending();
    }

    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
};

} // namespace

TEST_F(RecordingListWithDBStorageTest, AMemoComesBackAfterARestart) {
    const auto memo = list->addRecording();
    ASSERT_TRUE(memo);
    memo->setTitle(u"Talk"_s);
    memo->setStar(2);
    memo->commit();
    // It had neither a file nor anything from the user.
    ASSERT_TRUE(list->addRecording());
    drain();
    // Killed, as it were: nothing is closed.
    const auto next = make<RecordingListWithDBStorage>(path);
    ASSERT_EQ(next->count(), 1);
    const auto again = next->recordingForUid(memo->uid());
    ASSERT_TRUE(again);
    EXPECT_EQ(again->title(), u"Talk"_s);
    EXPECT_EQ(again->star(), 2);
    EXPECT_TRUE(again->isFileDirty());
    EXPECT_FALSE(again->isDatabaseDirty());

    next->eraseAndRemoveRecording(again);
    drain();
    EXPECT_TRUE(make<RecordingListWithDBStorage>(path)->isEmpty());
}

TEST_F(RecordingListWithDBStorageTest, MemosWithoutADatabaseAreSavedAndDeleted) {
    const auto closed = make<RecordingListWithDBStorage>();
    const auto memo = closed->addRecording();
    ASSERT_TRUE(memo);
    const QString file = MemoFolders::absoluteFilePathFor(u"a.m4a"_s);
    saveSound(file, tone({44100, 1}, 0.2, 440));
    memo->setTitle(u"a"_s);
    memo->setFileName(u"a.m4a"_s, false);
    EXPECT_TRUE(closed->commitSynchronously(true));
    EXPECT_FALSE(memo->isFileDirty());
    EXPECT_EQ(RecordingFile::recordingFileWithURL(memo->currentURL())
                  ->loadMetadataAndReturnError()
                  .value(RecordingFileMetadataKeyUID),
        memo->uid());
    closed->eraseAndRemoveRecording(memo);
    drain();
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(RecordingListWithDBStorageTest, SavesAndClosesWhenItIsReleased) {
    const auto memo = list->addRecording();
    memo->setTitle(u"Talk"_s);
    list = nullptr;
    EXPECT_FALSE(memo->database());
    EXPECT_EQ(make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid())->title(), u"Talk"_s);
}

// Whoever finds a memo missing deletes its notes, and a mirror its copy.
TEST_F(RecordingListWithDBStorageTest, KnowsItsMemosOnceAllAreThere) {
    constexpr qsizetype count = 300;
    for (qsizetype i = 0; i < count; ++i)
        list->addRecording()->setTitle(u"Talk"_s);
    ASSERT_TRUE(list->commitSynchronously(true));
    const auto next = make<RecordingListWithDBStorage>();
    qsizetype known = 0;
    std::thread looking([&] {
        while (!next->knowsItsRecordings())
            std::this_thread::yield();
        known = next->arrayCopy().size();
    });
    EXPECT_TRUE(next->setDatabasePath(path));
    looking.join();
    EXPECT_EQ(known, count);
}
