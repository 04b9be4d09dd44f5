#pragma once

#include "Platform/Files/MappedFile.h"
#include "Platform/Kernel/Error.h"

#include <functional>

/// For stores that write items into files: has the item written beside the path, and gives it this place when
/// it is whole. An older copy there stays open to whoever reads it. `cacheAbsolutePath` gets the path.
MappedFile contentsOfLocalCopy(const QString &path,
    const std::function<bool(const QString &newPath, Error *error)> &write, Error *error,
    QString *cacheAbsolutePath);
