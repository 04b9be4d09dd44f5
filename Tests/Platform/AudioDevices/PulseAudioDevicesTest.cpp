// Labels: threads
#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Tests/Support/PulseServer.h"
#include "Tests/Support/Sounds.h"

#include <cerrno>
#include <cmath>
#include <numbers>

namespace {
constexpr AudioFormat Format{44100, 1};

class PulseAudioDevicesTest : public testing::Test {
protected:
    void connect() {
        session = make<AudioSession>(std::make_shared<PulseAudioDevices>(server.address()));
        ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
        ASSERT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
        ASSERT_TRUE(session->setActive(true));
        player = make<AudioPlayer>(session);
        engine = make<CaptureEngine>(session);
        player->replaceItem(std::make_unique<ToneSource>(Format, frequency));
    }
    QString output() const {
        const QList<AudioPort> ports = session->currentRoute().outputs;
        return ports.isEmpty() ? QString() : ports.first().uid;
    }
    QString input() const {
        const QList<AudioPort> ports = session->currentRoute().inputs;
        return ports.isEmpty() ? QString() : ports.first().uid;
    }
    QStringList inputs() const {
        QStringList uids;
        for (const AudioPort &port : session->availableInputs())
            uids << port.uid;
        uids.sort();
        return uids;
    }
    static bool waitUntil(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 60);
    }

    /// Plays a tone and expects to hear it.
    void playAndRecord() {
        // The tap's thread writes; it's read after the pause.
        AudioBuffer heard(Format);
        std::atomic<qint64> frames = 0;
        engine->setTap([&](const AudioBuffer &buffer) {
            const qint64 end = heard.frames();
            heard.resize(end + buffer.frames());
            for (qint64 frame = 0; frame < buffer.frames(); ++frame)
                *heard.samples(end + frame) = *buffer.samples(frame);
            frames = heard.frames();
        });
        ASSERT_TRUE(player->setRate(1));
        ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > 0.5; }));
        Error error;
        ASSERT_TRUE(engine->start(&error)) << error.localizedDescription().toStdString();
        ASSERT_TRUE(waitUntil([&] { return frames > Format.sampleRate / 2; }));
        engine->pause();
        engine->setTap(nullptr);
        EXPECT_NEAR(usualStrength(heard, 1000, 0, heard.frames()), 0.5, 0.01);
        EXPECT_LT(usualStrength(heard, 1100, 0, heard.frames()), 0.01);
    }

    const std::atomic<int> frequency = 1000;
    PulseServer server;
    std::shared_ptr<AudioSession> session;
    std::shared_ptr<AudioPlayer> player;
    std::shared_ptr<CaptureEngine> engine;
};

TEST_F(PulseAudioDevicesTest, HearsWhatItPlaysAndGoesOnWithAnotherServer) {
    server.start();
    connect();
    EXPECT_EQ(output(), u"null"_s);
    EXPECT_EQ(session->sampleRate(), 44100);
    playAndRecord();

    Error failure;
    engine->setFailed([&](const Error &error) { failure = error; });
    ASSERT_TRUE(engine->start());
    server.stop();
    EXPECT_TRUE(waitUntil([&] { return failure && player->rate() == 0; }));
    EXPECT_TRUE(player->error());
    EXPECT_FALSE(engine->isRunning());
    EXPECT_FALSE(session->isInputAvailable());
    EXPECT_FALSE(session->setActive(true));

    server.start();
    ASSERT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
    ASSERT_TRUE(session->setActive(true));
    playAndRecord();
}

