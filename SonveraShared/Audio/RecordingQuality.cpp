#include "SonveraShared/Audio/RecordingQuality.h"

#include "SonveraShared/Audio/KTAVAudioRecorder.h"

double sampleRateFromQuality(quint64 quality) {
    return KTAVAudioRecorder::sampleRateForPreset(quality <= 3 ? qint64(quality) : 0);
}

quint64 qualityFromSampleRate(double sampleRate) {
    return quint64(KTAVAudioRecorder::presetForSampleRate(sampleRate));
}

double volumeBoostFromVolume(double volume) {
    return volume >= 0.001 ? 0.58 / volume + 1 : 0;
}
