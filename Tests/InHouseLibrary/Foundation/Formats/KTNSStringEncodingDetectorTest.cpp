/*
 * Checks which text encodings are held possible for given bytes. Encodings appear as numbers, and
 * the lists show which remain after the impossible ones are ruled out. One test goes the other way
 * and encodes known texts, whose encoding must then be among the candidates. The last asks the
 * detector for UTF-16 directly, with and without a byte order mark.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSStringEncodingDetector.h"

#include "Platform/Formats/TextEncoding.h"
#include "Tests/Support/QtPrinters.h"

#include <gmock/gmock.h>

using Detector = KTNSStringEncodingDetector;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

TEST(KTNSStringEncodingDetector, TellsWhatATextMayBe) {
    EXPECT_THAT(
        Detector::validEncodingsForData("abc"), ElementsAre(4, 3, 5, 7, 9, 11, 12, 13, 14, 15, 21, 30, 1));
    EXPECT_THAT(Detector::validEncodingsForData("\n\nbc"), ElementsAre(10));
    EXPECT_THAT(Detector::validEncodingsForData("a\nb"), ElementsAre());
    // Empty data contradicts nothing, so 15 encodings remain, against 13 for "abc".
    EXPECT_EQ(Detector::validEncodingsForData({}).size(), 15);
    // The fast check still accepts 4 because it does not weigh the line breaks behind the first
    // 1024 letters. The full check does and drops it.
    const QByteArray longText = QByteArray(1024, 'a') + QByteArray(4000, '\n');
    EXPECT_THAT(Detector::fastValidEncodingsForData(longText), Contains(4));
    EXPECT_THAT(Detector::validEncodingsForData(longText), Not(Contains(4)));
    // There is no detector for every number, so a caller must expect null.
    EXPECT_EQ(Detector::newWithData("a", 16), nullptr);
}

TEST(KTNSStringEncodingDetector, AcceptsWhatWasWrittenInAnEncoding) {
    const std::pair<quint32, QString> cases[] = {{TextEncoding::Windows1251, u"Поставьте точку. Зря"_s},
        {TextEncoding::Utf8, u"日本 😀"_s}, {TextEncoding::ShiftJis, u"日本語"_s},
        {TextEncoding::JapaneseEuc, u"日本語 a"_s}, {TextEncoding::Iso2022Jp, u"a 日本語 b"_s},
        {TextEncoding::Windows1252, u"“Müller” €"_s}, {TextEncoding::IsoLatin2, u"Łódź"_s}};
    for (const auto &[encoding, text] : cases) {
        const QByteArray bytes = TextEncoding::encode(text, encoding);
        // Has to stop here, since empty bytes would fit each encoding and the check below would
        // prove nothing.
        ASSERT_FALSE(bytes.isEmpty());
        // Others may fit the same bytes as well, so the list only has to contain the right one.
        EXPECT_THAT(Detector::validEncodingsForData(bytes), Contains(encoding)) << text.toStdString();
    }
}

TEST(KTNSStringEncodingDetector, FollowsTheMarkOfUnicode) {
    // The lengths are given because the bytes include zeros. FE FF puts the high byte first and FF
    // FE the low one, so the first two cases hold the same characters. Texts without a mark are
    // judged too.
    const std::pair<QByteArray, bool> cases[] = {
        // A "G" with a dot; read the other way, nobody has such a character.
        {QByteArray("\xFE\xFF\x01\x20\x00\x0A", 6), true},
        {QByteArray("\xFF\xFE\x20\x01\x0A\x00", 6), true},
        {QByteArray("\xFE\xFF\xFF\xFE", 4), false},
        {QByteArray("\xFF\x00\x41\x00", 4), true},
        {QByteArray("\xFF\xFF\x41\x00", 4), false},
        {QByteArray("\xFF\xFE\0\0\x00\xF6\x01\x00", 8), true},
        {QByteArray("\0\0\xFE\xFF\x00\x01\xF6\x00", 8), true},
        {QByteArray("\0\0\x41\x00", 4), false},
        {QByteArray("\x3D\xD8\x00\xDE", 4), true},
        {QByteArray("\x3D\xD8\x41\x00", 4), false},
    };
    for (const auto &[bytes, isValid] : cases)
        EXPECT_EQ(Detector::newWithData(bytes, TextEncoding::Utf16)->acceptData(), isValid)
            << bytes.toHex().constData();
}
