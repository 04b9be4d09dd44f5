/*
 * Keeps segments, stretches of source files laid out along the time of a track, and edits them by
 * time. Inserting and removing at an index are the two basic steps, and both move the start times
 * of what follows. Edits of a time range are built from these two and from the pieces that the
 * segment methods cut. A composition passes such edits on to its tracks so that they stay in step:
 * new sound goes into the first, silence of the same length into the others. Segments, tracks and
 * compositions also turn into nested dictionaries and back.
 */
#include "SonveraShared/Audio/KTAVComposition.h"

#include <algorithm>

using Segment = KTAVCompositionTrackSegment;

namespace {
// Holds the value and the timescale as they are instead of seconds, so that nothing is rounded on
// the way there and back.
QVariantMap dictionaryOf(const MediaTime &time) {
    return {{KTAVTimeValueKey, time.value()}, {KTAVTimeTimescaleKey, time.timescale()}};
}

// A missing entry reads as 0, for the timescale as well as for the value.
MediaTime timeOf(const QVariant &dictionary) {
    const QVariantMap map = dictionary.toMap();
    return {map.value(KTAVTimeValueKey).toLongLong(), map.value(KTAVTimeTimescaleKey).toInt()};
}
} // namespace

// Keeps both starts and shortens the length: 10 s less 4 s leaves 6 s. Taking off the whole length
// still gives a piece, of zero length, so callers that don't want such a piece have to compare the
// times first.
std::optional<Segment> Segment::segmentTruncatingTailDuration(const MediaTime &duration) const {
    Segment piece = *this;
    piece.sourceTimeRange.duration = sourceTimeRange.duration - duration;
    return piece.sourceTimeRange.duration >= MediaTime::zero() ? std::optional(piece) : std::nullopt;
}

// Takes its length, and the check for a negative one, from the tail variant, then moves the start
// in the source. Source 2 to 12 s without its first 3 s becomes 5 to 12 s, placed at
// `changingAtTime`.
std::optional<Segment> Segment::segmentTruncatingHeadDuration(
    const MediaTime &duration, const MediaTime &changingAtTime) const {
    auto piece = segmentTruncatingTailDuration(duration);
    if (piece) {
        piece->sourceTimeRange.start = sourceTimeRange.start + duration;
        piece->startTime = changingAtTime;
    }
    return piece;
}

// What plays before `time`. A segment from 5 to 15 s cut at 8 s loses 7 s of its tail and keeps 3
// s.
std::optional<Segment> Segment::segmentToTrackTime(const MediaTime &time) const {
    return time >= startTime ? segmentTruncatingTailDuration(endTime() - time) : std::nullopt;
}

// What plays from `time` on, put at `changingAtTime`. The new place is separate because the piece
// usually moves when something is inserted ahead of it or removed.
std::optional<Segment> Segment::segmentFromTrackTime(
    const MediaTime &time, const MediaTime &changingAtTime) const {
    return time >= startTime ? segmentTruncatingHeadDuration(time - startTime, changingAtTime) : std::nullopt;
}

QVariantMap Segment::dictionaryRepresentation() const {
    QVariantMap dictionary = {{KTAVCompositionTrackSegmentStartTimeKey, dictionaryOf(startTime)},
        {KTAVCompositionTrackSegmentSourceTimeRangeKey,
            QVariantMap{{KTAVTimeRangeStartKey, dictionaryOf(sourceTimeRange.start)},
                {KTAVTimeRangeDurationKey, dictionaryOf(sourceTimeRange.duration)}}},
        {KTAVCompositionTrackSegmentIsEmptyKey, isEmpty}};
    if (sourceURL)
        dictionary.insert(KTAVCompositionTrackSegmentSourceURLKey, QVariant::fromValue(sourceURL));
    return dictionary;
}

Segment Segment::fromDictionary(const QVariantMap &dictionary) {
    const QVariantMap range = dictionary.value(KTAVCompositionTrackSegmentSourceTimeRangeKey).toMap();
    Segment segment;
    segment.startTime = timeOf(dictionary.value(KTAVCompositionTrackSegmentStartTimeKey));
    segment.sourceTimeRange = {
        timeOf(range.value(KTAVTimeRangeStartKey)), timeOf(range.value(KTAVTimeRangeDurationKey))};
    // A URL stored with a silent segment is ignored, so silence comes back without a source.
    segment.isEmpty = dictionary.value(KTAVCompositionTrackSegmentIsEmptyKey).toBool();
    if (!segment.isEmpty)
        segment.sourceURL = dictionary.value(KTAVCompositionTrackSegmentSourceURLKey).value<Url>();
    return segment;
}

