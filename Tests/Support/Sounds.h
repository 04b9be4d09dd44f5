#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioSource.h"

#include <QString>
#include <QStringList>

#include <atomic>

/// Runs ffmpeg, quietly and overwriting; gives what it writes to its output. The test fails when ffmpeg does.
QByteArray ffmpeg(const QStringList &arguments);

/// What ffmpeg hears in a file.
AudioBuffer heardByFfmpeg(const QString &path, AudioFormat format);

/// Writes a sound file of the best quality, in the format of its extension.
void saveSound(const QString &path, const AudioBuffer &sound);

/// All of a source from where it stands, read in one go.
AudioBuffer readAll(AudioSource &source);

/// A tone of 0.5 full scale with a little noise, or without.
AudioBuffer tone(AudioFormat format, double seconds, double frequency, float noise = 0);

/// A tone of 0.5 full scale to be played, a minute long. The frequency may change meanwhile.
class ToneSource final : public AudioSource {
public:
    ToneSource(AudioFormat format, const std::atomic<int> &frequency)
        : m_format(format)
        , m_frequency(frequency) {}
    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return 60 * m_format.sampleRate; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = frame; }
    qint64 read(float *samples, qint64 frames, Error *error) override;

private:
    const AudioFormat m_format;
    const std::atomic<int> &m_frequency;
    qint64 m_position = 0;
};

/// How strong a frequency is in a stretch of the first channel: 1 for a full-scale tone.
double strength(const AudioBuffer &sound, double frequency, qint64 firstFrame, qint64 frames);

/// The median of many short stretches: a busy machine may let a sound server stumble now and then.
double usualStrength(const AudioBuffer &sound, double frequency, qint64 firstFrame, qint64 frames);

/// The largest difference of two samples at the same place; infinite when the lengths differ.
double difference(const AudioBuffer &first, const AudioBuffer &second);
