// Labels: threads
#include "Platform/AudioDevices/CaptureEngine.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Kernel/Exception.h"

#include <cmath>
#include <numbers>

using Direction = AudioDevices::Direction;

namespace {
class CaptureEngineTest : public testing::Test {
protected:
    CaptureEngineTest() {
        MainLoop::shared().useManualClock();
        EXPECT_TRUE(session->setCategory(AudioCategory::PlayAndRecord));
        devices->setGenerator([this](float *samples, qint64 frames, qint64, AudioFormat format) {
            for (qint64 i = 0; i < frames * format.channels; ++i)
                samples[i] = float(++generated);
        });
        engine->setTap([this](const AudioBuffer &buffer) {
            sizes << buffer.frames();
            formats << buffer.format();
            heard.insert(
                heard.end(), buffer.samples(), buffer.samples() + buffer.frames() * buffer.format().channels);
        });
    }
    void advance(double seconds) { MainLoop::shared().advance(seconds); }
    void expectAllHeard() const {
        ASSERT_EQ(qint64(heard.size()), generated);
        for (size_t i = 0; i < heard.size(); ++i)
            ASSERT_EQ(heard[i], float(i + 1));
    }

    std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    std::shared_ptr<AudioSession> session = make<AudioSession>(devices);
    std::shared_ptr<CaptureEngine> engine = make<CaptureEngine>(session);
    qint64 generated = 0;
    std::vector<float> heard;
    QList<qint64> sizes;
    QList<AudioFormat> formats;
};

TEST_F(CaptureEngineTest, HandsEverySampleToTheTap) {
    ASSERT_TRUE(engine->start());
    advance(30.05);
    engine->pause();
    advance(1);
    ASSERT_EQ(sizes.size(), 301);
    EXPECT_EQ(sizes.first(), 4800);
    EXPECT_EQ(sizes.last(), 2400);
    ASSERT_TRUE(engine->start());
    advance(0.25);
    engine->setTap(nullptr);
    EXPECT_TRUE(engine->isRunning());
    expectAllHeard();
    advance(0.25);
    EXPECT_LT(qint64(heard.size()), generated);
}

TEST_F(CaptureEngineTest, GivesATapWhatCameRightBeforeIt) {
    const auto tap = [this](const AudioBuffer &buffer) {
        heard.insert(heard.end(), buffer.samples(), buffer.samples() + buffer.frames());
    };
    engine->setTap(nullptr);
    engine->setLeadIn(0.5);
    ASSERT_TRUE(engine->start());
    advance(3.05);
    engine->setTap(tap);
    EXPECT_EQ(heard.size(), 26400) << "half a second, and what had begun";
    // From now on all belongs to one tap or the other.
    const float first = heard.front();
    for (const double pause : {0.25, 0.1}) {
        advance(0.33);
        engine->setTap(nullptr);
        advance(pause);
        engine->setTap(tap);
    }
    engine->pause();
    ASSERT_EQ(heard.back(), float(generated));
    for (size_t i = 0; i < heard.size(); ++i)
        ASSERT_EQ(heard[i], first + float(i));
    engine->setTap(nullptr);
    heard.clear();
    ASSERT_TRUE(engine->start());
    engine->setTap(tap);
    EXPECT_TRUE(heard.empty()) << "from before the pause";
}

TEST_F(CaptureEngineTest, TellsWhenTheInputChangesAndGoesOnWithIt) {
    int changes = 0;
    engine->setConfigurationChanged([&] {
        ++changes;
        EXPECT_FALSE(engine->isRunning());
        EXPECT_TRUE(engine->start());
    });
    ASSERT_TRUE(engine->start());
    advance(0.5);
    devices->plug(
        Direction::Input, {.type = AudioPortType::Usb, .uid = u"usb"_s, .channels = 2, .sampleRate = 44100});
    advance(0.5);
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(engine->inputFormat(), (AudioFormat{44100, 2}));
    devices->unplug(u"usb"_s);
    advance(0.5);
    EXPECT_EQ(changes, 2);
    engine->pause();
    EXPECT_EQ(formats.first(), (AudioFormat{48000, 1}));
    EXPECT_TRUE(formats.contains(AudioFormat{44100, 2}));
    EXPECT_EQ(formats.last(), (AudioFormat{48000, 1}));
    expectAllHeard();
}

TEST_F(CaptureEngineTest, GoesOnAfterATapThatThrows) {
    int buffers = 0;
    engine->setTap([&](const AudioBuffer &) {
        if (++buffers == 2)
            throw Exception(u"Test"_s, u"Full"_s);
    });
    ASSERT_TRUE(engine->start());
    advance(0.5);
    engine->pause();
    EXPECT_EQ(buffers, 5);
}

TEST_F(CaptureEngineTest, TellsWhenTheOnlyInputIsBack) {
    int changes = 0;
    engine->setConfigurationChanged([&] {
        ++changes;
        engine->start();
    });
    ASSERT_TRUE(engine->start());
    const AudioPort microphone = session->availableInputs().first();
    const auto replug = [&] {
        devices->unplug(microphone.uid);
        advance(0.1);
        EXPECT_FALSE(engine->isRunning());
        devices->plug(Direction::Output, {.uid = u"headphones"_s});
        advance(0.1);
    };
    replug();
    EXPECT_EQ(changes, 1);
    devices->plug(Direction::Input, microphone);
    advance(0.1);
    EXPECT_TRUE(engine->isRunning());
    replug();
    engine->pause();
    devices->plug(Direction::Input, microphone);
    advance(0.1);
    EXPECT_EQ(changes, 3);
}

TEST_F(CaptureEngineTest, TellsWhyItCannotRecord) {
    Error error;
    devices->setRecordPermission(RecordPermission::Denied);
    EXPECT_FALSE(engine->start(&error));
    EXPECT_TRUE(error.is(PosixErrorDomain, EACCES));
    devices->setRecordPermission(RecordPermission::Granted);
    devices->refuse(SimulatedAudioDevices::Operation::Open, Error::posix(EBUSY));
    EXPECT_FALSE(engine->start(&error));
    EXPECT_TRUE(error.is(PosixErrorDomain, EBUSY));
    devices->refuse(SimulatedAudioDevices::Operation::Open, {});

    Error failure;
    engine->setFailed([&](const Error &reason) { failure = reason; });
    ASSERT_TRUE(engine->start());
    advance(0.15);
    devices->failStreams(Error::posix(EIO));
    advance(0.1);
    EXPECT_TRUE(failure.is(PosixErrorDomain, EIO));
    EXPECT_FALSE(engine->isRunning());
    expectAllHeard();
}

TEST_F(CaptureEngineTest, MeasuresAndMonitors) {
    devices->setGenerator([](float *samples, qint64 frames, qint64 position, AudioFormat format) {
        for (qint64 i = 0; i < frames; ++i) {
            const double turns = 1000.0 * double(position + i) / format.sampleRate;
            samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * turns));
        }
    });
    engine->setMeteringEnabled(true);
    ASSERT_TRUE(engine->setMonitoringEnabled(true));
    ASSERT_TRUE(engine->start());
    EXPECT_EQ(engine->averagePower(0), -120);
    advance(1);
    EXPECT_NEAR(engine->averagePower(0), -9.03, 0.2);
    EXPECT_NEAR(engine->peakPower(0), -6.02, 0.2);
    const AudioBuffer output = devices->takeOutput();
    ASSERT_EQ(output.frames(), 48000);
    EXPECT_NEAR(*output.samples(12), 0.5, 0.01);
    EXPECT_NEAR(*output.samples(47988), -0.5, 0.01);
    EXPECT_TRUE(engine->setMonitoringEnabled(false));
    advance(0.5);
    EXPECT_EQ(devices->takeOutput().frames(), 0);
    engine->pause();
    EXPECT_EQ(engine->averagePower(0), -120);
}
} // namespace
