#include "Platform/Audio/AacIndex.h"

#include "MPEG4/SampleTable.h"
#include "MPEG4/Track.h"

#include <gtest/gtest.h>

// Both limits of 32 bits are passed: in frames after a day, in bytes after 4 GiB.
TEST(AacIndexTest, FindsThePacketsOfALongDay) {
    constexpr int Packets = 4'500'000, Size = 1000, Priming = 1024;
    AacIndex index;
    for (int packet = 1; packet < Packets; ++packet)
        index.append(Size, 1024);
    index.append(7, 100);
    const auto movie = Box::parse(index.movie({{48000, 2}, QByteArray::fromHex("1190"), 320, Priming}, 44));
    ASSERT_TRUE(movie);
    const quint64 frames = quint64(Packets - 1) * 1024 + 100;
    const Box &track = *tracksOf(*movie).front();
    EXPECT_EQ(movieDuration(*movie), frames - Priming);
    EXPECT_EQ(trackDuration(track), frames - Priming);
    EXPECT_EQ(mediaDuration(track), frames);
    ASSERT_EQ(editsOf(track).size(), 1);
    EXPECT_EQ(editsOf(track)[0].duration, frames - Priming);
    EXPECT_EQ(editsOf(track)[0].mediaStart, Priming);
    ReadingBudget budget(quint64(Packets) * Size);
    const auto samples = readSamples(*sampleTableOf(track), budget);
    ASSERT_TRUE(samples);
    ASSERT_EQ(samples->size(), Packets);
    for (const int packet : {0, 31, 32, 33, Packets - 1})
        EXPECT_EQ((*samples)[size_t(packet)].offset, 44 + quint64(packet) * Size);
    EXPECT_EQ(samples->back().size, 7);
    EXPECT_EQ(samples->back().duration, 100);
}
