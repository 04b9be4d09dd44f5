#pragma once

#include <QMetaType>

#include <compare>

/// A moment or length of media: value ÷ timescale seconds, exact.
class MediaTime {
public:
    enum class Kind { Invalid, Numeric, PositiveInfinity, NegativeInfinity, Indefinite };

    constexpr MediaTime() = default;
    constexpr MediaTime(qint64 value, qint32 timescale)
        : m_value(value)
        , m_timescale(timescale)
        , m_kind(timescale > 0 ? Kind::Numeric : Kind::Invalid) {}
    /// Rounded to the nearest unit; infinite for what doesn't fit.
    static MediaTime fromSeconds(double seconds, qint32 timescale);
    static constexpr MediaTime zero() { return {0, 1}; }
    static MediaTime positiveInfinity();
    static MediaTime negativeInfinity();
    static MediaTime indefinite();

    constexpr qint64 value() const { return m_value; }
    constexpr qint32 timescale() const { return m_timescale; }
    constexpr Kind kind() const { return m_kind; }
    constexpr bool isValid() const { return m_kind != Kind::Invalid; }
    constexpr bool isNumeric() const { return m_kind == Kind::Numeric; }
    double seconds() const;
    /// To another timescale, rounded half away from zero.
    MediaTime converted(qint32 timescale) const;

    MediaTime operator+(const MediaTime &other) const;
    MediaTime operator-(const MediaTime &other) const;
    /// Rounded to the nearest unit, after a timescale under 1000 was made a thousand times finer.
    MediaTime multiplied(double factor) const;
    std::strong_ordering operator<=>(const MediaTime &other) const;
    bool operator==(const MediaTime &other) const { return (*this <=> other) == std::strong_ordering::equal; }

private:
    qint64 m_value = 0;
    qint32 m_timescale = 0;
    Kind m_kind = Kind::Invalid;
};
Q_DECLARE_METATYPE(MediaTime)

struct MediaTimeRange {
    MediaTime start;
    MediaTime duration;

    MediaTime end() const { return start + duration; }
    bool isValid() const { return start.isValid() && duration.isValid(); }
    bool isEmpty() const { return !isValid() || duration <= MediaTime::zero(); }
    bool contains(const MediaTime &time) const { return time >= start && time < end(); }
    bool operator==(const MediaTimeRange &) const = default;
};
Q_DECLARE_METATYPE(MediaTimeRange)
