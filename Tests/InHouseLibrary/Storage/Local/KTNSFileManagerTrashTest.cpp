// Labels: threads
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/FileManagerContract.h"

#include <QTemporaryDir>

#include <thread>

namespace {
// Each test gets its own temporary folder and a trash in it. Making the trash anew on the same
// base stands for a restart of the program, so what it still knows afterwards comes from its saved
// list.
class KTNSFileManagerTrashTest : public testing::Test {
protected:
    // The manual clock comes before the trash, so that the trash starts on it and tests can pass
    // days at once.
    void SetUp() override {
        MainLoop::shared().useManualClock();
        trash = make<KTNSFileManagerTrash>(base);
    }
    void TearDown() override { MainLoop::shared().useSystemClock(); }

    // Creates parent folders as needed, so a name such as "trash/placed" puts a file into the
    // trash folder without the manager knowing of it.
    Url write(const QString &name, const QByteArray &contents) {
        const Url url = Url::fromFilePath(folder.filePath(name), false);
        files.createFolder(url.deletingLastPathComponent().path(), true);
        EXPECT_TRUE(files.writeFile(contents, url.path()));
        return url;
    }
    // The names are sorted to compare them with fixed lists. The attributes in items keep the
    // order of the listing, so an index into the result doesn't fit them.
    QStringList names(KTNSFileManager::AttributesList *items = nullptr) {
        QStringList result =
            *trash->contentsOfDirectoryAtURL(KTNSFileManagerTrash::localURLForFileName({}), &error, items);
        result.sort();
        return result;
    }

