// Labels: threads
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"

#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Recording/FinishedRecording.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"

#include <QBuffer>
#include <QDir>
#include <QImage>

#include <sys/mount.h>

using Mode = RecordingAudioManager::Mode;

class RecordingAudioManagerTest : public CoordinatorTest {
protected:
    void scan() {
        list->updateAndAddRecordingsForReferenceLocations();
        RecordingList::listOperationQueue()->drain();
        finishWork();
    }
};

namespace {
/// The place of a take is noted only when the test lets it.
struct DiskSlowAtNotes : FileWrites {
    int rename(const char *from, const char *to, unsigned flags) override {
        if (strstr(to, "/Takes/"))
            mayNote.wait(60);
        return FileWrites::rename(from, to, flags);
    }
    Semaphore mayNote;
};
} // namespace

TEST_F(RecordingAudioManagerTest, PlacesTakes) {
    struct Take {
        double tone, seconds;
        std::optional<double> position = {};
        bool inserts = false, isStopped = false;
    };
    const struct {
        const char *name;
        QList<Take> takes;
        QList<Stretch> sound;
        int segments;
    } cases[] = {
        {"goes on after a pause", {{300, 2}, {500, 2}}, {{300, 2}, {500, 2}}, 0},
        {"opens a new file after a stop", {{300, 2, {}, false, true}, {500, 2}}, {{300, 2}, {500, 2}}, 2},
        {"inserts", {{300, 4}, {500, 2, 1, true}}, {{300, 1}, {500, 2}, {300, 3}}, 3},
        {"overwrites", {{300, 4}, {500, 2, 1}}, {{300, 1}, {500, 2}, {300, 1}}, 3},
        {"overwrites beyond the end", {{300, 4}, {500, 3, 2}}, {{300, 2}, {500, 3}}, 2},
        {"appends where the end was chosen", {{300, 2}, {500, 2, 1.95}}, {{300, 2}, {500, 2}}, 0},
        {"overwrites the last half second", {{300, 2}, {500, 2, 1.5}}, {{300, 1.5}, {500, 2}}, 2},
        {"appends after an insertion", {{300, 4}, {500, 2, 1, true}, {700, 2, 6}},
            {{300, 1}, {500, 2}, {300, 3}, {700, 2}}, 4},
        {"goes on overwriting just before the end", {{300, 4}, {500, 2.5, 1}, {700, 2}},
            {{300, 1}, {500, 2.5}, {700, 2}}, 3},
        {"goes on inserting just before the end", {{300, 4}, {500, 2, 3.5, true}, {700, 2, {}, true}},
            {{300, 3.5}, {500, 2}, {700, 2}, {300, 0.5}}, 4},
    };
    for (const auto &[name, takes, sound, segments] : cases) {
        SCOPED_TRACE(name);
        const auto memo = newMemo();
        load(memo, Mode::RecordingMode);
        for (const Take &take : takes) {
            if (take.position)
                coordinator->setPosition(*take.position);
            coordinator->setInserting(take.inserts);
            record(take.tone, take.seconds);
            if (take.isStopped)
                coordinator->stop();
        }
        coordinator->stop();
        finishWork();
        EXPECT_EQ(memo->sourceFileDescriptions().size(), segments);
        expectSound(*memo, sound);
        EXPECT_THAT(errors, testing::IsEmpty());
    }
}

TEST_F(RecordingAudioManagerTest, RecordsMoreSoundAsTheMemoHasIt) {
    const struct {
        double rate;
        int wav, m4a;
    } cases[] = {{22050, 22050, 22050}, {24000, 24000, 24000}, {32000, 32000, 32000}, {44100, 44100, 44100},
        {48000, 48000, 48000}, {50000, 50000, 48000}, {88200, 88200, 88200}, {96000, 96000, 96000}};
    for (const auto &[rate, wav, m4a] : cases) {
        for (const auto &[format, expected] : {std::pair(u"wav"_s, wav), {u"m4a"_s, m4a}}) {
            SCOPED_TRACE(testing::Message() << qPrintable(format) << " of " << rate << " Hz");
            UserDefaults::setCompressNewRecordings(format == u"m4a");
            const auto memo = newMemo(u"Memo"_s, format);
            memo->setSampleRate(rate);
            load(memo, Mode::RecordingMode);
            record(300, 1);
            // The next take gets a file of its own.
            coordinator->stop();
            finishWork();
            record(500, 1);
            coordinator->stop();
            finishWork();
            expectSound(*memo, {{300, 1}, {500, 1}});
            const QList<SoundPart> parts = memo->soundParts();
            ASSERT_EQ(parts.size(), 2);
            for (const SoundPart &part : parts)
                EXPECT_EQ(AudioFileReader::open(part.file.path())->format().sampleRate, expected);
        }
    }
}

TEST_F(RecordingAudioManagerTest, PlaysAndMoves) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 5);
    coordinator->setRecording(memo);
    EXPECT_FALSE(coordinator->start()) << "still loading";
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    EXPECT_LT(coordinator->position(), 0.2) << "a finished memo starts over";
    advance(2);
    EXPECT_NEAR(coordinator->position(), 2, 0.2);
    coordinator->pause();
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_NEAR(coordinator->position(), 2, 0.2);
    coordinator->setPosition(-3);
    EXPECT_EQ(coordinator->position(), 0);
    coordinator->setPosition(4);
    EXPECT_TRUE(coordinator->start());
    advance(2);
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_NEAR(coordinator->position(), 5, 0.1);
}

