// Labels: threads
#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

// Tests in which two bookmarks stand for the same one, before and after a change, give both the
// same uid.
Bookmark::Pointer bookmark(double position, const QString &text, const QString &uid = {}) {
    return Bookmark::bookmarkWithPosition(position, text, {}, uid);
}

// A missing list gives the same empty text as an empty one, so tests that must tell them apart
// compare with nullptr.
QString joined(const BookmarkList::Pointer &list) {
    QStringList texts;
    for (const auto &bookmark : list ? list->bookmarks() : QList<Bookmark::Pointer>())
        texts.append(bookmark->text());
    return texts.join(u' ');
}

class RecordingBookmarksTest : public testing::Test {
protected:
    // Runs before the members are destroyed, so no work is left that needs the list or its folder.
    void TearDown() override { settle(); }
    // The bookmark goes into the sound file before the list hears of it, so each memo made here
    // starts with "b" at 0.5 s, read from its file.
    Recording::Pointer memo(const QString &name) const {
        const QString file = MemoFolders::absoluteFilePathFor(name);
        saveSound(file, tone({44100, 1}, 1, 440));
        EXPECT_TRUE(RecordingFile::recordingFileWithURL(Url::fromFilePath(file, false))
                        ->saveBookmarks(*BookmarkList::listWithBookmarks({bookmark(0.5, u"b"_s, u"B"_s)})));
        const auto memo = list->addRecordingFromLocalFileName(name);
        settle();
        return memo;
    }
    // Reads the file anew, past anything the memo holds in memory.
    static BookmarkList::Pointer inFile(const Recording &memo) {
        return RecordingFile::recordingFileWithURL(memo.currentURL())->loadBookmarksAndReturnError();
    }
    static void settle() { finishMemoWork(); }

    // Declared before the list, so the folder is removed after the list has let go of its
    // database.
    const QTemporaryDir folder;
    const RecordingListWithDBStorage::Pointer list =
        make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
};

} // namespace

TEST_F(RecordingBookmarksTest, KeepsWhatIsAddedWhileTheyAreLoaded) {
    const auto memo = this->memo(u"one.m4a"_s);
    memo->dehydrate();
    settle();
    // After dehydrate() the bookmarks have to be loaded again. The caller gets an empty list at
    // once, and the same object is filled later.
    const auto shown = memo->bookmarks();
    EXPECT_TRUE(shown->isEmpty());
    shown->addObject(variantOf(bookmark(0.25, u"a"_s)));
    // Finishes the reading on the file queue, while the result still waits to be handed over. The
    // next bookmark falls right into this gap.
    MemoWork::fileOperationQueue()->drain();
    // Loaded, but not shown yet.
    shown->addObject(variantOf(bookmark(0.75, u"c"_s)));
    settle();
    EXPECT_EQ(memo->bookmarks(), shown);
    // Sorted by position, not by arrival: b at 0.5 s came last but stands between 0.25 and 0.75.
    EXPECT_EQ(joined(shown), u"a b c"_s);
    memo->commit();
    settle();
    EXPECT_EQ(joined(inFile(*memo)), u"a b c"_s);
    EXPECT_FALSE(memo->areBookmarksDirty());

    // Index 1 is b, which was in the file from the start, so a removal must reach the file too.
    shown->removeObjectAtIndex(1);
    EXPECT_TRUE(memo->areBookmarksDirty());
    memo->commit();
    settle();
    EXPECT_EQ(joined(inFile(*memo)), u"a c"_s);
}

TEST_F(RecordingBookmarksTest, ChangesOneThatWasLoadedAnewMeanwhile) {
    const auto memo = this->memo(u"changed.m4a"_s);
    const auto shown = memo->bookmarks();
    settle();
    MemoWork::fileOperationQueue()->async(
        [&] { memo->setBookmarks(BookmarkList::listWithBookmarks({bookmark(0.5, u"theirs"_s, u"B"_s)})); });
    // The other list is now set, but what is shown still says "b", as the next line makes sure.
    // The user's change is made in this state.
    MemoWork::fileOperationQueue()->drain();
    ASSERT_EQ(joined(shown), u"b"_s);
    shown->replaceObjectAtIndex(0, variantOf(bookmark(0.5, u"typed"_s, u"B"_s)));
    settle();
    // Both changes concern uid B, and the one typed into the shown list wins over "theirs".
    EXPECT_EQ(joined(shown), u"typed"_s);
}

