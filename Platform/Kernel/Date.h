#pragma once

#include <QDateTime>
#include <QMetaType>

#include <compare>

/// A moment, as seconds since 2001-01-01 00:00 UTC: the form in which moments are stored everywhere.
class Date {
public:
    static constexpr double secondsFrom1970To2001 = 978307200.0;

    constexpr Date() = default;
    constexpr explicit Date(double secondsSince2001)
        : m_seconds(secondsSince2001) {}
    static constexpr Date since1970(double seconds) { return Date(seconds - secondsFrom1970To2001); }
    /// The wall clock; in tests with a manual clock, that one's.
    static Date now();
    static constexpr Date distantPast() { return Date(-63114076800.0); }
    static constexpr Date distantFuture() { return Date(63113904000.0); }
    static Date fromDateTime(const QDateTime &dateTime);

    constexpr double secondsSince2001() const { return m_seconds; }
    constexpr double secondsSince1970() const { return m_seconds + secondsFrom1970To2001; }
    constexpr double secondsSince(Date other) const { return m_seconds - other.m_seconds; }
    double secondsSinceNow() const { return secondsSince(now()); }
    constexpr Date addingSeconds(double seconds) const { return Date(m_seconds + seconds); }
    /// In local time; for calendars and formatting only, since it keeps just milliseconds.
    QDateTime toDateTime() const;

    constexpr auto operator<=>(const Date &) const = default;

private:
    double m_seconds = 0;
};
Q_DECLARE_METATYPE(Date)
