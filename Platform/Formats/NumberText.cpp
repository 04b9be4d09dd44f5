#include "Platform/Formats/NumberText.h"

#include "Platform/Formats/UserLocale.h"

#include <unicode/measfmt.h>
#include <unicode/measunit.h>
#include <unicode/measure.h>
#include <unicode/unum.h>

#include <array>
#include <cmath>
#include <map>
#include <mutex>
#include <vector>

namespace {
struct Unit {
    double seconds;
    icu::MeasureUnit *(*create)(UErrorCode &);
};
constexpr double day = 86400;
const Unit units[] = {
    {365 * day, icu::MeasureUnit::createYear},
    {30 * day, icu::MeasureUnit::createMonth},
    {7 * day, icu::MeasureUnit::createWeek},
    {day, icu::MeasureUnit::createDay},
    {3600, icu::MeasureUnit::createHour},
    {60, icu::MeasureUnit::createMinute},
    {1, icu::MeasureUnit::createSecond},
};

// The length of the smallest unit that is shown.
double finestUnit(double seconds, int maximumUnits) {
    for (const Unit &unit : units)
        if (seconds >= unit.seconds) {
            if (--maximumUnits == 0)
                return unit.seconds;
            seconds = std::fmod(seconds, unit.seconds);
        }
    return 1;
}
} // namespace

QString NumberText::decimal(double value, int minimumFractionDigits, int maximumFractionDigits,
    bool withGrouping, const QString &locale) {
    // Making a formatter takes longer than a list of files has time for.
    static std::mutex mutex;
    static auto &formatters = *new std::map<std::tuple<QByteArray, int, int, bool>, UNumberFormat *>;
    const QByteArray name = localeForIcu(locale);
    const std::lock_guard lock(mutex);
    UErrorCode status = U_ZERO_ERROR;
    UNumberFormat *&formatter =
        formatters[{name, minimumFractionDigits, maximumFractionDigits, withGrouping}];
    if (!formatter) {
        formatter = unum_open(UNUM_DECIMAL, nullptr, 0, name.constData(), nullptr, &status);
        if (U_FAILURE(status))
            return QString::number(value, 'f', maximumFractionDigits);
        unum_setAttribute(formatter, UNUM_MIN_FRACTION_DIGITS, minimumFractionDigits);
        unum_setAttribute(formatter, UNUM_MAX_FRACTION_DIGITS, maximumFractionDigits);
        unum_setAttribute(formatter, UNUM_MIN_INTEGER_DIGITS, 1);
        unum_setAttribute(formatter, UNUM_GROUPING_USED, withGrouping);
        unum_setAttribute(formatter, UNUM_ROUNDING_MODE, UNUM_ROUND_HALFEVEN);
    }
    std::array<UChar, 512> text;
    const int32_t size =
        unum_formatDouble(formatter, value, text.data(), int32_t(text.size()), nullptr, &status);
    return QString::fromUtf16(text.data(), U_SUCCESS(status) ? size : 0);
}

QString NumberText::duration(double seconds, int maximumUnits, const QString &locale) {
    double rest = std::isfinite(seconds) ? std::round(std::fabs(seconds)) : 0;
    const double finest = finestUnit(rest, maximumUnits);
    rest = std::round(rest / finest) * finest;
    UErrorCode status = U_ZERO_ERROR;
    std::vector<icu::Measure> measures;
    for (const Unit &unit : units) {
        const double count = std::floor(rest / unit.seconds);
        rest -= count * unit.seconds;
        if (count > 0 || (unit.seconds == 1 && measures.empty()))
            measures.emplace_back(icu::Formattable(count), unit.create(status), status);
        if (int(measures.size()) == maximumUnits)
            break;
    }
    const icu::MeasureFormat formatter(
        icu::Locale(localeForIcu(locale.isEmpty() ? textLanguage() : locale).constData()),
        UMEASFMT_WIDTH_WIDE, status);
    icu::UnicodeString text;
    icu::FieldPosition position(icu::FieldPosition::DONT_CARE);
    if (U_SUCCESS(status))
        formatter.formatMeasures(measures.data(), int32_t(measures.size()), text, position, status);
    return QString::fromUtf16(text.getBuffer(), U_SUCCESS(status) ? text.length() : 0);
}

QString NumberText::playingTime(double seconds) {
    const qint64 whole = seconds > 0 && seconds < 1e15 ? qint64(seconds) : 0;
    const qint64 hours = whole / 3600, minutes = whole / 60 % 60;
    return hours > 0 ? QString::asprintf("%lld:%02lld:%02lld", hours, minutes, whole % 60)
                     : QString::asprintf("%lld:%02lld", minutes, whole % 60);
}
