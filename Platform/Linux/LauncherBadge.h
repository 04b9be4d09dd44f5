#pragma once

#include <QtGlobal>

/// Shows a number at the application's icon, where the desktop's launcher can; none for 0. Main thread.
void showLauncherBadge(qint64 number);
