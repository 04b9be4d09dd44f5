// Labels: threads
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "MPEG4/MP4File.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/TagList.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SimulatedCloud.h"
#include "Tests/Support/SimulatedDisks.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QBuffer>
#include <QDir>
#include <QImage>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <thread>

namespace {

// Leaves the other members at their defaults. The edit list test compares such parts with ==, so
// both sides are built here.
SoundPart segment(const Url &url, double length) {
    return {.file = url, .length = length};
}

/// Shows a file, and does something before it lets others write it.
class Viewer : public FilePresenter {
public:
    Viewer(const Url &url, const std::function<void()> &beforeWriting)
        : m_url(url)
        , m_beforeWriting(beforeWriting) {}
    Url presentedItemUrl() const override { return m_url; }
    // Not the main queue: a test blocks its own thread in commitSynchronously() while the
    // presenter has to answer.
    std::shared_ptr<DispatchQueue> presentedItemQueue() const override { return DispatchQueue::global(); }
    // The writer gets the file once ready() is called. What the callback does therefore falls
    // between the start of a save and its writing, which is the moment that tests want to hit. The
    // empty Reacquirer means that the viewer asks for no word when the writer is done.
    void relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) override {
        m_beforeWriting();
        ready({});
    }

private:
    const Url m_url;
    const std::function<void()> m_beforeWriting;
};

/// While it lives, nothing tells whose files they are.
class UnreadableFiles : public FileWrites {
public:
    // Takes effect from construction to destruction, so the scope of the variable decides which
    // reads fail.
    UnreadableFiles() { replace(this); }
    ~UnreadableFiles() override { withdraw(); }
    ssize_t readAt(int, void *, size_t, off_t) override {
        // Callers see what a failed pread() gives them, -1 with errno set, which is different from
        // a file that can be read but names no memo.
        errno = EIO;
        return -1;
    }
};

class RecordingCommitTest : public testing::Test {
protected:
    // One second of mono sound, which file() copies for each memo. Tests that expect a duration
    // near 1 rely on this length.
    void SetUp() override { saveSound(sound, tone({44100, 1}, 1, 440)); }
    void TearDown() override {
        // Work still queued could write or rename a file after the folder was emptied, and the
        // next test would find it. The folder of the memos outlives a test, unlike the temporary
        // one with the database.
        drain();
        for (const QFileInfo &file : QDir(MemoFolders::documentsReferencePath()).entryInfoList(QDir::Files))
            QFile::remove(file.filePath());
    }

    Url file(const QString &name) const {
        const Url url = MemoFolders::localReferenceURL().appendingPathComponent(name);
        // QFile::copy() refuses to overwrite, so a file left under this name has to go first. The
        // bytes are those of the m4a whatever the name ends with; a test that needs a real WAV
        // saves a sound over it afterwards.
        QFile::remove(url.path());
        EXPECT_TRUE(QFile::copy(sound, url.path()));
        return url;
    }
    // The memo comes back with its title and file name set but not committed. Whoever needs a row
    // and a file with its metadata commits it first.
    Recording::Pointer memo(const QString &fileName, const QString &title = u"Memo"_s) const {
        file(fileName);
        const auto memo = list->addRecording();
        memo->setTitle(title);
        memo->setFileName(fileName, false);
        return memo;
    }
    /// What the file alone says.
    static Recording::Pointer read(const Url &url) {
        // Belongs to no list and so has no row that could fill in what the file lacks.
        const auto memo = make<Recording>();
        memo->setCurrentURL(url);
        Error error;
        EXPECT_TRUE(memo->hydrateFromCurrentURLAndReturnError(&error))
            << qPrintable(error.localizedDescription());
        return memo;
    }
    /// In the database, beside the list.
    void execute(const QString &statement) const {
        // A connection of its own. Triggers created through it are part of the database's schema,
        // so they also make the statements of the list's connection fail, which is how tests
        // simulate a database that refuses something.
        sqlite3 *connection = nullptr;
        ASSERT_EQ(sqlite3_open(path.toUtf8().constData(), &connection), SQLITE_OK);
        EXPECT_EQ(
            sqlite3_exec(connection, statement.toUtf8().constData(), nullptr, nullptr, nullptr), SQLITE_OK);
        sqlite3_close(connection);
    }
    static void drain() { finishMemoWork(); }
    static void keepNotes(const RecordingListWithDBStorage &list) {
        // Reading the files happens off the main thread. The block refers to the caller's list, so
        // this relies on drain() not returning before the block has ended.
        DispatchQueue::global()->async([&] {
            for (const auto &memo : list.recordingsWithoutKeptNotes())
                memo->keepNotesOfFile();
        });
        drain();
    }

    // The order of these members matters. The folder is made first because the paths are derived
    // from it, and the list comes last, so it's destroyed before the folder with its database is
    // removed.
    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_s);
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
};

} // namespace

TEST_F(RecordingCommitTest, TheFileSaysWhatTheMemoIs) {
    const auto memo = this->memo(u"a.m4a"_s, u"Übung"_s);
    memo->setDate(Date(700000000));
    memo->setStar(3);
    memo->setTags(TagList::stringFromTags({u"a \"b\""_s}));
    memo->setVolume(0.25);
    memo->setVolumeBoostPosition(12);
    ASSERT_TRUE(memo->commitSynchronously(true));
    EXPECT_FALSE(memo->isFileDirty() || memo->isDatabaseDirty());
    auto again = read(memo->currentURL());
    EXPECT_TRUE(valuesEqual(again->infoDictionary(), memo->infoDictionary()));
    EXPECT_EQ(again->uid(), memo->uid());
    EXPECT_NEAR(again->duration(), 1, 0.1);
    EXPECT_EQ(again->sampleRate(), 44100);
    // Saving metadata changes the size of the file, so the memo has to take the size after its own
    // save, not the one from before.
    EXPECT_EQ(memo->fileSize(), quint64(QFileInfo(memo->currentURL().path()).size()));

    // What is taken away doesn't come back.
    memo->setTags({});
    ASSERT_TRUE(memo->commitSynchronously(true));
    EXPECT_TRUE(read(memo->currentURL())->tags().isEmpty());
    // Taken in, it has its own title, not one after the file's name.
    const Url copy = MemoFolders::localReferenceURL().appendingPathComponent(u"copy.m4a"_s);
    ASSERT_TRUE(QFile::copy(memo->currentURL().path(), copy.path()));
    const auto imported = make<RecordingList>()->addRecordingFromURL(copy);
    drain();
    EXPECT_EQ(imported->title(), u"Übung"_s);
    // The row was saved as clean, so a new start finds nothing left to write to the file.
    EXPECT_FALSE(make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid())->isFileDirty());
}

TEST_F(RecordingCommitTest, OnlyTheFileWaitsForWhoeverHoldsIt) {
    const auto memo = this->memo(u"a.m4a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    // Held by the test itself, so a commit() that waited for the file would hang here. Instead
    // both calls return, the row is saved, and the file's part stays pending until the hold is
    // dropped.
    auto hold = memo->fileLock()->take();
    memo->setTitle(u"Given meanwhile"_s);
    memo->commit();
    memo->commit();
    drain();
    EXPECT_FALSE(memo->isDatabaseDirty());
    EXPECT_TRUE(memo->isFileDirty());
    // Set after the row was saved and without a commit of its own. The file's pending save takes
    // it along, and the search at the end of the test shows that the index has to follow.
    memo->setTranscription(SVTranscription({{0, 0.5, u"spoken"_s}}));
    // After a crash, the row's title wins over the file's, and what others have written stays.
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(memo->currentURL())->saveMetadata({{u"star"_s, 7}}));
    const auto next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    // Row and file differ in two values here: the new title is only in the row, the star of 7 only
    // in the file. Each has to win where it's the newer one, so neither source may simply replace
    // the other.
    next->hydrateFromCurrentURLIfNeededForFileModificationDate(Date(1));
    EXPECT_EQ(next->title(), u"Given meanwhile"_s);
    EXPECT_EQ(next->star(), 7);
    EXPECT_TRUE(next->isFileDirty());

    hold.reset();
    drain();
    EXPECT_FALSE(memo->isFileDirty());
    EXPECT_EQ(read(memo->currentURL())->title(), u"Given meanwhile"_s);
    // The memo has not changed its star, so its save must leave the 7 in the file rather than
    // write its own old value over it.
    EXPECT_EQ(read(memo->currentURL())->star(), 7);
    // The file got this before the row did.
    EXPECT_EQ(list->recordingUIDsContainingText(u"spoken"_s, KTNSProgress::progress()), QSet{memo->uid()});
}

