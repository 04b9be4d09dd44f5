#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <random>

#include <unistd.h>

namespace {

constexpr const char *homeVariable = "KILLED_PROGRAM_HOME";

void useHome(const QString &path) {
    qputenv("SONVERA_HOME", path.toUtf8());
    Containers::reset();
}

QString databaseIn(const QString &home) {
    return home + u"/recordingsdb.sql"_s;
}

/// What a memo must be after the program was killed, as far as it's certain.
struct Expected {
    bool mayBeThere = true, mustBeThere = false;
    QStringList titles;
};

} // namespace

/// The program that is killed: makes, renames, converts and deletes memos, and notes each step before and
/// after it.
TEST(KilledProgram, DISABLED_ChangesMemos) {
    const QString home = qEnvironmentVariable(homeVariable);
    ASSERT_FALSE(home.isEmpty());
    useHome(home);
    QFile journal(home + u"/journal"_s);
    ASSERT_TRUE(journal.open(QFile::Append | QFile::Unbuffered));
    const auto note = [&](const char *step, const Recording::Pointer &memo) {
        journal.write(u"%1 %2 %3\n"_s.arg(QLatin1String(step), memo->uid(), memo->title()).toUtf8());
    };
    const auto list = make<RecordingListWithDBStorage>(databaseIn(home));
    std::minstd_rand random{unsigned(::getpid())};
    std::fputs("begins\n", stderr);
    for (int number = 0;; ++number) {
        const auto memos = list->arrayCopy();
        const auto memo = memos.isEmpty() ? nullptr : memos[qsizetype(random() % size_t(memos.size()))];
        if (memos.size() < 5 || random() % 3 == 0) {
            const auto added = list->addRecording();
            const QString format = number % 2 ? u"wav"_s : u"m4a"_s,
                          name = u"%1 %2.%3"_s.arg(::getpid()).arg(number).arg(format);
            ASSERT_TRUE(QFile::copy(
                home + u"/sound."_s + format, MemoFolders::localReferenceURL().path() + u'/' + name));
            added->setTitle(u"New"_s);
            added->setFileName(name, false);
            if (added->commitSynchronously(true))
                note("added", added);
        } else if (random() % 3 == 0) {
            note("deleting", memo);
            list->eraseAndRemoveRecording(memo);
            finishMemoWork();
            note("deleted", memo);
        } else if (random() % 3 == 0) {
            note("converting", memo);
            memo->convertToAAC(0);
            finishMemoWork();
            note("converted", memo);
        } else {
            memo->setTitle(u"Title-%1-%2"_s.arg(::getpid()).arg(number));
            note("renaming", memo);
            memo->commitSynchronously(true);
            note("renamed", memo);
        }
    }
}

/// Cuts seconds out of memos, each of which has its own tone, bookmark and word.
TEST(KilledProgram, DISABLED_CutsMemos) {
    const QString home = qEnvironmentVariable(homeVariable);
    useHome(home);
    const auto list = make<RecordingListWithDBStorage>(databaseIn(home));
    std::minstd_rand random{unsigned(::getpid())};
    std::fputs("begins\n", stderr);
    Recording::Pointer memo;
    for (int number = 0;; ++number) {
        if (!memo || memo->duration() < 2.5) {
            memo = list->addRecording();
            const QString name = u"%1 %2.wav"_s.arg(::getpid()).arg(number);
            ASSERT_TRUE(
                QFile::copy(home + u"/tones.wav"_s, MemoFolders::localReferenceURL().path() + u'/' + name));
            memo->setTitle(u"New"_s);
            memo->setFileName(name, false);
            memo->recalculateFileInfoData();
            QList<Bookmark::Pointer> bookmarks;
            QList<SVTranscriptionSegment> words;
            for (int second = 0; second < 8; ++second) {
                bookmarks.append(Bookmark::bookmarkWithPosition(second, QString::number(second)));
                words.append({second + 0.2, 0.6, QString::number(second)});
            }
            memo->setBookmarks(BookmarkList::listWithBookmarks(bookmarks));
            memo->setTranscription(SVTranscription(words));
            // What is there in the row alone moves, too.
            if (random() % 2)
                memo->commitRow();
            else
                memo->commitSynchronously(true);
        }
        const int seconds = int(std::round(memo->duration()));
        const int second = int(random() % unsigned(seconds));
        memo->mergeRecordingDescriptions(memo->recordingDescriptionsRemovingPosition(second, 1, false),
            {.format = random() % 2 ? u"wav"_s : u"m4a"_s, .recordingOwnsFiles = true, .useTrashcan = true});
        finishMemoWork();
        std::fputs("cut\n", stderr);
    }
}

