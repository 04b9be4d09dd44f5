/*
 * Checks how a recording that plays as a list of sound file segments is edited, stored, reopened
 * and exported. The early tests build a bare recording without database or list and compare the
 * resulting segments with hand-computed positions. The later ones use a real database in a
 * temporary folder plus sound files in the memo folder, and imitate a program that was cut off by
 * loading the same database again through a new list. File work runs on a queue, so these tests
 * drain it before they look at files or take the database up again. Edits made while a file can't
 * be read are expected to wait and then be applied exactly once.
 */
#include "MPEG4/MP4File.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/FileManager.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

namespace {

// An empty length leaves the segment open: the tests below expect it to count as zero seconds of
// play time.
SoundPart segment(const QString &name, double from, std::optional<double> length) {
    return {MemoFolders::localReferenceURL().appendingPathComponent(name), from, length};
}

// The recording gets neither a database nor a list, so tests using it exercise the in-memory
// logic. Its own file is "Memo.m4a", which matters where a segment names the same file.
Recording::Pointer memoOf(double duration, const EditList &segments = {}) {
    return make<Recording>(
        RecordingRow{.fileName = u"Memo.m4a"_s, .duration = duration, .editList = segments},
        RecordingDatabase::Pointer(), std::shared_ptr<RecordingList>());
}

/// "Memo.m4a 0+3.5", one for each part.
QStringList textOf(const QList<SoundPart> &parts) {
    // An absent length prints as 0, so a segment that is still to be recorded and one of zero
    // seconds look the same here.
    QStringList texts;
    for (const SoundPart &part : parts)
        texts.append(
            u"%1 %2+%3"_s.arg(part.file.lastPathComponent()).arg(part.from).arg(part.length.value_or(0)));
    return texts;
}

} // namespace

TEST(RecordingEditList, FindsTheSegmentOfAPosition) {
    // On the memo's time line a.wav covers 0 to 3, b.wav takes no time at 3, and c.wav covers 3 to
    // 8.
    const auto memo =
        memoOf(8, {segment(u"a.wav"_s, 0, 3), segment(u"b.wav"_s, 0, {}), segment(u"c.wav"_s, 0, 5)});
    // A border belongs to the earliest segment starting there: 3 gives the empty b.wav, and 3.1 is
    // the first case inside c.wav. Positions before the start or past the end are clamped to the
    // first or last segment rather than refused.
    const std::pair<double, qint64> cases[] = {{-1, 0}, {0, 0}, {2.9, 0}, {3, 1}, {3.1, 2}, {8, 2}, {99, 2}};
    for (const auto &[position, index] : cases)
        EXPECT_EQ(memo->indexOfFileDescriptionForPosition(position), index) << position;
    // Sums what lies before the index: 3 + 0 = 3. An index past the last segment gives the whole 8
    // seconds.
    EXPECT_EQ(memo->playTimeTillFileDescriptionIndex(2), 3);
    EXPECT_EQ(memo->playTimeTillFileDescriptionIndex(9), 8);
    // Without an edit list there is no segment to find, even though the memo has a duration.
    EXPECT_EQ(memoOf(1)->indexOfFileDescriptionForPosition(0), NotFound);
}

TEST(RecordingEditList, MakesRoomForATake) {
    // Inserting at 3.5 splits the ten seconds into 0+3.5 and 3.5+6.5 with the new, still empty
    // segment between them. At 0 nothing is split off in front, and 99 is clamped to the end, so
    // no segment of zero length is left over from the old sound.
    const struct {
        double position;
        qint64 index;
        QStringList segments;
    } cases[] = {
        {0, 0, {u"Memo 2.m4a 0+0"_s, u"Memo.m4a 0+10"_s}},
        {3.5, 1, {u"Memo.m4a 0+3.5"_s, u"Memo 2.m4a 0+0"_s, u"Memo.m4a 3.5+6.5"_s}},
        {99, 1, {u"Memo.m4a 0+10"_s, u"Memo 2.m4a 0+0"_s}},
    };
    // Each round expects "Memo 2.m4a" again, so a name reserved by one round's memo has to be free
    // by the next.
    for (const auto &[position, index, segments] : cases) {
        const auto memo = memoOf(10);
        EXPECT_EQ(memo->insertFileDescriptionAtPosition(position), index);
        EXPECT_EQ(textOf(memo->soundParts()), segments);
        EXPECT_TRUE(memo->isFileDirty());
        // The name is taken although the file isn't there yet.
        EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, u"Memo 2"_s), u"Memo 2 2.m4a"_s);
    }
    // A recording without a file has nothing to insert into, which is reported by NotFound.
    EXPECT_EQ(make<Recording>()->insertFileDescriptionAtPosition(0), NotFound);
}

