#pragma once

#include <QString>

// How the settings and screens speak of sound.

/// The user's choices of quality: 0 to 3, of which 0 stands for all others, too.
double sampleRateFromQuality(quint64 quality);
/// The nearest.
quint64 qualityFromSampleRate(double sampleRate);

/// "44.1 kHz" for 44100.
QString textForSampleRate(double rate);

/// 0.58 / volume + 1; 0 for no boost.
double volumeBoostFromVolume(double volume);
