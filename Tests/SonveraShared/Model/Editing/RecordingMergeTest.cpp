// Labels: threads
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/Containers.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

#include <sys/mount.h>

namespace {

class RecordingMergeTest : public testing::Test {
protected:
    void SetUp() override {
        saveSound(sound, tone({44100, 1}, 1, 440));
        // Else the list does it when it first looks for new files, which may be in the middle of a test.
        ASSERT_TRUE(MemoFolders::claimLocalFolder());
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts.append(alert); };
    }
    void TearDown() override {
        drain();
        UserAlert::presenter() = {};
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
    }
    Recording::Pointer memo(const QString &title, const QString &extension = u"m4a"_s) const {
        const auto memo = list->addRecording();
        memo->setTitle(title);
        const ReservedFileName name = MemoFolders::reserveUniqueFileName(extension, title);
        saveSound(MemoFolders::absoluteFilePathFor(*name), tone({44100, 1}, 1, 440));
        memo->setFileName(*name, false);
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo;
    }
    /// A second file, played after the first.
    static void append(const Recording::Pointer &memo, const QString &file) {
        const qint64 index = memo->insertFileDescriptionAtPosition(99);
        EXPECT_TRUE(QFile::copy(file, memo->soundParts()[index].file.path()));
        memo->updateFileDescriptionAtIndex(index, 1);
        memo->recalculateFileInfoData();
        EXPECT_TRUE(memo->commitSynchronously(true));
    }
    static QStringList files() {
        QStringList names =
            QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files | QDir::Hidden, QDir::Name);
        // The folder's own mark.
        names.removeOne(u".Sonvera"_s);
        return names;
    }
    static QVariantMap metadataOf(const QString &name) {
        return RecordingFile::recordingFileWithURL(
            MemoFolders::localReferenceURL().appendingPathComponent(name))
            ->loadMetadataAndReturnError();
    }
    static void drain() { finishMemoWork(); }

    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_s);
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
    QList<UserAlert> alerts;
};

} // namespace

TEST_F(RecordingMergeTest, AnEditListBecomesOneFile) {
    const auto memo = this->memo(u"Memo"_s);
    memo->setTags(u"\"tag\""_s);
    append(memo, sound);
    ASSERT_EQ(files().size(), 2);
    memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    EXPECT_FALSE(memo->convertToAAC(0));
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(files(), QStringList{u"Memo.wav"_s});
    EXPECT_EQ(memo->fileName(), u"Memo.wav"_s);
    EXPECT_FALSE(memo->containsSourceFileDescriptions() || memo->isFileDirty() || memo->isDatabaseDirty());
    EXPECT_NEAR(memo->duration(), 2, 0.01);
    EXPECT_EQ(metadataOf(u"Memo.wav"_s)[u"uid"_s], memo->uid());
    EXPECT_EQ(metadataOf(u"Memo.wav"_s)[u"tags"_s], memo->tags());
    const auto next = make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    EXPECT_EQ(next->fileName(), u"Memo.wav"_s);
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingMergeTest, AFileOfTheSameFormatGetsTheFormerName) {
    const auto memo = this->memo(u"Memo"_s);
    append(memo, sound);
    memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
    drain();
    EXPECT_EQ(files(), QStringList{u"Memo.m4a"_s});
}

TEST_F(RecordingMergeTest, WhatHappensMeanwhileCounts) {
    const auto renamed = memo(u"Renamed"_s), deleted = memo(u"Deleted"_s), cancelled = memo(u"Cancelled"_s);
    for (const auto &memo : {renamed, deleted, cancelled})
        append(memo, sound);
    const EditList segments = cancelled->sourceFileDescriptions();
    MemoWork::fileOperationQueue()->suspend();
    for (const auto &memo : {renamed, deleted, cancelled})
        memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    renamed->setTitle(u"New"_s);
    renamed->commit();
    list->eraseAndRemoveRecording(deleted);
    cancelled->convertionProgress()->cancel();
    MemoWork::fileOperationQueue()->resume();
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).title + alerts.value(0).message);
    EXPECT_EQ(cancelled->sourceFileDescriptions(), segments);
    EXPECT_EQ(metadataOf(u"New.wav"_s)[u"title"_s], u"New"_s);
    EXPECT_THAT(files(), testing::UnorderedElementsAre(
                             u"New.wav"_s, u"Cancelled.m4a"_s, segments[1].file.lastPathComponent()));
}

// People delete the originals as soon as they see the new memo.
TEST_F(RecordingMergeTest, OriginalsGoOnceTheNewMemoHasThem) {
    const auto first = memo(u"First"_s), second = memo(u"Second"_s), lost = memo(u"Lost"_s);
    first->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
    first->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
    ASSERT_TRUE(first->commitSynchronously(true));
    ASSERT_TRUE(QFile::remove(lost->currentURL().path()));
    const auto mergeAndDelete = [&](const QList<Recording::Pointer> &originals, bool isCancelled = false) {
        MemoWork::fileOperationQueue()->suspend();
        const auto merged = list->addRecordingMergingRecordingDescriptions(
            {{originals[0]}, {originals[1]}}, {.format = u"m4a"_s}, u"Both"_s);
        list->eraseAndRemoveRecording(originals[0]);
        list->eraseAndRemoveRecordings({originals[1]});
        if (isCancelled)
            merged->convertionProgress()->cancel();
        MemoWork::fileOperationQueue()->resume();
        drain();
        return merged;
    };
    // Nothing has taken the sound over.
    mergeAndDelete({first, lost});
    mergeAndDelete({first, second}, true);
    EXPECT_EQ(files(), (QStringList{u"First.m4a"_s, u"Second.m4a"_s}));
    for (const auto &memo : {first, second})
        EXPECT_TRUE(list->recordingForUid(memo->uid()) && !memo->isDeleted());

    const auto merged = mergeAndDelete({first, second});
    EXPECT_EQ(files(), QStringList{u"Both.m4a"_s});
    EXPECT_NEAR(merged->duration(), 2, 0.05);
    merged->bookmarks();
    merged->transcription();
    drain();
    EXPECT_EQ(merged->transcription().formattedString(), u"Word"_s);
    EXPECT_EQ(merged->bookmarks()->joinedText(), u"here"_s);
}

