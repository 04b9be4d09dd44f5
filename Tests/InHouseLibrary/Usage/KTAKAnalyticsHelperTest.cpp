// Labels: threads
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"

#include "InHouseLibrary/Usage/KTAKMatomoTracker.h"
#include "InHouseLibrary/Usage/KTAKMixpanelHelper.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/Mailbox.h"
#include "Tests/Support/QtPrinters.h"

#include <QJsonDocument>
#include <QUrlQuery>

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
// Both trackers are shared objects that outlive a test, so the fixture brings them to a known
// state first: a manual clock, an active application, a fixed first run and mailboxes as servers.
// Tests log through the static helper and then read what arrived with reports().
class AnalyticsTest : public testing::Test {
protected:
    AnalyticsTest() {
        MainLoop::shared().useManualClock();
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        Defaults::standard().set(u"FirstRunDate"_s, QVariant::fromValue(firstRun));
        KTAKMatomoTracker::sharedTracker()->setSiteId(
            u"7"_s, Url::fromString(matomo().address() + "/matomo.php"));
        KTAKMixpanelHelper::sharedHelper()->setToken(u"token"_s, Url::fromString(mixpanel().address()));
        KTAKAnalyticsHelper::startAnalytics();
    }
    // The switch is shared by the whole process, so a test that turns it off must not leave it off
    // for the next one.
    ~AnalyticsTest() override { KTAKAnalyticsHelper::setEnabled(true); }

    /// What was reported until now, as "name=value" pairs in an order of their own.
    QStringList reports(const QStringList &names) {
        // Going to the background is what makes both trackers send, so calling this also ends the
        // session.
        AppLifecycle::shared()->setState(AppLifecycle::State::Background);
        QStringList reports;
        const auto sent = QJsonDocument::fromJson(matomo().next().body)[u"requests"].toVariant().toList();
        for (const QVariant &request : sent) {
            const QUrlQuery query(request.toString().mid(1));
            QStringList values;
            // A name that the request lacks is left out without a gap, while an empty value still
            // adds its separator. So "Audio|Play|" means an empty e_n and no e_v.
            for (const QString &name : names)
                if (query.hasQueryItem(name))
                    values << query.queryItemValue(name, QUrl::FullyDecoded);
            reports << values.join(u'|');
        }
        // Taken even by tests that don't look at it, or the message would stay in the static
        // mailbox for the next test.
        events = QJsonDocument::fromJson(mixpanel().next().body).toVariant().toList();
        return reports;
    }

    /// They are given their servers once.
    static Mailbox &matomo() {
        static Mailbox mailbox;
        return mailbox;
    }
    static Mailbox &mixpanel() {
        static Mailbox mailbox;
        return mailbox;
    }

    // 22.5 days before the clock's start at 700000000. Divided by 7 that's 3.2, which is told as
    // week 3.
    const Date firstRun{700000000 - 22.5 * 24 * 60 * 60};
    QVariantList events;
};
} // namespace

TEST_F(AnalyticsTest, AnEventReachesBothTrackers) {
    using Helper = KTAKAnalyticsHelper;
    const QVariantMap two{{u"a"_s, u"1 & 1"_s}, {u"b"_s, 2}};
    Helper::logEvent(u"Audio/Play"_s);
    Helper::logEvent(u"Data/Vacuum"_s,
        {.timeSince = Date::now().addingSeconds(-2.5), .handling = KTAKAnalyticsHelperParameterHandlingTime});
    // Repeating makes one Matomo request for a and one for b, but a single Mixpanel event. That's
    // why ten reports stand against nine events below.
    Helper::logEvent(
        u"Two"_s, {.parameters = two, .handling = KTAKAnalyticsHelperParameterHandlingRepeatEvent});
    Helper::logEvent(
        u"Two/All"_s, {.parameters = two, .handling = KTAKAnalyticsHelperParameterHandlingMerge});
    // A handling that is a parameter's own name puts that parameter's value, 1 & 1, into e_n.
    Helper::logEvent(u"Two/One"_s, {.parameters = two, .handling = u"a"_s});
    Helper::logEvent(u"Two/None"_s, {.parameters = two});
    // Only the first slash parts category from action, so the action is Deep/Sent.
    Helper::logEvent(u"Share/Deep/Sent"_s, u"Files"_s, 5);
    Helper::logInstallTimedEvent(u"Ref/Go"_s, {.counterName = u"Reviews"_s});
    Helper::logError(u"Disk"_s, u"It's full"_s);
    EXPECT_THAT(reports({u"e_c"_s, u"e_a"_s, u"e_n"_s, u"e_v"_s}),
        ElementsAre(u"Audio|Play|"_s, u"Data|Vacuum|seconds 2"_s, u"Two|a|1 & 1"_s, u"Two|b|2|2"_s,
            u"Two|All|a: 1 & 1, b: 2"_s, u"Two|One|1 & 1|2"_s, u"Two|None|"_s, u"Share|Deep/Sent|5|5"_s,
            u"Ref|Go|week 3|1"_s, u"Error|Disk|It's full"_s));
    ASSERT_EQ(events.size(), 9);
    const QVariantMap go = events[7].toMap(), properties = go[u"properties"_s].toMap();
    EXPECT_EQ(go[u"event"_s], u"Ref/Go"_s);
    EXPECT_EQ(properties[u"Install Time"_s], u"week 3"_s);
    EXPECT_EQ(properties[u"Count"_s], 1);
    EXPECT_EQ(properties[u"token"_s], u"token"_s);
    // Milliseconds since 1970, exact because the clock stands still: 700000000 + 978307200 seconds
    // make 1678307200000.
    EXPECT_EQ(properties[u"time"_s], qint64((700000000 + Date::secondsFrom1970To2001) * 1000));
}