    FileManager &files = FileManager::defaultManager();
    QTemporaryDir folder;
    // Needs folder, which is declared before it and therefore initialized first.
    const Url base = Url::fromFilePath(folder.filePath("trash"), true);
    std::shared_ptr<KTNSFileManagerTrash> trash;
    Error error;
};

TEST_F(KTNSFileManagerTrashTest, KeepsTheContract) {
    int count = 0;
    write("outside", "secret");
    expectFileManagerContract([&] {
        const Url store = Url::fromFilePath(folder.filePath("store" + QString::number(++count)), true);
        return StoreUnderTest{make<KTNSFileManagerTrash>(store), Url::fromString("trash:///"),
            StoreUnderTest::RefusesCopy | StoreUnderTest::RefusesMove, "../outside"};
    });
    EXPECT_EQ(files.contentsOfFile(folder.filePath("outside")), "secret");
}

TEST_F(KTNSFileManagerTrashTest, RemembersWhereItemsCameFrom) {
    const Url first = write("Memo.m4a", "1");
    EXPECT_EQ(trash->urlForTrashingItemAtFileURL(first, {}, &error).lastPathComponent(), "Memo.m4a");
    // The first "Memo.m4a" still lies in the trash, so the second gets a number before its
    // extension. Its contents differ in length to tell the two apart by weight.
    const Url second = trash->urlForTrashingItemAtFileURL(write("Memo.m4a", "two"), {}, &error);
    EXPECT_EQ(second.lastPathComponent(), "Memo 2.m4a");
    EXPECT_FALSE(KT_fileExistsAtURL(first));
    EXPECT_EQ(trash->originalURLForItemAtURL(second, &error), first);

    // Saving and loading again shows that names, places and dates come from the file and not from
    // memory.
    trash->saveRecentListToFile();
    trash = make<KTNSFileManagerTrash>(base);
    const QVariantMap attributes =
        trash->attributesOfItemAtURL(KTNSFileManagerTrash::localURLForFileName("Memo 2.m4a"));
    EXPECT_EQ(attributes.value(KTNSFileDisplayName), "Memo.m4a");
    EXPECT_NEAR(attributes.value(KTNSFileExpirationDate).value<Date>().secondsSinceNow(), 30 * 86400, 1);
    // The weight is the number of bytes: 1 for "1" and 3 for "two".
    EXPECT_EQ(trash->recentList()->totalWeight(), 4);
    EXPECT_FALSE(trash->originalURLForItemAtURL(first.appendingPathExtension("none"), &error));
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST_F(KTNSFileManagerTrashTest, EntriesAndFilesGoTogether) {
    // Runs out on day 30. The folder trashed on day 20 runs out on day 50.
    trash->urlForTrashingItemAtFileURL(write("old", "x"));
    MainLoop::shared().advance(20 * 86400);
    trash->urlForTrashingItemAtFileURL(write("folder/inner", "x").deletingLastPathComponent());
    // One comes by other means, and is registered without moving.
    const Url placed = write("trash/placed", "12345");
    EXPECT_EQ(trash->urlForTrashingItemAtFileURL(placed), placed);
    EXPECT_EQ(names(), (QStringList{"folder", "old", "placed"}));
    // One byte each for "old" and for the file inside "folder", and five for "placed".
    EXPECT_EQ(trash->recentList()->totalWeight(), 7);
    // Now it is day 31: "old" is over, while "folder" and "placed" remain.
    MainLoop::shared().advance(11 * 86400);
    KTNSFileManager::AttributesList inner;
    trash->contentsOfDirectoryAtURL(KTNSFileManagerTrash::localURLForFileName("folder"), nullptr, &inner);
    // A file inside a trashed folder has the date of that folder: 50 - 31 leaves 19 days.
    EXPECT_NEAR(inner.at(0).value(KTNSFileExpirationDate).value<Date>().secondsSinceNow(), 19 * 86400, 1);
    EXPECT_EQ(files.contentsOfFolder(base.path()).size(), 2);

    // The file goes without the trash being told. The listing that follows has to drop its entry,
    // so it comes before the count.
    files.removeItem(placed.path());
    EXPECT_EQ(names(), QStringList{"folder"});
    EXPECT_EQ(trash->recentList()->count(), 1);
    EXPECT_TRUE(trash->emptyTrashAndReturnError(&error));
    EXPECT_EQ(names(), QStringList());
    EXPECT_EQ(trash->recentList()->count(), 0);
}

TEST_F(KTNSFileManagerTrashTest, AStartWithAWrongClockEmptiesNothing) {
    constexpr double day = 86400;
    const Date start = Date::now();
    // Days count from the first start, not from the previous call. The old trash is gone before
    // the clock jumps, so only the new one meets the new time.
    const auto startAfter = [&](double days) {
        trash->saveRecentListToFile();
        trash.reset();
        MainLoop::shared().useManualClock(start.addingSeconds(days * day));
        trash = make<KTNSFileManagerTrash>(base);
    };
    trash->urlForTrashingItemAtFileURL(write("Memo", "x"));
    startAfter(4000);
    EXPECT_EQ(names(), QStringList{"Memo"});
    // "Memo" was due on day 30, but 0.1 days after the last start isn't enough to believe the
    // clock.
    startAfter(4000.1);
    EXPECT_EQ(names(), QStringList{"Memo"});
    // Set right, and wrong again.
    startAfter(2);
    EXPECT_EQ(names(), QStringList{"Memo"});
    startAfter(5000);
    EXPECT_EQ(names(), QStringList{"Memo"});
    // After a long pause, a day shows that the clock is right.
    startAfter(40);
    EXPECT_EQ(names(), QStringList{"Memo"});
    // Three days after the start on day 40, the clock is believed, and the file that was due on
    // day 30 goes.
    startAfter(43);
    EXPECT_EQ(names(), QStringList());
}

TEST_F(KTNSFileManagerTrashTest, GivesAFileTheTimeThatIsItsOwn) {
    const Url first = trash->urlForTrashingItemAtFileURL(write("Memo", "old"));
    MainLoop::shared().advance(29 * 86400);
    // Somebody takes the file back; another one of its name comes.
    files.removeItem(first.path());
    // Takes the same place on day 29, so its own time ends on day 59. The entry of the first file
    // would have ended on day 30.
    const Url second = trash->urlForTrashingItemAtFileURL(write("Memo", "new"), {}, &error);
    EXPECT_EQ(second, first);
    MainLoop::shared().advance(2 * 86400);
    EXPECT_EQ(names(), QStringList{"Memo"});
    // The machine has slept while the time of one ran out that was taken back, too.
    MainLoop::shared().advance(27.5 * 86400);
    files.removeItem(second.path());
    // Moves from day 58.5 to 59.4 by setting the clock instead of advancing it. The entry of the
    // second file is thus overdue when the newest file takes its place, and must not take that
    // file with it.
    MainLoop::shared().useManualClock(Date::now().addingSeconds(0.9 * 86400));
    EXPECT_EQ(trash->urlForTrashingItemAtFileURL(write("Memo", "newest"), {}, &error), first);
    EXPECT_EQ(names(), QStringList{"Memo"});
    files.removeItem(first.path());
    // Removing the whole folder doesn't end the trash.
    files.removeItem(base.path());
    EXPECT_TRUE(trash->urlForTrashingItemAtFileURL(write("other", "x"), {}, &error));
    EXPECT_EQ(names(), QStringList{"other"});
}

TEST_F(KTNSFileManagerTrashTest, RemembersPlacesAfterACrash) {
    const Url file = write("Memo", "x");
    const Url trashed = trash->urlForTrashingItemAtFileURL(file);
    // Nobody saves the list here. The trash has to do so by itself soon after a change, and the
    // loop then runs until the file is there.
    MainLoop::shared().advance(10);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return KT_fileExistsAtURL(trash->archiveURL()); }, 60));
    // The first trash is still alive, so nothing that it writes at its end can help the second
    // one.
    EXPECT_EQ(make<KTNSFileManagerTrash>(base)->originalURLForItemAtURL(trashed), file);
}

