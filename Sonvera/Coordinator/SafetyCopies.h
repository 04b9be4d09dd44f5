#pragma once

#include "Platform/Kernel/Url.h"

/// Second copies of what was recorded, in the trash, for the day when a memo's own file turns out damaged.
namespace SafetyCopies {
/// Where to put one. Null while the user wants none.
Url urlForFileNamed(const QString &name);
/// Once it's whole. Where little room is left, the oldest others go.
void add(const Url &url);
/// For one that a crash has left, if it's still there, by its name in the trash. No other goes: its take may
/// be lost, too.
void addLeft(const QString &name);
/// Whether there is one of that name in the trash, with something in it.
bool hasSound(const QString &name);
/// Whether the trash may have some, or earlier versions of memos, though its user keeps none any more.
bool mayBeLeft();
/// Makes room on a full disk. False when none is left, or the disk isn't full. Any thread.
bool removeOldest();
} // namespace SafetyCopies