// Adds up the lengths from the first start. With a start at 2 s and lengths of 3 and 4 s the ends
// are 5 and 9 s: 1 s gives -1, 5 s gives 1 and 9 s gives 2. An end belongs to the next segment, so
// one of zero length is never found.
qint64 KTAVCompositionTrack::segmentIndexForTime(const MediaTime &time) const {
    if (m_segments.isEmpty())
        return 0;
    MediaTime end = m_segments.first().startTime;
    if (time < end)
        return -1;
    qint64 index = 0;
    for (const Segment &segment : m_segments) {
        end = end + segment.sourceTimeRange.duration;
        if (time < end)
            break;
        ++index;
    }
    return index;
}

// The pointer leads into the list and is good until the segments change.
const Segment *KTAVCompositionTrack::segmentForTime(const MediaTime &time) const {
    const qint64 index = segmentIndexForTime(time);
    return index >= 0 && index < m_segments.size() ? &m_segments[index] : nullptr;
}

// The first and the last segment are enough because the list is in the order of time.
MediaTimeRange KTAVCompositionTrack::timeRange() const {
    if (m_segments.isEmpty())
        return {MediaTime::zero(), MediaTime::zero()};
    const MediaTime start = m_segments.first().startTime;
    return {start, m_segments.last().endTime() - start};
}

// `atIndex` may be at most the number of segments. A refusal comes before anything has changed.
bool KTAVCompositionTrack::insertSegment(const Segment &segment, qint64 atIndex) {
    const MediaTime previousEnd = atIndex > 0 ? m_segments[atIndex - 1].endTime() : MediaTime::zero();
    if (atIndex > 0 && previousEnd > segment.startTime)
        return false;
    m_segments.insert(atIndex, segment);
    // Counts from the end of the segment ahead, so a gap before the new one moves what follows
    // too. With that end at 5 s, a segment from 7 to 10 s moves the rest by 5 s.
    const MediaTime shift = segment.endTime() - previousEnd;
    for (qint64 index = atIndex + 1; index < m_segments.size(); ++index)
        m_segments[index].startTime = m_segments[index].startTime + shift;
    return true;
}

// Undoes an insertion at the same index. The gap ahead of the segment goes with it: if the one
// before ends at 5 s and this one runs from 7 to 10 s, the rest moves back by 5 s. The index must
// be that of a segment.
Segment KTAVCompositionTrack::removeSegmentAtIndex(qint64 index) {
    const MediaTime previousEnd = index > 0 ? m_segments[index - 1].endTime() : MediaTime::zero();
    const Segment removed = m_segments.takeAt(index);
    const MediaTime shift = removed.endTime() - previousEnd;
    for (; index < m_segments.size(); ++index)
        m_segments[index].startTime = m_segments[index].startTime - shift;
    return removed;
}

qint64 KTAVCompositionTrack::insertSegment(const Segment &segment) {
    const MediaTime start = segment.startTime;
    // A time before the first segment gives -1, which becomes a place ahead of all.
    qint64 index = std::max<qint64>(segmentIndexForTime(start), 0);
    // No split is needed at either end of the list, nor where the start falls on the found
    // segment's start or in the gap ahead of it.
    if (index == 0 || index == m_segments.size() || start <= m_segments[index].startTime)
        return insertSegment(segment, index) ? index : -1;
    // Taking the segment out and putting in three pieces moves the rest by the new length alone.
    // With 10 to 20 s split by 3 s at 14 s, the head keeps 10 to 14, the new one gets 14 to 17 and
    // the tail 17 to 23.
    const Segment split = removeSegmentAtIndex(index);
    // All three fit: the head ends where the segment starts.
    insertSegment(*split.segmentToTrackTime(start), index);
    insertSegment(segment, ++index);
    insertSegment(*split.segmentFromTrackTime(start, segment.endTime()), index + 1);
    return index;
}

qint64 KTAVCompositionTrack::insertTimeRange(
    const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime) {
    return insertSegment({atTime, ofAssetAtURL, range});
}

// `range.start` is a time of the track. Silence has no place in a source, so its source range
// starts at zero.
void KTAVCompositionTrack::insertEmptyTimeRange(const MediaTimeRange &range) {
    insertSegment({range.start, {}, {MediaTime::zero(), range.duration}, true});
}

// Removing first pulls the rest forward by the length that the insertion then pushes it back, so
// what lies behind a fully covered range keeps its place.
qint64 KTAVCompositionTrack::replaceSegment(const Segment &segment) {
    removeTimeRange({segment.startTime, segment.sourceTimeRange.duration});
    return insertSegment(segment);
}

qint64 KTAVCompositionTrack::replaceTimeRange(
    const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime) {
    return replaceSegment({atTime, ofAssetAtURL, range});
}