TEST_F(RecordingCommitTest, AChangeDuringASaveIsSavedNext) {
    const auto memo = this->memo(u"a.m4a"_s);
    const auto viewer = std::make_shared<Viewer>(memo->currentURL(), [&] { memo->setStar(9); });
    FileCoordinator::addPresenter(viewer);
    // The viewer sets the star after the save has begun. The save itself succeeds, but it may not
    // clear a mark that belongs to the newer change; otherwise the 9 would stay in memory and
    // reach the file with no later save.
    EXPECT_TRUE(memo->commitSynchronously(true));
    EXPECT_TRUE(memo->isFileDirty());
    // Otherwise the callback would run again in the second save.
    FileCoordinator::removePresenter(viewer.get());
    EXPECT_TRUE(memo->commitSynchronously(true));
    EXPECT_FALSE(memo->isFileDirty());
    EXPECT_EQ(read(memo->currentURL())->star(), 9);
}

TEST_F(RecordingCommitTest, WhatAFullDiskRefusedIsSavedLater) {
    const auto memo = this->memo(u"a.m4a"_s);
    memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
    {
        // With 1, the failure comes as early as it can. The row is stored by SQLite and isn't
        // affected, so it can take the bookmarks in the meantime.
        const FailingFileWrites full(1);
        EXPECT_FALSE(memo->commitSynchronously(true));
    }
    EXPECT_TRUE(memo->isFileDirty());
    // Until then, a restart costs nothing.
    auto next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    // The row holds the bookmarks together with the mark that the file lacks them. Without the
    // mark, the next start would believe the file, which has none.
    EXPECT_TRUE(next->areBookmarksDirty());
    EXPECT_TRUE(next->bookmarks()->isEqual(*memo->bookmarks()));
    EXPECT_TRUE(memo->commitSynchronously(true));
    EXPECT_FALSE(memo->isFileDirty() || memo->isDatabaseDirty());
    next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    EXPECT_FALSE(next->areBookmarksDirty());
    // Three saves, one of them refused by the disk, and still one row: later saves must update it,
    // not insert another.
    EXPECT_EQ(RecordingDatabase::open(path)->rows(false).size(), 1);
    EXPECT_EQ(read(memo->currentURL())->bookmarks()->count(), 1);
}

TEST_F(RecordingCommitTest, WordsOfAFailedSaveAreNobodyElses) {
    for (const QString &name : {u"a.m4a"_s, u"a.wav"_s}) {
        const auto memo = this->memo(name);
        // Needed for the WAV, since file() has put the bytes of an m4a under that name.
        saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
        ASSERT_TRUE(memo->commitSynchronously(true));
        EXPECT_TRUE(memo->transcription().isNull());
        int failures = 0;
        // The disk is full a little later each time.
        for (bool isSaved = false; !isSaved; ++failures) {
            SCOPED_TRACE(qPrintable(name + u' ' + QString::number(failures)));
            memo->setTranscription(SVTranscription({{0, 0.3, u"one"_s}, {0.3, 0.3, u"two"_s}}));
            {
                const FailingFileWrites full(failures + 1);
                isSaved = memo->commitSynchronously(true);
            }
            // Shorter than what the failed save tried to write. If that had left its words
            // anywhere in the file, "two" would turn up when the file is read again.
            memo->setTranscription(SVTranscription({{0, 0.3, u"one"_s}}));
            ASSERT_TRUE(memo->commitSynchronously(true));
            ASSERT_EQ(read(memo->currentURL())->transcription().formattedString(), u"one"_s);
        }
        // The counter also goes up after the round that succeeds. A result of 4 thus means three
        // failures and one success, which shows that the saves were really interrupted at several
        // places.
        EXPECT_GT(failures, 3);
    }
}

TEST_F(RecordingCommitTest, TellsWhatWouldBeLostAndTriesAgain) {
    // Retries hang on the main loop's clock. With a manual one they come when the test advances
    // it, not after real seconds.
    MainLoop::shared().useManualClock();
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts.append(alert.message); };
    // A failing ASSERT leaves the function at once, and both settings outlive the test. The guard
    // restores them on each way out.
    const auto settings = qScopeGuard([] {
        UserAlert::presenter() = {};
        MainLoop::shared().useSystemClock();
    });
    const auto memo = this->memo(u"a.m4a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    const std::function<void()> changes[] = {
        [&] {
            memo->setStar(3);
            EXPECT_FALSE(memo->commitSynchronously(true));
        },
        // Nobody saves these by themselves, and the row is asked first.
        [&] {
            memo->setBookmarks(
                BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
        },
    };
    for (const auto &change : changes) {
        // With the trigger, an update of the row fails as well, so for now the change is kept
        // neither in the file nor in the database. That is the case in which the user has to be
        // told.
        execute(u"CREATE TRIGGER full BEFORE UPDATE ON recordings BEGIN SELECT RAISE(ABORT,''); END"_s);
        alerts.clear();
        {
            const FailingFileWrites full(1);
            change();
            // The first failure stays silent, as a retry may still succeed.
            EXPECT_EQ(alerts.size(), 0);
            // A later attempt would meet one that still runs.
            for (int second = 0; second < 30; ++second) {
                MainLoop::shared().advance(1);
                drain();
            }
        }
        // One alert for all failed attempts of these thirty seconds, not one for each.
        ASSERT_EQ(alerts.size(), 1);
        EXPECT_TRUE(alerts.first().contains(memo->title()));
        // The loop goes by reference, so the address tells which change this is. In the first, the
        // file's error is the reason given. In the second, the row is refused before the file is
        // tried, and the message has another reason.
        if (&change == std::begin(changes))
            EXPECT_TRUE(alerts.first().contains(u"The disk is full."_s)) << qPrintable(alerts.first());
        execute(u"DROP TRIGGER full"_s);
        // Both obstacles are gone, the disk's with its scope and the trigger just now. Nothing is
        // changed or committed again, so a retry that is still planned has to do the rest, and ten
        // minutes must be enough for it.
        MainLoop::shared().advance(600);
        drain();
        EXPECT_FALSE(memo->isFileDirty() || memo->isDatabaseDirty() || memo->areBookmarksDirty());
    }
}

TEST_F(RecordingCommitTest, AMemoGetsTheRowThatItWasRefused) {
    MainLoop::shared().useManualClock();
    const auto clock = qScopeGuard([] { MainLoop::shared().useSystemClock(); });
    const auto memo = this->memo(u"a.m4a"_s);
    // Refuses new rows only, so the file can be saved as usual.
    execute(u"CREATE TRIGGER full BEFORE INSERT ON recordings BEGIN SELECT RAISE(ABORT,''); END"_s);
    memo->commit();
    drain();
    // A key of 0 stands for a memo without a row.
    EXPECT_EQ(memo->primaryKey(), 0);
    // Its file has it all, and nobody changes anything.
    EXPECT_FALSE(memo->isFileDirty());
    execute(u"DROP TRIGGER full"_s);
    // With the file clean and no further change, nothing but the memo's own retry can lead to the
    // row.
    MainLoop::shared().advance(100);
    drain();
    EXPECT_NE(memo->primaryKey(), 0);
}

TEST_F(RecordingCommitTest, WhatAReadOnlyDiskRefusedIsSavedLater) {
    const auto memo = this->memo(u"a.m4a"_s, u"a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    {
        // Within this scope, changes to the memos' folder fail with EROFS, the error of a disk
        // mounted read-only. The database lies in another folder and still works.
        RefusingDisk disk(MemoFolders::documentsReferencePath(), EROFS);
        memo->setTitle(u"b"_s);
        EXPECT_FALSE(memo->commitSynchronously(true));
        list->eraseAndRemoveRecording(memo);
        drain();
        // The file is still there while its memo was just to be deleted. The scan must recognize
        // the memo that came back, not add a second one for the same file.
        list->updateAndAddRecordingsForReferenceLocations();
        drain();
        ASSERT_EQ(list->arrayCopy(), QList{memo});
        EXPECT_FALSE(memo->isDeleted());
        EXPECT_TRUE(memo->isFileDirty());
    }
    memo->setTitle(u"c"_s);
    EXPECT_TRUE(memo->commitSynchronously(true));
    // A file is named after its memo's title. The name goes straight from a.m4a to c.m4a, because
    // b was refused, and the save must start from the name that the file really has.
    EXPECT_EQ(memo->fileName(), u"c.m4a"_s);
    EXPECT_EQ(read(memo->currentURL())->title(), u"c"_s);
}

