#include "Platform/Audio/AacBitRates.h"

TEST(AacBitRates, QualityPicksFromTheTable) {
    const struct {
        int sampleRate, quality, bitRate;
    } cases[] = {{8000, 0, 16}, {8000, 32, 16}, {16000, 64, 32}, {24000, 127, 64}, {44100, 64, 64},
        {44100, 96, 96}, {48000, 127, 160}, {48000, 500, 160}};
    for (const auto &one : cases)
        EXPECT_EQ(aacBitRate(one.sampleRate, one.quality), one.bitRate)
            << one.sampleRate << ' ' << one.quality;
}
