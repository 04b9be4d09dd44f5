#include "Platform/Audio/RenderGraph.h"
#include "Platform/Audio/SpeedSource.h"
#include "Tests/Support/Sounds.h"

#include <QTemporaryDir>

#include <array>
#include <random>

namespace {
MediaTime seconds(double value) {
    return MediaTime::fromSeconds(value, 44100);
}

class RenderGraphTest : public testing::Test {
protected:
    QString make(const QString &name, const AudioBuffer &sound) {
        saveSound(folder.filePath(name), sound);
        return folder.filePath(name);
    }
    static RenderSegment segment(const QString &path, double from, double length, double at) {
        return {path, {seconds(from), seconds(length)}, seconds(at)};
    }
    QTemporaryDir folder;
};

/// The largest step from one sample to the next.
double steepest(const AudioBuffer &sound, qint64 first, qint64 last) {
    double step = 0;
    for (qint64 frame = first + 1; frame < last; ++frame)
        step = std::max(step, double(std::abs(*sound.samples(frame) - *sound.samples(frame - 1))));
    return step;
}
} // namespace

TEST_F(RenderGraphTest, JoinsTonesWithoutGapOrClick) {
    // Whole periods, so that each tone ends where the next begins; every file has its own format.
    const QString first = make(u"a.m4a"_s, tone({44100, 1}, 2, 300, 0.001f));
    const QString second = make(u"b.mp3"_s, tone({48000, 1}, 2, 500, 0.001f));
    const QString third = make(u"c.wav"_s, tone({16000, 1}, 2, 700, 0.001f));
    const AudioFormat format{44100, 1};
    RenderGraph graph(
        {{{segment(first, 0.5, 1, 0), segment(second, 0.5, 1, 1), segment(third, 0.5, 1, 2)}}}, format);
    const AudioBuffer sound = readAll(graph);
    ASSERT_EQ(sound.frames(), 3 * 44100);
    for (int place = 0; place < 3; ++place)
        for (int pitch = 0; pitch < 3; ++pitch)
            EXPECT_NEAR(
                strength(sound, 300 + 200 * pitch, place * 44100, 44100), place == pitch ? 0.5 : 0, 0.02);
    EXPECT_LT(steepest(sound, 0, sound.frames()), 0.5 * 2 * M_PI * 700 / 44100 * 1.6);
}

TEST_F(RenderGraphTest, PiecesSoundLikeTheWhole) {
    std::minstd_rand random(3);
    const AudioBuffer source = tone({44100, 1}, 3, 440, 0.2f);
    for (const QString &path : {make(u"a.wav"_s, source), make(u"a.mp3"_s, source)})
        for (const AudioFormat format : {AudioFormat{44100, 1}, {48000, 2}, {16000, 1}}) {
            SCOPED_TRACE(testing::Message() << path.toStdString() << ' ' << format.sampleRate);
            RenderGraph whole({{{segment(path, 0, 3, 0)}}}, format);
            const AudioBuffer expected = readAll(whole);
            QList<RenderSegment> segments;
            for (qint64 frame = 0; frame < 3 * 44100;) {
                const qint64 length = std::min<qint64>(1 + random() % 9000, 3 * 44100 - frame);
                segments.append({path, {{frame, 44100}, {length, 44100}}, {frame, 44100}});
                frame += length;
            }
            RenderGraph pieces({{segments}}, format);
            EXPECT_EQ(difference(readAll(pieces), expected), 0);
            for (int cut = 0; cut < 20; ++cut) {
                const qint64 start = qint64(random() % quint32(expected.frames() - 5000));
                AudioBuffer part(format, 1 + random() % 4000);
                pieces.seek(start);
                ASSERT_EQ(pieces.read(part.samples(), part.frames()), part.frames());
                ASSERT_TRUE(std::equal(part.samples(), part.samples(part.frames()), expected.samples(start)))
                    << start;
            }
        }
}

TEST_F(RenderGraphTest, AddsTracksAndKeepsGapsSilent) {
    const AudioFormat format{16000, 1};
    const QString low = make(u"a.wav"_s, tone(format, 1, 300)), high = make(u"b.wav"_s, tone(format, 1, 800));
    RenderGraph graph({{{segment(low, 0, 1, 1), segment(low, 0, 1, 3)}}, {{segment(high, 0, 1, 1)}}}, format);
    const AudioBuffer sound = readAll(graph);
    ASSERT_EQ(sound.frames(), 4 * 16000);
    const double expected[][2] = {{0, 0}, {0.5, 0.5}, {0, 0}, {0.5, 0}};
    for (int second = 0; second < 4; ++second) {
        EXPECT_NEAR(strength(sound, 300, second * 16000, 16000), expected[second][0], 0.001);
        EXPECT_NEAR(strength(sound, 800, second * 16000, 16000), expected[second][1], 0.001);
    }
    EXPECT_EQ(steepest(sound, 2 * 16000, 3 * 16000), 0);
}

TEST_F(RenderGraphTest, ChangesSpeedExactly) {
    const AudioFormat format{44100, 1};
    const QString path = make(u"a.wav"_s, tone(format, 4, 440));
    for (const double rate : {0.3, 0.5, 0.75, 1.5, 2.0, 3.0, 5.0})
        for (const bool keepsPitch : {true, false}) {
            SCOPED_TRACE(testing::Message() << rate << ' ' << keepsPitch);
            RenderGraph graph({{{segment(path, 0, 4, 0)}, nullptr, rate, keepsPitch}}, format);
            const AudioBuffer sound = readAll(graph);
            EXPECT_EQ(sound.frames(), std::llround(4 * 44100 / rate));
            // To the very end.
            for (const double part : {0.05, 0.5, 0.85})
                EXPECT_NEAR(strength(sound, keepsPitch ? 440 : 440 * rate,
                                qint64(part * double(sound.frames())), sound.frames() / 10),
                    0.5, keepsPitch ? 0.1 : 0.01);
        }
}

