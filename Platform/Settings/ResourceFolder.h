#pragma once

#include <QString>

/// Where the texts, pictures and pages are: $SONVERA_RESOURCES, else beside the installed program, else the
/// source tree's own folder.
QString resourceFolder();
