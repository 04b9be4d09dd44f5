#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "MPEG4/MP4File.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "SonveraShared/AudioFiles/RecordingFileWAV.h"
#include "SonveraShared/Transcription/SVTranscription.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"

#include <QBuffer>
#include <QDir>
#include <QTemporaryDir>

namespace {
const Date recorded(600'000'000.25);

class RecordingFileTest : public testing::Test {
protected:
    /// A memo of 30 seconds.
    std::shared_ptr<RecordingFile> make(const QString &name, const QStringList &options = {}) {
        makeSoundFile(folder.filePath(name), 30, options);
        return RecordingFile::recordingFileWithURL(Url::fromFilePath(folder.filePath(name), false));
    }
    static QStringList textsOf(const std::shared_ptr<BookmarkList> &list) {
        QStringList texts;
        for (const auto &bookmark : list ? list->bookmarks() : QList<Bookmark::Pointer>())
            texts.append(
                QStringLiteral("%1 %2 %3").arg(bookmark->position()).arg(bookmark->text(), bookmark->uid()));
        return texts;
    }
    static QByteArray picture() {
        QImage image(32, 24, QImage::Format_RGB32);
        image.fill(Qt::green);
        QByteArray bytes;
        QBuffer buffer(&bytes);
        buffer.open(QBuffer::WriteOnly);
        image.save(&buffer, "JPEG");
        return bytes;
    }

    QTemporaryDir folder;
};
} // namespace

TEST_F(RecordingFileTest, KeepsAllThatBelongsToAMemo) {
    MP4Subtitle transcript({{0.5, 1, "Good"}, {1.5, 1.25, "morning \"all\" ü"}});
    auto bookmarks = BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(1.001, "one\ntwo"),
        Bookmark::bookmarkWithPosition(2.5, {}, picture()),
        Bookmark::bookmarkWithPosition(29.999, "end \\ \"x\"", {}, "42")});
    QVariantMap dictionary{{"title", "Title ü"}, {"date", QVariant::fromValue(recorded)}, {"uid", "U-1"},
        {"sources", QVariantList{QVariantMap{
                        {"URL", QVariant::fromValue(Url::fromString(u"file:///a%20b.m4a"_qs))}}}},
        {"volume", 1.5}};
    for (const char *name : {"memo.M4A", "memo.wav"}) {
        SCOPED_TRACE(name);
        auto file = make(name);
        QByteArray sound = decodedSoundOf(file->fileURL().path());
        EXPECT_TRUE(file->loadMetadataAndReturnError().value("uid").isNull());
        EXPECT_FALSE(file->loadBookmarksAndReturnError());
        Error error;
        ASSERT_TRUE(file->saveMetadata(dictionary, &error)) << qPrintable(error.localizedDescription());
        ASSERT_TRUE(file->saveTranscription(transcript, &error)) << qPrintable(error.localizedDescription());
        ASSERT_TRUE(file->saveBookmarks(*bookmarks, &error)) << qPrintable(error.localizedDescription());
        ASSERT_TRUE(file->saveMetadata({{"title", "New"}, {"star", 1}}));

        QVariantMap expected = dictionary;
        expected.insert({{"title", "New"}, {"star", 1}});
        EXPECT_TRUE(valuesEqual(file->loadMetadataAndReturnError(), expected));
        EXPECT_EQ(file->loadTranscriptionAndReturnError(), transcript);
        auto loaded = file->loadBookmarksAndReturnError();
        ASSERT_TRUE(loaded);
        EXPECT_TRUE(loaded->isEqual(*bookmarks)) << qPrintable(textsOf(loaded).join('|'));
        EXPECT_EQ(decodedSoundOf(file->fileURL().path()), sound);
        EXPECT_FALSE(file->needsRepair());
        EXPECT_FALSE(file->repairFileAndReturnError());
        EXPECT_FALSE(file->needsUpdateFormat());

        EXPECT_TRUE(file->saveTranscription({}));
        EXPECT_TRUE(file->loadTranscriptionAndReturnError().isNull());
        EXPECT_TRUE(file->saveBookmarks(*::make<BookmarkList>()));
        EXPECT_EQ(textsOf(file->loadBookmarksAndReturnError()), QStringList());
        EXPECT_EQ(decodedSoundOf(file->fileURL().path()), sound);
    }
}

