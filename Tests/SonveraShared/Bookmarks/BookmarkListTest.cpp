#include "SonveraShared/Bookmarks/BookmarkList.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Exception.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/Drawings.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/SoundFiles.h"

#include <QFile>
#include <QTemporaryDir>

namespace {
BookmarkList::Pointer listOf(const QString &lines) {
    return BookmarkList::bookmarkListWithTextRepresentation(lines);
}

QString summary(const BookmarkList &list) {
    QStringList parts;
    for (const auto &bookmark : list.bookmarks())
        parts.append(QString::number(bookmark->position()) +
                     (bookmark->text().isNull() ? QString() : u' ' + bookmark->text()));
    return parts.join(u'|');
}

double positionOf(const Bookmark::Pointer &bookmark) {
    return bookmark ? bookmark->position() : -1;
}
} // namespace

TEST(BookmarkListTest, FindsNeighbours) {
    auto list = listOf("5\n10");
    EXPECT_EQ(positionOf(list->bookmarkBeforePosition(10.005)), 5);
    EXPECT_EQ(positionOf(list->bookmarkBeforePosition(10.011)), 10);
    EXPECT_EQ(positionOf(list->bookmarkAfterPosition(9.995)), -1);
    EXPECT_EQ(positionOf(list->bookmarkAfterPosition(9.989)), 10);
    EXPECT_EQ(list->positionBeforePosition(3, 0), 0);
    EXPECT_EQ(list->positionBeforePosition(12, 11), 11);
    EXPECT_EQ(list->positionAfterPosition(7, 8), 8);
    EXPECT_EQ(list->positionAfterPosition(7, 20), 10);
    EXPECT_EQ(summary(*list->bookmarksBeforePosition(10)), "5");
    EXPECT_EQ(summary(*list->bookmarksAfterPosition(5)), "10");
    EXPECT_EQ(list->indexOfBookmarkNearestToTime({7, 1}), 0);
    auto empty = make<BookmarkList>();
    EXPECT_EQ(empty->indexOfBookmarkBeforeTime({7, 1}), NotFound);
    EXPECT_EQ(empty->timeAfterTime({7, 1}, {9, 1}), MediaTime(9, 1));
    EXPECT_EQ(empty->bookmarksAfterTime({7, 1})->count(), 0);
}

TEST(BookmarkListTest, KeepsIdentitiesThroughAnEditedText) {
    auto list = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithPosition(10.7, "Intro", "picture"), Bookmark::bookmarkWithPosition(20.2, {}),
            Bookmark::bookmarkWithPosition(20.6, "two\nlines"), Bookmark::bookmarkWithPosition(30, "gone")});
    auto before = list->bookmarks();
    int changes = 0;
    auto observation = list->observe(KTNSSortedArrayArrayKey, [&](const Change &) { ++changes; });
    list->replaceAndReuseBookmarksWithList(*listOf(list->textRepresentationIncludingMilliseconds(false)));
    EXPECT_EQ(list->bookmarks(), before);
    EXPECT_EQ(changes, 0);

    list->replaceAndReuseBookmarksWithList(*listOf("0:10 Intro\n0:12 Intro\n0:20 two lines\n0:31 gone"));
    EXPECT_EQ(summary(*list), "10.7 Intro|12 Intro|20.6 two\nlines|31 gone");
    EXPECT_EQ(list->bookmarkAtIndex(0), before[0]);
    EXPECT_EQ(list->bookmarkAtIndex(2), before[2]);

    // A corrected word costs no picture.
    list->replaceAndReuseBookmarksWithList(*listOf("0:10 Introduction\n0:20 two lines"));
    EXPECT_EQ(list->count(), 2);
    EXPECT_EQ(list->bookmarkAtIndex(0)->text(), "Introduction");
    EXPECT_EQ(list->bookmarkAtIndex(0)->imageData(), "picture");
    EXPECT_EQ(list->bookmarkAtIndex(0)->uid(), before[0]->uid());
    // Nor does a corrected time.
    list->replaceAndReuseBookmarksWithList(*listOf("0:15 Introduction\n0:25 two lines"));
    EXPECT_EQ(summary(*list), "15 Introduction|25 two\nlines");
    EXPECT_EQ(list->bookmarkAtIndex(0)->imageData(), "picture");

    // Thousands are no reason to wait.
    QString lines, later, corrected;
    for (int i = 0; i < 3000; ++i) {
        lines += u"%1 line %2\n"_s.arg(10 * i).arg(i);
        later += u"%1 line %2\n"_s.arg(10 * i + 5).arg(i);
        corrected += u"%1 word %2\n"_s.arg(10 * i + 5).arg(i);
    }
    list->setSortedArray(*listOf(lines));
    for (const QString &text : {later, corrected}) {
        changes = 0;
        list->replaceAndReuseBookmarksWithList(*listOf(text));
        EXPECT_EQ(list->textRepresentationIncludingMilliseconds(false),
            listOf(text)->textRepresentationIncludingMilliseconds(false));
        EXPECT_LE(changes, 2);
    }
}

