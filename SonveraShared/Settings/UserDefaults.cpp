#include "SonveraShared/Settings/UserDefaults.h"

#include "InHouseLibrary/Foundation/Values/DefaultsExtensions.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"
#include "Platform/Kernel/Values.h"

namespace {

const QString dailyCountKey = QStringLiteral("CreatedRecordingsDailyCount");

Defaults &store() {
    return UserDefaults::standardUserDefaults();
}

} // namespace

Defaults &UserDefaults::standardUserDefaults() {
    static Defaults &prepared = []() -> Defaults & {
        Defaults &defaults = Defaults::standard();
        defaults.keepSecret(QStringLiteral("HTTPPassword"));
        defaults.registerDefaults(
            defaultSettingsFromDescription(settingsDescriptionFromFile(QStringLiteral("Root"))));
        return defaults;
    }();
    return prepared;
}

void UserDefaults::setObjectsForKeys(const QVariantMap &objects) {
    for (auto pair = objects.cbegin(); pair != objects.cend(); ++pair)
        store().set(pair.key(), pair.value());
}

qint64 UserDefaults::createdRecordingsDailyCount() {
    return KT_dailyIntegerForKey(store(), dailyCountKey);
}

void UserDefaults::incrementCreatedRecordingsDailyCount() {
    KT_incrementDailyIntegerForKey(store(), dailyCountKey);
}

template <typename T>
T UserDefaults::read(const QString &key) {
    const Defaults &defaults = store();
    if constexpr (std::is_same_v<T, bool>) {
        return defaults.boolean(key);
    } else if constexpr (std::is_same_v<T, qint64>) {
        return defaults.integer(key);
    } else if constexpr (std::is_floating_point_v<T>) {
        return T(defaults.real(key));
    } else if constexpr (std::is_same_v<T, QString>) {
        // An empty text that was set isn't a missing one.
        const QString text = defaults.string(key);
        return text.isNull() && defaults.contains(key) ? QStringLiteral("") : text;
    } else if constexpr (std::is_same_v<T, QStringList>) {
        return QVariant(defaults.array(key)).toStringList();
    } else if constexpr (std::is_same_v<T, QByteArray>) {
        return defaults.data(key);
    } else if constexpr (std::is_same_v<T, QVariantMap>) {
        return defaults.map(key);
    } else {
        const QVariant value = defaults.value(key);
        return isDate(value) ? T(value.value<Date>()) : T();
    }
}

template <typename T>
void UserDefaults::write(const QString &key, const T &value) {
    if constexpr (std::is_same_v<T, std::optional<Date>>)
        store().set(key, value ? QVariant::fromValue(*value) : QVariant());
    else if constexpr (std::is_same_v<T, QString> || std::is_same_v<T, QByteArray>)
        store().set(key, value.isNull() ? QVariant() : QVariant(value));
    else if constexpr (std::is_same_v<T, QStringList>)
        store().set(key, QVariantList(value.cbegin(), value.cend()));
    else if constexpr (std::is_same_v<T, float>)
        store().set(key, double(value));
    else
        store().set(key, QVariant(value));
}

#define KIND(...)                                                                                            \
    template __VA_ARGS__ UserDefaults::read(const QString &);                                                \
    template void UserDefaults::write(const QString &, const __VA_ARGS__ &);
KIND(bool)
KIND(qint64)
KIND(double)
KIND(float)
KIND(QString)
KIND(QStringList)
KIND(QByteArray)
KIND(QVariantMap)
KIND(std::optional<Date>)
#undef KIND
