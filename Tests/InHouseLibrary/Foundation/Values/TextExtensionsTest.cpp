/*
 * Compares the helpers for text, Base64, digests, numbers, arrays and XML with literal results or
 * with Qt's own, often as pairs in a table. The tests share no state but the default locale, which
 * is process-wide: two of them set it before the calls that sort or format, and leave it set.
 */
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Foundation/Formats/XMLString.h"
#include "InHouseLibrary/Foundation/Values/ArrayExtensions.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Kernel/Date.h"

#include <gtest/gtest.h>

#include <QLocale>
#include <QRandomGenerator>

namespace {
QString q(const char *text) {
    return QString::fromUtf8(text);
}
} // namespace

TEST(NSString, NamesAreSafeAndPartsAreEncoded) {
    EXPECT_EQ(KT_stringBySanitizingFilePathConvertingBackslashPath(q("a\\b:c?"), true), u"a/b_c_");
    // The space is kept while slashes and angle brackets become underscores. The ü comes out
    // decomposed, as u and U+0308, so the result differs from the input even where no character
    // was forbidden.
    EXPECT_EQ(KT_stringBySanitizingFileName(q("x/y\\z <ü>")), u"x_y_z _u\u0308_");
    EXPECT_EQ(KT_stringBySanitizingURLQueryValue(q("a=b&c d")), u"a%3Db%26c%20d");
    EXPECT_EQ(KT_stringBySanitizingURLFileName(q("a/b&ü")), u"a%2Fb&%C3%BC");
    EXPECT_EQ(KT_stringBySanitizingXMLURLPath(q("/a&b")), u"/a%26b");
    EXPECT_EQ(KT_stringBySanitizingURLPassword(q("p:w@/%")), u"p%3Aw%40%2F%25");
    EXPECT_EQ(KT_stringFromOSStatus(0x666D743F), u"fmt?");
}

TEST(NSString, QueriesGoThereAndBack) {
    const QVariantMap values{{q("a"), q("x=&ü")}, {q("n"), 12}};
    EXPECT_EQ(KT_parameterString(values), u"a=x%3D%26%C3%BC&n=12");
    EXPECT_EQ(KT_parameterDictionary(KT_parameterString(values)),
        (QVariantMap{{q("a"), q("x=&ü")}, {q("n"), q("12")}}));
    // An empty value keeps its key, as c does, and so does one that isn't valid UTF-8, such as %FF
    // in d. A part without a key (=5) or without an equals sign (e) is dropped.
    EXPECT_EQ(KT_parameterDictionary(q("a=1&b=%20x&c=&d=%FF&=5&e")),
        (QVariantMap{{q("a"), q("1")}, {q("b"), q(" x")}, {q("c"), q("")}, {q("d"), q("")}}));
}

TEST(NSString, PlaceholdersAreFilled) {
    const QVariantMap values{{q("y"), 2026}, {q("a b"), q("x")}};
    // A doubled dollar stands for one dollar and protects the word behind it, so $$y gives $y and
    // not $2026. Unknown keys, a lone dollar and an unclosed parenthesis stay as they were.
    EXPECT_EQ(KT_stringByReplacingKeysWithValues(q(" $y-$(a b) $$y $z $(q) $ $(y"), values),
        u" 2026-x $y $z $(q) $ $(y");
}