TEST_F(RecordingAudioManagerTest, SplitsLongTakes) {
    UserDefaults::setAutoSplitRecordingTime(3);
    const auto memo = newMemo(u"Room 12"_s);
    memo->setTags(u"tag"_s);
    load(memo, Mode::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    for (const int count : {1, 2}) {
        advance(3.5);
        ASSERT_TRUE(wait([&] { return splits.size() == count; }));
    }
    advance(1);
    coordinator->stop();
    finishWork();
    EXPECT_EQ(coordinator->recording(), splits.last());
    double length = 0;
    int number = 0;
    for (const auto &part : QList<Recording::Pointer>{memo} + splits) {
        EXPECT_EQ(part->title(), u"Room 12 %1"_s.arg(++number));
        EXPECT_TRUE(part == memo || part->fileName().startsWith(part->title() + u'.'))
            << qPrintable(part->fileName());
        EXPECT_EQ(part->tags(), u"tag"_s);
        EXPECT_EQ(part->sampleRate(), 44100);
        EXPECT_TRUE(list->containsObject(variantOf(part)));
        length += expectSound(*part, {{440, 0}});
    }
    EXPECT_NEAR(length, 8, 0.05) << "nothing is lost between them";
    EXPECT_FALSE(memo->isOpen()) << "it may go when it's sent";
    EXPECT_TRUE(splits.last()->isOpen());

    // More of it than fits: the next memo begins with its first word.
    load(memo, Mode::RecordingMode);
    frequency = 700;
    EXPECT_FALSE(coordinator->start()) << "the memo is being made";
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(1);
    coordinator->stop();
    finishWork();
    ASSERT_EQ(splits.size(), 3);
    EXPECT_EQ(coordinator->recording(), splits.last());
    expectSound(*splits.last(), {{700, 1}});

    // A take that is put into a long memo belongs there.
    load(memo, Mode::RecordingMode);
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    record(500, 5);
    finishWork();
    EXPECT_EQ(splits.size(), 3);
    EXPECT_EQ(coordinator->recording(), memo);
}

TEST_F(RecordingAudioManagerTest, GoesOnInANewMemoBeforeOneIsTooLongForItsFile) {
    const struct {
        /// Less than a full file.
        double secondsLeft;
        bool splits, joins;
    } cases[] = {{200, false, true}, {180.5, true, true}, {-10, true, false}};
    for (const auto &[secondsLeft, splits, joins] : cases) {
        SCOPED_TRACE(secondsLeft);
        this->splits.clear();
        const auto memo = newMemo(u"Day"_s);
        load(memo, Mode::RecordingMode);
        record(300, 1);
        coordinator->stop();
        finishWork();
        const double length = mostSecondsOfJoinedTakes(*memo) - secondsLeft;
        EXPECT_NEAR(length, 13.3 * 3600, 300);
        memo->setSourceFileDescriptions({{.file = memo->currentURL(), .length = length}});
        EXPECT_EQ(canJoinTakes(*memo), joins);
        load(memo, Mode::RecordingMode);
        coordinator->setPosition(length);
        coordinator->start();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
        if (splits)
            EXPECT_TRUE(wait([&] { return this->splits.size() == 1; }));
        coordinator->stop();
        finishWork();
        EXPECT_EQ(this->splits.size(), splits);
    }
}

TEST_F(RecordingAudioManagerTest, SplitsATakeLaterWhenTheNextFileCannotBeOpened) {
    struct LockedDisk final : FileWrites {
        LockedDisk() { replace(this); }
        ~LockedDisk() override { withdraw(); }
        int open(const char *path, int flags, mode_t mode) override {
            if (!strstr(path, "Long 2.wav"))
                return FileWrites::open(path, flags, mode);
            EXPECT_FALSE(MainLoop::shared().isMainThread()) << "it would wait for a slow disk";
            ++refusals;
            errno = EIO;
            return -1;
        }
        std::atomic<int> refusals = 0;
    };
    UserDefaults::setAutoSplitRecordingTime(3);
    const auto memo = newMemo(u"Long"_s);
    load(memo, Mode::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    {
        LockedDisk disk;
        advance(3.5);
        ASSERT_TRUE(wait([&] { return disk.refusals > 0; }));
    }
    advance(10);
    finishWork();
    EXPECT_TRUE(coordinator->isTaking());
    EXPECT_THAT(splits, testing::IsEmpty()) << "not tried at every moment";
    advance(51);
    ASSERT_TRUE(wait([&] { return splits.size() == 1; }));
    advance(1);
    coordinator->stop();
    finishWork();
    EXPECT_GT(expectSound(*memo, {{440, 0}}), 60);
    expectSound(*splits.first(), {{440, 0}});
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, PutsBookmarksOfASplitTakeIntoItsFiles) {
    UserDefaults::setCompressNewRecordings(true);
    UserDefaults::setAutoSplitRecordingTime(3);
    const auto memo = newMemo(u"Memo"_s, u"m4a"_s);
    load(memo, Mode::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    advance(1);
    coordinator->addBookmarkWithOffset(0);
    advance(2.5);
    ASSERT_TRUE(wait([&] { return splits.size() == 1; }));
    coordinator->addBookmarkWithOffset(0);
    advance(1);
    coordinator->stop();
    for (const auto &part : {memo, splits.first()}) {
        EXPECT_TRUE(wait([&] {
            finishWork();
            return !part->areBookmarksDirty();
        }));
        const auto saved =
            RecordingFile::recordingFileWithURL(part->currentURL())->loadBookmarksAndReturnError();
        EXPECT_TRUE(saved && saved->count() == 1) << qPrintable(part->title());
    }
}

TEST_F(RecordingAudioManagerTest, GoesOnAfterAnInterruptionUnlessTheUserSaysOtherwise) {
    const auto memo = newMemo(), other = newMemo(u"Other"_s);
    const struct {
        const char *name;
        std::function<void()> does;
        bool resumes;
    } cases[] = {
        {"nothing", [] {}, true},
        {"pause", [&] { coordinator->pause(); }, false},
        {"stop", [&] { coordinator->stop(); }, false},
        {"another memo", [&] { coordinator->setRecording(other, Mode::RecordingMode); }, false},
    };
    for (const Mode mode : {Mode::RecordingMode, Mode::PlayingMode}) {
        for (const auto &[name, does, resumes] : cases) {
            SCOPED_TRACE(name);
            load(memo, mode);
            ASSERT_TRUE(coordinator->start());
            advance(1);
            devices->interrupt();
            MainLoop::shared().advance(0.1);
            EXPECT_FALSE(coordinator->isRunning());
            does();
            devices->endInterruption(true);
            MainLoop::shared().advance(0.1);
            EXPECT_EQ(coordinator->isRunning(), resumes);
            coordinator->stop();
            finishWork();
        }
    }
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, LetsGoOfAFileThatNobodyWantsAnyMoreWithoutTheMainLoop) {
    const auto finishLoading = [] {
        DispatchQueue::global()->drain();
        MemoWork::fileOperationQueue()->drain();
        // What had to wait for the file is saved there.
        DispatchQueue::global()->drain();
    };
    for (const bool isLoaded : {false, true}) {
        const auto memo = newMemo();
        coordinator->setRecording(memo, Mode::RecordingMode);
        if (isLoaded)
            finishLoading();
        coordinator->setRecording(nullptr);
        finishLoading();
        EXPECT_TRUE(memo->fileLock()->takeIfFree()) << "loaded before: " << isLoaded;
    }
}

TEST_F(RecordingAudioManagerTest, TellsWhyItCantRecord) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    devices->setRecordPermission(RecordPermission::Denied);
    EXPECT_FALSE(coordinator->start());
    devices->setRecordPermission(RecordPermission::Granted);
    record(300, 3);
    coordinator->stop();
    devices->refuse(SimulatedAudioDevices::Operation::Open, Error::posix(EIO));
    EXPECT_FALSE(coordinator->start());
    ASSERT_EQ(errors.size(), 2);
    EXPECT_EQ(errorTitles, QStringList(2, u"Can’t record"_s));
    EXPECT_TRUE(
        errors[0].is(KTAVAudioRecorderErrorDomain, int(KTAVAudioRecorderError::RecordPermissionRefused)));
    EXPECT_TRUE(errors[1] == Error::posix(EIO));
    devices->refuse(SimulatedAudioDevices::Operation::Open, {});
    finishWork();
    expectSound(*memo, {{300, 3}});
    record(500, 2);
    coordinator->stop();
    finishWork();
    expectSound(*memo, {{300, 3}, {500, 2}});
    list->eraseAndRemoveRecording(memo);
    EXPECT_FALSE(coordinator->start()) << "nobody would ever find the take";
    EXPECT_EQ(errors.size(), 3);
}

TEST_F(RecordingAudioManagerTest, TellsWhoRecordsWhileTheDiskWithTheMemosIsAway) {
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    const auto presenter = qScopeGuard([] { UserAlert::presenter() = {}; });
    ASSERT_TRUE(MemoFolders::claimLocalFolder());
    const QString mark = MemoFolders::absoluteFilePathFor(u".Sonvera"_s), elsewhere = mark + u'x';
    for (const bool isAway : {false, true}) {
        if (isAway)
            ASSERT_TRUE(QFile::rename(mark, elsewhere));
        load(newMemo(), Mode::RecordingMode);
        record(300, 1);
        EXPECT_EQ(alerts.size(), isAway);
        coordinator->stop();
        finishWork();
    }
    EXPECT_TRUE(QFile::rename(elsewhere, mark));
    // It was there all the time.
    const QDir folder(MemoFolders::documentsReferencePath());
    const QStringList files = folder.entryList(QDir::Files);
    scan();
    EXPECT_EQ(folder.entryList(QDir::Files), files);
}

TEST_F(RecordingAudioManagerTest, BringsWhatWasRecordedWhileTheDiskWithTheMemosWasAwayToThatDisk) {
    ASSERT_TRUE(MemoFolders::claimLocalFolder());
    const QString folder = MemoFolders::documentsReferencePath(), mark = folder + u"/.Sonvera"_s,
                  markOfDisk = folder + u"/../mark"_s;
    ASSERT_TRUE(QFile::rename(mark, markOfDisk));
    const auto connect = [&] {
        return ::mount("none", folder.toUtf8().constData(), "tmpfs", 0, "size=8m") == 0 &&
               QFile::copy(markOfDisk, mark);
    };
    const auto disconnect = qScopeGuard([&] {
        ::umount2(folder.toUtf8().constData(), MNT_DETACH);
        QFile::rename(markOfDisk, mark);
    });
    const auto former = newMemo(), latest = newMemo(), deleted = newMemo();
    for (const auto &memo : {former, deleted, latest}) {
        load(memo, Mode::RecordingMode);
        ASSERT_TRUE(coordinator->start());
        advance(1);
        if (memo == latest && !connect())
            GTEST_SKIP() << "No right to mount";
        coordinator->stop();
        finishWork();
        if (memo == deleted)
            list->eraseAndRemoveRecording(memo);
    }
    // Nobody has noticed yet that it's back.
    load(former, Mode::RecordingMode);
    record(300, 1);
    load(former, Mode::PlayingMode);
    former->convertSourceFileDescriptionsToFileWithExtension(u"wav"_s);
    ASSERT_TRUE(wait([&] { return !former->convertionProgress(); }));
    scan();
    EXPECT_THAT(list->arrayCopy(), testing::UnorderedElementsAre(former, latest));
    expectSound(*former, {{440, 1}, {300, 1}});
    expectSound(*latest, {{440, 1}});
}

TEST_F(RecordingAudioManagerTest, LeavesNothingOfATakeThatDidntBegin) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        SCOPED_TRACE(qPrintable(format));
        UserDefaults::setCompressNewRecordings(format == u"m4a");
        const auto memo = newMemo(u"Memo"_s, format);
        load(memo, Mode::RecordingMode);
        record(300, 3);
        coordinator->stop();
        finishWork();
        const QStringList files = QDir(MemoFolders::localReferenceURL().path()).entryList(QDir::Files);
        for (const double position : {1.0, 3.0}) {
            coordinator->setPosition(position);
            devices->refuse(SimulatedAudioDevices::Operation::Open, Error::posix(EIO));
            EXPECT_FALSE(coordinator->start());
            devices->refuse(SimulatedAudioDevices::Operation::Open, {});
            EXPECT_EQ(errors.size(), 1);
            errors.clear();
            finishWork();
            EXPECT_EQ(QDir(MemoFolders::localReferenceURL().path()).entryList(QDir::Files), files);
            EXPECT_LE(memo->sourceFileDescriptions().size(), 1);
            expectSound(*memo, {{300, 3}});
        }
    }
}