TEST_F(RecordingBookmarksTest, ACrashCostsNothingThatIsOlderThanAFewSeconds) {
    const auto memo = this->memo(u"two.m4a"_s);
    // Compared at the end to show that the changes were kept somewhere other than in the sound
    // file.
    const QByteArray file = stateOfFile(memo->currentURL());
    MainLoop::shared().useManualClock();
    memo->setTitle(u"New"_s);
    memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(0.75, u"c"_s, "picture")));
    // Five seconds are enough for the changes to be noted without any commit.
    MainLoop::shared().advance(5);
    settle();
    // Less, once another program is in front.
    memo->setTitle(u"Newer"_s);
    // The clock stands still from here on, so "Newer" is kept because of this call and not because
    // time has passed.
    list->noteChangesNow();
    settle();
    MainLoop::shared().useSystemClock();
    EXPECT_EQ(stateOfFile(memo->currentURL()), file) << "A long one isn't written for each change.";
    // As the next start finds it.
    const auto next = make<Recording>(memo->database()->rows(false).first(), nullptr, nullptr);
    EXPECT_EQ(next->title(), u"Newer"_s);
    // The file has just b, so c must come from what was noted in the database. No settle() is
    // needed: the list is complete at the first call.
    EXPECT_EQ(joined(next->bookmarks()), u"b c"_s);
    EXPECT_EQ(next->bookmarks()->bookmarks().last()->imageData(), "picture");
}

TEST_F(RecordingBookmarksTest, EqualBookmarksChangeNothingButAreSaved) {
    const auto memo = this->memo(u"three.m4a"_s);
    const auto shown = memo->bookmarks();
    settle();
    int notices = 0;
    // Counts what observers of the shown list are told; the observation must live as long as
    // notices are to be counted.
    const Observation observation =
        shown->observe(KTNSSortedArrayArrayKey, [&](const Change &) { ++notices; });
    // A copy is another object with equal contents, so observers have nothing to hear about.
    memo->setBookmarks(std::static_pointer_cast<BookmarkList>(shown->copy()));
    settle();
    EXPECT_EQ(notices, 0);
    EXPECT_FALSE(memo->bookmarks()->isEmpty());
    MemoWork::fileOperationQueue()->async(
        [&] { memo->setBookmarks(BookmarkList::listWithBookmarks({bookmark(0, u"x"_s)})); });
    settle();
    // The new contents went into the list that was handed out before, so whoever holds it needn't
    // fetch another.
    EXPECT_EQ(joined(shown), u"x"_s);
    memo->deleteAllBookmarks();
    EXPECT_TRUE(shown->isEmpty());
}