TEST_F(KTNSFileManagerTrashTest, KeepsFilesForAsLongAsThisVersionDoes) {
    trash->urlForTrashingItemAtFileURL(write("Memo", "x"));
    // One day goes into the saved list. If the next trash took that over, "Memo" would be gone by
    // day 20.
    trash->recentList()->setItemExpirationTime(86400);
    ASSERT_TRUE(trash->saveRecentListToFile());
    trash.reset();
    trash = make<KTNSFileManagerTrash>(base);
    MainLoop::shared().advance(20 * 86400);
    EXPECT_EQ(names(), QStringList{"Memo"});
}

TEST_F(KTNSFileManagerTrashTest, AListThatCannotBeReadForAMomentIsKept) {
    const Url one = write("one", "1"), two = write("two", "2");
    const Url first = trash->urlForTrashingItemAtFileURL(one);
    const QString archive = trash->archiveURL().path();
    trash.reset();
    // The move succeeds only if the trash wrote its list when it was destroyed. A folder in its
    // place makes reading fail, which differs from there being no list at all.
    ASSERT_TRUE(files.moveItem(archive, archive + ".away") && files.createFolder(archive, false));
    trash = make<KTNSFileManagerTrash>(base);
    const Url second = trash->urlForTrashingItemAtFileURL(two);
    // Saving while the old list is unreadable must not lose its entries.
    trash->saveRecentListToFile();
    ASSERT_TRUE(files.removeItem(archive) && files.moveItem(archive + ".away", archive));
    // The same trash finds the old entry once the list is back, without a restart.
    EXPECT_EQ(trash->originalURLForItemAtURL(first), one);
    trash.reset();
    trash = make<KTNSFileManagerTrash>(base);
    // Both the entry from the old list and the one added meanwhile have to be in the file now.
    EXPECT_EQ(trash->originalURLForItemAtURL(first), one);
    EXPECT_EQ(trash->originalURLForItemAtURL(second), two);
}

TEST_F(KTNSFileManagerTrashTest, WhatIsStillBeingWrittenIsNotEmptied) {
    const Url copy = write("trash/copy", "sound");
    write("trash/folder/old", "x");
    DiskFile recorder;
    ASSERT_TRUE(recorder.open(copy.path(), DiskFile::Mode::Writing));
    // Succeeds although "copy" stays, since a file that is open for writing is passed over. The
    // rest goes, folders included.
    EXPECT_TRUE(trash->emptyTrashAndReturnError(&error));
    EXPECT_EQ(names(), QStringList{"copy"});
    recorder.close();
    EXPECT_TRUE(trash->emptyTrashAndReturnError(&error));
    EXPECT_EQ(names(), QStringList());
}

TEST_F(KTNSFileManagerTrashTest, RemovesWhileSwitchedOff) {
    trash->setTrashEnabled(false);
    const Url file = write("file", "x");
    // No URL comes back, since the file was removed and lies nowhere. Callers have to look at the
    // error to tell this from a failure, as the second call shows.
    EXPECT_FALSE(trash->urlForTrashingItemAtFileURL(file, {}, &error));
    EXPECT_FALSE(error);
    EXPECT_FALSE(KT_fileExistsAtURL(file));
    EXPECT_FALSE(trash->urlForTrashingItemAtFileURL(file, {}, &error));
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST_F(KTNSFileManagerTrashTest, NoEntryRemovesTheFolderItself) {
    write("trash/file", "x");
    write("neighbour", "x");
    // Removing an entry removes its file too. Joined to the trash folder, these names would mean
    // the folder itself, its parent or a file beside it.
    for (const char *name : {"", ".", "..", "../neighbour"}) {
        trash->recentList()->addItem(name);
        trash->recentList()->removeItem(name);
    }
    EXPECT_EQ(names(), QStringList{"file"});
    EXPECT_TRUE(files.fileExists(folder.filePath("neighbour")));
}

TEST_F(KTNSFileManagerTrashTest, LosesNothingWhenUsedFromManyThreads) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 3; ++thread) {
        // The number is captured by value because the loop changes it while the thread runs. It
        // gives each thread a folder of its own, so that names clash in the trash and not at the
        // source.
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 30; ++round)
                EXPECT_TRUE(trash->urlForTrashingItemAtFileURL(
                    write(QString::number(thread) + "/same name", QByteArray::number(round))));
        });
    }
    // Listing also brings entries and files into line, so it must not drop an item that another
    // thread is just moving in.
    for (int round = 0; round < 60; ++round)
        names();
    for (std::thread &thread : threads)
        thread.join();
    // Three threads with 30 files each, all under one name, make 90 items, and each needs its own
    // entry.
    EXPECT_EQ(names().size(), 90);
    EXPECT_EQ(trash->recentList()->count(), 90);
}
} // namespace