TEST_F(RecordingMergeTest, WhoeverQuitsWhileMemosAreMergedHasTheOriginalsAgain) {
    const QList originals{memo(u"First"_s), memo(u"Second"_s)};
    MemoWork::fileOperationQueue()->suspend();
    list->addRecordingMergingRecordingDescriptions(
        {{originals[0]}, {originals[1]}}, {.format = u"m4a"_s}, u"Both"_s);
    for (const auto &memo : originals)
        list->eraseAndRemoveRecording(memo);
    list->closeDatabase();
    MemoWork::fileOperationQueue()->resume();
    drain();
    list = make<RecordingListWithDBStorage>(path);
    drain();
    for (const auto &memo : originals)
        EXPECT_TRUE(list->recordingForUid(memo->uid()) && KT_fileExistsAtURL(memo->currentURL()));
}

TEST_F(RecordingMergeTest, NothingIsCutBeforeItsCopyIsThere) {
    const auto memo = this->memo(u"Memo"_s), lost = this->memo(u"Lost"_s);
    ASSERT_TRUE(QFile::remove(lost->currentURL().path()));
    for (const bool isCopied : {false, true}) {
        MemoWork::fileOperationQueue()->suspend();
        const auto copy = list->addRecordingMergingRecordingDescriptions(
            {{memo, 0.5}, {isCopied ? memo : lost, 0.5}}, {.format = u"wav"_s}, u"Copy"_s);
        memo->mergeRecordingDescriptions({{memo, 0, 0.5}}, {.format = u"wav"_s, .recordingOwnsFiles = true});
        MemoWork::fileOperationQueue()->resume();
        drain();
        EXPECT_NEAR(memo->duration(), isCopied ? 0.5 : 1, 0.05);
        EXPECT_NEAR(copy->duration(), isCopied ? 1 : 0, 0.05);
    }
}

// Whoever wants to go on recording waits for that.
TEST_F(RecordingMergeTest, TakesAreJoinedWhileTheirMemoIsBeingCopied) {
    const auto recorded = memo(u"Recorded"_s), takes = memo(u"Takes"_s);
    append(takes, sound);
    const auto wait = [](const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 20);
    };
    const auto copies = [] {
        return QDir(Containers::temporary()).entryList(QDir::AllEntries | QDir::Hidden);
    };
    const auto isCopying = [&, former = copies()] { return copies() != former; };
    MemoFileAccess recorder = recorded->coordinateWritingURLError();
    const auto both = list->addRecordingMergingRecordingDescriptions(
        {{recorded}, {takes}}, {.format = u"wav"_s}, u"Both"_s);
    EXPECT_TRUE(wait(isCopying));
    takes->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    EXPECT_TRUE(wait([&] { return !takes->convertionProgress(); }));
    // One that waits can be called off.
    EXPECT_TRUE(takes->convertToAAC(0));
    takes->convertionProgress()->cancel();
    EXPECT_TRUE(wait([&] { return !takes->convertionProgress(); }));
    recorder = {};
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).title + alerts.value(0).message);
    EXPECT_EQ(takes->fileName(), u"Takes.wav"_s);
    EXPECT_NEAR(both->duration(), 3, 0.05);
}

TEST_F(RecordingMergeTest, ANewMemoGetsTheNotesThatWentWithItsSound) {
    const QString longSound = folder.filePath(u"long.wav"_s);
    saveSound(longSound, tone({44100, 1}, 100, 440));
    const auto memo = list->addRecordingFromURL(Url::fromFilePath(longSound, false));
    drain();
    memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(60, u"here"_s)}));
    memo->setTranscription(SVTranscription({{60, 1, u"Word"_s}}));
    ASSERT_TRUE(memo->commitSynchronously(true));
    const auto copy = list->addRecordingMergingRecordingDescriptions(
        {{memo, 50}}, {.playbackRate = 2, .format = u"wav"_s}, u"Copy"_s);
    const auto database = RecordingDatabase::open(path);
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !database->removals().isEmpty(); }, 60));
    memo->setBookmarks(nullptr);
    memo->setTranscription({});
    drain();
    EXPECT_NEAR(copy->duration(), 25, 0.1);
    copy->bookmarks();
    copy->transcription();
    drain();
    ASSERT_EQ(copy->bookmarks()->joinedText(), u"here"_s);
    EXPECT_NEAR(copy->bookmarks()->bookmarkAtIndex(0)->position(), 5, 0.01);
    EXPECT_EQ(copy->transcription().formattedString(), u"Word"_s);
}

TEST_F(RecordingMergeTest, FindsFilesThatOthersHaveRenamedBefore) {
    const auto whole = memo(u"Whole"_s), parts = memo(u"Parts"_s), played = memo(u"Played"_s),
               lost = memo(u"Lost"_s);
    append(parts, sound);
    const auto place = [](const QString &name) { return MemoFolders::absoluteFilePathFor(name); };
    for (const QString &name : {u"Whole.m4a"_s, u"Parts.m4a"_s, u"Played.m4a"_s})
        ASSERT_TRUE(QFile::rename(place(name), place(u"New "_s + name)));
    whole->mergeRecordingDescriptions(whole->recordingDescriptionsChangingPosition(0, 0, true),
        {.format = u"wav"_s, .recordingOwnsFiles = true});
    parts->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    list->addRecordingMergingRecordingDescriptions(
        played->recordingDescriptionsChangingPosition(0, 0, true), {.format = u"wav"_s}, u"Copy"_s);
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(files(),
        (QStringList{u"Copy.wav"_s, u"Lost.m4a"_s, u"New Played.m4a"_s, u"Parts.wav"_s, u"Whole.wav"_s}));
    ASSERT_TRUE(QFile::rename(place(u"New Played.m4a"_s), place(u"Played once more.m4a"_s)));
    EXPECT_EQ(played->coordinateReadingURLError().url().lastPathComponent(), u"Played once more.m4a"_s);

    ASSERT_TRUE(QFile::remove(place(u"Lost.m4a"_s)));
    lost->convertToAAC(0);
    drain();
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].message.contains(u"there is no such file"_s)) << qPrintable(alerts[0].message);
    EXPECT_TRUE(alerts[0].actions.isEmpty());
    EXPECT_FALSE(list->recordingForUid(lost->uid()));
}

