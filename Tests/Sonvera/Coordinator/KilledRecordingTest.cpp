/*
 * Checks what is left of a recording when the program is killed in the middle of it. A test starts
 * this same program again as a child, passing a home folder and a step through the environment.
 * The child runs the disabled test, which records up to the moment the step names and ends by
 * SIGKILL, so nothing is tidied up. The parent then opens the same home as the next start would,
 * lets the unfinished takes be completed, and compares the memos with the tones that were
 * recorded.
 */
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileWrites.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/SoundFiles.h"

#include <QDir>
#include <QProcess>

#include <csignal>
#include <random>
#include <unistd.h>

using Mode = RecordingAudioManager::Mode;

namespace {
// Read by the child; runUntilKilled() sets both.
constexpr const char *homeVariable = "KILLED_PROGRAM_HOME", *stepVariable = "KILLED_PROGRAM_STEP";

// Runs while the argument for CoordinatorTest is worked out, so the home is in place before the
// list opens its database there.
QString useHome(const QString &home) {
    qputenv("SONVERA_HOME", home.toUtf8());
    Containers::reset();
    // As before any memos are loaded.
    TakeNotes::keepFilesFromScans();
    return home + u"/memos.sql"_s;
}

QString notes() {
    return Containers::library() + u"/Takes"_s;
}
QString formerNotes() {
    return Containers::library() + u"/Former takes"_s;
}
} // namespace

class KilledRecording : public CoordinatorTest {
protected:
    // Without the variable it is an ordinary fixture with a new database; the child gets its home
    // from the parent this way.
    explicit KilledRecording(const QString &home = qEnvironmentVariable(homeVariable))
        : CoordinatorTest(home.isEmpty() ? QString() : useHome(home)) {}
};

