/*
 * Checks how texts, files and attributes become the records that Evernote's service takes, and how
 * names are cut to fit. The functions are called directly, without an account or a connection.
 * Whole records are compared in most places, so a field too many fails a test just as a missing
 * one does.
 */
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"

#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"

#include <QBuffer>
#include <QImage>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using Record = EDAMNoteStore::Record;

TEST(EvernoteRecordsTest, MakesNotesOfAnyText) {
    const QString whole = "<?xml version=\"1.0\"?><!DOCTYPE en-note SYSTEM \"x\"><en-note>a</en-note>";
    // Text that parses as markup is kept, and a whole document passes unchanged. Anything else is
    // escaped as plain text: the unclosed tag in the fifth case turns all its special characters
    // into entities. Control characters are dropped, since XML can't hold them.
    const struct {
        QString text, content;
    } cases[] = {
        {"", noteDocument("")},
        {"Hello", noteDocument("Hello")},
        {"<b>a</b>&nbsp;&amp; b", noteDocument("<b>a</b>&nbsp;&amp; b")},
        {"a < b & c\r\nd", noteDocument("a &lt; b &amp; c<br/>d")},
        {"AT&T; and <b>", noteDocument("AT&amp;T; and &lt;b&gt;")},
        {QString("a\x01 en-note"), noteDocument("a en-note")},
        {whole, whole},
    };
    for (const auto &c : cases) {
        const auto note = noteWithGuid({}, c.text.toUtf8(), {}, nullptr);
        ASSERT_TRUE(note);
        EXPECT_EQ((*note)["content"].toString(), c.content);
    }
    // Null contents leave the content field out, unlike the empty text above, which makes an empty
    // document.
    EXPECT_EQ(noteWithGuid("g", {}, {}, nullptr), (Record{{"guid", "g"}}));
    Error error;
    // These bytes aren't UTF-8, so there is no note, and the error tells why.
    EXPECT_FALSE(noteWithGuid({}, QByteArray("\xff\xfe"), {}, &error));
    EXPECT_TRUE(error);
}

TEST(EvernoteRecordsTest, TakesWhatTheAttributesHave) {
    // The service counts milliseconds: 1.9 seconds become 1900. On the way back the fraction is
    // cut off, so 1999 gives second 1.
    const QVariantMap attributes = {{KTNSFileDisplayName, " A\tB "}, {KTNSFileTags, QStringList("t")},
        {FileAttribute::creationDate, QVariant::fromValue(Date::since1970(1.9))},
        {FileAttribute::modificationDate, QVariant::fromValue(Date::since1970(1700000000.123))}};
    EXPECT_EQ(noteWithGuid({}, {}, attributes, nullptr),
        (Record{{"title", "A B"}, {"tagGuids", QVariantList{"t"}}, {"created", qint64(1900)},
            {"updated", qint64(1700000000123)}}));
    EXPECT_EQ(notebookWithGuid("g", attributes), (Record{{"guid", "g"}, {"name", "A B"}}));
    EXPECT_EQ(resourceWithGuid({}, {}, {}, attributes),
        (Record{{"attributes", Record{{"attachment", true}, {"fileName", "A B"}}}}));
    EXPECT_EQ(dateFromServiceTime(1999), Date::since1970(1));
}

TEST(EvernoteRecordsTest, TellsWhatFilesAre) {
    const auto picture = [](int width) {
        QBuffer buffer;
        QImage image(width, 2, QImage::Format_Mono);
        // A new QImage has undefined pixels until it is filled.
        image.fill(0);
        image.save(&buffer, "PNG");
        return buffer.data();
    };
    // The type comes from the name, whatever its case, and the width from the contents. A picture
    // 40000 wide keeps its type but gets no width, and neither do contents that are no picture.
    const struct {
        const char *name;
        QByteArray contents;
        const char *type;
        QVariant width;
    } cases[] = {
        {"a.PNG", picture(30), "image/png", 30},
        {"a.png", picture(40000), "image/png", {}},
        {"a.jpg", "no picture", "image/jpeg", {}},
        {"a.m4a", "", "audio/mpeg", {}},
        {"a.txt", "a", "application/octet-stream", {}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        const Record resource = resourceWithGuid({}, c.contents, c.name, {});
        EXPECT_EQ(resource["mime"], c.type);
        EXPECT_EQ(resource["width"], c.width);
        EXPECT_EQ(resource["data"], (Record{{"bodyHash", KT_md5Data(c.contents)}, {"size", c.contents.size()},
                                        {"body", c.contents}}));
    }
}

TEST(EvernoteRecordsTest, FitsNames) {
    // The smile takes two UTF-16 units. After 254 letters it would end at 256, past the limit of
    // 255, and is dropped whole rather than split; after 253 it just fits.
    const QString smile = QString::fromUtf8("😀");
    EXPECT_EQ(fittedNoteTitle(QString(254, u'a') + smile), QString(254, u'a'));
    EXPECT_EQ(fittedNoteTitle(QString(253, u'a') + smile), QString(253, u'a') + smile);
    // A cut after 100 characters would leave a space at the end, which goes, too.
    EXPECT_EQ(fittedNotebookName(QString(99, u'a') + " b"), QString(99, u'a'));
    EXPECT_EQ(fittedNoteTitle(u'a' + QString(300, QChar(0x301))).size(), 255) << "one letter with many marks";
    EXPECT_EQ(fittedTagName("a,b\n"), "a b");
}
} // namespace
