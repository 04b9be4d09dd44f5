/*
 * Writes and reads HTTP dates with fixed English patterns in UTC; reading also tries a
 * year-month-day form when the first pattern doesn't fit.
 */
#include "InHouseLibrary/Server/HTTPDate.h"

#include "Platform/Formats/DatePattern.h"

#include <cmath>

namespace {
DatePattern pattern(const char *zone) {
    // The quote opened before the last blank is closed by `zone`, so each argument must bring its
    // own.
    return DatePattern(QStringLiteral("EEE', 'dd' 'MMM' 'yyyy' 'HH:mm:ss' ") + QString::fromLatin1(zone),
        QStringLiteral("en_US_POSIX"), QStringLiteral("UTC"));
}
} // namespace

QString HTTPDateText(Date date) {
    static const DatePattern writing = pattern("GMT'");
    // Answers that are sent in the same second have the same one.
    thread_local std::pair<double, QString> last{NAN, {}};
    const double second = std::floor(date.secondsSince2001());
    // NAN equals nothing, so the first call on a thread always formats.
    if (last.first != second)
        last = {second, writing.text(Date(second))};
    return last.second;
}

std::optional<Date> HTTPDate(const QString &text) {
    static const DatePattern reading = pattern("'zzz");
    static const DatePattern standard(
        QStringLiteral("yyyy-MM-dd'T'HH:mm:ssZ"), QStringLiteral("en_US_POSIX"), QStringLiteral("UTC"));
    const std::optional<Date> date = reading.date(text);
    return date ? date : standard.date(text);
}
