#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/RenderGraph.h"
#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "Tests/Support/PulseServer.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

namespace {
constexpr AudioFormat Format{44100, 1};

class Listener final : public KTAVAudioRecorderDelegate {
public:
    void audioRecorderDidFinishRecording(KTAVAudioRecorder *, bool) override {}
    void audioRecorderErrorDidOccur(KTAVAudioRecorder *, const Error &error) override { errors << error; }
    void audioRecorderRecordingStateDidChange(KTAVAudioRecorder *, bool) override {}

    QList<Error> errors;
};

class RecorderOnServerTest : public testing::Test {
protected:
    RecorderOnServerTest() {
        server.start();
        connect();
        recorder->setDelegate(listener);
    }
    void connect() {
        ASSERT_TRUE(waitUntil([&] { return session->isInputAvailable(); }));
        ASSERT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
        ASSERT_TRUE(session->setActive(true));
        player->replaceItem(std::make_unique<ToneSource>(Format, frequency));
        ASSERT_TRUE(player->setRate(1));
    }
    static bool waitUntil(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(condition, 20);
    }
    Url place(const QString &name) const { return Url::fromFilePath(folder.filePath(name), false); }

    void open(const Url &url) {
        ASSERT_TRUE(recorder->setURL(url, {}, KTAVAudioRecorder::audioSettingsForPreset(2, url, 1),
            [this](const AudioBuffer &buffer, const AudioTime &) { captured += buffer.frames(); }));
    }
    /// A quarter of a second at least. Answers how many frames the input delivered.
    qint64 record(int tone) {
        frequency = tone;
        const double now = player->currentTime().seconds();
        // What the server still holds of the tone before has gone by then.
        EXPECT_TRUE(waitUntil([&] { return player->currentTime().seconds() > now + 0.4; }));
        captured = 0;
        EXPECT_TRUE(recorder->record());
        EXPECT_TRUE(waitUntil([&] { return captured > Format.sampleRate / 4; }));
        recorder->pause();
        return captured;
    }
    static void expectTones(const AudioBuffer &sound, const QList<std::pair<int, qint64>> &tones) {
        qint64 at = 0;
        for (const auto &[tone, frames] : tones) {
            EXPECT_NEAR(usualStrength(sound, tone, at, frames), 0.5, 0.03) << tone;
            at += frames;
        }
        EXPECT_EQ(sound.frames(), at);
    }

    QTemporaryDir folder;
    PulseServer server;
    std::atomic<int> frequency = 500;
    std::atomic<qint64> captured = 0;
    std::shared_ptr<AudioSession> session =
        make<AudioSession>(std::make_shared<PulseAudioDevices>(server.address()));
    std::shared_ptr<AudioPlayer> player = make<AudioPlayer>(session);
    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    std::shared_ptr<KTAVAudioRecorder> recorder = make<KTAVAudioRecorder>(session);
};

TEST_F(RecorderOnServerTest, KeepsTonesInTheirOrderToTheFrame) {
    for (const char *name : {"memo.m4a", "memo.wav"}) {
        SCOPED_TRACE(name);
        const Url memo = place(name), inserted = place(QString("inserted ") + name);
        open(memo);
        const qint64 first = record(500), second = record(900);
        recorder->stop();

        open(inserted);
        const qint64 between = record(1300);
        recorder->stop();
        const auto part = [](const Url &url, qint64 from, qint64 frames) {
            return QVariantMap{{AudioFileConverterSourceDescriptionURL, QVariant::fromValue(url)},
                {AudioFileConverterSourceDescriptionFromPosition, double(from) / Format.sampleRate},
                {AudioFileConverterSourceDescriptionLength, double(frames) / Format.sampleRate}};
        };
        const auto asset = AudioFileConverter::assetMergingFiles(
            {part(memo, 0, first), part(inserted, 0, between), part(memo, first, second)});
        ASSERT_TRUE(asset);
        RenderGraph graph(asset->tracks, asset->format());
        expectTones(readAll(graph), {{500, first}, {1300, between}, {900, second}});

        open(memo);
        ASSERT_TRUE(recorder->setFramePosition(first / 2));
        const qint64 replaced = record(1700);
        ASSERT_TRUE(recorder->setFramePosition(recorder->frameLength()));
        const qint64 appended = record(2100);
        recorder->stop();
        expectTones(readAll(*AudioFileReader::open(memo.path())),
            {{500, first / 2}, {1700, replaced}, {900, first + second - first / 2 - replaced},
                {2100, appended}});
    }
    EXPECT_TRUE(listener->errors.isEmpty());
}

TEST_F(RecorderOnServerTest, KeepsWhatItHasWhenTheServerOrTheMicrophoneGoes) {
    const std::pair<const char *, std::function<void()>> losses[] = {
        {"microphone.m4a", [&] { server.unload(u"module-null-sink"_qs); }},
        {"server.m4a", [&] { server.stop(); }},
    };
    for (const auto &[name, lose] : losses) {
        SCOPED_TRACE(name);
        const Url memo = place(name);
        open(memo);
        record(500);
        ASSERT_TRUE(recorder->record());
        const qint64 before = captured;
        ASSERT_TRUE(waitUntil([&] { return captured > before + Format.sampleRate / 2; }));
        lose();
        EXPECT_TRUE(waitUntil([&] { return !recorder->isRecording(); }));
        recorder->stop();
        const auto reader = AudioFileReader::open(memo.path());
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->length(), captured);
        server.stop();
        server.start();
        connect();
    }
}
} // namespace
