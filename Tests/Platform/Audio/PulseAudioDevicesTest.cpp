/*
 * Plays a 1000 Hz tone with AudioPlayer into a private PulseAudio server and records it with
 * CaptureEngine, both on one AudioSession. Then the server is killed: player and engine must stop
 * and report it, and the same objects must work again once a new server listens on the same
 * socket. Whatever depends on the server is awaited in the main loop, as a started process need
 * not be ready for connections yet.
 */
#include "Platform/Audio/PulseAudioDevices.h"
#include "Platform/Audio/AudioPlayer.h"
#include "Platform/Audio/CaptureEngine.h"
#include "Tests/Support/Sounds.h"

#include <QProcess>
#include <QTemporaryDir>

#include <cmath>
#include <numbers>

namespace {
// The rate is repeated in Tone::read(), in the null sink's arguments and in the expected session
// rate; they have to change together.
constexpr AudioFormat Format{44100, 1};

// Computes each sample from the position alone, so the wave goes on without a jump between calls.
// Frame 11 is about a quarter of a period and gives nearly 0.5, the strength expected in the
// recording.
class Tone final : public AudioSource {
public:
    AudioFormat format() const override { return Format; }
    qint64 length() const override { return 60 * Format.sampleRate; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = frame; }
    qint64 read(float *samples, qint64 frames, Error *) override {
        for (qint64 frame = 0; frame < frames; ++frame, ++m_position)
            samples[frame] = float(0.5 * std::sin(2 * std::numbers::pi * 1000 * double(m_position) / 44100));
        return frames;
    }

private:
    qint64 m_position = 0;
};

/// A server of the test's own, without a sound card: what its output plays is what its input hears.
class PulseAudioDevicesTest : public testing::Test {
protected:
    // Runs before the members are destroyed, so engine, player and session are taken down with the
    // server already gone.
    ~PulseAudioDevicesTest() override { stopServer(); }

    QString socket() const { return folder.filePath(u"native"_qs); }
    // The folder stands in for the user's directories and -n skips the default startup script, so
    // the user's own sound setup stays out of it. The idle time of -1 keeps the server running
    // without clients.
    void startServer() {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char *name : {"HOME", "PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
            environment.insert(QString::fromLatin1(name), folder.path());
        server.setProcessEnvironment(environment);
        server.setStandardErrorFile(QProcess::nullDevice());
        server.start(u"pulseaudio"_qs,
            {u"-n"_qs, u"--daemonize=no"_qs, u"--use-pid-file=no"_qs, u"--exit-idle-time=-1"_qs, u"-L"_qs,
                u"module-null-sink sink_name=null rate=44100"_qs, u"-L"_qs,
                u"module-native-protocol-unix auth-anonymous=1 socket="_qs + socket()});
        ASSERT_TRUE(server.waitForStarted());
    }
    // Waits for the end of the process, because the same QProcess is started again later.
    void stopServer() {
        server.kill();
        server.waitForFinished();
    }
    static bool waitUntil(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 20);
    }

    /// The median of many short stretches: a busy machine may let the server stumble now and then.
    static double usualStrength(const AudioBuffer &sound, double frequency) {
        // 2205 frames hold exactly 50 periods of 1000 Hz and 55 of 1100 Hz, so the tone doesn't
        // leak into the measurement next to it.
        constexpr qint64 Stretch = Format.sampleRate / 20;
        std::vector<double> strengths;
        for (qint64 at = 0; at + Stretch <= sound.frames(); at += Stretch)
            strengths.push_back(strength(sound, frequency, at, Stretch));
        std::ranges::sort(strengths);
        // at() throws if the sound is shorter than one stretch; playAndRecord() collects at least
        // ten.
        return strengths.at(strengths.size() / 2);
    }

    /// Plays a tone and expects to hear it.
    void playAndRecord() {
        // The tap's thread writes; it's read after the pause.
        AudioBuffer heard(Format);
        // The main thread polls this counter and leaves `heard` alone while the tap may be
        // resizing it.
        std::atomic<qint64> frames = 0;
        engine->setTap([&](const AudioBuffer &buffer) {
            const qint64 end = heard.frames();
            heard.resize(end + buffer.frames());
            for (qint64 frame = 0; frame < buffer.frames(); ++frame)
                *heard.samples(end + frame) = *buffer.samples(frame);
            frames = heard.frames();
        });
        ASSERT_TRUE(player->setRate(1));
        // Recording starts when the tone is already playing, to keep the silence before it out of
        // the measurement.
        ASSERT_TRUE(waitUntil([&] { return player->currentTime().seconds() > 0.5; }));
        Error error;
        ASSERT_TRUE(engine->start(&error)) << error.localizedDescription().toStdString();
        ASSERT_TRUE(waitUntil([&] { return frames > Format.sampleRate / 2; }));
        engine->pause();
        // The tap refers to local variables, so it must be gone before they are.
        engine->setTap(nullptr);
        EXPECT_NEAR(usualStrength(heard, 1000), 0.5, 0.01);
        // Rules out noise or distortion that would pass for a loud signal at any frequency.
        EXPECT_LT(usualStrength(heard, 1100), 0.01);
    }

    QTemporaryDir folder;
    QProcess server;
    std::shared_ptr<AudioSession> session;
    std::shared_ptr<AudioPlayer> player;
    std::shared_ptr<CaptureEngine> engine;
};

TEST_F(PulseAudioDevicesTest, HearsWhatItPlaysAndGoesOnWithAnotherServer) {
    startServer();
    session = make<AudioSession>(std::make_shared<PulseAudioDevices>("unix:" + socket().toUtf8()));
    ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
    ASSERT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
    ASSERT_TRUE(session->setActive(true));
    EXPECT_EQ(session->currentRoute().outputs.first().uid, u"null"_qs);
    EXPECT_EQ(session->sampleRate(), 44100);
    player = make<AudioPlayer>(session);
    engine = make<CaptureEngine>(session);
    player->replaceItem(std::make_unique<Tone>());
    playAndRecord();

    Error failure;
    engine->setFailed([&](const Error &error) { failure = error; });
    ASSERT_TRUE(engine->start());
    stopServer();
    // The two notice the loss independently, so both are awaited.
    EXPECT_TRUE(waitUntil([&] { return failure && player->rate() == 0; }));
    EXPECT_TRUE(player->error());
    EXPECT_FALSE(engine->isRunning());
    EXPECT_FALSE(session->isInputAvailable());
    EXPECT_FALSE(session->setActive(true));

    startServer();
    ASSERT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
    ASSERT_TRUE(session->setActive(true));
    playAndRecord();
}
} // namespace