TEST(BookmarkListTest, ReadsAndWritesLines) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    EXPECT_EQ(summary(*listOf("1:02:03.5 Intro\n75 x\n1:15,250\nabc def\n\n nothing\r\n3 end\r\n4\tcell\n")),
        "0 abc def|3 end|4 cell|75 x|75.25|3723.5 Intro");
    auto list = listOf("75.25 Intro & <more>\n80");
    EXPECT_EQ(list->textRepresentationIncludingMilliseconds(false), "1:15 Intro & <more>\n1:20");
    EXPECT_EQ(list->HTMLDescriptionIncludingMilliseconds(true), "1:15.250 Intro & <more><br/>1:20");
    QString vtt = list->VTTStringForDuration(90);
    EXPECT_EQ(vtt, "WEBVTT\n\n00:01:15.250 --> 00:01:20.000\nIntro &amp; &lt;more&gt;\n\n");
    EXPECT_EQ(summary(*listOf(vtt)), "75.25 Intro & <more>");
    EXPECT_EQ(listOf("")->textRepresentationIncludingMilliseconds(true), "");
}

TEST(BookmarkListTest, SurvivesArchivesJsonAndXml) {
    registerBookmarkClasses();
    auto list = BookmarkList::listWithBookmarks(
        {Bookmark::bookmarkWithTime({2, 3}, "a <b> & \"c\"", "\xff\xd8 picture"),
            Bookmark::bookmarkWithPosition(30, {})});
    auto archived = objectOf<BookmarkList>(
        KeyedArchive::unarchive(KeyedArchive::archive(variantOf(list)), {u"BookmarkList"_s, u"Bookmark"_s}));
    ASSERT_TRUE(archived);
    EXPECT_TRUE(archived->isEqual(*list));
    auto json =
        objectOf<BookmarkList>(KTNSJSON::objectWithJSONString(KTNSJSON::JSONForObject(variantOf(list))));
    ASSERT_TRUE(json);
    EXPECT_TRUE(json->isEqual(*list));
    auto tree = make<KTNSXMLTreeMaker>()->parseXMLData(list->XMLString().toUtf8());
    ASSERT_TRUE(tree);
    auto xml = BookmarkList::bookmarkListWithXMLTreeNode(*tree);
    ASSERT_TRUE(xml);
    EXPECT_TRUE(xml->isEqual(*list));

    EXPECT_FALSE(make<Bookmark>()->KT_initWithDictionary({{"position", "7"}}));
    auto sparse = make<Bookmark>();
    EXPECT_TRUE(sparse->KT_initWithDictionary(
        {{"position", 7.5}, {"time", QVariantMap{{"value", 1}, {"timescale", 0}}}}));
    EXPECT_EQ(sparse->position(), 7.5);
    EXPECT_FALSE(sparse->uid().isEmpty());
}

