/*
 * Checks how an observation turns into the forms that others read: JSON for the service, numbers
 * between -1 and 1 for models, and plain values again. Option bits choose which groups of values
 * are used and how their keys are written, and the same dictionary calls serve both directions.
 * The tests also hold the order of a life cycle: the context is filled in first, then waiting
 * begins, then one result is taken.
 */
#include "InHouseLibrary/Usage/Prompts/KTAKExpectationObservation.h"

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/QtPrinters.h"

#include <gtest/gtest.h>

using Observed = KTAKExpectationObservation;

TEST(KTAKExpectationObservation, IsPostedAsTheServiceReadsIt) {
    const auto observation = make<Observed>(u"Review \"1\""_s);
    observation->setDictionaryRepresentation(
        {{u"id"_s, u"A"_s}, {u"app_version"_s, 50300}, {u"device_type"_s, 0}, {u"os_version"_s, 120000},
            {u"audio_other_playing"_s, true}, {u"audio_output_type"_s, 9}, {u"audio_volume"_s, 0.5},
            {u"battery_level"_s, 0.25}, {u"battery_state"_s, 1}, {u"foreground_count"_s, 45},
            {u"network_reachability_seconds"_s, std::numeric_limits<qint64>::max()},
            {u"time_previous_foreground_hours"_s, std::numeric_limits<qint64>::max()}, {u"time_weekday"_s, 7},
            {u"result"_s, 1}, {u"result_seconds"_s, 3}},
        Observed::Context | Observed::Result | Observed::Identification | Observed::Underscores);
    // Keys come out sorted, values that weren't given appear as 0 or false, and the result given
    // as 1 is written as true. The factor comes from the constructor, with its quotes escaped.
    EXPECT_EQ(observation->dataRepresentation(),
        R"({"app_version":50300,"audio_other_playing":true,"audio_output_type":9,"audio_volume":0.5,)"
        R"("battery_level":0.25,"battery_low_power_mode":false,"battery_state":1,"device_orientation":0,)"
        R"("device_type":0,"factor":"Review \"1\"","foreground_count":45,"id":"A","motion_acceleration":0,)"
        R"("network_reachability":0,"network_reachability_seconds":9223372036854775807,"os_version":120000,)"
        R"("result":true,"result_desirability":0,"result_seconds":3,"screen_brightness":0,"thermal_state":0,)"
        R"("time_first_run_days":0,"time_foreground_seconds":0,"time_hour":0,"time_launch_seconds":0,)"
        R"("time_previous_foreground_hours":9223372036854775807,"time_weekday":7})");
}

