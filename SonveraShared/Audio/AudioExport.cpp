#include "SonveraShared/Audio/AudioExport.h"

#include "Platform/Audio/AacBitRates.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Files/FileManager.h"
#include "SonveraShared/Audio/AacCopies.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <future>

using Type = AudioFileSettings::Type;

namespace {
/// Has `write` fill a file beside its place. It gets its name when it opens and is as long as it should be.
bool exportChecked(const QString &path, double seconds, Error *error,
    const std::function<bool(const QString &temporary)> &write) {
    FileManager &files = FileManager::defaultManager();
    const QString temporary = files.createTemporaryFile(path, error);
    if (temporary.isNull())
        return false;
    bool isDone = write(temporary);
    if (isDone) {
        const auto reader = AudioFileReader::open(temporary, error);
        constexpr double Tolerance = 0.1;
        const double length = reader ? double(reader->length()) / reader->format().sampleRate : 0;
        isDone = std::abs(length - seconds) < Tolerance
                     ? files.replaceItem(path, temporary, error)
                     : reader && fail(error, Error::cocoa(CocoaError::FileWriteUnknown, path));
    }
    if (!isDone)
        files.removeItem(temporary);
    return isDone;
}

bool encode(AudioSource &source, const QString &path, const AudioFileSettings &settings,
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
} // namespace

bool exportAsset(const AudioAsset &asset, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    // Who asks for a bit rate gets it.
    if (settings.type != Type::M4a || settings.bitRate ||
        aacSampleRate(settings.format.sampleRate) != settings.format.sampleRate) {
        AudioFileSettings finer = settings;
        // Or the second encoding would be heard.
        constexpr int High = 96;
        if (asset.fileFormat.formatID == AudioFileFormat::Mp3)
            finer.quality = std::max(settings.quality, High);
        RenderGraph graph(asset.tracks, settings.format);
        return exportSound(graph, path, finer, progress, error);
    }
    const AacCopies found = AacCopies::find(asset, settings.format);
    const int highest = aacBitRates(settings.format.sampleRate).last() * settings.format.channels;
    const int bitRate = std::max(aacBitRate(settings, settings.format), std::min(found.bitRate, highest));
    RenderGraph graph(found.asset.tracks, settings.format);
    return exportChecked(
        path, double(graph.length()) / settings.format.sampleRate, error, [&](const QString &temporary) {
            return AacExport(graph, bitRate, found.priming, found.copies).run(temporary, progress, error);
        });
}

bool exportSound(AudioSource &source, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    return exportChecked(path, double(source.length()) / settings.format.sampleRate, error,
        [&](const QString &temporary) { return encode(source, temporary, settings, progress, error); });
}
