#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include <algorithm>

/// A title as a file's name, without what USB sticks and their like refuse.
inline QString portableFileName(const QString &title) {
    QString name = KTNSFileManager::sanitizeFileName(title);
    std::ranges::replace_if(
        name, [](QChar character) { return character < u' ' || character == u'"' || character == u'|'; },
        u'_');
    return name;
}
