/*
 * Reads moments from ISO 8601 texts and writes them. Reader goes through the UTF-8 bytes: read()
 * counts the leading hyphens and the digits of the first number, readDate() picks the form by
 * these counts, and readTime() and readZone() take what follows. dateComponentsFromString() hands
 * out the parts as they were read; dateFromString() goes on from them to a moment and carries what
 * runs over. Text after the moment is ignored, and the range tells where reading stopped.
 */
#include "Sonvera/ServiceClients/Box/BoxISO8601DateFormatter.h"

#include "Platform/Kernel/Exception.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {
/// Numbers stay so small that no sum of them runs over.
constexpr int largestNumber = 100'000'000;

/// Reads one text. What it reads of a date stands in `result`.
class Reader {
public:
    Reader(const QByteArray &text, bool isStrict, QChar separator)
        : m_text(text)
        , m_isStrict(isStrict)
        , m_separator(isStrict ? u':' : separator) {}

    BoxDateComponents result;
    std::optional<QTimeZone> zone;

    bool read() {
        if (!m_isStrict)
            while (isBlank())
                ++m_place;
        m_begin = m_place;
        if (m_place == m_text.size() || isBlank())
            return false;
        if (take('T')) {
            const QDate day = today();
            result = {day.year(), day.month(), day.day()};
            return isDigit() && readTime();
        }
        int hyphens = 0;
        while (take('-'))
            ++hyphens;
        // "2010-02-17" begins with no hyphen and four digits, "--02-17" with two hyphens and two
        // digits: this tells the forms apart.
        const Number number = readNumber();
        if (!readDate(hyphens, number))
            return false;
        const qsizetype dateEnd = m_place;
        // A "T", one blank or nothing may stand before the time. If no digit follows, the place
        // goes back, so that a "T" or blank of other text isn't counted into the range.
        if (!take('T') && isBlank())
            ++m_place;
        if (isDigit())
            return readTime();
        m_place = dateEnd;
        return true;
    }
    BoxISO8601DateFormatter::Range range() const { return {m_begin, m_place - m_begin}; }

private:
    // Digits are counted apart from the value, as the length decides the form: after a year, "048"
    // is a day of the year and "04" a month.
    struct Number {
        int value = 0;
        int digits = 0;
    };

    char next(qsizetype distance = 0) const {
        return m_place + distance < m_text.size() ? m_text.at(m_place + distance) : '\0';
    }
    bool isDigit(qsizetype distance = 0) const { return next(distance) >= '0' && next(distance) <= '9'; }
    bool isBlank() const { return next() == ' ' || (next() >= '\t' && next() <= '\r'); }
    bool take(char character) {
        // next() gives '\0' past the end, so without this check a NUL would be found there and the
        // place would run out of the text.
        if (m_place >= m_text.size() || next() != character)
            return false;
        ++m_place;
        return true;
    }
    bool takeSeparator() {
        // The text is read by bytes, and only characters below 128 are a single byte in UTF-8.
        return m_separator.unicode() < 128 && take(static_cast<char>(m_separator.unicode()));
    }

    Number readNumber(int mostDigits = std::numeric_limits<int>::max()) {
        Number number;
        // Computed in 64 bits and held at the limit, so that a digit run of any length fits an
        // int. Eight digits, the longest date form, are still below the limit and stay exact.
        for (; isDigit() && number.digits < mostDigits; ++m_place, ++number.digits)
            number.value = std::min(number.value * 10LL + (next() - '0'), 1LL * largestNumber);
        return number;
    }
    /// With a fraction, if there is one.
    double readDecimal() {
        const qsizetype begin = m_place;
        readNumber();
        if (next() == '.' || next() == ',') {
            ++m_place;
            readNumber();
        }
        return std::min<double>(
            m_text.mid(begin, m_place - begin).replace(',', '.').toDouble(), largestNumber);
    }
    /// What may follow after a "-".
    int readNext(int otherwise, int mostDigits = std::numeric_limits<int>::max()) {
        take('-');
        const Number number = readNumber(mostDigits);
        return number.digits > 0 ? number.value : otherwise;
    }

    /// Only for short forms: finding it takes longer than reading a whole date.
    static QDate today() { return Date::now().toDateTime().date(); }
    static int century() { return today().year() / 100 * 100; }
    static int decade() { return today().year() / 10 * 10; }

