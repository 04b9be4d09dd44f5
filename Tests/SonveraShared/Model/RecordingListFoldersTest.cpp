// Labels: threads
#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CutOffFiles.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/TagList.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/stat.h>

namespace {

class RecordingListFoldersTest : public testing::Test {
protected:
    void SetUp() override { saveSound(sound, tone({44100, 1}, 1, 440)); }
    void TearDown() override {
        list = nullptr;
        settle();
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
        // All tests use the same sound and names.
        KTNSPropertiesManager::propertiesManagerWithFile(u"LostFiles.archive"_s)->deleteAllProperties();
    }

    static void mark(const Recording::Pointer &memo) {
        memo->setStar(2);
        memo->setLastPosition(0.5);
        memo->setBookmarks(
            BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.25, u"here"_s)}));
        EXPECT_TRUE(memo->commitSynchronously(true));
    }
    static QString local(const QString &name) { return MemoFolders::absoluteFilePathFor(name); }
    void put(const QString &path) const {
        // As other programs do: the file appears when it's whole.
        const QString hidden = QFileInfo(path).path() + u"/.new"_s;
        EXPECT_TRUE(QFile::copy(sound, hidden));
        EXPECT_EQ(std::rename(qPrintable(hidden), qPrintable(path)), 0);
    }
    static void say(const QString &path, const QVariantMap &metadata) {
        EXPECT_TRUE(
            RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false))->saveMetadata(metadata));
    }
    void scan() {
        list->updateAndAddRecordingsForReferenceLocations();
        settle();
    }
    QStringList titles() const {
        QStringList titles;
        for (const auto &recording : list->arrayCopy())
            titles.append(recording->title());
        titles.sort();
        return titles;
    }
    static void settle() { finishMemoWork(); }

    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_s);
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
};

} // namespace

TEST_F(RecordingListFoldersTest, LeavesWhatACrashHasCutOffToWhoeverRepairsIt) {
    const QString known = u"Known.m4a"_s, take = u"Take.m4a"_s;
    put(local(known));
    scan();
    ASSERT_TRUE(QFile::remove(local(known)));
    saveSound(local(take), tone({44100, 1}, 1, 880));
    CutOffFiles::set({known, take});
    scan();
    EXPECT_EQ(titles(), QStringList{u"Known"_s});
    CutOffFiles::set({});
    scan();
    EXPECT_EQ(titles(), QStringList{u"Take"_s});
}

TEST_F(RecordingListFoldersTest, FollowsTheLocalFolder) {
    for (const QString &name : {u"2024-01-05 10_30.m4a"_s, u"b.M4A"_s, u".hidden.m4a"_s, u"notes.txt"_s})
        put(local(name));
    QDir().mkpath(local(u"folder.m4a"_s));
    const auto progress = list->updateAndAddRecordingsForReferenceLocations();
    EXPECT_EQ(list->updateAndAddRecordingsForReferenceLocations(), progress);
    settle();
    EXPECT_TRUE(progress->isComplete());
    EXPECT_EQ(titles(), (QStringList{u"2024-01-05 10:30"_s, u"b"_s}));
    const auto memo = list->recordingForFileName(u"b.M4A"_s);
    EXPECT_NEAR(memo->duration(), 1, 0.1);

    // Changed, renamed and removed while nobody looked.
    memo->setStar(1);
    memo->setLastPosition(0.5);
    ASSERT_TRUE(memo->commitSynchronously(true));
    ASSERT_TRUE(QFile::rename(local(u"b.M4A"_s), local(u"c.m4a"_s)));
    ASSERT_TRUE(QFile::remove(local(u"2024-01-05 10_30.m4a"_s)));
    say(local(u"c.m4a"_s), {{u"title"_s, u"New"_s}});
    const timespec later[2] = {{0, UTIME_OMIT}, {time(nullptr) + 10, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, qPrintable(local(u"c.m4a"_s)), later, 0), 0);
    scan();
    scan();
    EXPECT_EQ(titles(), QStringList{u"New"_s});
    EXPECT_EQ(list->recordingForFileName(u"c.m4a"_s), memo);
    EXPECT_EQ(memo->lastPosition(), 0.5);

    // The text search reads the database.
    say(local(u"c.m4a"_s), {{u"title"_s, u"Newer"_s}});
    const timespec latest[2] = {{0, UTIME_OMIT}, {time(nullptr) + 20, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, qPrintable(local(u"c.m4a"_s)), latest, 0), 0);
    scan();
    EXPECT_EQ(RecordingDatabase::open(path)->rows(false).value(0).title, u"Newer"_s);

    // A copy is a memo of its own, also when an earlier one had its name.
    QSet<QString> uids{memo->uid()};
    for (const QString &laterName : {u"e.m4a"_s, u"f.m4a"_s}) {
        ASSERT_TRUE(QFile::copy(local(u"c.m4a"_s), local(u"d.m4a"_s)));
        scan();
        uids.insert(list->recordingForFileName(u"d.m4a"_s)->uid());
        ASSERT_TRUE(QFile::rename(local(u"d.m4a"_s), local(laterName)));
        scan();
    }
    EXPECT_EQ(list->count(), 3);
    EXPECT_EQ(uids.size(), 3);
}

TEST_F(RecordingListFoldersTest, NamesThatDifferInTheirUnicodeFormAreTwoMemos) {
    const QString composed = u"Caf\u00e9.m4a"_s, decomposed = u"Cafe\u0301.m4a"_s;
    put(local(decomposed));
    scan();
    // A single file is found in either form.
    EXPECT_EQ(list->recordingForFileName(composed), list->recordingForFileName(decomposed));
    put(local(composed));
    for (int start = 0; start < 2; ++start) {
        scan();
        ASSERT_EQ(list->count(), 2);
        const auto one = list->recordingForFileName(composed), other = list->recordingForFileName(decomposed);
        ASSERT_TRUE(one && other);
        EXPECT_NE(one, other);
        EXPECT_EQ(one->fileName(), composed);
        EXPECT_EQ(other->fileName(), decomposed);
        list = make<RecordingListWithDBStorage>(path);
        settle();
    }
    // Whichever goes, the other one's file isn't taken for it.
    ASSERT_TRUE(QFile::remove(local(composed)));
    scan();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingForFileName(composed)->fileName(), decomposed);
    put(local(composed));
    scan();
    ASSERT_EQ(list->count(), 2);
    list->eraseAndRemoveRecording(list->recordingForFileName(decomposed));
    settle();
    scan();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingForFileName(decomposed)->fileName(), composed);
}

