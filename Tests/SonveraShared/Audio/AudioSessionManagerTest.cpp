// Labels: threads
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <thread>

using Direction = AudioDevices::Direction;
using Operation = SimulatedAudioDevices::Operation;

namespace {
const QString &ambient = AudioCategory::Ambient, &solo = AudioCategory::SoloAmbient,
              &playback = AudioCategory::Playback, &record = AudioCategory::Record,
              &both = AudioCategory::PlayAndRecord, &multi = AudioCategory::MultiRoute;
constexpr unsigned All = 108;

class AudioSessionManagerTest : public testing::Test {
protected:
    AudioSessionManagerTest() {
        MainLoop::shared().useManualClock();
        setSettings(false, false);
        for (const QString &name : {kAudioSessionManagerInterruptionWillBegin,
                 kAudioSessionManagerInterruptionDidEnd, kAudioSessionManagerAudioRouteChanged})
            observations.push_back(NotificationCenter::defaultCenter().addObserver(
                name,
                [this, name](const Notification &notice) {
                    // Others may have the manager meanwhile.
                    std::thread([&] { manager->isActive(); }).join();
                    told << name.sliced(19) + (notice.userInfo.isEmpty() ? u""_s : u"!"_s);
                },
                manager));
    }
    static void setSettings(bool toSpeaker, bool mixes) {
        UserDefaults::setAlwaysOutputToSpeaker(toSpeaker);
        UserDefaults::setAllowAudioMixing(mixes);
    }
    void advance(double seconds) { MainLoop::shared().advance(seconds); }
    QStringList takeTold() {
        MainLoop::shared().runPending();
        return std::exchange(told, {});
    }
    bool isSessionActive() const { return devices->setup().active; }

    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<AudioSessionManager> manager = make<AudioSessionManager>(session);
    std::vector<Observation> observations;
    QStringList told;
    Object clients[3];
};

TEST_F(AudioSessionManagerTest, ServesAllClientsWithOneCategory) {
    const struct {
        QStringList clients;
        QString category;
        unsigned options = 0;
        bool toSpeaker = false, mixes = false, hasInput = true;
    } cases[] = {
        {{ambient}, ambient},
        {{solo}, solo},
        {{playback}, playback},
        {{record}, both, All},
        {{both}, both, All},
        {{multi}, multi},
        {{solo, ambient}, ambient},
        {{ambient, solo}, ambient},
        {{playback, ambient}, playback},
        {{ambient, playback}, playback},
        {{playback, solo}, playback},
        {{record, playback}, both, All},
        {{playback, record}, both, All},
        {{record, record}, both, All},
        {{both, multi}, multi},
        {{multi, both}, both, All},
        {{multi, playback}, multi},
        {{playback, u"Dancing"_s}, playback},
        {{playback}, both, 8, true},
        {{record}, both, 9, true, true},
        {{playback}, playback, 1, false, true},
        {{both}, playback, 0, false, false, false},
    };
    for (const auto &one : cases) {
        SCOPED_TRACE(one.clients.join(u", ").toStdString());
        setSettings(one.toSpeaker, one.mixes);
        one.hasInput ? devices->plug(Direction::Input, {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s})
                     : devices->unplug(u"mic"_s);
        for (qsizetype i = 0; i < one.clients.size(); ++i)
            manager->audioWillStart(&clients[i], one.clients[i]);
        EXPECT_EQ(session->category(), one.category);
        EXPECT_EQ(session->categoryOptions(), one.options);
        EXPECT_TRUE(manager->isActive() && isSessionActive());
        for (const Object &client : clients)
            manager->audioDidStop(&client);
        EXPECT_TRUE(isSessionActive());
        advance(1.1);
        EXPECT_FALSE(manager->isActive() || isSessionActive());
    }
}

TEST_F(AudioSessionManagerTest, PlaysThroughAHeadsetThatOnlyTalks) {
    devices->plug(Direction::Output, {.type = AudioPortType::BluetoothHFP, .uid = u"headset"_s});
    manager->audioWillStart(&clients[0], playback);
    EXPECT_EQ(session->category(), both);
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"headset"_s);
    manager->audioDidStop(&clients[0]);
    devices->plug(Direction::Output, {.type = AudioPortType::BluetoothA2DP, .uid = u"headset"_s});
    manager->audioWillStart(&clients[0], playback);
    EXPECT_EQ(session->category(), playback);
}

