/*
 * Picks sample rates and bit rates for AAC from fixed tables; a bit rate other than 0 in the
 * settings goes before the quality.
 */
#include "Platform/Audio/AacBitRates.h"

#include <algorithm>

QList<int> aacBitRates(int sampleRate) {
    if (sampleRate <= 11025)
        return {16, 24, 32, 48};
    if (sampleRate <= 24000)
        return {24, 32, 48, 64};
    return {32, 40, 48, 64, 80, 96, 128, 160};
}

int aacBitRate(int sampleRate, int quality) {
    const QList<int> rates = aacBitRates(sampleRate);
    // At 44100 Hz, quality 64 gives 64 * 8 / 127 = 4, so entry 3: 64 kbit/s.
    const qsizetype index = std::clamp(quality, 0, 127) * rates.size() / 127;
    return rates[std::min(std::max<qsizetype>(index - 1, 0), rates.size() - 1)];
}

int aacBitRate(const AudioFileSettings &settings, AudioFormat format) {
    return settings.bitRate ? settings.bitRate
                            : aacBitRate(format.sampleRate, settings.quality) * format.channels;
}

int aacSampleRate(int sampleRate) {
    constexpr int rates[] = {
        7350, 8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000};
    if (std::find(std::begin(rates), std::end(rates), sampleRate) != std::end(rates))
        return sampleRate;
    // The search leaves out 48000, so that's where it ends for unlisted rates above 44100: 50000
    // gives 48000.
    return *std::lower_bound(std::begin(rates), std::begin(rates) + 9, sampleRate);
}
