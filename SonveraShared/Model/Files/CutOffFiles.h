#pragma once

#include <QStringList>

/// Files in the recordings folder that a crash has cut off while they were recorded, by their names. Until
/// their memos have them again, scans neither take them for new ones nor delete memos that lack them. Any
/// thread.
namespace CutOffFiles {
void set(const QStringList &names);
bool contains(const QString &name);
} // namespace CutOffFiles
