/*
 * Takes in events and page views and passes them on to the Matomo and Mixpanel trackers. One
 * shared Helper, guarded by a mutex, holds the switch, the trackers in use, the test variables and
 * the calls that wait for the start. Nothing is passed on until startAnalytics() has found a
 * tracker with a server while reporting is enabled; what is logged before that is not made up for.
 * Mixpanel gets an event with all its parameters, while for Matomo they are first boiled down to a
 * name and a number.
 */
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"

#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "InHouseLibrary/Usage/KTAKMatomoTracker.h"
#include "InHouseLibrary/Usage/KTAKMixpanelHelper.h"
#include "Platform/Kernel/Format.h"

#include <cmath>

namespace {
const QString firstRunDateKey = u"FirstRunDate"_s;
/// The later one wins.
const QStringList enabledKeys{u"kEnablePinchMediaStatsCollection"_s, u"FlurrySendUsageInfo"_s};

// The mutex can't be taken twice by one thread, so no code that holds it may call a method that
// takes it, such as isEnabled() or logEvent().
struct Helper {
    std::mutex mutex;
    bool isEnabled = KTAKAnalyticsHelper::enabledFromUserDefaults();
    bool usesMatomo = false, usesMixpanel = false;
    QMap<QString, QString> testingVariables;
    /// Nothing after the start.
    std::optional<std::vector<std::function<void()>>> invokeOnStartup{std::in_place};
};

Helper &helper() {
    // Never deleted, so that threads still reporting while the program ends find it intact.
    static auto &helper = *new Helper;
    return helper;
}

// The reference matters: the value is read only once the lock is held. Passed by value, it would
// be copied before that.
template <typename Value>
Value locked(const Value &value) {
    const std::lock_guard lock(helper().mutex);
    return value;
}

// Takes the flag by reference for the same reason as locked(), and reads it together with
// isEnabled under one lock.
bool reportsTo(const bool &tracker) {
    const std::lock_guard lock(helper().mutex);
    return helper().isEnabled && tracker;
}

/// Of parameters, those that become events of their own.
QVariantMap entriesOf(const QVariantMap &parameters, const QString &handling) {
    // One entry with null texts rather than an empty map, so that the loop in logToMatomo() still
    // logs the event once.
    const QVariantMap none{{QString(), QString()}};
    if (parameters.isEmpty())
        return none;
    // A single parameter is used whatever the handling says.
    if (parameters.size() == 1 || handling == KTAKAnalyticsHelperParameterHandlingRepeatEvent)
        return parameters;
    if (handling == KTAKAnalyticsHelperParameterHandlingMerge) {
        QStringList texts;
        // A map runs in the order of its names: b = 2 and a = 1 become "a: 1, b: 2".
        for (const auto &[name, value] : parameters.asKeyValueRange())
            texts << format("%@: %@", name, value);
        return {{u"merge"_s, texts.join(u", "_s)}};
    }
    // With a = 1, b = 2 and the handling "b", only b = 2 is left. A name that isn't among the
    // parameters gives the event without any.
    return parameters.contains(handling) ? QVariantMap{{handling, parameters.value(handling)}} : none;
}

/// The number that comes with the parameter that gives the name.
QVariant numberBeside(const QVariantMap &parameters, const QString &handling) {
    static const QStringList others{KTAKAnalyticsHelperParameterHandlingNone,
        KTAKAnalyticsHelperParameterHandlingMerge, KTAKAnalyticsHelperParameterHandlingRepeatEvent};
    // A lone parameter brings its own number, and the fixed handlings pick no single name for a
    // number to stand beside.
    if (parameters.size() > 1 && !others.contains(handling))
        for (const auto &[name, value] : parameters.asKeyValueRange())
            if (name != handling && isNumber(value))
                return value;
    return {};
}

void logToMatomo(const QString &event, const QVariantMap &parameters, const QString &handling) {
    // Splits at the first slash only: "A/B/C" gives the category "A" and the action "B/C". Without
    // a slash the action is empty, and the parameter's name takes its place below.
    const QString category = event.section(u'/', 0, 0), action = event.section(u'/', 1);
    const QVariant number = numberBeside(parameters, handling);
    for (const auto &[name, value] : entriesOf(parameters, handling).asKeyValueRange())
        KTAKMatomoTracker::sharedTracker()->logEvent(category, action.isEmpty() ? name : action,
            value.toString(),
            number.isValid()  ? number
            : isNumber(value) ? value
                              : QVariant());
}
} // namespace

