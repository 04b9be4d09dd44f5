#include "InHouseLibrary/Services/KTAVMovieUtilities.h"

#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SoundFiles.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(KTAVMovieUtilities, ShowWhatAMovieIsAbout) {
    const QTemporaryDir folder;
    const auto path = [&](const QString &name) { return folder.filePath(name); };
    const auto ffmpeg = [](const QStringList &arguments) {
        outputOf(u"ffmpeg"_qs, QStringList{u"-v"_qs, u"error"_qs, u"-y"_qs} + arguments);
    };
    // The left half is red, the right one blue. Before that, it's black for a third of the time.
    const QString picture = u"color=red:s=160x200:r=10:d=%1,pad=320:200:0:0:blue"_qs;
    ffmpeg({u"-f"_qs, u"lavfi"_qs, u"-i"_qs, picture.arg(4), u"-pix_fmt"_qs, u"yuv420p"_qs,
        path(u"plain.mp4"_qs)});
    for (const int angle : {90, 180, 270})
        ffmpeg({u"-i"_qs, path(u"plain.mp4"_qs), u"-c"_qs, u"copy"_qs, u"-metadata:s:v:0"_qs,
            u"rotate=%1"_qs.arg(angle), path(u"%1.mp4"_qs.arg(angle))});
    ffmpeg({u"-f"_qs, u"lavfi"_qs, u"-i"_qs, u"color=black:s=320x200:r=10:d=2"_qs, u"-f"_qs, u"lavfi"_qs,
        u"-i"_qs, picture.arg(18), u"-filter_complex"_qs, u"concat"_qs, u"-pix_fmt"_qs, u"yuv420p"_qs,
        path(u"black.mkv"_qs)});
    ffmpeg({u"-f"_qs, u"lavfi"_qs, u"-i"_qs, u"sine=d=1"_qs, path(u"sound.m4a"_qs)});

    const auto isRed = [](QColor color) { return color.red() > 200 && color.blue() < 60; };
    const struct {
        QString name;
        QSize size;
        /// Where the red half is: its middle in halves of the picture.
        QPoint red;
    } cases[] = {
        {u"plain.mp4"_qs, {320, 200}, {-1, 0}},
        {u"90.mp4"_qs, {200, 320}, {0, 1}},
        {u"180.mp4"_qs, {320, 200}, {1, 0}},
        {u"270.mp4"_qs, {200, 320}, {0, -1}},
        {u"black.mkv"_qs, {320, 200}, {-1, 0}},
    };
    for (const auto &[name, size, red] : cases) {
        SCOPED_TRACE(qPrintable(name));
        const QImage thumbnail =
            KTAVMovieUtilities::thumbnailForMovieAtURL(Url::fromFilePath(path(name), false));
        ASSERT_EQ(thumbnail.size(), size);
        const QPoint middle(size.width() / 2, size.height() / 2), away(red.x() * 50, red.y() * 50);
        EXPECT_TRUE(isRed(thumbnail.pixelColor(middle + away)));
        EXPECT_FALSE(isRed(thumbnail.pixelColor(middle - away)));
    }
    EXPECT_TRUE(
        KTAVMovieUtilities::thumbnailForMovieAtURL(Url::fromFilePath(path(u"sound.m4a"_qs), false)).isNull());
}