TEST_F(RecordingAudioManagerTest, RecordsOnceWhenTheUserEndsAnInterruption) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 3);
    ASSERT_TRUE(coordinator->start());
    advance(1);
    devices->interrupt();
    MainLoop::shared().advance(0.1);
    devices->endInterruption(false);
    MainLoop::shared().advance(0.1);
    ASSERT_FALSE(coordinator->isRunning());
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    record(500, 2);
    coordinator->stop();
    finishWork();
    EXPECT_EQ(memo->sourceFileDescriptions().size(), 3);
    expectSound(*memo, {{300, 1}, {500, 2}, {300, 0}});
}

TEST_F(RecordingAudioManagerTest, PutsEveryBackupIntoTheTrash) {
    UserDefaults::setCompressNewRecordings(true);
    UserDefaults::setTrashcanEnabled(true);
    UserDefaults::setAutoSplitRecordingTime(3);
    load(newMemo(u"Long"_s, u"m4a"_s), Mode::RecordingMode);
    ASSERT_TRUE(coordinator->start());
    advance(3.5);
    ASSERT_TRUE(wait([&] { return splits.size() == 1; }));
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const auto files = [&] { return QDir(trash->baseURL().path()).entryList({u"Long*"_s}, QDir::Files); };
    const auto known = [&] {
        QStringList names;
        for (const QVariant &item : trash->recentList()->sortedItems())
            if (item.toString().startsWith(u"Long"))
                names.append(item.toString());
        names.sort();
        return names;
    };
    ASSERT_TRUE(wait([&] { return files().size() == 2; }));
    EXPECT_TRUE(wait([&] { return known() == QStringList(u"Long.wav"_s); }))
        << "the second one is still being written";
    advance(1);
    coordinator->stop();
    EXPECT_TRUE(wait([&] { return known() == files(); }));
}

