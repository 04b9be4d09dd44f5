#pragma once

#include "Platform/Kernel/Object.h"

#include <QVariantMap>

/// The values that all settings screens of one visit change together, by their keys. They are stored when the
/// settings are left; an invalid one removes its key then.
using KTUISettingsValues = std::shared_ptr<QVariantMap>;

/// What a screen implements that a settings entry can open.
class KTUISettingsCustomViewController {
public:
    virtual ~KTUISettingsCustomViewController() = default;
    virtual const KTUISettingsValues &defaults() const = 0;
    /// Comes before the entry.
    virtual void setDefaults(const KTUISettingsValues &defaults) = 0;
    /// The entry that opened the screen, and the object that knows the description's methods, if any.
    virtual void editSetting(const QVariantMap &setting, const ObjectPointer &helper) = 0;
    /// The value as the entry's row shows it; null for none. Asked of a screen that may never be shown.
    virtual QString descriptionForSetting(
        const QVariantMap & /*setting*/, const QVariantMap & /*defaults*/) const {
        return {};
    }
};
