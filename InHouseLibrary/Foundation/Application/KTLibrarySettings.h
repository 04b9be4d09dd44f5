#pragma once

#include <QVariantMap>

#include <mutex>

/// The in-house library's settings, made when the program is built: the property list "KTLibrarySettings"
/// among the resources. On a pad a key's variants "key~iPad" and "key~ipad" count before the key itself.
class KTLibrarySettings {
public:
    static KTLibrarySettings &sharedSettings();
    /// An unreadable list is an empty one.
    explicit KTLibrarySettings(const QString &path);

    QVariant objectForKey(const QString &key) const;
    /// In memory only.
    void setObject(const QVariant &value, const QString &key);
    QVariantMap dictionary() const;

private:
    mutable std::mutex m_mutex;
    QVariantMap m_settings;
};
