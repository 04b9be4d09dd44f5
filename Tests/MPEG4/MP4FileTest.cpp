#include "MPEG4/MP4File.h"
#include "MPEG4/ChapterList.h"
#include "MPEG4/TextTrack.h"
#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/Values.h"
#include "Tests/Support/Drawings.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImage>
#include <QTemporaryDir>

namespace {
QByteArray pictureOf(Qt::GlobalColor color, const char *format) {
    QImage image(64, 48, QImage::Format_RGB32);
    image.fill(color);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QBuffer::WriteOnly);
    image.save(&buffer, format);
    return bytes;
}

class MP4FileTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        QTemporaryDir folder;
        makeSoundFile(folder.filePath("made.m4a"), 30);
        sound = decodedSoundOf(folder.filePath("made.m4a"));
        QFile file(folder.filePath("made.m4a"));
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        contents = file.readAll();
    }
    void SetUp() override {
        QFile made(url.path());
        ASSERT_TRUE(made.open(QFile::WriteOnly));
        made.write(contents);
        made.close();
        file = MP4File::fileForUpdatingURL(url);
        ASSERT_TRUE(file);
    }
    void TearDown() override { EXPECT_EQ(decodedSoundOf(url.path()), sound); }

    void reopen() {
        ASSERT_TRUE(file->close());
        file = MP4File::fileForUpdatingURL(url);
        ASSERT_TRUE(file);
    }

    /// Duration and sync flag of each sample of a track, as "10000s 20000".
    QByteArray samplesOf(quint32 trackID) {
        QByteArray text;
        const Box *track = trackWithID(file->document().movie(), trackID);
        if (!track)
            return "no track";
        const auto samples = file->document().samplesOf(*track).value();
        for (const Mpeg4Sample &sample : samples)
            text += QByteArray::number(sample.duration) + (sample.isSync ? "s " : " ");
        return text.trimmed();
    }

    static inline QByteArray contents, sound;
    QTemporaryDir folder;
    Url url = Url::fromFilePath(folder.filePath("memo ä.m4a"), false);
    std::shared_ptr<MP4File> file;
};
} // namespace

TEST_F(MP4FileTest, KeepsChaptersWithPictures) {
    QByteArray png = pictureOf(Qt::red, "PNG"), jpeg = pictureOf(Qt::blue, "JPEG");
    QString longTitle(2000, u'ü');
    ASSERT_TRUE(file->setChapters({{5, longTitle, {}}, {10.3, "two", png}, {20.7, "", jpeg}}));
    reopen();
    auto chapters = file->chapters();
    ASSERT_TRUE(chapters);
    ASSERT_EQ(chapters->size(), 3);
    EXPECT_EQ(chapters->at(0).position, 5);
    EXPECT_EQ(chapters->at(0).title, longTitle);
    EXPECT_TRUE(chapters->at(0).imageData.isNull());
    EXPECT_EQ(chapters->at(1).position, 10.3);
    EXPECT_EQ(MP4_artType(chapters->at(1).imageData), 3);
    EXPECT_EQ(QImage::fromData(chapters->at(1).imageData).size(), QSize(64, 48));
    EXPECT_EQ(chapters->at(2).imageData, jpeg);
    EXPECT_EQ(samplesOf(MP4FindChapterTrack(&file->document())), "5000s 5300s 10400s 9300s");
    EXPECT_EQ(samplesOf(MP4FindChapterImageTrack(&file->document())), "5000 5300 10400s 9300s");

    // A list that begins at zero needs no entry before it; one without pictures no track for them.
    file->setChapters({{0, "start", {}}, {10, "rest", {}}});
    reopen();
    EXPECT_EQ(samplesOf(MP4FindChapterTrack(&file->document())), "10000s 20000s");
    EXPECT_EQ(samplesOf(MP4FindChapterImageTrack(&file->document())), "no track");
    QByteArray probed = outputOf("ffprobe", {"-v", "error", "-show_chapters", "-of", "csv=p=0", url.path()});
    EXPECT_THAT(probed.toStdString(), testing::HasSubstr("10.000000,30000,30.000000,rest"));

    file->setChapters({});
    reopen();
    EXPECT_FALSE(file->chapters());
    EXPECT_EQ(tracksOf(file->document().movie()).size(), 1);
}

