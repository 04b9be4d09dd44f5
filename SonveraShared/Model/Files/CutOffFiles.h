#pragma once

#include <QStringList>

/// Files in the recordings folder that a crash has cut off while they were recorded, by their names. Until
/// they belong to their memos again, no scan takes them for new ones. Any thread.
namespace CutOffFiles {
void set(const QStringList &names);
bool contains(const QString &name);
} // namespace CutOffFiles