void KTAKAnalyticsHelper::logEvent(const QString &event, const KTAKEventDetails &details) {
    QVariantMap parameters = details.parameters;
    QString handling = details.handling;
    // Comes before the trackers are asked, so the counter grows even when nothing is reported.
    if (!details.counterName.isEmpty())
        parameters.insert(u"Count"_s, KT_incrementIntegerForKey(Defaults::standard(), details.counterName));
    if (details.timeSince) {
        const QVariant firstRun = Defaults::standard().value(firstRunDateKey);
        // The date passed in is compared with the stored first run, so logEvent() gives the time
        // the same name when a caller passes that date itself.
        const bool isInstallTime = isDate(firstRun) && firstRun.value<Date>() == *details.timeSince;
        const QString name = isInstallTime ? u"Install Time"_s : u"Time"_s;
        parameters.insert(name, descriptionForTimeSinceDate(*details.timeSince));
        // From here on the handling is the parameter's real name, which entriesOf() can look up. A
        // first run three days ago and a Count of 5 thus give Matomo the name "day 3" and the
        // number 5.
        if (handling == KTAKAnalyticsHelperParameterHandlingTime)
            handling = name;
    }
    if (reportsTo(helper().usesMatomo))
        logToMatomo(event, parameters, handling);
    if (reportsTo(helper().usesMixpanel))
        KTAKMixpanelHelper::sharedHelper()->track(event, parameters);
}

void KTAKAnalyticsHelper::logEvent(const QString &event, const QString &parameterName, const QString &value) {
    logEvent(event, {.parameters = {{parameterName, value}}});
}

void KTAKAnalyticsHelper::logEvent(const QString &event, const QString &parameterName, qint64 value) {
    logEvent(event, {.parameters = {{parameterName, value}}});
}

void KTAKAnalyticsHelper::logInstallTimedEvent(const QString &event, KTAKEventDetails details) {
    const QVariant firstRun = Defaults::standard().value(firstRunDateKey);
    // Without a stored first run the event is still logged, only without a time.
    if (isDate(firstRun))
        details.timeSince = firstRun.value<Date>();
    if (details.handling == KTAKAnalyticsHelperParameterHandlingNone)
        details.handling = KTAKAnalyticsHelperParameterHandlingTime;
    logEvent(event, details);
}

void KTAKAnalyticsHelper::logError(const QString &identifier, const QString &message) {
    // The identifier becomes the parameter's name. As "Error" has no slash, Matomo gets it as the
    // category, the identifier as the action and the message as the name.
    logEvent(u"Error"_s, identifier, message);
}

void KTAKAnalyticsHelper::logPageViewStart(const QStringList &page) {
    if (reportsTo(helper().usesMatomo))
        KTAKMatomoTracker::sharedTracker()->logPageViewStart(page);
    if (reportsTo(helper().usesMixpanel))
        KTAKMixpanelHelper::sharedHelper()->track(u"PageView"_s, {{u"View"_s, page.join(u'/')}});
}

// Only Matomo learns of the end; Mixpanel just gets an event for the start.
void KTAKAnalyticsHelper::logPageViewEnd(const QStringList &page) {
    if (reportsTo(helper().usesMatomo))
        KTAKMatomoTracker::sharedTracker()->logPageViewEnd(page);
}

QString KTAKAnalyticsHelper::defaultCounterNamerForEvent(const QString &event) {
    return "KTAKAnalyticsHelperCounterKeyPrefix" + event;
}

QString KTAKAnalyticsHelper::descriptionForTimeSinceDate(Date date) {
    // Positive for a date in the past. One in the future passes all the larger units by and ends
    // as negative seconds, such as "seconds -5".
    const auto seconds = qint64(std::floor(-date.secondsSinceNow()));
    const qint64 days = seconds / (24 * 60 * 60);
    const auto text = [](const char *unit, qint64 count) { return format("%s %ld", unit, count); };
    // Whole units, rounded down: 21 days are "day 21", 22 are "week 3", 365 are "week 52" and 366
    // are "year 1".
    if (days > 365)
        return text("year", days / 365);
    if (days > 21)
        return text("week", days / 7);
    if (days > 0)
        return text("day", days);
    if (seconds >= 60 * 60)
        return text("hour", seconds / (60 * 60));
    return seconds >= 60 ? text("minute", seconds / 60) : text("seconds", seconds);
}