TEST(NSString, NoPasswordReachesTheLog) {
    // Name and password go, but the @ stays. The cut reaches to the last @ before the first slash,
    // as in p@ss@h; when there is none, it goes past the slash, as in p/w@h. An @ elsewhere in the
    // text, as in a mail address, must not count.
    const char *const cases[][2] = {
        {"http://user:pw@host/x", "http://@host/x"},
        {"a HTTPS://u:p@h, http://v:q@i/ and https://w:r@j", "a HTTPS://@h, http://@i/ and https://@j"},
        {"http://u:p@h,http://v:q@i", "http://@h,http://@i"},
        {"http://u:p@ss/w@rd@h/x", "http://@ss/w@rd@h/x"},
        {"http://u:p@ss@h/x", "http://@h/x"},
        {"http://u:p/w@h/x", "http://@h/x"},
        {"see http://host/x or mail a@b", "see http://host/x or mail a@b"},
        {"{\"u\":\"http://h/\",\"m\":\"a@b\"}", "{\"u\":\"http://h/\",\"m\":\"a@b\"}"},
        {"httpd://u:p@h", "httpd://u:p@h"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(KT_stringRemovingHTTPPasswords(q(text)), q(expected));
}

TEST(NSString, IdentifiersChangeTheirSpelling) {
    // An underscore in the camel case name is doubled, which keeps it apart from one that marks a
    // capital. So a__bC1D becomes a____b_c1_d, and both directions can be checked with the same
    // pairs.
    for (const auto &[camel, underscore] :
        {std::pair("fileName", "file_name"), {"a_b", "a__b"}, {"a__bC1D", "a____b_c1_d"}, {"Big", "_big"}}) {
        EXPECT_EQ(KT_stringConvertingCamelCaseToUnderscore(q(camel)), q(underscore));
        EXPECT_EQ(KT_stringConvertingUnderscoreToCamelCase(q(underscore)), q(camel));
    }
    // A run of capitals counts as one word. The way back would give someUrl, so this name can't
    // stand among the pairs above.
    EXPECT_EQ(KT_stringConvertingCamelCaseToUnderscore(q("someURL")), u"some_url");
}

TEST(NSString, NamesSortAsTheUserExpects) {
    QLocale::setDefault(QLocale(QLocale::German));
    // By code point ä comes after Z; the language's order puts it with a.
    EXPECT_LT(localizedCaseInsensitiveCompare(q("ärger"), q("Zoo")), 0);
    EXPECT_LT(localizedCaseInsensitiveCompare(q("a"), q("B")), 0);
    EXPECT_EQ(localizedCaseInsensitiveCompare(q("NAS"), q("nas")), 0);
    EXPECT_LT(localizedCaseInsensitiveCompare(q("Part 9"), q("part 10")), 0);
    // Runs of digits compare as whole numbers, so 1.2 comes before 1.10. A text that merely goes
    // on is the higher one (1 before 1.0), digits precede letters, and a null string precedes
    // everything here. Both directions are checked, as a sort needs them to agree.
    for (const auto &[lower, higher] : {std::pair(q("9.5"), q("10.0")), {q("1.2"), q("1.10")},
             {q("1"), q("1.0")}, {q("1.0"), q("beta")}, {q("1.09"), q("1.10")}, {{}, q("0")}}) {
        EXPECT_LT(numericCompare(lower, higher), 0);
        EXPECT_GT(numericCompare(higher, lower), 0);
    }
    // Leading zeros don't count, so 01 and 1 are equal.
    EXPECT_EQ(numericCompare(q("1.01b"), q("1.1b")), 0);
}

TEST(KTNSBase64, AgreesWithTheStandard) {
    // The sizes run through each remainder by three and so through each form of padding. The size
    // is also the seed, which makes a failure repeatable.
    for (qsizetype size = 0; size < 200; ++size) {
        QByteArray data(size, Qt::Uninitialized);
        QRandomGenerator(quint32(size)).generate(data.begin(), data.end());
        EXPECT_EQ(KTNSBase64::encode(data), QString::fromLatin1(data.toBase64()));
        EXPECT_EQ(KTNSBase64::decode(KTNSBase64::encode(data)), data);
        EXPECT_EQ(
            KTNSBase64::decode(QString::fromLatin1(data.toBase64(QByteArray::OmitTrailingEquals))), data);
    }
    EXPECT_EQ(KTNSBase64::decode(q("QUJD\r\nREVG\nRw==\n")), "ABCDEFG");
    // Malformed text gives null data, while the empty text below gives data that is empty but not
    // null. Callers can tell an error from nothing by this alone.
    for (const char *text : {"A", "QUJDR", "QU!D", "QUI=QUI=", "QUJD=", "QUJDü", "====", "Q==="})
        EXPECT_TRUE(KTNSBase64::decode(q(text)).isNull()) << text;
    EXPECT_FALSE(KTNSBase64::decode(q("")).isNull());
}

TEST(NSData, HexadecimalTextAndDigests) {
    EXPECT_EQ(KT_hexString(QByteArray("\x0a\xff")), u"0aff");
    // Digits are read in pairs, in either case, up to the first foreign character: 1x gives 01 and
    // x1 gives 00. The single 7 at the end is left out. The expected length is explicit because
    // the last byte is zero, where the plain constructor would stop.
    EXPECT_EQ(KT_dataFromHexValue(q("0a Ff 1x x1 7")), QByteArray("\x0a\xff\x01\x00", 4));
    EXPECT_EQ(KT_md5HexString(q("ü")), u"c03410a5204b21cd8229ff754688d743");
}

TEST(KTNSNumberFormatter, SizesAndDurations) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    // Units are 1024 apart, but the next one is taken from 1000 on: 1000 bytes are 0.98 KB, shown
    // as 1 KB, and 1000000000 bytes are 0.93 GB, shown as 0.9 GB.
    for (const auto &[size, text] : {std::pair(0, "0 B"), {999, "999 B"}, {1000, "1 KB"}, {1536, "1.5 KB"},
             {10240, "10 KB"}, {1024000, "1 MB"}, {5000000, "4.8 MB"}, {1000000000, "0.9 GB"}})
        EXPECT_EQ(KTNSNumberFormatter::stringFromFileSize(size), q(text));
    struct Case {
        double seconds, widest;
        const char *text;
    };
    // The second number is the longest time to be shown in the same place and sets the width. 700
    // seconds are 11:40, so 75 becomes 01:15; 36000 are 10:00:00, so it becomes 00:01:15.
    // Fractions are cut off, not rounded.
    for (const Case &c : {Case{75, 0, "1:15"}, {75.9, 700, "01:15"}, {3725, 0, "1:02:05"}, {-75, 0, "-1:15"},
             {75, 36000, "00:01:15"}, {75, 4000, "0:01:15"}, {36000, 0, "10:00:00"}})
        EXPECT_EQ(KTNSNumberFormatter::stringFromTimeInterval(c.seconds, c.widest), q(c.text));
}

TEST(NSArray, FindsElementsByValue) {
    const QVariantList array{1, q("a"), 1.0, q("a"), QVariantMap{{q("k"), 2}}};
    // Each wanted value takes one match: a takes index 1, the first 1 takes 0, the second takes 2,
    // where 1.0 counts as equal, and 7 finds none. Index 3 stays out because a is wanted only
    // once.
    EXPECT_EQ(indexesOfObjects(array, {q("a"), 1, 1, 7}), (IndexSet{0, 1, 2}));
    EXPECT_EQ(dictionaryWithValue(array, 2.0, q("k")), array[4].toMap());
    EXPECT_EQ(KT_contentHash(QVariantList()), 17u);
    // Since 1 and 1.0 are equal, they must hash alike. A dictionary's keys don't enter the hash,
    // so equal hashes don't prove equal arrays; the order of elements does count.
    EXPECT_EQ(KT_contentHash(array),
        KT_contentHash(QVariantList{1.0, q("a"), 1, q("a"), QVariantMap{{q("other"), 2}}}));
    EXPECT_NE(KT_contentHash(QVariantList{1, 2}), KT_contentHash(QVariantList{2, 1}));
}

TEST(XMLString, EscapesAndKeepsKinds) {
    const QVariantMap values{{q("a&b"), q("<x>")},
        {q("n"), QVariantList{true, -5, std::numeric_limits<quint64>::max(), 0.5, QByteArray("A"),
                     QVariant::fromValue(Date(0))}},
        {q("z"), QVariant::fromValue(QChar(u'x'))}};
    EXPECT_EQ(XMLString(values),
        u"<dict><key>a&amp;b</key><string>&lt;x&gt;</string><key>n</key><array><true/><integer>-5</integer>"
        u"<integer>18446744073709551615</integer><real>0.500000</real><data>QQ==</data>"
        u"<date>2001-01-01 00:00:00 +0000</date></array><key>z</key></dict>");
}