TEST_F(RecordingAudioManagerTest, KeepsWhatWasRecordedWhenSomethingFails) {
    std::unique_ptr<FailingFileWrites> full;
    const struct {
        const char *name;
        std::function<void()> happens;
    } cases[] = {
        {"full disk", [&] { full = std::make_unique<FailingFileWrites>(1); }},
        {"device", [&] { devices->failStreams(Error::posix(EIO)); }},
    };
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        UserDefaults::setCompressNewRecordings(format == u"m4a");
        for (const auto &[name, happens] : cases) {
            SCOPED_TRACE(qPrintable(name + format));
            const auto memo = newMemo(u"Memo"_s, format);
            load(memo, Mode::RecordingMode);
            record(300, 3);
            coordinator->setPosition(1);
            coordinator->setInserting(true);
            frequency = 500;
            ASSERT_TRUE(coordinator->start());
            advance(3);
            happens();
            MainLoop::shared().advance(0.3);
            ASSERT_TRUE(wait([&] { return !coordinator->isRunning(); }));
            EXPECT_EQ(errors.size(), 1);
            errors.clear();
            MainLoop::shared().advance(0.3);
            finishWork();
            FileWrites::replace(nullptr);
            // It stays: a file may still be on its way to the disk.
            (void)full.release();
            // What the recorder couldn't finish, the next load does.
            load(memo, Mode::PlayingMode);
            finishWork();
            EXPECT_GT(expectSound(*memo, {{300, 1}, {500, 0}, {300, 2}}), 2);
        }
    }
}

TEST_F(RecordingAudioManagerTest, RecordsOnWhileTheDiskClosesEarlierTakes) {
    struct SlowDisk final : FileWrites {
        /// The last thing that happens to a new M4A file.
        int truncate(int file, off_t size) override {
            EXPECT_FALSE(MainLoop::shared().isMainThread());
            mayClose.wait(60);
            mayClose.signal();
            return FileWrites::truncate(file, size);
        }
        int sync(int file) override {
            const QString path = QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(file));
            const std::lock_guard lock(mutex);
            if (failing.isEmpty() || !path.endsWith(failing))
                return FileWrites::sync(file);
            errno = EIO;
            return -1;
        }
        Semaphore mayClose;
        std::mutex mutex;
        QString failing;
    };
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    UserDefaults::setCompressNewRecordings(true);
    const auto memo = newMemo(u"Memo"_s, u"m4a"_s);
    load(memo, Mode::RecordingMode);
    {
        // It stays: a file may still be on its way to it at the end.
        SlowDisk &disk = *new SlowDisk;
        FileWrites::replace(&disk);
        for (const double tone : {300, 500}) {
            record(tone, 2);
            const std::lock_guard lock(disk.mutex);
            if (tone == 500)
                disk.failing = memo->soundParts()[1].file.lastPathComponent();
            coordinator->stop();
        }
        frequency = 700;
        ASSERT_TRUE(coordinator->start());
        advance(1);
        EXPECT_FALSE(TakeNotes::areAllClosed());
        EXPECT_THAT(alerts, testing::IsEmpty());
        disk.mayClose.signal();
        EXPECT_TRUE(wait([&] { return alerts == QStringList{u"“Memo” may be damaged"_s}; }));
        EXPECT_TRUE(coordinator->isRunning());
        advance(1);
        // Whoever wants to hear it waits for what is still being closed.
        load(memo, Mode::PlayingMode);
        EXPECT_NEAR(coordinator->duration(), 6, 0.05);
        finishWork();
        FileWrites::replace(nullptr);
    }
    UserAlert::presenter() = nullptr;
    expectSound(*memo, {{300, 2}, {500, 2}, {700, 2}});
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, WaitsForTheDiskWhenTheProgramEnds) {
    struct SlowDisk final : FileWrites {
        int truncate(int file, off_t size) override {
            mayClose.wait();
            mayClose.signal();
            return FileWrites::truncate(file, size);
        }
        Semaphore mayClose;
    };
    const auto memo = newMemo(u"Memo"_s, u"m4a"_s);
    load(memo, Mode::RecordingMode);
    // It stays: a file may still be on its way to it at the end.
    SlowDisk &disk = *new SlowDisk;
    FileWrites::replace(&disk);
    record(300, 2);
    // Another memo is looked at when the end comes.
    load(newMemo(u"Other"_s), Mode::PlayingMode);
    EXPECT_FALSE(TakeNotes::areAllClosed());
    MainLoop::shared().post([&] { disk.mayClose.signal(); });
    NotificationCenter::defaultCenter().post(AppLifecycle::willTerminate);
    EXPECT_TRUE(TakeNotes::areAllClosed());
    EXPECT_TRUE(RecorderClosing::areAllClosed());
    FileWrites::replace(nullptr);
    finishWork();
    expectSound(*memo, {{300, 2}});
}