/// Another one, which is about to merge memos.
TEST(KilledProgram, DISABLED_CopiesFiles) {
    const QString home = qEnvironmentVariable(homeVariable);
    useHome(home);
    const Url sound = Url::fromFilePath(home + u"/sound.m4a"_s, false);
    const auto memo = make<Recording>();
    memo->setCurrentURL(sound);
    ASSERT_TRUE(effectiveRecordingDescriptionsForDescriptions({{memo}}, FileOperation::Copy));
    ASSERT_FALSE(FileManager::defaultManager().createTemporaryFile(sound.path()).isNull());
    std::fputs("copied\n", stderr);
    ::pause();
}

namespace {
void start(QProcess &program, const QString &home, const QString &test) {
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromLatin1(homeVariable), home);
    program.setProcessEnvironment(environment);
    program.start(QFile::symLinkTarget(u"/proc/self/exe"_s),
        {u"--gtest_filter=*DISABLED_"_s + test, u"--gtest_also_run_disabled_tests"_s});
    program.setReadChannel(QProcess::StandardError);
    ASSERT_TRUE(program.waitForReadyRead(-1));
}
} // namespace

TEST(KilledProgram, LeavesNoTemporaryFilesForLong) {
    const QTemporaryDir folder;
    const QString home = folder.path();
    makeSoundFile(folder.filePath(u"sound.m4a"_s), 0.2);
    useHome(home);
    auto &files = FileManager::defaultManager();
    const auto items = [] {
        return QDir(Containers::temporary())
            .entryList({u"*.archive"_s, u"Other"_s}, QDir::Dirs | QDir::Files | QDir::Hidden);
    };
    ASSERT_TRUE(files.createFolder(Containers::temporary() + u"/Other"_s, false));
    ASSERT_FALSE(files.createTemporaryFile(home + u"/memo"_s).isNull());
    QProcess program;
    start(program, home, u"CopiesFiles"_s);
    ASSERT_EQ(items().size(), 4);
    files.removeUnfinishedItems();
    EXPECT_EQ(items().size(), 4) << "It still runs.";
    program.kill();
    program.waitForFinished();
    files.removeUnfinishedItems();
    EXPECT_EQ(items().size(), 2);
}

// KILLED_PROGRAM_ROUNDS asks for more rounds, here and below.
TEST(KilledProgram, LosesAndDoublesNoMemo) {
    const QTemporaryDir folder;
    const QString home = folder.path();
    for (const QString &name : {u"sound.m4a"_s, u"sound.wav"_s})
        makeSoundFile(folder.filePath(name), 0.2);
    useHome(home);
    std::minstd_rand random(1);
    QHash<QString, Expected> expected;
    qint64 read = 0;
    const int rounds = std::max(12, qEnvironmentVariableIntValue("KILLED_PROGRAM_ROUNDS"));
    for (int round = 0; round < rounds; ++round) {
        QProcess program;
        start(program, home, u"ChangesMemos"_s);
        // A busy machine may need long for the first step.
        const QString notes = folder.filePath(u"journal"_s);
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return QFileInfo(notes).size() > read; }, 60));
        program.waitForFinished(100 + int(random() % 500));
        ASSERT_EQ(program.state(), QProcess::Running) << program.readAllStandardOutput().constData();
        program.kill();
        program.waitForFinished();

        QFile journal(notes);
        ASSERT_TRUE(journal.open(QFile::ReadOnly) && journal.seek(read));
        while (!journal.atEnd()) {
            const QStringList words = QString::fromUtf8(journal.readLine()).trimmed().split(u' ');
            Expected &memo = expected[words.value(1)];
            const QString title = words.mid(2).join(u' ');
            if (words[0] == u"added" || words[0] == u"renamed")
                memo.titles = {title};
            if (words[0] == u"renaming")
                memo.titles.append(title);
            if (words[0] == u"added")
                memo.mustBeThere = true;
            if (words[0].startsWith(u"delet"))
                memo.mustBeThere = false;
            if (words[0] == u"deleted")
                memo.mayBeThere = false;
        }
        read = journal.pos();

        EXPECT_EQ(outputOf(u"sqlite3"_s, {databaseIn(home), u"PRAGMA integrity_check"_s}).trimmed(), "ok");
        const auto list = make<RecordingListWithDBStorage>(databaseIn(home));
        finishMemoWork();
        const auto scan = list->updateAndAddRecordingsForReferenceLocations();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return scan->isStopped(); }, 60));
        finishMemoWork();
        qsizetype files = 0;
        for (const auto &memo : list->arrayCopy()) {
            const Expected known = expected.value(memo->uid());
            ++files;
            EXPECT_TRUE(known.mayBeThere) << qPrintable(memo->description());
            if (known.mustBeThere)
                EXPECT_TRUE(known.titles.contains(memo->title())) << qPrintable(memo->description());
            EXPECT_GT(memo->duration(), 0.1) << qPrintable(memo->description());
            EXPECT_TRUE(memo->audioFileStillExists()) << qPrintable(memo->description());
        }
        for (auto memo = expected.cbegin(); memo != expected.cend(); ++memo)
            EXPECT_TRUE(!memo->mustBeThere || list->recordingForUid(memo.key())) << qPrintable(memo.key());
        EXPECT_EQ(QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files).size(), files);
        list->closeDatabase();
    }
}

