#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "MPEG4/ChapterList.h"
#include "MPEG4/MP4File.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "SonveraShared/AudioFiles/ID3Frames.h"
#include "SonveraShared/AudioFiles/RecordingFileWAV.h"
#include "SonveraShared/Transcription/SVTranscription.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"

#include <QBuffer>
#include <QDir>
#include <QTemporaryDir>
#include <QTimeZone>

#include <sys/xattr.h>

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
            texts.append(u"%1 %2 %3"_s.arg(bookmark->position()).arg(bookmark->text(), bookmark->uid()));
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
        Bookmark::bookmarkWithPosition(3, QString(70'000, u'x')),
        Bookmark::bookmarkWithPosition(29.999, "end \\ \"x\"", {}, "42")});
    QVariantMap dictionary{{"title", "Title ü"}, {"date", QVariant::fromValue(recorded)}, {"uid", "U-1"},
        {"sources",
            QVariantList{QVariantMap{{"URL", QVariant::fromValue(Url::fromString(u"file:///a%20b.m4a"_s))}}}},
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

TEST_F(RecordingFileTest, WhatWasTakenAwayIsInNoByteOfTheFile) {
    const auto saveAll = [](RecordingFile &file, const QString &name) {
        const auto mark = [&](const QString &text) { return Bookmark::bookmarkWithPosition(1, text); };
        EXPECT_TRUE(file.saveMetadata({{"title", u"Talk with "_s + name}, {"tags", name + u" at home"_s}}));
        // Words and bookmarks can't be in others.
        if (file.fileURL().pathExtension() == u"mp3")
            return;
        EXPECT_TRUE(file.saveBookmarks(*BookmarkList::listWithBookmarks({mark(name + u" laughs"_s)})));
        EXPECT_TRUE(file.saveTranscription(MP4Subtitle({{0.5, 1, u"I am "_s + name}})));
        // Changes only what the last save has left.
        EXPECT_TRUE(file.saveMetadata({{"star", 1}}));
    };
    const QString source = u"Magdalena"_s;
    for (const char *name : {"memo.m4a", "memo.wav", "memo.mp3"}) {
        SCOPED_TRACE(name);
        // Other programs put the title before the sound, where its room stays.
        const auto file = make(name, {"-metadata", u"title="_s + source});
        const QString path = file->fileURL().path();
        const QByteArray sound = decodedSoundOf(path);
        auto &files = FileManager::defaultManager();
        const auto count = [&] { return files.contentsOfFile(path).count(source.toUtf8()); };
        EXPECT_GT(count(), 0);
        EXPECT_TRUE(file->saveMetadata({{"title", "Talk"}}));
        EXPECT_EQ(count(), 0) << "of another program";
        for (const QString &other : {u"N."_s, u"somebody whose name is much longer"_s}) {
            saveAll(*file, source);
            EXPECT_GT(count(), 0);
            saveAll(*file, other);
            EXPECT_EQ(count(), 0) << qPrintable(other);
        }
        EXPECT_EQ(decodedSoundOf(path), sound);
    }
}

TEST_F(RecordingFileTest, SavesBehindALink) {
    for (const char *name : {"memo.m4a", "memo.wav", "memo.mp3"}) {
        SCOPED_TRACE(name);
        make(name);
        // Its name may be written in another Unicode form than on the disk.
        const QString link = folder.filePath(u"lié-"_s + name).normalized(QString::NormalizationForm_D);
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

TEST_F(RecordingFileTest, WhatAFileHoldsCountsNotItsName) {
    struct {
        const char *format, *name;
        bool keepsMetadata;
    } const cases[] = {{"ipod", "memo.mp3", true}, {"wav", "memo.m4a", true}, {"mp3", "memo.wav", true},
        {"adts", "memo.m4a", true}, {"caf", "memo.mp3", false}, {"aiff", "memo.wav", false}};
    for (const auto &[format, name, keepsMetadata] : cases) {
        SCOPED_TRACE(format);
        auto file = make(name, {"-f", format});
        const QByteArray sound = decodedSoundOf(file->fileURL().path());
        Error error;
        EXPECT_EQ(file->saveMetadata({{"title", "x"}}, &error), keepsMetadata);
        // Then it has a place elsewhere.
        EXPECT_EQ(error.is(RecordingFileErrorDomain, 0), !keepsMetadata);
        EXPECT_EQ(file->loadMetadataAndReturnError().value("title").toString(), keepsMetadata ? "x" : "");
        EXPECT_EQ(decodedSoundOf(file->fileURL().path()), sound);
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

TEST_F(RecordingFileTest, ReadsMP3FilesOnlyNearTheirSound) {
    auto file = make("memo.mp3");
    const QString path = file->fileURL().path();
    ASSERT_TRUE(file->saveMetadata({{"title", "Long tag"}, {"tags", QString(6 << 20, 'x')}}));
    const QByteArray tagged = FileManager::defaultManager().contentsOfFile(path);
    const QByteArray sound = tagged.sliced(tagged.indexOf("\xff\xfb", 6 << 20));
    const QByteArray title = "TAG" + QByteArray("Old").leftJustified(125, '\0');
    constexpr qint64 gap = 200 << 20;
    const struct {
        const char *name;
        QByteArray start;
        qint64 gap;
        const char *title;
        double duration;
    } cases[] = {{"long tag", tagged, 0, "Long tag", 30}, {"long tag, cut off", tagged, gap, "Long tag", 30},
        {"garbage first", QByteArray(20'000, 'x') + sound, 0, "Old", 30}, {"no sound", {}, gap, "Old", 0}};
    const auto bytesRead = [] {
        return FileManager::defaultManager()
            .contentsOfFile(u"/proc/self/io"_s)
            .split('\n')[0]
            .sliced(7)
            .toLongLong();
    };
    for (const auto &one : cases) {
        QFile written(path);
        ASSERT_TRUE(written.open(QFile::WriteOnly) && written.write(one.start) == one.start.size() &&
                    written.seek(one.start.size() + one.gap) && written.write(title) == title.size());
        written.close();
        const qint64 before = bytesRead();
        EXPECT_EQ(file->loadMetadataAndReturnError().value("title"), one.title) << one.name;
        EXPECT_NEAR(
            file->loadAudioPropertiesAndReturnError().value(RecordingFileAudioPropertyKeyDuration).toDouble(),
            one.duration, 0.1)
            << one.name;
        EXPECT_LT(bytesRead() - before, 64 << 20) << one.name;
    }
}

TEST_F(RecordingFileTest, ADayAloneIsThatDayWestOfGreenwich) {
    const auto file = make("memo.mp3", {"-metadata", "date=2024-05-01"});
    const QVariant date = file->loadMetadataAndReturnError().value("date");
    ASSERT_TRUE(isDate(date));
    for (const char *zone : {"Pacific/Honolulu", "America/New_York", "Pacific/Auckland"})
        EXPECT_EQ(date.value<Date>().toDateTime().toTimeZone(QTimeZone(zone)).date(), QDate(2024, 5, 1))
            << zone;
}

TEST_F(RecordingFileTest, ATitleLeavesTheYearOfOtherPrograms) {
    for (const char *name : {"memo.m4a", "memo.mp3"}) {
        auto file = make(name, {"-metadata", "date=2019"});
        const QVariant date = QVariant::fromValue(Date(700000000));
        ASSERT_TRUE(file->saveMetadata({{"title", "x"}, {"date", date}}));
        EXPECT_EQ(file->loadMetadataAndReturnError().value("date"), date) << name;
        QByteArray year = outputOf("ffprobe",
            {"-v", "error", "-show_entries", "format_tags=date", "-of", "csv=p=0", file->fileURL().path()});
        EXPECT_EQ(year.trimmed(), "2019") << name;
    }
}

TEST_F(RecordingFileTest, KeepsAllFramesAndOldTagsOfMP3Files) {
    auto file = make("memo.mp3", {"-id3v2_version", "3"});
    const QString path = file->fileURL().path();
    QByteArray contents = FileManager::defaultManager().contentsOfFile(path);
    // Frames that version 3 of the tag doesn't know, one that nobody does, and one with what looks like
    // sound.
    constexpr char raw[] = "TSOA\0\0\0\3\0\0\0so"
                           "RVA2\0\0\0\2\0\0r\0"
                           "XYZ9\0\0\0\1\100\0!"
                           "PRIV\0\0\0\5\0\0o\0\377\0\340";
    const QByteArray frames(raw, sizeof raw - 1);
    QByteArray old =
        QByteArray("TAGOld title").leftJustified(33, '\0') + QByteArray("Singer").leftJustified(95, '\0');
    contents = "ID3\3" + QByteArray(5, '\0') + char(frames.size()) + frames +
               contents.mid(contents.indexOf("\xff\xfb")) + old;
    ASSERT_TRUE(FileManager::defaultManager().writeFile(contents, path));
    EXPECT_EQ(file->loadMetadataAndReturnError().value("title"), "Old title");
    ASSERT_TRUE(file->saveMetadata({{"title", "New"}}));
    ASSERT_TRUE(file->saveMetadata({{"star", 1}}));
    const QByteArray saved = FileManager::defaultManager().contentsOfFile(path);
    EXPECT_TRUE(saved.contains(frames));
    EXPECT_EQ(saved.last(128), old.replace(3, 9, QByteArray("New").leftJustified(9, '\0')));
    EXPECT_EQ(saved.count("infoDictionary") + saved.count(QByteArray("i\0n\0f\0o\0D\0", 10)), 1);

    // A second tag, and one of another kind at the end, whose title some players show.
    const QByteArray apeTag = QByteArray::fromHex("0500000000000000") + "Title" + QByteArray(1, '\0') +
                              "Third" + "APETAGEX" + QByteArray::fromHex("d0070000330000000100000000000000") +
                              QByteArray(8, '\0');
    const QByteArray second = contents.first(10 + frames.size());
    ASSERT_TRUE(FileManager::defaultManager().writeFile(
        "ID3\3" + QByteArray(6, '\0') + second + contents.mid(second.size()).chopped(128) + apeTag + old,
        path));
    ASSERT_TRUE(file->saveMetadata({{"title", "Newest"}}));
    const QByteArray tagged = FileManager::defaultManager().contentsOfFile(path);
    EXPECT_TRUE(tagged.contains(second));
    EXPECT_FALSE(tagged.contains("Third"));
    EXPECT_EQ(tagged.count("Newest"), 2);

    // Without a newer tag, what the old one says goes into it.
    ASSERT_TRUE(FileManager::defaultManager().writeFile(contents.mid(contents.indexOf("\xff\xfb")), path));
    ASSERT_TRUE(file->saveMetadata({{"star", 1}}));
    const QByteArray tag = FileManager::defaultManager().contentsOfFile(path).first(1000);
    EXPECT_TRUE(tag.contains("Old title") && tag.contains("Singer"));
}

TEST_F(RecordingFileTest, KeepsWhatOthersAddedToAnM4AFile) {
    auto memo = make("memo.m4a");
    const QByteArray path = memo->fileURL().path().toUtf8();
    const QByteArray cover = "\xff\xd8 a photo";
    auto file = MP4File::fileForUpdatingURL(memo->fileURL());
    file->setMetadata({{"covr", "itsk", cover}, {"@ART", "itsk", "one"}, {"@ART", "itsk", "two"}});
    file->setChapters({{0, "x", {}}, {10, "y", {}}});
    // Titles in UTF-16, and a track that doesn't know its length.
    Mpeg4Document &document = file->document();
    const quint32 chapters = MP4FindChapterTrack(&document);
    Box &movie = document.movie();
    auto samples = *document.samplesOf(*trackWithID(movie, chapters));
    const QByteArray title("\0\6\xfe\xff\0\xe9\x8a\x9e", 8);
    samples[0].offset = document.addMedia(title);
    samples[0].size = quint32(title.size());
    setTrackSamples(movie, *trackWithID(movie, chapters), samples);
    tracksOf(movie).front()->find("tkhd")->setU32At(20, UINT32_MAX);
    ASSERT_TRUE(file->close());
    ASSERT_EQ(::setxattr(path.constData(), "user.xdg.tags", "holiday", 7, 0), 0);

    auto list = memo->loadBookmarksAndReturnError();
    EXPECT_EQ(list->bookmarks().value(0)->text(), u"é語"_s);
    for (const QByteArray &bookmarkPicture : {picture(), QByteArray()}) {
        ASSERT_TRUE(memo->saveBookmarks(
            *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(1, "a", bookmarkPicture)})));
        ASSERT_TRUE(memo->saveMetadata({{"title", "x"}}));
    }
    file = MP4File::fileForReadingFromURL(memo->fileURL());
    QStringList artists;
    for (const MP4MetadataItem &item : file->metadata()) {
        if (item.key() == "@ART")
            artists.append(item.stringValue());
        if (item.key() == "covr") {
            EXPECT_EQ(item.dataValue(), cover);
            artists.append("cover");
        }
    }
    EXPECT_EQ(artists, QStringList({"cover", "one", "two"}));
    EXPECT_NEAR(
        double(movieDuration(file->document().movie())) / movieTimescale(file->document().movie()), 30, 0.1);
    char tags[10];
    EXPECT_EQ(::getxattr(path.constData(), "user.xdg.tags", tags, sizeof tags), 7);
}

TEST_F(RecordingFileTest, ACoverOfABookmarkGoesWithIt) {
    auto memo = make("memo.m4a");
    const auto covers = [&] {
        const auto items = MP4File::fileForReadingFromURL(memo->fileURL())->metadata();
        return std::count_if(
            items.begin(), items.end(), [](const auto &item) { return item.key() == "covr"; });
    };
    for (const auto &[image, count] : {std::pair(picture(), 1), {QByteArray(), 0}}) {
        ASSERT_TRUE(memo->saveBookmarks(
            *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(1, "a", image)})));
        EXPECT_EQ(covers(), count);
    }
}

TEST_F(RecordingFileTest, OtherProgramsSeeTheNewTitleOfAWAVFile) {
    auto file = make("memo.wav", {"-metadata", "title=Old", "-metadata", "artist=Somebody"});
    RiffFile riff;
    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    ASSERT_TRUE(riff.setChunk(
        fourCharCode("id3 "), QByteArray::fromHex("4944330300000000000e544954320000000400000045 6e64")));
    ASSERT_TRUE(riff.setMarkers({{1, 44100, "here"}}));
    ASSERT_TRUE(riff.close());
    const auto tags = [&] {
        return outputOf("ffprobe", {"-v", "error", "-show_entries", "format_tags=title,artist", "-of",
                                       "csv=p=0", file->fileURL().path()})
            .trimmed();
    };
    const QByteArray before = tags();
    ASSERT_TRUE(file->saveMetadata({{"title", "memo"}}));
    EXPECT_EQ(tags(), before);
    ASSERT_TRUE(file->saveMetadata({{"title", "New ü"}}));
    EXPECT_EQ(tags(), "Somebody,New ü");
    EXPECT_EQ(textsOf(file->loadBookmarksAndReturnError()).size(), 1);
}

TEST_F(RecordingFileTest, OtherProgramsSeeTheTextsOfAWAVFilesBookmarks) {
    const auto file = make("memo.wav");
    const auto list = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(1, "a"), Bookmark::bookmarkWithPosition(2, "b")});
    const auto titles = [&] {
        return outputOf("ffprobe",
            {"-v", "error", "-show_entries", "chapter_tags=title", "-of", "csv=p=0", file->fileURL().path()})
            .trimmed();
    };
    ASSERT_TRUE(file->saveBookmarks(*list));
    EXPECT_EQ(titles(), "a\nb");
    // Former versions saved the names first.
    constexpr quint32 cues = fourCharCode("cue "), names = fourCharCode("LIST");
    RiffFile riff;
    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    const QByteArray formerCues = riff.chunk(cues), formerNames = riff.chunk(names);
    ASSERT_TRUE(riff.setMarkers({}) && riff.setChunk(names, formerNames) && riff.setChunk(cues, formerCues));
    ASSERT_TRUE(riff.close());
    EXPECT_EQ(titles(), "");
    ASSERT_TRUE(file->saveBookmarks(*list));
    EXPECT_EQ(titles(), "a\nb");
}

TEST_F(RecordingFileTest, MergesMarkersOfOtherPrograms) {
    auto file = make("memo.wav");
    auto list = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithTime({1500, 1000}, "a", {}, "1"), Bookmark::bookmarkWithPosition(10, "b"),
            Bookmark::bookmarkWithPosition(20, {}, picture(), "unnamed")});
    ASSERT_TRUE(file->saveBookmarks(*list));
    RiffFile riff;
    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    auto markers = riff.markers().value();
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
    // Other programs' notes belong to its number.
    ASSERT_TRUE(file->saveBookmarks(*BookmarkList::listWithBookmarks(merged)));
    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::Read));
    EXPECT_EQ(riff.markers()->last(), (RiffMarker{9, 25 * 44100.0, "new"}));

    ASSERT_TRUE(riff.open(file->fileURL().path(), RiffFile::Access::ReadWrite));
    ASSERT_TRUE(riff.setChunk(fourCharCode("SVbl"), {}));
    ASSERT_TRUE(riff.close());
    EXPECT_EQ(textsOf(file->loadBookmarksAndReturnError()).value(0), "1.5 a 1");
    // A damaged file may name places before the sound.
    EXPECT_TRUE(
        file->saveBookmarks(*BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(-9, "a")})));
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