// Such as on a disk that was full when it began.
TEST_F(RecordingAudioManagerTest, KeepsANewMemoWhoseTakeIsNotOnRecordAfterACrash) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        SCOPED_TRACE(qPrintable(format));
        UserDefaults::setCompressNewRecordings(format == u"m4a");
        const auto memo = newMemo(u"Memo"_s, format);
        load(memo, Mode::RecordingMode);
        ASSERT_TRUE(coordinator->start());
        advance(2);
        const QString path = memo->currentURL().path(), cutOff = path + u".cut"_s;
        ASSERT_TRUE(QFile::copy(path, cutOff));
        coordinator->setRecording(nullptr);
        finishWork();
        ASSERT_TRUE(QFile::remove(path) && QFile::rename(cutOff, path));
        memo->setDuration(0);
        const QVariantMap asMade{{u"title"_s, memo->title()}, {u"tags"_s, QString()}, {u"star"_s, false}};
        WorkNotes(u"New Memos"_s, u".plist"_s).write(memo->uid(), asMade, WorkNotes::Outlives::Program);
        coordinator->setRecordingList(list);
        finishWork();
        EXPECT_FALSE(memo->isDeleted());
        EXPECT_TRUE(QFile::exists(path));
    }
}

TEST_F(RecordingAudioManagerTest, WaitsForNoOtherMemoThatACrashHasLeft) {
    struct SlowDisk final : FileWrites {
        ~SlowDisk() override {
            mayRepair.signal();
            withdraw();
        }
        ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
            if (QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(file)).contains(u"/Long")) {
                mayRepair.wait();
                mayRepair.signal();
            }
            return FileWrites::writeAt(file, data, size, offset);
        }
        Semaphore mayRepair;
    };
    QList<Recording::Pointer> memos;
    for (const QString &title : {u"Long"_s, u"Short"_s}) {
        const auto memo = newMemo(title);
        memos << memo;
        load(memo, Mode::RecordingMode);
        frequency = 300;
        ASSERT_TRUE(coordinator->start());
        advance(2);
        // What a crash would leave now.
        const QString path = memo->currentURL().path(), cutOff = path + u".cut"_s;
        ASSERT_TRUE(QFile::copy(path, cutOff));
        coordinator->setRecording(nullptr);
        finishWork();
        ASSERT_TRUE(QFile::remove(path) && QFile::rename(cutOff, path));
        const RecordingTake take = {.identifier = title,
            .date = Date::now(),
            .recordingUid = memo->uid(),
            .fileName = memo->fileName(),
            .isOwnFile = true};
        TakeNotes::write(memo, take);
        TakeNotes::leave(take);
    }
    SlowDisk disk;
    FileWrites::replace(&disk);
    coordinator->setRecordingList(list);
    load(memos[1], Mode::PlayingMode);
    expectSound(*memos[1], {{300, 0}});
    const auto memo = newMemo(u"New"_s);
    load(memo, Mode::RecordingMode);
    record(500, 2);
    // Whoever wants the long one has to wait.
    coordinator->setRecording(memos[0], Mode::PlayingMode);
    EXPECT_FALSE(MainLoop::shared().runUntil([&] { return coordinator->isReadyToStart(); }, 0.2));
    disk.mayRepair.signal();
    EXPECT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    finishWork();
    EXPECT_EQ(QDir(Containers::library() + u"/Takes"_s).entryList(QDir::Files), QStringList());
    EXPECT_GT(expectSound(*memos[0], {{300, 0}}), 1.5);
    expectSound(*memo, {{500, 2}});
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, GoesOnInASecondFileWhenOneIsNearlyFull) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 4);
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    const auto bookmark = memo->bookmarks()->addBookmarkAtPosition(2);
    ASSERT_TRUE(coordinator->start());
    for (int i = 0; i < 2; ++i) {
        advance(2);
        goOnInSecondFile(*memo);
    }
    advance(2);
    coordinator->stop();
    finishWork();
    EXPECT_EQ(memo->sourceFileDescriptions().size(), 5);
    EXPECT_NEAR(expectSound(*memo, {{300, 1}, {300, 0}, {300, 3}}), 6, 0.02);
    EXPECT_NEAR(memo->bookmarks()->bookmarkAtIndex(0)->position(), 8, 0.02);
}

// Killed in between, the take would become a memo of its own.
TEST_F(RecordingAudioManagerTest, MakesATakesFileOnlyWhenItsPlaceIsNoted) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 4);
    coordinator->stop();
    finishWork();
    // It stays: a file may still be on its way to it at the end.
    DiskSlowAtNotes &disk = *new DiskSlowAtNotes;
    FileWrites::replace(&disk);
    const QDir folder(MemoFolders::localReferenceURL().path());
    const auto filesOfMemo = [&] { return folder.entryList({u"Memo*"_s}, QDir::Files).size(); };
    const qsizetype before = filesOfMemo();
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    frequency = 500;
    ASSERT_TRUE(coordinator->start());
    MainLoop::shared().advance(2);
    EXPECT_EQ(filesOfMemo(), before);
    disk.mayNote.signal();
    ASSERT_TRUE(wait([&] { return coordinator->position() > 2.8; }));
    EXPECT_EQ(filesOfMemo(), before + 1);

    goOnInSecondFile(*memo);
    MainLoop::shared().advance(2);
    EXPECT_EQ(filesOfMemo(), before + 1);
    for (int i = 0; i < 10; ++i)
        disk.mayNote.signal();
    ASSERT_TRUE(wait([&] { return coordinator->position() > 4.8; }));
    EXPECT_EQ(filesOfMemo(), before + 2);
    coordinator->stop();
    finishWork();
    FileWrites::replace(nullptr);
    expectSound(*memo, {{300, 1}, {500, 4}, {300, 3}});
}