TEST_F(RecordingCommitTest, WhatAnotherProgramIsStillWritingIsLeftToIt) {
    MainLoop::shared().useManualClock();
    const auto clock = qScopeGuard([] { MainLoop::shared().useSystemClock(); });
    const auto memo = this->memo(u"Memo.mp3"_s);
    saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
    ASSERT_TRUE(memo->commitSynchronously(true));
    QFile file(memo->currentURL().path());
    // An open handle for writing is what marks the file as being in use by someone else. The save
    // has to refuse while it exists.
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray content = file.readAll();
    memo->setTags(u"work"_s);
    EXPECT_FALSE(memo->commitSynchronously(true));
    // It still has the file that it began.
    ASSERT_TRUE(file.write(content) > 0 && file.flush());
    QFile current(memo->currentURL().path());
    ASSERT_TRUE(current.open(QIODevice::ReadOnly));
    EXPECT_EQ(current.size(), 2 * content.size());
    file.close();
    EXPECT_TRUE(memo->isFileDirty());
    // With the handle closed, the planned retry comes through without another commit.
    MainLoop::shared().advance(10);
    drain();
    EXPECT_FALSE(memo->isFileDirty());
}

TEST_F(RecordingCommitTest, KeepsBookmarksThatOtherProgramsAddMeanwhile) {
    const auto bookmark = [](double position, const QString &text) {
        return Bookmark::bookmarkWithPosition(position, text);
    };
    for (const QString &name : {u"Memo.m4a"_s, u"Memo.wav"_s}) {
        SCOPED_TRACE(qPrintable(name));
        const auto memo = this->memo(name);
        if (name.endsWith(u".wav"))
            saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
        // Each bookmark has its part: one stays, one is removed by the other program, one by the
        // user of this memo.
        memo->setBookmarks(BookmarkList::listWithBookmarks({bookmark(0.2, u"kept"_s),
            bookmark(0.4, u"removed elsewhere"_s), bookmark(0.6, u"removed here"_s)}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        const auto texts = [](const BookmarkList::Pointer &list) {
            QStringList texts;
            for (const auto &one : list->bookmarks())
                texts.append(one->text());
            return texts;
        };
        const auto writeElsewhere = [&](const QString &added) {
            const auto file = RecordingFile::recordingFileWithURL(memo->currentURL());
            // Plays another program: loads what the file has now, drops one bookmark and puts a
            // new one in front. It goes through the file alone, so the memo doesn't hear of it.
            auto theirs = file->loadBookmarksAndReturnError()->bookmarks();
            theirs.removeIf([](const auto &one) { return one->text() == u"removed elsewhere"; });
            // Which chapter is which, others don't keep.
            theirs.prepend(bookmark(0.1, added)->bookmarkByChangingUID(theirs[0]->uid()));
            EXPECT_TRUE(file->saveBookmarks(*BookmarkList::listWithBookmarks(theirs)));
        };
        writeElsewhere(u"theirs"_s);
        const auto own = memo->bookmarks();
        // Index 2 is "removed here", as the memo's own list still has its three bookmarks in order
        // of position. The list is changed in place, without another setBookmarks().
        own->removeObject(variantOf(own->bookmarkAtIndex(2)));
        own->addObject(variantOf(bookmark(0.8, u"ours"_s)));
        // Also just before the file is written.
        const auto viewer =
            std::make_shared<Viewer>(memo->currentURL(), [&] { writeElsewhere(u"latest"_s); });
        FileCoordinator::addPresenter(viewer);
        EXPECT_TRUE(memo->commitSynchronously(true));
        FileCoordinator::removePresenter(viewer.get());
        drain();
        // Just before writing, the file holds latest, theirs, kept and removed here, and the memo
        // holds kept, removed elsewhere and ours. Compared with what both last had in common, the
        // removals of each side and the additions of each side count. A save that had read the
        // file before the viewer let go would lose "latest".
        const auto expected = testing::UnorderedElementsAre(u"latest"_s, u"theirs"_s, u"kept"_s, u"ours"_s);
        EXPECT_THAT(texts(read(memo->currentURL())->bookmarks()), expected);
        // The memo has to take over the merged list, or its next save would treat the others'
        // bookmarks as removed.
        EXPECT_THAT(texts(memo->bookmarks()), expected);
        EXPECT_FALSE(memo->areBookmarksDirty());
        // The next round makes a memo with the same title and needs its name free.
        list->eraseAndRemoveRecording(memo);
        drain();
    }
}

TEST_F(RecordingCommitTest, KnowsItsOwnBookmarksWhenItWasKilledBeforeItsRowWasSaved) {
    const auto memo = this->memo(u"a.m4a"_s);
    const auto bookmark = Bookmark::bookmarkWithPosition(0.2, u"here"_s);
    const auto put = [&](const Recording::Pointer &recording, double position) {
        recording->setBookmarks(
            BookmarkList::listWithBookmarks({bookmark->bookmarkByChangingPosition(position)}));
    };
    put(memo, 0.2);
    ASSERT_TRUE(memo->commitSynchronously(true));
    {
        // While this handle is open, the save of the file is refused, so 0.4 reaches the row but
        // the file still says 0.2.
        QFile elsewhere(memo->currentURL().path());
        ASSERT_TRUE(elsewhere.open(QIODevice::ReadWrite));
        put(memo, 0.4);
        EXPECT_FALSE(memo->commitSynchronously(true));
    }
    // From here on the memo has no database. The next save brings 0.4 into the file, and the row
    // isn't told, as if the program had been killed between the two.
    memo->databaseDidClose();
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    put(next, 0.6);
    ASSERT_TRUE(next->commitSynchronously(true));
    const auto saved = read(next->currentURL())->bookmarks()->bookmarks();
    // The row believes that the file was last saved with 0.2 and finds 0.4 there. It must see this
    // as its own pending bookmark; taken for one that others added, it would be kept beside the
    // one at 0.6 and there would be two.
    ASSERT_EQ(saved.size(), 1);
    EXPECT_NEAR(saved[0]->position(), 0.6, 0.001);
}

TEST_F(RecordingCommitTest, AFileThatOthersRenameJustThenGoesAllTheSame) {
    for (const bool isDeleted : {true, false}) {
        SCOPED_TRACE(isDeleted);
        const auto memo = this->memo(u"a.m4a"_s, u"a"_s);
        ASSERT_TRUE(memo->commitSynchronously(true) && memo->hydrateFromCurrentURLAndReturnError());
        drain();
        bool isRenamed = false;
        const auto viewer = std::make_shared<Viewer>(memo->currentURL(), [&] {
            // Renames once, however often the viewer is asked to let go. A second attempt would
            // fail, because a.m4a is gone by then.
            if (!std::exchange(isRenamed, true))
                EXPECT_TRUE(QFile::rename(MemoFolders::absoluteFilePathFor(u"a.m4a"_s),
                    MemoFolders::absoluteFilePathFor(u"b.m4a"_s)));
        });
        FileCoordinator::addPresenter(viewer);
        if (isDeleted)
            list->eraseAndRemoveRecording(memo);
        else
            memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0, 0, true),
                {.format = u"wav"_s, .recordingOwnsFiles = true});
        drain();
        FileCoordinator::removePresenter(viewer.get());
        EXPECT_TRUE(isRenamed);
        // The renamed b.m4a may be left in neither case. After a deletion the folder is empty,
        // after the conversion it holds just a.wav.
        EXPECT_EQ(QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files),
            isDeleted ? QStringList() : QStringList{u"a.wav"_s});
    }
}