TEST(BookmarkListTest, KeepsPicturesInFiles) {
    auto bookmark = Bookmark::bookmarkWithPosition(1, "one", "picture");
    {
        FailingFileWrites writes(1);
        EXPECT_FALSE(bookmark->writeImageDataToFile());
        EXPECT_TRUE(bookmark->imageFileName().isNull());
    }
    ASSERT_TRUE(bookmark->writeImageDataToFile());
    QString name = bookmark->imageFileName();
    EXPECT_THAT(name.toStdString(), testing::MatchesRegex("[0-9]+\\.jpg"));
    bookmark->setImageData({});
    EXPECT_EQ(bookmark->imageData(), "picture");
    auto copy = bookmark->bookmarkByChangingText("two");
    EXPECT_TRUE(copy->imageFileName().isNull());
    EXPECT_EQ(copy->imageData(), "picture");
    EXPECT_EQ(copy->uid(), bookmark->uid());
    FileManager::defaultManager().removeItem(bookmark->absoluteImageFilePath());
    EXPECT_TRUE(bookmark->imageData().isNull());
    EXPECT_TRUE(bookmark->isImageAvailable());
}

TEST(BookmarkListTest, ANewOneHasTheUsersText) {
    UserDefaults::setDefaultBookmarkDescription(u"Mark $$"_s);
    auto list = make<BookmarkList>();
    auto marked = list->addBookmarkAtPosition(-3);
    EXPECT_EQ(summary(*list), "0 Mark $");
    EXPECT_TRUE(marked->imageWithText().isNull());
    const QImage picture(4, 3, QImage::Format_RGB32);
    EXPECT_EQ(marked->bookmarkByChangingImage(picture)->imageWithText().size(), picture.size());
    UserDefaults::setDefaultBookmarkDescription({});
    EXPECT_TRUE(list->addBookmarkAtPosition(1)->text().isNull());
}

TEST(BookmarkListTest, ReadsForeignArchivesSafely) {
    registerBookmarkClasses();
    const QStringList classes{"BookmarkList", "Bookmark", "KTNSNumberWithDictionary"};
    const auto stored = [&](const QVariant &value) {
        return KeyedArchive::unarchive(KeyedArchive::archive(value), classes);
    };
    const struct {
        const char *name, *expected;
    } cases[] = {{"1.jpg", "1.jpg"}, {"../memo.m4a", "memo.m4a"}, {"/etc/..", nullptr}, {"/.", nullptr}};
    for (const auto &[name, expected] : cases) {
        // The archive's writer didn't check the name.
        auto bookmark = Bookmark::bookmarkWithPosition(1, "one");
        bookmark->setImageFileName(QString(qsizetype(strlen(name)), u'~'));
        QByteArray archive = KeyedArchive::archive(variantOf(bookmark));
        archive.replace(QByteArray(qsizetype(strlen(name)), '~'), name);
        auto read = objectOf<Bookmark>(KeyedArchive::unarchive(archive, classes));
        ASSERT_TRUE(read);
        EXPECT_EQ(read->imageFileName(), QString(expected)) << name;
    }

    // A list with anything in it.
    auto mixed = make<BookmarkList>();
    mixed->setPreSortedArray({variantOf(Bookmark::bookmarkWithPosition(9, "nine")), 5.0,
        variantOf(make<KTNSNumberWithDictionary>(7.0, QVariantMap{{"description", "seven"}})), "text"});
    EXPECT_EQ(summary(*bookmarkListFromStoredObject(stored(variantOf(mixed)))), "5|7 seven|9 nine");
}

TEST(BookmarkListTest, TellsBookmarksOfOneMomentApart) {
    auto list = listOf("5 first\n5 second\n8");
    auto second = list->bookmarkAtIndex(1);
    EXPECT_EQ(list->indexOfObject(variantOf(second)), 1);
    EXPECT_EQ(summary(*list->bookmarkListByRemovingBookmark(second)), "5 first|8");
    // A copy takes the first one of its moment.
    EXPECT_EQ(list->indexOfObject(variantOf(second->bookmarkByChangingText("x"))), 0);
}