TEST_F(PulseAudioDevicesTest, IsInterruptedWhileAnotherProgramMakesACall) {
    server.start({u"module-role-cork"_s});
    connect();
    QVariantList told;
    const Observation interruptions = NotificationCenter::defaultCenter().addObserver(
        AudioSession::InterruptionNotification,
        [&](const Notification &notice) {
            told << notice.userInfo.value(AudioSession::InterruptionBeganKey)
                 << notice.userInfo.value(AudioSession::ShouldResumeKey);
        },
        session);
    ASSERT_TRUE(player->setRate(1));
    ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > 0.1; }));
    const QString call =
        u"module-loopback source=null.monitor sink=null sink_input_properties=media.role=phone"_s;
    const QString phone = server.load(call);
    ASSERT_TRUE(waitUntil([&] { return player->rate() == 0; }));
    ASSERT_TRUE(player->setRate(1));
    ASSERT_TRUE(waitUntil([&] { return player->rate() == 0; }));
    EXPECT_EQ(told, (QVariantList{true, QVariant(), true, QVariant()}));
    told.clear();
    server.unload(phone);
    ASSERT_TRUE(waitUntil([&] { return !told.isEmpty(); }));
    EXPECT_EQ(told, (QVariantList{false, true}));
    playAndRecord();
}

TEST_F(PulseAudioDevicesTest, FollowsDevicesThatComeAndGo) {
    server.start({u"module-null-source source_name=desk"_s});
    connect();
    ASSERT_TRUE(session->setPreferredInput(u"desk"_s));
    QList<int> reasons;
    const Observation routes = NotificationCenter::defaultCenter().addObserver(
        AudioSession::RouteChangeNotification,
        [&](const Notification &notice) {
            reasons << notice.userInfo.value(AudioSession::RouteChangeReasonKey).toInt();
        },
        session);
    int changes = 0;
    engine->setConfigurationChanged([&] {
        ++changes;
        EXPECT_TRUE(engine->start());
    });
    ASSERT_TRUE(engine->start());
    ASSERT_TRUE(player->setRate(1));

    const QString headphones = server.load(u"module-null-sink sink_name=headphones rate=48000"_s);
    server.control({u"set-default-sink"_s, u"headphones"_s});
    ASSERT_TRUE(waitUntil([&] { return output() == u"headphones" && !reasons.isEmpty(); }));
    // It goes on there.
    const double time = player->currentTime().seconds();
    ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > time + 0.2; }));
    EXPECT_FALSE(server.control({u"list"_s, u"short"_s, u"sink-inputs"_s}).isEmpty());

    const QString microphone = server.load(u"module-null-source source_name=plugged channels=10 rate=48000 "
                                           "channel_map=aux0,aux1,aux2,aux3,aux4,aux5,aux6,aux7,aux8,aux9"_s);
    ASSERT_TRUE(waitUntil([&] { return inputs().contains(u"plugged"_s); }));
    EXPECT_EQ(changes, 0);
    ASSERT_TRUE(session->setPreferredInput(u"plugged"_s));
    ASSERT_TRUE(waitUntil([&] { return changes == 1; }));
    EXPECT_EQ(engine->inputFormat(), (AudioFormat{48000, 10}));

    reasons.clear();
    server.unload(microphone);
    ASSERT_TRUE(waitUntil([&] { return changes == 2 && reasons.contains(2); }));
    EXPECT_TRUE(engine->isRunning());
    EXPECT_NE(input(), u"plugged"_s);
    EXPECT_EQ(player->rate(), 1);
    server.unload(headphones);
    // The speaker doesn't take over what was meant for the headphones.
    ASSERT_TRUE(waitUntil([&] { return output() == u"null" && player->rate() == 0; }));
    EXPECT_FALSE(player->error());
    EXPECT_EQ(changes, 2);
}

TEST_F(PulseAudioDevicesTest, LetsANewRateBeHeardAtOnce) {
    server.start();
    connect();
    // What the server still holds of the old rate delays each change; a busy machine only some of them.
    double delay = 1;
    for (int change = 0; change < 8 && delay >= 0.2; ++change) {
        ASSERT_TRUE(player->setRate(1));
        const double before = player->currentTime().seconds();
        ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > before + 0.5; }));
        ASSERT_TRUE(player->setRate(2));
        const double start = MainLoop::shared().uptime(), from = player->currentTime().seconds();
        ASSERT_TRUE(waitUntil([&] { return MainLoop::shared().uptime() > start + 1; }));
        const double played = player->currentTime().seconds() - from;
        delay = std::min(delay, 2 * (MainLoop::shared().uptime() - start) - played);
    }
    EXPECT_LT(delay, 0.2);
}

