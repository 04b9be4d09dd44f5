// Labels: threads
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SimulatedCloud.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

class RecordingConflictsTest : public testing::Test {
protected:
    void SetUp() override {
        saveSound(sound, tone({44100, 1}, 1, 440));
        list->setUseiCloud(true);
        memo->setTitle(u"Memo"_s);
        EXPECT_TRUE(QFile::copy(sound, cloud->documentsURL().path() + u"/Memo.m4a"_s));
        memo->setFileName(u"Memo.m4a"_s, true);
        memo->recalculateFileInfoData();
        memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.2, u"here"_s)}));
        EXPECT_TRUE(memo->commitSynchronously(true));
    }
    void TearDown() override {
        drain();
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
    }
    void drain() const {
        for (int i = 0; i < 3; ++i) {
            memo->presentedItemQueue()->drain();
            MemoWork::fileOperationQueue()->drain();
            RecordingList::listOperationQueue()->drain();
            MainLoop::shared().runPending();
        }
    }
    /// What another device has saved at the same time.
    void saveVersion(const QString &soundFile, const QString &bookmark) const {
        const QString path = folder.filePath(u"version.m4a"_s);
        QFile::remove(path);
        EXPECT_TRUE(QFile::copy(soundFile, path));
        const auto file = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
        EXPECT_TRUE(file->saveMetadata({{u"title"_s, u"Memo"_s}, {u"uid"_s, memo->uid()}}));
        EXPECT_TRUE(file->saveBookmarks(
            *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.6, bookmark)})));
        QFile version(path);
        EXPECT_TRUE(version.open(QFile::ReadOnly));
        cloud->saveConflict(memo->currentURL(), version.readAll());
    }

    const CloudForTest cloud;
    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_s);
    const RecordingListWithDBStorage::Pointer list =
        make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
    const Recording::Pointer memo = list->addRecording();
};

} // namespace

TEST_F(RecordingConflictsTest, VersionsOfOneSoundBecomeOneMemoAndOthersSeveral) {
    const QString longer = folder.filePath(u"longer.m4a"_s), other = folder.filePath(u"other.m4a"_s);
    saveSound(longer, tone({44100, 1}, 2, 440));
    saveSound(other, tone({44100, 1}, 1, 300));
    saveVersion(sound, u"there"_s);
    saveVersion(longer, u"x"_s);
    saveVersion(other, u"x"_s);
    memo->checkForConflicts();
    drain();
    EXPECT_EQ(memo->bookmarks()->count(), 2);
    EXPECT_EQ(list->count(), 3);
    EXPECT_NEAR(memo->duration(), 1, 0.05);
    EXPECT_TRUE(cloud->unresolvedConflictVersions(memo->currentURL()).isEmpty());
}

TEST_F(RecordingConflictsTest, AVersionThatCantBeTakenOverStays) {
    const QString longer = folder.filePath(u"longer.m4a"_s);
    saveSound(longer, tone({44100, 1}, 2, 440));
    for (const QString &version : {longer, sound}) {
        saveVersion(version, u"there"_s);
        const QStringList before = QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files);
        {
            const FailingFileWrites full(1);
            memo->checkForConflicts();
            memo->presentedItemQueue()->drain();
        }
        EXPECT_EQ(cloud->unresolvedConflictVersions(memo->currentURL()).size(), 1);
        EXPECT_EQ(QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files), before);
        memo->checkForConflicts();
        drain();
        EXPECT_TRUE(cloud->unresolvedConflictVersions(memo->currentURL()).isEmpty());
        EXPECT_EQ(list->count(), 2);
    }
    EXPECT_EQ(
        RecordingFile::recordingFileWithURL(memo->currentURL())->loadBookmarksAndReturnError()->count(), 2);
}

TEST_F(RecordingConflictsTest, ANewerFileAndUnsavedChangesComeTogether) {
    memo->setTags(u"\"tag\""_s);
    memo->setReminderDate(Date::now().addingSeconds(1000));
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto file = RecordingFile::recordingFileWithURL(memo->currentURL());
    ASSERT_TRUE(file->saveMetadata({{u"title"_s, u"Theirs"_s}, {u"star"_s, 2}, {u"tags"_s, nullValue()},
        {u"reminderDate"_s, nullValue()}}));
    const auto here = memo->bookmarks()->bookmarkAtIndex(0);
    ASSERT_TRUE(file->saveBookmarks(
        *BookmarkList::listWithBookmarks({here, Bookmark::bookmarkWithPosition(0.6, u"theirs"_s)})));
    QFile touched(memo->currentURL().path());
    ASSERT_TRUE(touched.open(QFile::ReadWrite) &&
                touched.setFileTime(QDateTime::currentDateTime().addSecs(5), QFile::FileModificationTime));
    touched.close();
    memo->bookmarks()->replaceObjectAtIndex(0, variantOf(here->bookmarkByChangingText(u"mine"_s)));
    MemoWork::fileOperationQueue()->async([this] { memo->presentedItemDidChange(); });
    drain();
    EXPECT_EQ(memo->title(), u"Theirs"_s);
    EXPECT_EQ(memo->star(), 2);
    EXPECT_TRUE(memo->tags().isEmpty() && !memo->reminderDate());
    EXPECT_EQ(memo->bookmarks()->joinedText(), u"mine\n\ntheirs"_s);
}

TEST_F(RecordingConflictsTest, FollowsAMove) {
    memo->presentedItemDidMove(cloud->documentsURL().appendingPathComponent(u"New.m4a"_s));
    EXPECT_EQ(memo->fileName(), u"New.m4a"_s);
    EXPECT_TRUE(memo->isCurrentURLUbiquitous());
    const Url trash = cloud->documentsURL().appendingPathComponent(u".Trash"_s, true);
    cloud->signIn({});
    memo->presentedItemDidMove(trash.appendingPathComponent(u"New.m4a"_s));
    EXPECT_EQ(list->count(), 1);
    cloud->signIn(u"somebody"_s);
    memo->presentedItemDidMove(trash.appendingPathComponent(u"New.m4a"_s));
    EXPECT_EQ(list->count(), 0);
}