TEST(BookmarkListTest, ReadsContainersOfOldVersions) {
    registerBookmarkClasses();
    auto texts = make<KTNSSortedFloatWithDescriptionArray>();
    texts->addFloat(30);
    texts->addFloat(12.5, "Intro");
    QStringList classes{texts->archivedClassName(), "KTNSNumberWithDescription"};
    auto list =
        objectOf<BookmarkList>(KeyedArchive::unarchive(KeyedArchive::archive(variantOf(texts)), classes));
    ASSERT_TRUE(list);
    EXPECT_EQ(summary(*list), "12.5 Intro|30");

    auto dictionaries = make<KTNSSortedFloatWithDictionaryArray>();
    dictionaries->addFloat(8, QVariantMap{{"description", "eight"}, {"uid", "u"}});
    auto read = KTNSJSON::objectWithJSONString(KTNSJSON::JSONForObject(variantOf(dictionaries)));
    ASSERT_TRUE(bookmarkListFromStoredObject(read));
    EXPECT_EQ(summary(*bookmarkListFromStoredObject(read)), "8 eight");
    EXPECT_FALSE(KTNSJSON::objectWithJSONString(
        R"({"class":"KTNSSortedFloatWithDictionaryArray","array":[],"minValue":"1"})")
                     .isValid());

    auto floats = make<SortedFloatArray>();
    for (float value : {10.f, 20.f})
        floats->addFloat(value);
    floats->setMaxValue(15);
    EXPECT_EQ(floats->floatAfter(5), 10);
    EXPECT_EQ(floats->floatAfter(12), 15);
    EXPECT_EQ(floats->floatBefore(10), std::numeric_limits<float>::lowest());
    EXPECT_EQ(summary(*bookmarkListFromStoredObject(variantOf(floats))), "10|20");
    floats->addFloatToAllFloats(100);
    floats->addFloatToAllFloats(-5, 115);
    EXPECT_EQ(floats->array(), (QVariantList{110., 115.}));
    EXPECT_THROW(floats->addFloatToAllFloats(-50, 112), Exception);
}

TEST(BookmarkTest, ShowsItsPictureButNoFilesThatADrawingNames) {
    QTemporaryDir folder;
    const QString path = folder.filePath("private.png");
    QImage picture(20, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(path));
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_EQ(Bookmark::bookmarkWithPosition(1, "picture", file.readAll())->image().size(), picture.size());
    const QByteArray drawing = drawingNaming(path);
    QFile packed(folder.filePath("drawing.svg"));
    ASSERT_TRUE(packed.open(QFile::WriteOnly));
    packed.write(drawing);
    packed.close();
    for (const QByteArray &data : {drawing, outputOf("gzip", {"-c", packed.fileName()})})
        EXPECT_TRUE(Bookmark::bookmarkWithPosition(1, "drawing", data)->image().isNull());
    QImage sign(20, 20, QImage::Format_ARGB32);
    sign.fill(Qt::transparent);
    const QImage kept = Bookmark::bookmarkWithPosition(1, {})->bookmarkByChangingImage(sign)->image();
    EXPECT_EQ(kept.pixelColor(10, 10), QColor(Qt::white));
}

TEST(BookmarkListTest, ReadsTheTimesThatItWritesInEveryLocale) {
    for (const char *name : {"en_US", "de_DE", "ar_EG", "fa_IR"}) {
        QLocale::setDefault(QLocale(QString::fromLatin1(name)));
        const QString text = listOf("75.25 Intro")->textRepresentationIncludingMilliseconds(true);
        EXPECT_EQ(summary(*BookmarkList::bookmarkListWithTextRepresentation(text)), "75.25 Intro") << name;
    }
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    EXPECT_EQ(summary(*listOf("1:15٫250 x")), "75.25 x");
}
