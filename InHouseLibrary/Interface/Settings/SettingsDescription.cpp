#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Bundle.h"

namespace {

const QString specifiersKey = QStringLiteral("PreferenceSpecifiers");

void collectDefaults(const QVariantMap &description, const SettingsSelectorResolver &resolve,
    QStringList &openFiles, QVariantMap &defaults) {
    const QString helperClass = description.value(QStringLiteral("HelperClass")).toString();
    QVariantList entries = description.value(specifiersKey).toList();
    QStringList files;
    // The entries of child panes join the list while it's walked.
    for (qsizetype i = 0; i < entries.size(); ++i) {
        const QVariantMap entry = entries[i].toMap();
        if (entry.value(QStringLiteral("Type")) == QStringLiteral("PSChildPaneSpecifier")) {
            if (entry.contains(specifiersKey))
                entries.append(entry.value(specifiersKey).toList());
            else if (const QString file = entry.value(QStringLiteral("File")).toString(); !file.isEmpty())
                files.append(file);
            continue;
        }
        const QString key = entry.value(QStringLiteral("Key")).toString();
        QVariant value = entry.value(QStringLiteral("DefaultValue"));
        if (isText(value) && value.toString().startsWith(QStringLiteral("@selector:")))
            value = resolve ? resolve(value.toString(), helperClass) : QVariant();
        if (!key.isEmpty() && value.isValid())
            defaults.insert(key, value);
    }
    for (const QString &file : files) {
        // A description that leads back to itself has been read.
        if (openFiles.contains(file))
            continue;
        openFiles.append(file);
        collectDefaults(settingsDescriptionFromFile(file), resolve, openFiles, defaults);
    }
}

} // namespace

QVariantMap settingsDescriptionFromFile(const QString &name) {
    const QString resource = Bundle::mainBundle()->pathForResource(name, QStringLiteral("plist"));
    return PropertyList::readFile(resource.isEmpty() ? name : resource).toMap();
}

QVariantMap defaultSettingsFromDescription(
    const QVariantMap &description, const SettingsSelectorResolver &resolve) {
    QVariantMap defaults;
    QStringList openFiles;
    collectDefaults(description, resolve, openFiles, defaults);
    return defaults;
}