/// The program that is killed: records four seconds of 300 Hz, then four others.
TEST_F(KilledRecording, DISABLED_Records) {
    // The step is a name, a space and a file format, such as "insert-and-go-on m4a". Names are
    // compared by how they start, so "insert" covers that one too.
    const QString step = qEnvironmentVariable(stepVariable);
    UserDefaults::setCompressNewRecordings(step.endsWith(u"m4a"));
    // Unlike record(), this leaves the take running, so that the kill can hit it.
    const auto go = [&](double tone, double seconds) {
        frequency = tone;
        ASSERT_TRUE(coordinator->start());
        advance(seconds);
    };
    // Both steps leave a memo without any sound worth keeping, and the parent expects none: "open"
    // ends before the start, "begin" right after it.
    if (step.startsWith(u"open") || step.startsWith(u"begin")) {
        make<RecordingSession>(coordinator)->beginNew();
        ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
        if (step.startsWith(u"begin"))
            ASSERT_TRUE(coordinator->start());
        // What is noted must be by now.
        ::kill(::getpid(), SIGKILL);
    }
    if (step.startsWith(u"sounds")) {
        // Each sound becomes a memo. "sounds" makes two, "sounds-wait" ends while waiting for the
        // second, and "sounds-on" goes on until the parent kills it.
        giveEachSoundAMemo();
        const auto session = make<RecordingSession>(coordinator);
        // Silence, so that the starter waits until a tone is turned on.
        frequency = 0;
        session->beginNew();
        session->record();
        const bool goesOn = step.startsWith(u"sounds-on");
        const int sounds = goesOn ? 1000 : 2;
        for (int sound = 0; sound < sounds; ++sound) {
            using State = TakeStarter::State;
            frequency = 0;
            ASSERT_TRUE(advanceUntil([&] { return session->starter()->state() == State::WaitsForSound; }));
            // Tells the parent that the sound before, if any, has ended. Standard error isn't held
            // back in a buffer, so the word arrives before the program can be killed.
            std::fputs("waits\n", stderr);
            if (sound == 1 && step.startsWith(u"sounds-wait"))
                break;
            MainLoop::shared().advance(1);
            frequency = 300;
            ASSERT_TRUE(advanceUntil([&] { return session->starter()->state() == State::Recording; }));
            // It may be on the disk before any sound, and a memo stays for a bookmark alone.
            if (!goesOn)
                coordinator->recording()->bookmarks()->addBookmarkAtPosition(3);
            // Far more than the silence around it.
            advance(15);
        }
        // The notes are on the disk by now, whereas other unfinished work is lost.
        WorkNotes::queue()->drain();
        ::kill(::getpid(), SIGKILL);
    }
    if (step.startsWith(u"away")) {
        // The disk with the memos has a mark; without it, they lie where it's mounted.
        ASSERT_TRUE(MemoFolders::claimLocalFolder());
        // The parent puts the mark back where the memos belong, as if the disk had returned.
        ASSERT_TRUE(QFile::rename(Containers::documents() + u"/.Sonvera"_s, Containers::home() + u"/mark"_s));
    }
    // The part after the space, which is the format.
    const auto memo = newMemo(u"Memo"_s, step.section(u' ', 1));
    load(memo, Mode::RecordingMode);
    if (step.startsWith(u"record") || step.startsWith(u"away")) {
        go(300, 3);
        QImage picture(8, 8, QImage::Format_RGB32);
        picture.fill(Qt::white);
        // The picture goes in at position 1 and is saved. Then the bookmark is replaced by one
        // with the same identifier and picture, but at 3 and with text, and the parent must find
        // this later one.
        const auto first = Bookmark::bookmarkWithPosition(1, {})->bookmarkByChangingImage(picture);
        memo->bookmarks()->addObject(variantOf(first));
        // What is typed later counts, however soon the program ends.
        advance(4);
        WorkNotes::queue()->drain();
        MemoWork::fileOperationQueue()->drain();
        const auto last = Bookmark::bookmarkWithPosition(3, u"typed"_s, {}, first->uid());
        last->setImageFileName(first->imageFileName());
        memo->bookmarks()->replaceObjectAtIndex(0, variantOf(last));
        advance(1);
    } else if (step.startsWith(u"split")) {
        // The limit is reached in the step of 1 second below. The notes are copied before that,
        // while the first take still runs under its old name.
        UserDefaults::setAutoSplitRecordingTime(3);
        go(300, 3);
        memo->bookmarks()->addBookmarkAtPosition(1);
        WorkNotes::queue()->drain();
        outputOf(u"cp"_s, {u"-r"_s, notes(), formerNotes()});
        advance(1);
        ASSERT_TRUE(wait([&] { return splits.size() == 1; }));
        // A slow machine would begin a third memo.
        UserDefaults::setAutoSplitRecordingTime(0);
        // Both memos now have one bookmark at 1, which is what the parent looks for in each.
        splits.first()->bookmarks()->addBookmarkAtPosition(1);
        advance(2);
        // The first memo's file has its new name, and nothing else was saved.
        finishWork();
        // Puts the former notes back over the present ones, so the next start reads notes that are
        // older than the file's new name.
        outputOf(u"cp"_s, {u"-r"_s, formerNotes() + u"/."_s, notes()});
    } else if (step.startsWith(u"close")) {
        // The first take's file never learns its size.
        struct StuckDisk final : FileWrites {
            ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
                // Small writes near the front are those that fill in the header: 4 bytes at offset
                // 40 wait forever, 4096 bytes at 0 go through. The thread that closes the file
                // hangs there, while new sound is still written.
                constexpr off_t Header = 64;
                if (offset < Header && size <= 8)
                    Semaphore().wait();
                return FileWrites::writeAt(file, data, size, offset);
            }
        };
        record(300, 4);
        memo->bookmarks()->addBookmarkAtPosition(3);
        // In place before the stop, since closing the take is what must get stuck. The next take
        // then follows at 4 seconds.
        FileWrites::replace(new StuckDisk);
        coordinator->stop();
        go(500, 4);
    } else {
        // From here on the steps share 4 seconds of 300 Hz with a bookmark at 3, saved, and differ
        // in where the 500 Hz go. "append" goes on at the end. The others go back to 1, so
        // "overwrite" leaves 1 second of 300 Hz and "insert" has the other 3 seconds after the new
        // sound.
        record(300, 4);
        memo->bookmarks()->addBookmarkAtPosition(3);
        memo->commit();
        if (!step.startsWith(u"append"))
            coordinator->stop();
        // The first take is completely saved, so just the second one is at stake.
        finishWork();
        coordinator->setInserting(step.startsWith(u"insert"));
        if (!step.startsWith(u"append"))
            coordinator->setPosition(1);
        go(500, 4);
        if (step.contains(u"go-on")) {
            goOnInSecondFile(*memo);
            advance(2);
        }
        if (step.startsWith(u"pause"))
            coordinator->pause();
        if (step.startsWith(u"stop"))
            coordinator->stop();
    }
    // The notes of what is being done are given a moment, not that of the next save.
    WorkNotes::queue()->drain();
    ::kill(::getpid(), SIGKILL);
}