    bool setDate(int year, int month, int day) {
        result = {year, month, day};
        return true;
    }
    // Without a month, the day counts from January 1: day 48 is February 17.
    bool setDay(int year, int day, bool isLimited) {
        result = {year, {}, day};
        return !isLimited || !m_isStrict || day <= (QDate::isLeapYear(year) ? 366 : 365);
    }
    bool setWeek(int year, int week, int weekday) {
        // The first week is the one with the fourth of January.
        const QDate first(year, 1, 4);
        // The day of the year on which week 1 begins. January 4 of 2010 is a Monday, so this is 4,
        // and weekday 1 of week 2 is day 4 + 7 = 11. In 2015 it is a Sunday, which gives 4 - 6 =
        // -2, December 29 of 2014; days below 1 must therefore pass.
        const qint64 monday = QDate(year, 1, 1).daysTo(first) + 1 - (first.dayOfWeek() - 1);
        return setDay(year, static_cast<int>(monday + 7LL * (week - 1) + weekday - 1), false);
    }
    /// What follows the "W".
    bool readWeek(int year) {
        const Number week = readNumber(2);
        if (week.digits == 0)
            return !m_isStrict && setDate(year, 1, 1);
        // At most two digits, as stringFromDate() puts the time right after the weekday:
        // "2010-W02-0113:45:00" is weekday 1 at 13:45.
        return setWeek(year, week.value, readNext(1, 2));
    }

    bool readDate(int hyphens, Number number) {
        const int value = number.value;
        const bool isTwo = number.digits == 2 || (number.digits == 1 && !m_isStrict);
        // "20100217" and "100217" are a February 17, the latter in this century; "2010048" is day
        // 48 of 2010.
        if (hyphens == 0)
            switch (number.digits) {
            case 8:
                return setDate(value / 10000, value / 100 % 100, value % 100);
            case 7:
                return setDay(value / 1000, value % 1000, true);
            case 6:
                return setDate(century() + value / 10000, value / 100 % 100, value % 100);
            case 4:
                return readAfterYear(value);
            default:
                return isTwo && readAfterShortYear(value);
            }
        if (number.digits == 0)
            return take('W') && readWeekOfThisYear(hyphens);
        // "-1002" is February of the tenth year of this century, while "--0217" is February 17 of
        // this year.
        if (number.digits == 4 && hyphens == 1) {
            const int day = readNext(1);
            return setDate(century() + value / 100, value % 100, day);
        }
        if (number.digits == 4 && hyphens == 2)
            return setDate(today().year(), value / 100, value % 100);
        if (number.digits == 3 && (m_isStrict || hyphens <= 2))
            return setDay(today().year(), value, true);
        if (number.digits == 1 && hyphens == 1 && m_isStrict) {
            take('-');
            return take('W') && readWeek(decade() + value);
        }
        // Two digits count from the century and one from the decade: in the 2020s, "-10-02" is
        // February 2010 and "-4-02" February 2024.
        if (isTwo && hyphens == 1)
            return setDate((number.digits == 1 ? decade() : century()) + value, readNext(1, 2), 1);
        if (number.digits == 2 && hyphens == 2)
            return setDate(today().year(), value, readNext(1, 2));
        return number.digits == 2 && hyphens == 3 && setDate(today().year(), today().month(), value);
    }

    bool readAfterYear(int year) {
        take('-');
        if (take('W'))
            return readWeek(year);
        // After "2010-", "02-17" and "0217" are month and day, and "048" is a day of the year. A
        // single digit fits no form and fails.
        const Number number = readNumber();
        switch (number.digits) {
        case 0:
            return setDate(year, 1, 1);
        case 2:
            return setDate(year, number.value, readNext(1));
        case 3:
            return setDay(year, number.value, true);
        case 4:
            return setDate(year, number.value / 100, number.value % 100);
        default:
            return false;
        }
    }

    // Alone, two digits are a century: "19" becomes 1900 plus the last two digits of today's year.
    // Before a hyphen and more digits, or a "W", they are a year of this century, as in
    // "10-02-17".
    bool readAfterShortYear(int number) {
        const int year = century() + number;
        const qsizetype end = m_place;
        const bool hasHyphen = take('-');
        if (take('W'))
            return readWeek(year);
        if (!hasHyphen || !isDigit()) {
            m_place = end;
            return setDate(number * 100 + today().year() % 100, 1, 1);
        }
        const Number rest = readNumber(4);
        if (rest.digits == 4)
            return setDate(year, rest.value / 100, rest.value % 100);
        if (rest.digits == 3)
            return setDay(year, rest.value, false);
        return (rest.digits == 2 || !m_isStrict) && setDate(year, rest.value, readNext(1, 2));
    }

    bool readWeekOfThisYear(int hyphens) {
        const int year = today().year();
        if (next() != '-')
            return hyphens == 1 && readWeek(year);
        ++m_place;
        const Number weekday = readNumber(2);
        return weekday.digits > 0 && (hyphens == 1 || (hyphens == 2 && !m_isStrict)) &&
               setWeek(year, 1, weekday.value);
    }

    bool readTime() {
        result.hour = readNumber(2).value;
        if (takeSeparator()) {
            // With these, a fraction would look like the next number.
            if (m_separator == u',' || m_separator == u'.') {
                result.minute = readNumber(2).value;
                if (takeSeparator())
                    result.second = readNumber(2).value;
            } else {
                const double minutes = readDecimal();
                // A fraction of a minute becomes seconds, so "13:45.5" is 13:45:30, and no seconds
                // are looked for after it.
                const double fraction = minutes - std::floor(minutes);
                result.minute = static_cast<int>(minutes);
                if (fraction > std::numeric_limits<double>::epsilon())
                    result.second = static_cast<int>(fraction * 60);
                else if (takeSeparator())
                    result.second = static_cast<int>(readDecimal());
            }
        }
        // readZone() leaves the place alone when it finds no zone, so going back gives up just the
        // blank.
        const qsizetype end = m_place;
        if (!m_isStrict && isBlank())
            ++m_place;
        if (!readZone())
            m_place = end;
        return true;
    }