TEST_F(RecordingMergeTest, TenMemosOfOneTitleAtOnce) {
    QList<Recording::Pointer> memos;
    QStringList sounds;
    for (int i = 0; i < 10; ++i) {
        const QString other = folder.filePath(u"%1.wav"_s.arg(i));
        saveSound(other, tone({44100, 1}, 1 + i * 0.1, 440));
        sounds.append(other);
        memos.append(memo(u"Memo"_s));
        append(memos.last(), other);
    }
    for (const auto &memo : memos)
        memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    drain();
    EXPECT_EQ(files().size(), 10);
    QSet<QString> uids;
    for (const auto &memo : memos) {
        EXPECT_EQ(metadataOf(memo->fileName())[u"uid"_s], memo->uid());
        EXPECT_NEAR(memo->duration(), 2, 0.01);
        uids.insert(memo->uid());
    }
    EXPECT_EQ(uids.size(), 10);
}

TEST_F(RecordingMergeTest, BookmarksAndTranscriptComeAlong) {
    const auto memo = this->memo(u"Memo"_s);
    append(memo, sound);
    const auto bookmarks = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(0.5, u"a"_s), Bookmark::bookmarkWithPosition(1.5, u"b"_s)});
    memo->setBookmarks(bookmarks);
    memo->setTranscription(SVTranscription({{0.2, 0.3, u"One"_s}, {1.2, 0.3, u"two"_s}}));
    memo->setTranscriptionType(2);
    ASSERT_TRUE(memo->commitSynchronously(true));
    // One that hasn't loaded them yet.
    list = make<RecordingListWithDBStorage>(path);
    const auto again = list->recordingForUid(memo->uid());
    again->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    drain();
    const auto file = RecordingFile::recordingFileWithURL(again->currentURL());
    EXPECT_EQ(again->format(), u"wav"_s);
    ASSERT_TRUE(file->loadBookmarksAndReturnError());
    EXPECT_EQ(file->loadBookmarksAndReturnError()->joinedText(), bookmarks->joinedText());
    EXPECT_EQ(SVTranscription::transcriptionWithMP4Subtitle(file->loadTranscriptionAndReturnError())
                  .formattedString(),
        u"One two"_s);

    // A part of it as a new memo, twice as fast.
    const auto part = list->addRecordingMergingRecordingDescriptions(
        again->recordingDescriptionsChangingPosition(1, 1, false), {.playbackRate = 2, .format = u"m4a"_s},
        u"Part"_s);
    ASSERT_TRUE(part);
    drain();
    EXPECT_EQ(files(), (QStringList{u"Memo.wav"_s, u"Part.m4a"_s}));
    EXPECT_NEAR(part->duration(), 0.5, 0.03);
    ASSERT_EQ(part->bookmarks()->count(), 1);
    EXPECT_NEAR(part->bookmarks()->bookmarkAtIndex(0)->position(), 0.25, 0.001);
    part->transcription();
    drain();
    EXPECT_EQ(part->transcription().formattedString(), u"two"_s);
    EXPECT_EQ(part->transcriptionType(), 2);
}

TEST(TypedText, StaysWholeAndOnceWhateverIsCut) {
    const auto memoWith = [](const QList<SVTranscriptionSegment> &words) {
        const auto memo = make<Recording>();
        memo->setDuration(10);
        memo->setTranscription(SVTranscription(words));
        return memo;
    };
    // As it was typed, as an audio file gives it back, and in a memo that was merged from two.
    const auto typed = memoWith({{0, 0, u"typed text"_s}}), read = memoWith({{0, 0.001, u"typed text"_s}}),
               later = memoWith({{1, 1, u"said"_s}, {5, 0.001, u"typed text"_s}, {8, 1, u"last"_s}});
    const struct {
        const char *name;
        QList<MemoRange> ranges;
        QString expected;
    } cuts[] = {
        {"start", typed->recordingDescriptionsRemovingPosition(0, 3, false), u"typed text 0"_s},
        {"start, read", read->recordingDescriptionsRemovingPosition(0, 3, false), u"typed text 0"_s},
        {"end", typed->recordingDescriptionsRemovingPosition(6, 4, false), u"typed text 0"_s},
        {"middle", typed->recordingDescriptionsRemovingPosition(3, 2, false), u"typed text 0"_s},
        {"behind another one",
            later->recordingDescriptionsChangingPosition(7, 0, false) +
                typed->recordingDescriptionsChangingPosition(3, 0, false),
            u"last\n 1, typed text 3"_s},
        {"clip", typed->recordingDescriptionsChangingPosition(2, 4, false), {}},
        {"both halves",
            typed->recordingDescriptionsChangingPosition(0, 2, false) +
                typed->recordingDescriptionsChangingPosition(6, 4, false),
            u"typed text 0"_s},
        {"around it", later->recordingDescriptionsRemovingPosition(4, 2, false),
            u"said 1, typed text 4, last 6"_s},
    };
    const auto textOf = [](const SVTranscription &transcription) {
        QStringList words;
        for (const auto &segment : transcription.segments())
            if (!segment.substring.isEmpty())
                words.append(segment.substring + u' ' + QString::number(segment.timestamp));
        return words.join(u", "_s);
    };
    for (const auto &[name, ranges, expected] : cuts)
        EXPECT_EQ(textOf(transcriptionForRecordingDescriptions(ranges, 0, nullptr)), expected) << name;
    // Its own memo has no other place for it.
    EXPECT_EQ(textOf(notesForRecordingDescriptions(typed->recordingDescriptionsChangingPosition(2, 4, false),
                  0, typed, {{}, typed->transcription(), 0})
                         .words),
        u"typed text 0"_s);
    // What is 0.2 s behind 0.4 s isn't exactly at 0.6 s.
    const auto spoken = memoWith({{0.3, 0.3, u"one"_s}, {0.6, 0.3, u"two"_s}});
    const auto piece = [&](double from, double length) {
        return transcriptionForRecordingDescriptions(
            spoken->recordingDescriptionsChangingPosition(from, length, false), 0, nullptr)
            .formattedString();
    };
    EXPECT_EQ(piece(0.2, 0.4), u"one"_s);
    EXPECT_EQ(piece(0.2 + 0.4, 0), u"two"_s);
    const struct {
        RecordingEdit edit;
        QString expected;
    } edits[] = {
        {{0, 3, 3}, u"typed text 5, last 8"_s},
        {{0, 6, 6}, u"typed text 0, last 8"_s},
        {{4, 2, 0}, u"said 1, typed text 4, last 6"_s},
        {{4, 0, 2}, u"said 1, typed text 7, last 10"_s},
    };
    for (const auto &[edit, expected] : edits)
        EXPECT_EQ(textOf(transcriptionAfterEdits(later->transcription(), {edit})), expected) << edit.position;
    EXPECT_EQ(textOf(transcriptionAfterEdits(read->transcription(), {{0, 5, 5}})), u"typed text 0"_s);
}

