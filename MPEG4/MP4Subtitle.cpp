/*
 * Turns timed segments of text to and from the maps that JSON keeps, and joins their texts into
 * one string. A subtitle converts by handing each element to its segment's own conversion, while
 * one joining routine feeds both the plain and the attributed form. Reading checks the kinds of
 * the values first, so that a wrong kind is logged instead of turning quietly into zero.
 */
#include "MPEG4/MP4Subtitle.h"

#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"

namespace {
const QString classKey = u"class"_s;
const QString segmentsKey = u"segments"_s;

bool isNumberOrAbsent(const QVariant &value) {
    return !value.isValid() || isNumber(value);
}
} // namespace

SegmentedText joinSegments(const QList<MP4SubtitleSegment> &segments, QChar separator) {
    SegmentedText joined;
    for (qsizetype i = 0; i < segments.size(); ++i) {
        const QString &text = segments[i].substring;
        if (text.isEmpty())
            continue;
        // Taken before the separator goes in, so a run covers the separator in front of its text
        // and the runs leave no gaps. "Hi", "" and "you" joined by a line break give the runs {0,
        // 2, 0} and {2, 4, 2}; the empty segment has no run but still counts in the index.
        const qsizetype start = joined.text.size();
        if (start > 0 && !joined.text.back().isSpace() && !text.front().isSpace())
            joined.text += separator;
        joined.text += text;
        joined.runs.append({start, joined.text.size() - start, i});
    }
    return joined;
}

QString MP4SubtitleSegment::description() const {
    return format("<%@: %.2f (%.2f) %@>", "MP4SubtitleSegment", timestamp, duration, substring);
}

QVariantMap MP4SubtitleSegment::dictionaryRepresentation() const {
    QVariantMap dictionary{{classKey, "MP4SubtitleSegment"}, {"t", timestamp}, {"d", duration}};
    // A null text is left out and so comes back as null; an empty one is kept.
    if (!substring.isNull())
        dictionary.insert("s", substring);
    return dictionary;
}

std::optional<MP4SubtitleSegment> MP4SubtitleSegment::fromDictionary(const QVariantMap &dictionary) {
    QVariant timestamp = dictionary.value("t"), duration = dictionary.value("d"),
             text = dictionary.value("s");
    if (!isNumberOrAbsent(timestamp) || !isNumberOrAbsent(duration) || (text.isValid() && !isText(text))) {
        systemLog("Error in MP4SubtitleSegment JSON");
        return {};
    }
    return MP4SubtitleSegment{timestamp.toDouble(), duration.toDouble(), text.toString()};
}

bool MP4Subtitle::isEmpty() const {
    // Also true for a list without segments.
    return std::all_of(m_segments.begin(), m_segments.end(),
        [](const MP4SubtitleSegment &segment) { return segment.substring.isEmpty(); });
}

SegmentedText MP4Subtitle::attributedStringForSubtitle(const MP4Subtitle &subtitle) {
    return joinSegments(subtitle.segments(), u'\n');
}

QString MP4Subtitle::description() const {
    QString segments;
    if (!m_segments.isEmpty()) {
        QStringList descriptions;
        for (const MP4SubtitleSegment &segment : m_segments)
            descriptions.append(segment.description());
        segments = format(" segments=%@;", descriptions.join(", "));
    }
    return format("<%@;%@%@>", "MP4Subtitle", isEmpty() ? " Empty" : "", segments);
}

QVariantMap MP4Subtitle::dictionaryRepresentation() const {
    QVariantList segments;
    for (const MP4SubtitleSegment &segment : m_segments)
        segments.append(segment.dictionaryRepresentation());
    return {{classKey, "MP4Subtitle"}, {segmentsKey, segments}};
}

MP4Subtitle MP4Subtitle::fromDictionary(const QVariantMap &dictionary) {
    QVariant value = dictionary.value(segmentsKey);
    // Only a wrong kind gives a null subtitle; a missing list gives one without segments that
    // isn't null.
    if (value.isValid() && !isList(value)) {
        systemLog("Error in MP4Subtitle JSON");
        return {};
    }
    QList<MP4SubtitleSegment> segments;
    for (const QVariant &element : value.toList()) {
        if (auto segment = MP4SubtitleSegment::fromDictionary(element.toMap()))
            segments.append(*segment);
    }
    return MP4Subtitle(segments);
}
