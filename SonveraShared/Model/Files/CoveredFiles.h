#pragma once

#include "Platform/Kernel/Url.h"

/// What memos get while the disk with their folder is away. It lies in the empty place where that disk is
/// mounted, out of everybody's reach once it's back; so these files have second names elsewhere. Not for the
/// main thread.
namespace CoveredFiles {
/// For a file of the folder that is whole. Does nothing while the folder is in reach.
void keep(const QString &fileName);
/// The same for a new one that is about to be recorded into: that may be cut off.
void begin(const QString &fileName);
void move(const QString &fromFileNamed, const QString &toFileNamed);
/// It has gone with its memo, or with a part of it, or is elsewhere now.
void forget(const QString &fileName);
/// Where a file is that is still to get to the folder, which may be full; else null.
Url find(const QString &fileName);
/// When the folder is in reach again, they get there, where a scan finds them.
void bringBack();
} // namespace CoveredFiles