TEST(TypedText, HasLinesOfItsOwnBesideWhatOthersSay) {
    const SVTranscription meeting(
        {{0, 0, u"Meeting\n"_s}, {0, 3, u"See you."_s}, {3, 0, u"\nTo do: call"_s}}),
        talk({{1, 3, u"Good morning."_s}});
    const auto first = make<Recording>(), second = make<Recording>();
    first->setDuration(5);
    first->setTranscription(meeting);
    second->setDuration(5);
    second->setTranscription(talk);
    const auto merged = [](const QList<MemoRange> &ranges) {
        return transcriptionForRecordingDescriptions(ranges, 0, nullptr).formattedString();
    };
    EXPECT_EQ(merged({{first}, {second}}), u"Meeting\nSee you.\nTo do: call\nGood morning."_s);
    EXPECT_EQ(merged({{second}, {first}}), u"Good morning.\nMeeting\nSee you.\nTo do: call"_s);
    EXPECT_EQ(merged({{second}, {second}}), u"Good morning. Good morning."_s);
    // Words of what was recorded afterwards, or over the last ones.
    EXPECT_EQ(transcriptionByReplacing(meeting, {5, 5, 5}, talk).formattedString(),
        u"Meeting\nSee you.\nTo do: call\nGood morning."_s);
    // Files have long texts in pieces.
    const SVTranscription typed({{0, 0.001, u"A long"_s}, {0.001, 0.001, u"text"_s}});
    EXPECT_EQ(
        transcriptionByReplacing(typed, {5, 5, 5}, talk).formattedString(), u"A long text\nGood morning."_s);
    // Words that were inserted at the beginning.
    const auto begun = [&talk](const SVTranscription &former) {
        return transcriptionByReplacing(transcriptionAfterEdits(former, {{0, 0, 5}}), {0, 5, 5}, talk)
            .formattedString();
    };
    EXPECT_EQ(begun(meeting), u"Meeting\nGood morning. See you.\nTo do: call"_s);
    EXPECT_EQ(begun(typed), u"A long text\nGood morning."_s);
    const double length = 0.2; // 0.1 + 0.2 is more than 0.3.
    const SVTranscription read({{0.1, length, u"See you."_s}, {0.3, 0.001, u"\nTo do: call"_s}});
    EXPECT_EQ(
        transcriptionByReplacing(read, {0.1, 2, 2}, talk).formattedString(), u"Good morning.\nTo do: call"_s);
}

// When each word was said is estimated.
TEST(HeardWords, BesideAPartThatWasCutOutGoWithIt) {
    const struct {
        const char *name;
        QList<SVTranscriptionSegment> words;
        QString expected;
    } cases[] = {
        {"words", {{3, 1, u"I’m"_s}, {4, 1, u"Ann"_s}, {5, 1, u"and"_s}, {6, 1, u"live"_s}}, u"I’m live"_s},
        {"too late", {{4, 0.5, u"I’m"_s}, {5.55, 1, u"Ann"_s}, {6.55, 1, u"and"_s}}, u"and"_s},
        {"phrases", {{0.5, 5, u"Well, I’m Ann-Lee"_s}, {5.5, 3, u"and live here"_s}},
            u"Well, I’m live here"_s},
        {"without blanks", {{0, 4.5, u"我叫安"_s}, {5.5, 2, u"娜住"_s}}, u"我叫 住"_s},
        {"pauses", {{3, 1, u"before"_s}, {6, 1, u"behind"_s}}, u"before behind"_s},
        {"who speaks", {{0, 3.5, u"Who are you?"_s}, {3.5, 6, u"\nAnna: I’m Maria and I was born here"_s}},
            u"Who are you?\nAnna: I was born here"_s},
        {"who speaks, behind another segment's line end",
            {{0, 4.4, u"Who are you?\n"_s}, {4.52, 4, u"Anna: Maria and I live here"_s}},
            u"Who are\nAnna: and I live here"_s},
        {"who speaks, inside", {{0, 8, u"Who are you?\nAnna: Maria and I live here"_s}},
            u"Who are you?\nAnna: live here"_s},
        {"all that somebody says",
            {{0, 4, u"Who are you?"_s}, {4.6, 0.8, u"\nAnna: Maria"_s}, {5.5, 0.4, u"\nBen: Well,"_s},
                {5.9, 3, u"I live here"_s}},
            u"Who are you?\nBen: I live here"_s},
        {"all that somebody says after a pause",
            {{0, 4, u"Who are you?"_s}, {4.2, 1.2, u"\nAnna: Maria"_s},
                {5.5, 3, u"\nBen: Well, I live here"_s}},
            u"Who are you?\nBen: I live here"_s},
        {"the name itself, with a colon",
            {{0, 4.5, u"This is"_s}, {4.52, 4, u"Maria Huber: she lives here"_s}}, u"This lives here"_s},
        {"what is spoken, with a colon", {{3.9, 4, u"He said: Maria Huber came"_s}}, u"He came"_s},
    };
    const auto memo = make<Recording>(), beep = make<Recording>();
    memo->setDuration(10);
    beep->setDuration(1);
    beep->setTranscription(SVTranscription(QList<SVTranscriptionSegment>()));
    const auto textIn = [](const QList<MemoRange> &ranges) {
        return transcriptionForRecordingDescriptions(ranges, 0, nullptr).formattedString();
    };
    for (const auto &[name, words, expected] : cases) {
        memo->setTranscription(SVTranscription(words));
        const auto rest = memo->recordingDescriptionsRemovingPosition(4.5, 1, false);
        EXPECT_EQ(textIn(rest), expected) << name;
        EXPECT_EQ(textIn({rest[0], {beep}, rest[1]}), expected) << name;
    }
    // Where only the order changes, nothing goes.
    memo->setTranscription(SVTranscription(cases[0].words));
    EXPECT_EQ(textIn({{memo, 0, 4.5}, {memo, 5.5}, {memo, 4.5, 1}}), u"I’m Ann live and"_s);
}