TEST_F(RecordingFileTest, SavesBehindALink) {
    for (const char *name : {"memo.m4a", "memo.wav", "memo.mp3"}) {
        SCOPED_TRACE(name);
        make(name);
        // Its name may be written in another Unicode form than on the disk.
        const QString link = folder.filePath(u"lié-"_qs + name).normalized(QString::NormalizationForm_D);
        ASSERT_TRUE(QFile::link(folder.filePath(name), link));
        auto linked = RecordingFile::recordingFileWithURL(
            Url::fromFilePath(link.normalized(QString::NormalizationForm_C), false));
        EXPECT_TRUE(linked->saveMetadata({{"title", "x"}}));
        bool keepsBookmarks = !link.endsWith(".mp3");
        if (keepsBookmarks)
            EXPECT_TRUE(linked->saveBookmarks(
                *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(1, "one")})));
        EXPECT_TRUE(QFileInfo(link).isSymLink());
        auto file = RecordingFile::recordingFileWithURL(Url::fromFilePath(folder.filePath(name), false));
        EXPECT_EQ(file->loadMetadataAndReturnError().value("title"), "x");
        EXPECT_EQ(textsOf(file->loadBookmarksAndReturnError()).size(), keepsBookmarks ? 1 : 0);
    }
}

TEST_F(RecordingFileTest, TellsWhatItCannotDo) {
    auto unknown = RecordingFile::recordingFileWithURL(Url::fromFilePath(folder.filePath("memo.caf"), false));
    auto missing =
        RecordingFile::recordingFileWithURL(Url::fromFilePath(folder.filePath("missing.m4a"), false));
    Error error;
    EXPECT_FALSE(unknown->saveMetadata({{"title", "x"}}, &error));
    EXPECT_TRUE(error.is(RecordingFileErrorDomain, 0));
    for (const char *name : {"missing.m4a", "missing.wav", "missing.mp3"}) {
        missing->setFileURL(Url::fromFilePath(folder.filePath(name), false));
        auto file = RecordingFile::recordingFileWithURL(missing->fileURL());
        error = {};
        EXPECT_FALSE(file->saveMetadata({{"title", "x"}}, &error)) << name;
        EXPECT_TRUE(error.isNoSuchFile()) << name;
        EXPECT_FALSE(FileManager::defaultManager().fileExists(file->fileURL().path())) << name;
        EXPECT_TRUE(file->loadAudioPropertiesAndReturnError().isEmpty());
        EXPECT_FALSE(file->needsRepair());
        file->setFileURL({});
        EXPECT_FALSE(file->saveMetadata({}, &error));
        EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileNoSuchFile));
    }
}

TEST_F(RecordingFileTest, TagsMP3Files) {
    auto file = make(
        "memo.mp3", {"-metadata", "title=Before", "-metadata", "artist=Somebody", "-id3v2_version", "3"});
    QByteArray sound = decodedSoundOf(file->fileURL().path());
    EXPECT_EQ(file->loadMetadataAndReturnError(), (QVariantMap{{"title", "Before"}}));
    QVariantMap dictionary{
        {"title", "Titel ü 語"}, {"date", QVariant::fromValue(recorded)}, {"tags", QString(5000, 'x')}};
    ASSERT_TRUE(file->saveMetadata(dictionary));
    ASSERT_TRUE(file->saveMetadata({{"star", 1}}));
    dictionary.insert("star", 1);
    EXPECT_TRUE(valuesEqual(file->loadMetadataAndReturnError(), dictionary));
    EXPECT_EQ(decodedSoundOf(file->fileURL().path()), sound);
    QByteArray tags =
        outputOf("ffprobe", {"-v", "error", "-show_entries", "format_tags", file->fileURL().path()});
    for (const char *tag :
        {"TAG:title=Titel ü 語", "TAG:artist=Somebody", "TAG:encoder=Sonvera", "TAG:date=2020-01-06"})
        EXPECT_THAT(tags.toStdString(), testing::HasSubstr(tag));
    Error error;
    EXPECT_FALSE(file->saveBookmarks(*::make<BookmarkList>(), &error));
    EXPECT_TRUE(error.is(RecordingFileErrorDomain, 0));
}