TEST_F(RecordingCommitTest, KeepsBookmarksAndWordsThatOtherProgramsLeaveOut) {
    QImage image(20, 10, QImage::Format_RGB32);
    image.fill(Qt::red);
    const auto bookmark = [&](double position, const QString &text) {
        return BookmarkList::listWithBookmarks(
            {Bookmark::bookmarkWithPosition(position, text)->bookmarkByChangingImage(image)});
    };
    for (const QString &name : {u"a.m4a"_s, u"a.wav"_s}) {
        SCOPED_TRACE(qPrintable(name));
        const auto memo = this->memo(name);
        // Puts all notes into one string: a bookmark's text and position, a bar, then the first
        // word and its time. One at 0.5 and a word at 0.25 give "here0.5|spoken0.25". The first
        // calls of bookmarks() and transcription() may merely start to load, so the results are
        // read after another drain().
        const auto notesOf = [&](const Recording::Pointer &memo) {
            drain();
            memo->bookmarks();
            memo->transcription();
            drain();
            const auto words = memo->transcription().segments();
            QString notes;
            for (const auto &bookmark : memo->bookmarks()->bookmarks())
                notes += bookmark->text() + QString::number(bookmark->position()) +
                         (bookmark->image().size() == image.size() ? QString() : u" without its picture"_s);
            return notes + u'|' +
                   (words.isEmpty() ? QString()
                                    : words[0].substring + QString::number(words[0].timestamp, 'f', 2));
        };
        // Another program saves its own form of the sound over the file.
        const auto saveElsewhere = [&] {
            drain();
            const QString exported = folder.filePath(name);
            saveSound(exported, tone({44100, 1}, 2, 300));
            ASSERT_EQ(::rename(qPrintable(exported), qPrintable(memo->currentURL().path())), 0);
        };
        memo->setBookmarks(bookmark(0.5, u"here"_s));
        memo->setTranscription(SVTranscription({{0.25, 0.5, u"spoken"_s}}));
        // As during a take.
        ASSERT_TRUE(MemoExtras::setBookmarks(memo->bookmarks(), memo->fileName()));
        ASSERT_TRUE(memo->commitSynchronously(true));
        // Removes the copy beside the file again. What comes back below can't be taken from there.
        memo->removeBookmarksBesideFile();
        drain();
        saveElsewhere();
        ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
        EXPECT_EQ(notesOf(memo), u"here0.5|spoken0.25"_s);
        // Finding the notes missing isn't enough: the memo must also write them and its uid into
        // the new file, so that the file alone tells them.
        EXPECT_EQ(read(memo->currentURL())->uid(), memo->uid()) << "the file has them again";
        EXPECT_EQ(notesOf(read(memo->currentURL())), u"here0.5|spoken0.25"_s);

        // The same while the program doesn't run.
        saveElsewhere();
        // Opened after the file was replaced, so this list can know the notes from the database
        // alone.
        const auto nextList = make<RecordingListWithDBStorage>(path);
        const auto next = nextList->recordingForUid(memo->uid());
        EXPECT_EQ(notesOf(next), u"here0.5|spoken0.25"_s);

        // What the user takes away stays away.
        next->setBookmarks(nullptr);
        next->setTranscription({});
        ASSERT_TRUE(next->commitSynchronously(true));
        saveElsewhere();
        ASSERT_TRUE(next->hydrateFromCurrentURLAndReturnError());
        // Kept notes must follow a removal by the user. Otherwise the file without notes would
        // look like another loss, and the removed ones would return.
        EXPECT_EQ(notesOf(next), u"|"_s);

        // Earlier versions keep nothing of what they save.
        next->setBookmarks(bookmark(0.75, u"later"_s));
        next->setTranscription(SVTranscription({{0.5, 0.5, u"mended"_s}}));
        ASSERT_TRUE(next->commitSynchronously(true));
        // Brings the database into the state that such a version leaves: no kept notes, and
        // entries in files that have just their key and number. REPLACE deletes each row and
        // inserts it anew, so the other columns fall back to their defaults.
        execute(u"UPDATE keptNotes SET bookmarks='',words=''"_s);
        execute(u"INSERT OR REPLACE INTO files (pk,number) SELECT pk,number FROM files"_s);
        const auto lastList = make<RecordingListWithDBStorage>(path);
        // Must come before the file is replaced. At this point the file is the one place that
        // still has the notes, and here they are copied from it.
        keepNotes(*lastList);
        saveElsewhere();
        const auto last = lastList->recordingForUid(memo->uid());
        ASSERT_TRUE(last->hydrateFromCurrentURLAndReturnError());
        EXPECT_EQ(notesOf(last), u"later0.75|mended0.50"_s);
        const QDir pictures(Containers::library() + u"/Kept Pictures"_s);
        // Kept pictures lie in a folder named after the memo's uid, outside the database. Deleting
        // the memo therefore has to remove that folder too.
        EXPECT_TRUE(pictures.exists(memo->uid()));
        lastList->eraseAndRemoveRecording(last);
        drain();
        EXPECT_FALSE(pictures.exists(memo->uid()));
    }
}

// An audiobook shows its cover with each of thousands of chapters.
TEST_F(RecordingCommitTest, KeepsAPictureOnceThatManyBookmarksShow) {
    QImage cover(20, 10, QImage::Format_RGB32), other(10, 10, QImage::Format_RGB32);
    cover.fill(Qt::red);
    other.fill(Qt::blue);
    QList<Bookmark::Pointer> chapters;
    // Chapters 0 to 8 lie at 0 to 0.8 seconds, within the sound. Eight of them show the cover and
    // chapter 5 the other picture, which can be told apart by its size.
    for (int chapter = 0; chapter < 9; ++chapter)
        chapters.append(Bookmark::bookmarkWithPosition(0.1 * chapter, QString::number(chapter))
                            ->bookmarkByChangingImage(chapter == 5 ? other : cover));
    const auto memo = this->memo(u"a.m4a"_s);
    memo->setBookmarks(BookmarkList::listWithBookmarks(chapters));
    ASSERT_TRUE(memo->commitSynchronously(true));
    drain();
    // Nine bookmarks with two different pictures make two files.
    EXPECT_EQ(
        QDir(Containers::library() + u"/Kept Pictures/"_s + memo->uid()).entryList(QDir::Files).size(), 2);

    const QString exported = folder.filePath(u"exported.m4a"_s);
    saveSound(exported, tone({44100, 1}, 2, 300));
    ASSERT_EQ(::rename(qPrintable(exported), qPrintable(memo->currentURL().path())), 0);
    // The file has no chapters any more, so both pictures have to come from the kept ones.
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    drain();
    ASSERT_EQ(memo->bookmarks()->count(), 9);
    // Sharing files mustn't mix them up: chapter 5 gets its own picture back, the others the
    // cover.
    for (const auto &bookmark : memo->bookmarks()->bookmarks())
        EXPECT_EQ(bookmark->image().size(), bookmark->text() == u"5" ? other.size() : cover.size());
}

TEST_F(RecordingCommitTest, KeepsNotesThatOthersLeaveOutWhenSavedBeforeTheyAreRead) {
    const auto former = this->memo(u"a.m4a"_s);
    former->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
    former->setTranscription(SVTranscription({{0.25, 0.5, u"spoken"_s}}));
    // Reading the file and saving the row afterwards makes sure that the database has the notes
    // before the file loses them.
    ASSERT_TRUE(former->commitSynchronously(true) && former->hydrateFromCurrentURLAndReturnError() &&
                former->commitRow());
    drain();
    const QString exported = folder.filePath(u"exported.m4a"_s);
    saveSound(exported, tone({44100, 1}, 2, 300));
    ASSERT_EQ(::rename(qPrintable(exported), qPrintable(former->currentURL().path())), 0);
    const auto next = make<RecordingListWithDBStorage>(path);
    const auto memo = next->recordingForUid(former->uid());
    // Changed and saved before anything has read the replaced file. Such a save must not make the
    // file pass for one that the memo knows, because then the missing notes would look intended
    // and wouldn't be put back.
    memo->setTitle(u"Other"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    drain();
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    memo->bookmarks();
    memo->transcription();
    drain();
    EXPECT_EQ(memo->bookmarks()->count(), 1);
    EXPECT_EQ(memo->transcription().segments().size(), 1);
    EXPECT_EQ(read(memo->currentURL())->title(), u"Other"_s);
}

TEST_F(RecordingCommitTest, ReadsAFileForWhatToKeepOnceAndOnlyIfItIsHere) {
    const CloudForTest cloud;
    list->setUseiCloud(true);
    const auto damaged = memo(u"damaged.m4a"_s), missing = memo(u"missing.m4a"_s), distant = memo(u"a.m4a"_s);
    // This one is moved to the cloud, where reading it would mean a download.
    distant->setFileName(cloud->save(u"distant.m4a"_s, "x").lastPathComponent(), true);
    ASSERT_TRUE(list->commitSynchronously(false));
    drain();
    // Without these entries, it looks as if none of the files had been read for notes yet.
    execute(u"DELETE FROM files"_s);
    QFile file(damaged->currentURL().path());
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(QByteArray(5000, 'x')));
    file.close();
    ASSERT_TRUE(QFile::remove(missing->currentURL().path()));
    // The distant memo isn't among them. Looking for old notes is no reason to download a file.
    EXPECT_THAT(list->recordingsWithoutKeptNotes(), testing::UnorderedElementsAre(damaged, missing));
    keepNotes(*list);
    // Reading the damaged file has yielded nothing, but it's done and must not be tried at each
    // start. The missing one wasn't read and stays on the list in case it returns.
    EXPECT_THAT(list->recordingsWithoutKeptNotes(), testing::ElementsAre(missing));
    // Doesn't wait, just looks whether the cloud was asked for a file by now.
    EXPECT_FALSE(cloud->asked.wait(0));
}

