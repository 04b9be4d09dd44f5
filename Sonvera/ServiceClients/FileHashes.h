#pragma once

#include "Platform/Files/DiskFile.h"

// What services say of a file's contents, to know it without fetching it. Null when it can't be read.

QString dropboxContentHash(const DiskFile &file);
/// The "quickXorHash" of OneDrive and SharePoint.
QString quickXorHash(const DiskFile &file);
/// Box's "sha1".
QString sha1Hash(const DiskFile &file);
