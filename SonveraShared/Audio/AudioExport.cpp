#include "SonveraShared/Audio/AudioExport.h"

#include "Platform/Audio/AacBitRates.h"
#include "Platform/Audio/AudioBuffer.h"
#include "SonveraShared/Audio/AacCopies.h"

#include <algorithm>
#include <future>

using Type = AudioFileSettings::Type;

bool exportAsset(const AudioAsset &asset, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    // Who asks for a bit rate gets it.
    if (settings.type != Type::M4a || settings.bitRate ||
        aacSampleRate(settings.format.sampleRate) != settings.format.sampleRate) {
        RenderGraph graph(asset.tracks, settings.format);
        return exportSound(graph, path, settings, progress, error);
    }
    AacCopies found = AacCopies::find(asset, settings.format);
    int bitRate = aacBitRate(settings, settings.format);
    for (const AacExport::Copy &copy : found.copies)
        bitRate =
            std::max(bitRate, std::min(copy.file->bitRate(),
                                  aacBitRates(settings.format.sampleRate).last() * settings.format.channels));
    RenderGraph graph(found.asset.tracks, settings.format);
    return AacExport(graph, bitRate, found.priming, std::move(found.copies)).run(path, progress, error);
}

bool exportSound(AudioSource &source, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    const auto writer =
        AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished, error);
    if (!writer)
        return false;
    // While one stretch is encoded, the next one is read.
    Error failure;
    std::future<bool> writing;
    while (source.position() < source.length()) {
        constexpr int Seconds = 4;
        const auto sound =
            std::make_shared<AudioBuffer>(source.format(), Seconds * source.format().sampleRate);
        const qint64 frames = source.read(sound->samples(), sound->frames(), error);
        if (writing.valid() && !writing.get())
            return fail(error, failure);
        if (frames < 0)
            return false;
        if (progress.isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        progress.setCurrentProgress(float(double(source.position()) / settings.format.sampleRate));
        writing =
            std::async([=, &writer, &failure] { return writer->write(sound->samples(), frames, &failure); });
    }
    return (!writing.valid() || writing.get() || fail(error, failure)) && writer->finish(error);
}