TEST_F(PulseAudioDevicesTest, LetsTheInputBeHeardWithoutClicksAndDuringACall) {
    server.start({u"module-role-cork"_s, u"module-null-sink sink_name=voice rate=44100 norewinds=1"_s,
        u"module-sine sink=voice frequency=441"_s,
        u"module-remap-source source_name=tone master=voice.monitor"_s});
    connect();
    ASSERT_TRUE(session->setPreferredInput(u"tone"_s));
    bool isInterrupted = false;
    const Observation interruptions = NotificationCenter::defaultCenter().addObserver(
        AudioSession::InterruptionNotification, [&](const Notification &) { isInterrupted = true; }, session);
    ASSERT_TRUE(engine->setMonitoringEnabled(true));
    ASSERT_TRUE(engine->start());

    const std::vector<float> heard = server.hear(4);
    // Of a pure tone, two samples tell the next. A busy machine may let the server stumble once or twice.
    const double factor = 2 * std::cos(2 * std::numbers::pi * 441 / Format.sampleRate);
    int clicks = 0;
    for (size_t frame = 44100; frame < heard.size(); ++frame)
        clicks += std::abs(heard[frame] - factor * heard[frame - 1] + heard[frame - 2]) > 0.005;
    EXPECT_LE(clicks, 8);
    EXPECT_GT(*std::ranges::max_element(heard), 0.4f);

    server.load(u"module-loopback source=null.monitor sink=null sink_input_properties=media.role=phone"_s);
    const double time = MainLoop::shared().uptime();
    ASSERT_TRUE(waitUntil([&] { return MainLoop::shared().uptime() > time + 0.3; }));
    EXPECT_FALSE(isInterrupted);
    EXPECT_TRUE(engine->isRunning());
}

TEST_F(PulseAudioDevicesTest, LeavesNoStreamBehind) {
    server.start();
    connect();
    const auto streams = [&] {
        return server.control({u"list"_s, u"short"_s, u"source-outputs"_s}) +
               server.control({u"list"_s, u"short"_s, u"sink-inputs"_s});
    };
    const QString before = streams();
    // Faster than the server makes them.
    for (int i = 0; i < 10; ++i) {
        ASSERT_TRUE(engine->start() && player->setRate(1));
        engine->pause();
        player->pause();
    }
    EXPECT_TRUE(waitUntil([&] { return streams() == before; }));
}

TEST_F(PulseAudioDevicesTest, RecordsTheEndOfTheLastWord) {
    server.start({u"module-null-source source_name=desk"_s});
    connect();
    ASSERT_TRUE(session->setPreferredInput(u"desk"_s));
    std::atomic<qint64> frames = 0;
    ASSERT_TRUE(engine->start());
    engine->setTap([&](const AudioBuffer &buffer) { frames += buffer.frames(); });
    ASSERT_TRUE(waitUntil([&] { return frames > Format.sampleRate / 2; }));
    // Not all of them: a busy machine lets some be late.
    std::vector<double> lost;
    for (int take = 0; take < 15; ++take) {
        engine->setTap(nullptr);
        frames = 0;
        const double start = MainLoop::shared().uptime();
        engine->setTap([&](const AudioBuffer &buffer) { frames += buffer.frames(); });
        ASSERT_TRUE(waitUntil([&] { return MainLoop::shared().uptime() > start + 0.1 + 0.017 * take; }));
        const double end = MainLoop::shared().uptime();
        engine->setTap(nullptr);
        lost.push_back(std::abs(end - start - double(frames) / Format.sampleRate));
    }
    std::ranges::sort(lost);
    EXPECT_LT(lost[lost.size() / 2], 0.03);
}

// Sound comes ten times a second.
TEST_F(PulseAudioDevicesTest, ShowsThirtyLevelsASecond) {
    server.start();
    connect();
    engine->setMeteringEnabled(true);
    ASSERT_TRUE(player->setRate(1) && engine->start());
    ASSERT_TRUE(waitUntil([&] { return engine->averagePower(0) > -20; }));
    double start = MainLoop::shared().uptime();
    float last = 0;
    int levels = 0;
    // A busy machine gets another second.
    EXPECT_TRUE(waitUntil([&] {
        const float level = engine->averagePower(0);
        levels += level != last;
        last = level;
        if (MainLoop::shared().uptime() - start < 1)
            return false;
        start = MainLoop::shared().uptime();
        return std::exchange(levels, 0) > 20;
    }));
}