// Takes one segment out per pass and puts back what lies outside the range. The start stays the
// same, since what follows moves up to it. With two segments of 10 s, removing 6 s from 8 s takes
// 2 s off the first, then 4 s off the second, which now starts at 8 s. It ends early at the end of
// the track, and removes nothing if the range starts before the first segment.
void KTAVCompositionTrack::removeTimeRange(const MediaTimeRange &range) {
    MediaTime remaining = range.duration;
    while (remaining > MediaTime::zero() && segmentForTime(range.start)) {
        const qint64 index = segmentIndexForTime(range.start);
        const Segment cut = removeSegmentAtIndex(index);
        const MediaTime from = std::max(range.start, cut.startTime);
        const MediaTime to = std::min(from + remaining, cut.endTime());
        // The tail moves to `from`, where the removed part began.
        const auto head = cut.segmentToTrackTime(from), tail = cut.segmentFromTrackTime(to, from);
        qint64 next = index;
        // Pieces of zero length are not put back. The tail goes behind the head, if there is one.
        if (from > cut.startTime)
            insertSegment(*head, next++);
        if (to < cut.endTime())
            insertSegment(*tail, next);
        remaining = remaining - (to - from);
    }
}

QVariantMap KTAVCompositionTrack::dictionaryRepresentation() const {
    QVariantList segments;
    for (const Segment &segment : m_segments)
        segments.append(segment.dictionaryRepresentation());
    return {{KTAVCompositionTrackIDKey, m_trackID}, {KTAVMutableCompositionTrackSegmentsKey, segments}};
}

// Appends directly, because insertSegment() would move start times that are already final. Their
// order is taken from the list as it stands.
KTAVCompositionTrack KTAVCompositionTrack::fromDictionary(const QVariantMap &dictionary) {
    KTAVCompositionTrack track(dictionary.value(KTAVCompositionTrackIDKey).toLongLong());
    for (const QVariant &segment : dictionary.value(KTAVMutableCompositionTrackSegmentsKey).toList())
        track.m_segments.append(Segment::fromDictionary(segment.toMap()));
    return track;
}

QSet<Url> KTAVComposition::assetURLs() const {
    QSet<Url> urls;
    for (const KTAVCompositionTrack &track : m_tracks)
        for (const Segment &segment : track.segments())
            if (segment.sourceURL)
                urls.insert(segment.sourceURL);
    return urls;
}

KTAVCompositionTrack *KTAVComposition::trackWithTrackID(qint64 trackID) {
    for (KTAVCompositionTrack &track : m_tracks)
        if (track.trackID() == trackID)
            return &track;
    return nullptr;
}

// The latest end, not the greatest length: a track that starts at 2 s and lasts 3 s counts as 5 s.
// Zero without tracks.
MediaTime KTAVComposition::duration() const {
    MediaTime end = MediaTime::zero();
    for (const KTAVCompositionTrack &track : m_tracks)
        end = std::max(end, track.timeRange().end());
    return end;
}

// The counter isn't turned back when a track is removed, so IDs aren't given out twice.
KTAVCompositionTrack &KTAVComposition::addMutableTrack() {
    return m_tracks.emplaceBack(m_nextTrackID++);
}

void KTAVComposition::removeTrack(qint64 trackID) {
    m_tracks.removeIf([&](const KTAVCompositionTrack &track) { return track.trackID() == trackID; });
}

qint64 KTAVComposition::insertTimeRange(
    const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime) {
    if (m_tracks.isEmpty())
        addMutableTrack();
    const qint64 index = m_tracks.first().insertTimeRange(range, ofAssetAtURL, atTime);
    for (qsizetype other = 1; other < m_tracks.size(); ++other)
        m_tracks[other].insertEmptyTimeRange({atTime, range.duration});
    return index;
}

// Clears the range in all tracks, since the insertion then lengthens all of them again.
qint64 KTAVComposition::replaceTimeRange(
    const MediaTimeRange &range, const Url &ofAssetAtURL, const MediaTime &atTime) {
    removeTimeRange({atTime, range.duration});
    return insertTimeRange(range, ofAssetAtURL, atTime);
}

void KTAVComposition::insertEmptyTimeRange(const MediaTimeRange &range) {
    for (KTAVCompositionTrack &track : m_tracks)
        track.insertEmptyTimeRange(range);
}

void KTAVComposition::removeTimeRange(const MediaTimeRange &range) {
    for (KTAVCompositionTrack &track : m_tracks)
        track.removeTimeRange(range);
}

QVariantMap KTAVComposition::dictionaryRepresentation() const {
    QVariantList tracks;
    for (const KTAVCompositionTrack &track : m_tracks)
        tracks.append(track.dictionaryRepresentation());
    return {{KTAVMutableCompositionTracksKey, tracks}, {KTAVMutableCompositionNextTrackIDKey, m_nextTrackID}};
}

KTAVComposition KTAVComposition::fromDictionary(const QVariantMap &dictionary) {
    KTAVComposition composition;
    for (const QVariant &track : dictionary.value(KTAVMutableCompositionTracksKey).toList())
        composition.m_tracks.append(KTAVCompositionTrack::fromDictionary(track.toMap()));
    // Stored on its own because the highest ID among the tracks may be lower, once tracks have
    // been removed.
    composition.m_nextTrackID = dictionary.value(KTAVMutableCompositionNextTrackIDKey).toLongLong();
    return composition;
}