namespace {
/// It ends itself, or `ends` does it.
void runUntilKilled(
    const QString &home, const QString &step, const std::function<void(QProcess &)> &ends = {}) {
    QProcess program;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromLatin1(homeVariable), home);
    environment.insert(QString::fromLatin1(stepVariable), step);
    program.setProcessEnvironment(environment);
    // Starts the very program that is running, with a filter that picks the disabled test alone.
    program.start(QFile::symLinkTarget(u"/proc/self/exe"_s),
        {u"--gtest_filter=*DISABLED_Records"_s, u"--gtest_also_run_disabled_tests"_s});
    if (ends)
        ends(program);
    // Waits without a limit, as compressing and simulated time may be slow.
    ASSERT_TRUE(program.waitForFinished(-1));
    // Death by a signal counts as a crash. If a check in the child fails before the kill, it exits
    // normally, which is noticed here and shown with its output.
    ASSERT_EQ(program.exitStatus(), QProcess::CrashExit) << program.readAll().constData();
}

/// The next start.
class Next : public KilledRecording {
public:
    // Made by hand within another test: constructing it is the start of the program, destroying it
    // is its regular end. The empty TestBody() allows that, and the using lines open up the
    // helpers.
    explicit Next(const QString &home)
        : KilledRecording(home) {}
    void TestBody() override {}
    using CoordinatorTest::expectSound;
    using CoordinatorTest::finishWork;
    using CoordinatorTest::list;
    using CoordinatorTest::Stretch;
    using CoordinatorTest::wait;
};
} // namespace

// The first test of this program: the trash stays where it was when it was first asked for.
TEST(KilledProgram, SaysWhereSoundIsThatNeverReachedItsDisk) {
    const QTemporaryDir home;
    ASSERT_NO_FATAL_FAILURE(runUntilKilled(home.path(), u"record m4a"_s));
    // As after a stick was pulled out.
    ASSERT_TRUE(QFile::resize(home.filePath(u"Documents/Memo.m4a"_s), 0));
    QStringList alerts;
    // Set before the next start, as the alert may come while takes are being finished. It refers
    // to the local list and is therefore taken away again at the end.
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.message; };
    Next next(home.path());
    next.finishWork();
    EXPECT_EQ(alerts, QStringList(u"The trash has a copy of it."_s));
    UserAlert::presenter() = nullptr;
}

