#pragma once

#include "Platform/Kernel/Url.h"

/// The private folder tree of this user: one file system, readable by nobody else. Folders exist when
/// answered, or existed a moment ago; for the main thread, which doesn't wait for a disk, at any time before.
namespace Containers {
/// $SONVERA_HOME, else the application's folder below $XDG_DATA_HOME.
QString home();
QString documents();
QString library();
QString caches();
QString temporary();
/// Shared by the applications of one group identifier; null when it can't be made.
QString group(const QString &identifier);
/// Follows a change of SONVERA_HOME. For tests.
void reset();
} // namespace Containers
