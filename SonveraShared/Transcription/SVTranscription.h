#pragma once

#include "MPEG4/MP4Subtitle.h"

class QRegularExpression;

/// The key under which an editor keeps the number of the segment that a piece of text comes from.
inline const QString SVTranscriptionSegmentAttributeKey = u"KTSegment"_s;

/// The same words and times as in an audio file.
using SVTranscriptionSegment = MP4SubtitleSegment;

/// Text that was typed where nothing had been recognised stands at a moment, and no cut takes it away. Files
/// give it a millisecond, which playing at half speed doubles.
bool isWithoutTimes(const SVTranscriptionSegment &segment);
/// Finds what nobody has said in a segment's text: line ends, and who speaks, where somebody has typed that
/// behind one ("Anna: ").
const QRegularExpression &unspokenText();
/// "Anna:" where a line begins so. Else empty.
QString speakerIn(const QString &line);

/// A transcript: segments in the order of time. Operations answer new ones. A default-made one is null: no
/// transcript; as an argument it counts as an empty one.
class SVTranscription {
public:
    SVTranscription() = default;
    explicit SVTranscription(const QList<SVTranscriptionSegment> &segments)
        : m_subtitle(segments) {}
    static SVTranscription transcriptionWithSegments(const QList<SVTranscriptionSegment> &segments) {
        return SVTranscription(segments);
    }

    bool isNull() const { return m_subtitle.isNull(); }
    /// True when no segment has text.
    bool isEmpty() const { return m_subtitle.isEmpty(); }
    /// False when all of it was typed where nothing had been recognised.
    bool hasTimes() const;
    QList<SVTranscriptionSegment> segments() const { return m_subtitle.segments(); }
    /// The end of the last segment, in seconds.
    double duration() const;

    /// One running text, with blanks between segments that bring no white space of their own.
    QString formattedString() const { return attributedStringForTranscription(*this).text; }
    static SegmentedText attributedStringForTranscription(const SVTranscription &transcription);
    /// The transcript of an edited text, in which recognised words keep their times, and what was typed
    /// beside, between or in place of them shares these, if it can have been said there. Text has none on
    /// lines of its own above or below all of them, nor in place of all or of more than a minute. Text of no
    /// segment belongs to the one before it.
    static SVTranscription transcriptionForAttributedString(
        const SegmentedText &text, const SVTranscription &initial);

    /// What starts before `timestamp`, ending exactly there. The rest is subtranscriptionFromTimestamp().
    SVTranscription subtranscriptionToTimestamp(double timestamp) const;
    /// What starts at or after `timestamp`, which becomes the beginning.
    SVTranscription subtranscriptionFromTimestamp(double timestamp) const;
    /// A segment that is being spoken then falls into two, between words, so that a cut there takes none of
    /// them along. When exactly each was spoken is estimated by the letters. One that has hardly begun begins
    /// there.
    SVTranscription transcriptionBySplittingAtTimestamp(double timestamp) const;
    SVTranscription transcriptionAddingToTimestamp(double seconds) const;
    SVTranscription transcriptionByAppendingTranscription(const SVTranscription &other) const;
    SVTranscription transcriptionByInsertingTranscription(
        const SVTranscription &other, double timestamp) const;
    /// Both interleaved by time.
    SVTranscription transcriptionByMergingTranscription(const SVTranscription &other) const;
    /// With what others have made of `former` meanwhile: where both have changed it, both texts, one after
    /// the other.
    SVTranscription transcriptionByKeepingChangesOfOthers(
        const SVTranscription &theirs, const SVTranscription &former) const;
    /// For audio that plays `rate` times as fast; 0 and 1 change nothing.
    SVTranscription transcriptionByChangingRate(double rate) const;

    /// WebVTT; segments without text are left out.
    QString VTTString() const;
    static SVTranscription transcriptionForVTTString(const QString &text);

    const MP4Subtitle &mp4Subtitle() const { return m_subtitle; }
    static SVTranscription transcriptionWithMP4Subtitle(const MP4Subtitle &subtitle);

    bool operator==(const SVTranscription &) const = default;

private:
    MP4Subtitle m_subtitle;
};
Q_DECLARE_METATYPE(SVTranscription)

/// Whole milliseconds of a time. 1.001 s are 1001, although the nearest double lies below.
qint64 wholeMilliseconds(double seconds);
