#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Tests/Support/Sounds.h"

#include <cmath>
#include <thread>

using Direction = AudioDevices::Direction;
using Operation = SimulatedAudioDevices::Operation;

namespace {
const AudioPort headset{.type = AudioPortType::HeadsetMic, .uid = u"headset"_s, .name = u"Headset"_s};
const AudioPort handsFree{.type = AudioPortType::BluetoothHFP, .uid = u"bluetooth"_s, .sampleRate = 16000};

class AudioSessionTest : public testing::Test {
protected:
    AudioSessionTest() { MainLoop::shared().useManualClock(); }

    Observation collect(const QString &name, const QString &key) {
        return NotificationCenter::defaultCenter().addObserver(
            name, [this, key](const Notification &notice) { told << notice.userInfo.value(key); }, session);
    }
    QString input() const {
        const AudioRoute route = session->currentRoute();
        return route.inputs.isEmpty() ? QString() : route.inputs.first().uid;
    }
    QVariantList takeTold() {
        MainLoop::shared().runPending();
        return std::exchange(told, {});
    }

    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    QVariantList told;
};

TEST_F(AudioSessionTest, FollowsPortsAndTellsWhy) {
    const Observation routes =
        collect(AudioSession::RouteChangeNotification, AudioSession::RouteChangeReasonKey);
    EXPECT_EQ(input(), QString());
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    EXPECT_EQ(input(), u"mic"_s);
    EXPECT_EQ(takeTold(), QVariantList{3});

    devices->plug(Direction::Input, headset);
    EXPECT_EQ(input(), u"headset"_s);
    EXPECT_EQ(takeTold(), QVariantList{1});
    ASSERT_TRUE(session->setPreferredInput(u"mic"_s));
    EXPECT_EQ(takeTold(), QVariantList{4});
    ASSERT_TRUE(session->setPreferredInput(u"headset"_s));
    takeTold();
    devices->unplug(u"headset"_s);
    EXPECT_EQ(input(), u"mic"_s);
    EXPECT_EQ(takeTold(), QVariantList{2});
    devices->plug(Direction::Input, headset);
    EXPECT_EQ(input(), u"headset"_s);

    // A recording goes on without the output.
    const AudioPort screen{.type = AudioPortType::Hdmi, .uid = u"screen"_s};
    devices->plug(Direction::Output, screen);
    takeTold();
    devices->unplug(screen.uid);
    EXPECT_EQ(takeTold(), QVariantList{8});
    devices->plug(Direction::Output, screen);
    const auto played = session->open(
        {Direction::Output, std::make_shared<SampleRing>(AudioFormat{8000, 1}, 8000), [](const Error &) {}});
    takeTold();
    devices->unplug(screen.uid);
    EXPECT_EQ(takeTold(), QVariantList{2});

    // A chosen output is used until a new one is plugged in.
    const AudioPort headphones{.type = AudioPortType::Headphones, .uid = u"headphones"_s};
    devices->plug(Direction::Output, headphones);
    const auto output = [&] { return session->currentRoute().outputs.first().uid; };
    EXPECT_EQ(output(), headphones.uid);
    EXPECT_FALSE(session->setPreferredOutput(screen.uid));
    ASSERT_TRUE(session->setPreferredOutput(u"speaker"_s));
    EXPECT_EQ(output(), u"speaker"_s);
    EXPECT_EQ(session->ports(Direction::Output).size(), 2);
    devices->plug(Direction::Output, screen);
    EXPECT_EQ(output(), screen.uid);
    EXPECT_EQ(session->routeWith(AudioCategory::Record, 0).outputs, QList<AudioPort>());
    devices->unplug(screen.uid);
    devices->unplug(headphones.uid);

    // Whoever only plays still learns that it could record.
    ASSERT_TRUE(session->setCategory(AudioCategory::Playback));
    takeTold();
    devices->unplug(u"headset"_s);
    devices->plug(Direction::Input, headset);
    EXPECT_EQ(takeTold(), (QVariantList{8, 1}));

    Error error;
    EXPECT_FALSE(session->setPreferredInput(u"none"_s, &error));
    EXPECT_TRUE(error);
}

TEST_F(AudioSessionTest, UsesBluetoothOnlyWhereAllowed) {
    devices->plug(Direction::Input, handsFree);
    ASSERT_TRUE(session->setCategory(AudioCategory::Record));
    EXPECT_EQ(input(), u"mic"_s);
    ASSERT_TRUE(session->setCategory(AudioCategory::Record, AudioCategoryOption::AllowBluetooth));
    EXPECT_EQ(input(), u"bluetooth"_s);
    EXPECT_EQ(session->sampleRate(), 16000);
    EXPECT_TRUE(session->currentRoute().outputs.isEmpty());

    devices->plug(Direction::Output, {.type = AudioPortType::BluetoothA2DP, .uid = u"headphones"_s});
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"speaker"_s);
    devices->unplug(u"speaker"_s);
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"headphones"_s);
    devices->unplug(u"mic"_s);
    EXPECT_EQ(input(), u"bluetooth"_s);
}

