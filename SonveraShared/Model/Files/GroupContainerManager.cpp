/*
 * Builds the locations of the database, the settings and the library from two bases: the group's
 * container, whose identifier is "group." and the bundle identifier, and the application's own
 * library. Where the group has no container, the URLs below it are null as well, so callers have
 * to check them before use.
 */
#include "SonveraShared/Model/Files/GroupContainerManager.h"

#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/Identity.h"

namespace {
Url inGroup(const QString &name, bool isFolder) {
    const Url group = GroupContainerManager::groupContainerURL();
    return group ? group.appendingPathComponent(name, isFolder) : Url();
}
} // namespace

QString GroupContainerManager::containingAppIdentifier() {
    return Identity::bundleIdentifier;
}

QString GroupContainerManager::groupIdentifier() {
    return u"group."_s + containingAppIdentifier();
}

Url GroupContainerManager::groupContainerURL() {
    const QString path = Containers::group(groupIdentifier());
    return path.isNull() ? Url() : Url::fromFilePath(path, true);
}

Url GroupContainerManager::groupContainerCreatedURL() {
    return inGroup(u"Created"_s, true);
}

// With both flags set this is Created/Library-tmp in the group's container, with neither it is
// Library directly in it.
Url GroupContainerManager::groupContainerLibraryURL(bool created, bool temporary) {
    const Url base = created ? groupContainerCreatedURL() : groupContainerURL();
    const QString name = temporary ? u"Library-tmp"_s : u"Library"_s;
    return base ? base.appendingPathComponent(name, true) : Url();
}

Url GroupContainerManager::groupContainerDatabaseURL() {
    return inGroup(u"recordingsdb.sql"_s, false);
}

Url GroupContainerManager::groupContainerUserDefaultsURL() {
    return inGroup(u"UserDefaults.plist"_s, false);
}

Url GroupContainerManager::libraryURL() {
    return Url::fromFilePath(Containers::library(), true);
}

// Has the same file name as the group's database, but is resolved against the library and not the
// group.
Url GroupContainerManager::databaseURL() {
    return Url::fromFilePath(
        KTNSPropertiesManager::pathInLibraryIfRelativePath(u"recordingsdb.sql"_s), false);
}
