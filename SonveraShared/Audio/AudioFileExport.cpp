#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "SonveraShared/Audio/AudioExport.h"
#include "SonveraShared/Audio/AudioFileConverter.h"

#include <algorithm>
#include <cmath>

namespace {
using Completion = AudioFileConverter::Completion;

/// Does the work; `progress` is the one that the caller got.
using Work = std::function<bool(KTNSProgress &progress, Error *error)>;

KTNSProgress::Pointer start(const Url &destination, double seconds, Work work, const Completion &completion) {
    static const auto queue = DispatchQueue::serial(QStringLiteral("com.vexmora.sonvera.converter"));
    const auto progress = KTNSProgress::progress();
    progress->setCancelable(true);
    progress->setName(format(
        QStringLiteral("%@: %@"), localizedText(QStringLiteral("Merge")), destination.lastPathComponent()));
    progress->setMaxProgress(float(seconds));
    queue->async([=] {
        Error error;
        const bool isWritten = work(*progress, &error);
        if (completion)
            completion(isWritten, error);
        if (isWritten)
            progress->setProgressFinishedWithError();
        else if (error.isCancelled())
            progress->progressFinished();
        else
            progress->setProgressFailedWithError(error);
    });
    return progress;
}

AudioFileSettings completed(AudioFileSettings settings, const AudioFileFormat &source) {
    if (!settings.format.sampleRate)
        settings.format.sampleRate = source.format.sampleRate;
    if (!settings.format.channels)
        settings.format.channels = source.format.channels;
    if (!settings.bitDepth && !settings.isFloat) {
        settings.bitDepth = source.bitDepth > 24 ? 32 : source.bitDepth > 16 ? 24 : 16;
        settings.isFloat = source.isFloat;
    }
    return settings;
}

/// What a file's name asks for.
AudioFileSettings::Type typeOf(const Url &url) {
    const QString extension = url.pathExtension().toLower();
    return extension == QStringLiteral("wav")   ? AudioFileSettings::Type::Wav
           : extension == QStringLiteral("mp3") ? AudioFileSettings::Type::Mp3
                                                : AudioFileSettings::Type::M4a;
}

bool writeAsset(const AudioAsset &asset, const Url &destination, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    const AudioFileSettings all = completed(settings, asset.fileFormat);
    RenderGraph graph(asset.tracks, all.format);
    return AudioExport{graph, destination.path(), all, progress}.run(error);
}
} // namespace

KTNSProgress::Pointer AudioFileConverter::convertAsset(const AudioAsset &asset, const Url &writingToURL,
    const AudioFileSettings &settings, const Completion &completionHandler) {
    const RenderGraph graph(asset.tracks, {1000, 1});
    return start(
        writingToURL, double(graph.length()) / 1000,
        [=](KTNSProgress &progress, Error *error) {
            return writeAsset(asset, writingToURL, settings, progress, error);
        },
        completionHandler);
}

KTNSProgress::Pointer AudioFileConverter::consolidateComposition(const KTAVComposition &composition,
    const Url &writingURL, const AudioFileSettings &settings, bool ignoringErrors,
    const Completion &completion) {
    return start(
        writingURL, composition.duration().seconds(),
        [=](KTNSProgress &progress, Error *error) {
            const auto asset = composition.createCompositionForPlayback(false, ignoringErrors, error);
            return asset && writeAsset(*asset, writingURL, settings, progress, error);
        },
        completion);
}

KTNSProgress::Pointer AudioFileConverter::convertURL(
    const Url &url, const Url &writingToURL, double playbackRate, const Completion &completionHandler) {
    const double rate = playbackRate > 0 && std::isfinite(playbackRate) ? playbackRate : 1;
    return start(
        writingToURL, 0,
        [=](KTNSProgress &progress, Error *error) {
            const auto file = AudioFileReader::open(url.path(), error);
            if (!file)
                return false;
            const AudioFormat own = file->format();
            progress.setMaxProgress(float(double(file->length()) / own.sampleRate / rate));

            // The samples are written as if they had another sample rate. Where it's a usual one, they stay
            // as they are; else there are fewer or more of them.
            AudioFormat read = own, written = own;
            const double wanted = own.sampleRate * rate;
            constexpr int usualRates[] = {7350, 8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
            const auto usual = std::find_if(std::begin(usualRates), std::end(usualRates),
                [&](int one) { return std::abs(one - wanted) < 100; });
            if (usual != std::end(usualRates))
                written.sampleRate = *usual;
            else
                read.sampleRate = int(std::clamp(std::round(own.sampleRate / rate), 100.0, 1e7));

            AudioFileSettings settings = completed({.type = typeOf(writingToURL)}, file->fileFormat());
            settings.format = written;
            if (settings.type != AudioFileSettings::Type::Wav && !file->fileFormat().bitDepth)
                settings.bitRate = file->bitRate();
            const MediaTimeRange all{MediaTime::zero(), MediaTime(file->length(), own.sampleRate)};
            RenderGraph graph({{{{url.path(), all, MediaTime::zero()}}}}, read);
            return AudioExport{graph, writingToURL.path(), settings, progress}.run(error);
        },
        completionHandler);
}