// The boost begins at a frame of the memo, 4 * 48000 = 192000, or four seconds in. Cutting out a
// range must move that point along with the sound, or the wrong part would get louder.
TEST(RecordingDescriptions, KeepTheBoostWhereItBegan) {
    const QTemporaryDir folder;
    const Url sound = Url::fromFilePath(folder.filePath(u"sound.wav"_s), false);
    saveSound(sound.path(), tone({48000, 1}, 10, 440));
    const auto memo = make<Recording>(RecordingRow{.fileName = u"Memo.m4a"_s,
                                          .duration = 10,
                                          .sampleRate = 48000,
                                          .volume = 0.5,
                                          .volumeBoostPosition = 4 * 48000},
        RecordingDatabase::Pointer(), std::shared_ptr<RecordingList>());
    memo->setCurrentURL(sound);
    // Gives the seconds before the boost sets in, for each part, counted from that part's own
    // start.
    const auto unboosted = [](const QList<MemoRange> &ranges) {
        const auto parts = effectiveRecordingDescriptionsForDescriptions(ranges, FileOperation::None);
        QList<double> seconds;
        for (const MemoPart &part : *parts)
            seconds.append(double(part.sound.framesWithoutBoost) / 48000);
        return seconds;
    };
    EXPECT_EQ(unboosted(memo->recordingDescriptionsChangingPosition(0, 0, true)), QList<double>{4});
    // The range starts at 3, so one second remains before the boost at 4.
    EXPECT_EQ(unboosted(memo->recordingDescriptionsChangingPosition(3, 5, true)), QList<double>{1});
    // Removing 2 to 6 leaves 0 to 2 and 6 to 10. The first part keeps the value 4 although it is
    // only two seconds long, so its boost is never reached. The second starts behind the boost's
    // beginning and gets 0, not a negative count.
    EXPECT_EQ(unboosted(memo->recordingDescriptionsRemovingPosition(2, 4, true)), (QList<double>{4, 0}));
}

TEST(RecordingEditList, IsStoredAsOtherVersionsKnowIt) {
    const auto place = [](const QString &name) {
        return QVariant::fromValue(MemoFolders::localReferenceURL().appendingPathComponent(name));
    };
    // The second entry has a length of 0.0, which stands for an open length, and a key the reader
    // doesn't know. Both must come back unchanged when the list is written again.
    const QVariantList stored{
        QVariantMap{{u"URL"_s, place(u"Memo.m4a"_s)}, {u"FromPosition"_s, 1.0}, {u"Length"_s, 2.5},
            {u"VolumeBoost"_s, 0.25}, {u"VolumeBoostPosition"_s, quint64(4800)}},
        QVariantMap{{u"URL"_s, place(u"b.wav"_s)}, {u"FromPosition"_s, 0.0}, {u"Length"_s, 0.0},
            {u"Later"_s, u"kept"_s}},
    };
    const auto list = EditList::fromStored(stored);
    ASSERT_TRUE(list);
    EXPECT_FALSE((*list)[1].length);
    EXPECT_EQ(list->toStored({}), stored);
    const auto memo = memoOf(1, *list);
    EXPECT_EQ(memo->infoDictionary()[u"sourceFileDescriptions"_s], stored);
    // The first entry names the memo's own file, so it has to follow the new name; otherwise the
    // list would point to a file that no longer belongs to the memo.
    memo->setFileName(u"New.m4a"_s, false);
    EXPECT_EQ(memo->infoDictionary()[u"sourceFileDescriptions"_s].toList()[0].toMap()[u"URL"_s],
        place(u"New.m4a"_s));

    // An entry that isn't a map, one without a URL, and one whose length isn't a number. A single
    // such entry makes the whole list unreadable instead of being dropped, since leaving out a
    // segment would shift all the sound behind it.
    const QVariant wrong[] = {u"text"_s, QVariantMap{{u"Length"_s, 1}},
        QVariantMap{{u"URL"_s, place(u"a.wav"_s)}, {u"Length"_s, u"long"_s}}};
    for (const QVariant &one : wrong)
        EXPECT_FALSE(EditList::fromStored(stored + QVariantList{one}));
}

