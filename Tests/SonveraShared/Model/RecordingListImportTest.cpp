// Labels: threads
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

namespace {

class RecordingListImportTest : public testing::Test {
protected:
    Url sound(const QString &path) const {
        QDir().mkpath(QFileInfo(path).path());
        saveSound(path, tone({44100, 1}, 0.2, 440));
        return Url::fromFilePath(path, false);
    }
    int rows() const { return int(RecordingDatabase::open(path)->rows(false).size()); }
    static void settle() { finishMemoWork(); }

    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    const RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
};

/// Shows a file, and does something before others read it.
class Reader : public FilePresenter {
public:
    Reader(const Url &url, const std::function<void()> &beforeReading)
        : m_url(url)
        , m_beforeReading(beforeReading) {}
    Url presentedItemUrl() const override { return m_url; }
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return DispatchQueue::global(); }
    void savePresentedItemChanges(const std::function<void(const Error &)> &done) override {
        m_beforeReading();
        done({});
    }

private:
    const Url m_url;
    const std::function<void()> m_beforeReading;
};

} // namespace

TEST_F(RecordingListImportTest, WhatIsChangedWhileTheFileIsReadStays) {
    const Url url = sound(MemoFolders::absoluteFilePathFor(u"a.m4a"_s));
    const auto file = [&] { return RecordingFile::recordingFileWithURL(url); };
    ASSERT_TRUE(file()->saveMetadata({{u"title"_s, u"File's"_s}, {u"uid"_s, u"U"_s}, {u"star"_s, 3},
        {u"tags"_s, u"\"file's\""_s}, {u"volume"_s, 0.5}}));
    ASSERT_TRUE(file()->saveBookmarks(
        *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.1, u"File's"_s)})));
    std::atomic<int> readings = 0;
    const auto reader = std::make_shared<Reader>(url, [&] {
        if (readings++ > 0)
            return;
        const auto memo = list->recordingForFileName(u"a.m4a"_s);
        memo->setTitle(u"User's"_s);
        memo->setTags(u"\"user's\""_s);
        // Neither does it matter that the row is saved before the file was read.
        EXPECT_TRUE(memo->commitRow());
        EXPECT_EQ(RecordingDatabase::open(path)->rows(false)[0].title, u"User's"_s);
        MainLoop::shared().post([memo] {
            memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(0.05, u"User's"_s)));
        });
    });
    FileCoordinator::addPresenter(reader);
    const auto memo = list->addRecordingFromURL(url);
    ASSERT_TRUE(memo);
    settle();
    FileCoordinator::removePresenter(reader.get());
    ASSERT_GT(readings, 0);
    ASSERT_TRUE(memo->commitSynchronously(true));
    settle();
    const QVariantMap saved =
        RecordingFile::recordingFileWithURL(memo->currentURL())->loadMetadataAndReturnError();
    EXPECT_EQ(saved[u"title"_s], u"User's"_s);
    EXPECT_EQ(saved[u"tags"_s], u"\"user's\""_s);
    EXPECT_EQ(saved[u"star"_s], 3);
    EXPECT_EQ(saved[u"volume"_s], 0.5);
    EXPECT_EQ(memo->uid(), u"U"_s);
    EXPECT_EQ(memo->star(), 3);
    EXPECT_EQ(
        RecordingFile::recordingFileWithURL(memo->currentURL())->loadBookmarksAndReturnError()->count(), 2);
}

TEST_F(RecordingListImportTest, ObserversMayWaitForWhoeverReadsTheMemo) {
    const Url url = sound(folder.filePath(u"a.m4a"_s));
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(url)->saveMetadata({{u"uid"_s, u"U"_s}, {u"star"_s, 3}}));
    const auto memo = make<Recording>(list);
    memo->setCurrentURL(url);
    int stars = 0;
    const auto observation = memo->observe(
        Recording::starKey, [&](const Change &) { std::thread([&] { stars += memo->star(); }).join(); },
        ObservePrior);
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    EXPECT_EQ(stars, 6);
}

