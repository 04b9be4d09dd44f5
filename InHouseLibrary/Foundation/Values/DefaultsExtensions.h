#pragma once

#include "Platform/Settings/Defaults.h"

// Counters in the settings, some of which start anew every day. The day is kept under the key and "Date".

/// Answers the new value.
qint64 KT_incrementIntegerForKey(Defaults &defaults, const QString &key);
/// Starts the counter at 1 and answers true when `date` is on another day than the stored one.
bool KT_updateDailyIntegerForKey(Defaults &defaults, const QString &key, Date date = Date::now());
/// 1 at the first call of a day.
qint64 KT_dailyIntegerForKey(Defaults &defaults, const QString &key);
qint64 KT_incrementDailyIntegerForKey(Defaults &defaults, const QString &key);