TEST_F(RecordingBookmarksTest, AFormatWithoutRoomForThemHasAStore) {
    saveSound(MemoFolders::absoluteFilePathFor(u"a.mp3"_s), tone({44100, 1}, 1, 440));
    const auto memo = list->addRecordingFromLocalFileName(u"a.mp3"_s);
    settle();
    const QImage picture(4, 3, QImage::Format_RGB32);
    const auto pictured = bookmark(0.5, u"m"_s)->bookmarkByChangingImage(picture);
    memo->setBookmarks(BookmarkList::listWithBookmarks({pictured}));
    memo->setTitle(u"Renamed"_s);
    memo->commit();
    settle();
    EXPECT_EQ(memo->fileName(), u"Renamed.mp3"_s);
    // The new title renamed the file, and the entry, which is kept by file name, moved along. A
    // null list means there is no entry.
    EXPECT_EQ(MemoExtras::bookmarksForFileNamed(u"a.mp3"_s, nullptr), nullptr);
    const auto stored = MemoExtras::bookmarksForFileNamed(u"Renamed.mp3"_s, nullptr);
    EXPECT_EQ(joined(stored), u"m"_s);
    EXPECT_FALSE(stored->bookmarkAtIndex(0)->image().isNull());
    EXPECT_FALSE(memo->areBookmarksDirty());
    // The picture has a file, which belongs to the memo.
    const QString file = stored->bookmarkAtIndex(0)->absoluteImageFilePath();
    EXPECT_TRUE(QFile::exists(file));
    memo->setTitle(u"Again"_s);
    memo->bookmarks()->addBookmarkAtPosition(0.7);
    memo->commit();
    settle();
    // Renaming the memo and adding a second bookmark neither copied the picture nor left an old
    // one behind.
    EXPECT_EQ(QDir(Bookmark::absoluteImagesFilePath()).entryList(QDir::Files),
        QStringList{QFileInfo(file).fileName()});
    EXPECT_EQ(list->usedPictureFileNames(), QSet<QString>{QFileInfo(file).fileName()});

    // The next file of that name isn't this memo's.
    list->eraseAndRemoveRecording(memo);
    settle();
    // The memo's file was last called Again.mp3. An entry left under that name would turn up in
    // the next memo with it.
    EXPECT_EQ(MemoExtras::bookmarksForFileNamed(u"Again.mp3"_s, nullptr), nullptr);
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(RecordingBookmarksTest, AllGoWithTheirPictures) {
    saveSound(MemoFolders::absoluteFilePathFor(u"all.mp3"_s), tone({44100, 1}, 1, 440));
    // One memo keeps its bookmarks in its sound file, the other in the store, so both ways of
    // deleting are covered.
    const auto pictured = this->memo(u"all.m4a"_s), other = list->addRecordingFromLocalFileName(u"all.mp3"_s);
    const QDir pictures(Bookmark::absoluteImagesFilePath());
    // Another one finds its folder again.
    for (int round = 0; round < 2; ++round) {
        other->setBookmarks(BookmarkList::listWithBookmarks(
            {bookmark(0.5, u"m"_s)->bookmarkByChangingImage(QImage(4, 3, QImage::Format_RGB32))}));
        other->commit();
        settle();
        EXPECT_EQ(pictures.entryList(QDir::Files).size(), 1);
        list->deleteAllBookmarksForAllRecordings();
        settle();
        // The folder itself is gone, so the second round has to make it again before it can save a
        // picture.
        EXPECT_FALSE(pictures.exists());
        EXPECT_TRUE(pictured->bookmarks()->isEmpty());
        EXPECT_TRUE(other->bookmarks()->isEmpty());
    }
}

TEST_F(RecordingBookmarksTest, TheyFollowTheirFileAsSoonAsTheStoreCan) {
    // As on a full disk, SQLite takes back all that belongs together.
    const auto refuse = [](bool isFull) {
        const auto database =
            SQLite::open(KTNSPropertiesManager::pathInLibraryIfRelativePath(u"Bookmarks.archive"_s),
                std::chrono::seconds(1));
        // For INSERT this makes a trigger called noINSERT. RAISE(ROLLBACK) ends the whole
        // transaction and not just the one statement; the fixed names let the second call drop the
        // triggers again.
        for (const char *change : {"INSERT", "UPDATE", "DELETE"})
            EXPECT_TRUE(SQLite::execute(
                database.get(), isFull ? format("CREATE TRIGGER no%s BEFORE %s ON properties BEGIN SELECT "
                                                "RAISE(ROLLBACK, 'disk full'); END",
                                             change, change)
                                             .toUtf8()
                                             .constData()
                                       : format("DROP TRIGGER no%s", change).toUtf8().constData()));
    };
    const auto textsOf = [](const QString &name) {
        Error error;
        const QString texts = joined(MemoExtras::bookmarksForFileNamed(name, &error));
        // A failed read gives the error's text, so that it can't pass for a file without
        // bookmarks.
        return error ? error.localizedDescription() : texts;
    };
    const auto add = [&](const QString &name) {
        saveSound(MemoFolders::absoluteFilePathFor(name), tone({44100, 1}, 1, 440));
        const auto memo = list->addRecordingFromLocalFileName(name);
        settle();
        return memo;
    };
    auto memo = add(u"former.mp3"_s);
    memo->setBookmarks(BookmarkList::listWithBookmarks({bookmark(0.5, u"m"_s)}));
    // Puts "m" into the store under former.mp3 while it still takes changes.
    ASSERT_TRUE(memo->commitSynchronously(true));
    refuse(true);
    memo->setTitle(u"later"_s);
    memo->commitSynchronously(true);
    EXPECT_EQ(memo->fileName(), u"later.mp3"_s);
    // The file has its new name but the store couldn't follow, so the lookup must lead from
    // later.mp3 to the entry under the former name.
    EXPECT_EQ(textsOf(u"later.mp3"_s), u"m"_s);
    // The next start looks there.
    EXPECT_EQ(memo->database()->rows(false).first().fileName, u"former.mp3"_s);
    auto other = add(u"former.mp3"_s);
    // A new file has taken the name that became free. The entry still lying under it belongs to
    // the first memo and mustn't show here.
    EXPECT_EQ(textsOf(u"former.mp3"_s), QString());
    refuse(false);
    // With the store working again, this commit makes up for the move that was refused, and the
    // row follows.
    ASSERT_TRUE(memo->commitSynchronously(true));
    EXPECT_EQ(memo->database()->rows(true).last().fileName, u"later.mp3"_s);
    // The sum is "m" only if one name has the bookmark and the other has none, so it is neither
    // lost nor doubled.
    EXPECT_EQ(textsOf(u"later.mp3"_s) + textsOf(u"former.mp3"_s), u"m"_s);

    refuse(true);
    const QString uid = memo->uid();
    list->eraseAndRemoveRecordings({memo, other});
    settle();
    // Where the erased memo's file lies in the trash; its bookmarks are looked up by this place
    // from now on.
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"later.mp3"_s);
    other = add(u"later.mp3"_s);
    // Again a new file takes the name while the store refuses changes, this time from a memo in
    // the trash.
    EXPECT_EQ(textsOf(u"later.mp3"_s), QString());
    // Tells extras that can't be found, "unknown", from extras without bookmarks, which give an
    // empty text.
    const auto kept = [&] {
        const auto extras = MemoExtras::extrasInTrash(trashed);
        return extras ? joined(MemoExtras::bookmarksIn(*extras)) : u"unknown"_s;
    };
    EXPECT_EQ(kept(), u"m"_s);
    refuse(false);
    // Now the store can catch up. The outcome must be the same as while it refused: nothing for
    // the new file, "m" for the one in the trash.
    EXPECT_EQ(textsOf(u"later.mp3"_s), QString());
    EXPECT_EQ(kept(), u"m"_s);
}