TEST_F(RecordingMergeTest, WhatOthersWroteComesAlong) {
    for (const char16_t *from : {u"m4a", u"wav", u"mp3"})
        for (const char16_t *to : {u"m4a", u"wav", u"mp3"}) {
            SCOPED_TRACE(
                QString::fromUtf16(from).toStdString() + " to " + QString::fromUtf16(to).toStdString());
            const auto memo = this->memo(u"Memo"_s, QString::fromUtf16(from));
            makeSoundFile(memo->currentURL().path(), 2,
                {u"-metadata"_s, u"artist=Somebody"_s, u"-metadata"_s, u"title=Old"_s});
            MemoWork::fileOperationQueue()->async([&] { memo->readChangesOfOthers(); });
            drain();
            memo->setTitle(u"Memo"_s);
            const auto rest = memo->recordingDescriptionsRemovingPosition(0.5, 1, false);
            const auto copy = list->addRecordingMergingRecordingDescriptions(
                rest, {.format = QString::fromUtf16(to)}, u"Memo"_s);
            drain();
            memo->mergeRecordingDescriptions(
                rest, {.format = QString::fromUtf16(to), .recordingOwnsFiles = true});
            drain();
            for (const auto &made : {memo, copy}) {
                EXPECT_NEAR(made->duration(), 1, 0.1);
                const QString path = made->currentURL().path();
                EXPECT_TRUE(FileManager::defaultManager().contentsOfFile(path).contains("Somebody"));
                EXPECT_EQ(metadataOf(made->fileName())[u"title"_s], u"Memo"_s);
                EXPECT_EQ(AudioFileReader::open(path)->length(), qRound64(made->duration() * 44100));
            }
        }
}

TEST_F(RecordingMergeTest, ABookmarkStaysWithWhatFollowsIt) {
    const auto memo = this->memo(u"Memo"_s);
    append(memo, sound);
    memo->setBookmarks(BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(0.4, u"a"_s), Bookmark::bookmarkWithPosition(1, u"b"_s)}));
    const auto part = [&](double position, double length) {
        return memo->recordingDescriptionsChangingPosition(position, length, false);
    };
    const struct {
        QList<MemoRange> parts;
        QList<double> positions;
    } cases[] = {
        // The second one lies between two files, too.
        {part(0, 0.4) + part(0.4, 0.6) + part(1, 0), {0.4, 1}},
        {part(0.4, 0) + part(0, 0.4), {0, 0.6}},
        {part(0.2, 0.2) + part(0.5, 0), {0.7}},
        {part(0.3, 0.2) + part(0.3, 0.2), {0.1, 0.3}},
    };
    for (const auto &[parts, positions] : cases) {
        const auto merged =
            list->addRecordingMergingRecordingDescriptions(parts, {.format = u"wav"_s}, u"New"_s);
        drain();
        QList<double> found;
        QSet<QString> uids;
        for (const auto &bookmark : merged->bookmarks()->bookmarks()) {
            found.append(bookmark->position());
            uids.insert(bookmark->uid());
        }
        EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(0.001), positions));
        EXPECT_EQ(uids.size(), found.size());
    }
}

// What the user has seen replaced doesn't come back at the next start.
TEST_F(RecordingMergeTest, ReplacesNothingThatItsDatabaseDoesntTake) {
    const auto memo = this->memo(u"Memo"_s);
    const auto cut = [&] {
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0.5, 0, false),
            {.format = u"wav"_s, .recordingOwnsFiles = true});
        drain();
    };
    const auto next = [&] {
        drain();
        return make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid());
    };
    const auto database = SQLite::open(path, std::chrono::seconds(60));
    ASSERT_TRUE(SQLite::execute(database.get(),
        "CREATE TRIGGER full BEFORE UPDATE ON recordings WHEN NEW.fileName<>OLD.fileName "
        "BEGIN SELECT RAISE(ABORT,'disk full'); END"));
    cut();
    EXPECT_EQ(alerts.size(), 1);
    EXPECT_EQ(files(), QStringList{u"Memo.m4a"_s});
    EXPECT_NEAR(memo->duration(), 1, 0.01);
    EXPECT_EQ(next()->fileName(), u"Memo.m4a"_s);
    ASSERT_TRUE(SQLite::execute(database.get(), "DROP TRIGGER full"));
    cut();
    EXPECT_EQ(alerts.size(), 1);
    EXPECT_EQ(files(), QStringList{u"Memo.wav"_s});
    EXPECT_NEAR(next()->duration(), 0.5, 0.01);
}

TEST_F(RecordingMergeTest, ATranscriptOutlastsAFormatWithoutRoom) {
    const QString uid = memo(u"Memo"_s)->uid();
    QImage picture(8, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const auto marked = Bookmark::bookmarkWithPosition(0.5, u"a"_s)->bookmarkByChangingImage(picture);
    list->recordingForUid(uid)->setBookmarks(BookmarkList::listWithBookmarks(
        {marked, marked->bookmarkByChangingUID({})->bookmarkByChangingPosition(0.7)}));
    list->recordingForUid(uid)->setTranscription(SVTranscription({{0.2, 0.3, u"One"_s}}));
    ASSERT_TRUE(list->recordingForUid(uid)->commitSynchronously(true));
    const auto countPictures = [] {
        return QDir(Bookmark::absoluteImagesFilePath()).entryList(QDir::Files).size();
    };
    for (const QString &format : {u"mp3"_s, u"wav"_s, u"mp3"_s, u"m4a"_s}) {
        const qsizetype former = countPictures();
        // One that hasn't loaded them yet.
        list = make<RecordingListWithDBStorage>(path);
        const auto memo = list->recordingForUid(uid);
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0, 0, false),
            {.format = format, .recordingOwnsFiles = true});
        drain();
        ASSERT_EQ(files(), QStringList{u"Memo."_s + format});
        memo->transcription();
        memo->bookmarks();
        drain();
        EXPECT_EQ(memo->transcription().formattedString(), u"One"_s);
        ASSERT_EQ(memo->bookmarks()->count(), 2);
        for (const auto &bookmark : memo->bookmarks()->bookmarks())
            EXPECT_FALSE(bookmark->image().isNull());
        // Both show one picture.
        EXPECT_EQ(countPictures() - former, format == u"mp3"_s);
    }
}

