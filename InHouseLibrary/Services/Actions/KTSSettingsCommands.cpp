/*
 * Implements the commands on settings, for which parameter names are percent-encoded names of
 * settings. Writing and comparing give one answer for each parameter through
 * commandForEachParameter; the others look at the whole call. Reading, writing and comparing all
 * decode the name first and then ask whether the setting is protected.
 */
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Services/Actions/KTSCommands.h"
#include "InHouseLibrary/Services/ProtectedSettings.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Defaults.h"

namespace {
bool setUserDefaults(const KTSCommandCall &, const QString &name, const QString &value) {
    // Decoded before the check, so that the name that is checked is the very name that is written.
    const QString setting = percentDecoded(name);
    if (setting.isEmpty() || isProtectedSetting(setting))
        return false;
    Defaults::standard().set(setting, value.isEmpty() ? QVariant() : QVariant(value));
    return true;
}

QVariantList getUserDefaults(const KTSCommandCall &run) {
    QVariantList values;
    // Only the names count. Settings that are protected or not set leave no gap, so answers can't
    // be matched to names by position.
    for (const QString &name : run.parameters.keys()) {
        const QString setting = percentDecoded(name);
        const QVariant value = isProtectedSetting(setting) ? QVariant() : Defaults::standard().value(setting);
        if (value.isValid())
            values << value;
    }
    return values;
}

/// Compares a setting with the text: negative, 0 or positive. Nothing where that makes no sense.
std::optional<int> compareSetting(const QString &name, const QString &expected) {
    const QString setting = percentDecoded(name);
    if (isProtectedSetting(setting))
        return {};
    QVariant stored = Defaults::standard().value(setting);
    // A setting that was never set compares like the text "0".
    if (!stored.isValid())
        stored = u"0"_s;
    // Dates compare as seconds: one minute after the start of 1970 is 60. The result then takes
    // the branch for numbers, where an expected text that is no number counts as 0.
    if (isDate(stored))
        stored = stored.value<Date>().secondsSince1970();
    if (isNumber(stored))
        return compareValues(stored.toDouble(), expected.toDouble());
    return isText(stored) ? std::optional(compareValues(stored, expected)) : std::nullopt;
}

template <typename Holds>
KTSCommand comparison(const Holds &holds) {
    return commandForEachParameter(
        [holds](const KTSCommandCall &, const QString &name, const QString &value) {
            const auto order = compareSetting(name, value);
            // Where nothing can be compared, greater, lower and equal all answer false, so a false
            // "greater" doesn't imply "lower or equal".
            return order && holds(*order);
        });
}

QVariantList isInstalledFor(const KTSCommandCall &run) {
    const QVariant firstRun = Defaults::standard().value(u"FirstRunDate"_s);
    // secondsSinceNow is negative for the past: a first run 100 seconds ago gives 100. A threshold
    // of 60 then answers 1, and "not=60" answers 0. Without a date the elapsed time is 0.
    const double elapsed = isDate(firstRun) ? -firstRun.value<Date>().secondsSinceNow() : 0;
    // The map is sorted by name, so "not" inverts only if it comes last in that order; the
    // threshold is taken from the same entry.
    const bool isInverted = !run.parameters.isEmpty() && run.parameters.lastKey() == KTSInvertingParameter;
    const double threshold = run.parameters.isEmpty() ? 0 : run.parameters.last().toString().toDouble();
    return {qint64(isInverted ? elapsed < threshold : elapsed > threshold)};
}

QVariantList isVersionGreaterEqual(const KTSCommandCall &run) {
    if (run.parameters.isEmpty())
        return {false};
    const bool isGreaterEqual = numericCompare(Identity::version, run.parameters.last().toString()) >= 0;
    // The inequality inverts: for version 2.0, "not=1.0" gives true != true, thus false.
    return {isGreaterEqual != (run.parameters.lastKey() == KTSInvertingParameter)};
}
} // namespace

void registerSettingsCommands(KTSCommandRegistry &registry) {
    registry.registerCommand(commandForEachParameter(setUserDefaults), {u"setUserDefaults"_s, u"sud"_s});
    registry.registerCommand(getUserDefaults, {u"getUserDefaults"_s, u"gud"_s});
    registry.registerCommand(
        comparison([](int order) { return order > 0; }), {u"isUserDefaultsGreater"_s, u"iudg"_s});
    registry.registerCommand(
        comparison([](int order) { return order < 0; }), {u"isUserDefaultsLower"_s, u"iudl"_s});
    registry.registerCommand(
        comparison([](int order) { return order == 0; }), {u"isUserDefaultsEqual"_s, u"iude"_s});
    registry.registerCommand(isInstalledFor, {u"isInstalledFor"_s, u"iif"_s});
    registry.registerCommand(isVersionGreaterEqual, {u"isVersionGreaterEqual"_s, u"ivge"_s});
}