TEST_F(RecordingCommitTest, ReadsAFileThatOthersChanged) {
    const auto memo = this->memo(u"a.m4a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true) && memo->hydrateFromCurrentURLAndReturnError());
    memo->setStar(1);
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto file = RecordingFile::recordingFileWithURL(memo->currentURL());
    // Next to a valid title come values of a wrong type or size. "many" is no number, so the star
    // stays 1, and the list of tags is turned into the usual string. One bad value must not keep
    // the others from being read.
    ASSERT_TRUE(file->saveMetadata({{u"title"_s, u"New"_s}, {u"star"_s, u"many"_s}, {u"volume"_s, 1e300},
        {u"volumeBoostPosition"_s, 1e300}, {u"tags"_s, QVariantList{u"x"_s, u"y"_s}}}));
    const Date known = *memo->fileModificationDateWhenHydrated();
    bool isRead = true;
    const auto note = [&](bool answer, const Error &error) {
        isRead = answer;
        EXPECT_FALSE(error);
    };
    // A date less than a second after the known one counts as the same: 0.9 reads nothing, 1 reads
    // the file. The callback reports which of them happened.
    memo->hydrateFromCurrentURLIfNeededForFileModificationDate(known.addingSeconds(0.9), note);
    EXPECT_FALSE(isRead);
    memo->hydrateFromCurrentURLIfNeededForFileModificationDate(known.addingSeconds(1), note);
    EXPECT_TRUE(isRead);
    EXPECT_EQ(memo->title(), u"New"_s);
    EXPECT_EQ(memo->star(), 1);
    EXPECT_EQ(memo->tags(), TagList::stringFromTags({u"x"_s, u"y"_s}));
    // What was read from the file is new to the row, which has to be saved as well.
    EXPECT_TRUE(memo->isDatabaseDirty());
    // Dismissed on another device.
    memo->setReminderDate(Date::now().addingSeconds(-10));
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto isDue = [&] {
        return NotificationManager::sharedManager()->dueReminderIdentifiers().contains(memo->uid());
    };
    EXPECT_TRUE(isDue());
    ASSERT_TRUE(file->saveMetadata({{u"reminderActive"_s, false}}));
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    EXPECT_FALSE(isDue());
    // Nor does a save of one's own hide what others have changed before.
    saveSound(memo->currentURL().path(), tone({44100, 1}, 2, 440));
    memo->setStar(2);
    ASSERT_TRUE(memo->commitSynchronously(true));
    // The memo has saved its star into a file whose sound was exchanged, and still has the old
    // length of one second. Its save must not note the file as known, or the two seconds would go
    // unnoticed; the later date below then leads to the reading.
    EXPECT_LT(memo->duration(), 1.5);
    memo->hydrateFromCurrentURLIfNeededForFileModificationDate(Date::now().addingSeconds(10), note);
    EXPECT_GT(memo->duration(), 1.5);

    QFile::remove(memo->currentURL().path());
    Error error;
    // A failed reading reports the error and leaves the memo's values as they were.
    EXPECT_FALSE(memo->hydrateFromCurrentURLAndReturnError(&error));
    EXPECT_TRUE(error.isNoSuchFile());
    EXPECT_EQ(memo->title(), u"New"_s);
}

TEST_F(RecordingCommitTest, KeepsATitleOfAProgramThatDropsTheRest) {
    const auto memo = this->memo(u"a.m4a"_s, u"Ours"_s);
    ASSERT_TRUE(memo->commitSynchronously(true) && memo->hydrateFromCurrentURLAndReturnError());
    memo->setTags(u"\"tag\""_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto file = MP4File::fileForUpdatingURL(memo->currentURL());
    // Replaces all metadata with this one title, as a program does that keeps nothing it doesn't
    // know.
    file->setMetadata({{u"@nam"_s, MP4MetadataItem::itunesKeySpace, u"Theirs"_s}});
    ASSERT_TRUE(file->close());
    // The star is all that the memo has changed, yet the save has to put back the tags and the uid
    // too. The title is the exception: the file has one, the memo hasn't changed its own since, so
    // the other program's stays.
    memo->setStar(3);
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto again = read(memo->currentURL());
    EXPECT_EQ(again->title(), u"Theirs"_s);
    EXPECT_EQ(again->tags(), u"\"tag\""_s);
    EXPECT_EQ(again->star(), 3);
    EXPECT_EQ(again->uid(), memo->uid());
}

TEST_F(RecordingCommitTest, AFilesEditListCantTakeInOtherFiles) {
    // Made before the local memo below, whose name hides the member function from then on.
    const auto other = memo(u"other.m4a"_s);
    const auto memo = this->memo(u"a.m4a"_s);
    ASSERT_TRUE(other->commitSynchronously(true) && memo->commitSynchronously(true));
    // One lies in the memos' folder, the other outside it.
    const Url part = file(u"part.m4a"_s), foreign = Url::fromFilePath(sound, false);
    // This path doesn't exist, but its last component matches the part in the memos' folder, as
    // when a file was written on another device.
    const Url elsewhere = Url::fromFilePath(u"/gone/part.m4a"_s, false);
    ASSERT_TRUE(
        RecordingFile::recordingFileWithURL(memo->currentURL())
            ->saveMetadata({{u"uid"_s, other->uid()},
                {u"sourceFileDescriptions"_s, EditList{segment(memo->currentURL(), 0.5), segment(foreign, 1),
                                                  segment(other->currentURL(), 1), segment(elsewhere, 0.25)}
                                                  .toStored({})}}));
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    // Of four entries two remain. The foreign file lies outside the folder and the third belongs
    // to another memo, so both are dropped. The one under /gone is found by its name in the
    // folder. That leaves 0.5 + 0.25 = 0.75 seconds.
    EXPECT_EQ(memo->soundParts(), (QList{segment(memo->currentURL(), 0.5), segment(part, 0.25)}));
    EXPECT_NEAR(memo->duration(), 0.75, 0.001);
    // The uid in the file is taken by the other memo, so this one must not adopt it.
    EXPECT_NE(memo->uid(), other->uid());
    EXPECT_TRUE(memo->isFileDirty());

    const Url own = memo->currentURL();
    list->eraseAndRemoveRecording(memo);
    drain();
    // Deleting removes the files that the memo owns, its own and the part. If the dropped entries
    // had been taken in, this would delete the sound of someone else.
    EXPECT_FALSE(KT_fileExistsAtURL(own) || KT_fileExistsAtURL(part));
    EXPECT_TRUE(KT_fileExistsAtURL(foreign) && KT_fileExistsAtURL(other->currentURL()));
}

TEST_F(RecordingCommitTest, EverythingComesBackWithoutTheDatabase) {
    const auto memo = this->memo(u"a.m4a"_s, u"Übung"_s), edited = this->memo(u"b.m4a"_s);
    const Url part = file(u"part.m4a"_s);
    QBuffer picture;
    // Real JPEG bytes, so that the picture can be compared byte by byte after it has gone through
    // the file.
    ASSERT_TRUE(picture.open(QBuffer::WriteOnly) && QImage(8, 8, QImage::Format_RGB32).save(&picture, "JPG"));
    memo->setStar(2);
    memo->setTags(TagList::stringFromTags({u"work"_s}));
    memo->setReminderDate(Date::now().addingSeconds(10000));
    memo->setBookmarks(
        BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"Here"_s, picture.data())}));
    memo->setTranscription(SVTranscription({{0, 0.5, u"spoken"_s}}));
    edited->setSourceFileDescriptions({segment(edited->currentURL(), 0.5), segment(part, 0.25)});
    ASSERT_TRUE(memo->commitSynchronously(true) && edited->commitSynchronously(true));
    const QVariantMap expected[] = {memo->infoDictionary(), edited->infoDictionary()};

    const QString fresh = folder.filePath(u"fresh.sql"_s);
    // The first start finds an empty database and builds the rows from the files. The second has
    // rows already, and its scan must recognize each file rather than add it again.
    for (int start = 0; start < 2; ++start) {
        const auto next = make<RecordingListWithDBStorage>(fresh);
        const auto scan = next->updateAndAddRecordingsForReferenceLocations();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return scan->isStopped(); }, 60));
        drain();
        EXPECT_EQ(next->count(), 2) << start;
        for (const QVariantMap &information : expected) {
            const auto again = next->recordingForUid(information.value(u"uid"_s).toString());
            ASSERT_TRUE(again);
            for (const QString &key : information.keys())
                if (key != u"date")
                    EXPECT_TRUE(valuesEqual(again->infoDictionary().value(key), information.value(key)))
                        << qPrintable(key);
        }
        const auto again = next->recordingForUid(memo->uid());
        // Asking once starts the loading, and drain() waits for it. The checks after it see the
        // loaded notes.
        again->bookmarks();
        again->transcription();
        drain();
        ASSERT_EQ(again->bookmarks()->count(), 1);
        EXPECT_EQ(again->bookmarks()->bookmarks()[0]->text(), u"Here"_s);
        EXPECT_EQ(again->bookmarks()->bookmarks()[0]->imageData(), picture.data());
        EXPECT_EQ(again->transcription().formattedString(), u"spoken"_s);
        // One text is from a bookmark, the other from the transcription, and both are written in
        // another case than the stored ones. The index must have been rebuilt from the files and
        // ignore case.
        for (const QString &text : {u"HERE"_s, u"Spoken"_s})
            EXPECT_EQ(next->recordingUIDsContainingText(text, KTNSProgress::progress()), QSet{memo->uid()});
        next->closeDatabase();
    }
}

