#pragma once

#include "Platform/Kernel/Date.h"

#include <QCalendar>
#include <QString>

#include <memory>
#include <optional>

/// Writes and reads dates by a pattern of Unicode's date letters ("yyyy-MM-dd' 'HH:mm:ss.SSSSSS") or by the
/// styles of a language. May be used from any thread; copies share their state.
class DatePattern {
public:
    enum class Style { None, Short, Medium, Long, Full };

    /// `locale` is one like "en_US_POSIX", else the user's. `timeZone` is one like "UTC", "Europe/Berlin" or
    /// "GMT+01:30", else the device's, as it is at each call.
    explicit DatePattern(const QString &pattern, const QString &locale = {}, const QString &timeZone = {});
    static DatePattern styled(
        Style date, Style time, const QString &locale = {}, const QString &timeZone = {});

    /// For dates whose year is clear: "Jan 26".
    static DatePattern monthAndDay();

    /// By which the styles count years and months, as far as calendars can be shown.
    static QCalendar calendar();

    QString text(Date date) const;
    /// Nothing if the text, as a whole, doesn't follow the pattern.
    std::optional<Date> date(const QString &text) const;

private:
    struct Private;
    explicit DatePattern(std::shared_ptr<Private> d)
        : d(std::move(d)) {}
    std::shared_ptr<Private> d;
};
