#include "Platform/Formats/DatePattern.h"

#include "Platform/Formats/UserLocale.h"

#include <QTimeZone>

#include <unicode/ucal.h>
#include <unicode/udat.h>
#include <unicode/udatpg.h>

#include <cmath>
#include <mutex>

struct DatePattern::Private {
    ~Private() { udat_close(formatter); }

    // The formatter, set to the zone of now. Called with the lock held.
    UDateFormat *current() {
        if (followsDevice)
            if (const QByteArray id = QTimeZone::systemTimeZoneId(); id != deviceZone) {
                deviceZone = id;
                UErrorCode status = U_ZERO_ERROR;
                const QString name = QString::fromLatin1(id);
                UCalendar *calendar = ucal_clone(udat_getCalendar(formatter), &status);
                ucal_setTimeZone(
                    calendar, reinterpret_cast<const UChar *>(name.utf16()), int32_t(name.size()), &status);
                if (U_SUCCESS(status))
                    udat_setCalendar(formatter, calendar);
                ucal_close(calendar);
            }
        return formatter;
    }

    std::mutex lock;
    UDateFormat *formatter = nullptr;
    QByteArray deviceZone;
    QString pattern;
    bool followsDevice = false;
    bool hasFineFractions = false;
};

namespace {
const UChar *characters(const QString &text) {
    return reinterpret_cast<const UChar *>(text.utf16());
}

/// The desktop may write dates in another way than texts. Empty where it doesn't.
QString localeOfDates() {
    // Such as "en_GB.UTF-8".
    return qEnvironmentVariableIsEmpty("LC_ALL") ? qEnvironmentVariable("LC_TIME").section(u'.', 0, 0)
                                                 : QString();
}

constexpr UDateFormatStyle styles[] = {UDAT_NONE, UDAT_SHORT, UDAT_MEDIUM, UDAT_LONG, UDAT_FULL};

// ICU knows milliseconds only; longer fractions are written into the pattern as fixed digits.
QString withFractions(const QString &pattern, double seconds) {
    QString result;
    bool quoted = false;
    for (qsizetype place = 0; place < pattern.size();) {
        if (pattern[place] == u'\'')
            quoted = !quoted;
        qsizetype end = place;
        while (!quoted && end < pattern.size() && pattern[end] == u'S')
            ++end;
        if (end - place <= 3) {
            end = std::max(end, place + 1);
            result += QStringView(pattern).mid(place, end - place);
        } else {
            const double micro = std::min(std::floor((seconds - std::floor(seconds)) * 1e6 + 0.01), 999999.0);
            result +=
                QString::number(qint64(micro)).rightJustified(6, u'0').leftJustified(end - place, u'0', true);
        }
        place = end;
    }
    return result;
}
} // namespace

DatePattern::DatePattern(const QString &pattern, const QString &locale, const QString &timeZone)
    : DatePattern(styled(Style::None, Style::None, locale, timeZone)) {
    d->pattern = pattern;
    d->hasFineFractions = pattern.contains(u"SSSS");
    udat_applyPattern(d->formatter, false, characters(pattern), int32_t(pattern.size()));
}

DatePattern DatePattern::styled(Style date, Style time, const QString &locale, const QString &timeZone) {
    auto d = std::make_shared<Private>();
    d->followsDevice = timeZone.isEmpty();
    UErrorCode status = U_ZERO_ERROR;
    const QString zone = d->followsDevice ? u"UTC"_s : timeZone;
    const bool isPattern = date == Style::None && time == Style::None;
    d->formatter =
        udat_open(isPattern ? UDAT_PATTERN : styles[int(time)], isPattern ? UDAT_PATTERN : styles[int(date)],
            localeForIcu(locale.isEmpty() && !isPattern ? localeOfDates() : locale).constData(),
            characters(zone), int32_t(zone.size()), u"", 0, &status);
    udat_setLenient(d->formatter, false);
    return DatePattern(std::move(d));
}

DatePattern DatePattern::monthAndDay() {
    DatePattern result = styled(Style::Medium, Style::None);
    UErrorCode status = U_ZERO_ERROR;
    UDateTimePatternGenerator *generator = udatpg_open(localeForIcu(localeOfDates()).constData(), &status);
    UChar pattern[64];
    const int32_t size =
        udatpg_getBestPattern(generator, u"MMMd", 4, pattern, int32_t(std::size(pattern)), &status);
    udatpg_close(generator);
    if (U_SUCCESS(status))
        udat_applyPattern(result.d->formatter, false, pattern, size);
    return result;
}

QCalendar DatePattern::calendar() {
    const DatePattern pattern = styled(Style::Medium, Style::None);
    UErrorCode status = U_ZERO_ERROR;
    const char *type = ucal_getType(udat_getCalendar(pattern.d->formatter), &status);
    return QCalendar(U_SUCCESS(status) && qstrcmp(type, "persian") == 0 ? QCalendar::System::Jalali
                                                                        : QCalendar::System::Gregorian);
}

QString DatePattern::text(Date date) const {
    if (!std::isfinite(date.secondsSince2001()))
        return {};
    const std::lock_guard guard(d->lock);
    UDateFormat *formatter = d->current();
    if (d->hasFineFractions) {
        const QString pattern = withFractions(d->pattern, date.secondsSince2001());
        udat_applyPattern(formatter, false, characters(pattern), int32_t(pattern.size()));
    }
    const UDate milliseconds = std::floor(date.secondsSince1970() * 1000.0 + 0.001);
    QString result(128, Qt::Uninitialized);
    for (;;) {
        UErrorCode status = U_ZERO_ERROR;
        const int32_t size = udat_format(formatter, milliseconds, reinterpret_cast<UChar *>(result.data()),
            int32_t(result.size()), nullptr, &status);
        const bool fits = size <= result.size();
        result.resize(U_SUCCESS(status) || !fits ? size : 0);
        if (fits)
            return result;
    }
}

std::optional<Date> DatePattern::date(const QString &text) const {
    const std::lock_guard guard(d->lock);
    UDateFormat *formatter = d->current();
    if (d->hasFineFractions)
        udat_applyPattern(formatter, false, characters(d->pattern), int32_t(d->pattern.size()));
    UErrorCode status = U_ZERO_ERROR;
    int32_t end = 0;
    const UDate milliseconds = udat_parse(formatter, characters(text), int32_t(text.size()), &end, &status);
    if (U_FAILURE(status) || end != text.size())
        return {};
    return Date::since1970(milliseconds / 1000.0);
}