TEST_F(RecordingFileTest, KeepsAPictureOnceThatManyBookmarksShow) {
    const QByteArray cover = picture() + QByteArray(100'000, 'x');
    QList<Bookmark::Pointer> chapters;
    for (int i = 0; i < 20; ++i)
        chapters.append(Bookmark::bookmarkWithPosition(i, u"Chapter %1"_s.arg(i), cover));
    const auto bookmarks = BookmarkList::listWithBookmarks(chapters);
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        const auto file = make(name);
        const qint64 size = QFileInfo(file->fileURL().path()).size();
        ASSERT_TRUE(file->saveBookmarks(*bookmarks));
        EXPECT_LT(QFileInfo(file->fileURL().path()).size() - size, 4 * cover.size()) << name;
        const auto found = file->loadBookmarksAndReturnError();
        EXPECT_TRUE(found && found->isEqual(*bookmarks)) << name;
    }
}

TEST_F(RecordingFileTest, NeitherLosesNorDoublesBookmarksOfOddTexts) {
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        const auto file = make(name);
        for (const QString &text : {u" "_s, u"\ufeffpasted"_s, u"zero\0byte"_s}) {
            ASSERT_TRUE(file->saveBookmarks(
                *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0, text, picture(), "1"),
                    Bookmark::bookmarkWithPosition(1, text, {}, "2")})));
            const auto found = file->loadBookmarksAndReturnError();
            ASSERT_TRUE(found && found->count() == 2) << name << qPrintable(text);
            EXPECT_EQ(found->bookmarkAtIndex(0)->imageData(), picture());
            EXPECT_EQ(found->bookmarkAtIndex(1)->uid(), "2");
        }
    }
}

