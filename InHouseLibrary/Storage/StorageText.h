#pragma once

#include <QString>

/// The user's text for a key of the library's string table.
inline QString storageText(const QString &key) {
    return key;
}