TEST_F(RenderGraphTest, ChangesSpeedWhilePlaying) {
    const AudioFormat format{16000, 1};
    const QString path = make(u"a.wav"_s, tone(format, 10, 440));
    SpeedSource speed(std::make_unique<RenderGraph>(QList<RenderTrack>{{{segment(path, 0, 10, 0)}}}, format));
    AudioBuffer sound(format, 16000);
    for (const auto &[rate, position] :
        {std::pair(1.0, 1.0), {2.0, 3.0}, {0.5, 3.5}, {1.0, 4.5}, {4.0, 8.5}}) {
        speed.setRate(rate);
        EXPECT_EQ(speed.read(sound.samples(), 16000), 16000);
        EXPECT_NEAR(double(speed.position()) / 16000, position, 0.001);
        EXPECT_NEAR(strength(sound, 440, 2000, 12000), 0.5, 0.1);
    }
    EXPECT_EQ(speed.read(sound.samples(), 16000), 6000);
    EXPECT_EQ(speed.position(), speed.length());
}

TEST_F(RenderGraphTest, BoostsQuietSound) {
    const AudioFormat format{16000, 1};
    AudioBuffer quiet = tone(format, 4, 440);
    for (qint64 frame = 0; frame < quiet.frames(); ++frame)
        *quiet.samples(frame) *= frame < 3 * 16000 ? 0.1f : 2.0f;
    const QString path = make(u"a.wav"_s, quiet);
    const auto boost = std::make_shared<RenderBoost>(QList<RenderBoost::Change>{{seconds(1), 10}});
    RenderGraph graph({{{segment(path, 0, 4, 0)}, boost}}, format);
    AudioBuffer sound(format, 16000);
    const auto next = [&] {
        EXPECT_EQ(graph.read(sound.samples(), 16000), 16000);
        return strength(sound, 440, 1000, 15000);
    };
    EXPECT_NEAR(next(), 0.05, 0.001);
    EXPECT_NEAR(next(), 0.05 * std::pow(10, 0.5), 0.002);
    boost->setGain(20);
    EXPECT_NEAR(next(), 0.5, 0.01);
    // What is loud already stays below full scale.
    EXPECT_GT(next(), 0.9);
    EXPECT_LE(*std::max_element(sound.samples(), sound.samples(16000)), 1.00001f);
    // What was set by hand holds until the next change.
    graph.seek(0);
    EXPECT_NEAR(next(), 0.5, 0.01);
    EXPECT_NEAR(next(), 0.05 * std::pow(10, 0.5), 0.002);
    graph.seek(0);
    EXPECT_NEAR(next(), 0.05, 0.001);
}

TEST_F(RenderGraphTest, NeverClicksWhenTheSpeedChanges) {
    const AudioFormat format{16000, 1};
    const QString path = make(u"a.wav"_s, tone(format, 60, 220));
    std::minstd_rand random(1);
    for (const bool keepsPitch : {true, false}) {
        SpeedSource speed(
            std::make_unique<RenderGraph>(QList<RenderTrack>{{{segment(path, 0, 60, 0)}}}, format), 1,
            keepsPitch);
        AudioBuffer sound(format, 200 * 1000);
        double fastest = 1;
        for (qint64 frame = 0; frame < sound.frames(); frame += 1000) {
            const double rate = std::array{0.5, 0.8, 1.0, 1.0, 1.5, 2.0}.at(random() % 6);
            speed.setRate(rate);
            fastest = keepsPitch ? 1 : std::max(fastest, rate);
            ASSERT_EQ(speed.read(sound.samples(frame), 1000), 1000);
        }
        EXPECT_LT(steepest(sound, 0, sound.frames()), 0.5 * 2 * M_PI * 220 * fastest / 16000 * 1.1);
    }
}

TEST_F(RenderGraphTest, GivesWhatPrecedesAMissingFile) {
    const AudioFormat format{16000, 1};
    const QString path = make(u"a.wav"_s, tone(format, 3, 440)), missing = folder.filePath(u"missing"_s);
    const RenderTrack whole{{segment(path, 0, 3, 0)}};
    for (const double rate : {1.0, 2.0}) {
        SCOPED_TRACE(rate);
        const auto end = qint64(16000 / rate);
        const RenderTrack broken{
            {segment(path, 0, 1, 0), segment(missing, 0, 1, 1), segment(path, 2, 1, 2)}, nullptr, rate};
        for (const QList<RenderTrack> &tracks : {QList{broken}, {whole, broken}, {broken, whole}}) {
            RenderGraph graph(tracks, format);
            AudioBuffer sound(format, graph.length());
            qint64 frames = 0, read = 0;
            Error error;
            while ((read = graph.read(sound.samples(frames), sound.frames() - frames, &error)) > 0) {
                frames += read;
                EXPECT_FALSE(error);
            }
            EXPECT_EQ(read, -1);
            EXPECT_TRUE(error.isNoSuchFile());
            // A filter keeps a few milliseconds to itself.
            EXPECT_NEAR(double(frames), double(end), 160);
            EXPECT_EQ(graph.position(), frames);
            EXPECT_GT(strength(sound, 440, end / 2, end / 4), 0.4);
            // What stands behind it can be had.
            graph.seek(2 * end);
            EXPECT_EQ(graph.read(sound.samples(), end), end);
        }
    }
}