TEST_F(RecordingFileTest, AFailedReadLosesNothing) {
    struct State {
        QVariantMap metadata;
        QStringList bookmarks;
        MP4Subtitle transcript;
        QList<float> sound;
        bool operator==(const State &) const = default;
    };
    const auto stateOf = [](RecordingFile &file) {
        QList<float> sound;
        if (const auto reader = AudioFileReader::open(file.fileURL().path())) {
            sound.resize(reader->length());
            reader->read(sound.data(), sound.size());
        }
        return State{file.loadMetadataAndReturnError(), textsOf(file.loadBookmarksAndReturnError()),
            file.loadTranscriptionAndReturnError(), sound};
    };
    const auto listOf = [](const char *text) {
        return BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.2, text, {}, "1"),
            Bookmark::bookmarkWithPosition(0.5, "b", picture(), "2")});
    };
    const std::function<bool(RecordingFile &)> changes[] = {
        [](RecordingFile &file) {
            return file.saveMetadata({{"title", "new"}});
        },
        [&](RecordingFile &file) { return file.saveBookmarks(*listOf("new")); },
        [](RecordingFile &file) {
            return file.saveTranscription(MP4Subtitle({{0.1, 0.2, "new"}}));
        },
    };
    auto &files = FileManager::defaultManager();
    for (const char *name : {"memo.m4a", "memo.wav", "memo.mp3"}) {
        const QString path = folder.filePath(name);
        makeSoundFile(path, 1, {"-metadata", "artist=Somebody"});
        const auto file = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
        ASSERT_TRUE(file->saveMetadata({{"title", "old"}, {"uid", "U"}}));
        const bool isWhole = file->saveBookmarks(*listOf("old"));
        EXPECT_EQ(file->saveTranscription(MP4Subtitle({{0.1, 0.2, "old"}})), isWhole);
        const QByteArray content = files.contentsOfFile(path);
        const State before = stateOf(*file);
        for (int change = 0; change < (isWhole ? 3 : 1); ++change) {
            ASSERT_TRUE(files.writeFile(content, path));
            ASSERT_TRUE(changes[change](*file));
            const State after = stateOf(*file);
            EXPECT_NE(before, after);
            int failing = 0;
            for (int reads = 1; failing < reads;) {
                ASSERT_TRUE(files.writeFile(content, path));
                bool isSaved;
                {
                    FailingFileReads failure(++failing);
                    isSaved = changes[change](*file);
                    reads = failure.count();
                }
                const State now = stateOf(*file);
                EXPECT_TRUE(now == after || (!isSaved && now == before))
                    << name << change << failing << qPrintable(now.bookmarks.join('|'));
            }
        }
        // Nor does what can't be read look like nothing.
        ASSERT_TRUE(files.writeFile(content, path));
        int failing = 0;
        for (int reads = 1; failing < reads;) {
            Error problems[3];
            State now = before;
            {
                FailingFileReads failure(++failing);
                const auto same = RecordingFile::recordingFileWithURL(file->fileURL());
                now.metadata = same->loadMetadataAndReturnError(&problems[0]);
                now.bookmarks = textsOf(same->loadBookmarksAndReturnError(&problems[1]));
                now.transcript = same->loadTranscriptionAndReturnError(&problems[2]);
                reads = failure.count();
            }
            EXPECT_TRUE(problems[0] || now.metadata == before.metadata) << name << failing;
            EXPECT_TRUE(problems[1] || now.bookmarks == before.bookmarks) << name << failing;
            EXPECT_TRUE(problems[2] || now.transcript == before.transcript) << name << failing;
        }
    }
}