TEST_F(RecordingFileTest, ATitleLeavesTheYearOfOtherPrograms) {
    for (const char *name : {"memo.m4a", "memo.mp3"}) {
        auto file = make(name, {"-metadata", "date=2019"});
        ASSERT_TRUE(file->saveMetadata({{"title", "x"}}));
        QByteArray year = outputOf("ffprobe",
            {"-v", "error", "-show_entries", "format_tags=date", "-of", "csv=p=0", file->fileURL().path()});
        EXPECT_EQ(year.trimmed(), "2019") << name;
    }
}

TEST_F(RecordingFileTest, MergesMarkersOfOtherPrograms) {
    auto file = make("memo.wav");
    auto list = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithTime({1500, 1000}, "a", {}, "1"), Bookmark::bookmarkWithPosition(10, "b"),
            Bookmark::bookmarkWithPosition(20, {}, picture(), "unnamed")});
    ASSERT_TRUE(file->saveBookmarks(*list));
    RiffFile riff;
    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    auto markers = riff.markers();
    ASSERT_EQ(markers.size(), 3);
    EXPECT_EQ(markers[0], (RiffMarker{1, 66150, "a"}));
    QSet<qint32> identifiers{markers[0].identifier, markers[1].identifier, markers[2].identifier};
    EXPECT_EQ(identifiers.size(), 3);

    markers[1].framePosition += 44100 * 0.005;
    markers[1].name = "other";
    markers[2].name = "named now";
    markers.append({9, 25 * 44100.0, "new"});
    ASSERT_TRUE(riff.setMarkers(markers));
    ASSERT_TRUE(riff.close());
    auto merged = file->loadBookmarksAndReturnError()->bookmarks();
    ASSERT_EQ(merged.size(), 5);
    EXPECT_EQ(merged[1]->text(), "b");
    EXPECT_EQ(merged[2]->text(), "other");
    EXPECT_EQ(merged[3]->text(), "named now");
    EXPECT_EQ(merged[3]->uid(), "unnamed");
    EXPECT_EQ(merged[3]->imageData(), picture());
    EXPECT_EQ(merged[4]->text(), "new");

    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    ASSERT_TRUE(riff.setChunk(fourCharCode("SVbl"), {}));
    ASSERT_TRUE(riff.close());
    EXPECT_EQ(textsOf(file->loadBookmarksAndReturnError()).value(0), "1.5 a 1");
}

TEST_F(RecordingFileTest, AnInterruptedSaveLeavesTheOldOrTheNewBookmarks) {
    auto oldList = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(1, "a"), Bookmark::bookmarkWithPosition(2, "b")});
    auto newList = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(1, "renamed"), Bookmark::bookmarkWithPosition(3, "c")});
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        auto file = make(name);
        ASSERT_TRUE(file->saveBookmarks(*oldList));
        const QString path = file->fileURL().path();
        const QByteArray before = FileManager::defaultManager().contentsOfFile(path);
        bool isInterrupted = true;
        for (int n = 1; isInterrupted; ++n) {
            ASSERT_TRUE(FileManager::defaultManager().writeFile(before, path));
            bool isSaved;
            {
                // Nothing is written any more from the n-th time on.
                FailingFileWrites writes(n);
                isSaved = file->saveBookmarks(*newList);
                isInterrupted = writes.count() >= n;
            }
            auto found = file->loadBookmarksAndReturnError();
            ASSERT_TRUE(found);
            EXPECT_TRUE(found->isEqual(*newList) || (!isSaved && found->isEqual(*oldList)))
                << name << n << qPrintable(textsOf(found).join('|'));
        }
    }
}

TEST_F(RecordingFileTest, ReadsArchivesOfOldVersions) {
    auto archive = [](const QVariant &value, const char *root) { return KeyedArchive::archive(value, root); };
    auto wav = make("memo.wav");
    RiffFile riff;
    ASSERT_TRUE(riff.open(wav->fileURL().path(), RiffFile::Access::ReadWrite));
    ASSERT_TRUE(riff.setChunk(fourCharCode("SVif"), archive(QVariantMap{{"title", "old"}}, "d")));
    auto list = BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(3, "three")});
    ASSERT_TRUE(riff.setChunk(fourCharCode("SVbl"), archive(variantOf(list), "sa")));
    ASSERT_TRUE(riff.close());
    EXPECT_EQ(wav->loadMetadataAndReturnError().value("title"), "old");
    EXPECT_TRUE(wav->loadBookmarksAndReturnError()->isEqual(*list));

    auto m4a = make("memo.m4a");
    auto file = MP4File::fileForUpdatingURL(m4a->fileURL());
    file->setChapters({{0, "x", {}}});
    file->setMetadata({{"infoDictionary", "com.vexmora.Sonvera", archive(QVariantMap{{"title", "old"}}, "d")},
        {"@nam", "itsk", "not read"},
        {"bookmarkIdentifiers", "com.vexmora.Sonvera", archive(QVariantList{"id"}, "a")}});
    ASSERT_TRUE(file->close());
    EXPECT_EQ(m4a->loadMetadataAndReturnError(), (QVariantMap{{"title", "old"}}));
    EXPECT_EQ(textsOf(m4a->loadBookmarksAndReturnError()), QStringList{"0 x id"});
}

