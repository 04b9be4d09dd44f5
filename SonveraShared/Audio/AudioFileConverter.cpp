/*
 * Turns a list of parts of sound files into a composition or a playable asset, and has helpers to
 * compare files and to change speed and boost. Each part's seconds become frames of its file,
 * split where the boost begins, and are put one behind the other. Files that can't be read are
 * collected on the way. The caller decides whether these end the work or leave a partial result.
 */
#include "SonveraShared/Audio/AudioFileConverter.h"

#include "Platform/Audio/AacEncoder.h"
#include "SonveraShared/Audio/KTAVResourcePool.h"

#include <algorithm>
#include <cmath>

namespace {
/// A stretch of a file, in frames.
struct Stretch {
    qint64 from = 0, to = 0;
    /// Where the boost begins.
    qint64 boostFrom = 0;
};

/// Both ends are found in the same way, so that the parts of a file that was cut meet exactly.
Stretch stretchOf(const SoundPart &part, qint64 fileLength, int sampleRate, bool mayBeWhole) {
    // Times before the file's start become 0, and those beyond its end become its length, so a
    // stretch stays within the file.
    const auto frameAt = [&](double seconds) {
        return qint64(std::clamp(std::round(seconds * sampleRate), 0.0, double(fileLength)));
    };
    Stretch stretch{frameAt(part.from), fileLength};
    // What is stored about a whole file may be a little off. With another part, both would play its end.
    constexpr double Tolerance = 0.1;
    // A file of 10 s at 44100 Hz with a stored length of 9.95 s is played to its end, frame
    // 441000, instead of being cut at 438795.
    const bool isWhole = mayBeWhole && stretch.from == 0 && part.length &&
                         std::abs(double(fileLength) / sampleRate - *part.length) < Tolerance;
    if (part.length && !isWhole)
        stretch.to = frameAt(part.from + *part.length);
    stretch.boostFrom = stretch.from;
    // From frame 1000 with 500 frames without boost, the boost begins at 1500, or at the stretch's
    // end if that comes first. A count that reaches the file's length isn't applied, and the boost
    // begins with the stretch. The comparison also keeps huge counts away from the signed
    // conversion.
    if (part.framesWithoutBoost < quint64(fileLength))
        stretch.boostFrom = std::min(stretch.from + qint64(part.framesWithoutBoost), stretch.to);
    return stretch;
}
} // namespace

bool AudioFileConverter::AACEncoderAvailable() {
    return AacEncoder::isAvailable();
}

bool AudioFileConverter::audioContentsEqualAtURL(
    const Url &first, const Url &second, const std::function<bool()> &goesOn) {
    KTAVResourcePool pool;
    if (pool.assetWithURL(first).error || pool.assetWithURL(second).error)
        return false;
    const auto one = AudioFileReader::open(first.path()), other = AudioFileReader::open(second.path());
    // What can be compared without reading packets comes first. The loop below relies on equal
    // packet counts.
    if (!one || !other || one->fileFormat() != other->fileFormat() || one->length() != other->length() ||
        one->packetCount() != other->packetCount() ||
        one->decoderConfiguration() != other->decoderConfiguration())
        return false;
    for (qint64 packet = 0; packet < one->packetCount(); ++packet) {
        const QByteArray bytes = goesOn && !goesOn() ? QByteArray() : one->storedPacket(packet);
        // Null must be ruled out before the comparison, since two failed reads would be equal. A
        // stop by goesOn ends here too, so false doesn't prove that the files differ.
        if (bytes.isNull() || one->firstFrameOf(packet) != other->firstFrameOf(packet) ||
            bytes != other->storedPacket(packet))
            return false;
    }
    return true;
}

