#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"

#include <map>

class KTUIDetailTableViewCell;

/// What a settings method may look at. Either may be null.
struct KTUISettingsCall {
    /// The row that asks, for actions of buttons and of changed values.
    KTUIDetailTableViewCell *cell = nullptr;
    /// What the user has changed and isn't stored yet.
    KTUISettingsValues values = nullptr;
};

/// The methods that a settings description names: conditions, values and what buttons do. Subclasses add
/// theirs in init() and are registered under their class name. Main thread only.
class KTUISettingsHelper : public Object {
public:
    using Call = KTUISettingsCall;
    using Method = std::function<QVariant(const Call &)>;

    // Colons at the end of a name don't count.
    bool knowsMethod(const QString &name) const { return m_methods.contains(withoutColons(name)); }
    /// Invalid for an unknown name.
    QVariant callMethod(const QString &name, const Call &call = {}) const;

protected:
    void addMethod(const QString &name, Method method) { m_methods[name] = std::move(method); }
    /// A method that answers nothing.
    void addAction(const QString &name, std::function<void(const Call &)> action);

private:
    static QString withoutColons(QString name);
    std::map<QString, Method> m_methods;
};
