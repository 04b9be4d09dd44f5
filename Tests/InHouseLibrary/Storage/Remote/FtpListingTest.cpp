/*
 * Checks how FTP listings become items, both the machine-readable facts and the lines that Unix
 * and Windows servers print for people. Items are turned into short text to compare whole listings
 * at once. The last test follows a name from the server's bytes to its readable form and back into
 * a URL.
 */
#include "InHouseLibrary/Storage/Remote/FtpListing.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Storage/Remote/ServerNames.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
// Lines without a year are dated relative to this moment, so it is fixed.
const QDateTime now(QDate(2024, 3, 10), QTime(12, 0), Qt::UTC);

// Writes one line for each item: name, type, size and date, with nothing between the bars where an
// attribute is missing. A listing that can't be read gives a word of its own, so it differs from
// an empty one.
QString described(const std::optional<QList<FtpItem>> &items) {
    if (!items)
        return "unreadable";
    QStringList lines;
    for (const FtpItem &item : *items) {
        const QVariant date = item.attributes.value(FileAttribute::modificationDate);
        // Latin-1 shows each byte of the name as one character, and mid(10) cuts the prefix that
        // the type names share.
        lines.append(QString::fromLatin1(item.name) + '|' +
                     item.attributes.value(FileAttribute::type).toString().mid(10) + '|' +
                     item.attributes.value(FileAttribute::size).toString() + '|' +
                     (date.isValid() ? date.value<Date>().toDateTime().toUTC().toString("yyyy-MM-dd HH:mm:ss")
                                     : QString()));
    }
    return lines.join('\n');
}

TEST(FtpListingTest, ReadsFacts) {
    // Facts count in any case, and fractions of a second are dropped. The first size needs more
    // than 32 bits. One space ends the facts, so a second one belongs to the name, as do spaces at
    // the end.
    EXPECT_EQ(
        described(FtpListing::readFacts("modify=20240102030405.123;type=file;size=4000000000; a b.m4a\r\n"
                                        "Type=cdir;Modify=20240102030405; .\r\n"
                                        "type=dir;  folder \r\n"
                                        "type=OS.unix=slink:/x;size=1; link\r\n")),
        "a b.m4a|Regular|4000000000|2024-01-02 03:04:05\n.|Directory||2024-01-02 03:04:05\n"
        " folder |Directory||\nlink|SymbolicLink|1|");
    EXPECT_EQ(described(FtpListing::readFacts("")), "");
    // The connection may break off in a line.
    EXPECT_EQ(described(FtpListing::readFacts("type=file; a\r\ntype=fi")), "unreadable");
}

TEST(FtpListingTest, ReadsLinesOfUnixAndWindows) {
    // Without a year, March 12 is two days ahead of now and so means 2023, but March 11 at 02:00
    // is only 14 hours ahead and stays in 2024. Other lines have a group of two words, a device's
    // numbers in place of a size, a name that looks like a date, and 12:05AM, which is 00:05.
    const std::pair<QByteArray, QString> cases[] = {
        {"total 8\r\n-rw-r--r--   1 ann staff  12 Mar 10 11:30 a b.m4a\r\n",
            "a b.m4a|Regular|12|2024-03-10 11:30:00"},
        // Of last year, and of a server whose clock is ahead.
        {"-rw-r--r--   1 ann ann  12 Mar 12 11:30 a", "a|Regular|12|2023-03-12 11:30:00"},
        {"-rw-r--r--   1 ann ann  12 Mar 11 02:00 a", "a|Regular|12|2024-03-11 02:00:00"},
        {"-rw-r--r--   1 ann      12 Feb 29  2020  a ", " a |Regular|12|2020-02-29 00:00:00"},
        {"drwxrwsr-x+  2 Domain Users  4096 2024-01-02 03:04 folder",
            "folder|Directory|4096|2024-01-02 03:04:00"},
        {"lrwxrwxrwx   1 0 0  4 Jan  1 00:00 link -> /etc", "link|SymbolicLink|4|2024-01-01 00:00:00"},
        {"crw-rw----   1 root disk  8,   0 Jan  1 00:00 disk", "disk|Regular|0|2024-01-01 00:00:00"},
        {"-rw-r--r--   1 ann ann  12 Jan  1 00:00 5 Jan  1 00:00 b",
            "5 Jan  1 00:00 b|Regular|12|2024-01-01 00:00:00"},
        {"02-29-20  12:05AM       <DIR>          a folder\r\n02-29-2020  01:05PM            1,234 a "
         "b.m4a\r\n",
            "a folder|Directory||2020-02-29 00:05:00\na b.m4a|Regular|1234|2020-02-29 13:05:00"},
        {"ls: something is wrong", "unreadable"},
    };
    for (const auto &[listing, items] : cases)
        EXPECT_EQ(described(FtpListing::readLines(listing, now)), items) << listing.toStdString();
}

TEST(FtpListingTest, NamesWhatIsNotTextInTheAccountsEncodingByItsBytes) {
    // The last name isn't valid UTF-8 although the account says so. It still gets a readable form.
    const struct {
        QByteArray name;
        quint32 encoding;
        const char *readableName;
    } cases[] = {{"\xC3\xA9", 4, "é"}, {"\xE9", 5, "é"}, {"\xE9t\xE9", 4, "été"}};
    for (const auto &c : cases) {
        QVariantMap attributes;
        setNameFromBytes(&attributes, c.name, c.encoding);
        const QString name = attributes.value(KTNSFileName).toString();
        // A display name is only there if it differs from the name, which otherwise serves for
        // both.
        EXPECT_EQ(attributes.value(KTNSFileDisplayName, name).toString(), c.readableName);
        const Url url = KT_URLChangingPathEncoding(
            Url::fromString("ftp://host/").appendingPathComponent(name), c.encoding, 0);
        // Whatever the name looks like, its URL must lead back to the very bytes that the server
        // sent.
        EXPECT_EQ(QByteArray::fromPercentEncoding(url.encodedPath().toUtf8()), '/' + c.name);
    }
}
} // namespace