TEST_F(RecordingCommitTest, ADeletedMemosFileGoesUnderWhateverNameItHas) {
    const auto renamed = this->memo(u"a.m4a"_s), held = this->memo(u"b.m4a"_s);
    ASSERT_TRUE(renamed->commitSynchronously(true) && held->commitSynchronously(true));
    // Not committed, so the deletion meets a memo whose title and file name don't fit together.
    renamed->setTitle(u"Another"_s);
    auto hold = held->fileLock()->take();
    list->eraseAndRemoveRecordings({renamed, held});
    // Without a database, the memo is already deleted there while its file still waits for the
    // hold. In this gap the file is renamed, so the removal has to use the name at the time when
    // it gets the file, not the one from when it was queued.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !held->database(); }, 60));
    const Url moved = MemoFolders::localReferenceURL().appendingPathComponent(u"moved.m4a"_s);
    ASSERT_TRUE(QFile::rename(held->currentURL().path(), moved.path()));
    held->setFileName(u"moved.m4a"_s, false);
    hold.reset();
    drain();
    EXPECT_EQ(QDir(MemoFolders::documentsReferencePath()).entryList({u"*.m4a"_s}), QStringList());
    // Each deletion is noted in the database until its file is gone. An entry left over would be
    // carried out again at the next start.
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingCommitTest, AMemoThatTheDatabaseKeepsStays) {
    const auto memo = this->memo(u"a.m4a"_s), other = this->memo(u"b.m4a"_s), third = this->memo(u"c.m4a"_s);
    for (const auto &each : {memo, other, third})
        ASSERT_TRUE(each->commitSynchronously(true));
    // Lets the third memo's row go and refuses each other one. So a deletion of several has to be
    // able to succeed for one and fail for another.
    execute(
        u"CREATE TRIGGER keep BEFORE DELETE ON recordings WHEN old.pk!=%1 BEGIN SELECT RAISE(ABORT,''); END"_s
            .arg(third->primaryKey()));
    QList<Recording::Pointer> remaining;
    const auto completion = [&](const auto &kept) { remaining += kept.recordings; };
    list->eraseAndRemoveRecording(memo, completion);
    list->eraseAndRemoveRecordings({other, third}, completion);
    drain();
    // The first was refused alone, the second as one of two. Both ways must report it, put it back
    // into the list and leave its file.
    EXPECT_THAT(remaining, testing::UnorderedElementsAre(memo, other));
    EXPECT_THAT(list->arrayCopy(), testing::UnorderedElementsAre(memo, other));
    for (const auto &each : {memo, other})
        EXPECT_TRUE(!each->isDeleted() && KT_fileExistsAtURL(each->currentURL()));
    execute(u"DROP TRIGGER keep"_s);
    list->eraseAndRemoveRecordings({memo, other}, completion);
    drain();
    // Still the two from before: the second deletion has reported no further memo.
    EXPECT_EQ(remaining.size(), 2);
    EXPECT_TRUE(list->isEmpty());
}

TEST_F(RecordingCommitTest, AMemoWhoseFileCannotBeRemovedComesBackWhole) {
    const QList memos{memo(u"a.m4a"_s, u"One"_s), memo(u"b.m4a"_s, u"Two"_s)};
    for (const auto &memo : memos) {
        memo->setStar(2);
        memo->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
        memo->setLastPosition(0.5);
        ASSERT_TRUE(memo->commitSynchronously(true));
    }
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url base = trash->baseURL();
    const QString file = folder.filePath(u"file"_s);
    ASSERT_TRUE(FileManager::defaultManager().writeFile("no folder", file));
    // Lies below a plain file, so the trash folder can't be created and no file can be moved
    // there. The rows, however, can be deleted, which means that they have to be brought back.
    trash->setBaseURL(Url::fromFilePath(file + u"/trash"_s, true));
    // One alone, and several together.
    for (const QList<Recording::Pointer> &deleted : {memos.first(1), memos}) {
        // Empty until the completion runs. An answer without memos could otherwise not be told
        // from no answer.
        std::optional<RecordingList::Remaining> remaining;
        const auto completion = [&](const RecordingList::Remaining &memos) { remaining = memos; };
        if (deleted.size() == 1)
            list->eraseAndRemoveRecording(deleted[0], completion);
        else
            list->eraseAndRemoveRecordings(deleted, completion);
        drain();
        ASSERT_TRUE(remaining);
        EXPECT_EQ(remaining->recordings.size(), deleted.size());
        EXPECT_TRUE(remaining->error);
        EXPECT_EQ(list->count(), 2);
    }
    // The trash is shared by the whole process and must get its folder back for what follows.
    trash->setBaseURL(base);
    const auto next = make<RecordingListWithDBStorage>(path);
    drain();
    ASSERT_EQ(next->count(), 2);
    // A new list reads the database alone, so this shows that the row returned with its values,
    // not just the memo in memory. The search below shows the same for the index.
    EXPECT_EQ(next->recordingForFileName(memos[0]->fileName())->star(), 2);
    EXPECT_EQ(next->recordingUIDsContainingText(u"Word"_s, KTNSProgress::progress()).size(), 2);
    for (const auto &memo : memos) {
        EXPECT_TRUE(KT_fileExistsAtURL(memo->currentURL()));
        EXPECT_TRUE(MemoExtras::storedInformation(memo->fileName(), nullptr).isEmpty())
            << "One day, it would be older than the memo.";
    }
}

