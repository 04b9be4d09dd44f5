/*
 * Keeps functions by name and runs them on request. Colons are dropped on lookup but not on
 * adding: "deleteLogs:" finds "deleteLogs", so names must be added without a colon at the end.
 */
#include "InHouseLibrary/Interface/Settings/KTUISettingsHelper.h"

QVariant KTUISettingsHelper::callMethod(const QString &name, const Call &call) const {
    const auto found = m_methods.find(withoutColons(name));
    return found == m_methods.end() ? QVariant() : found->second(call);
}

void KTUISettingsHelper::addAction(const QString &name, std::function<void(const Call &)> action) {
    addMethod(name, [action = std::move(action)](const Call &call) {
        action(call);
        return QVariant();
    });
}

QString KTUISettingsHelper::withoutColons(QString name) {
    while (name.endsWith(u':'))
        name.chop(1);
    return name;
}