// Nothing has taken the place of what it was to replace.
TEST_F(RecordingAudioManagerTest, ATakeWhoseFileCantBeMadeReplacesNothing) {
    struct FullDisk final : DiskSlowAtNotes {
        bool hasRoom(int file) const {
            const QString path = QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(file));
            if (!isFull || !path.startsWith(MemoFolders::localReferenceURL().path()))
                return true;
            errno = ENOSPC;
            return false;
        }
        ssize_t write(int file, const void *data, size_t size) override {
            return hasRoom(file) ? FileWrites::write(file, data, size) : -1;
        }
        ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
            return hasRoom(file) ? FileWrites::writeAt(file, data, size, offset) : -1;
        }
        std::atomic<bool> isFull = false;
    };
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        for (const auto &[stopsAtOnce, isFull] : {std::pair(false, true), {true, true}, {true, false}}) {
            SCOPED_TRACE(testing::Message() << qPrintable(format) << stopsAtOnce << isFull);
            UserDefaults::setCompressNewRecordings(format == u"m4a");
            const auto memo = newMemo(u"Memo"_s, format);
            load(memo, Mode::RecordingMode);
            record(300, 3);
            coordinator->setPosition(1);
            record(400, 1);
            coordinator->stop();
            finishWork();
            // It stays: a file may still be on its way to it at the end.
            FullDisk &disk = *new FullDisk;
            disk.isFull = isFull;
            FileWrites::replace(&disk);
            coordinator->setPosition(0.5);
            frequency = 500;
            ASSERT_TRUE(coordinator->start());
            MainLoop::shared().advance(2);
            if (stopsAtOnce)
                coordinator->stop();
            for (int i = 0; i < 20; ++i)
                disk.mayNote.signal();
            ASSERT_TRUE(wait([&] { return !coordinator->isRunning(); }));
            finishWork();
            // Only loading the memo anew finds out what there is of it.
            const double end = isFull ? 0.5 : 2.5;
            EXPECT_TRUE(wait([&] { return std::abs(coordinator->position() - end) < 0.1; }));
            disk.isFull = false;
            FileWrites::replace(nullptr);
            load(memo, Mode::PlayingMode);
            finishWork();
            if (isFull)
                expectSound(*memo, {{300, 1}, {400, 1}, {300, 1}});
            else
                expectSound(*memo, {{300, 0.5}, {500, 2}, {300, 0.5}});
        }
    }
}

TEST_F(RecordingAudioManagerTest, WhatFollowsATakeMovesBackWithItsLostEnd) {
    for (const bool inserts : {true, false}) {
        SCOPED_TRACE(inserts);
        const auto memo = newMemo();
        load(memo, Mode::RecordingMode);
        record(300, 8);
        const auto bookmark = memo->bookmarks()->addBookmarkAtPosition(7);
        coordinator->setPosition(1);
        coordinator->setInserting(inserts);
        record(500, 4);
        coordinator->stop();
        finishWork();
        const double duration = memo->duration(), position = inserts ? 11 : 7;
        const QList<SoundPart> parts = memo->soundParts();
        // The memo's own file may have lost its end, too.
        placeTake(memo, {.fileName = memo->fileName(), .isOwnFile = true}, 7.5);
        EXPECT_NEAR(memo->duration(), duration - 0.5, 0.001);
        const RecordingTake take{.fileName = parts[1].file.lastPathComponent(),
            .isInserting = inserts,
            .bookmarksToMove = {bookmark->uid()},
            .positionOfFile = 1};
        for (const double rest : {2.5, 0.0}) {
            placeTake(memo, take, rest);
            MainLoop::shared().runPending();
            EXPECT_NEAR(memo->duration(), duration - 0.5 - 4 + rest, 0.001);
            EXPECT_NEAR(memo->bookmarks()->bookmarkAtIndex(0)->position(), position - 4 + rest, 0.001);
        }
        // It's somewhere else, and may come back.
        placeTake(memo, {.fileName = memo->fileName(), .isOwnFile = true}, 0);
        EXPECT_NEAR(memo->duration(), duration - 0.5 - 4, 0.001);
        finishWork();
    }
}

TEST_F(RecordingAudioManagerTest, GoesFromBookmarkToBookmarkAndFromMemoToMemo) {
    list->setRecordingsSortingType(1);
    const auto first = newMemo(u"1"_s), second = newMemo(u"2"_s);
    for (const auto &memo : {second, first}) {
        load(memo, Mode::RecordingMode);
        record(300, 10);
    }
    coordinator->setRecording(nullptr);
    coordinator->next();
    EXPECT_EQ(coordinator->recording(), first);
    coordinator->setRecording(nullptr);
    coordinator->previous();
    EXPECT_EQ(coordinator->recording(), second);

    load(first, Mode::PlayingMode);
    coordinator->setPosition(3);
    EXPECT_EQ(coordinator->addBookmarkWithOffset(0)->position(), 3);
    EXPECT_EQ(coordinator->addBookmarkWithOffset(5)->position(), 0);
    coordinator->setPosition(6);
    coordinator->addBookmarkWithOffset(0);
    coordinator->setPosition(8);
    ASSERT_TRUE(coordinator->start());
    advance(0.5);
    coordinator->previous();
    advance(0.3);
    coordinator->previous();
    EXPECT_NEAR(coordinator->position(), 3, 0.1) << "not the same one again";
    coordinator->next();
    EXPECT_NEAR(coordinator->position(), 6, 0.1);
    coordinator->next();
    EXPECT_EQ(coordinator->recording(), second);
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); })) << "as the one before did";
    coordinator->previous();
    EXPECT_EQ(coordinator->recording(), first) << "less than a second into a memo";
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));

    EXPECT_TRUE(coordinator->setSpeedMultiplier(2));
    advance(2);
    EXPECT_NEAR(coordinator->position(), 4, 0.6);
    // Stands between them, and has no sound.
    newMemo(u"1 b"_s);
    const struct {
        RecordingAudioManager::ActionAtPlaybackEnd action;
        Recording::Pointer from, to;
        bool runs;
    } ends[] = {
        {RecordingAudioManager::DoNothing, first, first, false},
        {RecordingAudioManager::RepeatMemo, first, first, true},
        {RecordingAudioManager::PlayNextMemo, first, second, true},
        {RecordingAudioManager::PlayNextMemo, second, second, false},
        {RecordingAudioManager::PlayPreviousMemo, second, first, true},
    };
    for (const auto &[action, from, to, runs] : ends) {
        SCOPED_TRACE(action);
        load(from, Mode::PlayingMode);
        EXPECT_EQ(coordinator->speedMultiplier(), 1);
        coordinator->setActionAtPlaybackEnd(action);
        coordinator->setPosition(9.5);
        ASSERT_TRUE(coordinator->start());
        ASSERT_TRUE(wait([&] {
            MainLoop::shared().advance(0.04);
            return !coordinator->isRunning() || coordinator->position() < 9;
        }));
        if (runs)
            EXPECT_TRUE(wait([&] { return coordinator->isRunning(); }));
        EXPECT_EQ(coordinator->isRunning(), runs);
        EXPECT_EQ(coordinator->recording(), to);
    }
}