TEST_F(RecordingBookmarksTest, ReadsWhatOldVersionsStored) {
    registerBookmarkClasses();
    const auto manager = KTNSPropertiesManager::propertiesManagerWithFile(u"Bookmarks.archive"_s);
    // The old form is a bare array of positions without texts. They go in as 20 and 1.5 and come
    // out in order, 1.5 first.
    const auto floats = make<KTNSSortedFloatArray>();
    floats->addFloat(20);
    floats->addFloat(1.5);
    ASSERT_TRUE(manager->setProperty(
        QVariantMap{{u"TimestampsArray"_s, variantOf(floats)}}, u"Bookmarks"_s, u"old.mp3"_s));
    const auto list = MemoExtras::bookmarksForFileNamed(u"old.mp3"_s, nullptr);
    ASSERT_TRUE(list && list->count() == 2);
    EXPECT_EQ(list->bookmarkAtIndex(0)->position(), 1.5);
    // Storing an empty list removes the entry, so the next lookup gives null and not a list
    // without bookmarks.
    ASSERT_TRUE(MemoExtras::setBookmarks(make<BookmarkList>(), u"old.mp3"_s));
    EXPECT_EQ(MemoExtras::bookmarksForFileNamed(u"old.mp3"_s, nullptr), nullptr);
}

TEST_F(RecordingBookmarksTest, TakesOverWhatAnotherVersionHas) {
    const auto memo = this->memo(u"four.m4a"_s);
    // Bookmark 1 has no text yet. The other version has one for it, an equal bookmark 2 and a
    // third that is new here.
    memo->setBookmarks(
        BookmarkList::listWithBookmarks({bookmark(0, {}, u"1"_s), bookmark(1, u"b"_s, u"2"_s)}));
    const auto other = make<Recording>();
    other->setTitle(u"Other"_s);
    // With equal dates, the title is the only plain field that differs.
    other->setDate(memo->date());
    other->setBookmarks(BookmarkList::listWithBookmarks(
        {bookmark(0, u"a"_s, u"1"_s), bookmark(1, u"b"_s, u"2"_s), bookmark(2, u"c"_s, u"3"_s)}));
    QStringList names;
    MemoWork::fileOperationQueue()->async([&] { names = memo->updateInfoUsingRecording(other); });
    settle();
    // Names what differs and was not taken over: the title stays as it was, while the bookmarks
    // are merged by uid and so aren't listed.
    EXPECT_EQ(names, QStringList{u"Title"_s});
    EXPECT_EQ(joined(memo->bookmarks()), u"a b c"_s);
    EXPECT_NE(memo->title(), u"Other"_s);
}
