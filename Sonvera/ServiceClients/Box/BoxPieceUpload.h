#pragma once

#include "Platform/Files/DiskFile.h"
#include "Sonvera/ServiceClients/Box/BoxCalls.h"

/// Sends a file in parts, as the service wants large ones, and proves each part and the whole by their SHA-1.
/// With `replacedID`, it is a new version of that file. After a failure, the service keeps no part.
std::optional<BoxFile> uploadInPieces(BoxCalls &calls, const DiskFile &source, const QString &replacedID,
    const BoxFilesRequestBuilder &builder, Error *error, const BoxCalls::Progress &progress);
