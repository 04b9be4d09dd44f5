#pragma once

#include <QString>

/// Whether nobody outside the program may read or change the setting: with it, they could unlock the program,
/// let others reach the memos, or find out what they'd need for that.
bool isProtectedSetting(const QString &key);