TEST_F(RecordingFileTest, BookmarksThatAFileHasNoRoomForAreRefused) {
    const struct {
        quint32 size, count;
        bool areEachInAChunk;
    } cases[] = {{1, 1 << 20, false}, {60'000, 1 << 17, true}, {20, 120'000, true}};
    for (const auto &[size, count, areEachInAChunk] : cases) {
        const auto file = make("memo.m4a");
        ASSERT_TRUE(file->saveBookmarks(
            *BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0, "one")})));
        Mpeg4Document document;
        ASSERT_TRUE(document.open(file->fileURL().path(), DiskFile::Mode::Writing));
        Box &table = *sampleTableOf(*trackWithID(document.movie(), MP4FindChapterTrack(&document)));
        table.find("stsz")->content = BigEndianWriter().u32(0).u32(size).u32(count);
        table.find("stsc")->content =
            BigEndianWriter().u32(0).u32(1).u32(1).u32(areEachInAChunk ? 1 : count).u32(1);
        if (areEachInAChunk)
            writeChunkOffsets(table, std::vector<quint64>(count, 1000));
        ASSERT_TRUE(document.commit());
        document.close();
        Error error;
        EXPECT_FALSE(file->loadBookmarksAndReturnError(&error)) << size;
        EXPECT_TRUE(isDamage(error)) << size;
    }
}

