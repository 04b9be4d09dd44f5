#include "SonveraShared/Settings/TitleFormat.h"

#include "Platform/Formats/DatePattern.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {

struct Placeholder {
    QStringView name;
    /// For a part of the date.
    const char16_t *pattern = nullptr;
};

/// Each before those that it begins with.
constexpr Placeholder placeholders[] = {{u"$"}, {u"yy", u"yy"}, {u"y", u"yyyy"}, {u"MMMM", u"MMMM"},
    {u"MMM", u"MMM"}, {u"M", u"MM"}, {u"h", u"hh"}, {u"H", u"HH"}, {u"a", u"a"}, {u"m", u"mm"}, {u"s", u"ss"},
    {u"EEEE", u"EEEE"}, {u"E", u"EEE"}, {u"d", u"dd"}, {u"N"}, {u"n"}, {u"c"}};

QString textFor(const Placeholder &placeholder, Date now) {
    if (placeholder.pattern)
        return DatePattern(QString::fromUtf16(placeholder.pattern)).text(now);
    switch (placeholder.name[0].unicode()) {
    case u'$':
        return u"$"_s;
    case u'N':
        return QString::number(UserDefaults::createdRecordingsDailyCount());
    case u'n':
        return QString::number(UserDefaults::createdRecordingsCount());
    default:
        // The running event of a calendar, which this system doesn't know.
        return {};
    }
}

} // namespace

QString titleFromFormat(const QString &format) {
    const Date now = Date::now();
    QString title;
    for (QStringView rest = format; !rest.isEmpty();) {
        const auto placeholder = std::find_if(std::begin(placeholders), std::end(placeholders),
            [&](const Placeholder &one) { return rest[0] == u'$' && rest.mid(1).startsWith(one.name); });
        const bool isFound = placeholder != std::end(placeholders);
        title += isFound ? textFor(*placeholder, now) : QString(rest[0]);
        rest = rest.mid(isFound ? 1 + placeholder->name.size() : 1);
    }
    return title;
}

bool countsMemos(QString format) {
    return format.remove(u"$$"_s).contains(u"$n"_s, Qt::CaseInsensitive);
}

bool tellsTime(QString format) {
    format.remove(u"$$"_s);
    return std::ranges::any_of(QStringList{u"$H"_s, u"$h"_s, u"$m"_s, u"$s"_s},
        [&](const QString &part) { return format.contains(part); });
}

QString defaultTitleFormat() {
    const QString format = UserDefaults::defaultRecordingTitle();
    return titleFromFormat(format).trimmed().isEmpty() ? u"$y-$M-$d $H:$m"_s : format;
}

QString defaultTitle() {
    return titleFromFormat(defaultTitleFormat());
}