// Whoever reads a memo then has the list's last pointer.
TEST_F(RecordingListImportTest, MayEndWhileAMemoIsLoaded) {
    auto ending = make<RecordingListWithDBStorage>(folder.filePath(u"ending.sql"_s));
    const auto memo = [&](const QString &name) {
        sound(MemoFolders::absoluteFilePathFor(name));
        const auto memo = ending->addRecording();
        memo->setFileName(name, false);
        return memo;
    };
    const auto loaded = memo(u"loaded.m4a"_s), unsaved = memo(u"unsaved.m4a"_s);
    unsaved->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.1, u"Here"_s)}));
    settle();
    ASSERT_TRUE(unsaved->areBookmarksDirty());
    const auto reader = std::make_shared<Reader>(loaded->currentURL(), [&] { ending = nullptr; });
    FileCoordinator::addPresenter(reader);
    MemoWork::fileOperationQueue()->async([loaded] { loaded->hydrateBookmarks(); });
    settle();
    FileCoordinator::removePresenter(reader.get());
    EXPECT_FALSE(ending);
    const auto saved =
        RecordingFile::recordingFileWithURL(unsaved->currentURL())->loadBookmarksAndReturnError();
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->count(), 1);
}

TEST_F(RecordingListImportTest, MovesAFileIntoTheFolder) {
    const Url url = sound(folder.filePath(u"2024-01-05 10_30.m4a"_s));
    const auto first = list->addRecordingFromURL(url);
    ASSERT_TRUE(first);
    settle();
    EXPECT_EQ(first->title(), u"2024-01-05 10:30"_s);
    EXPECT_GT(first->duration(), 0.1);
    EXPECT_FALSE(first->isDatabaseDirty());
    EXPECT_FALSE(QFile::exists(url.path()));
    EXPECT_TRUE(QFile::exists(first->currentURL().path()));

    // Its copy has the same uid, and its name is taken.
    first->setStar(1);
    ASSERT_TRUE(first->commitSynchronously(true));
    ASSERT_TRUE(QFile::copy(first->currentURL().path(), url.path()));
    const auto second = list->addRecordingFromURL(url);
    ASSERT_TRUE(second);
    settle();
    EXPECT_NE(second->uid(), first->uid());
    EXPECT_EQ(second->star(), 1);
    EXPECT_NE(second->fileName(), first->fileName());
    EXPECT_EQ(
        RecordingFile::recordingFileWithURL(second->currentURL())->loadMetadataAndReturnError()[u"uid"_s],
        second->uid());

    EXPECT_EQ(list->addRecordingFromURL(first->currentURL()), nullptr);
    EXPECT_EQ(rows(), 2);
}

TEST_F(RecordingListImportTest, TakesNoEndlessTitle) {
    const Url url = sound(folder.filePath(u"long.m4a"_s));
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(url)->saveMetadata(
        {{Recording::titleKey, QString(1 << 20, u'x')}}));
    const auto memo = list->addRecordingFromURL(url);
    ASSERT_TRUE(memo);
    settle();
    EXPECT_EQ(memo->title(), QString(10'000, u'x'));
}

TEST_F(RecordingListImportTest, RefusesWhatIsNoMemo) {
    const Url thrownAway = sound(folder.filePath(u".Trash-1000/files/a.m4a"_s));
    EXPECT_EQ(list->addRecordingFromURL(thrownAway), nullptr);
    EXPECT_EQ(list->addRecordingFromURL(Url::fromFilePath(folder.path(), true)), nullptr);
    EXPECT_EQ(list->addRecordingFromURL(Url::fromFilePath(folder.filePath(u"none.m4a"_s), false)), nullptr);
    EXPECT_EQ(list->addRecordingFromLocalFileName({}), nullptr);
    EXPECT_TRUE(QFile::exists(thrownAway.path()));

    // The recordings folder is gone, as it were: the file can't be moved.
    const QString documents = MemoFolders::documentsReferencePath();
    ASSERT_TRUE(QDir().rename(documents, documents + u" away"_s));
    ASSERT_TRUE(QFile::link(u"/nowhere"_s, documents));
    const Url url = sound(folder.filePath(u"b.m4a"_s));
    EXPECT_EQ(list->addRecordingFromURL(url), nullptr);
    EXPECT_TRUE(QFile::exists(url.path()));
    EXPECT_EQ(rows(), 0);
    ASSERT_TRUE(QFile::remove(documents) && QDir().rename(documents + u" away"_s, documents));
}

TEST_F(RecordingListImportTest, KeepsAFileThatCannotBeRead) {
    QFile file(MemoFolders::absoluteFilePathFor(u"broken.m4a"_s));
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("no sound") > 0);
    file.close();
    const auto memo = list->addRecordingFromLocalFileName(u"broken.m4a"_s);
    ASSERT_TRUE(memo);
    settle();
    EXPECT_EQ(memo->title(), u"broken"_s);
    EXPECT_TRUE(file.exists());
    EXPECT_EQ(list->count(), 1);
}