TEST(KTAKExpectationObservation, BecomesNumbersForModelsAndBack) {
    const unsigned all = Observed::Context | Observed::Result, normalized = all | Observed::Normalized;
    const auto observation = make<Observed>(u"F"_s), other = make<Observed>(u"F"_s);
    // What is read back differs from the value where numbers can't hold it: a count of 45 gives 1,
    // the top of the range, which stands for 30. A level of 0.25 gives 2 * 0.25 - 1 = -0.5 and
    // returns unchanged.
    const struct {
        QString key;
        QVariant value;
        QString normalizedKey;
        double number;
        QVariant readBack;
    } cases[] = {
        {u"result"_s, true, u"result_NB"_s, 1, true},
        {u"audioOtherPlaying"_s, false, u"audioOtherPlaying_NB"_s, -1, false},
        {u"batteryLevel"_s, 0.25, u"batteryLevel_N01"_s, -0.5, 0.25},
        {u"foregroundCount"_s, 45, u"foregroundCount_N"_s, 1, 30},
        {u"motionAcceleration"_s, -1.5, u"motionAcceleration_N"_s, 0, 1.5},
        {u"timeHour"_s, 0, u"timeHour_0"_s, 1, 0},
        {u"timeHour"_s, 23, u"timeHour_0"_s, -1, 23},
        {u"audioOutputType"_s, 10, u"audioOutputType_HDMI"_s, 1, 10},
        // Only what plays sound has a number.
        {u"audioOutputType"_s, 3, u"audioOutputType_BuiltInSpeaker"_s, -1, 0},
        {u"timeWeekday"_s, 1, u"timeWeekday_Sunday"_s, 1, 1},
    };
    for (const auto &[key, value, normalizedKey, number, readBack] : cases) {
        observation->setDictionaryRepresentation({{key, value}}, all);
        const QVariantMap numbers = observation->dictionaryRepresentationWithOptions(normalized);
        EXPECT_EQ(numbers.value(normalizedKey), number) << qPrintable(key);
        // The options don't say that these are normalized; the endings of the keys, such as _N01,
        // are enough to tell.
        other->setDictionaryRepresentation(numbers, all);
        EXPECT_EQ(other->dictionaryRepresentationWithOptions(all).value(key), readBack) << qPrintable(key);
    }
    for (int i = 0; i < 50; ++i) {
        observation->populateSemiRandomly();
        // Limits have been applied once in these numbers, so reading them and normalizing again
        // must change nothing but rounding.
        const QVariantMap numbers = observation->dictionaryRepresentationWithOptions(normalized);
        // 13 plain ones, and the groups.
        EXPECT_EQ(numbers.size(), 16 + 17 + 3 + 6 + 3 + 4 + 24 + 7 - 1);
        other->setDictionaryRepresentation(numbers, all);
        const QVariantMap again = other->dictionaryRepresentationWithOptions(normalized);
        for (const auto &[key, number] : numbers.asKeyValueRange()) {
            EXPECT_NEAR(number.toDouble(), again[key].toDouble(), 1e-9) << qPrintable(key);
            EXPECT_LE(std::abs(number.toDouble()), 1) << qPrintable(key);
        }
    }
}

TEST(KTAKExpectationObservation, CountsOneResultAfterItsContextIsThere) {
    MainLoop::shared().useManualClock();
    const auto observation = make<Observed>(u"F"_s);
    int results = 0;
    observation->setResultHandler([&](const auto &) { ++results; });
    // Comes before there is a context, so it must neither reach the handler nor be kept as the
    // result.
    observation->reportResult(true, 1);
    std::optional<Error> first, second;
    observation->populateWithCompletion([&](const Error &error) { first = error; });
    // The first call is still at work, so this one fails at once, before the main loop has run.
    observation->populateWithCompletion([&](const Error &error) { second = error; });
    EXPECT_TRUE(second && second->is(KTAKExpectationErrorDomain, 0));
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return first.has_value(); }, 60));
    EXPECT_FALSE(*first);
    EXPECT_FALSE(observation->result());
    observation->beginWaitingForResult();
    // Whole seconds are kept, so 7.9 becomes 7 in resultSeconds.
    MainLoop::shared().advance(7.9);
    observation->reportResult(true, 0.5);
    // The first result stands: the handler isn't called again, and the values below are still true
    // and 0.5.
    observation->reportResult(false, 0);
    EXPECT_EQ(results, 1);
    const QVariantMap values = observation->dictionaryRepresentationWithOptions(Observed::Result);
    EXPECT_EQ(
        values, (QVariantMap{{u"result"_s, true}, {u"resultDesirability"_s, 0.5}, {u"resultSeconds"_s, 7}}));
}

TEST(KTAKExpectationObservation, VersionsAreNumbers) {
    // Parts are joined with two digits for each one after the first: 5.2.1 gives (5 * 100 + 2) *
    // 100 + 1 = 50201. A part above 99 counts as 99, so 7.150 gives 799, and a lone 7 is filled up
    // to 70000.
    const std::pair<QString, qint64> cases[] = {{u"7"_s, 70000}, {u"7.0.12"_s, 70012}, {u"7.150"_s, 799},
        {u"5.2.1"_s, 50201}, {u"5.2"_s, 502}, {u"12.3.4.5"_s, 12030405}};
    for (const auto &[version, number] : cases)
        EXPECT_EQ(Observed::versionNumber(version), number);
}