    bool readZone() {
        if (take('Z')) {
            zone = QTimeZone::utc();
            return true;
        }
        const bool isWest = next() == '-';
        // Looks at the digit before taking the sign, so that the hyphen in "13:45 - 14:00" isn't
        // taken for a zone.
        if ((!isWest && next() != '+') || !isDigit(1))
            return false;
        ++m_place;
        const int hours = readNumber(2).value;
        takeSeparator();
        // "+0530" and "+05:30" both give 5 * 3600 + 30 * 60 = 19800.
        const int seconds = hours * 3600 + readNumber(2).value * 60;
        zone = QTimeZone(isWest ? -seconds : seconds);
        return true;
    }

    const QByteArray m_text;
    const bool m_isStrict;
    const QChar m_separator;
    qsizetype m_begin = 0, m_place = 0;
};

/// "+0530"
QString offsetText(int seconds) {
    const int minutes = std::abs(seconds) / 60;
    return u"%1%2%3"_s.arg(QChar(seconds < 0 ? u'-' : u'+'))
        .arg(minutes / 60, 2, 10, QChar(u'0'))
        .arg(minutes % 60, 2, 10, QChar(u'0'));
}
} // namespace

std::optional<BoxDateComponents> BoxISO8601DateFormatter::dateComponentsFromString(
    const QString &text, std::optional<QTimeZone> *timeZone, Range *range) const {
    if (!parsesStrictly && timeSeparator.isNull())
        assertionFailure(u"Time separator must not be NUL."_s);
    Reader reader(text.toUtf8(), parsesStrictly, timeSeparator);
    const bool isRead = reader.read();
    // Both are reset when reading fails, so that the caller gets nothing half read or left from
    // before.
    if (timeZone)
        *timeZone = isRead ? reader.zone : std::nullopt;
    if (range)
        *range = isRead ? reader.range() : Range();
    return isRead ? std::optional(reader.result) : std::nullopt;
}

std::optional<Date> BoxISO8601DateFormatter::dateFromString(
    const QString &text, std::optional<QTimeZone> *timeZone, Range *range) const {
    std::optional<QTimeZone> zone;
    const auto parts = dateComponentsFromString(text, &zone, range);
    if (timeZone)
        *timeZone = zone;
    if (!parts)
        return std::nullopt;
    constexpr int secondsOfDay = 86400;
    const qint64 seconds = parts->hour * 3600LL + parts->minute * 60LL + parts->second;
    // Months are added to a January 1, as every month has a first day and addMonths() then
    // shortens nothing. A time beyond the day is carried: "24:00" is 86400 seconds, which gives
    // one more day and 0:00.
    const QDate day = QDate(parts->year, 1, 1)
                          .addMonths(parts->month.value_or(1) - 1)
                          .addDays(parts->day - 1 + seconds / secondsOfDay);
    const QDateTime moment(day,
        QTime::fromMSecsSinceStartOfDay(static_cast<int>(seconds % secondsOfDay) * 1000),
        zone.value_or(QTimeZone::systemTimeZone()));
    // Parts that were read may still make no moment, such as year 0, which QDate doesn't have, or
    // an offset that is too large for QTimeZone. The zone and range have been handed out by then.
    return moment.isValid() ? std::optional(Date::fromDateTime(moment)) : std::nullopt;
}

QString BoxISO8601DateFormatter::stringFromDate(const Date &date, const QTimeZone &timeZone) const {
    const QDateTime moment = date.toDateTime().toTimeZone(timeZone);
    const QDate day = moment.date();
    const auto digits = [](int number, int count) { return u"%1"_s.arg(number, count, 10, QChar(u'0')); };
    QString text;
    if (format == Format::Calendar) {
        text = day.toString(u"yyyy-MM-dd"_s);
    } else if (format == Format::Ordinal) {
        text = digits(day.year(), 4) + u'-' + digits(day.dayOfYear(), 3);
    } else {
        int year = 0;
        // The year of the week may differ from the date's: December 29 of 2014 lies in week 1 of
        // 2015.
        const int week = day.weekNumber(&year);
        text = u"%1-W%2-%3"_s.arg(year).arg(digits(week, 2), digits(day.dayOfWeek(), 2));
    }
    if (!includeTime)
        return text;
    const int offset = moment.offsetFromUtc();
    const QString time = moment.time().toString(u"HH:mm:ss"_s).replace(u':', timeSeparator);
    // The week form has no "T" and writes UTC as "+0000", not "Z".
    if (format == Format::Week)
        return text + time + offsetText(offset);
    return text + u'T' + time + (std::abs(offset) < 60 ? u"Z"_s : offsetText(offset));
}