TEST_F(RecordingFileTest, ReadsAndWritesTheFieldsOfARecord) {
    auto file = make("memo.m4a");
    auto list = BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(3, "three")});
    AudioFileMetadata metadata{"Title", recorded, "uid", list};
    ASSERT_TRUE(file->writeMetadata(metadata));
    AudioFileMetadata changed =
        metadata.metadataByChangingTitle("Other").metadataByNilingFieldsEqualTo(metadata);
    EXPECT_TRUE(!changed.date && changed.uid.isNull() && !changed.bookmarkList);
    ASSERT_TRUE(file->writeMetadata(changed));
    AudioFileMetadata read = AudioFileMetadata::metadataWithURL(file->fileURL());
    EXPECT_EQ(read.title, "Other");
    EXPECT_EQ(read.date, recorded);
    EXPECT_EQ(read.uid, "uid");
    EXPECT_TRUE(read.bookmarkList->isEqual(*list));
    EXPECT_TRUE(metadata.metadataBySettingFields(changed).uid.isNull());
}

TEST_F(RecordingFileTest, RemovesReferencesToMissingChapters) {
    auto memo = make("memo.m4a");
    EXPECT_FALSE(memo->updateFormatAndReturnError());
    Mpeg4Document document;
    ASSERT_TRUE(document.open(memo->fileURL().path(), DiskFile::Mode::Writing));
    addReference(*tracksOf(document.movie()).front(), fourCharCode("chap"), 99);
    ASSERT_TRUE(document.commit());
    document.close();
    EXPECT_TRUE(memo->needsUpdateFormat());
    EXPECT_TRUE(memo->updateFormatAndReturnError());
    EXPECT_FALSE(memo->needsUpdateFormat());
}

TEST_F(RecordingFileTest, CanBeReadWhileItIsRepaired) {
    struct Repair : RecordingFileWAV {
        QVariant title;
        bool repairFileAtURL(const Url &, Error *) override {
            title = loadMetadataAndReturnError().value("title");
            return false;
        }
    } repair;
    const auto file = make("memo.wav");
    ASSERT_TRUE(file->saveMetadata({{"title", "Lecture"}}));
    repair.setFileURL(file->fileURL());
    EXPECT_FALSE(repair.repairFileAndReturnError());
    EXPECT_EQ(repair.title, "Lecture");
}

TEST_F(RecordingFileTest, RepairsACopy) {
    auto file = make("memo.wav", {"-bitexact"});
    const QString path = file->fileURL().path();
    QByteArray sound = decodedSoundOf(path);
    EXPECT_FALSE(file->repairFileAndReturnError());

    // A recording that was never closed: its sizes say 0.
    QByteArray whole = FileManager::defaultManager().contentsOfFile(path);
    QByteArray unfinished = whole;
    unfinished.replace(4, 4, QByteArray(4, '\0'));
    unfinished.replace(unfinished.indexOf("data") + 4, 4, QByteArray(4, '\0'));
    ASSERT_TRUE(FileManager::defaultManager().writeFile(unfinished, path));
    EXPECT_TRUE(file->needsRepair());
    auto progress = ::make<PlatformProgress>(1);
    progress->cancel();
    progress->becomeCurrent(1);
    EXPECT_FALSE(file->repairFileAndReturnError());
    progress->resignCurrent();
    DiskFile changing;
    ASSERT_TRUE(changing.openLocked(path, DiskFile::Mode::Writing));
    EXPECT_FALSE(file->repairFileAndReturnError());
    changing.close();
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), unfinished);
    EXPECT_TRUE(file->repairFileAndReturnError());
    EXPECT_EQ(decodedSoundOf(path), sound);
    EXPECT_EQ(
        QDir(folder.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 1);
}