// Else the wrong one is sent.
TEST_F(RecordingListFoldersTest, WhatAnEditorSavesBesideAMemoIsCalledAsItsFile) {
    put(local(u"Garden club.m4a"_s));
    say(local(u"Garden club.m4a"_s), {{u"title"_s, u"Garden club"_s}});
    scan();
    for (const QString &name : {u"Garden club for Anna.m4a"_s, u"Garden club 2.m4a"_s})
        ASSERT_TRUE(QFile::copy(local(u"Garden club.m4a"_s), local(name)));
    scan();
    const QStringList expected{u"Garden club"_s, u"Garden club"_s, u"Garden club for Anna"_s};
    EXPECT_EQ(titles(), expected);
    // Cut once more, and saved again.
    put(local(u".again.m4a"_s));
    say(local(u".again.m4a"_s), {{u"title"_s, u"Garden club"_s}});
    const timespec later[2] = {{0, UTIME_OMIT}, {time(nullptr) + 10, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, qPrintable(local(u".again.m4a"_s)), later, 0), 0);
    ASSERT_EQ(
        std::rename(qPrintable(local(u".again.m4a"_s)), qPrintable(local(u"Garden club for Anna.m4a"_s))), 0);
    scan();
    EXPECT_EQ(titles(), expected);
    // Its file says so, too, whoever reads it next.
    list->closeDatabase();
    ASSERT_TRUE(QFile::remove(path));
    list = make<RecordingListWithDBStorage>(path);
    scan();
    EXPECT_EQ(titles(), expected);
}

TEST_F(RecordingListFoldersTest, ReadsAFileAgainThatWasStillBeingWritten) {
    QFile whole(sound), file(local(u"Slow.m4a"_s));
    ASSERT_TRUE(whole.open(QFile::ReadOnly) && file.open(QFile::WriteOnly));
    file.write(whole.read(whole.size() / 2));
    file.flush();
    scan();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->arrayCopy().value(0)->duration(), 0);
    file.write(whole.readAll());
    file.close();
    scan();
    EXPECT_NEAR(list->arrayCopy().value(0)->duration(), 1, 0.1);
}

TEST_F(RecordingListFoldersTest, KnowsAFileAgainThatNeverNamedItsMemo) {
    // All equally long and of one time, as an archive leaves them.
    const timespec times[2] = {{1'700'000'000, 0}, {1'700'000'000, 0}};
    const auto make = [&](const QString &name, double frequency) {
        saveSound(local(name), tone({44100, 1}, 1, frequency));
        EXPECT_EQ(utimensat(AT_FDCWD, qPrintable(local(name)), times, 0), 0);
    };
    const auto move = [](const QString &from, const QString &to) {
        EXPECT_EQ(std::rename(qPrintable(local(from)), qPrintable(local(to))), 0);
    };
    struct Case {
        const char *name;
        std::function<void()> change;
        /// Where the memo's file is then; null when it has gone.
        QString ownFile;
        qsizetype count;
    };
    const QString a = u"a.wav"_s, b = u"b.wav"_s;
    const Case cases[] = {
        {"renamed", [&] { move(a, b); }, b, 1},
        {"copied", [&] { EXPECT_TRUE(QFile::copy(local(a), local(b))); }, a, 2},
        {"copied elsewhere and back",
            [&] { EXPECT_TRUE(QFile::copy(local(a), local(b)) && QFile::remove(local(a))); }, b, 1},
        {"renamed and replaced",
            [&] {
                move(a, b);
                make(a, 880);
            },
            b, 2},
        {"removed beside a new one",
            [&] {
                EXPECT_TRUE(QFile::remove(local(a)));
                make(b, 880);
            },
            {}, 1},
    };
    for (const Case &one : cases)
        for (const bool isRunning : {true, false}) {
            SCOPED_TRACE(one.name);
            make(a, 440);
            scan();
            auto memo = list->recordingForFileName(a);
            ASSERT_TRUE(memo);
            const QString uid = memo->uid();
            memo->setLastPosition(0.5);
            ASSERT_TRUE(memo->commitSynchronously(true));
            const auto contentOf = [](const QString &name) {
                return FileManager::defaultManager().contentsOfFile(local(name));
            };
            const QByteArray content = contentOf(a);
            if (!isRunning)
                list->closeDatabase();
            one.change();
            if (!isRunning)
                list = ::make<RecordingListWithDBStorage>(path);
            scan();
            scan();
            EXPECT_EQ(list->count(), one.count);
            memo = list->recordingForUid(uid);
            EXPECT_EQ(bool(memo), !one.ownFile.isNull());
            if (memo) {
                EXPECT_EQ(memo->fileName(), one.ownFile);
                EXPECT_EQ(memo->title(), one.ownFile.first(1));
                EXPECT_EQ(memo->lastPosition(), 0.5);
                EXPECT_EQ(contentOf(one.ownFile), content);
            }
            for (const QString &name : {a, b})
                QFile::remove(local(name));
            scan();
            ASSERT_TRUE(list->isEmpty());
        }
}

TEST_F(RecordingListFoldersTest, AFileWhoseNameGetsOtherCasesStaysOneMemo) {
    // Disks that take both names for the same have the former one, too; TMPDIR may be on one.
    for (const QString &name : {u"besuch.m4a"_s, u"besuch.mp3"_s}) {
        const QString present = u'B' + name.mid(1);
        saveSound(local(name), tone({44100, 1}, 1, 440));
        scan();
        const auto memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"m"_s)}));
        ASSERT_TRUE(memo->commitSynchronously(true));
        ASSERT_EQ(std::rename(qPrintable(local(name)), qPrintable(local(present))), 0);
        for (int look = 0; look < 2; ++look) {
            scan();
            EXPECT_EQ(list->count(), 1);
            EXPECT_EQ(memo->fileName(), present);
            EXPECT_EQ(memo->bookmarks()->count(), 1);
        }
        list->eraseAndRemoveRecording(memo);
        settle();
        scan();
        EXPECT_TRUE(list->isEmpty());
    }
}

TEST_F(RecordingListFoldersTest, AFileThatGoesBeforeItWasReadLeavesNoMemo) {
    // As one that another program has only begun to write.
    ASSERT_TRUE(FileManager::defaultManager().writeFile("RIFF", local(u"a.wav"_s)));
    scan();
    ASSERT_EQ(list->count(), 1);
    ASSERT_TRUE(QFile::remove(local(u"a.wav"_s)));
    scan();
    EXPECT_TRUE(list->isEmpty());
}

TEST_F(RecordingListFoldersTest, AMemoWhoseFileHasGoneWaitsForTheDatabase) {
    put(local(u"a.m4a"_s));
    scan();
    ASSERT_TRUE(QFile::rename(local(u"a.m4a"_s), folder.filePath(u"a.m4a"_s)));
    {
        const auto other = SQLite::open(path, std::chrono::seconds(1));
        ASSERT_TRUE(SQLite::execute(other.get(), "BEGIN IMMEDIATE"));
        scan();
    }
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingAtIndex(0)->fileName(), u"a.m4a"_s);
    scan();
    EXPECT_TRUE(list->isEmpty());
}

