// Labels: threads
#include "Platform/Audio/AudioFileReader.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/AudioFiles/SoundWriter.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <thread>

// A memo is recorded on while the user names it, sets bookmarks and gets a transcript.
TEST(GrowingMemoTest, KeepsWhatIsRecordedAndWhatIsSaved) {
    const AudioFormat format{16000, 1};
    const AudioBuffer sound = tone(format, 1, 440, 0.01f);
    QTemporaryDir folder;
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        SCOPED_TRACE(name);
        const QString path = folder.filePath(name);
        saveSound(path, sound);
        const auto memo = [&] { return RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false)); };
        ASSERT_TRUE(memo()->saveMetadata({{"uid", "U-1"}}));
        const auto writer = openSoundWriter(path);
        ASSERT_TRUE(writer);

        std::atomic<bool> isRecording = true;
        std::shared_ptr<BookmarkList> bookmarks = make<BookmarkList>();
        MP4Subtitle transcript;
        std::thread saving([&] {
            while (isRecording || bookmarks->count() < 3) {
                const double moment = double(bookmarks->count()) / 100;
                bookmarks = bookmarks->bookmarkListByAddingBookmark(
                    Bookmark::bookmarkWithPosition(moment, QString::number(moment)));
                transcript = MP4Subtitle(transcript.segments() << MP4SubtitleSegment{moment, 0.01, "word"});
                Error error;
                EXPECT_TRUE(memo()->saveMetadata({{"title", QString::number(moment)}}, &error) &&
                            memo()->saveBookmarks(*bookmarks, &error) &&
                            memo()->saveTranscription(transcript, &error))
                    << qPrintable(error.localizedDescription());
            }
        });
        constexpr int Seconds = 40;
        Error error;
        for (int second = 1; second < Seconds; ++second)
            EXPECT_TRUE(writer->write(sound.samples(), sound.frames(), &error))
                << qPrintable(error.localizedDescription());
        EXPECT_TRUE(writer->finish(&error)) << qPrintable(error.localizedDescription());
        isRecording = false;
        saving.join();

        const auto reader = AudioFileReader::open(path);
        ASSERT_TRUE(reader);
        ASSERT_EQ(reader->length(), Seconds * sound.frames());
        const AudioBuffer heard = readAll(*reader);
        for (int second = 0; second < Seconds; ++second)
            EXPECT_NEAR(strength(heard, 440, second * sound.frames(), sound.frames()), 0.5, 0.03) << second;
        EXPECT_EQ(memo()->loadMetadataAndReturnError().value("uid"), "U-1");
        EXPECT_EQ(memo()->loadMetadataAndReturnError().value("title"),
            QString::number(double(bookmarks->count() - 1) / 100));
        EXPECT_TRUE(memo()->loadBookmarksAndReturnError()->isEqual(*bookmarks));
        EXPECT_EQ(memo()->loadTranscriptionAndReturnError(), transcript);
    }
}

TEST(GrowingMemoTest, KeepsEachOfTheValuesThatAreSavedAtOnce) {
    QTemporaryDir folder;
    for (const char *name : {"memo.m4a", "memo.wav", "memo.mp3"}) {
        SCOPED_TRACE(name);
        const Url url = Url::fromFilePath(folder.filePath(name), false);
        saveSound(url.path(), tone({16000, 1}, 1, 440, 0.01f));
        constexpr int Savers = 4, Saves = 10;
        std::vector<std::thread> savers;
        for (int saver = 0; saver < Savers; ++saver)
            savers.emplace_back([&, saver] {
                for (int save = 0; save < Saves; ++save) {
                    const QString key = u"%1-%2"_s.arg(saver).arg(save);
                    EXPECT_TRUE(RecordingFile::recordingFileWithURL(url)->saveMetadata({{key, save}}));
                }
            });
        for (std::thread &saver : savers)
            saver.join();
        const QVariantMap saved = RecordingFile::recordingFileWithURL(url)->loadMetadataAndReturnError();
        EXPECT_EQ(saved.keys().filter(u"-"_s).size(), Savers * Saves);
    }
}

// The user stops at once, or the microphone gives nothing, and the next take goes into the same file.
TEST(GrowingMemoTest, GoesOnAfterATakeWithoutSound) {
    const AudioBuffer sound = tone({16000, 1}, 1, 440, 0.01f);
    QTemporaryDir folder;
    for (const auto &[name, type] : {std::pair("memo.m4a", AudioFileSettings::Type::M4a),
             std::pair("memo.wav", AudioFileSettings::Type::Wav)}) {
        SCOPED_TRACE(name);
        const QString path = folder.filePath(name);
        ASSERT_TRUE(AudioFileWriter::create(
            path, {.type = type, .format = sound.format()}, AudioFileWriter::Placement::AtOnce)
                        ->finish());
        const auto memo = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
        EXPECT_EQ(memo->loadAudioPropertiesAndReturnError().value("duration"), 0.0);
        EXPECT_FALSE(memo->needsRepair());
        EXPECT_TRUE(memo->saveBookmarks(*make<BookmarkList>()));
        const auto writer = openSoundWriter(path);
        ASSERT_TRUE(writer);
        EXPECT_TRUE(writer->write(sound.samples(), sound.frames()) && writer->finish());
        EXPECT_EQ(AudioFileReader::open(path)->length(), sound.frames());
    }
}
