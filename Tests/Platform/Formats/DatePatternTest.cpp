#include "Platform/Formats/DatePattern.h"
#include "Platform/Formats/NumberText.h"

#include <gtest/gtest.h>

namespace {
const QString posix = u"en_US_POSIX"_s, utc = u"UTC"_s;
}

TEST(DatePattern, WritesAndReads) {
    const Date date(776262896.123456); // 2025-08-07 12:34:56 UTC
    const DatePattern log(u"yyyy-MM-dd' 'HH:mm:ss.SSSSSS"_s, posix, utc);
    EXPECT_EQ(log.text(date), u"2025-08-07 12:34:56.123456");
    EXPECT_NEAR(log.date(u"2025-08-07 12:34:56.123000"_s)->secondsSince(date), -0.000456, 1e-6);
    EXPECT_EQ(log.text(Date(-0.5)), u"2000-12-31 23:59:59.500000");

    const DatePattern header(u"EEE,' 'dd' 'MMM' 'yyyy' 'HH:mm:ss' GMT'"_s, posix, utc);
    EXPECT_EQ(header.text(date), u"Thu, 07 Aug 2025 12:34:56 GMT");
    EXPECT_EQ(header.date(header.text(date)), Date(776262896));
    EXPECT_FALSE(header.date(u"Thu, 32 Aug 2025 12:34:56 GMT"_s));
    EXPECT_FALSE(header.date(u"Thu, 07 Aug 2025 12:34:56 GMT!"_s));

    EXPECT_EQ(
        DatePattern(u"yyyy-DDD HH 'o''clock'"_s, posix, u"GMT+01:30"_s).text(date), u"2025-219 14 o'clock");
}

TEST(DatePattern, FollowsTheDevicesTimeZone) {
    const DatePattern hour(u"HH"_s, posix);
    const auto hourIn = [&](const char *zone) {
        qputenv("TZ", zone);
        return hour.text(Date(0));
    };
    EXPECT_EQ(hourIn("Asia/Tokyo"), u"09");
    EXPECT_EQ(hourIn("UTC"), u"00");
}

TEST(DatePattern, StylesSpeakTheLanguage) {
    using Style = DatePattern::Style;
    EXPECT_EQ(DatePattern::styled(Style::Medium, Style::Short, u"de_DE"_s, utc).text(Date(0)),
        u"01.01.2001, 00:00");
    EXPECT_EQ(DatePattern::styled(Style::None, Style::Short, u"en_GB"_s, utc).text(Date(0)), u"00:00");
    EXPECT_EQ(
        DatePattern::styled(Style::Long, Style::None, u"en_US"_s, utc).text(Date(0)), u"January 1, 2001");

    const QByteArray before = qgetenv("LC_TIME"), all = qgetenv("LC_ALL");
    qunsetenv("LC_ALL");
    qputenv("LC_TIME", "de_DE.UTF-8");
    EXPECT_EQ(DatePattern::styled(Style::Medium, Style::None, {}, utc).text(Date(0)), u"01.01.2001")
        << "as the desktop writes dates, whatever its language";
    qputenv("LC_TIME", before);
    qputenv("LC_ALL", all);
}

TEST(NumberText, NumbersAndLengthsOfTime) {
    const QString german = u"de_DE"_s, english = u"en_US"_s;
    EXPECT_EQ(NumberText::decimal(1234.25, 0, 1, false, german), u"1234,2");
    EXPECT_EQ(NumberText::decimal(1234.5, 2, 2, true, german), u"1.234,50");
    EXPECT_EQ(NumberText::decimal(2.5, 0, 0, false, english), u"2");
    EXPECT_EQ(NumberText::duration(3600, 1, english), u"1 hour");
    EXPECT_EQ(NumberText::duration(3725, 7, english), u"1 hour, 2 minutes, 5 seconds");
    EXPECT_EQ(NumberText::duration(7199, 2, english), u"2 hours");
    EXPECT_EQ(NumberText::duration(0, 7, german), u"0 Sekunden");
    EXPECT_EQ(NumberText::duration(604800, 1, english), u"1 week");
}
