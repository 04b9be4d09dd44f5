#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/Url.h"

#include <QSet>
#include <QVariant>

#include <functional>
#include <optional>

class KTAVResourcePool;

/// A stretch of one source file at a place of its track.
struct KTAVCompositionTrackSegment {
    MediaTime startTime = MediaTime::zero();
    /// Null for a silent segment.
    Url sourceURL;
    MediaTimeRange sourceTimeRange;
    bool isEmpty = false;
    /// 0 for none; AudioFileConverter::gainDBForVolumeBoost() tells the gain.
    double volumeBoost = 0;

    MediaTime endTime() const { return startTime + sourceTimeRange.duration; }

    // Pieces of it; nothing where they would have a negative length.
    std::optional<KTAVCompositionTrackSegment> segmentTruncatingTailDuration(const MediaTime &duration) const;
    std::optional<KTAVCompositionTrackSegment> segmentTruncatingHeadDuration(
        const MediaTime &duration, const MediaTime &changingAtTime) const;
    std::optional<KTAVCompositionTrackSegment> segmentToTrackTime(const MediaTime &time) const;
    std::optional<KTAVCompositionTrackSegment> segmentFromTrackTime(
        const MediaTime &time, const MediaTime &changingAtTime) const;

    QVariantMap dictionaryRepresentation() const;
    /// Without the boost, which the dictionary doesn't hold.
    static KTAVCompositionTrackSegment fromDictionary(const QVariantMap &dictionary);
};

/// Segments in the order of time, without overlaps. Whatever is inserted or removed moves what follows.
class KTAVCompositionTrack {
public:
    explicit KTAVCompositionTrack(qint64 trackID = 0)
        : m_trackID(trackID) {}

    qint64 trackID() const { return m_trackID; }
    const QList<KTAVCompositionTrackSegment> &segments() const { return m_segments; }
    /// -1 before the first segment, their number behind the last. Silence between segments isn't looked at.
    qint64 segmentIndexForTime(const MediaTime &time) const;
    const KTAVCompositionTrackSegment *segmentForTime(const MediaTime &time) const;
    MediaTimeRange timeRange() const;

    /// False where it would begin before the segment ahead of it ends.
    bool insertSegment(const KTAVCompositionTrackSegment &segment, qint64 atIndex);
    /// Splits the segment that plays at its start, except the first. Answers its index, or -1.
    qint64 insertSegment(const KTAVCompositionTrackSegment &segment);
    KTAVCompositionTrackSegment removeSegmentAtIndex(qint64 index);
    /// The new segment's index, or -1.
    qint64 insertTimeRange(const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime);
    void insertEmptyTimeRange(const MediaTimeRange &range);
    qint64 replaceSegment(const KTAVCompositionTrackSegment &segment);
    qint64 replaceTimeRange(const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime);
    void removeTimeRange(const MediaTimeRange &range);

    QVariantMap dictionaryRepresentation() const;
    static KTAVCompositionTrack fromDictionary(const QVariantMap &dictionary);

private:
    qint64 m_trackID;
    QList<KTAVCompositionTrackSegment> m_segments;
};

/// An edit list in the making, as a value: which stretches of which files follow each other.
class KTAVComposition {
public:
    const QList<KTAVCompositionTrack> &tracks() const { return m_tracks; }
    QSet<Url> assetURLs() const;
    KTAVCompositionTrack *trackWithTrackID(qint64 trackID);
    MediaTime duration() const;

    /// Stays valid until the next track is added or removed.
    KTAVCompositionTrack &addMutableTrack();
    void removeTrack(qint64 trackID);
    /// Into the first track, which is made where there is none; the others get silence of that length.
    /// Answers the new segment's index, or -1.
    qint64 insertTimeRange(const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime);
    qint64 replaceTimeRange(const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime);
    void insertEmptyTimeRange(const MediaTimeRange &range);
    void removeTimeRange(const MediaTimeRange &range);

    /// What the player and an export read. Nothing, and the error, when a source can't be read; with
    /// `ignoringErrors` the rest is returned all the same. Segments without a boost get one only with
    /// `forcedAudioMix`, so that it can be switched on later.
    std::optional<AudioAsset> createCompositionForPlayback(
        bool forcedAudioMix = false, bool ignoringErrors = false, Error *error = nullptr) const;
    /// The first file's format with the highest sample rate and bit depth and the most channels of all;
    /// nothing without a readable file.
    std::optional<AudioFileFormat> maximalAudioFormatReturningHasCommonFormat(
        bool *hasCommonFormat, KTAVResourcePool &pool) const;
    bool hasSingleVolumeBoost() const;

    QVariantMap dictionaryRepresentation() const;
    static KTAVComposition fromDictionary(const QVariantMap &dictionary);

private:
    QList<KTAVCompositionTrack> m_tracks;
    qint64 m_nextTrackID = 0;
};

inline const QString KTAVTimeValueKey = u"value"_s;
inline const QString KTAVTimeTimescaleKey = u"timescale"_s;
inline const QString KTAVTimeRangeStartKey = u"start"_s;
inline const QString KTAVTimeRangeDurationKey = u"duration"_s;
inline const QString KTAVCompositionTrackSegmentStartTimeKey = u"startTime"_s;
inline const QString KTAVCompositionTrackSegmentSourceURLKey = u"sourceURL"_s;
inline const QString KTAVCompositionTrackSegmentSourceTimeRangeKey = u"sourceTimeRange"_s;
inline const QString KTAVCompositionTrackSegmentIsEmptyKey = u"isEmpty"_s;
inline const QString KTAVCompositionTrackIDKey = u"trackID"_s;
inline const QString KTAVMutableCompositionTrackSegmentsKey = u"segments"_s;
inline const QString KTAVMutableCompositionTracksKey = u"tracks"_s;
inline const QString KTAVMutableCompositionNextTrackIDKey = u"nextTrackID"_s;
