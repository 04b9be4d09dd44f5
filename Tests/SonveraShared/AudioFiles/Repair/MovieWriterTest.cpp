#include "SonveraShared/AudioFiles/Repair/MovieWriter.h"
#include "SonveraShared/AudioFiles/Repair/RawMediaScan.h"

#include "MPEG4/Track.h"
#include "Platform/Formats/BigEndian.h"

namespace {

QByteArray rows(std::initializer_list<quint32> values) {
    BigEndianWriter out;
    for (quint32 value : values)
        out.u32(value);
    return out;
}

TEST(MovieWriterTest, DescribesSoundAndChapters) {
    MediaDescription sound{.trackID = 1, .duration = 13 * 1024, .channels = 1, .sampleRate = 44100};
    for (quint64 i = 0; i < 13; ++i) {
        sound.sampleOffsets.push_back(100 + i * 10);
        sound.sampleSizes.push_back(10);
    }
    sound.chapterReferences = {2};
    const MediaDescription text{.kind = MediaKind::ChapterText,
        .trackID = 2,
        .duration = 5000,
        .sampleRate = 1000,
        .sampleOffsets = {300, 320, 400},
        .sampleSizes = {20, 20, 20}};
    const Box movie = movieAtom({.duration = 13 * 1024, .sampleRate = 44100}, {sound, text});

    // A reader of the bytes finds the same.
    const std::optional<Box> read = Box::parse(movie.toBytes());
    ASSERT_TRUE(read && read->children.size() == 3);
    EXPECT_EQ(read->children[0].size(), 108u);
    const Box &soundTable = *read->children[1].find("mdia.minf.stbl");
    EXPECT_EQ(soundTable.find("stsc")->content, rows({0, 2, 1, 6, 1, 3, 1, 1}));
    EXPECT_EQ(soundTable.find("stco")->content, rows({0, 3, 100, 160, 220}));
    EXPECT_EQ(soundTable.find("stts")->content, rows({0, 1, 13, 1024}));
    EXPECT_EQ(read->children[1].find("tref.chap")->content, rows({2}));
    // Two channels in the entry of a mono track; the decoder's configuration tells the truth.
    EXPECT_EQ(soundTable.find("stsd.mp4a")->u32At(16), 2u << 16 | 16);
    EXPECT_TRUE(soundTable.find("stsd.mp4a.esds")->content.contains(QByteArray::fromHex("05808080021208")));
    const Box &textTable = *read->children[2].find("mdia.minf.stbl");
    EXPECT_EQ(textTable.find("stts")->content, rows({0, 3, 1, 1, 1, 1, 1, 4998}));
    EXPECT_EQ(textTable.find("stsc")->content, rows({0, 2, 1, 2, 1, 2, 1, 1}));
}

TEST(MovieWriterTest, DescribesSoundOfMoreThanADay) {
    constexpr quint64 days = 5'000'000'000;
    const Box movie = movieAtom({.duration = days, .sampleRate = 44100},
        {{.trackID = 1, .duration = days, .channels = 1, .sampleRate = 44100}});
    const std::optional<Box> read = Box::parse(movie.toBytes());
    ASSERT_TRUE(read && read->children.size() == 2);
    EXPECT_EQ(mediaDuration(read->children[1]), days);
    EXPECT_EQ(trackDuration(read->children[1]), days);
    EXPECT_EQ(trackTimescale(read->children[1]), 44100u);
    EXPECT_EQ(movieDuration(*read), days);
}

TEST(MovieWriterTest, FindsTheBusiestSecond) {
    const struct {
        std::vector<quint32> sizes;
        quint32 frameDuration, window, bits;
    } cases[] = {
        {{}, 1024, 48000, 0}, {{10, 20, 30, 40}, 1, 2, 560}, // windows that end with a frame
        {{30, 30, 60}, 2, 3, 600},                           // a frame shared by two windows
        {{10}, 1, 4, 320},                                   // a part counts as if it went on
    };
    for (const auto &[sizes, frameDuration, window, bits] : cases)
        EXPECT_EQ(highestBitRate(sizes, frameDuration, window), bits);
}

} // namespace
