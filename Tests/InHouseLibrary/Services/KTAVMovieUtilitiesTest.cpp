/*
 * Makes small movies with ffmpeg and checks the thumbnail taken from each by its size and by the
 * colour of two points. One plain movie is coded, its turned copies differ from it in metadata
 * alone, another starts black, and a last file holds just sound. They all lie in a temporary
 * folder that goes away with the test.
 */
#include "InHouseLibrary/Services/KTAVMovieUtilities.h"

#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(KTAVMovieUtilities, ShowWhatAMovieIsAbout) {
    const QTemporaryDir folder;
    const auto path = [&](const QString &name) { return folder.filePath(name); };
    const auto ffmpeg = [](const QStringList &arguments) {
        outputOf(u"ffmpeg"_s, QStringList{u"-v"_s, u"error"_s, u"-y"_s} + arguments);
    };
    // The left half is red, the right one blue. Before that, it's black for a third of the time.
    const QString picture = u"color=red:s=160x200:r=10:d=%1,pad=320:200:0:0:blue"_s;
    ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, picture.arg(4), u"-pix_fmt"_s, u"yuv420p"_s, path(u"plain.mp4"_s)});
    // Copying the stream leaves the coded pixels as they are, so a thumbnail turns out right only
    // if the rotation in the metadata is followed.
    for (const int angle : {90, 180, 270})
        ffmpeg({u"-i"_s, path(u"plain.mp4"_s), u"-c"_s, u"copy"_s, u"-metadata:s:v:0"_s,
            u"rotate=%1"_s.arg(angle), path(u"%1.mp4"_s.arg(angle))});
    // Two seconds of black come before 18 of the picture, so a thumbnail from the first tenth of
    // the movie would fail.
    ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"color=black:s=320x200:r=10:d=2"_s, u"-f"_s, u"lavfi"_s, u"-i"_s,
        picture.arg(18), u"-filter_complex"_s, u"concat"_s, u"-pix_fmt"_s, u"yuv420p"_s,
        path(u"black.mkv"_s)});
    ffmpeg({u"-f"_s, u"lavfi"_s, u"-i"_s, u"sine=d=1"_s, path(u"sound.m4a"_s)});

    const auto isRed = [](QColor color) { return color.red() > 200 && color.blue() < 60; };
    const struct {
        QString name;
        QSize size;
        /// Where the red half is: its middle in halves of the picture.
        QPoint red;
    } cases[] = {
        {u"plain.mp4"_s, {320, 200}, {-1, 0}},
        {u"90.mp4"_s, {200, 320}, {0, 1}},
        {u"180.mp4"_s, {320, 200}, {1, 0}},
        {u"270.mp4"_s, {200, 320}, {0, -1}},
        {u"black.mkv"_s, {320, 200}, {-1, 0}},
    };
    for (const auto &[name, size, red] : cases) {
        SCOPED_TRACE(qPrintable(name));
        const QImage thumbnail =
            KTAVMovieUtilities::thumbnailForMovieAtURL(Url::fromFilePath(path(name), false));
        ASSERT_EQ(thumbnail.size(), size);
        // For 90.mp4 the middle is (100, 160) and away is (0, 50): red is expected at (100, 210)
        // and not at (100, 110).
        const QPoint middle(size.width() / 2, size.height() / 2), away(red.x() * 50, red.y() * 50);
        EXPECT_TRUE(isRed(thumbnail.pixelColor(middle + away)));
        EXPECT_FALSE(isRed(thumbnail.pixelColor(middle - away)));
    }
    EXPECT_TRUE(
        KTAVMovieUtilities::thumbnailForMovieAtURL(Url::fromFilePath(path(u"sound.m4a"_s), false)).isNull());
}