TEST(RecordingEditList, FindsItsFilesWhenTheirFolderWasMoved) {
    const QString name = u"moved.wav"_s, path = MemoFolders::absoluteFilePathFor(name);
    makeSoundFile(path, 0.1);
    // These URLs point to a folder that isn't the memo folder, as if the list had been stored
    // before a move.
    const auto there = [](const QString &file) { return Url::fromFilePath(u"/former/"_s + file, false); };
    const auto memo = memoOf(1, {{there(u"Memo.m4a"_s)}, {there(name)}, {there(u"gone.wav"_s)}});
    // The memo's own name leads to its current URL even without a file on disk. Another name is
    // looked up in the memo folder and used if a file is there. Where neither helps, the stored
    // URL is kept.
    EXPECT_EQ(memo->soundParts()[0].file, memo->currentURL());
    EXPECT_EQ(memo->soundParts()[1].file.path(), path);
    EXPECT_EQ(memo->soundParts()[2].file, there(u"gone.wav"_s));
    QFile::remove(path);
}

TEST(RecordingEditList, OverwritingRemovesWhatNobodyPlays) {
    const QTemporaryDir folder;
    const auto list = make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
    const auto memo = list->addRecording();
    const QStringList names{u"own.wav"_s, u"new.wav"_s, u"gone.wav"_s, u"twice.wav"_s};
    for (const QString &name : names)
        makeSoundFile(MemoFolders::absoluteFilePathFor(name), 0.1);
    memo->setFileName(names[0], false);
    // The names cover four fates: the memo's own file, the new take, a file played once, and a
    // file played by two segments.
    memo->setSourceFileDescriptions({segment(names[1], 0, 4), segment(names[0], 0, 1),
        segment(names[2], 0, 1), segment(names[3], 0, 1), segment(names[3], 2, 5)});
    // The take's four seconds replace the four that follow it: one each of own.wav, gone.wav and
    // the first twice.wav, then one from the second twice.wav. That one shrinks from 2+5 to 3+4.
    memo->makeOverwriteFileDescriptionAtIndex(0, 4);
    EXPECT_EQ(textOf(memo->soundParts()), (QStringList{u"new.wav 0+4"_s, u"twice.wav 3+4"_s}));
    // Files are removed on the queue, so their existence means nothing before it is empty. Only
    // gone.wav goes: own.wav is still the memo's file although no segment plays it, and twice.wav
    // is still played.
    MemoWork::fileOperationQueue()->drain();
    for (const QString &name : names)
        EXPECT_EQ(QFile::exists(MemoFolders::absoluteFilePathFor(name)), name != names[2])
            << qPrintable(name);
    // The temporary folder is deleted at the end of the test, so the database is closed and its
    // queued work finished first.
    list->closeDatabase();
    MemoWork::fileOperationQueue()->drain();
}

TEST(RecordingDescriptions, KeepABookmarkAtTheMemosEnd) {
    // 1.1 and what is left of it add up to a little less.
    const auto memo = memoOf(7.3);
    memo->bookmarks()->addBookmarkAtPosition(7.3);
    // Removing 1 to 1.1 puts the bookmark at 7.2, the exact end of what remains. Rounding must not
    // make it look as if it lay behind the end and get it dropped.
    const auto bookmarks =
        bookmarksForRecordingDescriptions(memo->recordingDescriptionsRemovingPosition(1, 0.1, false), 1);
    ASSERT_TRUE(bookmarks);
    EXPECT_NEAR(bookmarks->bookmarkAtIndex(0)->position(), 7.2, 0.001);
}

