/*
 * Checks what AudioSessionManager makes of the screen: which orientation a stereo recording gets,
 * and which category options are set while a screen reader runs. Calls go from the manager through
 * an AudioSession to SimulatedAudioDevices, where the tests plug in microphones, refuse operations
 * and interrupt. The main loop's clock is moved by hand, so what an interruption leaves waiting
 * needs runPending.
 */
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/ViewController.h"
#include "SonveraShared/Audio/AudioSessionManager.h"

#include <QApplication>

using Direction = AudioDevices::Direction;
using Operation = SimulatedAudioDevices::Operation;

namespace {
/// What the session takes from the screen: how it's held, and whether it's read aloud.
class AudioSessionScreenTest : public testing::Test {
protected:
    AudioSessionScreenTest() { MainLoop::shared().useManualClock(); }

    // QApplication keeps references to the count and the arguments, so both stand before it and
    // outlive it.
    int count = 1;
    char name[5] = "test";
    char *arguments[2] = {name, nullptr};
    QApplication application{count, arguments};
    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<AudioSessionManager> manager = make<AudioSessionManager>(session);
    Object client;
};

TEST_F(AudioSessionScreenTest, RecordsInStereoWhereTheMachineCan) {
    const auto screen = make<ViewController>();
    const auto request = [&] {
        return manager->requestBuiltinStereoInputWithOrientationOfViewController(screen);
    };
    manager->audioWillStart(&client, AudioCategory::Record);
    EXPECT_FALSE(manager->isBuiltinInputAndStereoAvailable());
    EXPECT_FALSE(request());
    const AudioDataSource bottom{.id = 1, .name = u"Bottom"_s, .orientation = AudioOrientation::Bottom};
    const AudioDataSource front{.id = 2,
        .name = u"Front"_s,
        .orientation = AudioOrientation::Front,
        .polarPatterns = {AudioPolarPattern::Omnidirectional, AudioPolarPattern::Stereo}};
    // The selected source, 1, lists no stereo pattern, so the microphone counts as able to record
    // in stereo but gives one channel until the request turns to source 2.
    devices->plug(Direction::Input, {.type = AudioPortType::BuiltInMic,
                                        .uid = u"mic"_s,
                                        .dataSources = {bottom, front},
                                        .selectedDataSource = 1});
    EXPECT_TRUE(manager->isBuiltinInputAndStereoAvailable());
    EXPECT_EQ(manager->channelsCount(), 1);
    // Each refusal counts for one call, so the three operations fail in turn, and the request with
    // them; none is left for the request that has to succeed.
    for (const Operation refused :
        {Operation::PreferDataSource, Operation::PreferPolarPattern, Operation::PreferInputOrientation}) {
        devices->refuse(refused, Error::posix(EBUSY), 1);
        EXPECT_FALSE(request());
    }
    ASSERT_TRUE(request());
    EXPECT_EQ(manager->channelsCount(), 2);
    EXPECT_EQ(devices->inputOrientation(), AudioSessionManager::audioOrientationForViewController(screen));

    // The next activation finds it again.
    devices->interrupt();
    MainLoop::shared().runPending();
    // Clears the pattern of source 2, so the two channels after the next audioWillStart can only
    // come from the manager asking for them anew.
    ASSERT_TRUE(session->setPreferredPolarPattern(u"mic"_s, 2, {}));
    manager->audioWillStart(&client, AudioCategory::Record);
    EXPECT_EQ(manager->channelsCount(), 2);
    EXPECT_TRUE(manager->stopBuiltinStereoInput());
    EXPECT_EQ(manager->channelsCount(), 1);

    EXPECT_EQ(AudioSessionManager::audioOrientationForInterfaceOrientation(0), StereoOrientation::Portrait);
    EXPECT_EQ(
        AudioSessionManager::audioOrientationForInterfaceOrientation(4), StereoOrientation::LandscapeLeft);
}

class ReadAloud final : public AudioSessionManager {
    bool isScreenReaderRunning() const override { return true; }
};

TEST_F(AudioSessionScreenTest, KeepsTheScreenReaderOffTheRecording) {
    ASSERT_TRUE(session->setCategory(AudioCategory::Record));
    const std::shared_ptr<AudioSessionManager> reading = make<ReadAloud>(session);
    for (const int channels : {1, 2}) {
        devices->plug(
            Direction::Input, {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .channels = channels});
        reading->audioWillStart(&client, AudioCategory::Record);
        reading->reset();
        // The two values differ in one bit: 108 is 100 + 8, and that option is left out once the
        // microphone has two channels.
        EXPECT_EQ(session->categoryOptions(), channels == 2 ? 100u : 108u);
    }
}
} // namespace