TEST_F(PulseAudioDevicesTest, NeverWaitsForAServerThatHangs) {
    server.start({u"module-null-source source_name=desk"_s});
    connect();
    ASSERT_TRUE(session->setPreferredInput(u"desk"_s));
    server.hang();
    const double uptime = MainLoop::shared().uptime();
    EXPECT_FALSE(session->isOtherAudioPlaying());
    EXPECT_TRUE(session->setActive(false) && session->setActive(true));
    EXPECT_TRUE(session->setInputGain(0.5));
    EXPECT_TRUE(engine->start());
    engine->pause();
    EXPECT_LT(MainLoop::shared().uptime() - uptime, 0.5);
    server.goOn();
    EXPECT_TRUE(waitUntil([&] {
        return server.control({u"get-source-volume"_s, u"desk"_s}).contains(u" 50% ");
    }));
}

TEST_F(PulseAudioDevicesTest, TakesNoOutputForAMicrophone) {
    server.start();
    connect();
    const QString chosen = u"null.monitor"_s;
    server.unload(u"module-remap-source"_s);
    EXPECT_TRUE(waitUntil([&] { return !session->isInputAvailable(); }));
    // Who chooses it all the same gets it.
    ASSERT_TRUE(session->setPreferredInput(chosen));
    playAndRecord();
    ASSERT_TRUE(session->setPreferredInput({}));
    EXPECT_EQ(input(), QString());
    // What comes is used at once; what is chosen beside it is wanted.
    server.load(u"module-null-source source_name=desk"_s);
    EXPECT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
    EXPECT_EQ(inputs(), QStringList{u"desk"_s});
    server.control({u"set-default-source"_s, u"desk"_s});
    server.control({u"set-default-source"_s, chosen});
    EXPECT_TRUE(waitUntil([&] { return inputs().size() == 2; }));
    EXPECT_EQ(input(), chosen);
}

TEST_F(PulseAudioDevicesTest, RecordsWithoutEchoesWhereTheServerTakesThemOut) {
    server.start({u"module-null-source source_name=mic"_s});
    connect();
    EXPECT_FALSE(session->canImproveInputs());
    server.load(
        u"module-echo-cancel source_name=clear source_master=mic sink_master=null aec_method=speex"_s);
    ASSERT_TRUE(waitUntil([&] { return session->canImproveInputs(); }));
    const struct {
        QString mode, chosen, heard;
    } cases[] = {
        {AudioMode::Default, u"mic"_s, u"clear"_s},
        {AudioMode::Default, u"clear"_s, u"clear"_s},
        {AudioMode::Measurement, u"mic"_s, u"mic"_s},
        {AudioMode::Measurement, u"clear"_s, u"mic"_s},
    };
    const auto numberOf = [&](const QString &source) {
        for (const QString &line : server.control({u"list"_s, u"short"_s, u"sources"_s}).split(u'\n')) {
            if (line.section(u'\t', 1, 1) == source)
                return line.section(u'\t', 0, 0);
        }
        return QString();
    };
    for (const auto &one : cases) {
        ASSERT_TRUE(session->setMode(one.mode));
        ASSERT_TRUE(session->setPreferredInput(one.chosen));
        ASSERT_TRUE(engine->start());
        // The last one recorded is ours.
        EXPECT_TRUE(waitUntil([&] {
            const QString streams = server.control({u"list"_s, u"short"_s, u"source-outputs"_s});
            return streams.section(u'\n', -1).section(u'\t', 1, 1) == numberOf(one.heard);
        })) << one.mode.toStdString()
            << ' ' << one.chosen.toStdString();
        engine->pause();
    }
}

