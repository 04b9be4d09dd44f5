/*
 * Runs recording, playing and input gain against a PulseAudio server started for each test. The
 * first test records one tone, inserts another into it, plays the memo and works out from the
 * server's output which tone came when. The second lets several clients start and stop, and reads
 * the microphone's level from the server itself rather than from the session. Waiting goes through
 * the main loop with a limit, since the server answers in its own time.
 */
#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/PulseServer.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QProcess>

// All of it on a real sound server: its input hears what its output plays.
TEST(CoordinatorWithSoundServer, PlaysWhatItRecorded) {
    PulseServer server;
    server.start();
    // Set before the coordinator is made, so that it meets no other shared session.
    AudioSession::setShared(make<AudioSession>(std::make_shared<PulseAudioDevices>(server.address())));
    auto &loop = MainLoop::shared();
    const QTemporaryDir folder;
    const auto list = make<RecordingListWithDBStorage>(folder.filePath(u"memos.sql"_s));
    const auto coordinator = make<RecordingAudioManager>();
    coordinator->setRecordingList(list);
    const auto memo = list->addRecording();
    memo->setSampleRate(44100);
    memo->setNumberOfChannels(1);
    memo->setFileName(u"memo.m4a"_s, false);
    // A failed ASSERT in here leaves just the lambda, and the test goes on after it.
    const auto load = [&](RecordingAudioManager::Mode mode) {
        coordinator->setRecording(memo, mode);
        ASSERT_TRUE(loop.runUntil([&] { return coordinator->isReadyToStart(); }, 60));
    };
    // Records about two seconds of a tone from the present position. The tone lasts twenty, so it
    // outlasts the recording, and the player is killed afterwards to keep it out of the next one.
    const auto record = [&](double frequency) {
        const QString path = folder.filePath(u"tone.wav"_s);
        saveSound(path, tone({44100, 1}, 20, frequency));
        QProcess player;
        auto environment = QProcessEnvironment::systemEnvironment();
        // Without this the child would play to the user's own server, and nothing would be heard
        // here.
        environment.insert(u"PULSE_SERVER"_s, QString::fromUtf8(server.address()));
        player.setProcessEnvironment(environment);
        player.start(u"paplay"_s, {path});
        ASSERT_TRUE(player.waitForStarted(-1));
        // The condition is never met, so this just lets a second pass for the tone to begin.
        loop.runUntil([] { return false; }, 1);
        // An insertion begins at 1 rather than 0, so progress is measured from where it starts:
        // that one stops after 3.
        const double start = coordinator->position();
        ASSERT_TRUE(coordinator->start());
        ASSERT_TRUE(loop.runUntil([&] { return coordinator->position() > start + 2; }, 60));
        coordinator->stop();
        player.kill();
        player.waitForFinished();
    };
    load(RecordingAudioManager::RecordingMode);
    record(500);
    coordinator->setPosition(1);
    // The second tone goes between the first and second second of the first: one of low, two of
    // high, one of low, which makes 4.
    coordinator->setInserting(true);
    record(900);
    EXPECT_NEAR(memo->duration(), 4, 0.5);

    load(RecordingAudioManager::PlayingMode);
    coordinator->setPosition(0);
    ASSERT_TRUE(coordinator->start());
    // The server's ear runs on a thread of its own while the player is followed here.
    std::vector<float> heard;
    // Listening to 3.5 of the 4 seconds is enough to reach the low tone's return at 3. The samples
    // may be read after the join, not before.
    std::thread ear([&] { heard = server.hear(3.5); });
    loop.runUntil([&] { return !coordinator->isRunning(); }, 60);
    ear.join();
    EXPECT_NEAR(coordinator->position(), memo->duration(), 0.1);
    AudioBuffer sound({44100, 1}, qint64(heard.size()));
    std::copy(heard.begin(), heard.end(), sound.samples());
    // Which tone is heard in each tenth of a second.
    QString order;
    // At 44100 a step of 4410 frames is a tenth of a second, and an incomplete last one is left
    // out. A step with both tones or neither counts as nothing, and repeats are merged, so l, l,
    // -, h, h, l becomes "lhl".
    for (qint64 from = 0; from + 4410 <= sound.frames(); from += 4410) {
        const bool low = strength(sound, 500, from, 4410) > 0.3,
                   high = strength(sound, 900, from, 4410) > 0.3;
        if (const QChar now = low && !high   ? u'l'
                              : high && !low ? u'h'
                                             : u'-';
            now != u'-' && !order.endsWith(now))
            order += now;
    }
    EXPECT_EQ(order, u"lhl");
    // The coordinator lets go of the memo before its database is closed.
    coordinator->setRecording(nullptr);
    list->closeDatabase();
}

TEST(AudioSessionWithSoundServer, ChangesAMicrophonesLevelOnlyForThoseWhoRecord) {
    PulseServer server;
    // A source without hardware gives the test a microphone whose level nobody else changes.
    server.start({u"module-null-source source_name=desk"_s});
    server.control({u"set-default-source"_s, u"desk"_s});
    const auto session = make<AudioSession>(std::make_shared<PulseAudioDevices>(server.address()));
    const auto manager = make<AudioSessionManager>(session);
    auto &loop = MainLoop::shared();
    // The spaces on both sides keep 40% from being found in 140%. It looks repeatedly, as a change
    // takes a while to reach the server.
    const auto hasLevel = [&](const QString &level) {
        return loop.runUntil(
            [&] {
                return server.control({u"get-source-volume"_s, u"desk"_s}).contains(u' ' + level + u' ');
            },
            10);
    };
    // These stand for clients by their addresses alone, so the same object has to be given for
    // start and stop.
    const Object memo, recorder, player;
    const auto record = [&] { manager->audioWillStart(&recorder, AudioCategory::Record); };
    const auto pause = [&] { manager->audioDidStop(&recorder); };
    // As on the screen of a new memo, and while it counts down.
    manager->audioWillStart(&memo, AudioCategory::Record, true);
    ASSERT_EQ(manager->inputRouteUID(), u"desk"_s);
    // The gain is kept and reported at once, while the source stays at 100% until the recorder
    // starts.
    manager->setInputGain(0.4f);
    EXPECT_FLOAT_EQ(manager->inputGain(), 0.4f);
    // The steps run in this order and each takes over the clients, gain and level of the one
    // before. The name tells which one failed.
    const struct {
        const char *name;
        std::function<void()> happens;
        QString level;
    } steps[] = {
        {"before the first take", [] {}, u"100%"_s},
        {"take", record, u"40%"_s},
        {"pause", pause, u"100%"_s},
        {"playing during the pause",
            [&] {
                record();
                pause();
                manager->audioWillStart(&player, AudioCategory::Playback);
            },
            u"100%"_s},
        {"gain set during the pause", [&] { manager->setInputGain(0.6f); }, u"100%"_s},
        {"second take", record, u"60%"_s},
        {"level changed elsewhere during the take",
            [&] {
                server.control({u"set-source-volume"_s, u"desk"_s, u"80%"_s});
                // The session has to have heard of the new level before the pause. Then 80%
                // replaces the 60% set earlier, both for the next take and after the end.
                loop.runUntil([&] { return session->inputGain() > 0.7f; }, 10);
                pause();
                record();
            },
            u"80%"_s},
        {"end",
            [&] {
                for (const auto *client : {&recorder, &player, &memo})
                    manager->audioDidStop(client);
            },
            u"80%"_s},
    };
    for (const auto &[name, happens, level] : steps) {
        SCOPED_TRACE(name);
        happens();
        EXPECT_TRUE(hasLevel(level));
    }
}
