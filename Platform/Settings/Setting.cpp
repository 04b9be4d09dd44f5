#include "Platform/Settings/Setting.h"

#include "Platform/Kernel/Values.h"

template <typename T>
T Setting<T>::operator()() const {
    const Defaults &defaults = m_store();
    const QString key = this->key();
    if constexpr (std::is_same_v<T, bool>) {
        return defaults.boolean(key);
    } else if constexpr (std::is_same_v<T, qint64>) {
        return defaults.integer(key);
    } else if constexpr (std::is_floating_point_v<T>) {
        return T(defaults.real(key));
    } else if constexpr (std::is_same_v<T, QString>) {
        // An empty text that was set isn't a missing one.
        const QString text = defaults.string(key);
        return text.isNull() && defaults.contains(key) ? u""_s : text;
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
void Setting<T>::set(const T &value) const {
    Defaults &defaults = m_store();
    if constexpr (std::is_same_v<T, std::optional<Date>>)
        defaults.set(key(), value ? QVariant::fromValue(*value) : QVariant());
    else if constexpr (std::is_same_v<T, QString> || std::is_same_v<T, QByteArray>)
        defaults.set(key(), value.isNull() ? QVariant() : QVariant(value));
    else if constexpr (std::is_same_v<T, QStringList>)
        defaults.set(key(), QVariantList(value.cbegin(), value.cend()));
    else if constexpr (std::is_same_v<T, float>)
        defaults.set(key(), double(value));
    else
        defaults.set(key(), QVariant(value));
}

template class Setting<bool>;
template class Setting<qint64>;
template class Setting<double>;
template class Setting<float>;
template class Setting<QString>;
template class Setting<QStringList>;
template class Setting<QByteArray>;
template class Setting<QVariantMap>;
template class Setting<std::optional<Date>>;
