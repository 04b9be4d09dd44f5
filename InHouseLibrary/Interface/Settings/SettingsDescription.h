#pragma once

#include <QVariantMap>

#include <functional>

/// Posted on the main thread when the settings were left and values had changed; their keys stand under
/// "keys".
/// Tells what the user has changed among the settings, by the keys, when the screen is left. Who must follow
/// a setting whoever changes it uses Defaults::follow().
inline const QString kKTSettingsChangedNotification = u"SettingsChangedNotification"_s;
inline const QString KTSettingsChangedNotificationKeyKeySet = u"keys"_s;

/// The settings description of that name among the resources, or in the file at that path. Empty when there
/// is none.
QVariantMap settingsDescriptionFromFile(const QString &name);

/// Answers what a default value stands for that begins with "@selector:": what the named class's method says.
using SettingsSelectorResolver = std::function<QVariant(const QString &value, const QString &helperClass)>;

/// From keys to default values, those of child panes included. Without a resolver, values that need one are
/// left out.
QVariantMap defaultSettingsFromDescription(
    const QVariantMap &description, const SettingsSelectorResolver &resolve = {});
