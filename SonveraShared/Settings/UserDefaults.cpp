#include "SonveraShared/Settings/UserDefaults.h"

#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

namespace {

const QString dailyCountKey = u"CreatedRecordingsDailyCount"_s;

Defaults &store() {
    return UserDefaults::standardUserDefaults();
}

} // namespace

Defaults &UserDefaults::standardUserDefaults() {
    static Defaults &prepared = []() -> Defaults & {
        Defaults &defaults = Defaults::standard();
        defaults.keepSecret(webDAVPassword.key());
        defaults.registerDefaults(defaultSettingsFromDescription(settingsDescriptionFromFile(u"Root"_s)));
        return defaults;
    }();
    return prepared;
}

void UserDefaults::setObjectsForKeys(const QVariantMap &objects) {
    for (auto pair = objects.cbegin(); pair != objects.cend(); ++pair)
        store().set(pair.key(), pair.value());
}

Observation UserDefaults::follow(std::initializer_list<SettingKey> settings, std::function<void()> call) {
    QStringList keys;
    for (const SettingKey &setting : settings)
        keys.append(setting.key());
    return store().follow(keys, std::move(call));
}

qint64 UserDefaults::createdRecordingsDailyCount() {
    return KT_dailyIntegerForKey(store(), dailyCountKey);
}

void UserDefaults::incrementCreatedRecordingsDailyCount() {
    KT_incrementDailyIntegerForKey(store(), dailyCountKey);
}

std::optional<Date> UserDefaults::reminderDateForNewMemo() {
    const double delay = defaultRecordingReminderDescription().toDouble();
    return delay > 0 ? std::optional(Date::now().addingSeconds(delay)) : std::nullopt;
}
