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

using Sound = std::vector<float>;

Sound operator+(Sound first, const Sound &second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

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
        return MainLoop::shared().runUntil(condition, 60);
    }
    Url place(const QString &name) const { return Url::fromFilePath(folder.filePath(name), false); }

    void open(const Url &url) {
        ASSERT_TRUE(recorder->setURL(url, {}, KTAVAudioRecorder::audioSettingsForPreset(2, url, 1),
            [this](const AudioBuffer &buffer, const AudioTime &) {
                const std::lock_guard lock(mutex);
                captured.insert(captured.end(), buffer.samples(), buffer.samples() + buffer.frames());
            }));
    }
    Sound delivered() {
        const std::lock_guard lock(mutex);
        return captured;
    }
    /// A quarter of a second at least, in which the tone is heard. Answers what the input delivered: a busy
    /// server leaves gaps, which are no fault of the recorder.
    Sound record(int tone) {
        frequency = tone;
        const double now = player->currentTime().seconds();
        // What the server still holds of the tone before has gone by then.
        EXPECT_TRUE(waitUntil([&] { return player->currentTime().seconds() > now + 0.4; }));
        {
            const std::lock_guard lock(mutex);
            captured.clear();
        }
        EXPECT_TRUE(recorder->record());
        EXPECT_TRUE(waitUntil([&] {
            const Sound sound = delivered();
            const qint64 frames = qint64(sound.size()), stretch = Format.sampleRate / 100;
            if (frames <= Format.sampleRate / 4)
                return false;
            const AudioBuffer buffer = bufferOf(sound);
            for (qint64 at = frames - Format.sampleRate / 4; at + stretch <= frames; at += stretch)
                if (strength(buffer, tone, at, stretch) > 0.4)
                    return true;
            return false;
        })) << "the input never hears "
            << tone << " Hz";
        recorder->pause();
        return delivered();
    }
    static AudioBuffer bufferOf(const Sound &sound) {
        AudioBuffer buffer(Format, qint64(sound.size()));
        std::ranges::copy(sound, buffer.samples());
        return buffer;
    }
    /// To the frame, and as exactly as the format keeps it: one frame off would already be more.
    static void expectSame(const AudioBuffer &sound, const Sound &expected) {
        ASSERT_EQ(sound.frames(), qint64(expected.size()));
        double error = 0, power = 0;
        for (size_t frame = 0; frame < expected.size(); ++frame) {
            error += std::pow(double(*sound.samples(qint64(frame))) - double(expected[frame]), 2);
            power += std::pow(double(expected[frame]), 2);
        }
        EXPECT_LT(std::sqrt(error / power), 0.05);
    }

    QTemporaryDir folder;
    PulseServer server;
    std::atomic<int> frequency = 500;
    std::mutex mutex;
    /// Since the last take began.
    Sound captured;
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
        const Sound first = record(500), second = record(900);
        recorder->stop();

        open(inserted);
        const Sound between = record(1300);
        recorder->stop();
        const auto part = [](const Url &url, size_t from, const Sound &sound) {
            return SoundPart{url, double(from) / Format.sampleRate, double(sound.size()) / Format.sampleRate};
        };
        const auto asset = AudioFileConverter::assetMergingFiles(
            {part(memo, 0, first), part(inserted, 0, between), part(memo, first.size(), second)});
        ASSERT_TRUE(asset);
        RenderGraph graph(asset->tracks, asset->format());
        expectSame(readAll(graph), first + between + second);

        open(memo);
        const size_t place = first.size() / 2;
        ASSERT_TRUE(recorder->setFramePosition(qint64(place)));
        const Sound replaced = record(1700);
        ASSERT_TRUE(recorder->setFramePosition(recorder->frameLength()));
        const Sound appended = record(2100);
        recorder->stop();
        Sound expected = first + second;
        expected.resize(std::max(expected.size(), place + replaced.size()));
        std::ranges::copy(replaced, expected.begin() + qint64(place));
        RecorderClosing::waitUntilClosed(memo.path());
        expectSame(readAll(*AudioFileReader::open(memo.path())), expected + appended);
    }
    EXPECT_TRUE(listener->errors.isEmpty());
}

TEST_F(RecorderOnServerTest, KeepsWhatItHasWhenTheServerOrTheMicrophoneGoes) {
    const std::pair<const char *, std::function<void()>> losses[] = {
        {"microphone.m4a", [&] { server.unload(u"module-null-sink"_s); }},
        {"server.m4a", [&] { server.stop(); }},
    };
    for (const auto &[name, lose] : losses) {
        SCOPED_TRACE(name);
        const Url memo = place(name);
        open(memo);
        record(500);
        ASSERT_TRUE(recorder->record());
        const size_t before = delivered().size();
        ASSERT_TRUE(waitUntil([&] { return delivered().size() > before + Format.sampleRate / 2; }));
        lose();
        EXPECT_TRUE(waitUntil([&] { return !recorder->isRecording(); }));
        recorder->stop();
        RecorderClosing::waitUntilClosed(memo.path());
        const auto reader = AudioFileReader::open(memo.path());
        ASSERT_TRUE(reader);
        EXPECT_EQ(reader->length(), qint64(delivered().size()));
        server.stop();
        server.start();
        connect();
    }
}
} // namespace
