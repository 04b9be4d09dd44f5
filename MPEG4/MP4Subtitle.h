#pragma once

#include <QList>
#include <QMetaType>
#include <QString>
#include <QVariantMap>

#include <optional>

/// The words spoken in one stretch of the audio.
struct MP4SubtitleSegment {
    // In seconds from the beginning.
    double timestamp = 0;
    double duration = 0;
    /// May be null.
    QString substring;

    QString description() const;
    QVariantMap dictionaryRepresentation() const;
    /// Nothing, with a line in the log, when a value is of the wrong kind.
    static std::optional<MP4SubtitleSegment> fromDictionary(const QVariantMap &dictionary);
    bool operator==(const MP4SubtitleSegment &) const = default;
};

/// A text whose parts know the segment they come from.
struct SegmentedText {
    struct Run {
        qsizetype start = 0;
        qsizetype length = 0;
        qsizetype segment = 0;
        bool operator==(const Run &) const = default;
    };
    QString text;
    QList<Run> runs;
};

/// The segments' texts, with `separator` wherever two of them meet without white space.
SegmentedText joinSegments(const QList<MP4SubtitleSegment> &segments, QChar separator);

/// A transcript as audio files store it: segments in the order of time. A default-made one is null: no
/// transcript.
class MP4Subtitle {
public:
    MP4Subtitle() = default;
    explicit MP4Subtitle(const QList<MP4SubtitleSegment> &segments)
        : m_segments(segments)
        , m_isNull(false) {}

    bool isNull() const { return m_isNull; }
    /// True when no segment has text.
    bool isEmpty() const;
    QList<MP4SubtitleSegment> segments() const { return m_segments; }
    /// The texts, each on a line of its own unless they bring their own white space.
    static SegmentedText attributedStringForSubtitle(const MP4Subtitle &subtitle);
    QString formattedString() const { return attributedStringForSubtitle(*this).text; }
    QString description() const;

    /// The form in which JSON keeps it, "class" tags included.
    QVariantMap dictionaryRepresentation() const;
    /// Null, with a line in the log, when it doesn't describe a subtitle. Unreadable segments are left out.
    static MP4Subtitle fromDictionary(const QVariantMap &dictionary);

    bool operator==(const MP4Subtitle &) const = default;

private:
    QList<MP4SubtitleSegment> m_segments;
    bool m_isNull = true;
};
Q_DECLARE_METATYPE(MP4Subtitle)