TEST_F(RecordingListFoldersTest, AFileThatCouldNotBeReadAtFirstKeepsWhatItSays) {
    /// As in a folder of a server that has just gone.
    class Unreadable final : public FileWrites {
    public:
        Unreadable() { replace(this); }
        ~Unreadable() override { withdraw(); }
        ssize_t readAt(int file, void *data, size_t size, off_t offset) override {
            if (!QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(file)).endsWith(u"a.m4a"))
                return FileWrites::readAt(file, data, size, offset);
            errno = EIO;
            return -1;
        }
    };
    const QString path = local(u"a.m4a"_s);
    put(path);
    say(path, {{u"title"_s, u"Theirs"_s}, {u"uid"_s, u"U-1"_s}});
    const timespec longAgo[2] = {{1'600'000'000, 0}, {1'600'000'000, 0}};
    ASSERT_EQ(::utimensat(AT_FDCWD, qPrintable(path), longAgo, 0), 0);
    {
        const Unreadable folder;
        scan();
        ASSERT_EQ(list->count(), 1);
        list->arrayCopy().value(0)->setStar(1);
        list->arrayCopy().value(0)->commitSynchronously(true);
        settle();
    }
    scan();
    list->arrayCopy().value(0)->commitSynchronously(true);
    const QVariantMap said =
        RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false))->loadMetadataAndReturnError();
    EXPECT_EQ(said.value(u"title"_s), u"Theirs"_s);
    EXPECT_EQ(said.value(u"uid"_s), u"U-1"_s);
    EXPECT_EQ(said.value(u"star"_s).toInt(), 1);
    EXPECT_EQ(titles(), QStringList{u"Theirs"_s});
}

TEST_F(RecordingListFoldersTest, AFileThatWasAwayComesBackWithItsBookmarks) {
    for (const QString &name : {u"a.mp3"_s, u"a.aac"_s, u"a.wav"_s}) {
        SCOPED_TRACE(qPrintable(name));
        const QString away = folder.filePath(name);
        const auto move = [](const QString &from, const QString &to) {
            ASSERT_EQ(std::rename(qPrintable(from), qPrintable(to)), 0);
        };
        saveSound(local(name), tone({44100, 1}, 1, 440));
        scan();
        auto memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        const QString uid = memo->uid();
        mark(memo);
        memo = nullptr;
        move(local(name), away);
        scan();
        EXPECT_TRUE(list->isEmpty());

        // Another file has its name for a while.
        saveSound(local(name), tone({44100, 1}, 1, 880));
        scan();
        memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        EXPECT_NE(memo->uid(), uid);
        EXPECT_EQ(memo->star(), 0);
        EXPECT_EQ(memo->lastPosition(), 0);
        EXPECT_EQ(MemoExtras::bookmarksForFileNamed(name, nullptr), nullptr);
        memo = nullptr;
        ASSERT_TRUE(QFile::remove(local(name)));
        scan();
        EXPECT_TRUE(list->isEmpty());

        list->closeDatabase();
        list = ::make<RecordingListWithDBStorage>(path);
        move(away, local(name));
        scan();
        memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        EXPECT_EQ(memo->uid(), uid);
        EXPECT_EQ(memo->star(), 2);
        EXPECT_EQ(memo->lastPosition(), 0.5);
        memo->bookmarks();
        settle();
        ASSERT_EQ(memo->bookmarks()->count(), 1);
        EXPECT_EQ(memo->bookmarks()->bookmarks()[0]->text(), u"here"_s);
        memo = nullptr;
        ASSERT_TRUE(QFile::remove(local(name)));
        scan();
    }
    // One that the user only listened to isn't written.
    const QString name = u"b.wav"_s, away = folder.filePath(name);
    const auto content = [&] { return FileManager::defaultManager().contentsOfFile(local(name)); };
    saveSound(local(name), tone({44100, 1}, 1, 440));
    const QByteArray before = content();
    scan();
    list->recordingForFileName(name)->setLastPosition(0.5);
    ASSERT_TRUE(QFile::rename(local(name), away));
    scan();
    ASSERT_TRUE(QFile::rename(away, local(name)));
    scan();
    ASSERT_TRUE(list->recordingForFileName(name));
    EXPECT_EQ(list->recordingForFileName(name)->lastPosition(), 0.5);
    EXPECT_EQ(content(), before);
}

TEST_F(RecordingListFoldersTest, AClockThatIsFarAheadAtOneStartForgetsNoFileThatIsAway) {
    const QString name = u"a.aac"_s, away = folder.filePath(name);
    saveSound(local(name), tone({44100, 1}, 1, 440));
    scan();
    mark(list->recordingForFileName(name));
    ASSERT_EQ(std::rename(qPrintable(local(name)), qPrintable(away)), 0);
    scan();
    const auto restart = [&] {
        list->closeDatabase();
        list = make<RecordingListWithDBStorage>(path);
        settle();
    };
    MainLoop::shared().useManualClock(Date::now().addingSeconds(60 * 86400));
    restart();
    MainLoop::shared().useSystemClock();
    restart();
    ASSERT_EQ(std::rename(qPrintable(away), qPrintable(local(name))), 0);
    scan();
    const auto memo = list->recordingForFileName(name);
    ASSERT_TRUE(memo);
    EXPECT_EQ(memo->star(), 2);
    EXPECT_EQ(memo->bookmarks()->count(), 1);
}

TEST_F(RecordingListFoldersTest, AMemoOfSeveralFilesThatWereAwayComesBackWhole) {
    const QString part = u"0 part.m4a"_s;
    for (const QString &name : {u"a.m4a"_s, u"a.aac"_s}) {
        SCOPED_TRACE(qPrintable(name));
        saveSound(local(name), tone({44100, 1}, 1, 440));
        scan();
        auto memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        const QString uid = memo->uid();
        put(local(part));
        const auto partOf = [&](const QString &file) {
            return SoundPart{.file = Url::fromFilePath(local(file), false), .length = 0.5};
        };
        memo->setSourceFileDescriptions({partOf(name), partOf(part)});
        mark(memo);
        memo = nullptr;
        for (const QString &file : {name, part})
            ASSERT_EQ(std::rename(qPrintable(local(file)), qPrintable(folder.filePath(file))), 0);
        scan();
        EXPECT_TRUE(list->isEmpty());

        for (const QString &file : {name, part})
            ASSERT_EQ(std::rename(qPrintable(folder.filePath(file)), qPrintable(local(file))), 0);
        scan();
        EXPECT_EQ(list->count(), 1);
        memo = list->recordingForUid(uid);
        ASSERT_TRUE(memo);
        EXPECT_EQ(memo->soundParts(), (QList{partOf(name), partOf(part)}));
        EXPECT_EQ(memo->star(), 2);
        EXPECT_EQ(memo->lastPosition(), 0.5);
        memo->bookmarks();
        settle();
        EXPECT_EQ(memo->bookmarks()->count(), 1);
        list->eraseAndRemoveRecording(memo);
        settle();
    }
}