std::optional<KTAVComposition> AudioFileConverter::compositionFromSourceFileDescription(
    const QList<SoundPart> &parts, bool canReturnPartialComposition, Error *error) {
    KTAVResourcePool pool;
    KTAVComposition composition;
    KTAVCompositionTrack &track = composition.addMutableTrack();
    Error failure;
    QVariantList unreadable;
    QHash<Url, int> partsOfFile;
    for (const SoundPart &part : parts)
        ++partsOfFile[part.file];
    for (const SoundPart &part : parts) {
        const Url &url = part.file;
        const KTAVResourcePool::Asset &source = pool.assetWithURL(url);
        const int sampleRate = source.fileFormat.format.sampleRate;
        // Beside others, only an MP3's length is uncertain. What little was cut off elsewhere stays away.
        const bool mayBeWhole =
            partsOfFile[url] == 1 && (parts.size() == 1 || url.pathExtension().toLower() == u"mp3"_s);
        // With an error, the source's rate and length aren't used, and the stretch stays empty.
        const Stretch stretch =
            source.error ? Stretch() : stretchOf(part, source.length, sampleRate, mayBeWhole);
        const auto insert = [&](qint64 from, qint64 to, double boost) {
            if (from >= to)
                return;
            // Each segment starts at the composition's present end, so parts follow one another
            // without gaps. Empty ranges were left out above, such as the one before a boost that
            // begins at once.
            const MediaTimeRange range{MediaTime(from, sampleRate), MediaTime(to - from, sampleRate)};
            track.insertSegment({composition.duration(), url, range, false, boost}, track.segments().size());
        };
        // A file without sound is one into which nothing was recorded, unless something should be there.
        const bool isMissing = stretch.from == stretch.to && part.length > 0.1;
        // A part without a length never counts as missing, since an empty optional isn't greater
        // than 0.1. One that begins behind its file's end does, if it should be longer than that.
        if (source.error || isMissing) {
            if (!failure)
                failure =
                    source.error ? source.error : Error::cocoa(CocoaError::FileReadCorruptFile, url.path());
            unreadable.append(QVariant::fromValue(url));
            if (!canReturnPartialComposition)
                break;
            continue;
        }
        insert(stretch.from, stretch.boostFrom, 0);
        insert(stretch.boostFrom, stretch.to, part.boost.value_or(0));
    }
    if (!failure)
        return composition;
    // The error is filled even if a partial composition is returned, so a result alone doesn't
    // mean that all parts are in it. It's the first failure, with the files found unreadable until
    // the loop ended.
    fail(error, failure.withUserInfo(AudioFileConverterUnreadableURLsKey, unreadable));
    return canReturnPartialComposition ? std::optional(composition) : std::nullopt;
}

// Lists files that are corrupt or have no sound, once for each part that uses them. Other
// failures, such as a file that can't be reached, go to the error instead and aren't in the list.
QList<Url> AudioFileConverter::problematicFilesMergingFiles(const QList<SoundPart> &parts, Error *error) {
    KTAVResourcePool pool;
    QList<Url> problematic;
    for (const SoundPart &part : parts) {
        const Url &url = part.file;
        const KTAVResourcePool::Asset &source = pool.assetWithURL(url);
        if (source.error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) ||
            (!source.error && !source.length))
            problematic.append(url);
        else if (source.error)
            fail(error, source.error);
    }
    return problematic;
}

std::optional<AudioAsset> AudioFileConverter::assetMergingFiles(
    const QList<SoundPart> &parts, bool alwaysAddAudioMix, bool canReturnPartialAsset, Error *error) {
    // With partial results allowed, the error may be set although there is a composition to go on
    // with.
    const auto composition = compositionFromSourceFileDescription(parts, canReturnPartialAsset, error);
    return composition
               ? composition->createCompositionForPlayback(alwaysAddAudioMix, canReturnPartialAsset, error)
               : std::nullopt;
}

AudioAsset AudioFileConverter::assetChangingAsset(
    const AudioAsset &asset, double playbackRate, bool pitchCorrectionEnabled) {
    AudioAsset changed = asset;
    // The rate is multiplied, so a track that already had one keeps its share: 1.5 at a playback
    // rate of 2 becomes 3. With 1, 0 or less, the pitch setting isn't touched either.
    if (playbackRate > 0 && playbackRate != 1)
        for (RenderTrack &track : changed.tracks) {
            track.rate *= playbackRate;
            track.keepsPitch = pitchCorrectionEnabled;
        }
    return changed;
}

// The gain falls as the value rises: 0.1 gives about 8.3 dB and 1 about 2 dB. Zero and less mean
// no gain, which also avoids the division by zero.
double AudioFileConverter::gainDBForVolumeBoost(double volumeBoost) {
    return volumeBoost > 0 ? 10 * std::log10(float(0.58 / volumeBoost + 1)) : 0;
}

// Changes the gain in place on the tracks that have a boost. False means that there was none, so
// nothing has changed.
bool AudioFileConverter::setVolumeBoost(double volumeBoost, const AudioAsset &asset) {
    bool isSet = false;
    for (const RenderTrack &track : asset.tracks)
        if (track.boost) {
            track.boost->setGain(float(gainDBForVolumeBoost(volumeBoost)));
            isSet = true;
        }
    return isSet;
}
