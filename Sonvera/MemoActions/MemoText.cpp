/*
 * Words a memo's day and length for lists. Ages count calendar days rather than hours, so what was
 * recorded just before midnight is "Yesterday" a few minutes later.
 */
#include "Sonvera/MemoActions/MemoText.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"

QString MemoText::day(Date date) {
    static const DatePattern pattern =
        DatePattern::styled(DatePattern::Style::Medium, DatePattern::Style::None);
    const qint64 age = date.toDateTime().date().daysTo(Date::now().toDateTime().date());
    return age == 0   ? localizedText("Day-Today")
           : age == 1 ? localizedText("Day-Yesterday")
                      : pattern.text(date);
}

std::optional<Date> MemoText::endOfDayText(Date date) {
    const QDate today = Date::now().toDateTime().date();
    const qint64 age = date.toDateTime().date().daysTo(today);
    // A date that lies ahead is called so when its day has come.
    if (age > 1)
        return std::nullopt;
    // Today and yesterday both change their words at the next midnight. A date three days ahead
    // has the age -3, so it keeps its text until the start of that day.
    return Date::fromDateTime(today.addDays(std::max<qint64>(-age, 1)).startOfDay());
}

QStringList MemoText::details(const Recording &recording) {
    QStringList details;
    if (const auto date = recording.date())
        details << day(*date);
    return details << NumberText::playingTime(recording.duration());
}

QString MemoText::joined(const QStringList &details) {
    return u'\u2068' + details.join(u"\u2069 · \u2068"_s) + u'\u2069';
}