TEST(RecordingDescriptions, TakeRangesOfMemosAsTheyPlay) {
    const auto memo = memoOf(10);
    // Removing from the very start leaves one range, with no empty one in front.
    EXPECT_EQ(memo->recordingDescriptionsRemovingPosition(0, 5, false).size(), 1);
    const auto rest = memo->recordingDescriptionsRemovingPosition(2, 3, false);
    ASSERT_EQ(rest.size(), 2);
    EXPECT_EQ(rest[0].length, 2);
    EXPECT_EQ(rest[1].from, 5);
    EXPECT_EQ(rest[1].length, 5);

    // On the time line a.wav covers 0 to 3, beginning one second into its file, and b.wav covers 3
    // to 8.
    const auto edited = memoOf(8, {segment(u"a.wav"_s, 1, 3), segment(u"b.wav"_s, 0, 5)});
    const struct {
        double position, length;
        QStringList segments;
    } cases[] = {
        {0, 0, {u"a.wav 1+3"_s, u"b.wav 0+5"_s}},
        {3, 0, {u"b.wav 0+5"_s}},
        {2, 2, {u"a.wav 3+1"_s, u"b.wav 0+1"_s}},
        {0, 3, {u"a.wav 1+3"_s}},
    };
    // A length of 0 means up to the end. Position 2 lies two seconds into a.wav, so its file
    // position is 1 + 2 = 3 with one second left, and b.wav supplies the other second. Ranges that
    // touch a border, as at 3, yield no empty piece of the neighbour.
    for (const auto &[position, length, segments] : cases) {
        const auto range = effectiveRecordingDescriptionsForDescriptions(
            edited->recordingDescriptionsChangingPosition(position, length, false), FileOperation::None);
        ASSERT_TRUE(range);
        QList<SoundPart> parts;
        for (const MemoPart &part : *range)
            parts.append(part.sound);
        EXPECT_EQ(textOf(parts), segments);
    }
    Error error;
    EXPECT_FALSE(effectiveRecordingDescriptionsForDescriptions(
        make<Recording>()->recordingDescriptionsChangingPosition(0, 0, false), FileOperation::None, &error));
    EXPECT_EQ(error.code(), CocoaError::FileReadInvalidFileName);
    MemoWork::fileOperationQueue()->drain();
}

TEST(RecordingEditList, KeepsTheMemosOwnSoundWhenItsFileIsRenamedAndReadAgain) {
    const QTemporaryDir folder;
    const auto list = make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
    const auto memo = list->addRecording();
    memo->setTitle(u"Former"_s);
    memo->setFileName(u"Former.m4a"_s, false);
    makeSoundFile(memo->currentURL().path(), 4);
    memo->recalculateFileInfoData();
    // Makes a segment with a new file but no length yet. The test then puts two seconds of sound
    // there and sets the length, as a finished take would.
    const qint64 index = memo->insertFileDescriptionAtPosition(1);
    makeSoundFile(memo->soundParts()[index].file.path(), 2);
    memo->updateFileDescriptionAtIndex(index, 2);
    ASSERT_TRUE(memo->commitSynchronously(true));
    // The file was saved under its former name, so what it holds was written when the memo was
    // still "Former.m4a". Reading it again must not bring that name back into the segments.
    ASSERT_TRUE(QFile::rename(memo->currentURL().path(), MemoFolders::absoluteFilePathFor(u"New.m4a"_s)));
    memo->setFileName(u"New.m4a"_s, false);
    const QStringList parts{u"New.m4a 0+1"_s, u"Former 2.m4a 0+2"_s, u"New.m4a 1+3"_s};
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    EXPECT_EQ(textOf(memo->soundParts()), parts);
    // The next recording gets the name that has become free.
    const auto other = list->addRecording();
    other->setFileName(u"Former.m4a"_s, false);
    makeSoundFile(other->currentURL().path(), 1);
    // Now a file "Former.m4a" exists again, but it is another recording's. The memo's segments
    // must keep to "New.m4a" and not pick up the stranger's sound.
    ASSERT_TRUE(memo->hydrateFromCurrentURLAndReturnError());
    EXPECT_EQ(textOf(memo->soundParts()), parts);
    MemoWork::fileOperationQueue()->drain();
}

