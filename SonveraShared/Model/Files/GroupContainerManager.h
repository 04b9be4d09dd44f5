#pragma once

#include "Platform/Kernel/Url.h"

/// Where the memo database lies, and what the application shares with its extensions.
namespace GroupContainerManager {
/// The application's own, also inside an extension.
QString containingAppIdentifier();
QString groupIdentifier();
// Null where there is no such group.
Url groupContainerURL();
Url groupContainerCreatedURL();
Url groupContainerLibraryURL(bool created = false, bool temporary = false);
Url groupContainerDatabaseURL();
Url groupContainerUserDefaultsURL();
Url libraryURL();
/// Its folder may have to be made.
Url databaseURL();
} // namespace GroupContainerManager
