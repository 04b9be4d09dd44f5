#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"

#include "SonveraShared/Model/SourceDescriptions.h"

using Mode = RecordingAudioManager::Mode;

class RecordingAudioManagerTest : public CoordinatorTest {};

TEST_F(RecordingAudioManagerTest, PlacesTakes) {
    struct Take {
        double tone, seconds;
        std::optional<double> position = {};
        bool inserts = false, isStopped = false;
    };
    const struct {
        const char *name;
        QList<Take> takes;
        QList<Stretch> sound;
        int segments;
    } cases[] = {
        {"goes on after a pause", {{300, 2}, {500, 2}}, {{300, 2}, {500, 2}}, 0},
        {"opens a new file after a stop", {{300, 2, {}, false, true}, {500, 2}}, {{300, 2}, {500, 2}}, 2},
        {"inserts", {{300, 4}, {500, 2, 1, true}}, {{300, 1}, {500, 2}, {300, 3}}, 3},
        {"overwrites", {{300, 4}, {500, 2, 1}}, {{300, 1}, {500, 2}, {300, 1}}, 3},
        {"overwrites beyond the end", {{300, 4}, {500, 3, 2}}, {{300, 2}, {500, 3}}, 2},
        {"appends where the end was chosen", {{300, 2}, {500, 2, 1.95}}, {{300, 2}, {500, 2}}, 0},
        {"overwrites the last half second", {{300, 2}, {500, 2, 1.5}}, {{300, 1.5}, {500, 2}}, 2},
        {"appends after an insertion", {{300, 4}, {500, 2, 1, true}, {700, 2, 6}},
            {{300, 1}, {500, 2}, {300, 3}, {700, 2}}, 4},
    };
    for (const auto &[name, takes, sound, segments] : cases) {
        SCOPED_TRACE(name);
        const auto memo = newMemo();
        load(memo, Mode::RecordingMode);
        for (const Take &take : takes) {
            if (take.position)
                coordinator->setPosition(*take.position);
            coordinator->setInserting(take.inserts);
            record(take.tone, take.seconds);
            if (take.isStopped)
                coordinator->stop();
        }
        coordinator->stop();
        finishWork();
        EXPECT_EQ(memo->sourceFileDescriptions().size(), segments);
        expectSound(*memo, sound);
        EXPECT_THAT(errors, testing::IsEmpty());
    }
}

TEST_F(RecordingAudioManagerTest, PlaysAndMoves) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 5);
    coordinator->setRecording(memo);
    EXPECT_FALSE(coordinator->start()) << "still loading";
    ASSERT_TRUE(wait([&] { return coordinator->isRunning(); }));
    EXPECT_LT(coordinator->position(), 0.2) << "a finished memo starts over";
    advance(2);
    EXPECT_NEAR(coordinator->position(), 2, 0.2);
    coordinator->pause();
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_NEAR(coordinator->position(), 2, 0.2);
    coordinator->setPosition(-3);
    EXPECT_EQ(coordinator->position(), 0);
    coordinator->setPosition(4);
    EXPECT_TRUE(coordinator->start());
    advance(2);
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_NEAR(coordinator->position(), 5, 0.1);
}