TEST_F(AudioSessionTest, UsesTheReceiverOnlyForTalking) {
    devices->plug(Direction::Output, {.type = AudioPortType::BuiltInReceiver, .uid = u"receiver"_s});
    const std::tuple<QString, unsigned, QString> cases[] = {
        {AudioCategory::Playback, 0, u"speaker"_s},
        {AudioCategory::PlayAndRecord, 0, u"receiver"_s},
        {AudioCategory::PlayAndRecord, AudioCategoryOption::DefaultToSpeaker, u"speaker"_s},
    };
    for (const auto &[category, options, output] : cases) {
        ASSERT_TRUE(session->setCategory(category, options));
        EXPECT_EQ(session->currentRoute().outputs.first().uid, output);
    }
}

TEST_F(AudioSessionTest, PlaysToTheSpeakerWhenOverridden) {
    devices->plug(Direction::Output, {.type = AudioPortType::Headphones, .uid = u"headphones"_s});
    EXPECT_FALSE(session->overrideOutputToSpeaker(true));
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"headphones"_s);
    ASSERT_TRUE(session->overrideOutputToSpeaker(true));
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"speaker"_s);
    ASSERT_TRUE(session->overrideOutputToSpeaker(false));
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"headphones"_s);
}

TEST_F(AudioSessionTest, KeepsItsStateWhenRefused) {
    const Error refusal = Error::posix(EBUSY);
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    const AudioSetup setup = devices->setup();
    const std::pair<Operation, std::function<bool(Error *)>> calls[] = {
        {Operation::SetCategory,
            [&](Error *error) { return session->setCategory(AudioCategory::Record, 0, error); }},
        {Operation::SetMode, [&](Error *error) { return session->setMode(AudioMode::Measurement, error); }},
        {Operation::SetActive, [&](Error *error) { return session->setActive(true, error); }},
        {Operation::PreferInput, [&](Error *error) { return session->setPreferredInput(u"mic"_s, error); }},
        {Operation::PreferInputChannels,
            [&](Error *error) { return session->setPreferredInputNumberOfChannels(1, error); }},
        {Operation::OverrideOutput,
            [&](Error *error) { return session->overrideOutputToSpeaker(true, error); }},
    };
    for (const auto &[operation, call] : calls) {
        devices->refuse(operation, refusal, 1);
        Error error;
        EXPECT_FALSE(call(&error));
        EXPECT_EQ(error, refusal);
        EXPECT_EQ(devices->setup(), setup);
    }
    EXPECT_EQ(session->category(), AudioCategory::PlayAndRecord);
    EXPECT_FALSE(session->isActive());
    EXPECT_TRUE(session->setActive(true));
    EXPECT_TRUE(devices->setup().active);
    EXPECT_FALSE(session->setCategory(u"Nonsense"_s));
}

TEST_F(AudioSessionTest, TellsOfInterruptionsAndLostServices) {
    const Observation interruptions =
        collect(AudioSession::InterruptionNotification, AudioSession::ShouldResumeKey);
    ASSERT_TRUE(session->setActive(true));
    devices->interrupt();
    EXPECT_FALSE(session->isActive());
    devices->endInterruption(true);
    EXPECT_EQ(takeTold(), (QVariantList{QVariant(), true}));

    ASSERT_TRUE(session->setCategory(AudioCategory::Record));
    devices->loseServices();
    EXPECT_FALSE(session->isInputAvailable());
    EXPECT_FALSE(session->setActive(true));
    devices->resetServices();
    EXPECT_TRUE(session->setActive(true));
    EXPECT_EQ(input(), u"mic"_s);
}

