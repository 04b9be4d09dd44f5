#pragma once

#include "Platform/Audio/AudioBuffer.h"

#include <QString>
#include <QStringList>

class AudioSource;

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

/// How strong a frequency is in a stretch of the first channel: 1 for a full-scale tone.
double strength(const AudioBuffer &sound, double frequency, qint64 firstFrame, qint64 frames);

/// The largest difference of two samples at the same place; infinite when the lengths differ.
double difference(const AudioBuffer &first, const AudioBuffer &second);