TEST_F(RecordingListFoldersTest, SavesIntoItsOwnFileWhenAnotherHasItsName) {
    put(local(u"a.m4a"_s));
    scan();
    const auto memo = list->recordingForFileName(u"a.m4a"_s);
    ASSERT_EQ(std::rename(qPrintable(local(u"a.m4a"_s)), qPrintable(local(u"b.m4a"_s))), 0);
    saveSound(local(u"a.m4a"_s), tone({44100, 1}, 2, 880));
    // Before any scan.
    memo->setStar(1);
    ASSERT_TRUE(memo->commitSynchronously(true));
    EXPECT_EQ(memo->fileName(), u"b.m4a"_s);
    list->eraseAndRemoveRecording(memo);
    settle();
    EXPECT_FALSE(QFile::exists(local(u"b.m4a"_s)));
    scan();
    ASSERT_EQ(list->count(), 1);
    EXPECT_GT(list->recordingAtIndex(0)->duration(), 1.5);
    EXPECT_EQ(list->recordingAtIndex(0)->star(), 0);
}

TEST_F(RecordingListFoldersTest, KnowsAFileWhoseRenameWasCutOff) {
    for (const QString &name : {u"kept.m4a"_s, u"deleted.m4a"_s})
        put(local(name));
    scan();
    const auto kept = list->recordingForFileName(u"kept.m4a"_s),
               deleted = list->recordingForFileName(u"deleted.m4a"_s);
    for (const auto &memo : {kept, deleted}) {
        memo->setStar(1);
        ASSERT_TRUE(memo->commitSynchronously(true));
    }
    list->closeDatabase();
    for (const QString &name : {u"kept.m4a"_s, u"deleted.m4a"_s})
        ASSERT_TRUE(QFile::rename(local(name), local(u"new "_s + name)));
    {
        // Of an older file of this name.
        const auto database = RecordingDatabase::open(path);
        const auto rows = database->rows(false);
        for (const RecordingRow &row : rows)
            if (row.uid == kept->uid())
                EXPECT_TRUE(database->updateRow(
                    row, {}, {}, {{local(u"new kept.m4a"_s), row.uid, FileRemoval::Never}}));
    }
    list = make<RecordingListWithDBStorage>(path);
    settle();
    // Before any scan.
    list->eraseAndRemoveRecording(list->recordingForUid(deleted->uid()));
    settle();
    EXPECT_FALSE(QFile::exists(local(u"new deleted.m4a"_s)));
    scan();
    ASSERT_EQ(titles(), QStringList{u"kept"_s});
    EXPECT_EQ(list->recordingForUid(kept->uid())->fileName(), u"new kept.m4a"_s);
    EXPECT_TRUE(RecordingDatabase::open(path)->removals().isEmpty());
}

TEST_F(RecordingListFoldersTest, KeepsMemosOfAFolderThatCannotBeRead) {
    put(local(u"a.m4a"_s));
    scan();
    ASSERT_EQ(list->count(), 1);
    const QString documents = MemoFolders::documentsReferencePath(), away = documents + u".away"_s;
    ASSERT_EQ(std::rename(qPrintable(documents), qPrintable(away)), 0);
    const auto memo = list->recordingAtIndex(0);
    EXPECT_TRUE(QFile::link(u"/nowhere"_s, documents));
    EXPECT_TRUE(memo->audioFileStillExists());
    scan();
    EXPECT_EQ(list->count(), 1);
    QFile::remove(documents);
    ASSERT_EQ(std::rename(qPrintable(away), qPrintable(documents)), 0);
}

TEST_F(RecordingListFoldersTest, AnotherFolderInItsPlaceCostsNoMemo) {
    for (const QString &name : {u"a.m4a"_s, u"b.m4a"_s, u"deleted.m4a"_s})
        put(local(name));
    scan();
    const auto memo = list->recordingForFileName(u"a.m4a"_s);
    memo->setLastPosition(0.5);
    const QString documents = MemoFolders::documentsReferencePath(), away = documents + u".away"_s;
    // Beside the database, which folder it was.
    const QString note =
        GroupContainerManager::databaseURL().deletingLastPathComponent().path() + u"/MemoFolder"_s;
    const QString hiddenNote = note + u".hidden"_s;
    // What is left where a disk was mounted may have been the memo folder once.
    for (const auto &[wasMemoFolder, isNoteReadable] :
        {std::pair(false, true), {true, true}, {true, false}}) {
        if (!isNoteReadable)
            ASSERT_TRUE(QFile::rename(note, hiddenNote) && QDir().mkdir(note));
        ASSERT_EQ(std::rename(qPrintable(documents), qPrintable(away)), 0);
        ASSERT_TRUE(QDir().mkpath(documents));
        if (QFile file(local(u".Sonvera"_s)); wasMemoFolder)
            ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("another") > 0);
        put(folder.filePath(u"a.m4a"_s));
        const auto added = list->addRecordingFromURL(Url::fromFilePath(folder.filePath(u"a.m4a"_s), false));
        ASSERT_TRUE(added);
        EXPECT_EQ(added->fileName(), u"a 2.m4a"_s);
        if (const auto deleted = list->recordingForFileName(u"deleted.m4a"_s))
            list->eraseAndRemoveRecording(deleted);
        settle();
        scan();
        EXPECT_EQ(titles(), (QStringList{u"a"_s, u"a"_s, u"b"_s}));
        ASSERT_TRUE(QDir(documents).removeRecursively());
        ASSERT_EQ(std::rename(qPrintable(away), qPrintable(documents)), 0);
        if (!isNoteReadable)
            ASSERT_TRUE(QDir().rmdir(note) && QFile::rename(hiddenNote, note));
        list = nullptr;
        settle();
        list = make<RecordingListWithDBStorage>(path);
        settle();
        scan();
        EXPECT_EQ(titles(), (QStringList{u"a"_s, u"a"_s, u"b"_s}));
        EXPECT_EQ(list->recordingForFileName(u"a.m4a"_s)->lastPosition(), 0.5);
        list->eraseAndRemoveRecording(list->recordingForFileName(u"a 2.m4a"_s));
        settle();
    }
    // There, what is missing was deleted.
    ASSERT_TRUE(QFile::remove(local(u"b.m4a"_s)));
    scan();
    EXPECT_EQ(titles(), QStringList{u"a"_s});
}

