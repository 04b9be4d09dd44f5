/*
 * Checks how sound files are joined, compared and boosted, using short tones written to a
 * temporary folder. Parts of files go in as descriptions, and the tests look at the segments,
 * durations or tracks that come out. Several tests damage a file or leave it out on purpose, to
 * see that it is reported and not merged as if it held sound.
 */
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "Tests/Support/Sounds.h"

#include <QFile>
#include <QTemporaryDir>
#include <QtEndian>

#include <gtest/gtest.h>

namespace {
class AudioFileConverterTest : public testing::Test {
protected:
    /// A file of that many seconds.
    Url file(const QString &name, double seconds, AudioFormat format = {44100, 1}) {
        saveSound(folder.filePath(name), tone(format, seconds, 440));
        return Url::fromFilePath(folder.filePath(name), false);
    }
    static QList<Url> unreadable(const Error &error) {
        QList<Url> urls;
        for (const QVariant &url : error.userInfo().value(AudioFileConverterUnreadableURLsKey).toList())
            urls.append(url.value<Url>());
        return urls;
    }

    // The framework builds a new fixture for each test, so names such as a.wav can be used again
    // without meeting an older file.
    QTemporaryDir folder;
};
} // namespace

TEST_F(AudioFileConverterTest, PlacesTheStretchesOfAnEditList) {
    const Url url = file("a.wav", 10);
    // Where a piece begins in the composition, where it begins in the source and how long it
    // lasts, all in seconds, then its boost. The comparison is exact, with no tolerance.
    struct Piece {
        double start, from, length, boost;
        bool operator==(const Piece &) const = default;
    };
    // The file lasts 10 seconds. From its start, a length of 9.95 is taken as the whole, but from
    // 2 a length of 7.95 is kept as given, and 9.95 is cut to the 8 that remain. At 44100 frames a
    // second, 44100 frames without boost split off the first second. 132300 frames are three
    // seconds, more than the part's two, so nothing is boosted; 441000 equal the whole file, and
    // then all of it is.
    const struct {
        SoundPart part;
        std::vector<Piece> pieces;
    } cases[] = {
        {{}, {{0, 0, 10, 0}}},
        {{.length = 9.95}, {{0, 0, 10, 0}}},
        {{.from = 2, .length = 7.95}, {{0, 2, 7.95, 0}}},
        {{.from = 2, .length = 9.95}, {{0, 2, 8, 0}}},
        {{.from = 4}, {{0, 4, 6, 0}}},
        {{.from = 0.7, .length = 1}, {{0, 0.7, 1, 0}}},
        {{.boost = 0.5, .framesWithoutBoost = 44100}, {{0, 0, 1, 0}, {1, 1, 9, 0.5}}},
        {{.boost = 0.5, .framesWithoutBoost = 441000}, {{0, 0, 10, 0.5}}},
        {{.length = 2, .boost = 0.5, .framesWithoutBoost = 132300}, {{0, 0, 2, 0}}},
    };
    for (auto [part, pieces] : cases) {
        part.file = url;
        const auto composition = AudioFileConverter::compositionFromSourceFileDescription({part});
        ASSERT_TRUE(composition);
        std::vector<Piece> found;
        for (const KTAVCompositionTrackSegment &segment : composition->tracks().first().segments())
            found.push_back({segment.startTime.seconds(), segment.sourceTimeRange.start.seconds(),
                segment.sourceTimeRange.duration.seconds(), segment.volumeBoost});
        EXPECT_TRUE(found == pieces) << part.from << " " << part.length.value_or(0);
    }
}

TEST_F(AudioFileConverterTest, LeavesOutTheLittleThatWasCutOffBesideOthers) {
    const Url next = file("next.wav", 1);
    // Beside another part, the missing 0.05 seconds count for the m4a, giving 2.95 in all, while
    // the mp3 is still taken whole, giving 3. The tolerance of 0.001 keeps the two apart.
    for (const auto &[name, seconds] : {std::pair("a.m4a", 1.95), std::pair("a.mp3", 2.0)}) {
        const Url url = file(name, 2);
        const auto composition = AudioFileConverter::compositionFromSourceFileDescription(
            {{.file = url, .length = 1.95}, {.file = next}});
        ASSERT_TRUE(composition);
        EXPECT_NEAR(composition->duration().seconds(), seconds + 1, 0.001) << name;
    }
}

TEST_F(AudioFileConverterTest, TellsEverySourceThatIsLeftOut) {
    const Url good = file("good.wav", 1), gone = Url::fromFilePath(folder.filePath("gone.wav"), false),
              broken = Url::fromFilePath(folder.filePath("broken.wav"), false);
    QFile text(broken.path());
    ASSERT_TRUE(text.open(QIODevice::WriteOnly) && text.write("no sound") > 0);
    text.close();
    const QList<SoundPart> list = {{.file = gone}, {.file = broken}, {.file = good}};

    Error error;
    EXPECT_FALSE(AudioFileConverter::compositionFromSourceFileDescription(list, false, &error));
    EXPECT_TRUE(error.isNoSuchFile());
    // With true, bad sources are skipped instead of ending the merge, so only the good second
    // remains. The error is filled in even though a composition is returned, and names the skipped
    // files in list order.
    const auto composition = AudioFileConverter::compositionFromSourceFileDescription(list, true, &error);
    ASSERT_TRUE(composition);
    EXPECT_EQ(composition->duration().seconds(), 1);
    EXPECT_TRUE(error.isNoSuchFile());
    EXPECT_EQ(unreadable(error), (QList<Url>{gone, broken}));

    // The missing file is not in this list; only the error tells of it.
    EXPECT_EQ(AudioFileConverter::problematicFilesMergingFiles(list, &error), QList<Url>{broken});
    EXPECT_TRUE(error.isNoSuchFile());
}