TEST(RecordingEditList, BookmarksFollowTheirSoundWhenTheyCanBeRead) {
    const auto positionsIn = [&](const Recording::Pointer &memo) {
        memo->hydrateBookmarks();
        finishMemoWork();
        QStringList found;
        for (const auto &bookmark : memo->bookmarks()->bookmarks())
            found.append(bookmark->text() + QString::number(bookmark->position()));
        return found.join(u' ');
    };
    // The edit inserts two seconds at 1, so a stays at 0.5, b goes from 3 to 5, and c, added at 2
    // only where the file can't be read, goes to 4.
    const struct {
        bool canBeRead, isKilled;
        QString positions;
    } cases[] = {
        {false, false, u"a0.5 c4 b5"_s},
        // What was added since is lost.
        {false, true, u"a0.5 b5"_s},
        {true, true, u"a0.5 b5"_s},
    };
    for (const auto &[canBeRead, isKilled, positions] : cases) {
        SCOPED_TRACE(qPrintable(positions));
        const QTemporaryDir folder;
        const QString path = folder.filePath(u"recordingsdb.sql"_s), away = folder.filePath(u"away"_s);
        auto list = make<RecordingListWithDBStorage>(path);
        auto memo = list->addRecording();
        const QString uid = memo->uid();
        memo->setFileName(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, u"marked"_s), false);
        const QString file = memo->currentURL().path();
        makeSoundFile(file, 8);
        memo->recalculateFileInfoData();
        const auto last = Bookmark::bookmarkWithPosition(3, u"b"_s);
        memo->setBookmarks(
            BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"a"_s), last}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        // Closing the database and finishing the work before opening it anew makes sure that the
        // new list sees what was saved.
        const auto loadAnew = [&] {
            list->closeDatabase();
            finishMemoWork();
            list = make<RecordingListWithDBStorage>(path);
            memo = list->recordingForUid(uid);
        };
        // The reloaded memo hasn't read its bookmarks. Renaming the file away then keeps them out
        // of reach while the edit is made.
        loadAnew();
        if (canBeRead)
            memo->hydrateBookmarks();
        else
            ASSERT_TRUE(QFile::rename(file, away));
        // Holding back is needed just when the bookmarks couldn't be read; once they are loaded,
        // edits can move them directly.
        EXPECT_EQ(memo->holdBackUnreadBookmarks(), !canBeRead);
        const auto added = Bookmark::bookmarkWithPosition(2, u"c"_s);
        if (!canBeRead)
            memo->bookmarks()->addObject(variantOf(added));
        // The identifiers name the bookmarks to move, including b, which the memo knows of here
        // without having read it in the unreadable cases.
        memo->moveBookmarks({added->uid(), last->uid()}, {1, 0, 2});
        ASSERT_TRUE(memo->commitRow());
        // Its file gets nothing any more.
        const auto killed = memo;
        const MemoFileLock::Hold hold = isKilled ? killed->fileLock()->take() : MemoFileLock::Hold();
        if (isKilled) {
            memo->databaseDidClose();
            finishMemoWork();
            list = make<RecordingListWithDBStorage>(path);
            memo = list->recordingForUid(uid);
        }
        finishMemoWork();
        if (!canBeRead)
            ASSERT_TRUE(QFile::rename(away, file));
        EXPECT_EQ(positionsIn(memo), positions);
        ASSERT_TRUE(memo->commitSynchronously(true));
        // Once is enough.
        loadAnew();
        EXPECT_EQ(positionsIn(memo), positions);
    }
}

// Other programs give them no identifiers.
TEST(RecordingEditList, BookmarksOfOthersStayMovedWhenSavingIsCutOff) {
    for (const QString &format : {u"m4a"_s, u"wav"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const QTemporaryDir folder;
        const QString path = folder.filePath(u"recordingsdb.sql"_s), away = folder.filePath(u"away"_s);
        auto list = make<RecordingListWithDBStorage>(path);
        auto memo = list->addRecording();
        memo->setFileName(MemoFolders::uniqueFileNameWithExtension(format, u"foreign"_s), false);
        const QString file = memo->currentURL().path();
        saveSound(file, tone({44100, 1}, 8, 440));
        memo->recalculateFileInfoData();
        memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"a"_s)}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        if (format == u"m4a") {
            // Clearing the metadata and writing plain chapters leaves bookmarks that have just a
            // time and a title. The file now has b, which the database row has never seen.
            const auto foreign = MP4File::fileForUpdatingURL(memo->currentURL());
            foreign->setMetadata({});
            ASSERT_TRUE(foreign->setChapters({{0.5, u"a"_s}, {3, u"b"_s}}) && foreign->close());
        } else {
            RiffFile foreign;
            ASSERT_TRUE(foreign.open(file, RiffFile::Access::ReadWrite));
            // Marker positions count frames, so 3 * 44100 is three seconds at this file's rate.
            // The existing markers are kept and b is appended.
            ASSERT_TRUE(foreign.setMarkers(*foreign.markers() + QList{RiffMarker{7, 3 * 44100, u"b"_s}}));
            ASSERT_TRUE(foreign.close());
        }
        const auto loadAnew = [&] {
            list = make<RecordingListWithDBStorage>(path);
            memo = list->recordingForUid(memo->uid());
        };
        loadAnew();
        ASSERT_TRUE(QFile::rename(file, away));
        ASSERT_TRUE(memo->holdBackUnreadBookmarks());
        // No identifiers can be given here; the edit has to find the bookmarks by position once
        // the file is back.
        memo->moveBookmarks({}, {1, 0, 2});
        MemoWork::fileOperationQueue()->drain();
        // The row is saved while the file is still away, so it must carry the pending edit by
        // itself.
        ASSERT_TRUE(memo->commitRow() && QFile::rename(away, file));
        // The row is saved, and the file isn't any more.
        const auto killed = memo;
        // With the lock held, reading the bookmarks applies the edit and the row is saved, but the
        // file still has b at 3. After reloading, b must be at 5: neither back at 3 nor moved
        // twice to 7.
        const MemoFileLock::Hold hold = killed->fileLock()->take();
        memo->hydrateBookmarks();
        ASSERT_TRUE(memo->commitRow());
        loadAnew();
        QStringList found;
        // The thread is joined at once, so found is complete before it is compared.
        std::thread([&] {
            for (const auto &bookmark : memo->bookmarks()->bookmarks())
                found.append(bookmark->text() + QString::number(bookmark->position()));
        }).join();
        EXPECT_EQ(found, (QStringList{u"a0.5"_s, u"b5"_s}));
        MemoWork::fileOperationQueue()->drain();
        list->closeDatabase();
    }
}