TEST_F(RecordingListFoldersTest, AMemoThatWasLeavingTheTrashWaitsForItsFolder) {
    put(local(u"a.m4a"_s));
    scan();
    const Url trash = KTNSFileManagerTrash::defaultManager()->baseURL();
    const auto leave = [&](const QString &name) {
        const Url from = trash.appendingPathComponent(name), to = Url::fromFilePath(local(name), false);
        put(from.path());
        return MemoExtras::returningMemo(
            {{from, to}}, {{MemoExtras::informationKey, QVariantMap{{Recording::lastPositionKey, 0.5}}}});
    };
    // The program was killed when one had been moved, and the other not yet.
    ASSERT_TRUE(MemoExtras::keepReturning({leave(u"b.m4a"_s), leave(u"c.m4a"_s)}));
    ASSERT_TRUE(QFile::rename(trash.appendingPathComponent(u"b.m4a"_s).path(), local(u"b.m4a"_s)));
    const auto start = [&] {
        list = nullptr;
        settle();
        list = make<RecordingListWithDBStorage>(path);
        settle();
        scan();
    };
    // What is left where a disk was mounted.
    const QString documents = MemoFolders::documentsReferencePath(), away = documents + u".away"_s;
    ASSERT_EQ(std::rename(qPrintable(documents), qPrintable(away)), 0);
    ASSERT_TRUE(QDir().mkpath(documents));
    start();
    EXPECT_TRUE(QDir(documents).isEmpty());
    ASSERT_TRUE(QDir(documents).removeRecursively());
    ASSERT_EQ(std::rename(qPrintable(away), qPrintable(documents)), 0);
    start();
    for (const QString &name : {u"b.m4a"_s, u"c.m4a"_s}) {
        const auto memo = list->recordingForFileName(name);
        ASSERT_TRUE(memo);
        EXPECT_EQ(memo->lastPosition(), 0.5);
    }
}

TEST_F(RecordingListFoldersTest, DeletesSentMemosAfterTheirTimeIfNothingHasComeToThem) {
    struct Case {
        QString title;
        bool goes;
        std::function<void(const Recording::Pointer &)> change;
    };
    const QList<Case> cases{
        {u"as sent"_s, true, {}},
        {u"starred"_s, true, [](const auto &memo) { memo->setStar(2); }},
        {u"new"_s, false, [](const auto &memo) { memo->setDate(Date::now().addingSeconds(-10)); }},
        {u"unsent"_s, false, [](const auto &memo) { memo->setDownloaded(false); }},
        {u"marked by hand"_s, false,
            [](const auto &memo) {
                memo->setDownloaded(false);
                memo->setDownloaded(true);
            }},
        {u"bookmarked"_s, false, [](const auto &memo) { memo->bookmarks()->addBookmarkAtPosition(0.5); }},
        {u"transcribed"_s, false,
            [](const auto &memo) {
                memo->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
            }},
        {u"open"_s, false, [](const auto &memo) { memo->setOpen(true); }},
        {u"to remind of"_s, false,
            [](const auto &memo) { memo->setReminderDate(Date::now().addingSeconds(1000)); }},
        {u"awaited elsewhere"_s, false,
            [](const auto &memo) {
                PendingSends::write({.memo = memo->uid(), .destination = u"Another server"_s});
            }},
        {u"other sound"_s, false,
            [](const auto &memo) {
                saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 880));
                say(memo->currentURL().path(), {{u"uid"_s, memo->uid()}, {u"downloaded"_s, true}});
            }},
    };
    QStringList staying;
    for (const Case &one : cases) {
        put(local(one.title + u".m4a"_s));
        if (!one.goes)
            staying.append(one.title);
    }
    staying.sort();
    scan();
    for (const auto &recording : list->arrayCopy()) {
        recording->setDate(Date::now().addingSeconds(-1000));
        MemoWork::fileOperationQueue()->async([=] {
            recording->setSent(recording->stateOfNotes() + Recording::stateOfSound(recording->currentURL()));
            EXPECT_TRUE(recording->commitSynchronously(true));
        });
    }
    settle();
    // What was sent is known after a restart, too.
    list = nullptr;
    settle();
    list = make<RecordingListWithDBStorage>(path);
    settle();
    for (const Case &one : cases)
        if (one.change)
            one.change(list->recordingForFileName(one.title + u".m4a"_s));
    settle();
    scan();
    EXPECT_EQ(list->count(), cases.size());
    UserDefaults::setDeleteRecordingAfterSendAfter(100);
    scan();
    EXPECT_EQ(titles(), staying);
    EXPECT_FALSE(QFile::exists(local(u"as sent.m4a"_s)));
    UserDefaults::setDeleteRecordingAfterSendAfter(0);
}

TEST_F(RecordingListFoldersTest, WithoutItsDatabaseEverythingComesBackFromTheFiles) {
    put(local(u"a.m4a"_s));
    saveSound(local(u"b.wav"_s), tone({44100, 1}, 1, 440));
    saveSound(local(u"c.mp3"_s), tone({44100, 1}, 1, 440));
    // The segment's name comes first, so that it's found before its memo.
    put(local(u"0 part.m4a"_s));
    const auto partOf = [&](const QString &name) {
        return SoundPart{.file = Url::fromFilePath(local(name), false), .length = 0.5};
    };
    say(local(u"a.m4a"_s),
        {{u"uid"_s, u"A"_s}, {u"sourceFileDescriptions"_s,
                                 EditList{partOf(u"a.m4a"_s), partOf(u"0 part.m4a"_s)}.toStored({})}});
    scan();
    ASSERT_EQ(titles(), (QStringList{u"a"_s, u"b"_s, u"c"_s}));
    QImage picture(8, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const auto marked = Bookmark::bookmarkWithPosition(0.25, u"Here"_s)->bookmarkByChangingImage(picture);
    for (const auto &recording : list->arrayCopy()) {
        recording->setTitle(u"Title of "_s + recording->title());
        recording->setStar(2);
        recording->setTags(TagList::stringFromTags({u"t"_s}));
        recording->setBookmarks(BookmarkList::listWithBookmarks({marked}));
        recording->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
        MemoWork::fileOperationQueue()->async([=] { EXPECT_TRUE(recording->commitSynchronously(true)); });
    }
    settle();

    list = nullptr;
    settle();
    for (const QString &suffix : {QString(), u"-wal"_s, u"-shm"_s})
        QFile::remove(path + suffix);
    list = make<RecordingListWithDBStorage>(path);
    ASSERT_TRUE(list->isEmpty());
    scan();
    ASSERT_EQ(titles(), (QStringList{u"Title of a"_s, u"Title of b"_s, u"Title of c"_s}));
    EXPECT_EQ(list->recordingForUid(u"A"_s)->sourceFileDescriptions().size(), 2);
    for (const auto &recording : list->arrayCopy()) {
        EXPECT_EQ(recording->star(), 2);
        EXPECT_EQ(recording->tags(), u"\"t\""_s);
        recording->bookmarks();
        recording->transcription();
        settle();
        ASSERT_EQ(recording->bookmarks()->count(), 1);
        EXPECT_EQ(recording->bookmarks()->bookmarkAtIndex(0)->text(), u"Here"_s);
        EXPECT_TRUE(recording->bookmarks()->bookmarkAtIndex(0)->isImageAvailable());
        EXPECT_EQ(recording->transcription().formattedString(), u"Word"_s);
    }
    EXPECT_TRUE(TagList::sharedList()->tags().contains(u"t"_s));
}

namespace {

/// With a real folder in the cloud's place, which other programs change.
class RecordingListCloudTest : public RecordingListFoldersTest {
protected:
    void SetUp() override {
        RecordingListFoldersTest::SetUp();
        QDir().mkpath(documents);
        CloudContainer::setShared(make<CloudContainer>(Url::fromFilePath(folder.filePath(u"cloud"_s), true)));
        list->setUseiCloud(true);
        scan();
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        settle();
    }
    void TearDown() override {
        MainLoop::shared().useSystemClock();
        AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
        RecordingListFoldersTest::TearDown();
        CloudContainer::setShared(nullptr);
    }
    QString inCloud(const QString &name) const { return documents + u'/' + name; }
    /// Everything that the list was told has been done, too.
    testing::AssertionResult becomes(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 200)
                   ? testing::AssertionSuccess()
                   : testing::AssertionFailure() << qPrintable(titles().join(u", "_s));
    }
    testing::AssertionResult becomes(const QStringList &expected) {
        return becomes([&] { return titles() == expected; });
    }

    const QString documents = folder.filePath(u"cloud/Documents"_s);
};

} // namespace

