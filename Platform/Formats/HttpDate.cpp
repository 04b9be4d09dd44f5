#include "Platform/Formats/HttpDate.h"

#include "Platform/Formats/DatePattern.h"

#include <cmath>

namespace {
DatePattern pattern(const char *zone) {
    return DatePattern(QStringLiteral("EEE', 'dd' 'MMM' 'yyyy' 'HH:mm:ss' ") + QString::fromLatin1(zone),
        QStringLiteral("en_US_POSIX"), QStringLiteral("UTC"));
}
} // namespace

QString httpDateText(Date date) {
    static const DatePattern writing = pattern("GMT'");
    // Answers that are sent in the same second have the same one.
    thread_local std::pair<double, QString> last{NAN, {}};
    const double second = std::floor(date.secondsSince2001());
    if (last.first != second)
        last = {second, writing.text(Date(second))};
    return last.second;
}

std::optional<Date> readHttpDate(const QString &text) {
    // Nearly all are written so, and Qt reads them much faster than patterns do.
    const QDateTime usual =
        text.endsWith(u" GMT")
            ? QDateTime::fromString(text.chopped(3) + QStringLiteral("+0000"), Qt::RFC2822Date)
        : text.endsWith(u'Z') ? QDateTime::fromString(text, Qt::ISODate)
                              : QDateTime();
    if (usual.isValid())
        return Date::fromDateTime(usual);
    static const DatePattern reading = pattern("'zzz");
    static const DatePattern standard(
        QStringLiteral("yyyy-MM-dd'T'HH:mm:ssZ"), QStringLiteral("en_US_POSIX"), QStringLiteral("UTC"));
    const std::optional<Date> date = reading.date(text);
    return date ? date : standard.date(text);
}