TEST_F(RecordingMergeTest, ShowsNoWordsOfAnEarlierFileOfItsName) {
    const auto memo = this->memo(u"Memo"_s);
    for (const QString &format : {u"wav"_s, u"m4a"_s, u"wav"_s}) {
        memo->setTranscription(SVTranscription({{0.2, 0.3, u"Before "_s + format}}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0, 0, false),
            {.format = format, .recordingOwnsFiles = true});
        drain();
        ASSERT_EQ(files(), QStringList{u"Memo."_s + format});
        memo->transcription();
        drain();
        EXPECT_EQ(memo->transcription().formattedString(), u"Before "_s + format);
    }
}

TEST_F(RecordingMergeTest, WhatCantBeReadStays) {
    const auto memo = this->memo(u"Memo"_s);
    const QString damaged = folder.filePath(u"damaged.m4a"_s);
    QFile file(damaged);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write(QByteArray(5000, 'x')));
    file.close();
    append(memo, sound);
    append(memo, damaged);
    const QStringList before = files();
    const EditList segments = memo->sourceFileDescriptions();
    memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
    drain();
    EXPECT_EQ(files(), before);
    EXPECT_EQ(memo->sourceFileDescriptions(), segments);
    ASSERT_EQ(alerts.size(), 1);
    ASSERT_EQ(alerts[0].actions.size(), 1);

    alerts.takeFirst().actions[0].run();
    drain();
    EXPECT_TRUE(alerts.isEmpty());
    EXPECT_NEAR(memo->duration(), 2, 0.05);
    const QString left = segments[2].file.lastPathComponent();
    EXPECT_EQ(files(), (QStringList{left, memo->fileName()}));
}

TEST_F(RecordingMergeTest, WordsAndBookmarksThatCantBeReadNowComeLater) {
    for (const bool replaces : {true, false}) {
        SCOPED_TRACE(replaces);
        QString uid;
        {
            const auto memo = this->memo(u"Memo"_s);
            append(memo, sound);
            memo->setBookmarks(
                BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"a"_s)}));
            memo->setTranscription(SVTranscription({{0.2, 0.3, u"One"_s}, {0.7, 0.3, u"two"_s}}));
            memo->setTranscriptionType(2);
            // All of its sound is in the other file now.
            memo->setSourceFileDescriptions({memo->sourceFileDescriptions()[1]});
            memo->recalculateFileInfoData();
            ASSERT_TRUE(memo->commitSynchronously(true));
            uid = memo->uid();
        }
        list = make<RecordingListWithDBStorage>(path);
        const auto memo = list->recordingForUid(uid);
        const QString own = memo->currentURL().path(), away = folder.filePath(u"away"_s);
        const auto cut = [&] {
            const QList<MemoRange> end = memo->recordingDescriptionsChangingPosition(0.6, 0, false);
            if (replaces)
                memo->mergeRecordingDescriptions(end, {.format = u"wav"_s, .recordingOwnsFiles = true});
            else
                list->addRecordingMergingRecordingDescriptions(end, {.format = u"wav"_s}, u"End"_s);
            drain();
        };
        const qint64 count = list->count();
        ASSERT_TRUE(QFile::rename(own, away));
        cut();
        ASSERT_EQ(alerts.size(), 1);
        EXPECT_EQ(alerts.takeFirst().actions.size(), 1);
        EXPECT_EQ(list->count(), count);
        EXPECT_TRUE(memo->containsSourceFileDescriptions());

        ASSERT_TRUE(QFile::rename(away, own));
        cut();
        EXPECT_TRUE(alerts.isEmpty());
        const auto result = replaces ? memo : list->recordingForFileName(u"End.wav"_s);
        ASSERT_TRUE(result);
        result->transcription();
        drain();
        EXPECT_EQ(result->transcription().formattedString(), u"two"_s);
        EXPECT_NEAR(result->duration(), 0.4, 0.05);
        EXPECT_TRUE(result->bookmarks()->isEmpty());
    }
}

TEST_F(RecordingMergeTest, PicturesGoWithTheSoundThatNoOtherMemoHas) {
    const auto memo = this->memo(u"Memo"_s, u"mp3"_s), other = this->memo(u"Other"_s, u"mp3"_s);
    Bookmark::createAbsoluteImagesFilePathIfNeeded();
    const auto pictured = [](double position, const QString &name) {
        EXPECT_TRUE(FileManager::defaultManager().writeFile(
            "picture", Bookmark::absoluteImageFilePathFromFileName(name)));
        const auto bookmark = Bookmark::bookmarkWithPosition(position, name);
        bookmark->setImageFileName(name);
        return bookmark;
    };
    memo->setBookmarks(BookmarkList::listWithBookmarks(
        {pictured(0.1, u"cut"_s), pictured(0.2, u"shared"_s), pictured(0.7, u"kept"_s)}));
    other->setBookmarks(BookmarkList::listWithBookmarks({pictured(0.1, u"shared"_s)}));
    for (const auto &one : {memo, other})
        ASSERT_TRUE(one->commitSynchronously(true));
    const auto pictures = [] { return QDir(Bookmark::absoluteImagesFilePath()).entryList(QDir::Files); };
    const auto cut = [&] {
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0.5, 0, false),
            {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true});
        drain();
    };
    {
        const FailingFileWrites full(1);
        cut();
        EXPECT_EQ(pictures(), (QStringList{u"cut"_s, u"kept"_s, u"shared"_s}));
        alerts.clear();
    }
    cut();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(memo->format(), u"wav"_s);
    EXPECT_EQ(pictures(), (QStringList{u"kept"_s, u"shared"_s}));
}

// The trash keeps what was cut.
TEST_F(RecordingMergeTest, TheFormerSoundGoesWithAllThatWasTypedForIt) {
    const auto memo = this->memo(u"Former"_s);
    memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.2, u"typed"_s)}));
    memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0.5, 0, false),
        {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true});
    drain();
    EXPECT_TRUE(alerts.isEmpty()) << qPrintable(alerts.value(0).message);
    EXPECT_EQ(memo->bookmarks()->count(), 0);
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Former.m4a"_s);
    const auto bookmarks = RecordingFile::recordingFileWithURL(trashed)->loadBookmarksAndReturnError();
    EXPECT_TRUE(bookmarks && bookmarks->count() == 1);
}

