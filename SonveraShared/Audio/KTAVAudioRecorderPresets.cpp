/*
 * Turns presets and sample rates into settings for new files, and converts between frames and
 * seconds. The preset functions read one table through presetOf(); settings for a given rate start
 * from the preset that covers it and then put the rate itself in.
 */
#include "SonveraShared/Audio/KTAVAudioRecorder.h"

#include "Platform/Audio/AacBitRates.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"

#include <algorithm>
#include <cmath>

namespace {
/// Files may claim any.
constexpr double LowestSampleRate = 8000, HighestSampleRate = 192000;

struct Preset {
    int sampleRate, bitDepth, quality;
};

const Preset &presetOf(qint64 preset) {
    static constexpr std::array<Preset, 5> presets{
        {{8000, 16, 32}, {16000, 16, 64}, {44100, 16, 96}, {48000, 24, 127}, {48000, 16, 127}}};
    // Anything outside the table gets the last entry: -1 and 7 both give 48000 Hz with 16 bits,
    // where preset 3 has 24.
    return presets[size_t(preset < 0 || preset > 4 ? 4 : preset)];
}
} // namespace

int KTAVAudioRecorder::audioQualityForPreset(qint64 preset) {
    return presetOf(preset).quality;
}

double KTAVAudioRecorder::sampleRateForPreset(qint64 preset) {
    return presetOf(preset).sampleRate;
}

int KTAVAudioRecorder::bitDepthForPreset(qint64 preset) {
    return presetOf(preset).bitDepth;
}

qint64 KTAVAudioRecorder::presetForSampleRate(double sampleRate) {
    // Each limit belongs to the lower preset: 22050 gives 1, 32000 gives 2, 48000 gives 3. Entry 4
    // is never the answer.
    return sampleRate <= 11025 ? 0 : sampleRate <= 22050 ? 1 : sampleRate <= 44100 ? 2 : 3;
}

AudioFileSettings KTAVAudioRecorder::audioSettingsForPreset(
    qint64 preset, const Url &fileURL, int numberOfChannels) {
    // Unknown extensions and formats without a writer end up as WAV, just as MP3 does.
    const SoundFormat *format = MemoFormats::formatForFileExtension(fileURL.pathExtension());
    // Recording can't go on in an MP3 file.
    const bool canRecord = format && format->writer && format->writer != AudioFileSettings::Type::Mp3;
    return {.type = canRecord ? *format->writer : AudioFileSettings::Type::Wav,
        .format = {presetOf(preset).sampleRate, numberOfChannels},
        .bitDepth = presetOf(preset).bitDepth,
        .quality = presetOf(preset).quality};
}

qint64 KTAVAudioRecorder::presetForAudioSettings(const AudioFileSettings &settings) {
    // Bit depth and quality don't count, so settings made from preset 4 come back as 3.
    return presetForSampleRate(settings.format.sampleRate);
}

AudioFileSettings KTAVAudioRecorder::audioSettingsForSampleRate(
    double sampleRate, const Url &fileURL, int numberOfChannels) {
    AudioFileSettings settings =
        audioSettingsForPreset(presetForSampleRate(sampleRate), fileURL, numberOfChannels);
    // Only the rate is replaced: 32000 keeps the 16 bits and quality 96 of preset 2, and 4000
    // becomes 8000.
    settings.format.sampleRate = int(std::clamp(sampleRate, LowestSampleRate, HighestSampleRate));
    if (settings.type == AudioFileSettings::Type::M4a)
        settings.format.sampleRate = aacSampleRate(settings.format.sampleRate);
    return settings;
}

double KTAVAudioRecorder::secondsFromFramePosition(qint64 framePosition, const AudioFormat &fileFormat) {
    return fileFormat.isValid() ? double(framePosition) / fileFormat.sampleRate : 0;
}

qint64 KTAVAudioRecorder::framePositionFromSeconds(double seconds, const AudioFormat &fileFormat) {
    if (!fileFormat.isValid() || std::isnan(seconds))
        return 0;
    // Floor, not a cast, so that negative times round down too: -0.441 frames become -1, not 0.
    const double frames = std::floor(seconds * fileFormat.sampleRate);
    // Converting a double that qint64 can't hold is undefined, so the limits are checked first.
    // 2^63 is exact as a double; the largest qint64 isn't.
    constexpr double Limit = 0x1p63;
    return frames >= Limit    ? std::numeric_limits<qint64>::max()
           : frames <= -Limit ? std::numeric_limits<qint64>::min()
                              : qint64(frames);
}
