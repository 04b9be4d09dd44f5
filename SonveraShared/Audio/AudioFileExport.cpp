#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Thread.h"
#include "Platform/Linux/ThreadPriority.h"
#include "SonveraShared/Audio/AudioExport.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

namespace {
using Completion = AudioFileConverter::Completion;

/// Does the work; `progress` is the one that the caller got.
using Work = std::function<bool(KTNSProgress &progress, Error *error)>;

void end(KTNSProgress &progress, bool isWritten, const Error &error, const Completion &completion) {
    if (completion)
        completion(isWritten, error);
    if (isWritten)
        progress.setProgressFinishedWithError();
    else if (error.isCancelled())
        progress.progressFinished();
    else
        progress.setProgressFailedWithError(error);
}

KTNSProgress::Pointer start(const Url &destination, double seconds, Work work, const Completion &completion) {
    static const auto queue = DispatchQueue::serial(u"com.vexmora.sonvera.converter"_s);
    const auto progress = KTNSProgress::progress();
    progress->setCancelable(true);
    progress->setName(format(u"%@: %@"_s, localizedText(u"Merge"_s), destination.lastPathComponent()));
    progress->setMaxProgress(float(seconds));
    // Its turn may be an hour away, so one that is cancelled before doesn't wait for it.
    const auto hasLeftQueue = std::make_shared<std::atomic<bool>>(false);
    progress->setProgressProcessorBlock([=](const KTNSProgress::Pointer &cancelled) {
        if (!hasLeftQueue->exchange(true))
            DispatchQueue::global()->async([=] {
                cancelled->setProgressProcessorBlock(nullptr);
                end(*cancelled, false, Error::cocoa(CocoaError::UserCancelled), completion);
            });
    });
    queue->async([=] {
        if (hasLeftQueue->exchange(true))
            return;
        progress->setProgressProcessorBlock(nullptr);
        Error error;
        bool isWritten = false;
        // On a thread of its own, since there is no way back from a low priority.
        newThread([&] {
            lowerThreadPriority();
            isWritten = work(*progress, &error);
        }).join();
        end(*progress, isWritten, error, completion);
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

/// The same samples, taken for such of another rate.
class OtherRate final : public AudioSource {
public:
    OtherRate(AudioSource &source, AudioFormat format)
        : m_source(source)
        , m_format(format) {}
    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_source.length(); }
    qint64 position() const override { return m_source.position(); }
    void seek(qint64 frame) override { m_source.seek(frame); }
    qint64 read(float *samples, qint64 frames, Error *error) override {
        return m_source.read(samples, frames, error);
    }

private:
    AudioSource &m_source;
    const AudioFormat m_format;
};

bool writeAsset(const AudioAsset &asset, const Url &destination, const AudioFileSettings &settings,
    KTNSProgress &progress, Error *error) {
    if (std::ranges::all_of(asset.tracks, [](const RenderTrack &track) { return track.segments.isEmpty(); }))
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile));
    return exportAsset(asset, destination.path(), completed(settings, asset.fileFormat), progress, error);
}
} // namespace

/// The composition without what can't be read. The error tells why, if there is any.
static KTAVComposition readablePart(const KTAVComposition &composition, Error *error) {
    KTAVComposition readable;
    for (const KTAVCompositionTrack &track : composition.tracks()) {
        KTAVCompositionTrack &part = readable.addMutableTrack();
        for (const KTAVCompositionTrackSegment &segment : track.segments()) {
            const auto file = AudioFileReader::open(segment.sourceURL.path(), error);
            if (!file)
                continue;
            const int sampleRate = file->format().sampleRate;
            const qint64 start = segment.sourceTimeRange.start.converted(sampleRate).value();
            const qint64 end =
                std::min(segment.sourceTimeRange.end().converted(sampleRate).value(), file->length());
            // A decoder of compressed sound needs some packets to find its way again.
            const qint64 leadIn = file->fileFormat().bitDepth ? 0 : 32;
            qint64 from = start;
            const auto take = [&](qint64 to) {
                const MediaTimeRange range{MediaTime(from, sampleRate), MediaTime(to - from, sampleRate)};
                if (to > from)
                    part.insertSegment(
                        {part.timeRange().end(), segment.sourceURL, range, false, segment.volumeBoost},
                        part.segments().size());
            };
            for (qint64 packet = file->packetAt(start);
                 packet < file->packetCount() && file->firstFrameOf(packet) < end; ++packet)
                if (file->storedPacket(packet, error).isNull()) {
                    take(std::min(file->firstFrameOf(packet), end));
                    const qint64 next = packet + 1 + leadIn;
                    from = next < file->packetCount() ? std::max(from, file->firstFrameOf(next)) : end;
                }
            take(end);
        }
    }
    return readable;
}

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
            Error unreadable, failure;
            auto asset = composition.createCompositionForPlayback(false, ignoringErrors, &unreadable);
            if (!asset)
                return fail(error, unreadable);
            bool isWritten = writeAsset(*asset, writingURL, settings, progress, &failure);
            if (!isWritten && ignoringErrors && !failure.isCancelled()) {
                const KTAVComposition rest = readablePart(composition, &unreadable);
                asset = rest.createCompositionForPlayback(false, true);
                isWritten = rest.duration() < composition.duration() &&
                            writeAsset(*asset, writingURL, settings, progress, &failure);
            }
            // What was left out is told with success, too.
            fail(error, isWritten ? unreadable : failure);
            return isWritten;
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

            AudioFileSettings settings =
                completed({.type = MemoFormats::writerForFileExtension(writingToURL.pathExtension())},
                    file->fileFormat());
            settings.format = written;
            const MediaTimeRange all{MediaTime::zero(), MediaTime(file->length(), own.sampleRate)};
            RenderGraph graph({{{{url.path(), all, MediaTime::zero()}}}}, read);
            OtherRate source(graph, written);
            return exportSound(source, writingToURL.path(), settings, progress, error, file.get());
        },
        completionHandler);
}