TEST_F(RecordingCommitTest, ADeletionIsFinishedAtTheNextStart) {
    const auto memo = this->memo(u"a.m4a"_s), replaced = this->memo(u"b.m4a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true) && replaced->commitSynchronously(true));
    // A copy whose file still names the memo that it was made of.
    const auto original = this->memo(u"c.m4a"_s), copy = this->memo(u"d.m4a"_s);
    ASSERT_TRUE(original->commitSynchronously(true) && copy->commitSynchronously(true));
    const Url copied = copy->currentURL();
    // The copy's file now names the original. The uid in the file thus speaks against the
    // deletion, and the number noted in the entry has to show that it's the very file that was
    // meant.
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(copied)->saveMetadata({{u"uid"_s, original->uid()}}));
    ASSERT_TRUE(copy->database()->removeRow(
        copy->primaryKey(), {{.path = copied.path(), .uid = copy->uid(), .number = numberOfFile(copied)}}));
    for (const auto &each : {memo, replaced})
        ASSERT_TRUE(
            each->database()->removeRow(each->primaryKey(), {{each->currentURL().path(), each->uid()}}));
    const Url taken = replaced->currentURL();
    // Under the old name there is now a file that says it's another memo's. It must survive.
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(taken)->saveMetadata({{u"uid"_s, u"another"_s}}));
    {
        // A start at which no file can be read. It can't tell whose files they are, so it may
        // delete none and has to keep the entries for the next one.
        const UnreadableFiles unreadable;
        const auto early = make<RecordingListWithDBStorage>(path);
        drain();
    }
    EXPECT_TRUE(KT_fileExistsAtURL(taken));
    const auto next = make<RecordingListWithDBStorage>(path);
    drain();
    // Just the original is left with a row. Its file must stay although the copy's file, which
    // goes, had the same uid.
    EXPECT_EQ(next->count(), 1);
    EXPECT_TRUE(KT_fileExistsAtURL(original->currentURL()));
    for (const auto &deleted : {memo, copy})
        EXPECT_FALSE(KT_fileExistsAtURL(deleted->currentURL()));
    EXPECT_TRUE(KT_fileExistsAtURL(taken));
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingCommitTest, WhatHasTheNameOfADeletedFileByTheNextStartStays) {
    const auto saved = this->memo(u"saved.m4a"_s), imported = list->addRecordingFromURL(file(u"new.m4a"_s)),
               deleted = list->addRecordingFromURL(file(u"deleted.m4a"_s));
    drain();
    ASSERT_TRUE(saved->commitSynchronously(true));
    QStringList places;
    for (const auto &memo : {saved, imported, deleted}) {
        const Url url = memo->currentURL();
        places.append(url.path());
        ASSERT_TRUE(memo->database()->removeRow(
            memo->primaryKey(), {{.path = url.path(), .uid = memo->uid(), .number = numberOfFile(url)}}));
    }
    // As other programs replace files. These name no memo.
    for (const QString &place : {places[0], places[1]}) {
        // Copied while the old file still exists, so the two can't have the same number. Renaming
        // it over the old one then changes the number at this path, and the entry no longer
        // matches.
        const QString hidden = MemoFolders::absoluteFilePathFor(u".new"_s);
        ASSERT_TRUE(QFile::copy(sound, hidden));
        ASSERT_EQ(std::rename(qPrintable(hidden), qPrintable(place)), 0);
    }
    const auto next = make<RecordingListWithDBStorage>(path);
    drain();
    EXPECT_TRUE(QFile::exists(places[0]) && QFile::exists(places[1]));
    // Untouched since the entry was made: this file names no memo either, but its number still
    // fits, so it goes.
    EXPECT_FALSE(QFile::exists(places[2]));
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingCommitTest, WhatLayBesideAFileFollowsItIntoTheTrashAtTheNextStart) {
    const Url url = MemoFolders::localReferenceURL().appendingPathComponent(u"Walk.aac"_s);
    makeSoundFile(url.path(), 1);
    const auto memo = list->addRecordingFromURL(url);
    ASSERT_TRUE(memo);
    drain();
    memo->setTags(u"\"t\""_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    ASSERT_TRUE(memo->database()->removeRow(memo->primaryKey(), {{url.path(), memo->uid()}}));
    // The memo leaves the list and forgets its file, so that nothing in this process acts on the
    // file. What follows is left to the next start.
    list->removeRecording(memo);
    memo->setFileName({}, false);
    // Asked for while the file is still in its place, to know where it'll arrive.
    const Url trashed = KTNSFileManagerTrash::defaultManager()->urlForTrashingItemAtFileURL(url);
    const auto next = make<RecordingListWithDBStorage>(path);
    drain();
    const auto extras = MemoExtras::extrasInTrash(trashed);
    // The tags were kept outside the sound file. Moving the file alone would lose them, and a memo
    // put back from the trash would have none.
    ASSERT_TRUE(extras);
    EXPECT_EQ(extras->value(MemoExtras::informationKey).toMap().value(u"tags"_s), u"\"t\""_s);
}

TEST_F(RecordingCommitTest, WhoeverQuitsWhileMemosAreDeletedKeepsNoneOfThem) {
    const auto lifecycle = AppLifecycle::shared();
    const QList memos{this->memo(u"quitting 1.m4a"_s), this->memo(u"quitting 2.m4a"_s)};
    for (const auto &memo : memos) {
        memo->setTags(u"\"t\""_s);
        memo->setLastPosition(0.25);
        ASSERT_TRUE(memo->commitSynchronously(true));
    }
    const QList places{memos[0]->currentURL(), memos[1]->currentURL()};
    const auto state = lifecycle->state();
    // While the program is quitting, the deletion reaches the database, but the files are left
    // where they are. The previous state is put back once the work has finished, since the
    // lifecycle is shared.
    lifecycle->setState(AppLifecycle::State::Terminating);
    list->eraseAndRemoveRecordings(memos);
    drain();
    lifecycle->setState(state);
    EXPECT_TRUE(KT_fileExistsAtURL(places[0]) && KT_fileExistsAtURL(places[1]));

    // One had just come to the trash from another disk.
    const auto trashed = [](const Url &place) {
        return KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(
            place.lastPathComponent());
    };
    // Plays a move that was cut off at its end: the file is in the trash and gone from its place,
    // but what belongs to it hasn't been stored there yet.
    ASSERT_TRUE(QFile::copy(places[1].path(), trashed(places[1]).path()));
    ASSERT_TRUE(QFile::remove(places[1].path()));
    memos[1]->setFileName({}, false);

    const auto next = make<RecordingListWithDBStorage>(path);
    // Checked before drain(): the memos must be missing from the first moment, not vanish when the
    // files have been dealt with.
    EXPECT_TRUE(next->isEmpty());
    drain();
    for (const Url &place : places) {
        EXPECT_FALSE(KT_fileExistsAtURL(place));
        EXPECT_TRUE(KT_fileExistsAtURL(trashed(place)));
        // Both must have their last position in the trash, also the one whose file had arrived
        // before this start.
        EXPECT_EQ(MemoExtras::extrasInTrash(trashed(place))
                      ->value(MemoExtras::informationKey)
                      .toMap()[Recording::lastPositionKey],
            0.25);
    }
}

TEST_F(RecordingCommitTest, RepairsAnInterruptedRecordingOnce) {
    const auto memo = this->memo(u"a.wav"_s);
    const QString path = memo->currentURL().path();
    saveSound(path, tone({44100, 1}, 1, 440));
    QFile wav(path);
    ASSERT_TRUE(wav.open(QFile::ReadWrite));
    // No length in the headers, as while it's recorded.
    const qint64 data = wav.readAll().indexOf("data");
    // In a WAV file, the size of the whole stands at byte 4 and that of the sound right after the
    // four letters "data". Both become 0, so the duration can no longer be taken from the headers.
    for (const qint64 place : {qint64(4), data + 4})
        ASSERT_TRUE(wav.seek(place) && wav.write(QByteArray(4, '\0')) == 4);
    wav.close();
    // A fresh date would suggest that someone is still writing. A minute without a change makes
    // the file one that may be repaired.
    FileManager::defaultManager().setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(Date::now().addingSeconds(-60))}}, path);
    memo->queueFileInfoDataRecalculationAndRepairIfNeeded();
    drain();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return memo->duration() > 0; }, 60));
    EXPECT_NEAR(memo->duration(), 1, 0.01);
}

// A screen's first look at a new memo may be told after all of it was recorded.
TEST_F(RecordingCommitTest, IsAsLongAsItsRecorderSays) {
    const auto memo = this->memo(u"Take.wav"_s);
    // As long as this access is held, the memo is being written. The recalculation must leave the
    // 5 of the recorder alone, although the file has one second. Once the access is given back,
    // the file's own length counts.
    MemoFileAccess recorder = memo->coordinateWritingURLError();
    ASSERT_TRUE(recorder);
    memo->setDuration(5);
    memo->recalculateFileInfoData();
    EXPECT_EQ(memo->duration(), 5);
    recorder = {};
    memo->recalculateFileInfoData();
    EXPECT_NEAR(memo->duration(), 1, 0.01);
}