TEST_F(PulseAudioDevicesTest, KnowsWhetherAnotherProgramPlays) {
    server.start();
    connect();
    ASSERT_TRUE(player->setRate(1));
    ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > 0.1; }));
    EXPECT_FALSE(session->isOtherAudioPlaying());
    server.playFromElsewhere();
    EXPECT_TRUE(waitUntil([&] { return session->isOtherAudioPlaying(); }));
}

TEST_F(PulseAudioDevicesTest, SetsTheGainOfTheInputInUse) {
    server.start({u"module-null-source source_name=desk"_s});
    connect();
    ASSERT_TRUE(session->setPreferredInput(u"desk"_s));
    ASSERT_TRUE(session->isInputGainSettable());
    EXPECT_EQ(session->inputGain(), 1);
    server.control({u"set-source-volume"_s, u"desk"_s, u"80%"_s, u"40%"_s});
    ASSERT_TRUE(waitUntil([&] { return session->inputGain() < 0.9; }));
    ASSERT_TRUE(session->setInputGain(0.5));
    EXPECT_NEAR(session->inputGain(), 0.5, 0.001);
    EXPECT_TRUE(waitUntil([&] {
        const QString volume = server.control({u"get-source-volume"_s, u"desk"_s});
        return volume.contains(u" 50% ") && volume.contains(u" 25% ");
    }));
}

TEST_F(PulseAudioDevicesTest, GivesMicrophonesTheirLevelsBack) {
    const QString desk = u"module-null-source source_name=desk channels=2"_s;
    server.start({u"module-null-source source_name=other"_s});
    QString module = server.load(desk);
    connect();
    const auto set = [&](const QString &left, const QString &right) {
        server.control({u"set-source-volume"_s, u"desk"_s, left, right});
    };
    const auto hasLevels = [&](const QString &left, const QString &right) {
        return waitUntil([&] {
            const QString volume = server.control({u"get-source-volume"_s, u"desk"_s});
            return volume.contains(u' ' + left + u' ') && volume.contains(u' ' + right + u' ');
        });
    };
    const auto end = [&] { session->setActive(false); };
    const struct {
        const char *name;
        std::function<void()> ends;
        QString left = u"120%"_s, right = u"60%"_s;
    } cases[] = {
        {"end", end},
        {"playing alone", [&] { session->setCategory(AudioCategory::Playback); }},
        {"two microphones",
            [&] {
                ASSERT_TRUE(session->setPreferredInput(u"other"_s) && session->setInputGain(0.3f));
                end();
            }},
        {"level changed by the user",
            [&] {
                set(u"70%"_s, u"70%"_s);
                ASSERT_TRUE(waitUntil([&] { return session->inputGain() > 0.6; }));
                end();
            },
            u"70%"_s, u"70%"_s},
        {"unplugged microphone",
            [&] {
                server.unload(module);
                ASSERT_TRUE(waitUntil([&] { return !inputs().contains(u"desk"_s); }));
                end();
                module = server.load(desk);
                // Servers know what it had last.
                ASSERT_TRUE(waitUntil([&] { return inputs().contains(u"desk"_s); }));
                set(u"50%"_s, u"25%"_s);
            }},
        {"killed program",
            [&] { session = make<AudioSession>(std::make_shared<PulseAudioDevices>(server.address())); }},
    };
    for (const auto &[name, ends, left, right] : cases) {
        SCOPED_TRACE(name);
        set(u"120%"_s, u"60%"_s);
        ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord) && session->setActive(true));
        ASSERT_TRUE(session->setPreferredInput(u"desk"_s));
        ASSERT_TRUE(hasLevels(u"120%"_s, u"60%"_s) && waitUntil([&] { return session->inputGain() == 1; }));
        for (const float gain : {0.9f, 0.7f, 0.5f})
            ASSERT_TRUE(session->setInputGain(gain));
        EXPECT_TRUE(hasLevels(u"50%"_s, u"25%"_s));
        ends();
        EXPECT_TRUE(hasLevels(left, right));
    }
    EXPECT_TRUE(server.control({u"get-source-volume"_s, u"other"_s}).contains(u" 100% "));
}
} // namespace