TEST_F(AnalyticsTest, AViewIsOpenUntilItEnds) {
    KTAKAnalyticsHelper::logPageViewStart({u"Bookmark list"_s});
    // This view was never started, so its end must leave the open one alone.
    KTAKAnalyticsHelper::logPageViewEnd({u"Welcome"_s});
    const QStringList names{u"action_name"_s, u"ping"_s, u"new_visit"_s};
    reports(names);
    // Another session begins with the view that is still there.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    KTAKAnalyticsHelper::logPageViewEnd({u"Bookmark list"_s});
    // The view is closed by now, so a second end adds no request.
    KTAKAnalyticsHelper::logPageViewEnd({u"Bookmark list"_s});
    KTAKAnalyticsHelper::logEvent(u"Audio/Play"_s);
    EXPECT_THAT(reports(names), ElementsAre(u"Bookmark list|1"_s, u"1"_s, u""_s));
}

TEST_F(AnalyticsTest, WhatDidNotArriveIsSentLater) {
    KTAKAnalyticsHelper::logEvent(u"Audio/Play"_s);
    matomo().failures = mixpanel().failures = 1;
    AppLifecycle::shared()->setState(AppLifecycle::State::Background);
    const auto haveArrived = [] { return !matomo().isEmpty() && !mixpanel().isEmpty(); };
    // Another attempt needs the clock to move, which it doesn't do by itself. Looking with
    // isEmpty() leaves the messages in place for reports().
    while (!MainLoop::shared().runUntil(haveArrived, 0.01))
        MainLoop::shared().advance(10);
    EXPECT_THAT(reports({u"e_a"_s}), ElementsAre(u"Play"_s));
}

TEST_F(AnalyticsTest, NothingIsReportedWhenSwitchedOffButCountersGoOn) {
    KTAKAnalyticsHelper::setEnabled(false);
    const qint64 before = Defaults::standard().integer(u"Counter"_s);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] {
            // Four threads with 250 events each must add exactly 1000, so no increment may be lost
            // between reading and writing the counter.
            for (int count = 0; count < 250; ++count)
                KTAKAnalyticsHelper::logEvent(u"Misc/Off"_s, {.counterName = u"Counter"_s});
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(Defaults::standard().integer(u"Counter"_s), before + 1000);
    KTAKAnalyticsHelper::setEnabled(true);
    KTAKAnalyticsHelper::logEvent(u"Misc/On"_s);
    EXPECT_THAT(reports({u"e_a"_s}), ElementsAre(u"On"_s));
}

TEST(AnalyticsTimes, AreToldInTheLargestUnit) {
    constexpr double Hour = 60 * 60, Day = 24 * Hour;
    // Fractions are cut off, not rounded. Days go on to 21 and weeks begin at 22 days (22 / 7 =
    // 3.1); 365.9 days are still week 52.
    const std::pair<double, QString> cases[] = {{59.9, u"seconds 59"_s}, {60, u"minute 1"_s},
        {Hour - 0.1, u"minute 59"_s}, {Hour, u"hour 1"_s}, {Day, u"day 1"_s}, {21.9 * Day, u"day 21"_s},
        {22 * Day, u"week 3"_s}, {365.9 * Day, u"week 52"_s}, {366 * Day, u"year 1"_s},
        {-5, u"seconds -5"_s}};
    // With a running clock, the time between the two looks at it could push 59.9 seconds over into
    // a minute.
    MainLoop::shared().useManualClock();
    for (const auto &[seconds, text] : cases)
        EXPECT_EQ(
            KTAKAnalyticsHelper::descriptionForTimeSinceDate(Date::now().addingSeconds(-seconds)), text);
}
