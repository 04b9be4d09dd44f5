#include "MPEG4/Box.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Formats/BigEndian.h"

#include <QTemporaryDir>

namespace {
QByteArray box(const char (&type)[5], const QByteArray &content) {
    return BigEndianWriter().u32(quint32(8 + content.size())).u32(fourCharCode(type)).bytes(content);
}

QByteArray wideBox(const char (&type)[5], const QByteArray &content) {
    return BigEndianWriter().u32(1).u32(fourCharCode(type)).u64(quint64(16 + content.size())).bytes(content);
}
} // namespace

TEST(BoxTest, WritesBackWhatItRead) {
    QByteArray zeros(4, '\0');
    QByteArray movie = box("moov",
        box("mvhd", "any") + wideBox("odd ", "kept") +
            box("trak",
                box("mdia", box("minf", box("stbl", box("stsd", QByteArray(8, '\0') + box("jpeg", "?")))))) +
            box("udta", box("meta", zeros + box("ilst", box("\251nam", box("data", "x")))) + zeros) +
            // Claims more than there is: no child, but kept.
            QByteArray::fromHex("000000ff") + "free");
    auto parsed = Box::parse(movie);
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->toBytes(), movie);
    ASSERT_TRUE(parsed->find("trak.mdia.minf.stbl.stsd.jpeg"));
    ASSERT_TRUE(parsed->find("udta.meta.ilst.\251nam.data"));
    EXPECT_EQ(parsed->find("udta.meta.ilst.\251nam.data")->content, "x");
    EXPECT_FALSE(parsed->find("trak.edts"));

    parsed->findOrAdd("udta.name").content = "memo";
    EXPECT_EQ(Box::parse(parsed->toBytes())->find("udta.name")->content, "memo");
    EXPECT_FALSE(Box::parse(movie + "more"));
    EXPECT_FALSE(Box::parse(movie.chopped(1)));
}

TEST(BoxTest, SurvivesEndlessNesting) {
    QByteArray nested;
    for (int i = 0; i < 1000; ++i)
        nested = box("trak", nested);
    EXPECT_EQ(Box::parse(nested)->toBytes(), nested);
}

TEST(BoxTest, WalksAFileUpToTheFirstPlaceWithoutBox) {
    QTemporaryDir folder;
    auto headersOf = [&](const QByteArray &bytes) {
        QFile file(folder.filePath("file"));
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write(bytes);
        file.close();
        DiskFile disk;
        EXPECT_TRUE(disk.open(file.fileName(), DiskFile::Mode::Reading));
        QByteArray found;
        const auto headers = readBoxHeaders(disk, nullptr);
        for (const BoxHeader &header : headers.value())
            found += QByteArray::number(header.offset) + "+" + QByteArray::number(header.size) + " ";
        return found.trimmed();
    };
    QByteArray start = box("ftyp", "M4A ") + wideBox("mdat", "12345678");
    EXPECT_EQ(headersOf(start), "0+12 12+24");
    EXPECT_EQ(headersOf(start + QByteArray::fromHex("00000000") + "free----"), "0+12 12+24 36+12");
    EXPECT_EQ(headersOf(start + QByteArray(40, '\0')), "0+12 12+24");
    EXPECT_EQ(headersOf(start + QByteArray::fromHex("00000010") + "moov..."), "0+12 12+24");
    EXPECT_EQ(headersOf(start + QByteArray::fromHex("00000007") + "moov..."), "0+12 12+24");
    EXPECT_EQ(
        headersOf(start + QByteArray::fromHex("00000001") + "moov" + QByteArray(8, '\xff')), "0+12 12+24");
    EXPECT_EQ(headersOf(""), "");
}