TEST_F(MP4FileTest, TakesInNoPictureFilesThatADrawingNames) {
    QFile named(folder.filePath("private.png"));
    ASSERT_TRUE(named.open(QFile::WriteOnly));
    named.write(pictureOf(Qt::red, "PNG"));
    named.close();
    const QByteArray drawing = drawingNaming(named.fileName());
    QByteArray jpeg = pictureOf(Qt::blue, "JPEG");
    ASSERT_TRUE(file->setChapters({{1, "drawing", drawing}, {2, "picture", jpeg}}));
    reopen();
    const auto chapters = file->chapters();
    ASSERT_TRUE(chapters);
    ASSERT_EQ(chapters->size(), 2);
    EXPECT_TRUE(chapters->at(0).imageData.isEmpty());
    EXPECT_EQ(chapters->at(1).imageData, jpeg);
}

TEST_F(MP4FileTest, StoresThePictureOfManyChaptersOnce) {
    const QByteArray cover = pictureOf(Qt::blue, "JPEG") + QByteArray(1 << 20, '\0');
    QList<MP4Chapter> chapters;
    for (int second = 1; second < 20; ++second)
        chapters.append({double(second), "chapter", QByteArray(cover.constData(), cover.size())});
    chapters.last().imageData = pictureOf(Qt::red, "JPEG");
    ASSERT_TRUE(file->setChapters(chapters));
    reopen();
    EXPECT_LT(QFileInfo(url.path()).size(), contents.size() + 2 * cover.size());
    const auto read = file->chapters();
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), chapters.size());
    for (qsizetype i = 0; i < chapters.size(); ++i)
        EXPECT_TRUE(read->at(i).imageData == chapters[i].imageData) << i;
}

TEST_F(MP4FileTest, WhatLiesBehindTheEndDoesNotLengthenTheFile) {
    quint64 duration = movieDuration(file->document().movie());
    file->setChapters({{1, "here", {}}, {50, "behind", pictureOf(Qt::blue, "JPEG")}});
    file->setSubtitle(MP4Subtitle({{1, 1, "here"}, {60, 5, "behind"}}));
    reopen();
    EXPECT_EQ(file->chapters()->at(1).position, 50);
    EXPECT_EQ(file->subtitle().segments().at(1), (MP4SubtitleSegment{60, 5, "behind"}));
    EXPECT_EQ(movieDuration(file->document().movie()), duration);
    QByteArray probed = outputOf(
        "ffprobe", {"-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", url.path()});
    EXPECT_EQ(probed.trimmed(), "30.000000");
}

TEST_F(MP4FileTest, OneFailedWriteDoesNotCostTheChanges) {
    bool hasFailed = true;
    for (int n = 1; hasFailed; ++n) {
        QString title = QString::number(n);
        file->setChapters({{0, title, {}}});
        Error error;
        FailingFileWrites writes(n, EDQUOT, true);
        EXPECT_TRUE(file->close(&error)) << n;
        EXPECT_FALSE(error) << n;
        hasFailed = writes.count() >= n;
        file = MP4File::fileForUpdatingURL(url);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->chapters()->at(0).title, title);
    }
}

TEST_F(MP4FileTest, TellsWhatCouldNotBeSaved) {
    // Somebody cuts the file off while it is open here.
    ASSERT_TRUE(QFile::resize(url.path(), 1000));
    file->setSubtitle({});
    Error error;
    EXPECT_FALSE(file->close(&error));
    EXPECT_TRUE(error);
    SetUp();
}

TEST_F(MP4FileTest, MakesNewFiles) {
    Url made = Url::fromFilePath(folder.filePath("new.m4a"), false);
    EXPECT_FALSE(MP4File::fileForUpdatingURL(made));
    for (const char *title : {"made", "changed"}) {
        auto created = MP4File::fileForWritingToURL(made);
        ASSERT_TRUE(created);
        created->setMetadata({{"@nam", "itsk", title}});
        ASSERT_TRUE(created->close());
        QByteArray probed = outputOf(
            "ffprobe", {"-v", "error", "-show_entries", "format_tags=title", "-of", "csv=p=0", made.path()});
        EXPECT_EQ(probed.trimmed(), title);
    }
}

TEST_F(MP4FileTest, ManyChaptersDoNotDrift) {
    QList<MP4Chapter> chapters;
    for (int i = 0; i < 290; ++i)
        chapters.append({(i * 101 + 7) / 1000.0, QString::number(i), {}});
    file->setChapters(chapters);
    reopen();
    EXPECT_EQ(file->chapters()->at(289).position, chapters.at(289).position);
}

