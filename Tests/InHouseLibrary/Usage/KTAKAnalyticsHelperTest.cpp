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
class AnalyticsTest : public testing::Test {
protected:
    AnalyticsTest() {
        MainLoop::shared().useManualClock();
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        Defaults::standard().set(u"FirstRunDate"_qs, QVariant::fromValue(firstRun));
        KTAKMatomoTracker::sharedTracker()->setSiteId(
            u"7"_qs, Url::fromString(matomo().address() + "/matomo.php"));
        KTAKMixpanelHelper::sharedHelper()->setToken(u"token"_qs, Url::fromString(mixpanel().address()));
        KTAKAnalyticsHelper::startAnalytics();
    }
    ~AnalyticsTest() override { KTAKAnalyticsHelper::setEnabled(true); }

    /// What was reported until now, as "name=value" pairs in an order of their own.
    QStringList reports(const QStringList &names) {
        AppLifecycle::shared()->setState(AppLifecycle::State::Background);
        QStringList reports;
        const auto sent = QJsonDocument::fromJson(matomo().next().body)[u"requests"].toVariant().toList();
        for (const QVariant &request : sent) {
            const QUrlQuery query(request.toString().mid(1));
            QStringList values;
            for (const QString &name : names)
                if (query.hasQueryItem(name))
                    values << query.queryItemValue(name, QUrl::FullyDecoded);
            reports << values.join(u'|');
        }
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

    const Date firstRun{700000000 - 22.5 * 24 * 60 * 60};
    QVariantList events;
};
} // namespace

TEST_F(AnalyticsTest, AnEventReachesBothTrackers) {
    using Helper = KTAKAnalyticsHelper;
    const QVariantMap two{{u"a"_qs, u"1 & 1"_qs}, {u"b"_qs, 2}};
    Helper::logEvent(u"Audio/Play"_qs);
    Helper::logEvent(u"Data/Vacuum"_qs,
        {.timeSince = Date::now().addingSeconds(-2.5), .handling = KTAKAnalyticsHelperParameterHandlingTime});
    Helper::logEvent(
        u"Two"_qs, {.parameters = two, .handling = KTAKAnalyticsHelperParameterHandlingRepeatEvent});
    Helper::logEvent(
        u"Two/All"_qs, {.parameters = two, .handling = KTAKAnalyticsHelperParameterHandlingMerge});
    Helper::logEvent(u"Two/One"_qs, {.parameters = two, .handling = u"a"_qs});
    Helper::logEvent(u"Two/None"_qs, {.parameters = two});
    Helper::logEvent(u"Share/Deep/Sent"_qs, u"Files"_qs, 5);
    Helper::logInstallTimedEvent(u"Ref/Go"_qs, {.counterName = u"Reviews"_qs});
    Helper::logError(u"Disk"_qs, u"It's full"_qs);
    EXPECT_THAT(reports({u"e_c"_qs, u"e_a"_qs, u"e_n"_qs, u"e_v"_qs}),
        ElementsAre(u"Audio|Play|"_qs, u"Data|Vacuum|seconds 2"_qs, u"Two|a|1 & 1"_qs, u"Two|b|2|2"_qs,
            u"Two|All|a: 1 & 1, b: 2"_qs, u"Two|One|1 & 1|2"_qs, u"Two|None|"_qs, u"Share|Deep/Sent|5|5"_qs,
            u"Ref|Go|week 3|1"_qs, u"Error|Disk|It's full"_qs));
    ASSERT_EQ(events.size(), 9);
    const QVariantMap go = events[7].toMap(), properties = go[u"properties"_qs].toMap();
    EXPECT_EQ(go[u"event"_qs], u"Ref/Go"_qs);
    EXPECT_EQ(properties[u"Install Time"_qs], u"week 3"_qs);
    EXPECT_EQ(properties[u"Count"_qs], 1);
    EXPECT_EQ(properties[u"token"_qs], u"token"_qs);
    EXPECT_EQ(properties[u"time"_qs], qint64((700000000 + Date::secondsFrom1970To2001) * 1000));
}

TEST_F(AnalyticsTest, AViewIsOpenUntilItEnds) {
    KTAKAnalyticsHelper::logPageViewStart({u"Bookmark list"_qs});
    KTAKAnalyticsHelper::logPageViewEnd({u"Welcome"_qs});
    const QStringList names{u"action_name"_qs, u"ping"_qs, u"new_visit"_qs};
    reports(names);
    // Another session begins with the view that is still there.
    AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    KTAKAnalyticsHelper::logPageViewEnd({u"Bookmark list"_qs});
    KTAKAnalyticsHelper::logPageViewEnd({u"Bookmark list"_qs});
    KTAKAnalyticsHelper::logEvent(u"Audio/Play"_qs);
    EXPECT_THAT(reports(names), ElementsAre(u"Bookmark list|1"_qs, u"1"_qs, u""_qs));
}

TEST_F(AnalyticsTest, WhatDidNotArriveIsSentLater) {
    KTAKAnalyticsHelper::logEvent(u"Audio/Play"_qs);
    matomo().failures = mixpanel().failures = 1;
    AppLifecycle::shared()->setState(AppLifecycle::State::Background);
    const auto haveArrived = [] { return !matomo().isEmpty() && !mixpanel().isEmpty(); };
    while (!MainLoop::shared().runUntil(haveArrived, 0.01))
        MainLoop::shared().advance(10);
    EXPECT_THAT(reports({u"e_a"_qs}), ElementsAre(u"Play"_qs));
}

TEST_F(AnalyticsTest, NothingIsReportedWhenSwitchedOffButCountersGoOn) {
    KTAKAnalyticsHelper::setEnabled(false);
    const qint64 before = Defaults::standard().integer(u"Counter"_qs);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] {
            for (int count = 0; count < 250; ++count)
                KTAKAnalyticsHelper::logEvent(u"Misc/Off"_qs, {.counterName = u"Counter"_qs});
        });
    for (auto &thread : threads)
        thread.join();
    EXPECT_EQ(Defaults::standard().integer(u"Counter"_qs), before + 1000);
    KTAKAnalyticsHelper::setEnabled(true);
    KTAKAnalyticsHelper::logEvent(u"Misc/On"_qs);
    EXPECT_THAT(reports({u"e_a"_qs}), ElementsAre(u"On"_qs));
}

TEST(AnalyticsTimes, AreToldInTheLargestUnit) {
    constexpr double Hour = 60 * 60, Day = 24 * Hour;
    const std::pair<double, QString> cases[] = {{59.9, u"seconds 59"_qs}, {60, u"minute 1"_qs},
        {Hour - 0.1, u"minute 59"_qs}, {Hour, u"hour 1"_qs}, {Day, u"day 1"_qs}, {21.9 * Day, u"day 21"_qs},
        {22 * Day, u"week 3"_qs}, {365.9 * Day, u"week 52"_qs}, {366 * Day, u"year 1"_qs},
        {-5, u"seconds -5"_qs}};
    MainLoop::shared().useManualClock();
    for (const auto &[seconds, text] : cases)
        EXPECT_EQ(
            KTAKAnalyticsHelper::descriptionForTimeSinceDate(Date::now().addingSeconds(-seconds)), text);
}
