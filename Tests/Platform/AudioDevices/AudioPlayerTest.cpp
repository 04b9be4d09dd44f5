// Labels: threads
#include "Platform/AudioDevices/AudioPlayer.h"
#include "Platform/Audio/RenderGraph.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <cmath>
#include <future>

using Direction = AudioDevices::Direction;

namespace {
constexpr AudioFormat Format{8000, 1};

/// Every sample tells its own place; from `failsAt` on, reading fails.
class Counting final : public AudioSource {
public:
    explicit Counting(qint64 length, qint64 failsAt = -1)
        : m_length(length)
        , m_failsAt(failsAt) {}
    AudioFormat format() const override { return Format; }
    qint64 length() const override { return m_length; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = frame; }
    qint64 read(float *samples, qint64 frames, Error *error) override {
        if (m_failsAt >= 0 && m_position >= m_failsAt)
            return fail(error, Error::posix(EIO)) - 1;
        frames = std::min(frames, m_length - m_position);
        for (qint64 frame = 0; frame < frames; ++frame)
            samples[frame] = float(++m_position);
        return frames;
    }

private:
    const qint64 m_length, m_failsAt;
    qint64 m_position = 0;
};

class AudioPlayerTest : public testing::Test {
protected:
    AudioPlayerTest() {
        MainLoop::shared().useManualClock();
        EXPECT_TRUE(session->setCategory(AudioCategory::Playback));
    }
    /// The places heard, without the silence at the end.
    std::vector<int> takeHeard() {
        const AudioBuffer output = devices->takeOutput();
        std::vector<int> places(output.samples(), output.samples() + output.frames());
        while (!places.empty() && places.back() == 0)
            places.pop_back();
        return places;
    }
    static bool isRun(const std::vector<int> &places, int first, int last) {
        for (size_t i = 0; i < places.size(); ++i) {
            if (places[i] != first + int(i))
                return false;
        }
        return !places.empty() && places.back() == last;
    }
    void advance(double seconds) { MainLoop::shared().advance(seconds); }

    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<AudioPlayer> player = make<AudioPlayer>(session);
};

TEST_F(AudioPlayerTest, PlaysToTheEndAndTellsTheTime) {
    int ticks = 0;
    QList<float> rates;
    const Observation times = player->observe(u"currentTime"_s, [&](const Change &) { ++ticks; });
    const Observation changes = player->observe(u"rate"_s, [&](const Change &) { rates << player->rate(); });
    EXPECT_FALSE(player->setRate(1));
    player->replaceItem(std::make_unique<Counting>(16000));
    EXPECT_EQ(player->duration(), MediaTime(2, 1));
    ASSERT_TRUE(player->setRate(1));
    advance(1);
    EXPECT_NEAR(player->currentTime().seconds(), 1, 0.011);
    EXPECT_NEAR(ticks, 25, 1);
    advance(1.1);
    EXPECT_EQ(player->currentTime(), player->duration());
    EXPECT_EQ(rates, (QList<float>{1, 0}));
    EXPECT_FALSE(player->error());
    EXPECT_TRUE(isRun(takeHeard(), 1, 16000));
}

TEST_F(AudioPlayerTest, GoesOnExactlyWhereItWasPaused) {
    player->replaceItem(std::make_unique<Counting>(16000));
    ASSERT_TRUE(player->setRate(1));
    advance(0.5);
    player->pause();
    advance(3);
    const MediaTime paused = player->currentTime();
    ASSERT_TRUE(player->setRate(1));
    advance(0.25);
    EXPECT_NEAR((player->currentTime() - paused).seconds(), 0.25, 0.011);
    const std::vector<int> heard = takeHeard();
    EXPECT_TRUE(isRun(heard, 1, int(heard.size())));

    player->seek(MediaTime(15, 10));
    advance(1);
    EXPECT_TRUE(isRun(takeHeard(), 12001, 16000));
    player->seek(MediaTime(100, 1));
    EXPECT_EQ(player->currentTime(), player->duration());
}

TEST_F(AudioPlayerTest, FollowsTheRateWhilePlaying) {
    player->replaceItem(std::make_unique<Counting>(80000), false);
    ASSERT_TRUE(player->setRate(1));
    advance(1);
    ASSERT_TRUE(player->setRate(2));
    // What is already on its way still has the old rate.
    advance(1);
    double before = player->currentTime().seconds();
    advance(1);
    EXPECT_NEAR(player->currentTime().seconds() - before, 2, 0.05);
    ASSERT_TRUE(player->setRate(0.5));
    advance(1);
    before = player->currentTime().seconds();
    advance(1);
    EXPECT_NEAR(player->currentTime().seconds() - before, 0.5, 0.05);
    // The place counts up to twice the rate, without a jump.
    const std::vector<int> heard = takeHeard();
    for (size_t i = 1; i < heard.size(); ++i)
        ASSERT_LE(std::abs(heard[i] - heard[i - 1]), 8) << i;
    ASSERT_TRUE(player->setRate(16));
    advance(1);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_EQ(player->currentTime(), player->duration());
}

TEST_F(AudioPlayerTest, TellsWhyItStopped) {
    player->replaceItem(std::make_unique<Counting>(80000, 8192));
    ASSERT_TRUE(player->setRate(1));
    advance(0.9);
    EXPECT_EQ(player->rate(), 1);
    advance(0.5);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_TRUE(player->error().is(PosixErrorDomain, EIO));
    EXPECT_TRUE(isRun(takeHeard(), 1, 8192));

    devices->refuse(SimulatedAudioDevices::Operation::Open, Error::posix(EBUSY));
    player->replaceItem(std::make_unique<Counting>(80000));
    EXPECT_FALSE(player->error());
    EXPECT_FALSE(player->setRate(1));
    EXPECT_TRUE(player->error().is(PosixErrorDomain, EBUSY));
    devices->refuse(SimulatedAudioDevices::Operation::Open, {});
    ASSERT_TRUE(player->setRate(1));
    devices->loseServices();
    advance(0.1);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_TRUE(player->error());
}

TEST_F(AudioPlayerTest, FollowsTheOutputButNeverFromHeadphonesToTheSpeaker) {
    player->replaceItem(std::make_unique<Counting>(80000));
    ASSERT_TRUE(player->setRate(1));
    advance(0.5);
    devices->plug(Direction::Output, {.type = AudioPortType::Headphones, .uid = u"headphones"_s});
    advance(0.5);
    EXPECT_EQ(player->rate(), 1);
    const std::vector<int> heard = takeHeard();
    EXPECT_TRUE(isRun(heard, 1, int(heard.size())));
    EXPECT_GT(heard.size(), 7900u);

    devices->unplug(u"headphones"_s);
    advance(0.5);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_FALSE(player->error());
    EXPECT_TRUE(takeHeard().empty());

    ASSERT_TRUE(player->setRate(1));
    devices->interrupt();
    advance(0.1);
    EXPECT_EQ(player->rate(), 0);
}

TEST_F(AudioPlayerTest, MeasuresWhatIsHeardNow) {
    // The samples grow by one each time: after a second they are 8000 times full scale.
    player->replaceItem(std::make_unique<Counting>(80000));
    EXPECT_EQ(player->averagePower(0), -120);
    ASSERT_TRUE(player->setRate(1));
    advance(1);
    EXPECT_NEAR(player->peakPower(0), 20 * std::log10(8000), 1);
    EXPECT_NEAR(player->averagePower(0), 20 * std::log10(7500), 1);
    player->pause();
    EXPECT_EQ(player->peakPower(0), -120);
}

TEST_F(AudioPlayerTest, SwapsTheItemWhilePlaying) {
    player->replaceItem(std::make_unique<Counting>(80000));
    ASSERT_TRUE(player->setRate(1));
    advance(0.5);
    takeHeard();
    player->replaceItem(std::make_unique<Counting>(800));
    EXPECT_EQ(player->rate(), 1);
    advance(0.5);
    EXPECT_TRUE(isRun(takeHeard(), 1, 800));
    player->replaceItem(nullptr);
    EXPECT_EQ(player->currentTime(), MediaTime::zero());
    EXPECT_FALSE(player->setRate(1));
}

/// Its disk hangs from a frame on, until it's told to answer.
class Hanging final : public AudioSource {
public:
    Hanging(qint64 hangsAt, std::shared_future<void> answer)
        : m_hangsAt(hangsAt)
        , m_answer(std::move(answer)) {}
    AudioFormat format() const override { return Format; }
    qint64 length() const override { return m_counting.length(); }
    qint64 position() const override { return m_counting.position(); }
    void seek(qint64 frame) override { m_counting.seek(frame); }
    qint64 read(float *samples, qint64 frames, Error *error) override {
        if (position() >= m_hangsAt)
            m_answer.wait();
        return m_counting.read(samples, frames, error);
    }

private:
    const qint64 m_hangsAt;
    const std::shared_future<void> m_answer;
    Counting m_counting{16000};
};

TEST_F(AudioPlayerTest, NeverWaitsForADiskThatHangs) {
    std::promise<void> answer;
    const std::shared_future<void> answered = answer.get_future().share();
    player->replaceItem(std::make_unique<Hanging>(4096, answered));
    ASSERT_TRUE(player->setRate(1));
    advance(0.25);
    player->pause();
    const MediaTime paused = player->currentTime();
    EXPECT_NEAR(paused.seconds(), 0.25, 0.011);
    // Started anew, it waits for its turn at the same source.
    ASSERT_TRUE(player->setRate(1));
    EXPECT_EQ(player->currentTime(), paused);
    answer.set_value();
    advance(0.5);
    std::vector<int> heard = takeHeard();
    EXPECT_TRUE(isRun(heard, 1, int(heard.size())));
    EXPECT_GT(heard.size(), 5900u);

    std::promise<void> lateAnswer;
    player->replaceItem(std::make_unique<Hanging>(0, lateAnswer.get_future().share()));
    player->replaceItem(std::make_unique<Counting>(800));
    advance(0.5);
    EXPECT_TRUE(isRun(takeHeard(), 1, 800));
    lateAnswer.set_value();
}

/// A second from the middle of each file, one after the other.
std::unique_ptr<RenderGraph> joined(const QStringList &paths) {
    RenderTrack track;
    for (const QString &path : paths)
        track.segments.append({path, {{1, 2}, {1, 1}}, {track.segments.size(), 1}});
    return std::make_unique<RenderGraph>(QList<RenderTrack>{track}, AudioFormat{16000, 1});
}

TEST_F(AudioPlayerTest, PlaysJoinedFiles) {
    const QTemporaryDir folder;
    const QStringList paths = {
        folder.filePath(u"a.m4a"_s), folder.filePath(u"b.wav"_s), folder.filePath(u"c.mp3"_s)};
    saveSound(paths[0], tone({44100, 1}, 2, 300, 0.01f));
    saveSound(paths[1], tone({16000, 2}, 2, 500, 0.01f));
    saveSound(paths[2], tone({24000, 1}, 2, 700, 0.01f));
    const AudioBuffer whole = readAll(*joined(paths));
    const auto expectHeard = [&](qint64 from, qint64 frames) {
        const AudioBuffer heard = devices->takeOutput();
        ASSERT_GE(heard.frames(), frames);
        EXPECT_TRUE(std::equal(heard.samples(), heard.samples(frames), whole.samples(from)));
    };

    player->replaceItem(joined(paths));
    EXPECT_EQ(player->duration(), MediaTime(3, 1));
    ASSERT_TRUE(player->setRate(1));
    advance(1.5);
    expectHeard(0, 24000);
    player->seek(MediaTime(1, 2));
    advance(3);
    expectHeard(8000, 40000);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_EQ(player->currentTime(), player->duration());

    player->seek(MediaTime::zero());
    ASSERT_TRUE(player->setRate(1));
    advance(0.2);
    ASSERT_TRUE(player->setRate(2));
    advance(1.4);
    EXPECT_EQ(player->rate(), 2);
    advance(0.5);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_NEAR(strength(devices->takeOutput(), 700, 22000, 4000), 0.5, 0.05);

    ASSERT_TRUE(player->setRate(0) && player->setRate(1));
    player->replaceItem(joined({paths[1], folder.filePath(u"missing"_s)}));
    EXPECT_EQ(player->rate(), 1);
    advance(0.9);
    expectHeard(16000, 14000);
    EXPECT_FALSE(player->error());
    advance(0.3);
    EXPECT_EQ(player->rate(), 0);
    EXPECT_TRUE(player->error().isNoSuchFile());
    EXPECT_NEAR(player->currentTime().seconds(), 1, 0.1);
}
} // namespace
