#include "SonveraShared/Transcription/SpeechStretches.h"

#include <cmath>

#include <gmock/gmock.h>

namespace {
constexpr int Rate = 16000;

/// Each second has a loudness of its own, and its first sample's place can be read from the sound.
AudioBuffer sound(qint64 frames, const std::function<bool(double second)> &isPause) {
    AudioBuffer buffer({Rate, 1}, frames);
    for (qint64 frame = 0; frame < frames; ++frame)
        *buffer.samples(frame) =
            isPause(double(frame) / Rate) ? 0 : float(1000 + frame % 30011) / 32767 * (frame % 2 ? 1 : -1);
    return buffer;
}

AudioBuffer part(const AudioBuffer &whole, qint64 from, qint64 frames) {
    AudioBuffer buffer(whole.format(), frames);
    std::copy_n(whole.samples(from), frames, buffer.samples());
    return buffer;
}
} // namespace

TEST(SpeechStretchesTest, GivesEachSampleOnceWhereverItWaits) {
    constexpr qint64 Frames = 400 * Rate + 7;
    const AudioBuffer whole = sound(Frames, [](double) { return false; });
    // Taken at once; in between; and only at the end, when most of it lies in the file.
    for (const int portionsBeforeTaking : {1, 37, 100000}) {
        SpeechStretches stretches;
        std::vector<qint16> heard;
        const auto take = [&] {
            while (const auto stretch = stretches.take()) {
                EXPECT_EQ(stretch->start, qint64(heard.size()));
                EXPECT_LE(stretch->samples.size(), size_t(30 * Rate));
                heard.insert(heard.end(), stretch->samples.begin(), stretch->samples.end());
            }
        };
        int portions = 0;
        for (qint64 frame = 0; frame < Frames; frame += 12345) {
            stretches.append(part(whole, frame, std::min<qint64>(12345, Frames - frame)));
            if (++portions % portionsBeforeTaking == 0)
                take();
        }
        stretches.end();
        take();
        ASSERT_EQ(qint64(heard.size()), Frames);
        for (qint64 frame = 0; frame < Frames; ++frame)
            ASSERT_EQ(heard[size_t(frame)], std::lround(*whole.samples(frame) * 32767)) << frame;
    }
}

TEST(SpeechStretchesTest, CutsInPauses) {
    const struct {
        double pause, length;
        // Seconds after which the first stretch ends.
        double from, to;
    } cases[] = {
        {24, 0.5, 24, 24.5},
        {29.2, 0.6, 29.2, 29.8},
        // A pause in the first part would make many short stretches.
        {5, 2, 20, 30},
    };
    for (const auto &each : cases) {
        SpeechStretches stretches;
        stretches.append(sound(40 * Rate,
            [&](double second) { return second >= each.pause && second < each.pause + each.length; }));
        const auto stretch = stretches.take();
        ASSERT_TRUE(stretch);
        EXPECT_GE(stretch->samples.size(), each.from * Rate) << each.pause;
        EXPECT_LE(stretch->samples.size(), each.to * Rate) << each.pause;
    }
}

TEST(SpeechStretchesTest, FollowsAChangeOfTheMicrophone) {
    SpeechStretches stretches;
    stretches.append(AudioBuffer({48000, 2}, 48000 * 3));
    stretches.append(AudioBuffer({44100, 1}, 44100 * 4));
    stretches.end();
    EXPECT_NEAR(stretches.duration(), 7, 0.001);
    EXPECT_NEAR(double(stretches.take()->samples.size()), 7 * Rate, 10);
    EXPECT_FALSE(stretches.take());
}