/// Or a merge would lose what it holds.
TEST_F(AudioFileConverterTest, TakesAnUnfinishedRecordingForUnreadable) {
    const Url url = Url::fromFilePath(folder.filePath("a.wav"), false);
    const QString copy = folder.filePath("copy.wav");
    AudioFileSettings settings{.type = AudioFileSettings::Type::Wav, .format = {16000, 1}};
    // The writer lives until the test ends, so the file is never finished while it is examined.
    // The copy is taken in that state too, and two unfinished files must not pass as equal.
    const auto writer = AudioFileWriter::create(url.path(), settings, AudioFileWriter::Placement::AtOnce);
    const AudioBuffer sound = tone(settings.format, 1, 440);
    ASSERT_TRUE(writer->write(sound.samples(), sound.frames()) && QFile::copy(url.path(), copy));
    EXPECT_FALSE(AudioFileConverter::compositionFromSourceFileDescription({{.file = url}}));
    EXPECT_EQ(AudioFileConverter::problematicFilesMergingFiles({{.file = url}}), QList<Url>{url});
    EXPECT_FALSE(AudioFileConverter::audioContentsEqualAtURL(url, Url::fromFilePath(copy, false)));
}

/// It would be heard as silence, and so would the merged file that takes its place.
TEST_F(AudioFileConverterTest, TakesAFileWhoseTableLeadsAstrayForUnreadable) {
    const Url url = file("a.m4a", 60);
    QFile changed(url.path());
    ASSERT_TRUE(changed.open(QIODevice::ReadWrite));
    QByteArray bytes = changed.readAll();
    // The count of chunk offsets follows the four letters and four bytes of version and flags,
    // hence 8; the offsets come after it, so index 1 is the first. If the letters are not found,
    // -1 + 8 gives 7 and the assertion stops the test.
    const qsizetype table = bytes.indexOf("stco") + 8;
    ASSERT_GT(table, 8);
    for (quint32 index = 1; index <= qFromBigEndian<quint32>(bytes.constData() + table); ++index) {
        // Moves each chunk's offset 100 bytes on, for example from 4096 to 4196, while the size of
        // the file and the rest of its header stay as they were.
        char *const offset = bytes.data() + table + 4 * index;
        qToBigEndian(qFromBigEndian<quint32>(offset) + 100, offset);
    }
    ASSERT_TRUE(changed.seek(0) && changed.write(bytes) == bytes.size());
    changed.close();
    EXPECT_FALSE(AudioFileConverter::compositionFromSourceFileDescription({{.file = url}}));
    EXPECT_EQ(AudioFileConverter::problematicFilesMergingFiles({{.file = url}}), QList<Url>{url});
}

TEST_F(AudioFileConverterTest, KnowsFilesOfTheSameSound) {
    const Url one = file("a.m4a", 2), same = file("b.m4a", 2), longer = file("c.m4a", 2.5),
              wave = file("a.wav", 2), otherRate = file("b.wav", 2, {22050, 2});
    EXPECT_TRUE(AudioFileConverter::audioContentsEqualAtURL(one, same));
    // Asked both ways round, so the answer cannot depend on which file comes first, even when one
    // does not exist.
    for (const Url &other : {longer, wave, otherRate, Url::fromFilePath("/gone.m4a", false)}) {
        EXPECT_FALSE(AudioFileConverter::audioContentsEqualAtURL(one, other));
        EXPECT_FALSE(AudioFileConverter::audioContentsEqualAtURL(other, one));
    }
}

TEST_F(AudioFileConverterTest, TurnsABoostIntoDecibels) {
    // The positive rows fit 10 * log10(1 + 0.58 / boost): 0.58 gives 10 * log10(2) = 3.0103. A
    // smaller boost thus means more gain, while zero, negative values and NaN give none.
    const std::pair<double, double> gains[] = {
        {0, 0}, {2, 1.1059}, {0.58, 3.0103}, {0.116, 7.7815}, {0.01, 17.7085}, {-0.5, 0}, {std::nan(""), 0}};
    for (const auto &[boost, gain] : gains)
        EXPECT_NEAR(AudioFileConverter::gainDBForVolumeBoost(boost), gain, 0.0001);
}

TEST_F(AudioFileConverterTest, ChangesABoostThatPlays) {
    const Url url = file("a.wav", 2);
    const QList<SoundPart> list = {{.file = url, .length = 1}, {.file = url, .boost = 0.5}};
    auto asset = AudioFileConverter::assetMergingFiles(list);
    ASSERT_TRUE(asset);
    EXPECT_EQ(asset->tracks.size(), 2);
    EXPECT_FALSE(asset->tracks[0].boost);
    // Only the second track has a boost to change; 0.058 makes it 10 * log10(11) = 10.4139.
    EXPECT_TRUE(AudioFileConverter::setVolumeBoost(0.058, *asset));
    EXPECT_NEAR(asset->tracks[1].boost->gain(), 10.4139, 0.0001);

    asset = AudioFileConverter::assetMergingFiles({{.file = url}});
    EXPECT_FALSE(AudioFileConverter::setVolumeBoost(0.5, *asset));
    // No part asks for a boost here, so it can be set later only if the asset was made with true.
    asset = AudioFileConverter::assetMergingFiles({{.file = url}}, true);
    EXPECT_TRUE(AudioFileConverter::setVolumeBoost(0.5, *asset));
}
