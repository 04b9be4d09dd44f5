#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Settings/Defaults.h"

/// Where codes are kept: the user's settings, the values that settings screens change, or nowhere.
class LockCodeStorage {
public:
    LockCodeStorage() = default;
    LockCodeStorage(Defaults &defaults)
        : m_defaults(&defaults) {}
    LockCodeStorage(const KTUISettingsValues &values)
        : m_values(values) {}

    QVariant value(const QString &key) const {
        return m_defaults ? m_defaults->value(key) : m_values ? m_values->value(key) : QVariant();
    }
    /// An invalid value removes the key.
    void set(const QString &key, const QVariant &value) const {
        if (m_defaults)
            m_defaults->set(key, value);
        else if (m_values && value.isValid())
            m_values->insert(key, value);
        else if (m_values)
            m_values->remove(key);
    }
    /// Has changes on the disk as soon as may be.
    void writeSoon() const {
        if (m_defaults)
            DispatchQueue::global()->async([defaults = m_defaults] { defaults->synchronize(); });
    }
    bool operator==(const LockCodeStorage &) const = default;

private:
    Defaults *m_defaults = nullptr;
    KTUISettingsValues m_values;
};