TEST(KilledProgram, KeepsNotesWithTheirSound) {
    const QTemporaryDir folder;
    const QString home = folder.path();
    useHome(home);
    AudioBuffer tones({22050, 1}, 8 * 22050);
    for (int second = 0; second < 8; ++second)
        std::copy_n(tone({22050, 1}, 1, 300 + 150 * second).samples(), 22050, tones.samples(second * 22050));
    saveSound(folder.filePath(u"tones.wav"_s), tones);
    std::minstd_rand random(1);
    const int rounds = std::max(4, qEnvironmentVariableIntValue("KILLED_PROGRAM_ROUNDS"));
    int cut = 0;
    for (int round = 0; round < rounds; ++round) {
        QProcess program;
        start(program, home, u"CutsMemos"_s);
        // A busy machine may need long for the first one.
        for (QByteArray told; round % 2 && !told.contains("cut") && program.waitForReadyRead(-1);)
            told += program.readAllStandardError();
        program.waitForFinished(1000 + int(random() % 2000));
        ASSERT_EQ(program.state(), QProcess::Running) << program.readAllStandardOutput().constData();
        program.kill();
        program.waitForFinished();
        const auto list = make<RecordingListWithDBStorage>(databaseIn(home));
        finishMemoWork();
        const auto scan = list->updateAndAddRecordingsForReferenceLocations();
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return scan->isStopped(); }, 60));
        finishMemoWork();
        for (const auto &memo : list->arrayCopy()) {
            memo->bookmarks();
            memo->transcription();
            finishMemoWork();
            const auto file = AudioFileReader::open(memo->currentURL().path());
            ASSERT_TRUE(file) << qPrintable(memo->description());
            const AudioBuffer sound = readAll(*file);
            const int rate = sound.format().sampleRate;
            const auto isThere = [&](double position, const QString &second) {
                const qint64 from = qint64((position + 0.1) * rate), length = rate / 2;
                return from + length <= sound.frames() &&
                       strength(sound, 300 + 150 * second.toInt(), from, length) > 0.3;
            };
            const QString trace = memo->description() + u" round %1"_s.arg(round);
            const auto bookmarks = memo->bookmarks()->bookmarks();
            // A new one may not have got them.
            if (bookmarks.isEmpty() && memo->duration() > 7.9)
                continue;
            cut += memo->duration() < 7.5;
            EXPECT_EQ(bookmarks.size(), qRound(memo->duration())) << qPrintable(trace);
            for (const auto &bookmark : bookmarks)
                EXPECT_TRUE(isThere(bookmark->position(), bookmark->text()))
                    << qPrintable(trace) << bookmark->position() << qPrintable(bookmark->text());
            int words = 0;
            for (const auto &word : memo->transcription().segments())
                if (!word.substring.trimmed().isEmpty()) {
                    ++words;
                    EXPECT_TRUE(isThere(word.timestamp - 0.2, word.substring))
                        << qPrintable(trace) << word.timestamp << qPrintable(word.substring);
                }
            EXPECT_EQ(words, qRound(memo->duration())) << qPrintable(trace);
        }
        list->closeDatabase();
    }
    EXPECT_GT(cut, 0);
}
