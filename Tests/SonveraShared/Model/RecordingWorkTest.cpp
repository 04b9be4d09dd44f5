/*
 * Follows one memo through states that change with time: a reminder that comes due, progresses
 * that start and end, a transcript that is set and cleared. The memo belongs to a list but has no
 * database, and the main loop runs on a manual clock, so a reminder comes due just when a test
 * advances the time. The other tests compare the known audio types with the desktop entry and look
 * at the files a memo hands out when it is sent.
 */
#include "Platform/Files/TypeRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingList.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/TestFiles.h"

#include <QFile>

#include <gmock/gmock.h>

namespace {

class RecordingWorkTest : public testing::Test {
protected:
    void SetUp() override {
        // The loop is shared by the whole process, so TearDown has to put the system clock back,
        // or time would stand still for the tests that follow.
        MainLoop::shared().useManualClock();
        list->addRecording(memo);
    }
    void TearDown() override { MainLoop::shared().useSystemClock(); }

    // Must stay above memo, whose initializer uses it: members are initialized in the order of
    // their declaration.
    const RecordingList::Pointer list = make<RecordingList>();
    const Recording::Pointer memo =
        make<Recording>(RecordingRow{.uid = u"1"_s, .title = u"Memo"_s}, RecordingDatabase::Pointer(), list);
};

} // namespace

TEST_F(RecordingWorkTest, ReminderGoesFromAheadToDueToDismissed) {
    const auto now = MainLoop::shared().now();
    // The 10.6 seconds come back as 11, so the advance by 12 below is enough to pass the reminder.
    memo->setReminderDate(now.addingSeconds(10.6));
    EXPECT_EQ(memo->reminderDate(), now.addingSeconds(11));
    EXPECT_FALSE(memo->isReminderActive());
    // Dismissing a reminder that is still ahead has no effect: it must come due all the same.
    memo->setReminderActive(false);
    MainLoop::shared().advance(12);
    EXPECT_TRUE(memo->isReminderActive());
    EXPECT_EQ(list->countDueMemos(), 1);
    memo->setReminderActive(false);
    EXPECT_FALSE(memo->isReminderActive());
    // A new date undoes the dismissal. This one already lies 12 seconds back, so the reminder is
    // due at once.
    memo->setReminderDate(now);
    EXPECT_TRUE(memo->isReminderActive());
    memo->setReminderDate({});
    EXPECT_FALSE(memo->isReminderActive() || memo->reminderDate());
}

TEST_F(RecordingWorkTest, TheTotalLastsAsLongAsAnyWork) {
    const auto first = KTNSProgress::progress(), second = KTNSProgress::progress(),
               upload = KTNSProgress::progress();
    // An upload is kept apart: it neither counts towards the total nor prevents writing.
    memo->setUploadProgress(upload);
    EXPECT_FALSE(memo->totalProgress() || memo->hasWritePreventingProgress());
    int changes = 0;
    const Observation observation =
        memo->observe(Recording::totalProgressKey, [&](const Change &) { ++changes; });
    memo->setTranscriptionProgress(first);
    // The later progress joins the first in the total instead of pushing it out, which gives two
    // subprogresses.
    memo->setTranscriptionProgress(second);
    const auto total = memo->totalProgress();
    EXPECT_EQ(total->subprogresses().size(), 2);
    EXPECT_TRUE(memo->hasWritePreventingProgress() && !memo->hasReadPreventingProgress());
    second->setProgressFinishedWithError();
    // The memo answers with the latest transcription progress, so it has none now, although the
    // first still runs and keeps the same total object alive.
    EXPECT_FALSE(memo->transcriptionProgress());
    EXPECT_EQ(memo->totalProgress(), total);
    first->setProgressFinishedWithError();
    EXPECT_FALSE(memo->totalProgress());
    // One notice when the total appeared and one when it went. The second progress coming and
    // going between them doesn't replace the total and so tells nobody.
    EXPECT_EQ(changes, 2);
    // A progress that has ended before it is handed over must not stick, as no end would come
    // later to remove it.
    memo->setTranscriptionProgress(KTNSProgress::finishedProgressWithError({}));
    EXPECT_FALSE(memo->transcriptionProgress() || memo->totalProgress());
    upload->progressFinished();
    EXPECT_FALSE(memo->uploadProgress());
}

TEST_F(RecordingWorkTest, TranscriptStaysUntilItIsSaved) {
    const SVTranscription words({{0, 1, u"Word"_s}});
    memo->setTranscription(words);
    EXPECT_EQ(memo->transcription(), words);
    // An empty transcription clears the unsaved words, so nothing older may show through.
    memo->setTranscription({});
    EXPECT_TRUE(memo->transcription().isNull());
}