TEST_F(AudioSessionManagerTest, StaysActiveBetweenClients) {
    manager->audioWillStart(&clients[0], playback);
    manager->audioWillStart(&clients[1], record, true);
    EXPECT_EQ(session->category(), both) << "or no microphone could be shown";
    EXPECT_TRUE(manager->isAudioStarted(&clients[1]));
    manager->audioDidStop(&clients[1]);
    manager->audioDidStop(&clients[0]);
    advance(0.9);
    manager->audioWillStart(&clients[0], playback);
    advance(2);
    EXPECT_TRUE(isSessionActive());

    // What refuses to end is tried once more, and then at least silences nobody.
    devices->refuse(Operation::SetActive, Error::posix(EBUSY));
    manager->audioDidStop(&clients[0]);
    advance(1.5);
    EXPECT_EQ(session->category(), playback);
    advance(1);
    EXPECT_EQ(session->category(), solo);
    EXPECT_TRUE(manager->isActive());
    devices->refuse(Operation::SetActive, {});
    manager->audioWillStart(&clients[0], playback);
    EXPECT_EQ(session->category(), playback);
}

TEST_F(AudioSessionManagerTest, TellsOfInterruptions) {
    const QString begins = u"InterruptionWillBegin"_s, ends = u"InterruptionDidEnd"_s;
    manager->audioWillStart(&clients[0], record);
    takeTold();
    devices->interrupt();
    EXPECT_EQ(takeTold(), QStringList{begins});
    EXPECT_TRUE(manager->interrupted());
    manager->audioDidStop(&clients[0]);
    devices->endInterruption(true);
    EXPECT_EQ(takeTold(), QStringList{ends});
    // Within the second in which the session would have stayed active.
    manager->audioWillStart(&clients[0], record);
    EXPECT_TRUE(isSessionActive());
    EXPECT_EQ(takeTold(), QStringList());

    // Without going on, it ends with the next start, whoever else is there.
    devices->interrupt();
    devices->endInterruption(false);
    EXPECT_EQ(takeTold(), QStringList{begins});
    manager->audioWillStart(&clients[1], playback);
    EXPECT_TRUE(isSessionActive());
    EXPECT_EQ(takeTold(), QStringList{ends});

    devices->interrupt(true);
    EXPECT_EQ(takeTold(), QStringList());
    EXPECT_FALSE(manager->interrupted());
}

TEST_F(AudioSessionManagerTest, FollowsDevicesAndServicesThatComeAndGo) {
    const QString changed = u"AudioRouteChanged"_s;
    manager->audioWillStart(&clients[0], record);
    takeTold();
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s, .name = u"Desk"_s});
    EXPECT_EQ(takeTold(), QStringList{changed});
    EXPECT_EQ(manager->routeDescription(), u"Speaker / Desk"_s);
    devices->unplug(u"usb"_s);
    EXPECT_EQ(takeTold(), QStringList{changed + u'!'});
    // The last microphone goes, and comes back.
    devices->unplug(u"mic"_s);
    takeTold();
    EXPECT_EQ(manager->routeDescription(), u"Speaker / -"_s);
    devices->plug(Direction::Input, {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .name = u"Mic"_s});
    takeTold();
    EXPECT_EQ(manager->routeDescription(), u"Speaker / Mic"_s);

    devices->loseServices();
    takeTold();
    EXPECT_FALSE(isSessionActive());
    // Somebody tries meanwhile.
    manager->audioWillStart(&clients[1], playback);
    EXPECT_FALSE(isSessionActive());
    devices->resetServices();
    takeTold();
    EXPECT_TRUE(manager->isActive() && isSessionActive());
    EXPECT_EQ(session->category(), both);

    // After a reset without clients, the next one starts from nothing.
    for (const Object &client : clients)
        manager->audioDidStop(&client);
    manager->reset();
    EXPECT_FALSE(isSessionActive());
    devices->refuse(Operation::SetActive, Error::posix(EBUSY), 1);
    manager->audioWillStart(&clients[0], record);
    EXPECT_FALSE(manager->isActive());
    manager->audioWillStart(&clients[0], record);
    EXPECT_TRUE(manager->isActive());
}

TEST_F(AudioSessionManagerTest, TriesSimplerCategories) {
    devices->refuse(Operation::SetCategory, Error::posix(EINVAL), 1);
    manager->audioWillStart(&clients[0], record);
    EXPECT_EQ(session->category(), both);
    EXPECT_EQ(session->categoryOptions(), 0u);
    manager->audioWillStart(&clients[1], playback);
    EXPECT_EQ(session->categoryOptions(), All);
}