TEST(RecordingEditList, WordsFollowTheirSoundWhenTheyCanBeRead) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    auto list = make<RecordingListWithDBStorage>(path);
    auto memo = list->addRecording();
    const QString intact = MemoFolders::absoluteFilePathFor(u"intact.m4a"_s),
                  damaged = MemoFolders::absoluteFilePathFor(u"damaged.m4a"_s);
    makeSoundFile(intact, 8);
    memo->setFileName(u"intact.m4a"_s, false);
    memo->setTranscription(SVTranscription({{0, 1, u"a"_s}, {2, 1, u"b"_s}, {4, 1, u"c"_s}}));
    // Puts the words into intact.m4a itself, which is why a copy of that file can supply them
    // later.
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto words = [](const Recording::Pointer &recording, Error *error) {
        QStringList found;
        std::thread([&] {
            for (const auto &word : recording->transcription(error).segments())
                if (!word.substring.isEmpty())
                    found.append(word.substring + QString::number(word.timestamp));
        }).join();
        return found.join(u' ');
    };
    // Nobody has read the file of this name yet.
    memo->setFileName(u"damaged.m4a"_s, false);
    ASSERT_TRUE(FileManager::defaultManager().writeFile("nothing that can be read", damaged));
    // Inserts two seconds at 1. The words can't be read yet, so the edit has to wait, and reading
    // them must report an error rather than an empty transcription.
    memo->editTranscription({1, 0, 2});
    MemoWork::fileOperationQueue()->drain();
    Error error;
    EXPECT_EQ(words(memo, &error), QString());
    EXPECT_TRUE(error);
    ASSERT_TRUE(memo->commitRow());

    // Killed, as it were.
    list = make<RecordingListWithDBStorage>(path);
    const auto again = list->recordingForUid(memo->uid());
    ASSERT_TRUE(again);
    // QFile::copy doesn't replace an existing file, so the damaged one has to be removed first.
    ASSERT_TRUE(QFile::remove(damaged) && QFile::copy(intact, damaged));
    // This second edit removes 4 to 5 and must come after the waiting one. The first turns a0 b2
    // c4 into a0 b4 c6; the second then takes out b and moves c to 5. In the other order c would
    // be lost and b kept.
    again->editTranscription({4, 1, 0});
    // Cleared so that the error of the earlier failed reading can't be mistaken for a new one.
    error = {};
    EXPECT_EQ(words(again, &error), u"a0 c5");
    EXPECT_FALSE(error);
    ASSERT_TRUE(again->commitSynchronously(true));
    // Once is enough.
    const auto next = make<RecordingListWithDBStorage>(path);
    EXPECT_EQ(words(next->recordingForUid(memo->uid()), &error), u"a0 c5");
    MemoWork::fileOperationQueue()->drain();
}
