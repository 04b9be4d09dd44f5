#include "SonveraShared/Audio/KTAVComposition.h"

#include <gtest/gtest.h>

namespace {
const Url A = Url::fromFilePath("/a.wav", false), B = Url::fromFilePath("/b.wav", false);

MediaTimeRange range(qint64 start, qint64 duration) {
    return {MediaTime(start, 1), MediaTime(duration, 1)};
}

/// Start on the track, start in the source, duration: all in seconds.
using Places = std::vector<std::array<double, 3>>;
Places placesOf(const KTAVCompositionTrack &track) {
    Places places;
    for (const KTAVCompositionTrackSegment &segment : track.segments())
        places.push_back({segment.startTime.seconds(), segment.sourceTimeRange.start.seconds(),
            segment.sourceTimeRange.duration.seconds()});
    return places;
}

/// a at 0…4, b at 4…14 from its second 100 on.
KTAVCompositionTrack twoSegments() {
    KTAVCompositionTrack track;
    EXPECT_EQ(track.insertTimeRange(range(0, 4), A, MediaTime::zero()), 0);
    EXPECT_EQ(track.insertTimeRange(range(100, 10), B, MediaTime(4, 1)), 1);
    return track;
}
} // namespace

TEST(KTAVCompositionTest, FindsSegmentsByTime) {
    EXPECT_EQ(KTAVCompositionTrack().segmentIndexForTime(MediaTime(3, 1)), 0);
    EXPECT_EQ(KTAVCompositionTrack().segmentForTime(MediaTime(3, 1)), nullptr);
    const KTAVCompositionTrack track = twoSegments();
    const std::pair<qint64, qint64> places[] = {{-1, -1}, {0, 0}, {3, 0}, {4, 1}, {13, 1}, {14, 2}};
    for (const auto &[time, index] : places)
        EXPECT_EQ(track.segmentIndexForTime(MediaTime(time, 1)), index) << time;
    EXPECT_EQ(track.timeRange(), range(0, 14));
}

TEST(KTAVCompositionTest, MakesRoomForWhatIsInserted) {
    KTAVCompositionTrack track = twoSegments();
    EXPECT_EQ(track.insertTimeRange(range(50, 2), A, MediaTime(7, 1)), 2);
    EXPECT_EQ(placesOf(track), (Places{{0, 0, 4}, {4, 100, 3}, {7, 50, 2}, {9, 103, 7}}));

    // The first segment is never split.
    KTAVCompositionTrack one;
    one.insertTimeRange(range(0, 10), A, MediaTime::zero());
    EXPECT_EQ(one.insertTimeRange(range(0, 2), B, MediaTime(3, 1)), 0);
    EXPECT_EQ(placesOf(one), (Places{{3, 0, 2}, {5, 0, 10}}));

    EXPECT_FALSE(track.insertSegment({MediaTime(3, 1), A, range(0, 1)}, 1));
    EXPECT_EQ(track.segments().size(), 4);
}

TEST(KTAVCompositionTest, ClosesUpBehindWhatIsRemoved) {
    const struct {
        qint64 start, duration;
        Places left;
    } cases[] = {
        {4, 2, {{0, 0, 4}, {4, 102, 8}}},
        {0, 4, {{0, 100, 10}}},
        {2, 4, {{0, 0, 2}, {2, 102, 8}}},
        {5, 3, {{0, 0, 4}, {4, 100, 1}, {5, 104, 6}}},
        {12, 99, {{0, 0, 4}, {4, 100, 8}}},
        {5, 0, {{0, 0, 4}, {4, 100, 10}}},
    };
    for (const auto &[start, duration, left] : cases) {
        KTAVCompositionTrack track = twoSegments();
        track.removeTimeRange(range(start, duration));
        EXPECT_EQ(placesOf(track), left) << start << ' ' << duration;
    }
    KTAVCompositionTrack track = twoSegments();
    EXPECT_EQ(track.replaceTimeRange(range(7, 5), A, MediaTime(4, 1)), 1);
    EXPECT_EQ(placesOf(track), (Places{{0, 0, 4}, {4, 7, 5}, {9, 105, 5}}));
}

TEST(KTAVCompositionTest, KeepsItsTracksInStep) {
    KTAVComposition composition;
    EXPECT_EQ(composition.duration(), MediaTime::zero());
    EXPECT_EQ(composition.addMutableTrack().trackID(), 0);
    EXPECT_EQ(composition.addMutableTrack().trackID(), 1);
    EXPECT_EQ(composition.insertTimeRange(range(0, 5), A, MediaTime::zero()), 0);
    EXPECT_EQ(composition.insertTimeRange(range(3, 4), B, MediaTime(5, 1)), 1);
    EXPECT_TRUE(composition.trackWithTrackID(1)->segments().first().isEmpty);
    EXPECT_EQ(composition.trackWithTrackID(1)->timeRange(), range(0, 9));
    EXPECT_EQ(composition.assetURLs(), (QSet<Url>{A, B}));

    KTAVComposition copy = KTAVComposition::fromDictionary(composition.dictionaryRepresentation());
    EXPECT_EQ(copy.dictionaryRepresentation(), composition.dictionaryRepresentation());
    EXPECT_EQ(copy.addMutableTrack().trackID(), 2);
    copy.removeTrack(0);
    EXPECT_EQ(copy.trackWithTrackID(0), nullptr);
    EXPECT_EQ(copy.tracks().size(), 2);
}