TEST_F(AudioSessionManagerTest, FollowsTheSettingsAtOnce) {
    devices->plug(Direction::Output, {.type = AudioPortType::Headphones, .uid = u"headphones"_s});
    AudioSession::setShared(session);
    const auto &shared = AudioSessionManager::sharedAudioSessionManager();
    const auto output = [&] { return session->currentRoute().outputs.first().uid; };
    shared->audioWillStart(&clients[0], playback);
    EXPECT_EQ(output(), u"headphones"_s);
    EXPECT_EQ(session->mode(), AudioMode::Default);
    setSettings(true, false);
    UserDefaults::setAudioFiltersEnabled(false);
    MainLoop::shared().runPending();
    UserDefaults::setAudioFiltersEnabled(true);
    EXPECT_EQ(output(), u"speaker"_s);
    EXPECT_EQ(session->mode(), AudioMode::Measurement);
    shared->audioDidStop(&clients[0]);
    AudioSession::setShared(make<AudioSession>());
}

TEST_F(AudioSessionManagerTest, ServesClientsOfAllThreads) {
    std::atomic<int> running = 3;
    std::vector<std::thread> threads;
    for (const Object &client : clients)
        threads.emplace_back([&, category = threads.size() % 2 ? playback : record] {
            for (int i = 0; i < 200; ++i) {
                manager->audioWillStart(&client, category);
                manager->setInputGain(float(i) / 200);
                manager->audioDidStop(&client);
            }
            --running;
        });
    while (running) {
        advance(0.5);
        EXPECT_FALSE(manager->routeDescription().isEmpty());
    }
    for (std::thread &thread : threads)
        thread.join();
    advance(2);
    EXPECT_FALSE(manager->isActive() || isSessionActive());
}

TEST_F(AudioSessionManagerTest, TakesTheInputOfTheSettings) {
    registerAudioSourceClass();
    const AudioPort array{.type = AudioPortType::Usb,
        .uid = u"array"_s,
        .name = u"Array"_s,
        .dataSources = {{.id = 7, .name = u"Left"_s}, {.id = 8, .name = u"Right"_s}},
        .selectedDataSource = 7};
    devices->plug(Direction::Input, array);
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s, .name = u"Desk"_s});
    const auto all = manager->allAvailableInputs();
    QStringList titles;
    for (const auto &source : all)
        titles << source->title();
    EXPECT_EQ(titles, (QStringList{u"Desk"_s, u"Array - Left"_s, u"Array - Right"_s, u"Microphone"_s}));
    EXPECT_EQ(session->category(), solo);

    UserDefaults::setDefaultInputAudioSource(KeyedArchive::archive(variantOf(all[2])));
    manager->updateInputSource();
    UserDefaults::setDefaultInputAudioSource({});
    ASSERT_TRUE(manager->inputAudioSource());
    EXPECT_TRUE(manager->inputAudioSource()->isEqual(*all[2]));
    advance(1.1);
    EXPECT_FALSE(isSessionActive());

    EXPECT_TRUE(manager->setInputAudioSource(*all[3]));
    EXPECT_EQ(manager->inputRouteUID(), u"mic"_s);
    Error error;
    EXPECT_FALSE(manager->setInputAudioSource(*make<AudioSessionAudioSource>(u""_s, u"gone"_s), &error));
    EXPECT_FALSE(manager->setInputAudioSource(*make<AudioSessionAudioSource>(u""_s, u"array"_s, 9), &error));
    EXPECT_FALSE(error);
    devices->refuse(Operation::PreferInput, Error::posix(EBUSY));
    EXPECT_FALSE(manager->setInputAudioSource(*all[0], &error));
    EXPECT_TRUE(error);
}

TEST_F(AudioSessionManagerTest, TakesTheInputOfTheSettingsWhenItComes) {
    registerAudioSourceClass();
    const auto plug = [&](const QString &uid) {
        devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = uid, .name = uid});
        takeTold();
    };
    UserDefaults::setDefaultInputAudioSource(
        KeyedArchive::archive(variantOf(make<AudioSessionAudioSource>(u"Desk"_s, u"desk"_s))));
    manager->updateInputSource();
    plug(u"desk"_s);
    plug(u"camera"_s);
    EXPECT_EQ(session->preferredInput(), QString());
    manager->useArrivedInputSource();
    EXPECT_EQ(session->preferredInput(), u"desk"_s);

    // A recording that loses it gets it back, one that begins without it doesn't.
    devices->unplug(u"desk"_s);
    takeTold();
    EXPECT_EQ(session->preferredInput(), u"desk"_s);
    manager->useArrivedInputSource();
    EXPECT_EQ(session->preferredInput(), QString());
    // It's chosen, too, where the system uses it already: that may choose another one later.
    plug(u"desk"_s);
    EXPECT_EQ(session->preferredInput(), QString());
    manager->useArrivedInputSource();
    EXPECT_EQ(session->preferredInput(), u"desk"_s);

    // Another one that comes changes nothing about what was chosen since.
    EXPECT_TRUE(session->setPreferredInput(u"mic"_s));
    plug(u"phone"_s);
    manager->useArrivedInputSource();
    EXPECT_EQ(session->preferredInput(), u"mic"_s);

    UserDefaults::setDefaultInputAudioSource({});
    manager->updateInputSource();
    EXPECT_EQ(session->preferredInput(), QString());
}