TEST_F(RecordingMergeTest, ANewMemoComesOnlyWithSound) {
    const auto good = memo(u"Good"_s), bad = memo(u"Bad"_s);
    ASSERT_TRUE(QFile::remove(bad->currentURL().path()));
    QFile damaged(bad->currentURL().path());
    ASSERT_TRUE(damaged.open(QFile::WriteOnly) && damaged.write(QByteArray(5000, 'x')));
    damaged.close();
    const QStringList before = files();
    const QList<MemoRange> parts = good->recordingDescriptionsChangingPosition(0, 0, false) +
                                   bad->recordingDescriptionsChangingPosition(0, 0, false);
    ASSERT_TRUE(list->addRecordingMergingRecordingDescriptions(parts, {.format = u"wav"_s}, u"Both"_s));
    drain();
    EXPECT_EQ(list->count(), 2);
    EXPECT_EQ(files(), before);
    ASSERT_EQ(alerts.size(), 1);
    ASSERT_EQ(alerts[0].actions.size(), 1);

    // Not with what is just being cut out of a source.
    const auto retry = alerts.takeFirst().actions[0].run;
    {
        const ConversionTurn first(KTNSProgress::progress()), second(KTNSProgress::progress());
        ASSERT_TRUE(
            good->mergeRecordingDescriptions(good->recordingDescriptionsChangingPosition(0.5, 0, false),
                {.format = u"m4a"_s, .recordingOwnsFiles = true}));
        retry();
    }
    drain();
    EXPECT_EQ(list->count(), 2);
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts.takeFirst().message.contains(localizedText(u"Convert-Busy"_s)));

    // What is left makes a memo of its own, and the sources stay.
    retry();
    drain();
    EXPECT_TRUE(alerts.isEmpty());
    ASSERT_EQ(list->count(), 3);
    EXPECT_EQ(files(), (QStringList{u"Bad.m4a"_s, u"Both.wav"_s, u"Good.m4a"_s}));

    {
        const FailingFileWrites full(1);
        list->addRecordingMergingRecordingDescriptions(parts, {.format = u"wav"_s}, u"Third"_s);
        drain();
    }
    EXPECT_EQ(list->count(), 3);
    EXPECT_EQ(make<RecordingListWithDBStorage>(path)->count(), 3);
}

TEST_F(RecordingMergeTest, TheEndOfTheProgramLeavesNoMemoWithoutSound) {
    const QString longSound = folder.filePath(u"long.wav"_s);
    saveSound(longSound, tone({44100, 1}, 100, 440));
    list->addRecordingFromURL(Url::fromFilePath(longSound, false));
    drain();
    RecordingMergeOptions options;
    options.playbackRate = 1.5;
    for (const bool hasBegun : {true, false}) {
        MemoWork::fileOperationQueue()->suspend();
        const auto copy =
            list->addRecordingMergingRecordingDescriptions({{list->arrayCopy()[0]}}, options, u"Copy"_s);
        if (hasBegun) {
            MemoWork::fileOperationQueue()->resume();
            const auto database = RecordingDatabase::open(path);
            ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !database->removals().isEmpty(); }, 60));
        }
        list->closeDatabase();
        copy->convertionProgress()->cancel();
        if (!hasBegun)
            MemoWork::fileOperationQueue()->resume();
        drain();
        list = make<RecordingListWithDBStorage>(path);
        EXPECT_EQ(list->count(), 1) << hasBegun;
        drain();
    }
}

TEST_F(RecordingMergeTest, AFewAreConvertedAtATime) {
    const auto cancelled = memo(u"Cancelled"_s), waiting = memo(u"Waiting"_s), taken = memo(u"Taken"_s);
    append(taken, sound);
    drain();
    {
        const ConversionTurn one(KTNSProgress::progress()), other(KTNSProgress::progress());
        for (const auto &memo : {cancelled, waiting})
            ASSERT_TRUE(memo->mergeRecordingDescriptions(
                {{memo}}, {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true}));
        cancelled->convertionProgress()->cancel();
        taken->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
        EXPECT_TRUE(MainLoop::shared().runUntil(
            [&] { return !cancelled->convertionProgress() && !taken->convertionProgress(); }, 60));
        EXPECT_TRUE(waiting->convertionProgress());
        EXPECT_EQ(cancelled->format(), u"m4a"_s);
        EXPECT_FALSE(taken->containsSourceFileDescriptions()) << "who goes on recording waits for that";
    }
    drain();
    EXPECT_EQ(waiting->format(), u"wav"_s);
    EXPECT_TRUE(alerts.isEmpty());
}

TEST_F(RecordingMergeTest, AFailureAtAnyMomentCostsNothing) {
    const auto memo = this->memo(u"Memo"_s);
    append(memo, sound);
    const QStringList before = files();
    const EditList segments = memo->sourceFileDescriptions();
    int failures = 0;
    for (int n = 1; memo->containsSourceFileDescriptions(); n += 1 + n / 4, ++failures) {
        ASSERT_LT(n, 5000);
        ASSERT_THAT(files(), testing::IsSupersetOf(before)) << n;
        ASSERT_EQ(memo->sourceFileDescriptions(), segments) << n;
        const FailingFileWrites full(n);
        memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
        drain();
    }
    EXPECT_GT(failures, 10);
    // Where the row can't be saved, either, both files stay until the next start.
    EXPECT_LE(files().size(), 2);
    EXPECT_NEAR(memo->duration(), 2, 0.05);
}

// Who corrects a transcript needn't know of a conversion that fails.
TEST_F(RecordingMergeTest, AFailureKeepsWordsThatCameUnderWay) {
    const auto memo = this->memo(u"Memo"_s, u"wav"_s);
    memo->setTranscription(SVTranscription({{0.2, 0.3, u"before"_s}}));
    drain();
    struct FailingMove : FileWrites {
        FailingMove(std::function<void()> type)
            : type(std::move(type)) {
            replace(this);
        }
        ~FailingMove() override { withdraw(); }
        int rename(const char *from, const char *to, unsigned flags) override {
            if (!QByteArrayView(to).endsWith("Documents/Memo.m4a"))
                return FileWrites::rename(from, to, flags);
            type();
            errno = ENOSPC;
            return -1;
        }
        const std::function<void()> type;
    };
    {
        const FailingMove full([&] { memo->setTranscription(SVTranscription({{0.2, 0.3, u"after"_s}})); });
        memo->convertToAAC(44100);
        drain();
    }
    EXPECT_EQ(memo->format(), u"wav"_s);
    EXPECT_EQ(memo->transcription().formattedString(), u"after"_s);
}

