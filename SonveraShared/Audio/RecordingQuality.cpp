/*
 * Converts quality numbers to sample rates and back, and turns rates into text and volumes into
 * boosts.
 */
#include "SonveraShared/Audio/RecordingQuality.h"

#include "Platform/Formats/NumberText.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"

double sampleRateFromQuality(quint64 quality) {
    return KTAVAudioRecorder::sampleRateForPreset(quality <= 3 ? qint64(quality) : 0);
}

quint64 qualityFromSampleRate(double sampleRate) {
    return quint64(KTAVAudioRecorder::presetForSampleRate(sampleRate));
}

QString textForSampleRate(double rate) {
    return format("%@ kHz", NumberText::decimal(rate / 1000, 0, 1));
}

double volumeBoostFromVolume(double volume) {
    // A volume of 0.5 gives 2.16. Below 0.001 the result is 0, so the quotient can't grow without
    // bound.
    return volume >= 0.001 ? 0.58 / volume + 1 : 0;
}
