/*
 * Checks what remains of a transcription when another program replaces a memo's sound file. Each
 * round saves a memo with one bookmark and one recognised word, puts a copy made by ffmpeg in its
 * place and opens the same database with a second list, as after a restart. The bookmark has to
 * stay each time, while the word goes if the sound was cut and nobody had edited the text.
 */
#include "SonveraShared/Model/RecognizedWords.h"

#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cstdio>

// A name may have been cut out, and what was recognised can be recognised again.
TEST(RecognizedWords, GoWithWhatAnotherProgramCuts) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"recordingsdb.sql"_s);
    const auto list = make<RecordingListWithDBStorage>(path);
    const struct {
        qint64 origin;
        // Passed to ffmpeg as the longest duration. The sound lasts 2.05 s, so 1 cuts it and 3
        // leaves it whole.
        QString seconds;
        bool stay;
        int sampleRate = 44100;
    } cases[] = {
        {Recording::AutomaticTranscription, u"1"_s, false},
        {Recording::AutomaticTranscription | Recording::EditedTranscription, u"1"_s, true},
        {Recording::AutomaticTranscription, u"3"_s, true},
        {Recording::AutomaticTranscription, u"3"_s, true, 8000},
    };
    for (const QString &name : {u"a.m4a"_s, u"a.wav"_s, u"a.mp3"_s})
        for (const auto &[origin, seconds, stay, sampleRate] : cases)
            for (const bool isSavedBefore : {false, true}) {
                SCOPED_TRACE(
                    qPrintable(u"%1 %2 %3 %4"_s.arg(name).arg(origin).arg(seconds).arg(isSavedBefore)));
                const auto former = list->addRecording();
                former->setTitle(u"Memo"_s);
                former->setFileName(name, false);
                const QString place = MemoFolders::absoluteFilePathFor(name), edited = folder.filePath(name);
                // Some programs fill up the last packet, which has hardly any sound.
                saveSound(place, tone({sampleRate, 1}, 2.05, 440));
                former->recalculateFileInfoData();
                former->setBookmarks(
                    BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"here"_s)}));
                former->setTranscription(SVTranscription({{0.25, 0.5, u"Anna"_s}}));
                former->setTranscriptionType(origin);
                ASSERT_TRUE(former->commitSynchronously(true) &&
                            former->hydrateFromCurrentURLAndReturnError() && former->commitRow());
                // Work still under way could otherwise write to the file after it has been
                // replaced.
                finishMemoWork();
                ffmpeg({u"-i"_s, place, u"-t"_s, seconds, edited});
                // Takes the place of the old file in one step, which needs both paths on the same
                // file system.
                ASSERT_EQ(::rename(qPrintable(edited), qPrintable(place)), 0);

                const auto next = make<RecordingListWithDBStorage>(path);
                const auto memo = next->recordingForUid(former->uid());
                // The memo either is saved with a new title or has its file data read first; both
                // ways must end alike.
                if (isSavedBefore)
                    memo->setTitle(u"Other"_s);
                else
                    memo->recalculateFileInfoData();
                ASSERT_TRUE(memo->commitSynchronously(true) && memo->hydrateFromCurrentURLAndReturnError());
                finishMemoWork();
                // These calls start the loading; the values are checked once that work is done.
                memo->bookmarks();
                memo->transcription();
                finishMemoWork();
                EXPECT_EQ(memo->bookmarks()->count(), 1);
                EXPECT_EQ(memo->transcription().formattedString(), stay ? u"Anna"_s : QString());
                EXPECT_EQ(memo->transcriptionType(), stay ? origin : 0);
                // The next round uses the same file name again.
                next->eraseAndRemoveRecording(memo);
                finishMemoWork();
            }
}
