/*
 * Checks the picture helpers one by one: fitting and framing, labels, colour ranges, animated
 * GIFs, loading by name and QR codes. Most inputs are plain areas of one colour, with a single
 * pixel changed where a direction or a stretched part has to be recognised. The results are judged
 * by sizes and chosen pixels, not by stored pictures. Loading answers through a listener, either
 * during the call or later from the main loop.
 */
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include "Platform/Files/Containers.h"
#include "Tests/Support/InterfaceTest.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {

using Utilities = KTUIImageUtilities;

class KTUIImageUtilitiesTest : public InterfaceTest {};

QImage filled(int width, int height, QColor color) {
    QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
    image.fill(color);
    return image;
}

TEST_F(KTUIImageUtilitiesTest, FitsPicturesIntoBoxes) {
    // The border is taken off both sides first: 180 by 80 remains, in which a square can be 80.
    // The second argument is width by height, so 2 gives 100 by 50, and 0 gives an empty size.
    EXPECT_EQ(Utilities::sizeThatFits({200, 100}, 1, {10, 10}), QSizeF(80, 80));
    EXPECT_EQ(Utilities::sizeThatFits({100, 200}, 2), QSizeF(100, 50));
    EXPECT_EQ(Utilities::sizeThatFits({100, 200}, 0), QSizeF(0, 0));
    InterfaceImage stretching{filled(10, 10, Qt::red), {}, 5, 5};
    // A picture that can stretch has no ratio to keep and fills all that the border leaves.
    EXPECT_EQ(Utilities::sizeThatFits({300, 20}, stretching, {1, 1}), QSizeF(298, 18));
    // Centred unless an alignment is given: (100 - 50) / 2 = 25. At the right and bottom the
    // border counts: 100 - 80 - 10 = 10 and 100 - 50 - 5 = 45.
    EXPECT_EQ(Utilities::originOfFittingSize({100, 50}, {100, 100}), QPointF(0, 25));
    EXPECT_EQ(Utilities::originOfFittingSize({80, 50}, {100, 100}, {10, 5}, Qt::AlignRight | Qt::AlignBottom),
        QPointF(10, 45));
}

TEST_F(KTUIImageUtilitiesTest, ResizesTurnsAndFrames) {
    QImage image = filled(4, 2, Qt::red);
    image.setPixelColor(0, 0, Qt::blue);
    const QImage turned = Utilities::rotatedImage(image, Utilities::Orientation::Right);
    EXPECT_EQ(turned.size(), QSize(2, 4));
    // Turned to the right, the upper left corner becomes the upper right one.
    EXPECT_EQ(turned.pixelColor(1, 0), QColor(Qt::blue));

    Utilities::Placement placement;
    placement.border = {10, 10};
    placement.borderColor = Qt::green;
    placement.orientation = Utilities::Orientation::Right;
    // Turned, the picture is 20 by 40 and grows to 40 by 80 inside the border. It covers x from 30
    // to 70, its frame x from 20 to 80, and what lies beyond stays transparent.
    const QImage framed = Utilities::resizedImage(filled(40, 20, Qt::red), {100, 100}, placement);
    EXPECT_EQ(framed.size(), QSize(100, 100));
    EXPECT_EQ(framed.pixelColor(50, 5), QColor(Qt::green));
    EXPECT_EQ(framed.pixelColor(50, 15), QColor(Qt::red));
    EXPECT_EQ(framed.pixelColor(25, 50), QColor(Qt::green));
    EXPECT_EQ(framed.pixelColor(5, 50).alpha(), 0);
    EXPECT_TRUE(Utilities::resizedImage(QImage(), {10, 10}).isNull());

    // Corners of the frame keep their size, the rest stretches.
    QImage corners = filled(5, 5, Qt::blue);
    // With caps of 2 on a width of 5, column 2 is the one that stretches, so its green pixel must
    // spread along the upper edge.
    corners.setPixelColor(2, 0, Qt::green);
    const QImage inFrame =
        Utilities::resizedImage(filled(10, 10, Qt::red), {50, 50}, InterfaceImage{corners, {}, 2, 2}, 4);
    EXPECT_EQ(inFrame.pixelColor(1, 1), QColor(Qt::blue));
    EXPECT_EQ(inFrame.pixelColor(25, 0), QColor(Qt::green));
    EXPECT_EQ(inFrame.pixelColor(25, 25), QColor(Qt::red));
}

TEST_F(KTUIImageUtilitiesTest, LabelsPicturesInEveryScript) {
    const QImage picture = filled(300, 100, Qt::red);
    const QImage labelled = Utilities::imageWithText(picture, u"0:05: Дождь"_s, Qt::white);
    ASSERT_EQ(labelled.size(), picture.size());
    // The ground is dark red around the text near the top right corner, and the text is white.
    EXPECT_EQ(labelled.pixelColor(296, 50), QColor(Qt::red));
    EXPECT_LT(labelled.pixelColor(290, 20).red(), 200);
    bool hasWhite = false;
    // The red ground has no green in it, so a high green value can only come from the text.
    for (int x = 200; x < 285; ++x)
        hasWhite = hasWhite || labelled.pixelColor(x, 25).green() > 200;
    EXPECT_TRUE(hasWhite);
    const QImage tooLong = Utilities::imageWithText(picture, QString("word ").repeated(50), Qt::white);
    // Text that is far too long must still leave the margin at the left free.
    EXPECT_EQ(tooLong.pixelColor(2, 25), QColor(Qt::red));
}

