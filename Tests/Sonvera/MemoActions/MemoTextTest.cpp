/*
 * Checks the words for a memo's day, and the moment at which they stop being right, against a
 * clock that stands still.
 */
#include "Sonvera/MemoActions/MemoText.h"

#include "Platform/Kernel/MainLoop.h"

TEST(MemoText, NamesTheLatestDays) {
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));
    const auto at = [](int day, int hour) {
        return Date::fromDateTime(QDateTime(QDate(2026, 11, day), QTime(hour, 0)));
    };
    MainLoop::shared().useManualClock(at(15, 9));
    // It is the 15th, 9:00. "Yesterday" for the 14th holds until midnight of the 16th, the 13th
    // keeps its date for good, and the 18th becomes "Today" when it begins.
    const struct {
        Date date;
        QString text;
        /// When it changes.
        std::optional<Date> end;
    } cases[] = {
        {at(15, 23), u"Today"_s, at(16, 0)},
        {at(15, 0), u"Today"_s, at(16, 0)},
        {at(14, 23), u"Yesterday"_s, at(16, 0)},
        {at(13, 23), u"Nov 13, 2026"_s, {}},
        {at(18, 1), u"Nov 18, 2026"_s, at(18, 0)},
    };
    for (const auto &[date, text, end] : cases) {
        EXPECT_EQ(MemoText::day(date), text);
        EXPECT_EQ(MemoText::endOfDayText(date), end) << qPrintable(text);
    }
    MainLoop::shared().useSystemClock();
}
