// Labels: threads
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SimulatedCloud.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <thread>

namespace {

QStringList filesIn(const Url &folder) {
    return QDir(folder.path()).entryList(QDir::Files, QDir::Name);
}

class RecordingNamesTest : public testing::Test {
protected:
    void SetUp() override {
        QDir(MemoFolders::documentsReferencePath()).removeRecursively();
        Containers::reset();
        saveSound(sound, tone({44100, 1}, 0.2, 440));
    }
    Recording::Pointer memo(const QString &title) const {
        const auto memo = list->addRecording();
        memo->setTitle(title);
        const ReservedFileName name = MemoFolders::reserveUniqueFileName(u"m4a"_s, title);
        EXPECT_TRUE(QFile::copy(sound, MemoFolders::absoluteFilePathFor(*name)));
        memo->setFileName(*name, false);
        EXPECT_TRUE(memo->commitSynchronously(true));
        return memo;
    }

    const QTemporaryDir folder;
    const QString sound = folder.filePath(u"sound.m4a"_s);
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    RecordingListWithDBStorage::Pointer list = make<RecordingListWithDBStorage>(path);
    const Url local = MemoFolders::localReferenceURL();
};

} // namespace

TEST(RecordingTitles, FillInPlaceholders) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    UserDefaults::setCreatedRecordingsCount(12);
    const struct {
        QTime time;
        QString format, title;
    } cases[] = {
        {{0, 30, 5}, u"$y-$M-$d $h:$m:$s $H"_s, u"2024-05-07 12:30:05 00"_s},
        {{15, 15}, u"$h:$m $H$a"_s, u"03:15 15PM"_s},
        {{9, 5}, u"$yy $MMMM $MMM $MMMMM $EEEE $E"_s, u"24 May May MayM Tuesday Tue"_s},
        {{9, 5}, u"$$y $$$y $$- $ $x Nr. $n$c"_s, u"$y $2024 $- $ $x Nr. 12"_s},
        {{20, 24}, u""_s, u""_s},
    };
    for (const auto &[time, format, title] : cases) {
        MainLoop::shared().useManualClock(Date::fromDateTime(QDateTime(QDate(2024, 5, 7), time)));
        EXPECT_EQ(titleFromFormat(format), title);
    }
    // No memo begins without a title.
    UserDefaults::setDefaultRecordingTitle(u" $c"_s);
    EXPECT_EQ(defaultTitle(), u"2024-05-07 20:24"_s);
    UserDefaults::setDefaultRecordingTitle({});
    MainLoop::shared().useSystemClock();
}

TEST_F(RecordingNamesTest, NamesAreFreeAndFit) {
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension({}, u"a/b"_s), u"a_b.wav"_s);
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension({}, u"a\0b"_s), u"a_b.wav"_s);
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension({}, u"\"a|\nb\""_s), u"_a__b_.wav"_s);
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, u".hidden"_s), u"_hidden.m4a"_s);
    EXPECT_THAT(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, {}).toStdString(),
        testing::MatchesRegex("[0-9]+\\.m4a"));
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, QString(300, u'x')).size(), 253);

    const auto first = MemoFolders::reserveUniqueFileName(u"m4a"_s, u"Über"_s);
    auto second = MemoFolders::reserveUniqueFileName(u"m4a"_s, u"Über"_s);
    EXPECT_EQ(second->normalized(QString::NormalizationForm_C), u"Über 2.m4a"_s);
    second.reset();
    EXPECT_EQ(*MemoFolders::reserveUniqueFileName(u"m4a"_s, u"Über"_s),
        u"Über 2.m4a"_s.normalized(QString::NormalizationForm_D));

    const CloudForTest cloud;
    cloud->save(u"Memo.m4a"_s, "x");
    EXPECT_EQ(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, u"Memo"_s), u"Memo 2.m4a"_s);
}

TEST_F(RecordingNamesTest, AMemoKeepsItsNameUntilItsLostFileIsMissed) {
    const auto lost = memo(u"Memo"_s), other = memo(u"Other"_s);
    ASSERT_TRUE(QFile::remove(lost->currentURL().path()));
    other->setTitle(u"Memo"_s);
    EXPECT_TRUE(other->commitSynchronously(true));
    EXPECT_EQ(other->fileName(), u"Memo 2.m4a"_s);
}

TEST_F(RecordingNamesTest, ThousandsMayShareATitle) {
    QSet<QString> taken{u"Memo.m4a"_s};
    for (int number = 2; number <= 5000; ++number)
        taken.insert(u"Memo %1.m4a"_s.arg(number));
    int questions = 0;
    EXPECT_EQ(KT_uniqueFileNameWithName(u"Memo"_s, u"m4a"_s,
                  [&](const QString &name) { return ++questions && !taken.contains(name); }),
        u"Memo 5001.m4a"_s);
    EXPECT_LT(questions, 100);
    QList<ReservedFileName> reserved;
    for (int number = 1; number <= 100; ++number)
        reserved.append(MemoFolders::reserveUniqueFileName(u"m4a"_s, u"Memo"_s));
    EXPECT_EQ(*reserved.last(), u"Memo 100.m4a"_s);
}