TEST_F(KTUIImageUtilitiesTest, MeasuresTheRangeOfColours) {
    EXPECT_TRUE(Utilities::rgbaMinMaxForImage({}).isEmpty());
    QImage image = filled(2, 1, Qt::black);
    image.setPixelColor(1, 0, QColor(255, 0, 51));
    // The values come as pairs of least and greatest, in the order blue, green, red, alpha. Blue
    // reaches 51 / 255 = 0.2, green stays 0, red spans 0 to 1 and alpha is 1 throughout.
    EXPECT_THAT(Utilities::rgbaMinMaxForImage(image), testing::ElementsAre(0, 0.2F, 0, 0, 0, 1, 1, 1));
    EXPECT_THAT(Utilities::rgbaMinMaxForImage(filled(2, 1, Qt::transparent)), testing::Each(0));
}

// A picture of one pixel for each delay, in hundredths of a second.
QByteArray gif(std::initializer_list<int> delays) {
    QByteArray bytes("GIF89a\x01\x00\x01\x00\x80\x00\x00\x00\x00\x00\xff\xff\xff", 19);
    for (int delay : delays) {
        // The delay is written low byte first: 60000 becomes 96 and 234, as 234 * 256 + 96 =
        // 60000.
        bytes += QByteArray("\x21\xf9\x04\x00", 4) + char(delay & 255) + char(delay >> 8) + QByteArray(2, 0);
        bytes += QByteArray("\x2c\x00\x00\x00\x00\x01\x00\x01\x00\x00\x02\x02\x44\x01\x00", 15);
    }
    return bytes + ';';
}

TEST_F(KTUIImageUtilitiesTest, AnimatedPicturesKeepTheirDelays) {
    QTemporaryDir folder;
    // Where all delays are 0, each frame gets 0.01 seconds. Where another frame has a delay, the
    // one with 0 is left out, so {0, 7} gives a single frame.
    const struct {
        std::initializer_list<int> delays;
        std::vector<double> seconds;
    } cases[] = {
        {{10, 20}, {0.1, 0.2}},
        {{1, 60000}, {0.01, 600}},
        {{0, 0}, {0.01, 0.01}},
        {{0, 7}, {0.07}},
    };
    for (const auto &[delays, seconds] : cases) {
        QFile file(folder.filePath("moving.gif"));
        ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate));
        file.write(gif(delays));
        // Closed before reading, so that no bytes remain in the buffer.
        file.close();
        std::vector<double> found;
        for (const auto &frame :
            Utilities::animatedImageWithContentsOfGIFURL(Url::fromFilePath(file.fileName())).frames)
            found.push_back(frame.seconds);
        EXPECT_EQ(found, seconds);
    }
    EXPECT_TRUE(Utilities::animatedImageWithContentsOfGIFURL(Url::fromFilePath("/nowhere")).frames.isEmpty());
}

TEST_F(KTUIImageUtilitiesTest, LoadsFromTheCacheAndSaysWhatFails) {
    struct Listener : KTUILoadImageDelegate {
        void imageDidLoad(const QString &name, const QImage &image) override {
            log << name + (image.isNull() ? " null" : " loaded");
        }
        void failedToLoadImageNamed(const QString &name) override { log << name + " failed"; }
        QStringList log;
    };
    const auto listener = std::make_shared<Listener>();
    const QString cache = Containers::temporary() + "/KTWebCache";
    ASSERT_TRUE(QDir().mkpath(cache));
    // The cache is searched by the last part of the address, so this file answers for it without a
    // request.
    ASSERT_TRUE(filled(2, 2, Qt::red).save(cache + "/cached.png"));
    Utilities::loadImageFile("http://example.invalid/cached.png", listener);
    Utilities::loadImageFile({}, listener);
    // Both answers came during the calls, as the main loop has not run in between.
    EXPECT_EQ(listener->log, (QStringList{"http://example.invalid/cached.png loaded", " failed"}));
    Utilities::loadImageFile("nothing", listener);
    // A name found nowhere is answered later, so the loop has to run until the third entry
    // arrives.
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return listener->log.size() == 3; }, 60));
    EXPECT_EQ(listener->log.last(), "nothing failed");
}

TEST_F(KTUIImageUtilitiesTest, EncodesDataAsQRCode) {
    const QImage code = Utilities::QRCodeImageForData("http://192.168.0.2:8080", 3);
    // 25 squares and the margin around them.
    ASSERT_EQ(code.size(), QSize(99, 99));
    EXPECT_EQ(code.pixelColor(11, 11), QColor(Qt::white));
    EXPECT_EQ(code.pixelColor(12, 12), QColor(Qt::black));
    // More bytes than the largest QR code can hold give a null image.
    EXPECT_TRUE(Utilities::QRCodeImageForData(QByteArray(5000, 'x'), 1).isNull());
}

} // namespace