TEST_F(MP4FileTest, KeepsSubtitles) {
    QString longText(70000, u'x'), wideText(30000, u'語');
    file->setSubtitle(MP4Subtitle({{1, 2, "one"}, {4, 10, "cut short"}, {5, 1, longText}, {8, 2, wideText}}));
    reopen();
    EXPECT_EQ(
        samplesOf(file->firstSubtitleTrack()), "1000s 2000s 1000s 1000s 500s 500s 2000s 1000s 1000s 20000s");
    auto segments = file->subtitle().segments();
    ASSERT_EQ(segments.size(), 6);
    EXPECT_EQ(segments[0], (MP4SubtitleSegment{1, 2, "one"}));
    EXPECT_EQ(segments[1], (MP4SubtitleSegment{4, 1, "cut short"}));
    EXPECT_EQ(segments[2].substring.size(), 65535);
    EXPECT_EQ(segments[4].substring + segments[5].substring, wideText);
    const QString words = u"größer "_s.repeated(20000);
    file->setSubtitle(MP4Subtitle({{1, 1, words}}));
    reopen();
    // Nothing comes between the pieces.
    EXPECT_EQ(file->subtitle().formattedString(), words);
    EXPECT_EQ(file->subtitle().segments().size(), 3);

    // Samples that last no time are passed by their number, and a length can't reach past its sample.
    Box *track = trackWithID(file->document().movie(), file->firstSubtitleTrack());
    std::vector<Mpeg4Sample> samples;
    for (const char *text : {"\x00\x02hi", "\xff\xffhey"}) {
        QByteArray bytes(text, text[0] ? 5 : 4);
        samples.push_back({.offset = file->document().addMedia(bytes), .size = quint32(bytes.size())});
    }
    setTrackSamples(file->document().movie(), *track, samples);
    segments = file->subtitle().segments();
    ASSERT_EQ(segments.size(), 2);
    EXPECT_EQ(segments[1].substring, "hey");

    file->setSubtitle({});
    reopen();
    EXPECT_TRUE(file->subtitle().isNull());
}

TEST_F(MP4FileTest, TheTranscriptIsTheFirstOfSeveralSubtitles) {
    file->setSubtitle(MP4Subtitle({{1, 1, "English"}}));
    const quint32 other = MP4AddSubtitleTrack(file->document());
    MP4AddTextSamples(file->document(), other, {{.duration = 1000, .text = "Deutsch"}});
    file->setSubtitle(MP4Subtitle({{1, 1, "edited"}}));
    reopen();
    EXPECT_EQ(file->subtitle().segments().value(0).substring, "edited");
    EXPECT_TRUE(trackWithID(file->document().movie(), other));
}

TEST_F(MP4FileTest, ChaptersOfSeveralTracksStandTogether) {
    Box second = *tracksOf(file->document().movie()).front();
    second.find("tkhd")->setU32At(12, 2);
    file->document().movie().children.push_back(second);
    file->setChapters({{0, "a", pictureOf(Qt::red, "JPEG")}});
    const auto tracks = tracksOf(file->document().movie());
    EXPECT_EQ(referencesOf(*tracks[0], fourCharCode("chap")).size(), 2);
    EXPECT_TRUE(referencesOf(*tracks[1], fourCharCode("chap")).empty());
}

TEST_F(MP4FileTest, LeavesAListWithKeysAlone) {
    const Box keyed{.type = fourCharCode("meta"),
        .content = QByteArray(4, '\0'),
        .children = {
            {.type = fourCharCode("hdlr"), .content = QByteArray(8, '\0') + "mdta" + QByteArray(13, '\0')},
            {.type = fourCharCode("ilst"), .content = {}}}};
    file->document().movie().findOrAdd("udta").children = {keyed};
    EXPECT_TRUE(file->metadata().isEmpty());
    file->setMetadata({{"@nam", "itsk", "x"}});
    reopen();
    EXPECT_EQ(file->metadata().size(), 1);
    EXPECT_EQ(file->document().movie().find("udta")->children[0].toBytes(), keyed.toBytes());
}

