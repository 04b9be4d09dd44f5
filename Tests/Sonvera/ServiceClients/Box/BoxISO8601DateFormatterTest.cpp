/*
 * Feeds texts to a date formatter, strictly and leniently, and compares what comes back as UTC
 * text; then checks the zone and range reported beside a date, and the texts written for one fixed
 * moment. Many of the texts leave out the year, month or day, and the formatter fills these in
 * from the main loop's clock. The fixture therefore stops that clock and sets the local zone, and
 * the expected values hold only for that moment and zone.
 */
#include "Sonvera/ServiceClients/Box/BoxISO8601DateFormatter.h"

#include "Platform/Kernel/MainLoop.h"

#include <gtest/gtest.h>

namespace {
// Leaves out fractions of a second, so 12:30:00.75 is expected as 12:30:00.
const QString pattern = u"yyyy-MM-dd HH:mm:ss"_s;

class BoxISO8601DateFormatterTest : public testing::Test {
protected:
    // A Thursday.
    BoxISO8601DateFormatterTest() {
        // Texts without a zone are read in local time, so the expected values need it to be UTC.
        qputenv("TZ", "UTC");
        // Supplies what a text leaves out: "T07:08" falls on 2026-05-14, "---28" in May 2026 and
        // "--0228" in 2026.
        MainLoop::shared().useManualClock(
            Date::fromDateTime(QDateTime({2026, 5, 14}, {12, 0}, QTimeZone::utc())));
    }
    // The main loop is shared by the whole process, so a clock left standing would reach the tests
    // that follow.
    ~BoxISO8601DateFormatterTest() override { MainLoop::shared().useSystemClock(); }

