#include "Platform/Formats/HttpDate.h"

#include "Platform/Formats/DatePattern.h"

#include <cmath>

namespace {
DatePattern pattern(const char *zone) {
    return DatePattern(
        u"EEE', 'dd' 'MMM' 'yyyy' 'HH:mm:ss' "_s + QString::fromLatin1(zone), u"en_US_POSIX"_s, u"UTC"_s);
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
    const QDateTime usual = text.endsWith(u" GMT")
                                ? QDateTime::fromString(text.chopped(3) + u"+0000"_s, Qt::RFC2822Date)
                            : text.endsWith(u'Z') ? QDateTime::fromString(text, Qt::ISODate)
                                                  : QDateTime();
    if (usual.isValid())
        return Date::fromDateTime(usual);
    static const DatePattern reading = pattern("'zzz");
    static const DatePattern standard(u"yyyy-MM-dd'T'HH:mm:ssZ"_s, u"en_US_POSIX"_s, u"UTC"_s);
    const std::optional<Date> date = reading.date(text);
    return date ? date : standard.date(text);
}
