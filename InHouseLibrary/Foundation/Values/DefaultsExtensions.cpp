/*
 * Counts in the settings, with daily counters that start anew as soon as the stored day differs
 * from the current one.
 */
#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"

#include "Platform/Kernel/Values.h"

qint64 KT_incrementIntegerForKey(Defaults &defaults, const QString &key) {
    return defaults.increment(key);
}

bool KT_updateDailyIntegerForKey(Defaults &defaults, const QString &key, Date date) {
    const QString dayKey = key + u"Date"_s;
    const QVariant stored = defaults.value(dayKey);
    // Only the calendar days are compared, and an earlier date restarts the counter just as a
    // later one does.
    if (isDate(stored) && stored.value<Date>().toDateTime().date() == date.toDateTime().date())
        return false;
    defaults.set(key, qint64(1));
    defaults.set(dayKey, QVariant::fromValue(date));
    return true;
}

qint64 KT_dailyIntegerForKey(Defaults &defaults, const QString &key) {
    KT_updateDailyIntegerForKey(defaults, key);
    return defaults.integer(key);
}

qint64 KT_incrementDailyIntegerForKey(Defaults &defaults, const QString &key) {
    // A restart has already stored 1 for this call; incrementing as well would make it 2.
    return KT_updateDailyIntegerForKey(defaults, key) ? 1 : KT_incrementIntegerForKey(defaults, key);
}