void KTAKAnalyticsHelper::startAnalytics() {
    // Asked before the mutex is taken, because siteID() takes the tracker's own lock; this way the
    // two aren't held together.
    const bool hasMatomo = !KTAKMatomoTracker::sharedTracker()->siteID().isEmpty();
    const bool hasMixpanel = !KTAKMixpanelHelper::sharedHelper()->token().isEmpty();
    std::optional<std::vector<std::function<void()>>> calls;
    {
        const std::lock_guard lock(helper().mutex);
        // Taken out even when reporting is disabled: the waiting calls are then dropped for good,
        // and later ones are no longer accepted.
        calls = std::exchange(helper().invokeOnStartup, {});
        if (!helper().isEnabled)
            return;
        // A flag is only ever switched on, so a further start can add a tracker that has got its
        // server since.
        helper().usesMatomo |= hasMatomo;
        helper().usesMixpanel |= hasMixpanel;
    }
    // Runs without the lock, since the calls log events or ask for variables and take it
    // themselves.
    for (const auto &call : calls.value_or(std::vector<std::function<void()>>()))
        call();
}

bool KTAKAnalyticsHelper::canReport() {
    return !KTAKMatomoTracker::sharedTracker()->siteID().isEmpty() ||
           !KTAKMixpanelHelper::sharedHelper()->token().isEmpty();
}

void KTAKAnalyticsHelper::invokeOnStartup(std::function<void()> call) {
    const std::lock_guard lock(helper().mutex);
    // After the first start there is no list any more, and the call is dropped without a word.
    if (helper().invokeOnStartup)
        helper().invokeOnStartup->push_back(std::move(call));
}

bool KTAKAnalyticsHelper::isEnabled() {
    return locked(helper().isEnabled);
}

// Switching off works from the next event on. If startAnalytics() ran while this was off,
// switching on isn't enough: no tracker is marked as in use until it runs again.
void KTAKAnalyticsHelper::setEnabled(bool enabled) {
    const std::lock_guard lock(helper().mutex);
    helper().isEnabled = enabled;
}

bool KTAKAnalyticsHelper::enabledFromUserDefaults() {
    // Reporting is on when neither key is stored.
    bool isEnabled = true;
    for (const QString &key : enabledKeys)
        if (Defaults::standard().contains(key))
            isEnabled = Defaults::standard().boolean(key);
    return isEnabled;
}

QStringList KTAKAnalyticsHelper::settingsKeys() {
    return enabledKeys;
}

// Leaves the switch of the running program as it is; only the stored choice goes.
void KTAKAnalyticsHelper::removeEnabledFromUserDefaults() {
    for (const QString &key : enabledKeys)
        Defaults::standard().remove(key);
}

void KTAKAnalyticsHelper::requestVariableNamed(
    const QString &name, const QString &forTestIdentifier, std::function<void(const QString &)> completion) {
    const QString key = name + "!:" + forTestIdentifier;
    const QString value = locked(helper().testingVariables).value(key);
    if (!isEnabled() || !completion)
        return;
    // Null means unknown. A value that is empty but not null counts as known and is handed over.
    if (!value.isNull())
        return completion(value);
    // Asks again at the start, with copies of the arguments. By then the list of waiting calls is
    // gone, so a variable still unknown ends the matter instead of queueing itself forever.
    invokeOnStartup([=] { requestVariableNamed(name, forTestIdentifier, completion); });
}

// Doesn't wake waiting requests. They look once, at the start, so a value has to be set before
// then to reach them.
void KTAKAnalyticsHelper::setTestingVariable(
    const QString &value, const QString &name, const QString &forTestIdentifier) {
    const std::lock_guard lock(helper().mutex);
    helper().testingVariables.insert(name + "!:" + forTestIdentifier, value);
}