TEST_F(RecordingFileTest, ATitleThatOthersGaveSinceCounts) {
    auto &files = FileManager::defaultManager();
    // As programs do that keep items which they don't know.
    const auto tag = [&](const Url &url, const QString &title, const QString &date) {
        if (const auto file = url.pathExtension() == "m4a" ? MP4File::fileForUpdatingURL(url) : nullptr) {
            auto items = file->metadata();
            for (MP4MetadataItem &item : items)
                if (item.key() == "@nam" || item.key() == "@day")
                    item.setValue(item.key() == "@nam" ? title : date);
            file->setMetadata(items);
            return file->close();
        }
        const QByteArray content = files.contentsOfFile(url.path());
        const qsizetype size = qsizetype(ID3Frames::sizeOfTag(content));
        ID3Frames frames;
        frames.parse(content.first(size));
        for (const auto &[frame, text] : {std::pair("TIT2", title), {"TDRC", date}}) {
            frames.remove(frame);
            frames.addText(frame, text);
        }
        return files.writeFile(frames.toBytes() + content.sliced(size), url.path());
    };
    const auto moment = [](int hour) {
        return Date::fromDateTime(QDateTime(QDate(2021, 3, 28), QTime(hour, 30), Qt::UTC));
    };
    for (const char *name : {"memo.m4a", "memo.mp3"}) {
        SCOPED_TRACE(name);
        const auto file = make(name);
        ASSERT_TRUE(
            file->saveMetadata({{"title", "ours"}, {"date", QVariant::fromValue(moment(1))}, {"uid", "U"}}));
        ASSERT_TRUE(tag(file->fileURL(), "theirs", "2021-03-28T02:30:00Z"));
        ASSERT_TRUE(file->saveMetadata({{"star", 1}}));
        QVariantMap metadata = file->loadMetadataAndReturnError();
        EXPECT_EQ(metadata.value("title"), "theirs");
        EXPECT_EQ(metadata.value("uid"), "U");
        // Some programs shorten the dates of MP3 files.
        EXPECT_EQ(
            metadata.value("date").value<Date>(), moment(file->fileURL().pathExtension() == "m4a" ? 2 : 1));
        // No title is no new title.
        for (const char *none : {"", "  "}) {
            ASSERT_TRUE(tag(file->fileURL(), none, ""));
            EXPECT_EQ(file->loadMetadataAndReturnError().value("title"), "theirs");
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
        {"@nam", "itsk", "given since"},
        {"bookmarkIdentifiers", "com.vexmora.Sonvera", archive(QVariantList{"id"}, "a")}});
    ASSERT_TRUE(file->close());
    EXPECT_EQ(m4a->loadMetadataAndReturnError(), (QVariantMap{{"title", "given since"}}));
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

TEST_F(RecordingFileTest, RepairsATableThatClaimsMoreThanMemoryHolds) {
    const auto file = make("memo.m4a");
    Mpeg4Document document;
    ASSERT_TRUE(document.open(file->fileURL().path(), DiskFile::Mode::Writing));
    sampleTableOf(*tracksOf(document.movie()).front())->find("stco")->setU32At(4, 1 << 28);
    ASSERT_TRUE(document.commit());
    document.close();
    EXPECT_TRUE(file->needsRepair());
    EXPECT_TRUE(file->repairFileAndReturnError());
    EXPECT_FALSE(file->needsRepair());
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
    // Other programs ask for no lock.
    ASSERT_TRUE(changing.open(path, DiskFile::Mode::Writing));
    EXPECT_FALSE(file->repairFileAndReturnError());
    changing.close();
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(path), unfinished);
    EXPECT_TRUE(file->repairFileAndReturnError());
    EXPECT_EQ(decodedSoundOf(path), sound);
    EXPECT_EQ(
        QDir(folder.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 1);
}