TEST_F(RecordingListCloudTest, FollowsWhatOtherProgramsDoToEachFile) {
    put(inCloud(u"a.m4a"_s));
    put(inCloud(u"b.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s, u"b"_s}));
    const auto a = list->recordingForFileName(u"a.m4a"_s), b = list->recordingForFileName(u"b.m4a"_s);
    ASSERT_TRUE(becomes([&] { return b->duration() > 0 && !b->isDatabaseDirty(); }));

    ASSERT_TRUE(QFile::rename(inCloud(u"a.m4a"_s), inCloud(u"c.m4a"_s)));
    EXPECT_TRUE(becomes([&] { return a->fileName() == u"c.m4a"; }));
    saveSound(folder.filePath(u"longer.m4a"_s), tone({44100, 1}, 3, 440));
    say(folder.filePath(u"longer.m4a"_s), {{u"title"_s, u"Longer"_s}});
    ASSERT_EQ(std::rename(qPrintable(folder.filePath(u"longer.m4a"_s)), qPrintable(inCloud(u"b.m4a"_s))), 0);
    EXPECT_TRUE(becomes([&] { return b->title() == u"Longer" && b->duration() > 2.5; }));
    // One takes the other's place.
    ASSERT_EQ(std::rename(qPrintable(inCloud(u"c.m4a"_s)), qPrintable(inCloud(u"b.m4a"_s))), 0);
    EXPECT_TRUE(becomes([&] { return list->count() == 1 && b->duration() < 1.5; }));
    EXPECT_TRUE(QFile::exists(inCloud(u"b.m4a"_s)));

    ASSERT_TRUE(QFile::remove(inCloud(u"b.m4a"_s)));
    EXPECT_TRUE(becomes(QStringList()));
}

TEST_F(RecordingListCloudTest, AFileThatIsDownloadedLaterIsReadThen) {
    const timespec longAgo[2] = {{1'600'000'000, 0}, {1'600'000'000, 0}};
    const QString whole = folder.filePath(u"whole.m4a"_s), hidden = inCloud(u".new"_s);
    put(whole);
    say(whole, {{u"title"_s, u"Theirs"_s}, {u"uid"_s, u"U-1"_s}});
    ASSERT_TRUE(FileManager::defaultManager().writeFile(" ", hidden));
    for (const QString &file : {whole, hidden})
        ASSERT_EQ(::utimensat(AT_FDCWD, qPrintable(file), longAgo, 0), 0);
    ASSERT_EQ(std::rename(qPrintable(hidden), qPrintable(inCloud(u"a.m4a"_s))), 0);
    ASSERT_TRUE(becomes(QStringList{u"a"_s}));
    const auto memo = list->recordingForFileName(u"a.m4a"_s);
    memo->setStar(1);
    memo->commitSynchronously(true);
    settle();
    ASSERT_EQ(std::rename(qPrintable(whole), qPrintable(inCloud(u"a.m4a"_s))), 0);
    EXPECT_TRUE(becomes(QStringList{u"Theirs"_s}));
    EXPECT_TRUE(becomes([&] { return memo->duration() > 0 && !memo->isFileDirty(); }));
    const QVariantMap said =
        RecordingFile::recordingFileWithURL(Url::fromFilePath(inCloud(u"a.m4a"_s), false))
            ->loadMetadataAndReturnError();
    EXPECT_EQ(said.value(u"title"_s), u"Theirs"_s);
    EXPECT_EQ(said.value(u"star"_s).toInt(), 1);
    // Another device has changed it, too.
    const QString copy = u"a (conflicted copy 2026-01-05 103000)"_s;
    memo->setTitle(u"a"_s);
    memo->commitSynchronously(true);
    settle();
    ASSERT_TRUE(QFile::rename(inCloud(u"a.m4a"_s), inCloud(copy + u".m4a"_s)));
    EXPECT_TRUE(becomes(QStringList{copy}));
}

TEST_F(RecordingListCloudTest, FollowsTheLocalFolderAndOneThatIsNotThereYet) {
    list->setUseiCloud(false);
    put(local(u"a.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s}));
    const auto a = list->recordingForFileName(u"a.m4a"_s);
    ASSERT_TRUE(becomes([&] { return a->duration() > 0 && !a->isDatabaseDirty(); }));
    ASSERT_TRUE(QFile::rename(local(u"a.m4a"_s), local(u"b.m4a"_s)));
    EXPECT_TRUE(becomes([&] { return a->fileName() == u"b.m4a"; }));
    EXPECT_EQ(list->count(), 1);
    ASSERT_TRUE(QFile::remove(local(u"b.m4a"_s)));
    EXPECT_TRUE(becomes(QStringList()));

    // The first device that has an empty cloud.
    list->setUseiCloud(true);
    QDir(documents).removeRecursively();
    settle();
    QDir().mkpath(documents);
    put(inCloud(u"first.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"first"_s}));
    put(inCloud(u"second.m4a"_s));
    EXPECT_TRUE(becomes(QStringList{u"first"_s, u"second"_s}));
}

TEST_F(RecordingListCloudTest, AFileThatIsDeletedFirstAndThenReturnsKeepsItsMemo) {
    put(inCloud(u"a.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s}));
    const auto memo = list->recordingForFileName(u"a.m4a"_s);
    ASSERT_TRUE(becomes([&] { return memo->duration() > 0 && !memo->isDatabaseDirty(); }));
    settle();
    const Date later(std::round(Date::now().secondsSince2001()) + 1000);
    memo->setReminderDate(later);
    memo->setLastPosition(0.5);
    settle();
    ASSERT_TRUE(memo->commitSynchronously(true));
    // From here on, it's told by hand what happens.
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    settle();
    MainLoop::shared().useManualClock(Date::now());
    const auto tell = [&](const QString &name) {
        list->presentedItemQueue()->async(
            [this, url = Url::fromFilePath(inCloud(name), false)] { list->presentedSubitemDidChange(url); });
        list->presentedItemQueue()->drain();
        settle();
    };
    QString former = u"a.m4a"_s;
    for (const QString &name : {u"a.m4a"_s, u"b.m4a"_s}) {
        const QString copy = folder.filePath(u"copy.m4a"_s);
        ASSERT_EQ(std::rename(qPrintable(inCloud(former)), qPrintable(copy)), 0);
        tell(former);
        ASSERT_EQ(std::rename(qPrintable(copy), qPrintable(inCloud(name))), 0);
        tell(name);
        MainLoop::shared().advance(60);
        settle();
        ASSERT_EQ(list->recordingForFileName(name), memo);
        former = name;
    }
    // An editor has renamed it, written it anew and removed the renamed one.
    put(inCloud(former));
    list->presentedItemQueue()->async([this, from = Url::fromFilePath(inCloud(former), false),
                                          to = Url::fromFilePath(inCloud(u"b0.m4a"_s), false)] {
        list->presentedSubitemDidMove(from, to);
    });
    list->presentedItemQueue()->drain();
    settle();
    EXPECT_EQ(list->recordingForFileName(former), memo);
    EXPECT_EQ(list->count(), 1);
    EXPECT_EQ(memo->lastPosition(), 0.5);
    EXPECT_EQ(memo->reminderDate(), later);
    ASSERT_TRUE(QFile::remove(inCloud(former)));
    tell(former);
    MainLoop::shared().advance(60);
    settle();
    EXPECT_TRUE(list->isEmpty());
}

// Some rename its file first, and delete that in the end.
TEST_F(RecordingListCloudTest, AMemoThatAnEditorSavesAnewKeepsItsNotes) {
    for (const bool isInCloud : {true, false}) {
        SCOPED_TRACE(isInCloud);
        list->setUseiCloud(isInCloud);
        const auto place = [&](const QString &name) { return isInCloud ? inCloud(name) : local(name); };
        put(place(u"Talk.m4a"_s));
        ASSERT_TRUE(becomes(QStringList{u"Talk"_s}));
        const auto memo = list->arrayCopy().value(0);
        ASSERT_TRUE(becomes([&] { return memo->duration() > 0 && !memo->isDatabaseDirty(); }));
        settle();
        mark(memo);
        const QString longer = folder.filePath(u"longer.m4a"_s);
        saveSound(longer, tone({44100, 1}, 3, 440));
        ASSERT_TRUE(QFile::rename(place(u"Talk.m4a"_s), place(u"Talk0.m4a"_s)));
        QFile whole(longer), file(place(u"Talk.m4a"_s));
        ASSERT_TRUE(whole.open(QFile::ReadOnly) && file.open(QFile::WriteOnly));
        file.write(whole.read(whole.size() / 2));
        file.flush();
        // Whatever is told of this one was told of those before.
        put(place(u"Next.m4a"_s));
        ASSERT_TRUE(becomes(QStringList{u"Next"_s, u"Talk"_s}));
        memo->setStar(3);
        EXPECT_FALSE(memo->commitSynchronously(true));
        scan();
        EXPECT_EQ(titles(), (QStringList{u"Next"_s, u"Talk"_s}));
        file.write(whole.readAll());
        file.close();
        ASSERT_TRUE(QFile::remove(place(u"Talk0.m4a"_s)));
        ASSERT_TRUE(becomes([&] { return memo->duration() > 2.5; }));
        scan();
        EXPECT_EQ(titles(), (QStringList{u"Next"_s, u"Talk"_s}));
        EXPECT_EQ(list->recordingForFileName(u"Talk.m4a"_s), memo);
        EXPECT_EQ(memo->star(), 3);
        EXPECT_EQ(memo->bookmarks()->count(), 1);
        for (const auto &one : list->arrayCopy())
            list->eraseAndRemoveRecording(one);
        settle();
    }
}

TEST_F(RecordingListCloudTest, MemosWhoseFilesSwapNamesAtOnceKeepTheirNotes) {
    put(inCloud(u"a.m4a"_s));
    saveSound(sound, tone({44100, 1}, 3, 440));
    put(inCloud(u"b.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s, u"b"_s}));
    const auto a = list->recordingForFileName(u"a.m4a"_s), b = list->recordingForFileName(u"b.m4a"_s);
    ASSERT_TRUE(becomes([&] { return a->duration() > 0 && b->duration() > 0 && !b->isDatabaseDirty(); }));
    settle();
    mark(a);
    settle();
    // All is done before anything is told.
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    settle();
    const QStringList names{u"a.m4a"_s, u"c.m4a"_s, u"b.m4a"_s, u"a.m4a"_s, u"c.m4a"_s, u"b.m4a"_s};
    for (qsizetype at = 0; at < names.size(); at += 2)
        ASSERT_TRUE(QFile::rename(inCloud(names[at]), inCloud(names[at + 1])));
    for (qsizetype at = 0; at < names.size(); at += 2)
        list->presentedItemQueue()->async([this, from = Url::fromFilePath(inCloud(names[at]), false),
                                              to = Url::fromFilePath(inCloud(names[at + 1]), false)] {
            list->presentedSubitemDidMove(from, to);
        });
    list->presentedItemQueue()->drain();
    settle();
    EXPECT_EQ(list->recordingForFileName(u"b.m4a"_s), a);
    EXPECT_EQ(list->recordingForFileName(u"a.m4a"_s), b);
    EXPECT_EQ(a->star(), 2);
    EXPECT_EQ(b->star(), 0);
    EXPECT_LT(a->duration(), 1.5);
    EXPECT_GT(b->duration(), 2.5);
}

TEST_F(RecordingListCloudTest, FollowsFiveHundredFilesAtOnce) {
    constexpr int count = 500;
    const auto name = [&](const char *form, int number) { return inCloud(QString::asprintf(form, number)); };
    const auto allHave = [&](const std::function<bool(const Recording &)> &condition) {
        const auto memos = list->arrayCopy();
        return memos.size() == count &&
               std::all_of(memos.begin(), memos.end(), [&](const auto &memo) { return condition(*memo); });
    };
    for (int i = 0; i < count; ++i)
        put(name("%03d.m4a", i));
    ASSERT_TRUE(becomes([&] { return allHave([](const Recording &memo) { return memo.duration() > 0; }); }));
    const auto before = list->arrayCopy();
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(QFile::rename(name("%03d.m4a", i), name("new %03d.m4a", i)));
    EXPECT_TRUE(becomes(
        [&] { return allHave([](const Recording &memo) { return memo.fileName().startsWith(u"new "); }); }));
    settle();
    EXPECT_EQ(QSet(before.begin(), before.end())
                  .intersect([&] {
                      const auto now = list->arrayCopy();
                      return QSet(now.begin(), now.end());
                  }())
                  .size(),
        count);
    saveSound(sound, tone({44100, 1}, 2, 440));
    for (int i = 0; i < count; ++i)
        put(name("new %03d.m4a", i));
    EXPECT_TRUE(
        becomes([&] { return allHave([](const Recording &memo) { return memo.duration() > 1.5; }); }));
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(QFile::remove(name("new %03d.m4a", i)));
    EXPECT_TRUE(becomes(QStringList()));
}

TEST_F(RecordingListCloudTest, AnEmptyMountPointIsNoEmptyCloud) {
    put(inCloud(u"a.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s}));
    settle();
    const QString away = folder.filePath(u"away"_s);
    ASSERT_TRUE(QDir().rename(documents, away));
    scan();
    EXPECT_EQ(list->count(), 1);
    ASSERT_TRUE(QDir().mkpath(documents));
    scan();
    EXPECT_EQ(list->count(), 1);
    ASSERT_TRUE(QDir(documents).removeRecursively() && QDir().rename(away, documents));
    ASSERT_TRUE(QFile::remove(inCloud(u"a.m4a"_s)));
    EXPECT_TRUE(becomes(QStringList()));
}

TEST_F(RecordingListCloudTest, GoesOnOnceTheFolderIsMounted) {
    put(inCloud(u"a.m4a"_s));
    ASSERT_TRUE(becomes(QStringList{u"a"_s}));
    settle();
    MainLoop::shared().useManualClock();
    const QString cloud = folder.filePath(u"cloud"_s), away = folder.filePath(u"away"_s);
    ASSERT_TRUE(QDir().rename(cloud, away) && QDir().mkpath(cloud));
    // As at a start: nothing is watched there.
    AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
    settle();
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    settle();
    list->recordingAtIndex(0)->setTitle(u"New"_s);
    list->recordingAtIndex(0)->commitSynchronously(false);
    settle();
    // No folder changes when a disk covers it.
    ASSERT_TRUE(QDir().rename(cloud, folder.filePath(u"covered"_s)) && QDir().rename(away, cloud));
    put(inCloud(u"b.m4a"_s));
    for (int look = 0; look < 2; ++look) {
        MainLoop::shared().advance(20);
        settle();
    }
    EXPECT_EQ(titles(), (QStringList{u"New"_s, u"b"_s}));
    EXPECT_TRUE(QFile::exists(inCloud(u"New.m4a"_s)));
}

namespace {

class RefusingCloud : public CloudContainer {
public:
    bool setUbiquitous(bool ubiquitous, const Url &item, const Url &destination, Error *error,
        const std::shared_ptr<FilePresenter> &presenter) override {
        if (item.lastPathComponent() == refused)
            return fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace));
        if (std::exchange(isCancelled, false))
            for (const auto &progress : KTNSProgress::progressesWithTag(0, false))
                progress->cancel();
        return CloudContainer::setUbiquitous(ubiquitous, item, destination, error, presenter);
    }
    QString refused;
    /// With the first memo.
    bool isCancelled = false;
};

} // namespace

TEST_F(RecordingListCloudTest, MovesAllMemosOrNone) {
    const auto cloud = make<RefusingCloud>(Url::fromFilePath(folder.filePath(u"cloud"_s), true));
    CloudContainer::setShared(cloud);
    list->setUseiCloud(false);
    for (const QString &name : {u"a.m4a"_s, u"b.m4a"_s})
        put(local(name));
    scan();
    ASSERT_EQ(list->count(), 2);
    cloud->refused = list->arrayCopy().last()->fileName();
    auto progress = list->setRecordingsAreUbiquitous(true);
    settle();
    EXPECT_EQ(progress->error().code(), CocoaError::FileWriteOutOfSpace);
    EXPECT_TRUE(QFile::exists(local(u"a.m4a"_s)) && QFile::exists(local(u"b.m4a"_s)));
    scan();
    EXPECT_EQ(titles(), (QStringList{u"a"_s, u"b"_s}));

    cloud->refused.clear();
    cloud->isCancelled = true;
    progress = list->setRecordingsAreUbiquitous(true);
    settle();
    EXPECT_TRUE(progress->error().isCancelled());
    EXPECT_TRUE(QFile::exists(local(u"a.m4a"_s)) && QFile::exists(local(u"b.m4a"_s)));

    progress = list->setRecordingsAreUbiquitous(true);
    settle();
    EXPECT_TRUE(progress->isComplete());
    EXPECT_TRUE(QFile::exists(inCloud(u"a.m4a"_s)) && !QFile::exists(local(u"a.m4a"_s)));
    std::optional<bool> hasMemos;
    RecordingList::requestHasUbiquitousRecordingsWithHandler([&](bool answer) { hasMemos = answer; });
    settle();
    EXPECT_EQ(hasMemos, true);

    progress = list->removeUbiquitousRecordingsWithoutDeletingFiles();
    settle();
    EXPECT_TRUE(list->isEmpty());
    EXPECT_TRUE(QFile::exists(inCloud(u"a.m4a"_s)) && QFile::exists(inCloud(u"b.m4a"_s)));
}

TEST_F(RecordingListCloudTest, TakesNothingFromOtherDevicesWhenItsMemosMoveBack) {
    const auto cloud = make<RefusingCloud>(Url::fromFilePath(folder.filePath(u"cloud"_s), true));
    CloudContainer::setShared(cloud);
    list->setUseiCloud(false);
    for (const QString &name : {u"a.m4a"_s, u"b.m4a"_s, u"c.m4a"_s})
        put(local(name));
    scan();
    // Another device began with the same backup.
    for (const auto &memo : list->arrayCopy()) {
        ASSERT_TRUE(memo->commitSynchronously(true));
        if (memo->fileName() != u"c.m4a")
            ASSERT_TRUE(QFile::copy(local(memo->fileName()), inCloud(memo->fileName())));
    }
    const auto areInCloud = [&] {
        return QFile::exists(inCloud(u"a.m4a"_s)) && QFile::exists(inCloud(u"b.m4a"_s));
    };
    const auto areHere = [&] { return QFile::exists(local(u"a.m4a"_s)) && QFile::exists(local(u"b.m4a"_s)); };
    cloud->refused = u"c.m4a"_s;
    auto progress = list->setRecordingsAreUbiquitous(true);
    settle();
    EXPECT_TRUE(progress->error());
    EXPECT_TRUE(areInCloud());
    EXPECT_TRUE(areHere());

    cloud->refused.clear();
    progress = list->setRecordingsAreUbiquitous(true);
    settle();
    EXPECT_TRUE(progress->isComplete());
    list->setUseiCloud(true);
    scan();
    EXPECT_EQ(titles(), (QStringList{u"a"_s, u"b"_s, u"c"_s}));
    EXPECT_TRUE(areInCloud());
    EXPECT_FALSE(QFile::exists(local(u"a.m4a"_s)) || QFile::exists(local(u"b.m4a"_s)));
}
