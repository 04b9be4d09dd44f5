/*
 * Compares the Exif reader with exiftool, then feeds it headers that are looped, cut short or
 * altered. Pictures are made in a temporary folder, tagged by the tool and read back as bytes;
 * what the reader logs is gathered by the fixture. Other headers are built by hand, because links
 * between directories have to be laid out exactly. Several of the calls for damaged input expect
 * no particular result: the test passes if they return.
 */
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Kernel/SystemLog.h"

#include "Tests/Support/Mutations.h"
#include "Tests/Support/QtPrinters.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLoggingCategory>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class ImageExifTest : public ::testing::Test {
protected:
    ImageExifTest() {
        setSystemLogHandler([this](const QString &line) { log << line; });
    }
    // The handler holds a pointer to this fixture, so it has to be gone before the log is
    // destroyed.
    ~ImageExifTest() override { setSystemLogHandler({}); }

    static QByteArray run(const QStringList &arguments) {
        QProcess tool;
        tool.start("exiftool", arguments);
        // Waits without a time limit, so the exit code and output read next are final.
        EXPECT_TRUE(tool.waitForFinished(-1));
        EXPECT_EQ(tool.exitCode(), 0) << tool.readAllStandardError().toStdString();
        return tool.readAllStandardOutput();
    }
    /// A picture that the tool has written these into.
    QByteArray picture(const QStringList &tags) {
        const QString path = folder.filePath("picture.jpg"), small = folder.filePath("small.jpg");
        // The left half is blue and the right half red, which lets a test see which way a picture
        // was turned.
        QImage image(64, 32, QImage::Format_RGB32);
        image.fill(Qt::red);
        for (int y = 0; y < 32; ++y)
            for (int x = 0; x < 32; ++x)
                image.setPixelColor(x, y, Qt::blue);
        image.save(path);
        image.save(small);
        // The same picture, 64 by 32, goes in as the thumbnail, read from its file by "<=". With
        // -n the tool takes numbers as they are and not as words.
        run(QStringList{"-overwrite_original", "-n", "-ThumbnailImage<=" + small} + tags + QStringList{path});
        QFile file(path);
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        return file.readAll();
    }
    QTemporaryDir folder;
    QStringList log;
};

TEST_F(ImageExifTest, ReadsWhatExiftoolReadsInBothByteOrders) {
    // Our key first, then the tool's name for the same value. "DateTime" goes with the time the
    // picture was taken; ModifyDate is set to another day below, so a mix-up would show.
    const std::pair<const char *, const char *> names[] = {{"CameraMake", "Make"}, {"CameraModel", "Model"},
        {"xResolution", "XResolution"}, {"DateTime", "DateTimeOriginal"}, {"ExposureTime", "ExposureTime"},
        {"ApertureFNumber", "FNumber"}, {"ExposureProgram", "ExposureProgram"}, {"ISOequivalent", "ISO"},
        {"ExposureBias", "ExposureCompensation"}, {"Distance", "SubjectDistance"},
        {"MeteringMode", "MeteringMode"}, {"FocalLength", "FocalLength"}, {"Comments", "UserComment"},
        {"DigitalZoomRatio", "DigitalZoomRatio"}, {"FocalLength35mmEquiv", "FocalLengthIn35mmFormat"}};
    QVariantMap first;
    // II is the little-endian order and MM the big-endian one.
    for (const char *order : {"II", "MM"}) {
        const QByteArray data = picture({QString("-ExifByteOrder=%1").arg(order), "-Make=Kamera",
            "-Model=Größe 5", "-XResolution=300", "-ModifyDate=2026:11:13 00:00:00",
            "-DateTimeOriginal=2026:11:12 14:05:00", "-ExposureTime=0.004", "-FNumber=2.8",
            "-ExposureProgram=2", "-ISO=100", "-ExposureCompensation=-0.67", "-SubjectDistance=1.5",
            "-MeteringMode=5", "-FocalLength=35", "-UserComment=Whiteboard", "-DigitalZoomRatio=1.5",
            "-FocalLengthIn35mmFormat=52", "-Orientation=6", "-EXIF:Flash=1"});
        const QVariantMap read = KTUIImageUtilities::exifDictionaryFromJpegData(data);
        const auto told =
            QJsonDocument::fromJson(run({"-n", "-j", folder.filePath("picture.jpg")})).array()[0].toObject();
        // The tool's JSON type decides the comparison: strings must be equal, while numbers may
        // differ slightly, since fractions such as -0.67 are stored as quotients.
        for (const auto &[ours, theirs] : names) {
            const QVariant expected = told[theirs].toVariant(), value = read.value(ours);
            if (expected.typeId() == QMetaType::QString)
                EXPECT_EQ(value.toString(), expected.toString()) << ours;
            else
                EXPECT_NEAR(value.toDouble(), expected.toDouble(), 1e-5) << ours;
        }
        // The 6 written into the file comes out as 3, for the dictionary has its own numbering of
        // orientations.
        EXPECT_EQ(read.value("Orientation").toInt(), 3);
        EXPECT_TRUE(read.value("FlashUsed").toBool());
        // Turned to the right, with what was left above.
        const QImage small = read.value("Thumbnail").value<QImage>();
        ASSERT_EQ(small.size(), QSize(32, 64));
        // Compared with a limit, because JPEG does not keep colours exactly.
        EXPECT_GT(small.pixelColor(16, 5).blue(), 200);
        QVariantMap rest = read;
        // Apart from these two entries, both byte orders must give the same dictionary. The first
        // round has nothing to compare with and just keeps its own.
        rest.remove("LargestExifOffset");
        rest.remove("Thumbnail");
        if (!first.isEmpty())
            EXPECT_EQ(rest, first);
        first = rest;
    }
    EXPECT_EQ(log, QStringList());
    EXPECT_TRUE(
        KTUIImageUtilities::exifDictionaryFromJpegData(QByteArray("\xff\xd8\xff\xdb\0\x04", 6)).isEmpty());
}

