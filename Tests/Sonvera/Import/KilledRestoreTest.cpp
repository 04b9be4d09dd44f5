#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Import/MemoImport.h"
#include "SonveraShared/Model/Files/TrashedFiles.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"

#include <QDir>
#include <QImage>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <random>

namespace {
constexpr const char *homeVariable = "KILLED_PROGRAM_HOME";

/// The program that is killed: deletes all memos and restores them, again and again.
class RestoringProgram {
public:
    explicit RestoringProgram(const QString &home)
        : m_list(make<RecordingListWithDBStorage>(home + u"/recordingsdb.sql"_s)) {
        DispatchQueue::global()->async([list = m_list] {
            MemoImport::importInbox(list);
            list->updateAndAddRecordingsForReferenceLocations();
        });
        settle();
    }

    void makeMemos() {
        for (const char *extension : {"m4a", "wav", "mp3"})
            for (const bool hasParts : {false, true}) {
                const QString title = QLatin1String(extension) + (hasParts ? u" of parts"_s : u""_s);
                const auto put = [&](const QString &name, double seconds) {
                    const QString path =
                        MemoFolders::absoluteFilePathFor(name + u'.' + QLatin1String(extension));
                    makeSoundFile(path, seconds);
                    return SoundPart{.file = Url::fromFilePath(path, false), .length = seconds};
                };
                const SoundPart own = put(title, 1);
                const auto memo = m_list->addRecordingFromURL(own.file);
                finishMemoWork();
                if (hasParts)
                    memo->setSourceFileDescriptions(
                        {own, put(title + u" 2"_s, 1.5), put(title + u" 3"_s, 2)});
                QImage picture(8, 8, QImage::Format_RGB32);
                picture.fill(Qt::red);
                memo->setBookmarks(BookmarkList::listWithBookmarks(
                    {Bookmark::bookmarkWithPosition(0.25, title)->bookmarkByChangingImage(picture)}));
                memo->setTranscription(SVTranscription({{0, 0.5, title}}));
                memo->recalculateFileInfoData();
                EXPECT_TRUE(memo->commitSynchronously(true));
            }
        finishMemoWork();
    }

    void expectMemos() {
        QStringList titles;
        for (const auto &memo : m_list->arrayCopy()) {
            SCOPED_TRACE(qPrintable(memo->title()));
            titles << memo->title();
            const bool hasParts = memo->title().endsWith(u"parts"_s);
            EXPECT_NEAR(memo->duration(), hasParts ? 4.5 : 1, 0.1);
            for (const SoundPart &part : memo->soundParts())
                EXPECT_TRUE(QFile::exists(part.file.path())) << qPrintable(part.file.path());
            memo->hydrateBookmarks();
            memo->transcription();
            finishMemoWork();
            ASSERT_EQ(memo->bookmarks()->count(), 1);
            EXPECT_FALSE(memo->bookmarks()->bookmarkAtIndex(0)->image().isNull());
            EXPECT_EQ(memo->transcription().formattedString(), memo->title());
        }
        EXPECT_THAT(titles, testing::UnorderedElementsAre(u"m4a"_s, u"m4a of parts"_s, u"wav"_s,
                                u"wav of parts"_s, u"mp3"_s, u"mp3 of parts"_s));
        EXPECT_EQ(QDir(MemoFolders::documentsReferencePath()).entryList(QDir::Files).size(), 12);
    }

    void deleteAll() {
        bool isDone = false;
        m_list->eraseAndRemoveRecordings(m_list->arrayCopy(), [&](const auto &) { isDone = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
    }

    void restoreAll() {
        const TrashedFiles trash;
        const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
        QList<Url> memos, parts;
        for (const QVariantMap &item : trash.items()) {
            memos << folder.appendingPathComponent(item.value(KTNSFileName).toString());
            parts << trash.partsOf(memos.last()).values();
        }
        memos.removeIf([&](const Url &file) { return parts.contains(file); });
        bool isDone = false;
        MemoImport::importFiles(m_list, memos, [&](const auto &) { isDone = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
    }

private:
    static void settle() {
        const WorkNotes imports(u"File Imports"_s);
        EXPECT_TRUE(MainLoop::shared().runUntil(
            [&] {
                finishMemoWork();
                return imports.keys().isEmpty();
            },
            60));
        finishMemoWork();
    }

    const RecordingListWithDBStorage::Pointer m_list;
};
} // namespace

TEST(KilledRestore, DISABLED_Restores) {
    const QString home = qEnvironmentVariable(homeVariable);
    qputenv("SONVERA_HOME", home.toUtf8());
    Containers::reset();
    const bool isFirst = !QFile::exists(home + u"/recordingsdb.sql"_s);
    RestoringProgram program(home);
    if (isFirst)
        program.makeMemos();
    else
        program.restoreAll();
    program.expectMemos();
    std::fputs(HasFailure() ? "failed\n" : "begins\n", stderr);
    while (!HasFailure()) {
        program.deleteAll();
        program.restoreAll();
    }
}

TEST(KilledRestore, BringsBackEachMemoOnceAndWhole) {
    const QTemporaryDir home;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromLatin1(homeVariable), home.path());
    std::minstd_rand random(1);
    for (int round = 0; round < 5; ++round) {
        QProcess program;
        program.setProcessEnvironment(environment);
        program.start(QFile::symLinkTarget(u"/proc/self/exe"_s),
            {u"--gtest_filter=*DISABLED_Restores"_s, u"--gtest_also_run_disabled_tests"_s});
        program.setReadChannel(QProcess::StandardError);
        ASSERT_TRUE(program.waitForReadyRead(-1));
        program.waitForFinished(int(random() % 1000));
        ASSERT_EQ(program.state(), QProcess::Running) << program.readAllStandardOutput().constData();
        program.kill();
        program.waitForFinished();
    }
}
