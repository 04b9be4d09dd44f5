#pragma once

#include "Platform/Kernel/Date.h"

#include <QVariantMap>

#include <functional>
#include <optional>

// What becomes of an event's parameters where a tracker knows only one name and one number for each event.
// Any other text is the parameter whose value becomes the name; the first other number comes with it.
inline const QString KTAKAnalyticsHelperParameterHandlingNone = u"__None"_s;
/// All in one text.
inline const QString KTAKAnalyticsHelperParameterHandlingMerge = u"__Merge"_s;
/// One event for each.
inline const QString KTAKAnalyticsHelperParameterHandlingRepeatEvent = u"__RepeatEvent"_s;
/// The time since timeSince.
inline const QString KTAKAnalyticsHelperParameterHandlingTime = u"__Time"_s;

struct KTAKEventDetails {
    /// The setting that counts these events, also while nothing is reported.
    QString counterName = {};
    std::optional<Date> timeSince = {};
    /// Texts and numbers.
    QVariantMap parameters = {};
    QString handling = KTAKAnalyticsHelperParameterHandlingNone;
};

/// Reports how the program is used, to the trackers that have been given a server. Without one, nothing is
/// ever sent. Any thread may report; nobody waits for it.
///
/// Events are named by a category and an action: "Share/File sent".
class KTAKAnalyticsHelper {
public:
    static void logEvent(const QString &event, const KTAKEventDetails &details = {});
    static void logEvent(const QString &event, const QString &parameterName, const QString &value);
    static void logEvent(const QString &event, const QString &parameterName, qint64 value);
    /// With the time since the first run.
    static void logInstallTimedEvent(const QString &event, KTAKEventDetails details = {});
    static void logError(const QString &identifier, const QString &message);
    /// A screen is named by its path.
    static void logPageViewStart(const QStringList &page);
    static void logPageViewEnd(const QStringList &page);
    static QString defaultCounterNamerForEvent(const QString &event);
    /// "day 3", in the largest unit that fits.
    static QString descriptionForTimeSinceDate(Date date);

    /// From now on the trackers that have a server get reports.
    static void startAnalytics();
    /// Whether any tracker has a server.
    static bool canReport();
    /// Called once, when reports begin; never if they don't begin with the next startAnalytics().
    static void invokeOnStartup(std::function<void()> call);
    /// Whether anything is reported. Begins with the user's choice; changes aren't stored.
    static bool isEnabled();
    static void setEnabled(bool enabled);
    static bool enabledFromUserDefaults();
    /// The keys that the user's choice is stored in.
    static QStringList settingsKeys();
    static void removeEnabledFromUserDefaults();

    /// What a test has the program try out. The completion comes at once when the value is known, else when
    /// reports begin, else never.
    static void requestVariableNamed(const QString &name, const QString &forTestIdentifier,
        std::function<void(const QString &)> completion);
    static void setTestingVariable(
        const QString &value, const QString &name, const QString &forTestIdentifier);
};
