/*
 * Turns a composition into the asset that is played or exported, and works out the format for it.
 * One pool serves the whole call: the walk over the segments fills it, and the format and the file
 * contents are then taken from it without opening the files again. Segments are sorted into render
 * tracks by their volume boost.
 */
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/KTAVComposition.h"
#include "SonveraShared/Audio/KTAVResourcePool.h"

#include <algorithm>

std::optional<AudioAsset> KTAVComposition::createCompositionForPlayback(
    bool forcedAudioMix, bool ignoringErrors, Error *error) const {
    KTAVResourcePool pool;
    AudioAsset asset;
    for (const KTAVCompositionTrack &track : m_tracks) {
        // Segments with the same boost share a track, and so one boost that can be changed.
        QHash<double, qsizetype> trackOfBoost;
        for (const KTAVCompositionTrackSegment &segment : track.segments()) {
            // The reference is used up before the next lookup, which may move the pool's entries.
            const KTAVResourcePool::Asset &source = pool.assetWithURL(segment.sourceURL);
            // In seconds: 441000 frames at 44100 Hz give 10. The lower bound of 1 avoids a
            // division by zero where no format was read.
            const double end = double(source.length) / std::max(source.fileFormat.format.sampleRate, 1);
            constexpr double Tolerance = 0.1;
            // A file without frames counts as unreadable even if the pool has no error for it; the
            // error is then made below.
            const bool isUnreadable = source.error || !source.length;
            // The file may have become shorter since the list was made. Silence takes the place of the rest.
            if (isUnreadable || segment.sourceTimeRange.end().seconds() > end + Tolerance) {
                fail(error, source.error
                                ? source.error
                                : Error::cocoa(CocoaError::FileReadCorruptFile, segment.sourceURL.path()));
                if (!ignoringErrors)
                    return std::nullopt;
                // With `ignoringErrors` an unreadable source is left out, while one that is merely
                // too short goes on and keeps its full range.
                if (isUnreadable)
                    continue;
            }
            const double boost = segment.volumeBoost;
            if (!trackOfBoost.contains(boost)) {
                // The size before the append is the new track's index. An index stays right when
                // the list grows, unlike a pointer into it.
                trackOfBoost.insert(boost, asset.tracks.size());
                RenderTrack &added = asset.tracks.emplaceBack();
                // Without a boost object the track counts as plain, which PacketCopies needs to
                // take over its packets.
                if (boost != 0 || forcedAudioMix)
                    added.boost =
                        std::make_shared<RenderBoost>(float(AudioFileConverter::gainDBForVolumeBoost(boost)));
            }
            asset.tracks[trackOfBoost.value(boost)].segments.append(
                {segment.sourceURL.path(), segment.sourceTimeRange, segment.startTime});
        }
    }
    // Shares the contents with the asset, as the pool ends with this call.
    for (const KTAVResourcePool::Asset &source : pool.assets())
        if (source.contents)
            asset.contents.append(source.contents);
    asset.fileFormat = maximalAudioFormatReturningHasCommonFormat(nullptr, pool).value_or(AudioFileFormat());
    return asset;
}

// Raises each property on its own, so the result may be a format that no file has: 44100 Hz stereo
// and 48000 Hz mono give 48000 Hz stereo. Unreadable sources don't count.
std::optional<AudioFileFormat> KTAVComposition::maximalAudioFormatReturningHasCommonFormat(
    bool *hasCommonFormat, KTAVResourcePool &pool) const {
    std::optional<AudioFileFormat> richest;
    bool isCommon = true;
    for (const KTAVCompositionTrack &track : m_tracks)
        for (const KTAVCompositionTrackSegment &segment : track.segments()) {
            const KTAVResourcePool::Asset &source = pool.assetWithURL(segment.sourceURL);
            if (source.error)
                continue;
            const AudioFileFormat &format = source.fileFormat;
            if (!richest)
                richest = format;
            // Has to come before the values are raised, or a richer file would be compared with
            // its own values.
            isCommon = isCommon && format == *richest;
            richest->format = {std::max(richest->format.sampleRate, format.format.sampleRate),
                std::max(richest->format.channels, format.format.channels)};
            richest->bitDepth = std::max(richest->bitDepth, format.bitDepth);
            richest->isFloat = richest->isFloat || format.isFloat;
        }
    // Without a readable file there is no common format either.
    if (hasCommonFormat)
        *hasCommonFormat = richest && isCommon;
    return richest;
}

// True without segments as well. The first segment is compared with its own boost and so passes.
bool KTAVComposition::hasSingleVolumeBoost() const {
    std::optional<double> first;
    for (const KTAVCompositionTrack &track : m_tracks)
        for (const KTAVCompositionTrackSegment &segment : track.segments())
            if (segment.volumeBoost != first.value_or(segment.volumeBoost))
                return false;
            else
                first = segment.volumeBoost;
    return true;
}
