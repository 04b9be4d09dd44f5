#pragma once

#include "Platform/Kernel/Date.h"

#include <QTimeZone>

#include <optional>

/// What a text says of a moment. Values beyond their range count on: day 60 of a year without a month is the
/// first of March.
struct BoxDateComponents {
    int year = 0;
    /// Without one, the day is one of the year.
    std::optional<int> month = {};
    int day = 1;
    int hour = 0, minute = 0, second = 0;
};

/// Reads and writes moments as ISO 8601 has them. May be used from any thread.
struct BoxISO8601DateFormatter {
    enum class Format { Calendar, Ordinal, Week };

    /// Refuses blanks before the text, days that a year doesn't have, and some short forms.
    bool parsesStrictly = false;
    Format format = Format::Calendar;
    /// Writes the time of day and its distance from UTC, too.
    bool includeTime = false;
    /// Between hours, minutes and seconds; strict reading knows ":" only.
    QChar timeSeparator = u':';
    /// In which moments are written; the device's own if there is none.
    std::optional<QTimeZone> defaultTimeZone = {};

    /// Where in the text's UTF-8 bytes a moment was found.
    struct Range {
        qsizetype location = -1, length = 0;
    };
    /// Nothing for a text that doesn't begin with a moment. What a short form leaves out is today's.
    std::optional<BoxDateComponents> dateComponentsFromString(
        const QString &text, std::optional<QTimeZone> *timeZone = nullptr, Range *range = nullptr) const;
    /// A text without a time zone is read in the device's own.
    std::optional<Date> dateFromString(
        const QString &text, std::optional<QTimeZone> *timeZone = nullptr, Range *range = nullptr) const;

    QString stringFromDate(const Date &date) const {
        return stringFromDate(date, defaultTimeZone.value_or(QTimeZone::systemTimeZone()));
    }
    QString stringFromDate(const Date &date, const QTimeZone &timeZone) const;
};