TEST_F(RecordingAudioManagerTest, GetsAlongWithAConversionOfTheMemo) {
    for (const Mode mode : {Mode::RecordingMode, Mode::PlayingMode}) {
        SCOPED_TRACE(mode);
        const auto memo = newMemo();
        load(memo, Mode::RecordingMode);
        for (const double tone : {300, 500}) {
            record(tone, 3);
            coordinator->stop();
        }
        finishWork();
        ASSERT_EQ(memo->sourceFileDescriptions().size(), 2);
        if (mode == Mode::PlayingMode) {
            load(memo, mode);
            ASSERT_TRUE(coordinator->start());
            advance(1);
        }
        memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
        if (mode == Mode::RecordingMode) {
            EXPECT_FALSE(coordinator->start());
            ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
            frequency = 700;
            advance(2);
            coordinator->stop();
            finishWork();
            expectSound(*memo, {{300, 3}, {500, 3}, {700, 2}});
        } else {
            ASSERT_TRUE(wait([&] { return !memo->containsSourceFileDescriptions(); }));
            finishWork();
            // Half of what plays has gone, and is found again in the new file.
            EXPECT_TRUE(wait([&] {
                MainLoop::shared().advance(0.1);
                return coordinator->position() > 5.9;
            }));
        }
        EXPECT_THAT(errors, testing::IsEmpty());
    }
}

TEST_F(RecordingAudioManagerTest, ATakeMakesNoSoundLouderThatCameFromElsewhere) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        const auto memo = newMemo(u"Memo"_s, format);
        makeSoundFile(memo->currentURL().path(), 4);
        memo->setDuration(4);
        load(memo, Mode::RecordingMode);
        coordinator->setPosition(1);
        coordinator->setInserting(true);
        record(500, 2);
        EXPECT_GT(memo->volume(), 0);
        coordinator->stop();
        finishWork();
        memo->convertSourceFileDescriptionsToFileWithExtension(format);
        finishWork();
        EXPECT_FALSE(memo->containsSourceFileDescriptions());
        EXPECT_EQ(memo->volume(), 0);
    }
}

TEST_F(RecordingAudioManagerTest, RecordingMoreLeavesSoftSoundSoftInTheFile) {
    UserDefaults::setNormalizeVolumeFilterEnabled(true);
    const auto loudness = std::make_shared<double>(0);
    devices->setGenerator([this, loudness, place = qint64(0)](
                              float *samples, qint64 frames, qint64, AudioFormat format) mutable {
        for (qint64 frame = 0; frame < frames; ++frame, ++place) {
            const double turns = frequency * double(place) / format.sampleRate;
            std::fill_n(samples + frame * format.channels, format.channels,
                float(*loudness * std::sin(2 * std::numbers::pi * turns)));
        }
    });
    const auto memo = newMemo(u"Memo"_s, u"m4a"_s);
    const auto recordMore = [&](double tone, double level) {
        *loudness = level;
        load(memo, Mode::RecordingMode);
        record(tone, 3);
        coordinator->stop();
        finishWork();
        memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
        finishWork();
        ASSERT_FALSE(memo->containsSourceFileDescriptions());
    };
    recordMore(300, 0.02);
    const double soft = memo->volume();
    EXPECT_GT(soft, 0);
    for (const auto &[tone, level] : {std::pair(500., 0.4), {700., 0.1}}) {
        recordMore(tone, level);
        const auto file = AudioFileReader::open(memo->currentURL().path());
        ASSERT_TRUE(file);
        const AudioBuffer sound = readAll(*file);
        EXPECT_NEAR(strength(sound, 300, 44100, 44100), 0.02, 0.004);
        EXPECT_NEAR(strength(sound, 500, 4 * 44100, 44100), 0.4, 0.04);
        EXPECT_GT(memo->volume(), soft) << "playing evens it out";
        EXPECT_EQ(memo->volumeBoostPosition(), 0);
    }
    // As earlier versions have left it.
    memo->setVolume(0);
    const double former = memo->duration();
    recordMore(900, 0.1);
    EXPECT_GT(memo->volume(), 0);
    EXPECT_NEAR(double(memo->volumeBoostPosition()), former * 44100, 4410) << "what was boosted stays so";
    UserDefaults::setNormalizeVolumeFilterEnabled(false);
}

TEST_F(RecordingAudioManagerTest, PlaysAMemoThatWaitsInAConversion) {
    const auto memo = newMemo(), other = newMemo();
    for (const auto &one : {other, memo}) {
        load(one, Mode::RecordingMode);
        record(300, 3);
        coordinator->stop();
        finishWork();
    }
    coordinator->setRecording(nullptr);
    MemoFileAccess writer = other->coordinateWritingURLError();
    ASSERT_TRUE(memo->mergeRecordingDescriptions(
        {{memo}, {other}}, {.format = u"m4a"_s, .recordingOwnsFiles = true}));
    coordinator->setRecording(memo);
    coordinator->start();
    EXPECT_TRUE(wait([&] { return coordinator->isRunning(); }));

    // A new copy has nothing yet.
    const auto copy =
        list->addRecordingMergingRecordingDescriptions({{other}}, {.format = u"wav"_s}, u"Copy"_s);
    coordinator->setRecording(copy);
    coordinator->start();
    writer = {};
    EXPECT_TRUE(wait([&] { return coordinator->isRunning(); }));
    finishWork();
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, PlaysWhatIsLeftAndTellsWhatIsMissing) {
    const auto memo = newMemo();
    load(memo, Mode::PlayingMode);
    EXPECT_THAT(errors, testing::IsEmpty()) << "a new memo is nothing to complain of";
    EXPECT_FALSE(coordinator->start());
    ASSERT_TRUE(wait([&] { return !errors.isEmpty(); }));
    load(memo, Mode::RecordingMode);
    for (const double tone : {300, 500}) {
        record(tone, 3);
        coordinator->stop();
    }
    finishWork();
    ASSERT_TRUE(QFile::remove(memo->currentURL().path()));
    load(memo, Mode::PlayingMode);
    ASSERT_TRUE(coordinator->start());
    EXPECT_NEAR(coordinator->duration(), 3, 0.1);
    EXPECT_EQ(errors.size(), 2);
}