// The disk is a real one, since the database must find it full, too, and SQLite writes by itself.
TEST_F(RecordingMergeTest, TenMemosOnAFullDisk) {
    const QString disk = folder.filePath(u"disk"_s), wav = folder.filePath(u"sound.wav"_s);
    ASSERT_TRUE(QDir().mkdir(disk));
    if (::mount("none", disk.toUtf8().constData(), "tmpfs", 0, "size=8m") != 0)
        GTEST_SKIP() << "No right to mount";
    const QByteArray home = qgetenv("SONVERA_HOME");
    const auto restored = qScopeGuard([&] {
        list = nullptr;
        drain();
        qputenv("SONVERA_HOME", home);
        Containers::reset();
        ::umount2(disk.toUtf8().constData(), MNT_DETACH);
    });
    qputenv("SONVERA_HOME", disk.toUtf8());
    Containers::reset();
    list = make<RecordingListWithDBStorage>(disk + u"/recordingsdb.sql"_s);
    saveSound(wav, tone({44100, 1}, 3, 440));
    QList<Recording::Pointer> memos;
    for (int i = 0; i < 10; ++i) {
        memos.append(memo(u"Memo"_s));
        append(memos.last(), wav);
    }
    const QStringList before = files();
    ASSERT_EQ(before.size(), 20);
    QFile ballast(disk + u"/ballast"_s);
    ASSERT_TRUE(ballast.open(QFile::WriteOnly | QFile::Unbuffered));
    while (ballast.write(QByteArray(4096, 'x')) == 4096)
        continue;
    const auto mergeAll = [&] {
        for (const auto &memo : memos)
            memo->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
        drain();
    };
    mergeAll();
    EXPECT_EQ(files(), before);
    EXPECT_EQ(alerts.size(), 10);
    ballast.remove();
    // There is room for some at a time.
    for (int round = 0; round < 10 && files().size() > 10; ++round)
        mergeAll();
    // What a full disk kept from going is noted for the next start.
    QStringList left = files();
    for (const FileRemoval &file : memos[0]->database()->removals())
        left.removeOne(QFileInfo(file.path).fileName());
    for (const auto &memo : memos) {
        left.removeOne(memo->fileName());
        EXPECT_NEAR(memo->duration(), 2, 0.01);
        EXPECT_EQ(metadataOf(memo->fileName())[u"uid"_s], memo->uid());
    }
    EXPECT_EQ(left, QStringList());
}

// Whoever edits it with another program meanwhile keeps the work.
TEST_F(RecordingMergeTest, ReplacesNoSoundThatItHasntRead) {
    const auto memo = this->memo(u"Memo"_s, u"wav"_s);
    const QString path = memo->currentURL().path(), edited = folder.filePath(u"edited.wav"_s);
    // Keeps the others waiting, who have copied their sources by then.
    Semaphore isBusy, canGoOn;
    AudioFileConverter::convertURL(Url::fromFilePath(folder.filePath(u"none"_s), false),
        Url::fromFilePath(folder.filePath(u"none.wav"_s), false), 2, [&](bool, const Error &) {
            isBusy.signal();
            canGoOn.wait();
        });
    isBusy.wait();
    const auto progress =
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsChangingPosition(0, 0.5, false),
            {.format = u"m4a"_s, .recordingOwnsFiles = true});
    while (!progress->userInfo().contains(Recording::conversionDestinationURLKey))
        std::this_thread::yield();
    saveSound(edited, tone({44100, 1}, 3, 880));
    ASSERT_EQ(std::rename(edited.toUtf8().constData(), path.toUtf8().constData()), 0);
    canGoOn.signal();
    drain();
    EXPECT_EQ(alerts.size(), 1);
    EXPECT_EQ(files(), QStringList{u"Memo.wav"_s});
    EXPECT_EQ(AudioFileReader::open(path)->length(), 3 * 44100);
    // The memo shows what is in its file.
    while (memo->duration() < 2.9)
        std::this_thread::yield();
}

TEST_F(RecordingMergeTest, TellsWhenASourceHasLostSoundAndMarksTheRestRightly) {
    const auto lost = memo(u"Lost"_s, u"wav"_s), good = memo(u"Good"_s, u"wav"_s);
    for (const auto &memo : {lost, good}) {
        memo->setBookmarks(BookmarkList::listWithBookmarks(
            {Bookmark::bookmarkWithPosition(0.2, u"a"_s), Bookmark::bookmarkWithPosition(0.8, u"b"_s)}));
        ASSERT_TRUE(memo->commitSynchronously(true));
    }
    const QList<MemoRange> parts = lost->recordingDescriptionsChangingPosition(0, 0.9, false) +
                                   good->recordingDescriptionsChangingPosition(0, 0, false);
    for (const double left : {0.5, 0.0}) {
        if (left > 0)
            saveSound(lost->currentURL().path(), tone({44100, 1}, left, 440));
        else
            ASSERT_TRUE(QFile::resize(lost->currentURL().path(), 0));
        list->addRecordingMergingRecordingDescriptions(parts, {.format = u"wav"_s}, u"Both"_s);
        drain();
        EXPECT_EQ(list->count(), 2);
        ASSERT_EQ(alerts.size(), 1);
        ASSERT_EQ(alerts[0].actions.size(), 1);
        alerts.takeFirst().actions[0].run();
        drain();
        EXPECT_TRUE(alerts.isEmpty());
        const auto both = list->recordingForFileName(u"Both.wav"_s);
        ASSERT_TRUE(both);
        EXPECT_NEAR(both->duration(), left + 1, 0.01);
        QList<double> found;
        for (const auto &bookmark : both->bookmarks()->bookmarks())
            found.append(bookmark->position());
        const QList<double> expected =
            left > 0 ? QList<double>{0.2, left + 0.2, left + 0.8} : QList<double>{0.2, 0.8};
        EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(0.001), expected));
        list->eraseAndRemoveRecording(both);
        drain();
    }
}