TEST_F(AudioSessionManagerTest, RecordsWhatAnOutputPlaysOnlyForThoseWhoHaveChosenIt) {
    registerAudioSourceClass();
    devices->unplug(u"mic"_s);
    devices->plug(Direction::Input, {.uid = u"monitor"_s, .name = u"Monitor"_s, .needsChoice = true});
    const auto input = [&] {
        manager->audioWillStart(&clients[0], record);
        const QString uid = manager->inputRouteUID();
        manager->audioDidStop(&clients[0], true);
        return uid;
    };
    EXPECT_EQ(input(), QString());
    ASSERT_EQ(manager->allAvailableInputs().size(), 1);
    UserDefaults::setDefaultInputAudioSource(
        KeyedArchive::archive(variantOf(manager->allAvailableInputs().first())));
    manager->updateInputSource();
    EXPECT_EQ(input(), u"monitor"_s);
    UserDefaults::setDefaultInputAudioSource({});
    manager->updateInputSource();
    EXPECT_EQ(input(), QString());
}

TEST_F(AudioSessionManagerTest, GivesTheGainToInputsThatHadIt) {
    manager->audioWillStart(&clients[0], record);
    manager->setInputGain(0.8f);
    EXPECT_FLOAT_EQ(session->inputGain(), 0.8f);
    EXPECT_FLOAT_EQ(manager->defaultInputGainForCurrentRoute(), 0.5f);
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s});
    takeTold();
    EXPECT_FLOAT_EQ(session->inputGain(), 0.5f);
    manager->setInputGain(0.3f);
    EXPECT_FLOAT_EQ(session->inputGain(), 0.3f);
    devices->unplug(u"usb"_s);
    takeTold();
    EXPECT_FLOAT_EQ(session->inputGain(), 0.8f);
    devices->plug(Direction::Input, {.type = AudioPortType::Usb, .uid = u"other"_s});
    takeTold();
    manager->setInputGain(0.3f);
    EXPECT_FLOAT_EQ(session->inputGain(), 0.3f);
    manager->audioDidStop(&clients[0]);
    manager->audioWillStart(&clients[0], record);
    // The system chooses another one that was there already.
    devices->plug(Direction::Input, session->ports(Direction::Input).last());
    takeTold();
    EXPECT_FLOAT_EQ(session->inputGain(), 0.8f);
}

TEST_F(AudioSessionManagerTest, CallsBackOnceAfterTheStartSound) {
    AudioSession::setShared(session);
    const AudioSetup before = devices->setup();
    ASSERT_TRUE(session->setCategory(playback));
    QList<int> called;
    const auto play = [&](int number) {
        AudioSessionManager::playStartRecordingSound([&called, number] { called << number; });
    };
    play(1);
    AudioSessionManager::playStartRecordingSound();
    advance(0.2);
    play(2);
    EXPECT_EQ(called, QList<int>());
    advance(0.4);
    EXPECT_EQ(called, (QList<int>{1, 2}));
    const AudioBuffer heard = devices->takeOutput();
    EXPECT_GT(*std::max_element(heard.samples(), heard.samples(heard.frames())), 0.2f);

    // Whatever happens to the sound, the recording that waits for it starts.
    const std::function<void()> mishaps[] = {
        [&] { devices->refuse(Operation::Open, Error::posix(EBUSY), 1); },
        [&] {
            play(0);
            advance(0.1);
            devices->interrupt();
        },
        [&] {
            play(0);
            advance(0.1);
            devices->unplug(u"speaker"_s);
        },
        [&] { EXPECT_TRUE(session->setCategory(record)); },
    };
    for (const auto &mishap : mishaps) {
        called.clear();
        mishap();
        play(3);
        advance(3);
        EXPECT_EQ(called.count(3), 1);
        EXPECT_LE(called.size(), 2);
    }
    AudioSession::setShared(make<AudioSession>());
}
} // namespace
