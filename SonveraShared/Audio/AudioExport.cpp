/*
 * Writes sound to a new file by taking over stored data of its sources, by encoding it into
 * packets or through a plain writer. Each way fills a temporary file that exportChecked()
 * provides, compares with the expected length and then moves into place. exportAsset() looks for
 * data to take over first. If there is none or that goes wrong, the sound is rendered and encoded
 * in full.
 */
#include "SonveraShared/Audio/AudioExport.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Files/FileManager.h"
#include "SonveraShared/Audio/PacketCopies.h"
#include "SonveraShared/Audio/WaveCopies.h"

#include <algorithm>
#include <cmath>
#include <functional>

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
        // In seconds. Where 60 are expected, a file of 59.95 passes and one of 60.2 doesn't.
        constexpr double Tolerance = 0.1;
        const double length = reader ? double(reader->length()) / reader->format().sampleRate : 0;
        // If the file couldn't be opened, the error from open() stays. A wrong length has no error
        // yet and gets one here.
        isDone = std::abs(length - seconds) < Tolerance
                     ? files.replaceItem(path, temporary, error)
                     : reader && fail(error, Error::cocoa(CocoaError::FileWriteUnknown, path));
    }
    if (!isDone)
        files.removeItem(temporary);
    return isDone;
}

// Begins where the source stands, so nothing may have been read from it before, or the file gets
// too short. An early return leaves an unfinished file, which exportChecked() removes.
bool encode(AudioSource &source, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    const auto writer =
        AudioFileWriter::create(path, settings, AudioFileWriter::Placement::WhenFinished, error);
    if (!writer)
        return false;
    // Hours of work would end at it.
    if (!hasRoom(*writer, source.length(), error))
        return false;
    // Small enough for the processor's own memory.
    AudioBuffer sound(source.format(), 1 << 14);
    while (source.position() < source.length()) {
        const qint64 frames = source.read(sound.samples(), sound.frames(), error);
        if (frames < 0 || !writer->write(sound.samples(), frames, error))
            return false;
        if (progress.isCanceled())
            return fail(error, Error::cocoa(CocoaError::UserCancelled));
        progress.setCurrentProgress(float(double(source.position()) / settings.format.sampleRate));
    }
    return writer->finish(error);
}
} // namespace

bool hasRoom(const AudioFileWriter &writer, qint64 frames, Error *error) {
    // Only WAV files have a limit.
    return frames <= writer.maximumLength() ||
           fail(error, Error(CocoaErrorDomain, CocoaError::FileWriteUnknown,
                           localizedText(u"Convert-TooLargeForWav"_s)));
}

bool exportAsset(const AudioAsset &asset, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    const auto codec = PacketCodec::create(settings);
    if (!codec) {
        RenderGraph graph(asset.tracks, settings.format);
        const auto copies = WaveCopies::find(asset, settings);
        // Copies are used only if they are exactly as long as the rendered sound. A difference of
        // one frame is enough to have everything written from the graph.
        if (!copies || graph.length() != copies->length())
            return exportSound(graph, path, settings, progress, error);
        return exportChecked(path, double(copies->length()) / settings.format.sampleRate, error,
            [&](const QString &temporary) { return copies->write(temporary, progress, error); });
    }
    // Can be called twice. Each call builds its own graph, so the second doesn't depend on how far
    // the first one read, and gets a temporary file of its own.
    const auto write = [&](const PacketCopies &copies) {
        RenderGraph graph(copies.asset.tracks, settings.format);
        const double seconds = double(graph.length()) / settings.format.sampleRate;
        return exportChecked(path, seconds, error, [&](const QString &temporary) {
            return PacketExport(graph, *codec, copies.priming, copies.copies).run(temporary, progress, error);
        });
    };
    // If writing these fails, a second try encodes all of the caller's own asset. It's left out
    // where it would repeat the first, when there were no copies, and after a cancel or on a full
    // disk.
    const PacketCopies found = PacketCopies::find(asset, settings.format, *codec);
    Error failure;
    // The decision about a second try reads the error, so there must be one even if the caller
    // wants none.
    if (!error)
        error = &failure;
    // Damaged packets can't be taken over, but their surroundings can be heard.
    return write(found) || (!found.copies.empty() && !error->isCancelled() &&
                               !error->is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace) &&
                               write({asset, codec->priming()}));
}

bool exportSound(AudioSource &source, const QString &path, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error, const AudioFileReader *like) {
    const auto codec = PacketCodec::create(settings);
    // Without a packet codec, the file to keep up with has no effect.
    if (codec && like)
        codec->keepUpWith(*like);
    return exportChecked(
        path, double(source.length()) / settings.format.sampleRate, error, [&](const QString &temporary) {
            return codec ? PacketExport(source, *codec, codec->priming()).run(temporary, progress, error)
                         : encode(source, temporary, settings, progress, error);
        });
}