// The download may go on later, which needs what is there.
TEST_F(RecordingCommitTest, LeavesAHalfDownloadedFileAloneAndThenKeepsItInTheTrash) {
    const auto memo = this->memo(u"Half.m4a"_s);
    const QString path = memo->currentURL().path();
    saveSound(path, tone({44100, 1}, 20, 440));
    // Half of twenty seconds, so a repaired file should last about ten.
    ASSERT_TRUE(QFile::resize(path, QFileInfo(path).size() / 2));
    const QByteArray half = FileManager::defaultManager().contentsOfFile(path);
    memo->queueFileInfoDataRecalculationAndRepairIfNeeded();
    drain();
    // The file was written a moment ago and may still grow, so not a byte of it may change.
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), half);
    FileManager::defaultManager().setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(Date::now().addingSeconds(-60))}}, path);
    memo->queueFileInfoDataRecalculationAndRepairIfNeeded();
    drain();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return memo->duration() > 0; }, 60));
    EXPECT_NEAR(memo->duration(), 10, 1);
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Half.m4a"_s);
    // After a minute without a change it's repaired, and the trash has the half as it was,
    // together with the place that it came from.
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(trashed.path()), half);
    EXPECT_EQ(KTNSFileManagerTrash::defaultManager()->originalURLForItemAtURL(trashed).path(), path);
}

// As on a network drive whose clock is ahead.
TEST_F(RecordingCommitTest, LeavesAFileWithADateToComeAloneUntilThatStays) {
    const auto memo = this->memo(u"Ahead.m4a"_s);
    const QString path = memo->currentURL().path();
    saveSound(path, tone({44100, 1}, 20, 440));
    ASSERT_TRUE(QFile::resize(path, QFileInfo(path).size() / 2));
    MainLoop::shared().useManualClock(Date::now());
    const auto write = [&](double secondsAhead) {
        FileManager::defaultManager().setAttributes(
            {{FileAttribute::modificationDate, QVariant::fromValue(Date::now().addingSeconds(secondsAhead))}},
            path);
    };
    write(100);
    memo->queueFileInfoDataRecalculationAndRepairIfNeeded();
    drain();
    // No progress means that no repair has begun. With a date in the future, the age of the file
    // says nothing, so it has to be watched instead.
    EXPECT_FALSE(memo->totalProgress());
    // The date moves on between two looks, which means that someone is still writing, and the
    // waiting starts anew. Only when the next ten seconds leave it at the same value may the
    // repair begin.
    write(110);
    MainLoop::shared().advance(10);
    drain();
    EXPECT_FALSE(memo->totalProgress());
    MainLoop::shared().advance(10);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return memo->duration() > 0; }, 60));
    // Work that sees the clock change would rest for minutes.
    drain();
    MainLoop::shared().useSystemClock();
}

TEST_F(RecordingCommitTest, OnlyTheMemoWhoseFileIsHeldWaits) {
    constexpr int threadCount = 4, memosEach = 50;
    QList<Recording::Pointer> memos;
    for (int i = 0; i < threadCount * memosEach; ++i)
        memos.append(memo(u"%1.m4a"_s.arg(i)));
    // Memo 70 lies in the ranges of threads 0 and 1. If one of their commits waited for its file,
    // join() below would not return.
    auto hold = memos[70]->fileLock()->take();
    std::vector<std::thread> threads;
    for (int number = 0; number < threadCount; ++number)
        threads.emplace_back([&, number] {
            // Each memo is changed by two threads.
            for (int i = 0; i < 2 * memosEach; ++i) {
                // Each thread changes 100 of the 200 memos, starting at its number times 50.
                // Thread 0 takes 0 to 99, thread 1 takes 50 to 149, and thread 3 takes 150 to 199
                // and then 0 to 49.
                const auto &memo = memos[(number * memosEach + i) % memos.size()];
                memo->setStar(number + 1);
                memo->setTags(u"%1"_s.arg(i));
                memo->setTitle(u"Memo %1"_s.arg(number));
                memo->commit();
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    drain();
    for (const auto &memo : std::as_const(memos)) {
        EXPECT_FALSE(memo->isDatabaseDirty());
        // All files are saved but the held one, whose memo has at least its row.
        EXPECT_EQ(memo->isFileDirty(), memo == memos[70]) << qPrintable(memo->description());
    }
    hold.reset();
    drain();
    EXPECT_FALSE(memos[70]->isFileDirty());
    for (const int i : {0, 70, 199}) {
        const auto again = read(memos[i]->currentURL());
        // Which of two threads came last isn't known, so the file is compared with the memo and
        // not with a fixed value.
        EXPECT_EQ(again->star(), memos[i]->star());
        EXPECT_EQ(again->tags(), memos[i]->tags());
        EXPECT_EQ(again->title(), memos[i]->title());
    }
    EXPECT_EQ(make<RecordingListWithDBStorage>(path)->count(), memos.size());
}

// With pictures that the file doesn't have yet, each save of the row may write megabytes.
TEST_F(RecordingCommitTest, ARunningTakeSavesNothingForItsLengthAlone) {
    MainLoop::shared().useManualClock();
    const auto clock = qScopeGuard([] { MainLoop::shared().useSystemClock(); });
    const auto memo = this->memo(u"a.m4a"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto savedDuration = [&] {
        drain();
        return make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid())->duration();
    };
    // What the new memo still has to save comes with the first.
    for (const double seconds : {10, 20, 30}) {
        // The length grows by ten seconds each time, with time enough for a save after it. The
        // first may reach the row along with the rest of the new memo; 20 and 30 may not, so the
        // row says at most 10 until something else is committed.
        memo->takeDidGrow(seconds, 0.5);
        MainLoop::shared().advance(10);
        EXPECT_LE(savedDuration(), 10);
    }
    memo->commit();
    EXPECT_EQ(savedDuration(), 30);
}

// The last: from then on, nobody waits.
TEST_F(RecordingCommitTest, BookmarksOutlastAFileThatIsHeldAtTheEnd) {
    MainLoop::shared().useManualClock();
    const auto clock = qScopeGuard([] { MainLoop::shared().useSystemClock(); });
    const auto listOf = [](double position, const QString &text) {
        return BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(position, text)});
    };
    // The order matters: the second round limits waits for the whole process, so the one with the
    // open handle has to come first.
    for (const bool isOpenElsewhere : {true, false}) {
        SCOPED_TRACE(isOpenElsewhere);
        const auto memo = this->memo(u"a.m4a"_s);
        memo->setBookmarks(listOf(0.3, u"removed here"_s));
        ASSERT_TRUE(memo->commitSynchronously(true));
        memo->setBookmarks(listOf(0.5, u"here"_s));
        {
            QFile elsewhere(memo->currentURL().path());
            MemoFileLock::Hold hold;
            if (isOpenElsewhere) {
                ASSERT_TRUE(elsewhere.open(QIODevice::ReadWrite));
            } else {
                hold = memo->fileLock()->take();
                // Otherwise the synchronous commit below would wait for the hold that this very
                // thread has.
                MemoFileLock::limitWaits(0.05);
            }
            // Refused for the file in both rounds, by the open handle or by the hold. The row has
            // to take the bookmarks, as the new list shows. Handle and hold end with this scope,
            // so the file is free for what follows.
            EXPECT_FALSE(memo->commitSynchronously(true));
        }
        const auto next = make<RecordingListWithDBStorage>(path);
        EXPECT_TRUE(next->recordingForUid(memo->uid())->bookmarks()->isEqual(*memo->bookmarks()));
        // What others add before the next start stays, too.
        const auto file = RecordingFile::recordingFileWithURL(memo->currentURL());
        const auto theirs = file->loadBookmarksAndReturnError();
        // Added to what the file still has, "removed here" at 0.3. The file now holds this one and
        // "theirs".
        theirs->addObject(variantOf(Bookmark::bookmarkWithPosition(0.8, u"theirs"_s)));
        ASSERT_TRUE(file->saveBookmarks(*theirs));
        next->updateAndAddRecordingsForReferenceLocations();
        drain();
        const auto saved = read(memo->currentURL())->bookmarks()->bookmarks();
        // The scan makes up for the missed save. "removed here" must go, "here" must arrive and
        // "theirs" must stay, so the row has to remember what the file had when it was last saved,
        // not just the new list.
        ASSERT_EQ(saved.size(), 2);
        EXPECT_EQ(saved[0]->text(), u"here"_s);
        EXPECT_EQ(saved[1]->text(), u"theirs"_s);
        list->eraseAndRemoveRecording(memo);
        drain();
    }
}