/// A header in big-endian order with directories of links alone.
QByteArray directories(const QList<QList<quint32>> &links, quint32 distance) {
    // The length is given because the text contains zero bytes, at which it would otherwise end.
    QByteArray data("Exif\0\0MM\0*\0\0\0\x08", 14);
    // Writes the highest byte first: 0x8769 in two bytes becomes 0x87, then 0x69.
    const auto put = [&](quint32 value, int bytes) {
        while (bytes-- > 0)
            data.append(char(value >> (8 * bytes)));
    };
    for (const auto &targets : links) {
        // A directory takes 2 bytes for the count, 12 for each link and 4 for the end, so distance
        // has to be 6 + 12 times the number of links. This works only if all directories have
        // equally many.
        put(quint32(targets.size()), 2);
        for (const quint32 target : targets) {
            // The tag that points to an Exif directory, as one value of type 4, a 32-bit number.
            put(0x8769, 2);
            put(4, 2);
            put(1, 4);
            // Offsets count from the byte order mark, after the 6 bytes of "Exif"; the first
            // directory begins at 8.
            put(8 + target * distance, 4);
        }
        // Zero means that no further directory follows.
        put(0, 4);
    }
    return data;
}

TEST_F(ImageExifTest, DirectoriesThatLeadToEachOtherAreReadOnce) {
    // Without a memory, 5 levels of 100 links would be ten billion directories.
    QList<QList<quint32>> links;
    for (int index = 0; index < 100; ++index) {
        QList<quint32> targets;
        for (quint32 target = 0; target < 100; ++target)
            targets.append(target);
        links.append(targets);
    }
    // Each of the 100 directories links to all of them, itself included. Nothing is expected but
    // an end within reasonable time, and what was logged is dropped.
    KTUIImageUtilities::exifDictionaryFromExifData(directories(links, 6 + 12 * 100));
    log.clear();
    // A chain of six directories, the last leading back to the first. It goes too deep once and
    // must be reported just once.
    KTUIImageUtilities::exifDictionaryFromExifData(directories({{1}, {2}, {3}, {4}, {5}, {0}}, 18));
    EXPECT_EQ(log, (QStringList{"KTLibrary: Maximum Exif directory nesting exceeded (corrupt Exif header)"}));
}

TEST_F(ImageExifTest, DamagedPicturesAreReadWithoutHarm) {
    const QByteArray whole = KTUIImageUtilities::exifDataFromJpegData(
        picture({"-Make=Kamera", "-Model=5", "-FNumber=2.8", "-UserComment=Text", "-Orientation=5"}));
    // Makes sure that there is a real header to damage, or the loops below would prove nothing.
    ASSERT_GT(whole.size(), 100);
    // Tries every length from empty up to 299 bytes; left gives the whole header once the size
    // exceeds it.
    for (qsizetype size = 0; size < 300; ++size)
        KTUIImageUtilities::exifDictionaryFromExifData(whole.left(size));
    // The small picture is damaged too, and Qt would say so each time.
    QLoggingCategory::setFilterRules("qt.gui.imageio*=false");
    forEachMutation(whole, 5000,
        [](const QByteArray &damaged) { KTUIImageUtilities::exifDictionaryFromExifData(damaged); });
}

} // namespace
