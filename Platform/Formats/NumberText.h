#pragma once

#include <QString>

/// Numbers and lengths of time as people read them. `locale` is one like "de_DE", else the user's; words
/// follow the language of the program's texts.
namespace NumberText {
/// Half is rounded to the even digit. Without thousands separators unless asked for.
QString decimal(double value, int minimumFractionDigits, int maximumFractionDigits, bool withGrouping = false,
    const QString &locale = {});

/// With the names of the units written out ("1 hour, 5 minutes"): the largest `maximumUnits` of years,
/// months, weeks, days, hours, minutes and seconds, those that are zero left out. The last one shown is
/// rounded.
QString duration(double seconds, int maximumUnits = 7, const QString &locale = {});

/// As a player shows it, in whole seconds that have passed: "0:07", "48:12", "1:12:30".
QString playingTime(double seconds);
} // namespace NumberText