TEST(KilledProgram, KeepsWhatWasRecorded) {
    // No stretches mean that no memo may be left. A stretch of 0 seconds takes what the others
    // leave, since it isn't known to the fraction of a second how much sound reached the disk.
    const struct {
        QString step;
        QList<Next::Stretch> sound;
        // Sound inserted at 1 pushes the bookmark at 3 back by its own length: 4 seconds more put
        // it at 7.
        bool movesBookmark = false;
        /// The program was killed before it had saved the memo's row.
        bool lacksRow = false;
    } cases[] = {
        {u"open"_s, {}},
        {u"begin"_s, {}},
        {u"record"_s, {{300, 0}}},
        {u"append"_s, {{300, 4}, {500, 0}}},
        {u"overwrite"_s, {{300, 1}, {500, 0}}},
        {u"insert"_s, {{300, 1}, {500, 0}, {300, 3}}, true},
        {u"insert"_s, {{300, 1}, {500, 0}, {300, 3}}, true, true},
        {u"insert-and-go-on"_s, {{300, 1}, {500, 0}, {300, 3}}, true},
        {u"overwrite-and-go-on"_s, {{300, 1}, {500, 0}}},
        {u"append"_s, {{300, 4}, {500, 0}}, false, true},
        {u"pause"_s, {{300, 1}, {500, 0}}},
        {u"stop"_s, {{300, 1}, {500, 0}}},
        {u"split"_s, {{300, 0}}},
        {u"split"_s, {{300, 0}}, false, true},
        {u"close"_s, {{300, 4}, {500, 0}}},
        {u"sounds"_s, {{300, 0}}},
        {u"sounds-wait"_s, {{300, 0}}},
    };
    for (const auto &[step, sound, movesBookmark, lacksRow] : cases) {
        for (const QString &format : {u"wav"_s, u"m4a"_s}) {
            SCOPED_TRACE(qPrintable(step + u' ' + format));
            const QTemporaryDir home;
            ASSERT_NO_FATAL_FAILURE(runUntilKilled(home.path(), step + u' ' + format));
            // Turns the row back into what it was before the second take: no list of files, at
            // most 4 seconds and the former file name. The notes alone must then lead to the
            // sound.
            if (lacksRow)
                outputOf(u"sqlite3"_s,
                    {home.filePath(u"memos.sql"_s), u"UPDATE recordings SET sourceFileDescriptions=NULL, "
                                                    "playTime=min(playTime,4), fileName="
                                                    "replace(fileName,'Memo 1.','Memo.')"_s});

            // Declared after the home and so closed before its folder is removed.
            Next next(home.path());
            // Comes while takes are being finished. One whose file was just getting another name is found by
            // its identifier.
            const auto scan = next.list->updateAndAddRecordingsForReferenceLocations();
            ASSERT_TRUE(next.wait([&] { return scan->isStopped(); }));
            next.finishWork();
            // Two memos come from a split and from two sounds, none where nothing was recorded,
            // and one otherwise.
            ASSERT_EQ(next.list->count(), step == u"split" || step == u"sounds" ? 2
                                          : sound.isEmpty()                     ? 0
                                                                                : 1);
            for (const auto &memo : next.list->arrayCopy()) {
                // The length of the open stretch: for "insert" the new sound alone, for "record"
                // the whole memo.
                const double length = next.expectSound(*memo, sound);
                EXPECT_GT(length, step == u"split" ? 1.5 : 3);
                memo->hydrateBookmarks();
                for (const auto &bookmark : memo->bookmarks()->bookmarks())
                    EXPECT_NEAR(bookmark->position(),
                        movesBookmark      ? 3 + length
                        : step == u"split" ? 1
                                           : 3,
                        0.05);
                ASSERT_EQ(memo->bookmarks()->count(), 1);
                const auto bookmark = memo->bookmarks()->bookmarkAtIndex(0);
                // Just the "record" step types a text and adds a picture; the others must come
                // back with neither.
                EXPECT_EQ(bookmark->text() == u"typed", step == u"record");
                EXPECT_EQ(bookmark->image().isNull(), step != u"record");
                // Those beside the file would come back when the last one is deleted.
                EXPECT_TRUE(memo->commitSynchronously(true));
                EXPECT_FALSE(MemoExtras::bookmarksForFileNamed(memo->fileName(), nullptr));
            }
        }
    }
}

