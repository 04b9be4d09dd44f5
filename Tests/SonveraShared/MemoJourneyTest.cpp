#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Quillar/Quillar.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

// A recording is interrupted, repaired, described, renamed, thrown away, taken back, packed and unpacked.
TEST(MemoJourneyTest, AMemoComesBackAsItWas) {
    registerQuillar();
    QTemporaryDir folder;
    const Url home = Url::fromFilePath(folder.path(), true);
    const AudioBuffer sound = tone({48000, 2}, 3, 440, 0.01f);
    const QString title = u"会議の録音が"_s.repeated(50) + " 1/2: Ä";
    const QVariantMap metadata{{"title", title}, {"uid", "U-1"}, {"star", 1}};
    const auto bookmarks = BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0, title),
        Bookmark::bookmarkWithPosition(1.5, "two\nlines"), Bookmark::bookmarkWithPosition(2, {})});
    const MP4Subtitle transcript({{0.25, 0.5, "Good"}, {1, 1, title}});

    const std::pair<QString, AudioFileSettings::Type> kinds[] = {{"m4a", AudioFileSettings::Type::M4a},
        {"wav", AudioFileSettings::Type::Wav}, {"mp3", AudioFileSettings::Type::Mp3}};
    for (const auto &[extension, type] : kinds) {
        SCOPED_TRACE(extension.toStdString());
        const QString path = folder.filePath("memo." + extension);
        {
            const QString growing = folder.filePath("growing." + extension);
            const auto writer = AudioFileWriter::create(
                growing, {.type = type, .format = sound.format()}, AudioFileWriter::Placement::AtOnce);
            ASSERT_TRUE(writer && writer->write(sound.samples(), sound.frames()));
            ASSERT_TRUE(QFile::copy(growing, path));
        }
        auto memo = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
        memo->setExpectedSampleRate(48000);
        const bool keepsAll = extension != "mp3";
        EXPECT_EQ(memo->needsRepair(), keepsAll);
        EXPECT_EQ(memo->repairFileAndReturnError(), keepsAll);

        Error error;
        ASSERT_TRUE(memo->saveMetadata(metadata, &error)) << qPrintable(error.localizedDescription());
        if (keepsAll)
            ASSERT_TRUE(memo->saveBookmarks(*bookmarks) && memo->saveTranscription(transcript));
        const auto heard = [](const Url &url) { return readAll(*AudioFileReader::open(url.path())); };
        const AudioBuffer expected = heard(memo->fileURL());
        EXPECT_NEAR(double(expected.frames()), double(sound.frames()), 4096);

        const Url renamed = KT_uniqueFileURLWithName(title, extension, home);
        ASSERT_TRUE(KT_mergeFileAtURL(memo->fileURL(), renamed, 0, &error));
        const auto trash = make<KTNSFileManagerTrash>(home.appendingPathComponent("Trash"));
        const Url trashed = trash->urlForTrashingItemAtFileURL(renamed, {}, &error);
        ASSERT_TRUE(trashed) << qPrintable(error.localizedDescription());
        const Url former = trash->originalURLForItemAtURL(
            Url::fromString("trash:///").appendingPathComponent(trashed.lastPathComponent()));
        EXPECT_EQ(former, renamed);
        ASSERT_TRUE(KT_mergeFileAtURL(trashed, former, 0, &error));

        const Url archive = home.appendingPathComponent(extension + ".zip");
        const Url entry =
            Url::fromString("zip://:geheim@/").appendingPathComponent(former.lastPathComponent());
        ASSERT_TRUE(KTNSFileManagerZip::managerForArchiveAtURL(archive)->createFileAtURL(
            entry, former, {{KTNSFileEncryptionKey, KTNSFileManagerZipEncryptionTypeAES256}}, &error))
            << qPrintable(error.localizedDescription());
        const Url unpacked = KTNSFileManagerZip::unzipFileAtURL(
            archive, home.appendingPathComponent(extension), "geheim", &error);
        ASSERT_TRUE(unpacked) << qPrintable(error.localizedDescription());

        memo = RecordingFile::recordingFileWithURL(unpacked);
        EXPECT_TRUE(valuesEqual(memo->loadMetadataAndReturnError(), metadata));
        EXPECT_EQ(difference(heard(unpacked), expected), 0);
        if (!keepsAll)
            continue;
        EXPECT_TRUE(memo->loadBookmarksAndReturnError()->isEqual(*bookmarks));
        EXPECT_EQ(memo->loadTranscriptionAndReturnError(), transcript);
    }
}
