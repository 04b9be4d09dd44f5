#pragma once

#include "Platform/Settings/Defaults.h"

#include <QStringList>

#include <optional>

/// The key under which a setting is stored.
class SettingKey {
public:
    template <size_t Size>
    constexpr explicit SettingKey(const char16_t (&key)[Size])
        : m_key(key)
        , m_length(Size - 1) {}
    QString key() const { return QString::fromRawData(reinterpret_cast<const QChar *>(m_key), m_length); }

private:
    const char16_t *m_key;
    qsizetype m_length;
};

/// One of the user's settings: a constant that spells its key, knows its type, and is called for its value.
///
/// What was never set has the registered default, else zero, false or nothing. Setting a null text, null data
/// or no date removes the key. May be used from any thread.
///
/// T: bool, qint64, double, float, QString, QStringList, QByteArray, QVariantMap or std::optional<Date>.
template <typename T>
class Setting : public SettingKey {
public:
    using Store = Defaults &(*)();
    template <size_t Size>
    constexpr explicit Setting(const char16_t (&key)[Size], Store store = Defaults::standard)
        : SettingKey(key)
        , m_store(store) {}

    T operator()() const;
    void set(const T &value) const;

private:
    Store m_store;
};