// Such as by a program that syncs: what it adds is played, and what is recorded here follows it.
TEST_F(RecordingAudioManagerTest, KeepsWhatAnotherProgramAddsToTheFile) {
    for (const QString &moment : {u"before loading"_s, u"before the take"_s, u"during the take"_s,
             u"after a pause"_s, u"after the take"_s}) {
        SCOPED_TRACE(qPrintable(moment));
        const auto memo = newMemo(u"Memo"_s, u"m4a"_s);
        load(memo, Mode::RecordingMode);
        record(300, 2);
        coordinator->stop();
        finishWork();
        ASSERT_TRUE(wait([&] { return !memo->isFileDirty(); }));
        const auto replaceFile = [&](const QString &now) {
            if (now != moment)
                return;
            QTemporaryDir folder;
            const Url theirs = Url::fromFilePath(folder.filePath(u"theirs.m4a"_s), false);
            saveSound(theirs.path(), tone({44100, 1}, 6, 500));
            ASSERT_TRUE(RecordingFile::recordingFileWithURL(theirs)->saveMetadata(
                {{u"uid"_s, memo->uid()}, {u"title"_s, u"Theirs "_s + moment}}));
            const QString hidden = memo->currentURL().deletingLastPathComponent().path() + u"/.theirs"_s;
            ASSERT_TRUE(QFile::copy(theirs.path(), hidden));
            ASSERT_EQ(std::rename(qPrintable(hidden), qPrintable(memo->currentURL().path())), 0);
        };
        replaceFile(u"before loading"_s);
        load(memo, Mode::RecordingMode);
        replaceFile(u"before the take"_s);
        frequency = 700;
        ASSERT_TRUE(coordinator->start());
        advance(1);
        replaceFile(u"during the take"_s);
        const double mark = memo->sourceFileDescriptions().duration() + 1.5;
        memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(mark, u"here"_s)));
        advance(1);
        coordinator->pause();
        finishWork();
        replaceFile(u"after a pause"_s);
        record(700, 1);
        coordinator->setRecording(nullptr);
        finishWork();
        replaceFile(u"after the take"_s);
        memo->convertSourceFileDescriptionsToFileWithExtension(u"m4a"_s);
        ASSERT_TRUE(wait([&] { return !memo->containsSourceFileDescriptions(); }));
        finishWork();
        expectSound(*memo, {{500, 6}, {700, 3}});
        EXPECT_EQ(memo->title(), u"Theirs "_s + moment);
        ASSERT_EQ(memo->bookmarks()->count(), 1);
        EXPECT_NEAR(memo->bookmarks()->bookmarks()[0]->position(), 7.5, 0.01);
        list->eraseAndRemoveRecording(memo);
        finishWork();
    }
    EXPECT_THAT(errors, testing::IsEmpty());
}

TEST_F(RecordingAudioManagerTest, LeavesNoSecondCopyOfPicturesThatWereAddedToATake) {
    QBuffer jpeg;
    ASSERT_TRUE(jpeg.open(QBuffer::WriteOnly) && QImage(8, 8, QImage::Format_RGB32).save(&jpeg, "JPG"));
    const QByteArray picture = jpeg.data();
    const auto pictures = [] { return QDir(Bookmark::absoluteImagesFilePath()).entryList(QDir::Files); };
    for (const QString &format : {u"m4a"_s, u"wav"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const QStringList before = pictures();
        UserDefaults::setCompressNewRecordings(format == u"m4a");
        const auto memo = newMemo(u"Memo"_s, format);
        load(memo, Mode::RecordingMode);
        ASSERT_TRUE(coordinator->start());
        advance(2);
        memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(1, u"here"_s, picture)));
        WorkNotes::queue()->drain();
        EXPECT_EQ(pictures().size(), before.size() + 1);
        advance(1);
        coordinator->stop();
        finishWork();
        EXPECT_EQ(pictures(), before) << "the memo's file has it";

        // It moves with its sound.
        load(memo, Mode::RecordingMode);
        coordinator->setPosition(0.5);
        coordinator->setInserting(true);
        record(500, 1);
        coordinator->stop();
        finishWork();
        ASSERT_EQ(memo->bookmarks()->count(), 1);
        EXPECT_NEAR(memo->bookmarks()->bookmarkAtIndex(0)->position(), 2, 0.05);
        EXPECT_EQ(memo->bookmarks()->bookmarkAtIndex(0)->imageData(), picture);
        EXPECT_EQ(pictures(), before);
    }
}

TEST_F(RecordingAudioManagerTest, KeepsWhatIsRecordedIntoAFileThatOthersDeleteOrReplace) {
    // A scan would find those of other tests.
    for (const QFileInfo &file : QDir(MemoFolders::documentsReferencePath()).entryInfoList(QDir::Files))
        ASSERT_TRUE(QFile::remove(file.filePath()));
    for (const QString &format : {u"wav"_s, u"m4a"_s})
        for (const bool isReplaced : {false, true}) {
            SCOPED_TRACE(qPrintable(format + (isReplaced ? u" replaced"_s : u" deleted"_s)));
            const auto memo = newMemo(u"Lost"_s, format);
            const QString path = memo->currentURL().path();
            load(memo, Mode::RecordingMode);
            frequency = 700;
            ASSERT_TRUE(coordinator->start());
            advance(2);
            ASSERT_TRUE(QFile::remove(path));
            if (isReplaced)
                saveSound(path, tone({44100, 1}, 1, 500));
            // Longer than the list waits for files that return.
            advance(8);
            coordinator->setRecording(nullptr);
            finishWork();
            if (isReplaced)
                list->updateAndAddRecordingsForReferenceLocations();
            const auto longest = [&] {
                const auto memos = list->arrayCopy();
                return *std::ranges::max_element(memos, {}, [](const auto &one) { return one->duration(); });
            };
            ASSERT_TRUE(wait([&] { return list->count() == 1 + isReplaced && longest()->duration() > 9; }));
            finishWork();
            expectSound(*longest(), {{700, 10}});
            list->eraseAndRemoveRecordings(list->arrayCopy());
            finishWork();
        }
}