    static QString read(const BoxISO8601DateFormatter &formatter, const QString &text) {
        const auto date = formatter.dateFromString(text);
        return date ? date->toDateTime().toUTC().toString(pattern) : QString();
    }
};

TEST_F(BoxISO8601DateFormatterTest, ReadsAllForms) {
    // Lenient reading carries on where strict reading refuses: 2013 has 365 days, so "2013-366"
    // becomes 2014-01-01. Week dates can leave their year: week 53 of 2015 starts on Monday
    // 2015-12-28, so its day 7 is 2016-01-03.
    const struct {
        // A null pointer marks a text that is refused, since QString(nullptr) equals the empty
        // string that read() returns for no date.
        const char *text, *strictly, *leniently;
    } cases[] = {
        {"2013-02-28T12:30:00-08:00", "2013-02-28 20:30:00", "2013-02-28 20:30:00"},
        {"2013-02-28T12:30:00.75Z", "2013-02-28 12:30:00", "2013-02-28 12:30:00"},
        {"2013-02-28 12:30", "2013-02-28 12:30:00", "2013-02-28 12:30:00"},
        {"2013-02-28T12:30.5", "2013-02-28 12:30:30", "2013-02-28 12:30:30"},
        {"2013-02-28T12:30 +0130", "2013-02-28 12:30:00", "2013-02-28 11:00:00"},
        {"2013-02-28T24:00:00Z", "2013-03-01 00:00:00", "2013-03-01 00:00:00"},
        {"20130228T1230", "2013-02-28 12:00:00", "2013-02-28 12:00:00"},
        {" 2013-02-28", nullptr, "2013-02-28 00:00:00"},
        {"T07:08", "2026-05-14 07:08:00", "2026-05-14 07:08:00"},
        {"T", nullptr, nullptr},
        {"130228", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"2013-059", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"2013059", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"2013-366", nullptr, "2014-01-01 00:00:00"},
        {"2012-366", "2012-12-31 00:00:00", "2012-12-31 00:00:00"},
        {"2013-W09-4", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"2015-W53-7", "2016-01-03 00:00:00", "2016-01-03 00:00:00"},
        {"2013-W", nullptr, "2013-01-01 00:00:00"},
        {"2013-13", "2014-01-01 00:00:00", "2014-01-01 00:00:00"},
        {"2013", "2013-01-01 00:00:00", "2013-01-01 00:00:00"},
        {"13-02-28", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"13W094", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"13-059", "2013-02-28 00:00:00", "2013-02-28 00:00:00"},
        {"19", "1926-01-01 00:00:00", "1926-01-01 00:00:00"},
        {"-1302", "2013-02-01 00:00:00", "2013-02-01 00:00:00"},
        {"-13-02", "2013-02-01 00:00:00", "2013-02-01 00:00:00"},
        {"-3-02", nullptr, "2023-02-01 00:00:00"},
        {"-3-W09", "2023-02-27 00:00:00", "2023-01-01 00:00:00"},
        {"--0228", "2026-02-28 00:00:00", "2026-02-28 00:00:00"},
        {"--02-28", "2026-02-28 00:00:00", "2026-02-28 00:00:00"},
        {"---28", "2026-05-28 00:00:00", "2026-05-28 00:00:00"},
        {"-059", "2026-02-28 00:00:00", "2026-02-28 00:00:00"},
        {"-W09", "2026-02-23 00:00:00", "2026-02-23 00:00:00"},
        {"-W-4", "2026-01-01 00:00:00", "2026-01-01 00:00:00"},
        {"--W-4", nullptr, "2026-01-01 00:00:00"},
        {"20130", nullptr, nullptr},
        {"yesterday", nullptr, nullptr},
        {"", nullptr, nullptr},
        {"99999999999999999999", nullptr, nullptr},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(read({.parsesStrictly = true}, c.text), QString(c.strictly)) << c.text;
        EXPECT_EQ(read({}, c.text), QString(c.leniently)) << c.text;
    }
    // With this separator, the dots divide hours, minutes and seconds, while in "12:30.5" above
    // the dot starts a fraction of a minute.
    const BoxISO8601DateFormatter dotted = {.timeSeparator = u'.'};
    EXPECT_EQ(read(dotted, "2013-02-28T12.30.15"), "2013-02-28 12:30:15");
}

TEST_F(BoxISO8601DateFormatterTest, TellsWhatItHasReadAndOfWhichZone) {
    std::optional<QTimeZone> zone;
    BoxISO8601DateFormatter::Range range;
    const BoxISO8601DateFormatter formatter;
    ASSERT_TRUE(formatter.dateFromString("  2013-02-28T12:30-0330 or so", &zone, &range));
    // Three and a half hours west: -(3 * 3600 + 30 * 60) = -12600.
    EXPECT_EQ(zone->offsetFromUtc(QDateTime::currentDateTime()), -12600);
    // The range skips the two spaces in front and ends before " or so": 10 characters of date, the
    // T, 5 of time and 5 of zone make 21.
    EXPECT_EQ(range.location, 2);
    EXPECT_EQ(range.length, 21);
    ASSERT_TRUE(formatter.dateFromString("2013-02-28", &zone));
    // The zone of the call before was still in the variable, so a text without one has to clear
    // it.
    EXPECT_FALSE(zone);
    EXPECT_FALSE(formatter.dateFromString("x", &zone, &range));
    EXPECT_EQ(range.location, -1);
}

TEST_F(BoxISO8601DateFormatterTest, WritesDates) {
    using Formatter = BoxISO8601DateFormatter;
    // Offsets move this moment before it is written: 50000 seconds are 13:53:20, which takes 12:30
    // past midnight to 2013-03-01.
    const Date date = Date::fromDateTime(QDateTime({2013, 2, 28}, {12, 30}, QTimeZone::utc()));
    const struct {
        Formatter formatter;
        int offsetSeconds;
        const char *text;
    } cases[] = {
        {{.includeTime = true}, 0, "2013-02-28T12:30:00Z"},
        {{.includeTime = true}, -12600, "2013-02-28T09:00:00-0330"},
        {{.includeTime = true, .timeSeparator = u'.'}, 19800, "2013-02-28T18.00.00+0530"},
        {{}, 50000, "2013-03-01"},
        {{.format = Formatter::Format::Ordinal}, 0, "2013-059"},
        {{.format = Formatter::Format::Week}, 0, "2013-W09-04"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.formatter.stringFromDate(date, QTimeZone(c.offsetSeconds)), c.text);
}
} // namespace