TEST_F(MP4FileTest, KeepsItemsOfOtherPrograms) {
    auto item = [](const char(&type)[5], quint32 kind, const QByteArray &value) {
        return Box{.type = fourCharCode(type),
            .children = {
                {.type = fourCharCode("data"), .content = BigEndianWriter().u32(kind).u32(0).bytes(value)}}};
    };
    Box freeForm = item("----", 1, "kept");
    freeForm.children.insert(freeForm.children.begin(),
        {{.type = fourCharCode("mean"), .content = QByteArray(4, '\0') + "org.example"},
            {.type = fourCharCode("name"), .content = QByteArray(4, '\0') + "abc"}});
    Box list{.type = fourCharCode("ilst"),
        .children = {item("gnre", 0, QByteArray("\0\x05", 2)), item("tmpo", 21, "\xff\x38"),
            item("trkn", 0, QByteArray("\0\0\0\3\0\xc\0\0", 8)), item("\xff\xff\xff\xff", 1, "odd"),
            freeForm}};
    file->setMetadata({});
    file->document().movie().findOrAdd("udta.meta.ilst") = list;
    reopen();

    auto items = file->metadata();
    ASSERT_EQ(items.size(), 6);
    EXPECT_EQ(items[2].key(), "trkncount");
    EXPECT_EQ(items[2].value(), 12);
    EXPECT_EQ(items[3].value(), 3);
    EXPECT_EQ(items[5].keySpace(), "org.example");
    items.append({"@nam", "itsk", "first"});
    items.append({"@nam", "itsk", "last"});
    file->setMetadata(MP4File::metadataMakingUniqueKeysInMetadata(items));
    file->setOptimizeNeeded(false);
    reopen();
    const Box &written = *file->document().movie().find("udta.meta.ilst");
    ASSERT_EQ(written.children.size(), 6);
    for (size_t i = 0; i < 5; ++i)
        EXPECT_EQ(written.children[i].toBytes(), list.children[i].toBytes()) << i;
    EXPECT_EQ(written.children[5].toBytes(), item("\251nam", 1, "last").toBytes());
}

TEST(MP4MetadataItemTest, WritesValuesByTheirKind) {
    struct {
        const char *key;
        QVariant value;
        quint32 kind;
        QByteArray bytes;
    } cases[] = {
        {"@day", QVariant::fromValue(Date(0.75)), 1, "2001-01-01T00:00:00Z"},
        {"purchase", QVariant::fromValue(Date(0)), 17, QByteArray::fromHex("b6757900")},
        {"covr", pictureOf(Qt::red, "PNG"), 14, pictureOf(Qt::red, "PNG")},
        {"covr", QByteArray("no picture"), 255, "no picture"},
        {"numbers", 300, 21, QByteArray::fromHex("012c")},
        {"numbers", 0, 21, QByteArray(1, '\0')},
        {"@nam", {}, 255, ""},
        {"address", QVariant::fromValue(Url::fromString(u"http://a.b/%7E"_s)), 15, "http://a.b/%7E"},
    };
    for (const auto &expected : cases) {
        Box list = writeMetadataItems({{expected.key, "itsk", expected.value}});
        const Box &data = list.children.front().children.back();
        EXPECT_EQ(data.u32At(0), expected.kind) << expected.key;
        EXPECT_EQ(data.content.sliced(8), expected.bytes) << expected.key;
        if (isDate(expected.value)) {
            EXPECT_EQ(readMetadataItems(list).front().dateValue(), Date(0));
        }
    }
    EXPECT_EQ(dateOfMetadataText("2001-01-01T01:00:00Z+0100"), Date(0));
    EXPECT_FALSE(dateOfMetadataText("2001"));
}

TEST_F(MP4FileTest, ReadsAndConvertsTheOtherChapterList) {
    Mpeg4Document &document = file->document();
    std::vector<MP4Chapter_s> chapters{{5000, "a"}, {7000, "b"}, {18000, "c"}}, found;
    EXPECT_EQ(MP4SetChapters(&document, chapters, MP4ChapterTypeNero), MP4ChapterTypeNero);
    EXPECT_EQ(MP4GetChapters(&document, &found, MP4ChapterTypeAny), MP4ChapterTypeNero);
    ASSERT_EQ(found.size(), 3);
    EXPECT_EQ(found[1].duration, 7000);
    EXPECT_EQ(found[2].duration, 18000);
    EXPECT_EQ(MP4ConvertChapters(&document, MP4ChapterTypeQt), MP4ChapterTypeQt);
    quint32 track = MP4FindChapterTrack(&document);
    EXPECT_TRUE(MP4AddChapter(&document, track, 1));
    EXPECT_EQ(MP4ReadSampleData(&document, track, 4)->bytes.sliced(2, 11), "Chapter 004");
    EXPECT_EQ(MP4ReadSampleData(&document, track, 4)->start, 30000);
    EXPECT_FALSE(MP4ReadSampleData(&document, track, 0));
    document.movie().find("udta.chpl")->content.chop(3);
    EXPECT_EQ(MP4GetChapters(&document, &found, MP4ChapterTypeNero), MP4ChapterTypeNone);
    // Chapters set here are the only ones afterwards.
    file->setChapters({});
    EXPECT_FALSE(file->chapters());
}
