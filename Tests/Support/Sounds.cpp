/*
 * Makes, stores, decodes and measures sounds for tests, and reports trouble through gtest instead
 * of returning it. Sounds travel as interleaved float samples: tone() fills a buffer, saveSound()
 * writes one to a file, and heardByFfmpeg() or readAll() fills one again. strength() and
 * difference() then judge the result.
 */
#include "Tests/Support/Sounds.h"

#include "Platform/Audio/AudioFileWriter.h"

#include <QProcess>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>
#include <random>

QByteArray ffmpeg(const QStringList &arguments) {
    QProcess process;
    process.start(u"ffmpeg"_s, QStringList{u"-nostdin"_s, u"-v"_s, u"error"_s, u"-y"_s} + arguments);
    // Waits without a time limit. QProcess gathers the output meanwhile, so it can be read whole
    // afterwards.
    process.waitForFinished(-1);
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
    return process.readAllStandardOutput();
}

AudioBuffer heardByFfmpeg(const QString &path, AudioFormat format) {
    const QByteArray bytes = ffmpeg({u"-i"_s, path, u"-f"_s, u"f32le"_s, u"-ar"_s,
        QString::number(format.sampleRate), u"-ac"_s, QString::number(format.channels), u"-"_s});
    // The division drops an incomplete last frame: 20 bytes of stereo are 5 floats, so 2 frames,
    // and 16 bytes are copied.
    AudioBuffer sound(format, bytes.size() / qsizetype(sizeof(float)) / format.channels);
    std::memcpy(sound.samples(), bytes.constData(), size_t(sound.frames() * format.channels) * sizeof(float));
    return sound;
}

void saveSound(const QString &path, const AudioBuffer &sound) {
    AudioFileSettings settings;
    settings.type = path.endsWith(u".wav"_s)   ? AudioFileSettings::Type::Wav
                    : path.endsWith(u".mp3"_s) ? AudioFileSettings::Type::Mp3
                                               : AudioFileSettings::Type::M4a;
    settings.format = sound.format();
    settings.isFloat = true;
    settings.quality = 127;
    auto writer = AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished);
    ASSERT_TRUE(writer);
    EXPECT_TRUE(writer->write(sound.samples(), sound.frames()) && writer->finish());
}

AudioBuffer readAll(AudioSource &source) {
    // Sized to what is left, so a source that gives less in one read fails the test.
    AudioBuffer sound(source.format(), source.length() - source.position());
    Error error;
    EXPECT_EQ(source.read(sound.samples(), sound.frames(), &error), sound.frames())
        << error.localizedDescription().toStdString();
    return sound;
}

AudioBuffer tone(AudioFormat format, double seconds, double frequency, float noise) {
    AudioBuffer sound(format, std::llround(seconds * format.sampleRate));
    // The fixed seed gives the same noise in every run.
    std::minstd_rand random(1);
    std::uniform_real_distribution<float> any(-noise, noise);
    // The channel number shifts the phase in radians, so channels differ: at frame 0 the first is
    // 0, the second 0.5 * sin(1), about 0.42.
    for (qint64 frame = 0; frame < sound.frames(); ++frame)
        for (int channel = 0; channel < format.channels; ++channel)
            sound.samples(frame)[channel] =
                float(0.5 * std::sin(2 * std::numbers::pi * frequency * double(frame) / format.sampleRate +
                                     channel)) +
                any(random);
    return sound;
}

qint64 ToneSource::read(float *samples, qint64 frames, Error *) {
    for (qint64 frame = 0; frame < frames; ++frame, ++m_position) {
        // The phase comes from the whole position, so it can jump when the frequency changes: at
        // 44100 Hz, frame 11025 is 110.25 turns of 441 Hz but 110 of 440 Hz.
        const double turns = double(m_frequency) * double(m_position) / m_format.sampleRate;
        std::fill_n(samples + frame * m_format.channels, m_format.channels,
            float(0.5 * std::sin(2 * std::numbers::pi * turns)));
    }
    return frames;
}

double strength(const AudioBuffer &sound, double frequency, qint64 firstFrame, qint64 frames) {
    std::complex<double> sum = 0;
    const double step = 2 * std::numbers::pi * frequency / sound.format().sampleRate;
    for (qint64 frame = 0; frame < frames; ++frame) {
        // Fades both ends of the stretch, so that other frequencies leak in little. The window
        // averages 1 and a sine's product with the turning phase averages half its amplitude,
        // hence the factor 2 below: a tone of 0.5 gives about 0.5.
        const double window = 1 - std::cos(2 * std::numbers::pi * (double(frame) + 0.5) / double(frames));
        sum += window * double(*sound.samples(firstFrame + frame)) * std::polar(1.0, step * double(frame));
    }
    return 2 * std::abs(sum) / double(frames);
}

double usualStrength(const AudioBuffer &sound, double frequency, qint64 firstFrame, qint64 frames) {
    // A twentieth of a second, 2205 frames at 44100 Hz. At least one must fit, or at() throws; an
    // incomplete last one is left out.
    const qint64 stretch = sound.format().sampleRate / 20;
    std::vector<double> strengths;
    for (qint64 at = firstFrame; at + stretch <= firstFrame + frames; at += stretch)
        strengths.push_back(strength(sound, frequency, at, stretch));
    std::ranges::sort(strengths);
    return strengths.at(strengths.size() / 2);
}

double difference(const AudioBuffer &first, const AudioBuffer &second) {
    // Equal formats and lengths also keep the loop inside both buffers.
    if (first.format() != second.format() || first.frames() != second.frames())
        return std::numeric_limits<double>::infinity();
    double largest = 0;
    for (qint64 index = 0; index < first.frames() * first.format().channels; ++index)
        largest = std::max(largest, double(std::abs(first.samples()[index] - second.samples()[index])));
    return largest;
}
