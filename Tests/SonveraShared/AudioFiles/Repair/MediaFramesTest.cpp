#include "SonveraShared/AudioFiles/Repair/ChapterTextFrame.h"
#include "SonveraShared/AudioFiles/Repair/PictureFrame.h"

#include <QBuffer>
#include <QFile>
#include <QImageWriter>
#include <QTemporaryDir>

namespace {

class MediaFramesTest : public ::testing::Test {
protected:
    BitReader readerOf(const QByteArray &bytes) {
        QFile file(folder.filePath("frame"));
        EXPECT_TRUE(file.open(QFile::WriteOnly));
        file.write(bytes);
        file.close();
        EXPECT_TRUE(stream.open(file.fileName()));
        return BitReader(stream);
    }

    QTemporaryDir folder;
    RepairStream stream;
};

TEST_F(MediaFramesTest, MeasuresPictures) {
    QImage image(300, 200, QImage::Format_RGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, qRgb(x * y, x * 7, y * x * 3));
    for (bool isProgressive : {false, true}) {
        QBuffer picture;
        picture.open(QBuffer::WriteOnly);
        QImageWriter writer(&picture, "jpeg");
        writer.setProgressiveScanWrite(isProgressive);
        ASSERT_TRUE(writer.write(image));
        ASSERT_GT(picture.size(), 20000);

        BitReader reader = readerOf(picture.data() + "next");
        PictureSize context;
        ASSERT_TRUE(readPicture(reader, &context));
        EXPECT_EQ(reader.position(), quint64(picture.size()) * 8);
        EXPECT_EQ(context.width, 300);
        EXPECT_EQ(context.height, 200);

        reader = readerOf(picture.data().chopped(2));
        EXPECT_FALSE(readPicture(reader, &context));
    }
}

TEST_F(MediaFramesTest, SkipsOnlyEntropyCodedData) {
    const QByteArray start("\xFF\xD8\xFF\xFE\0\2", 6), scan("\xFF\xDA\0\2", 4), end("\xFF\xD9");
    PictureSize context;
    BitReader reader = readerOf(start + scan + QByteArray(2000, 'x') + end);
    EXPECT_TRUE(readPicture(reader, &context));
    reader = readerOf(start + QByteArray(1024, 'x') + end);
    EXPECT_TRUE(readPicture(reader, &context));
    reader = readerOf(start + QByteArray(1025, 'x') + end);
    EXPECT_FALSE(readPicture(reader, &context));
    reader = readerOf(start + start + end);
    EXPECT_FALSE(readPicture(reader, &context));
}

TEST_F(MediaFramesTest, MeasuresChapterTexts) {
    const QByteArray encoding("\0\0\0\x0C"
                              "encd\0\0\1\0",
        12);
    const struct {
        QByteArray sample;
        bool isFrame;
    } cases[] = {
        {QByteArray("\0\5", 2) + "Idea\n" + encoding, true},
        {QByteArray("\0\0", 2) + encoding, true},
        {QByteArray("\0\5", 2) + "Idea\t" + encoding, false},
        {QByteArray("\0\4", 2) + "Idea\n" + encoding, false},
        {QByteArray("\0\5", 2) + "Idea", false},
    };
    for (const auto &[sample, isFrame] : cases) {
        BitReader reader = readerOf(sample + "next");
        EXPECT_EQ(readChapterText(reader), isFrame) << sample.toHex().toStdString();
        if (isFrame) {
            EXPECT_EQ(reader.position(), quint64(sample.size()) * 8);
        }
    }
}

} // namespace
