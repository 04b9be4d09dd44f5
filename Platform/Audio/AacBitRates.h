#pragma once

#include "Platform/Audio/AudioFileWriter.h"

#include <QList>

/// The bit rates of the AAC encoder for a sample rate, in kbit/s for each channel, ascending.
QList<int> aacBitRates(int sampleRate);

/// The bit rate that belongs to a quality from 0 to 127.
int aacBitRate(int sampleRate, int quality);

/// What a file of that format gets: the one asked for, or what belongs to the quality.
int aacBitRate(const AudioFileSettings &settings, AudioFormat format);

/// The sample rate itself, or the nearest above it that AAC knows, up to 48 kHz.
int aacSampleRate(int sampleRate);