TEST_F(RecordingNamesTest, TheFileFollowsTheTitle) {
    const auto one = memo(u"One"_s), two = memo(u"Two"_s);
    two->setTitle(u"One"_s);
    ASSERT_TRUE(two->commitSynchronously(true));
    EXPECT_EQ(two->fileName(), u"One 2.m4a"_s);
    // It keeps its number while the other one has the plain name.
    two->setTitle(u"x"_s);
    two->setTitle(u"One"_s);
    ASSERT_TRUE(two->commitSynchronously(true));
    EXPECT_EQ(filesIn(local), (QStringList{u"One 2.m4a"_s, u"One.m4a"_s}));
    EXPECT_FALSE(two->isDatabaseDirty());

    // What can't be done now is done with the next save.
    auto hold = one->fileLock()->take();
    one->setTitle(u"Three"_s);
    one->commit();
    MemoWork::fileOperationQueue()->drain();
    EXPECT_EQ(one->fileName(), u"One.m4a"_s);
    hold.reset();
    DispatchQueue::global()->drain();
    EXPECT_EQ(one->fileName(), u"Three.m4a"_s);
    // Some disks take both names for the same; TMPDIR may be on one.
    one->setTitle(u"three"_s);
    ASSERT_TRUE(one->commitSynchronously(true));
    EXPECT_EQ(one->fileName().toLower(), u"three.m4a"_s);
}

TEST_F(RecordingNamesTest, MovesIntoTheCloudAndBack) {
    const auto memo = this->memo(u"Memo"_s);
    Error error;
    EXPECT_FALSE(memo->makeRecordingUbiquitous(&error));
    EXPECT_EQ(error.code(), CocoaError::UbiquityServerNotAvailable);
    EXPECT_FALSE(memo->isCurrentURLUbiquitous());

    const CloudForTest cloud;
    cloud->save(u"Memo.m4a"_s, "x");
    EXPECT_FALSE(memo->makeRecordingUbiquitous());
    ASSERT_TRUE(MemoFolders::claimCloudFolder());
    const Url cloudFolder = MemoFolders::ubiquitousReferenceURL();
    memo->setSourceFileDescriptions({{memo->currentURL()}});
    ASSERT_TRUE(memo->makeRecordingUbiquitous(&error)) << qPrintable(error.localizedDescription());
    EXPECT_EQ(filesIn(cloudFolder), (QStringList{u"Memo 2.m4a"_s, u"Memo.m4a"_s}));
    EXPECT_TRUE(filesIn(local).isEmpty());
    EXPECT_EQ(memo->currentURL(), cloudFolder.appendingPathComponent(u"Memo 2.m4a"_s));
    EXPECT_EQ(memo->soundParts()[0].file, memo->currentURL());
    EXPECT_TRUE(
        make<RecordingListWithDBStorage>(path)->recordingForUid(memo->uid())->isCurrentURLUbiquitous());

    ASSERT_TRUE(memo->makeRecordingUnubiquitous(&error)) << qPrintable(error.localizedDescription());
    EXPECT_EQ(filesIn(local), (QStringList{u"Memo 2.m4a"_s}));
    cloud->signIn({});
    EXPECT_TRUE(MemoFolders::ubiquitousReferenceURL().isNull());
}

TEST_F(RecordingNamesTest, IsTheSameInTheCloudAsOnAnotherDeviceWithItsBackup) {
    const auto memo = this->memo(u"Memo"_s), other = this->memo(u"Other"_s);
    const CloudForTest cloud;
    ASSERT_TRUE(MemoFolders::claimCloudFolder());
    for (const auto &one : {memo, other})
        one->commitSynchronously(true);
    const Url cloudFolder = MemoFolders::ubiquitousReferenceURL();
    const auto place = [&](const QString &name) { return cloudFolder.appendingPathComponent(name); };
    ASSERT_TRUE(QFile::copy(memo->currentURL().path(), place(u"Memo.m4a"_s).path()));
    ASSERT_TRUE(QFile::copy(memo->currentURL().path(), place(u"Other.m4a"_s).path()));
    Error error;
    for (const auto &one : {memo, other})
        ASSERT_TRUE(one->makeRecordingUbiquitous(&error)) << qPrintable(error.localizedDescription());
    EXPECT_TRUE(filesIn(local).isEmpty());
    EXPECT_TRUE(memo->isCurrentURLUbiquitous());
    EXPECT_EQ(memo->currentURL(), place(u"Memo.m4a"_s));
    EXPECT_EQ(filesIn(cloudFolder).size(), 3) << "what differs stands beside it";
    EXPECT_NE(other->currentURL(), place(u"Other.m4a"_s));
}

TEST_F(RecordingNamesTest, StandsWhereItsFileIsWhoeverAsksDuringAMove) {
    const auto memo = this->memo(u"Memo"_s);
    const CloudForTest cloud;
    ASSERT_TRUE(MemoFolders::claimCloudFolder());
    std::atomic<bool> isOver = false;
    std::vector<std::thread> watchers;
    for (int i = 0; i < 3; ++i)
        watchers.emplace_back([&] {
            while (!isOver)
                memo->isCurrentURLUbiquitous();
        });
    int lost = 0;
    for (int round = 0; round < 100; ++round) {
        EXPECT_TRUE(round % 2 == 0 ? memo->makeRecordingUbiquitous() : memo->makeRecordingUnubiquitous());
        lost += !QFile::exists(memo->currentURL().path());
    }
    isOver = true;
    for (std::thread &watcher : watchers)
        watcher.join();
    EXPECT_EQ(lost, 0);
}
