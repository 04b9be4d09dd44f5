/*
 * Reads settings descriptions from property lists and gathers the default values in them. The
 * collector walks a description's entries, takes in panes written inline, and then calls itself
 * for panes in other files. All calls fill the same map and share the list of files already read.
 */
#include "InHouseLibrary/Interface/Settings/SettingsDescription.h"

#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/Bundle.h"

namespace {

const QString specifiersKey = u"PreferenceSpecifiers"_s;

void collectDefaults(const QVariantMap &description, const SettingsSelectorResolver &resolve,
    QStringList &openFiles, QVariantMap &defaults) {
    const QString helperClass = description.value(u"HelperClass"_s).toString();
    QVariantList entries = description.value(specifiersKey).toList();
    QStringList files;
    // The entries of child panes join the list while it's walked.
    for (qsizetype i = 0; i < entries.size(); ++i) {
        const QVariantMap entry = entries[i].toMap();
        if (entry.value(u"Type"_s) == u"PSChildPaneSpecifier"_s) {
            if (entry.contains(specifiersKey))
                entries.append(entry.value(specifiersKey).toList());
            else if (const QString file = entry.value(u"File"_s).toString(); !file.isEmpty())
                files.append(file);
            continue;
        }
        const QString key = entry.value(u"Key"_s).toString();
        QVariant value = entry.value(u"DefaultValue"_s);
        if (isText(value) && value.toString().startsWith(u"@selector:"_s))
            value = resolve ? resolve(value.toString(), helperClass) : QVariant();
        // A key that occurs again replaces the earlier value: 1 in the root and 2 in a pane gives
        // 2.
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
    const QString resource = Bundle::mainBundle()->pathForResource(name, u"plist"_s);
    // A resource comes first; a name that matches none is taken as a path.
    return PropertyList::readFile(resource.isEmpty() ? name : resource).toMap();
}

QVariantMap defaultSettingsFromDescription(
    const QVariantMap &description, const SettingsSelectorResolver &resolve) {
    QVariantMap defaults;
    QStringList openFiles;
    collectDefaults(description, resolve, openFiles, defaults);
    return defaults;
}