TEST_F(RecordingWorkTest, KnowsAudioTypes) {
    EXPECT_TRUE(MemoFormats::fileExtensionIsRecognized(u"MP4"_s));
    EXPECT_FALSE(MemoFormats::fileExtensionIsRecognized(u"txt"_s));
    EXPECT_EQ(MemoFormats::fileExtensionForUTI(u"public.mp3"_s), u"mp3"_s);
    // The extension mp4 is recognized above, yet no type is given for it.
    EXPECT_EQ(MemoFormats::UTIForFileExtension(u"mp4"_s), QString());
    EXPECT_EQ(MemoFormats::recognizedUTIs().size(), 6);
    EXPECT_FALSE(MemoFormats::UTIIsRecognized({}));

    // Those that the desktop opens with this program.
    QFile entry(sourceFile(u"Resources/Desktop/Sonvera.desktop"_s));
    ASSERT_TRUE(entry.open(QFile::ReadOnly));
    // Takes what stands between the key and the end of its line: "\nMimeType=a;b;\nX" gives
    // "a;b;". The newline in front keeps the key from matching in the middle of a line.
    const QString mimeTypes =
        QString::fromUtf8(entry.readAll()).section(u"\nMimeType="_s, 1).section(u'\n', 0, 0);
    QStringList offered;
    for (const QString &mimeType : mimeTypes.split(u';'))
        offered.append(TypeRegistry::typeForMimeType(mimeType));
    // Checked in one direction: what the program recognizes must be in the desktop entry, while
    // the entry may list more.
    for (const QString &type : MemoFormats::recognizedUTIs()) {
        EXPECT_TRUE(offered.contains(type)) << type.toStdString();
        EXPECT_EQ(TypeRegistry::preferredExtension(type), MemoFormats::fileExtensionForUTI(type));
    }
}

TEST_F(RecordingWorkTest, SendsItsPartsAsFiles) {
    const QString name = u"Talk.m4a"_s;
    // A real file is needed, since the URLs handed out below are checked for existence.
    makeSoundFile(MemoFolders::absoluteFilePathFor(name), 1);
    memo->setFileName(name, false);
    memo->setDuration(1);
    memo->setTitle(u"Talk"_s);
    // The limit for the pasteboard lies between these two sizes: 30,000,000 bytes are already too
    // many.
    memo->setFileSize(29'999'999);
    EXPECT_TRUE(memo->hasDictionaryForPasteboard());
    memo->setFileSize(30'000'000);
    EXPECT_FALSE(memo->hasDictionaryForPasteboard());
    memo->setTranscription(SVTranscription({{0, 1, u"Word"_s}}));
    memo->setBookmarks(
        BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"Here"_s)
                                             ->bookmarkByChangingImage(QImage(4, 3, QImage::Format_RGB32))}));
    QStringList names;
    for (const Url &url : memo->URLsForResourcesIncludingRecording(true)) {
        names.append(url.lastPathComponent());
        EXPECT_TRUE(QFile::exists(url.path()));
    }
    // The order counts: the sound comes first and the transcript last, which the calls of last()
    // below rely on. The half second of the bookmark is cut to 0_00 in the name of its image.
    EXPECT_EQ(names, (QStringList{name, u"Talk_.vtt"_s, u"Talk-0_00 Here.jpg"_s, u"Talk.vtt"_s}));
    // A text without times is no subtitle.
    memo->setTranscription(SVTranscription({{0, 0.001, u"Typed\ntext"_s}}));
    const Url text = memo->URLsForResourcesIncludingRecording(false).last();
    EXPECT_EQ(text.lastPathComponent(), u"Talk.txt"_s);
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(text.path()), "Typed\ntext");
    memo->setTranscription({});
    // A bookmark with neither words nor an image gives nothing to send, so no empty file may be
    // made for it.
    memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, {})}));
    EXPECT_TRUE(memo->URLsForResourcesIncludingRecording(false).isEmpty());
}

TEST_F(RecordingWorkTest, NothingSeemsAtWorkOnceAllHasEnded) {
    const auto progress = KTNSProgress::progress();
    memo->setTranscriptionProgress(progress);
    ASSERT_TRUE(memo->totalProgress());
    int ends = 0;
    const auto observation = memo->observe(Recording::totalProgressKey, [&](const Change &) {
        ends += !memo->totalProgress();
        // Asked from within the notice: by the time observers hear of the end, the memo must
        // already allow writing, or they would update themselves from a stale answer.
        EXPECT_FALSE(memo->hasWritePreventingProgress());
    });
    progress->progressFinished();
    EXPECT_EQ(ends, 1);
}
