#pragma once

#include <QList>

/// The bit rates of the AAC encoder for a sample rate, in kbit/s for each channel, ascending.
QList<int> aacBitRates(int sampleRate);

/// The bit rate that belongs to a quality from 0 to 127.
int aacBitRate(int sampleRate, int quality);