TEST_F(AudioSessionTest, LimitsChannelsToThoseOfTheInput) {
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s, .channels = 2});
    ASSERT_TRUE(session->setCategory(AudioCategory::Record));
    EXPECT_EQ(session->inputNumberOfChannels(), 2);
    EXPECT_TRUE(session->setPreferredInputNumberOfChannels(3));
    EXPECT_EQ(session->inputNumberOfChannels(), 2);
    EXPECT_TRUE(session->setPreferredInputNumberOfChannels(1));
    EXPECT_EQ(session->inputNumberOfChannels(), 1);
}

TEST_F(AudioSessionTest, RecordsInStereoWithTheBuiltInMicrophones) {
    const AudioDataSource bottom{.id = 1, .name = u"Bottom"_s, .orientation = AudioOrientation::Bottom};
    const AudioDataSource front{.id = 2,
        .name = u"Front"_s,
        .orientation = AudioOrientation::Front,
        .polarPatterns = {AudioPolarPattern::Cardioid, AudioPolarPattern::Stereo}};
    devices->plug(Direction::Input, {.type = AudioPortType::BuiltInMic,
                                        .uid = u"mic"_s,
                                        .dataSources = {bottom, front},
                                        .selectedDataSource = 1});
    ASSERT_TRUE(session->setCategory(AudioCategory::Record));
    takeTold();
    const Observation routes =
        collect(AudioSession::RouteChangeNotification, AudioSession::RouteChangeReasonKey);
    int changes = 0;
    const Observation sources = session->observe(u"inputDataSources"_s, [&](const Change &) { ++changes; });

    EXPECT_FALSE(session->setPreferredPolarPattern(u"mic"_s, 1, AudioPolarPattern::Stereo));
    ASSERT_TRUE(session->setPreferredDataSource(u"mic"_s, 2));
    EXPECT_EQ(session->inputDataSource(), front);
    ASSERT_TRUE(session->setPreferredPolarPattern(u"mic"_s, 2, AudioPolarPattern::Stereo));
    EXPECT_EQ(session->inputDataSource()->preferredPolarPattern, AudioPolarPattern::Stereo);
    EXPECT_EQ(session->inputNumberOfChannels(), 2);
    ASSERT_TRUE(session->setPreferredInputOrientation(StereoOrientation::LandscapeLeft));
    EXPECT_EQ(devices->inputOrientation(), session->preferredInputOrientation());
    EXPECT_EQ(takeTold(), (QVariantList{4, 8}));
    EXPECT_EQ(changes, 1);

    ASSERT_TRUE(session->setPreferredDataSource(u"mic"_s, {}));
    EXPECT_EQ(session->inputDataSource(), bottom);
    EXPECT_EQ(session->currentRoute().inputs.first().preferredDataSource, std::nullopt);
    EXPECT_EQ(session->inputNumberOfChannels(), 1);
}

TEST_F(AudioSessionTest, MovesEverySampleBothWays) {
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    devices->setGenerator([](float *samples, qint64 frames, qint64 position, AudioFormat) {
        for (qint64 frame = 0; frame < frames; ++frame)
            samples[frame] = float(position + frame);
    });
    // Far smaller than what goes through it.
    const auto ring = std::make_shared<SampleRing>(AudioFormat{44100, 1}, 1000);
    int failures = 0;
    const auto failed = [&](const Error &) { ++failures; };
    auto input = session->open({Direction::Input, ring, failed});
    auto output = session->open({Direction::Output, ring, failed});
    ASSERT_TRUE(input && output);
    MainLoop::shared().advance(2);
    const AudioBuffer heard = devices->takeOutput();
    ASSERT_EQ(heard.frames(), 88200);
    for (qint64 frame = 0; frame < heard.frames(); ++frame)
        ASSERT_EQ(*heard.samples(frame), float(frame));

    output.reset();
    devices->unplug(u"mic"_s);
    MainLoop::shared().advance(0.1);
    EXPECT_EQ(failures, 1);
    EXPECT_FALSE(session->open({Direction::Input, ring, failed}));
}

TEST(SampleRing, WhoFindsNothingWaits) {
    SampleRing ring({8000, 1}, 100);
    float sample = 0;
    const unsigned seen = ring.changes();
    EXPECT_EQ(ring.read(&sample, 1), 0);
    EXPECT_EQ(ring.changes(), seen);
    ring.write(&sample, 1);
    EXPECT_NE(ring.changes(), seen);
}
} // namespace