TEST(KilledProgram, KeepsWhatWasRecordedWhileTheDiskWithTheMemosWasAway) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        SCOPED_TRACE(qPrintable(format));
        const QTemporaryDir home;
        ASSERT_NO_FATAL_FAILURE(runUntilKilled(home.path(), u"away "_s + format));
        const QString folder = home.filePath(u"Documents"_s);
        // What was recorded stays behind in the folder that the returning disk covers. The new
        // folder has the mark but no sound, so the memo has to be brought there from what the
        // program kept elsewhere.
        ASSERT_TRUE(QFile::rename(folder, home.filePath(u"Covered"_s)) && QDir().mkdir(folder) &&
                    QFile::rename(home.filePath(u"mark"_s), folder + u"/.Sonvera"_s));
        Next next(home.path());
        next.finishWork();
        ASSERT_EQ(next.list->count(), 1);
        EXPECT_GT(next.expectSound(*next.list->arrayCopy().first(), {{300, 0}}), 3);
    }
}

// KILLED_PROGRAM_ROUNDS asks for more rounds, KILLED_PROGRAM_SEED for other moments.
TEST(KilledProgram, KeepsEachSoundThatHasEnded) {
    // At least two rounds, so that both formats have their turn. A variable that isn't set counts
    // as 0.
    const int rounds = std::max(2, qEnvironmentVariableIntValue("KILLED_PROGRAM_ROUNDS"));
    // The same seed gives the same numbers on each run, so a failure can be repeated.
    std::minstd_rand random(unsigned(1 + qEnvironmentVariableIntValue("KILLED_PROGRAM_SEED")));
    for (int round = 0; round < rounds; ++round) {
        const QString format = round % 2 ? u"wav"_s : u"m4a"_s;
        // Kills after 0 to 3 sounds and up to 999 milliseconds more, in real time, which lets the
        // child get to a different place in each round.
        const int sounds = int(random() % 4), milliseconds = int(random() % 1000);
        SCOPED_TRACE(qPrintable(u"%1, %2 ms after %3 sounds"_s.arg(format).arg(milliseconds).arg(sounds)));
        const QTemporaryDir home;
        ASSERT_NO_FATAL_FAILURE(runUntilKilled(home.path(), u"sounds-on "_s + format, [&](QProcess &program) {
            program.setReadChannel(QProcess::StandardError);
            // The word comes once before each sound, so for 2 sounds the third one shows that both
            // have ended. The text is collected, as a word may arrive in two pieces. If the child
            // ends early, the loop does too.
            for (QByteArray told; told.count("waits") <= sounds && program.waitForReadyRead(-1);)
                told += program.readAll();
            ::usleep(unsigned(milliseconds) * 1000);
            program.kill();
        }));
        Next next(home.path());
        const auto scan = next.list->updateAndAddRecordingsForReferenceLocations();
        ASSERT_TRUE(next.wait([&] { return scan->isStopped(); }));
        next.finishWork();
        qsizetype whole = 0;
        for (const auto &memo : next.list->arrayCopy()) {
            EXPECT_GT(memo->duration(), 0) << qPrintable(memo->description());
            EXPECT_TRUE(memo->audioFileStillExists()) << qPrintable(memo->description());
            // Each sound lasts at least 15 seconds and has silence around it, so a longer memo is
            // one that was recorded to its end.
            if (memo->duration() > 15) {
                ++whole;
                next.expectSound(*memo, {{300, 0}});
            }
        }
        // More sounds may have ended between the last word and the kill, but none that was
        // announced as ended may be missing.
        EXPECT_GE(whole, sounds);
        // Beside the whole ones, there can be one memo that was cut off by the kill.
        EXPECT_LE(next.list->count(), whole + 1);
    }
}
